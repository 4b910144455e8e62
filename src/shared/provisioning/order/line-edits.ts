/** What an approver or a supplier changes in an order's lines. */
import { indexBy } from '#shared/collections';
import { isPresent, records } from '#shared/values';
import type { OrderBody, QuoteBody } from '../records';
import { feesBeside, priced } from './rules';
import { OrderError } from './states';

/** `n` is the line's number before any is removed. */
export type LineEdit = { n: number; qty_milli?: number | null; price_minor?: number | null; remove?: boolean };

function exact(value: unknown, n: number): number {
  if (typeof value === 'number' && Number.isSafeInteger(value)) return value;
  throw new OrderError(2901, `Line ${n}: quantities and money are integers`);
}

/** As they travel: a quantity of 0 is a removal, and nothing else is said of a line that goes. */
export function lineEditsOf(sent: unknown): LineEdit[] {
  return records(sent).flatMap(({ n, qty_milli, price_minor, remove }): LineEdit[] => {
    if (typeof n !== 'number' || !Number.isInteger(n)) return [];
    if (remove || qty_milli === 0) return [{ n, remove: true }];
    return [
      {
        n,
        ...(isPresent(qty_milli) && { qty_milli: exact(qty_milli, n) }),
        ...(isPresent(price_minor) && { price_minor: exact(price_minor, n) }),
      },
    ];
  });
}

/** Numbered and valued afresh. It may be left without a line. `quotes` are the order's own. */
export function withEdits(
  body: OrderBody,
  edits: readonly LineEdit[],
  quotes: readonly { body: QuoteBody }[],
): OrderBody {
  if (edits.length === 0) return body;
  const byLine = indexBy(edits, ({ n }) => n);
  const lines = body.lines.flatMap((line) => {
    const { remove, qty_milli, price_minor } = byLine.get(line.n) ?? {};
    const price = isPresent(price_minor) && { price_minor, price_to_confirm: false };
    return remove ? [] : [{ ...line, qty_milli: qty_milli ?? line.qty_milli, ...price }];
  });
  const quoted = quotes.map((quote) => quote.body);
  const fees_minor = feesBeside(lines, body, quoted);
  return { ...body, fees_minor, ...priced({ lines, fees_minor }) };
}
