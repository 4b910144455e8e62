/*
 * Checks how marked bills are matched where one payment of the very sum isn't there to go by, or
 * isn't enough: parts and halves, deposits on a pro forma, one payment for two bills, sums less
 * credit notes, payments in dollars. Many tests approve bills, add payments, mark the bills and
 * ask which bill numbers each payment is linked to. Those with startPaying go through the bank's
 * sync and the jobs instead, so that the service ties payments itself.
 */
import { expect, test } from 'vitest';
import { linkDocument, linksOf } from '#core/documents/links';
import { SUPPLIERS } from '#sandbox/model/samples/parties';
import type { SampleFacts } from '#sandbox/model/samples/reading';
import { DAY_MS, MINUTE_MS } from '#shared/days';
import { addPayment } from '#testing/fixtures/documents';
import { startMarking, TO_SUPPLIER } from '#testing/fixtures/marked-bills';
import { approvedBill, startPaying } from '#testing/fixtures/paying';
import { EUR_ACCOUNT } from '#testing/fixtures/portal';
import { sampleFile } from '#testing/fixtures/sample-files';
import { creditsLeft } from '../../../earlier/sources/credits';
import { billsPaidOutside } from '../../told';

// The first part has no payment here, so the sums can't add up and the number in the narrative is
// what counts. The same 300 is matched as "KM-6120 balance", but not as "Balance".
test.each([
  ['a rest that names it', ['KM-6120 balance'], ['KM-6120']],
  ['all parts that name it', ['KM-6120 second stage', 'Rest of KM-6120'], ['KM-6120', 'KM-6120']],
  ['no part that doesn’t', ['Balance'], []],
])('a bill whose first part was paid ahead is matched to %s once it is marked', async (_which, words, paid) => {
  const { core, mcId, approve, mark, paidBy } = await startMarking();
  const bill = await approve({ number: 'KM-6120' });
  for (const [index, narrative] of words.entries())
    addPayment(mcId, `p${index}`, 300 + index, { ...TO_SUPPLIER, narrative });
  await mark(bill);
  const found = () => words.flatMap((_words, index) => paidBy(`p${index}`));
  expect(found()).toEqual(paid);
  // A run over the whole company comes after the marking, and must not take the partial links off
  // again.
  expect(await core.clock.run(core.bridge.reconcileStrictRun(mcId))).toMatchObject({ ok: true, unlinked: 0 });
  expect(found()).toEqual(paid);
});

// A deposit of 472.35 leaves a rest of 707.65, while one of 590 leaves 590, so that the two
// payments can't be told apart by their sum.
test.each([
  ['of odd sums', 472.35],
  ['of two halves', 590],
])(
  'a bill whose deposit was paid on a pro forma is matched to that and to the rest, which names nothing, %s',
  async (_which, deposit) => {
    const { mcId, approve, mark, paidBy } = await startMarking();
    addPayment(mcId, 'deposit', deposit, { ...TO_SUPPLIER, date: '2026-05-22', narrative: 'Deposit' });
    await mark(await approve({ type: 'proforma', number: 'PF-77', date: '2026-05-20', total: deposit }));
    const bill = await approve({ number: 'KM-6120', date: '2026-06-08' });
    addPayment(mcId, 'rest', 1180 - deposit, { ...TO_SUPPLIER, narrative: 'Balance' });
    await mark(bill);
    // The deposit's payment carries two links, to the pro forma and to the invoice. They are
    // sorted, as their order doesn't matter.
    expect(['deposit', 'rest'].map((id) => paidBy(id).sort())).toEqual([['KM-6120', 'PF-77'], ['KM-6120']]);
  },
);

test('a deposit that the service has tied to its pro forma is matched to the invoice all the same', async () => {
  const { core, id, holder } = await startPaying({ jobs: true });
  const { bridge, clock } = core;
  const payMarked = async (amount: number, date: string, facts: SampleFacts) => {
    const bill = await approvedBill(core, facts);
    holder.addRows([{ account: EUR_ACCOUNT.number, amount: -amount, narrative: 'Thanks', ...TO_SUPPLIER, date }]);
    await clock.run(bridge.bankSyncHistory(id));
    await clock.advance(5 * MINUTE_MS);
    expect(await clock.run(bridge.billPay(id, bill.id, { method: 'outside' }))).toMatchObject({ ok: true });
    await clock.advance(5 * MINUTE_MS);
    return bill.invoiceId;
  };
  await payMarked(472.35, '2026-06-10', { type: 'proforma', number: 'PF-77', date: '2026-06-08', total: 472.35 });
  const invoice = await payMarked(707.65, '2026-06-13', { number: 'KM-6120', date: '2026-06-12' });
  // Makes sure that the case is the intended one: 472.35 is the very sum of the pro forma and is
  // tied to it, but 707.65 is less than the invoice's 1180, so that stays untied.
  expect(billsPaidOutside(core.mcId)).toMatchObject([{ tiedTo: expect.any(String) }, { tiedTo: null }]);
  expect(linksOf(invoice).map((link) => link.allocated_amount)).toEqual([707.65, 472.35]);
});

// With null, the narratives name both bills. With 'auto', both payments say the same, and it is
// the earlier link of May's payment that leaves June's for the other bill.
test.each([
  ['that names its bill', 'KM-6120', null],
  ['beside which last month’s is matched', 'Standing order', 'auto'],
] as const)(
  'the payment %s is that one’s, though the service has tied it to last month’s, marked a moment before',
  async (_which, narrative, by) => {
    const { core, id, holder } = await startPaying({ jobs: true });
    const { bridge, clock } = core;
    const to = { account: EUR_ACCOUNT.number, amount: -1180, ...TO_SUPPLIER };
    const [may, june] = holder
      .addRows([
        { ...to, date: '2026-05-12', narrative: by ? narrative : 'KM-6119' },
        { ...to, date: '2026-06-12', narrative },
      ])
      .map((row) => String(row.id));
    const bills = [
      await approvedBill(core, { number: 'KM-6119', date: '2026-05-08' }),
      await approvedBill(core, { number: 'KM-6120', date: '2026-06-08' }),
    ];
    await clock.run(bridge.bankSyncHistory(id));
    if (by) linkDocument(bills[0]?.invoiceId ?? 0, may ?? '', { by });
    await clock.advance(5 * MINUTE_MS);
    // They are marked one after the other with time between, so that the service can tie a payment
    // to May's bill before June's is marked.
    for (const bill of bills) {
      expect(await clock.run(bridge.billPay(id, bill.id, { method: 'outside' }))).toMatchObject({ ok: true });
      await clock.advance(5 * MINUTE_MS);
    }
    const matched = bills.map(({ invoiceId }) => linksOf(invoiceId).map((link) => link.transfer_id));
    expect(matched).toEqual([[may], [june]]);
  },
);

// With the fee, each half is booked as 590.61. Less 0.61 that is 590 again, and twice 590 makes
// the bill's 1180.
test.each([
  ['2026-06-12', 0],
  ['2026-07-14', 0],
  ['2026-06-12', 0.61],
])(
  'a bill that was paid in two halves until %s is matched to both, with the bank’s fee of %s',
  async (date, amount) => {
    const { core, mcId, approve, mark, paidBy } = await startMarking();
    const bill = await approve({ number: 'KM-6120' });
    await core.clock.jump(30 * DAY_MS);
    const half = { ...TO_SUPPLIER, fee: amount ? { amount, currency: 'EUR' } : null };
    addPayment(mcId, 'first', 590 + amount, { ...half, date: '2026-06-05', narrative: 'KM-6120 first half' });
    addPayment(mcId, 'second', 590 + amount, { ...half, date, narrative: 'KM-6120 second half' });
    await mark(bill);
    expect(['first', 'second'].map(paidBy)).toEqual([['KM-6120'], ['KM-6120']]);
  },
);

// Two payments of 590 make 1180 in one way. With a third, any two of them would do and nothing
// tells which, so none is taken.
test.each([
  ['matched to both, which are all that its supplier got', ['06-05', '06-12'], 2],
  ['not matched where its supplier got another', ['06-05', '06-12', '06-13'], 0],
])('a bill that was paid in two halves that name nothing is %s', async (_what, days, matched) => {
  const { mcId, approve, mark, paidBy } = await startMarking();
  for (const day of days) addPayment(mcId, day, 590, { ...TO_SUPPLIER, date: `2026-${day}`, narrative: 'Premium' });
  await mark(await approve({ number: 'KM-6120', date: '2026-06-01' }));
  expect(days.flatMap(paidBy)).toHaveLength(matched);
});

// Twice 2549.16 is 5098.32. Two halves of so odd a sum are hardly chance, so the 480 beside them
// doesn't stand in the way, unlike the third payment of 590 above.
test('a bill that was paid in two halves of an odd sum is matched to both, whatever else its supplier got', async () => {
  const { mcId, approve, mark, paidBy } = await startMarking();
  const paid = { '2026-06-05': 2549.16, '2026-06-12': 2549.16, '2026-06-13': 480 };
  for (const [date, sum] of Object.entries(paid)) addPayment(mcId, date, sum, { ...TO_SUPPLIER, date });
  await mark(await approve({ number: 'KM-6120', date: '2026-06-01', total: 5098.32 }));
  expect(Object.keys(paid).flatMap(paidBy)).toEqual(['KM-6120', 'KM-6120']);
});

// The odd sums 4317.35 and 2688.12 make 7005.47, which is telling enough without a number. The
// round ones make 8000, and there the narrative names both bills. In the last case the account
// stands in for the name.
test.each([
  ['of odd sums', { first: 4317.35, second: 2688.12, paid: 7005.47, narrative: 'May account' }],
  ['of round sums that it names', { first: 5000, second: 3000, paid: 8000, narrative: 'KM-5101, KM-5117' }],
  [
    'to their account, under another name,',
    { first: 4317.35, second: 2688.12, paid: 7005.47, partnerName: 'Sultana', partnerAccount: SUPPLIERS.chandler.iban },
  ],
])('one payment for a month’s deliveries %s is matched once all are marked', async (_which, facts) => {
  const { first, second, paid, ...words } = facts;
  const { mcId, approve, mark, paidBy } = await startMarking();
  const bills = [
    await approve({ number: 'KM-5101', date: '2026-05-02', total: first }),
    await approve({ number: 'KM-5117', date: '2026-05-19', total: second }),
  ];
  addPayment(mcId, 'p', paid, { ...TO_SUPPLIER, ...words });
  for (const bill of bills) await mark(bill);
  expect(paidBy('p').sort()).toEqual(['KM-5101', 'KM-5117']);
});

// 1290.31 for 1180 and 47.24 for 43.20 are both about 1.0935 dollars to the euro, so each payment
// fits one bill of the first case. In the second, the pro forma must not take the payment from its
// invoice.
test.each([
  ['a small one', { number: 'KM-6121', total: 43.2 }, ['KM-6120'], ['KM-6121']],
  ['its pro forma', { type: 'proforma', number: 'PF-77' }, ['KM-6120'], []],
] as const)(
  'a bill that was paid from dollars has its payment though %s was marked, too, before the bank listed any',
  async (_which, facts, first, second) => {
    const { mcId, approve, mark, readBank, paidBy } = await startMarking();
    // Both are marked while there is nothing to match, so it is the later reading of the bank that
    // has to find the payments.
    for (const each of [{ number: 'KM-6120' }, facts]) await mark(await approve({ date: '2026-06-08', ...each }));
    addPayment(mcId, 'first', 1290.31, { ...TO_SUPPLIER, currency: 'USD' });
    addPayment(mcId, 'second', 47.24, { ...TO_SUPPLIER, currency: 'USD' });
    addPayment(mcId, 'another', 60, { date: '2026-06-28', partnerName: 'Sultana' });
    await readBank();
    expect(['first', 'second'].map(paidBy)).toEqual([first, second]);
  },
);

const CREDIT = { type: 'credit_note', date: '2026-06-05' } as const;

// The payment is what the credit notes leave of the bills: 4800 - 600 - 150 = 4050, or 4317.35 +
// 2688.12 - 180.40 = 6825.07.
test.each([
  ['a bill less a credit note', [4800], [600], 4200, ['KM-1']],
  ['a bill less a small credit note', [4800], [60], 4740, ['KM-1']],
  ['a bill less both credit notes', [4800], [600, 150], 4050, ['KM-1']],
  ['two bills less a credit note', [4317.35, 2688.12], [180.4], 6825.07, ['KM-1', 'KM-2']],
])('a payment is matched to %s, of which nobody is told any more', async (_what, bills, credits, paid, matched) => {
  const { core, mcId, add, approve, mark, paidBy } = await startMarking();
  const marked = [];
  for (const [index, total] of bills.entries()) marked.push(await approve({ number: `KM-${index + 1}`, total }));
  const [first, second] = credits.map((total, index) => ({ ...CREDIT, number: `CN-${index}`, total }));
  await core.clock.run(core.bridge.invoiceParse(mcId, await sampleFile(first)));
  // This one still waits in To Pay.
  if (second) await add(second);
  addPayment(mcId, 'p', paid, { ...TO_SUPPLIER, narrative: 'Less CN-1' });
  for (const bill of marked) await mark(bill);
  expect(paidBy('p').sort()).toEqual(matched);
  const supplier = { beneficiaryName: TO_SUPPLIER.partnerName, currency: 'EUR', amount: 0 };
  // A credit note that has gone into a payment must not be offered again for the supplier's next
  // one.
  expect(creditsLeft({ ...supplier, mcId, copies: [] })).toEqual([]);
});

// In each case 4800 less 600 is 4200, just what was paid, so the sum alone would allow a match.
// What speaks against it is another bill of exactly 4200, or another number in the narrative, even
// if no bill of that number is there.
test.each([
  ['is of the very sum of another that still waits', 4200, 'Thanks'],
  ['names another that still waits', 9000, 'KM-6121'],
  ['names another that never came', null, 'KM-6121'],
])('a bill is not matched, less a credit note, to a payment that %s', async (_which, total, narrative) => {
  const { mcId, add, approve, mark, paidBy } = await startMarking();
  const bill = await approve({ number: 'KM-6120', total: 4800 });
  if (total) await approve({ number: 'KM-6121', total });
  await add({ ...CREDIT, number: 'CN-1', total: 600 });
  addPayment(mcId, 'p', 4200, { ...TO_SUPPLIER, narrative });
  await mark(bill);
  expect(paidBy('p')).toEqual([]);
});
