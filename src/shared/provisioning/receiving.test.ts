/*
 * Checks that a receipt as it is made and the figures of its order reach the same amounts, though
 * `makeReceipt` takes its credit from `receiveCredit` and `receivedFigures` adds up its own line
 * by line. The cases share one order of two equal lines with fees, where a line without a mark
 * comes as ordered. The later tests cover a second delivery, marks that do not fit, and copies of
 * one receipt.
 */
import { expect, test } from 'vitest';
import { orderBody } from '#testing/fixtures/order-rows';
import { type Difference, distinctReceipts, makeReceipt, receivedFigures } from './receiving';
import type { ReceiptBody } from './records';

/**
 * Each line is 10 units at 200, so 2000, and with the fees of 500 the order comes to 4500.
 */
const order = { qzid: 'order', body: orderBody([{}, {}], { fees_minor: 500 }) };
const WHO = { by: 'chef', at: '2026-06-15T10:00:00Z' };

function receipt(marks: Partial<Difference>[], earlier: ReceiptBody[] = []) {
  return makeReceipt(
    order,
    marks.map((mark) => ({ n: 1, ...mark })),
    WHO,
    earlier,
  );
}

// In the sixth row 5 of 10 units came and 2 were refused: 1000 received, 400 to credit, 3 units
// open. The dearer substitute gives a credit of -300, which raises the commitment to 4800.
test.for<[Partial<Difference>, received: number, credit: number, openMilli: number, status: string]>([
  [{ outcome: 'ok' }, 2000, 0, 0, 'received'],
  [{ outcome: 'short', received_milli: 7000 }, 1400, 600, 0, 'short'],
  [{ outcome: 'backordered', received_milli: 4000 }, 800, 0, 6000, 'to_follow'],
  [{ outcome: 'substituted', sub: { qty_milli: 10_000, price_minor: 230 } }, 2300, -300, 0, 'substituted'],
  [{ outcome: 'damaged', received_milli: 6000 }, 1200, 800, 0, 'damaged'],
  [{ outcome: 'damaged', received_milli: 5000, refused_milli: 2000 }, 1000, 400, 3000, 'damaged'],
  [{ outcome: 'wrong_part' }, 0, 2000, 0, 'refused'],
])('a receipt and the figures agree on %j', ([mark, received_minor, credit_minor, open_milli, status]) => {
  const made = receipt([mark]);
  const figures = receivedFigures(order.body, [made]);
  expect(figures.lines[1]).toMatchObject({ received_minor, credit_minor, open_milli, status });
  expect(figures.lines[2]).toMatchObject({ received_minor: 2000, status: 'received' });
  expect(made).toMatchObject({ credit_minor, committed_after_minor: 4500 - credit_minor });
  expect(figures).toMatchObject({ committed_minor: made.committed_after_minor, done: open_milli === 0 });
});

test('what was to follow comes with the next delivery, and goods not ordered never count as open', () => {
  const extra = { outcome: 'not_ordered', sub: { text: 'Basil', qty_milli: 2000, price_minor: 150 } };
  const first = receipt([{ outcome: 'to_follow', received_milli: 4000 }, extra]);
  expect(first.to_follow_minor).toBe(1200);
  // The basil adds 300 to what was received (800 + 2000 + 300) but takes nothing off what is open:
  // 4500 - 2800 leaves 1700, which is the 1200 to follow and the fees.
  expect(receivedFigures(order.body, [first])).toMatchObject({ received_minor: 3100, est_open_minor: 1700 });
  // 5 of the 6 open units came, so one unit is credited.
  expect(receipt([{ outcome: 'short', received_milli: 5000 }], [first]).credit_minor).toBe(200);
  const all = receivedFigures(order.body, [first], receipt([], [first]));
  expect(all).toMatchObject({ received_minor: 4300, est_open_minor: 0, done: true, receipts: 2 });
  expect(() => receipt([{ n: 2, outcome: 'ok' }], [first])).toThrow('Line 2: nothing more is to come');
});

test.for<[Partial<Difference>[], string]>([
  [[{ outcome: 'lost' }], 'Unknown outcome lost'],
  [[{ outcome: 'not_ordered' }], 'An item not on the order needs its text, quantity and price'],
  [[{ n: 3, outcome: 'ok' }], 'Line 3 is not on this order'],
  [[{ outcome: 'ok' }, { outcome: 'short' }], 'Line 1 is marked twice'],
  [[{ outcome: 'short', received_milli: 10_001 }], 'Line 1: more received than ordered'],
  [[{ outcome: 'refused', refused_milli: 10_001 }], 'Line 1: more refused than ordered'],
])('%j does not fit', ([marks, sentence]) => {
  expect(() => receipt(marks)).toThrow(expect.objectContaining({ code: 2896, message: sentence }));
});

test('receipts count in the order of delivery, and the copy of one whose answer was lost does not', () => {
  const served = { qzid: 'served', body: receipt([]) };
  const copy = { qzid: 'copy', body: { ...served.body, offline: true } };
  const later = { qzid: 'later', body: { ...copy.body, at: '2026-06-16T10:00:00Z' } };
  expect(distinctReceipts([later, copy, served])).toEqual([served, later]);
  // Without a served receipt of the same key, the offline copy is the only record and has to stay.
  expect(distinctReceipts([copy])).toEqual([copy]);
});
