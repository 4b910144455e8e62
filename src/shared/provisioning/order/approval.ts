/** What an approval is given for, and what it must carry. */
import { quotes, type StoredRules } from '#shared/budget/rules/approvals';
import { money2 } from '#shared/budget/words/formats';
import { isOneOf } from '#shared/values';
import type { OrderBody, QuoteBody } from '../records';
import { currencyOf } from './rules';

export const TOO_FEW_QUOTES = 'Fewer than two quotes received — say why it goes ahead without them';

/** What an order's fingerprint is the hash of. Every device and the network service must choose the same. */
export function fingerprinted(body: OrderBody) {
  return {
    supplier: body.supplier ?? null,
    funding: body.funding,
    currency: body.currency,
    est_minor: body.est_minor,
    lines: body.lines.map(({ n, item, text, qty_milli, price_minor }) => ({
      n,
      item: item ?? null,
      text,
      qty_milli,
      price_minor: price_minor ?? null,
    })),
  };
}

/** A quote that lost to another was received all the same. */
export function quotesReceived(ofOrder: readonly QuoteBody[]): number {
  return ofOrder.filter(
    ({ state, amount_minor }) => isOneOf(state, ['received', 'chosen', 'not_chosen']) && Number.isInteger(amount_minor),
  ).length;
}

export function quoteRule({ dept, est_minor }: OrderBody, received: number, rules?: StoredRules) {
  return quotes({ target: 'order', dept, est_minor, received, rules });
}

/** Judges by the check that the body carries. */
export function approveNeeds(
  body: OrderBody,
  choice: { reason?: string | null; move?: { amount_minor?: number | null } | null },
  received: number,
  rules?: StoredRules,
): { ok: true } | { ok: false; code: number; error: string } {
  const { check } = body;
  const hasReason = Boolean(choice.reason?.trim());
  if (check && check.kind !== 'apa' && check.level === 'over') {
    if (!hasReason && !choice.move) {
      const excess = money2(check.over_by_minor, check.currency ?? currencyOf(body));
      const error = `Over plan by ${excess}: approve with a reason, or move money from another line`;
      return { ok: false, code: 2873, error };
    }
    if (choice.move && (choice.move.amount_minor ?? 0) < check.over_by_minor) {
      return { ok: false, code: 2873, error: 'The move must cover at least what the order is over by' };
    }
  }
  const lacksQuotes = quoteRule(body, received, rules).needs_reason && !hasReason && !body.quote_reason?.trim();
  return lacksQuotes ? { ok: false, code: 2894, error: TOO_FEW_QUOTES } : { ok: true };
}
