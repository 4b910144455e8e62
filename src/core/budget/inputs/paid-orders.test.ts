/*
 * Checks that what was already paid on linked papers or in cash comes off an order, so that just
 * the remainder stays committed and open to another bill. Everything is stored before the two
 * reads: the committed sum of one budget line, and the order proposed for a payment of the
 * remainder. Both are held against the same `left`, so the budget and the matching of bills have
 * to agree.
 */
import { expect, test } from 'vitest';
import { linkDocument } from '#core/documents/links';
import type { DocumentColumns } from '#core/documents/rows';
import { keep as keepRates } from '#core/store/exchange-rates';
import type { OrderBody } from '#shared/provisioning/records';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { startWithLoggedOrders } from '#testing/fixtures/logged-orders';
import { orderBody } from '#testing/fixtures/order-rows';

const ORDER = 'qz:prov:sails';
/**
 * The supplier's name differs from the order's in case and in its missing Ltd, so a match depends
 * on comparing names loosely.
 */
const INVOICE = { vendor_name: 'ABC FOODS', issue_date: '2026-06-11' };
const AHEAD = { ...INVOICE, issue_date: '2026-05-02' };
const SLIP = { ...INVOICE, document_type: 'receipt' };
/**
 * Two days before the goods are due on 20 June, so within the three days allowed. The slip of 11
 * June is too early for that and counts as a part only if its share is round.
 */
const FETCHED = { ...SLIP, issue_date: '2026-06-18' };
const HALF_CAME = { state: 'part_received', received_minor: 5000, est_open_minor: 5000 } as const;

interface Case {
  /** Of an order of 100 euros. */
  order?: Partial<OrderBody>;
  /** Another one from the same supplier, in euros. */
  beside?: number;
  /** What its bill in To Pay asks. */
  bill?: number;
  /** Spent from a cash box. */
  cash?: number;
  /** In Records, and paid from there. */
  papers: DocumentColumns[];
  /** What is still committed beside the bill, and for what another bill may come. */
  left: number;
}

// Shares decide the close cases. A slip of 40 is 8 steps of 5%, so it passes as a deposit before
// the goods; 43 is 8.6 steps and doesn't. Beside a bill of 60, a slip of 13 is under the least
// part of 25%, and one of 90 would bring the order to 150, past the 40% allowed above its cost.
test.for<[string, Case]>([
  ['a bill, and a slip for the rest', { bill: 60, papers: [{ ...SLIP, total: 40 }], left: 0 }],
  ['an invoice ahead, and a bill for the rest', { bill: 50, papers: [{ ...AHEAD, total: 50 }], left: 0 }],
  ['a bill, and dollars for the rest', { bill: 60, papers: [{ ...SLIP, total: 80, currency: 'USD' }], left: 0 }],
  ['cash, and an invoice for the rest', { cash: 20, papers: [{ ...INVOICE, total: 80 }], left: 0 }],
  ['a card in place of cash', { order: { pay_by: 'cash' }, papers: [{ ...SLIP, total: 100 }], left: 0 }],
  ['invoices with VAT', { papers: [AHEAD, INVOICE].map((each) => ({ ...each, total: 62, subtotal: 50 })), left: 0 }],
  ['a slip that tells no VAT', { papers: [{ ...SLIP, total: 122 }], left: 0 }],
  ['a slip for goods without a day', { order: { deliver: undefined }, papers: [{ ...SLIP, total: 100 }], left: 0 }],
  ['two orders', { beside: 50, papers: [60, 50, 40].map((total) => ({ ...INVOICE, total })), left: 0 }],
  ['another order, and a bill', { beside: 33, bill: 75, papers: [{ ...INVOICE, total: 30 }], left: 25 }],
  ['a deposit', { papers: [{ ...AHEAD, total: 30, document_type: 'proforma' }], left: 70 }],
  ['a deposit in cash', { cash: 30, papers: [], left: 70 }],
  ['a bill and a slip, of three parts', { bill: 30, papers: [{ ...FETCHED, total: 30 }], left: 40 }],
  ['the first delivery', { order: HALF_CAME, papers: [{ ...INVOICE, total: 50 }], left: 50 }],
  ['a deposit by card', { papers: [{ ...SLIP, total: 40 }], left: 60 }],
  [
    'purchases from before its goods came',
    { papers: [SLIP, INVOICE].map((each) => ({ ...each, total: 43 })), left: 100 },
  ],
  ['a bill, and slips for other things', { bill: 60, papers: [13, 90].map((total) => ({ ...SLIP, total })), left: 40 }],
])('an order that is paid in parts waits only for what is left: %s', async ([_what, given]) => {
  const { order, beside = 0, bill, cash, papers, left } = given;
  const { bridge, mcId, logged, lines } = await startWithLoggedOrders();
  const approved = { approvals: [{ at: '2026-04-28T08:00:00Z' }], deliver: { from: '2026-06-20T08:00:00Z' } };
  const ofDeck = { ...approved, dept: 'deck', supplier_name: 'ABC Foods Ltd' };
  // The case's own fields come after the shared ones, so `deliver: undefined` takes the day away.
  // A bill is tied from both sides, here and by its `budget.order`.
  await logged('prov.order', {
    [ORDER]: orderBody(10_000, { ...ofDeck, ...order, ...(bill && { links: { bills: ['qz:bill:part'] } }) }),
    ...(beside && { 'qz:prov:beside': orderBody(beside * 100, ofDeck) }),
  });
  if (bill) {
    const money = { amount: `${bill * 100}`, currency: 'EUR', issue_date: '2026-06-12' };
    await logged('bill', { 'qz:bill:part': { state: 'approved', money, budget: { order: ORDER } } });
  }
  if (cash) {
    const spent = { kind: 'expense', amount_minor: -100 * cash, date: '2026-06-12', order: ORDER };
    await logged('cash.move', { 'qz:cash:quay': spent });
  }
  // At 2 dollars to the euro, the slip of 80 dollars pays the 40 euros that a bill of 60 leaves.
  keepRates({ latest: '2026-06-15', tables: { '2026-06-11': { USD: '2' } } });
  for (const [index, paper] of papers.entries()) {
    const { total, currency = 'EUR' } = paper;
    linkDocument(addDocument(mcId, paper), addPayment(mcId, `${index}`, Number(total), { currency: `${currency}` }));
  }
  const deck = (await bridge.budget2Report(mcId, 2026))?.lines.find(({ qzid }) => qzid === lines.O07);
  // The unpaid bill is still committed: 60 with nothing left gives 6000. The order beside must add
  // nothing.
  expect(deck?.committed_minor).toBe((left + (bill ?? 0)) * 100);
  const last = { payee: 'ABC Foods Ltd', amountMinor: left * 100, currency: 'EUR', date: '2026-06-15' };
  const { proposed, tolerance } = await bridge.provBillOrder(mcId, last);
  expect(proposed?.row.order).toBe(left > 0 ? ORDER : undefined);
  // The payment is compared with what is left, not with the full 100: after a deposit of 30, a
  // payment of 70 is the same.
  if (left > 0) expect(tolerance?.words).toMatch(/the same as its order$/i);
});
