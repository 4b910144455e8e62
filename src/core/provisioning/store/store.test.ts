/*
 * Checks the rules for storing provisioning records by writing through the appliers and the writer
 * and reading back through the record readers. The first test brings in entries as the log would,
 * the second makes changes offline and follows them into the outbox and the budget. Within each
 * test the steps build on the rows left by earlier ones, so their order matters.
 */
import { expect, test } from 'vitest';
import { range } from '#shared/collections';
import { makeReceipt } from '#shared/provisioning/receiving';
import type { JsonRecord } from '#shared/values';
import { startWithLoggedOrders } from '#testing/fixtures/logged-orders';
import { orderBody } from '#testing/fixtures/order-rows';
import { applyAnswer, applyCount, applyOrder, applyReceipt, applyStockMove } from './appliers';
import { eachRow, orderOf, pendingProv, receiptsOf } from './records';
import { writeOrder, writeReceipt } from './writer';

const ORDER = 'qz:prov:order';

/**
 * The receipt, move and count below reuse the order's id without clashing, since each type has its
 * own table.
 */
function entry(rev: number, op: 'upsert' | 'delete' = 'upsert') {
  return { object: ORDER, op, rev, at: '2026-06-15T10:00:00Z', actor: 'qz:person:ana' };
}

test('the newer revision stays, a deletion always wins, and what happened is written once', async () => {
  const { mcId } = await startWithLoggedOrders();
  // A null body stands for a deletion.
  const stateAfter = (rev: number, body: JsonRecord | null) => {
    applyOrder(mcId, entry(rev, body ? 'upsert' : 'delete'), body);
    return orderOf(mcId, ORDER)?.body.state;
  };
  expect(stateAfter(7, { state: 'sent', lines: [] })).toBe('sent');
  expect(stateAfter(6, { state: 'draft', lines: [] })).toBe('sent');
  // Without lines this is not a whole order, so the stored revision remains 7 rather than 8.
  expect(stateAfter(8, { state: 'draft' })).toBe('sent');
  // The deletion wins with revision 2, but the row keeps the higher 7. That is why the next 6 is
  // refused and the 7 after it brings the order back.
  expect(stateAfter(2, null)).toBeUndefined();
  expect(stateAfter(6, { state: 'draft', lines: [] })).toBeUndefined();
  expect(stateAfter(7, { state: 'confirmed', lines: [] })).toBe('confirmed');
  // The stored revision is 7 again, so an answer at 6 is refused and one at 9 is stored.
  expect([6, 9].map((rev) => applyAnswer(mcId, { ...orderBody(1), qzid: ORDER, rev }))).toEqual([false, true]);

  // Revision 2 passes the revision check, yet the insert leaves the existing receipt as it was.
  for (const rev of [1, 2]) applyReceipt(mcId, entry(rev), { order: ORDER, credit_minor: rev });
  expect(receiptsOf(mcId, ORDER)).toMatchObject([{ body: { credit_minor: 1 } }]);
  applyStockMove(mcId, entry(1), { item: 'milk', qty_milli: 1.5 });
  expect([...eachRow(mcId, 'prov.move')]).toEqual([]);
  applyCount(mcId, entry(1), { location: 'store' });
  expect([...eachRow(mcId, 'prov.count')]).toMatchObject([{ body: { by: 'ana' } }]);
});

test('a write waits in the outbox and counts in the budget, and one too large to share is not saved', async () => {
  const { bridge, mcId, sandbox } = await startWithLoggedOrders();
  // Offline, the entries stay queued, which the pending figures below depend on.
  sandbox.setOffline(true);
  const body = orderBody(5000, { approvals: [{ at: '2026-06-15T09:00:00Z' }] });
  expect(writeOrder(mcId, ORDER, body)).toEqual({ rev: 1 });
  // This receipt belongs to another order, so two orders are pending although only one was
  // written.
  writeReceipt(mcId, 'qz:prov:receipt', makeReceipt({ qzid: 'other', body }, [], { by: '', at: '' }));
  expect(pendingProv(mcId)).toEqual({ entries: 2, orders: new Set([ORDER, 'other']) });
  expect(await bridge.budget2Report(mcId, 2026)).toMatchObject({
    pending: { orders: 1 },
    totals: { ordered_minor: 5000 },
  });
  expect(await bridge.provOrders(mcId)).toMatchObject([{ queued: true }]);

  // The texts alone come to 250 × 250 = 62,500 characters.
  const long = orderBody(range(250).map(() => ({ text: 'x'.repeat(250) })));
  expect(() => writeOrder(mcId, ORDER, long)).toThrow(expect.objectContaining({ code: 2893 }));
  // The refused write left both the revision and the body of the earlier one in place.
  expect(orderOf(mcId, ORDER)).toMatchObject({ rev: 1, body });
});
