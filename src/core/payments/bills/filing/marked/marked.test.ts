/*
 * Checks that a bill marked as paid outside the app finds the payment that was made for it, and
 * leaves alone those that may be for something else. What varies is the evidence: sum, day, bank
 * fee, currency, the number in the narrative, the payee's name or account, and which other bills
 * still wait. Many tests add the payments and then mark the bills. Others mark first and let
 * readBank do the matching, so the order of the calls is part of the case. paidBy gives an empty
 * list for a payment that no bill has taken.
 */
import { expect, test } from 'vitest';
import { linkDocument } from '#core/documents/links';
import { documentRow, updateDocument } from '#core/documents/rows';
import { eachStored } from '#core/ledger/transaction-lists';
import { SUPPLIERS } from '#sandbox/model/samples/parties';
import { DAY_MS, MINUTE_MS } from '#shared/days';
import { addPayment } from '#testing/fixtures/documents';
import { startMarking, TO_SUPPLIER } from '#testing/fixtures/marked-bills';
import { approvedBill, startPaying } from '#testing/fixtures/paying';
import { EUR_ACCOUNT } from '#testing/fixtures/portal';
import { sampleFile } from '#testing/fixtures/sample-files';
import { signIn } from '#testing/sign-in';
import { billsPaidOutside } from '../../told';
import { billsOfDocuments } from '../papers';

// Marking the bill paid in cash must not use up the payment, which names the other one. That still
// waits, so the payment stays free until it is marked as well.
test.each([
  ['of the same sum', 1180],
  ['of nearly the same sum', 1170],
])('a bill paid in cash leaves the bank’s payment to another %s that is still to be marked', async (_like, total) => {
  const { mcId, approve, mark, readBank, paidBy } = await startMarking();
  const [inCash, byBank] = [await approve({ number: 'KM-6120' }), await approve({ number: 'KM-6121', total })];
  await mark(inCash);
  addPayment(mcId, 'p', total, { ...TO_SUPPLIER, narrative: 'KM-6121' });
  await readBank();
  expect(paidBy('p')).toEqual([]);
  await mark(byBank);
  expect(paidBy('p')).toEqual(['KM-6121']);
});

test('a bill that was paid weeks later is matched though the bank has added its fee, but to no other sum', async () => {
  const { core, mcId, approve, mark, paidBy } = await startMarking();
  const bills = [await approve({ number: 'KM-1', total: 410 }), await approve({ number: 'KM-2', total: 730 })];
  await core.clock.jump(30 * DAY_MS);
  await core.clock.run(signIn(core, core.sandbox));
  const later = { ...TO_SUPPLIER, date: '2026-07-14' };
  addPayment(mcId, 'with fee', 410.61, { ...later, fee: { amount: 0.61, currency: 'EUR' } });
  // Both payments are 0.61 above their bills. Only the first says that this was the bank's fee, so
  // 410.61 counts as 410, while 730.61 stays another sum than 730.
  addPayment(mcId, 'another sum', 730.61, later);
  for (const bill of bills) await mark(bill);
  expect(['with fee', 'another sum'].map(paidBy)).toEqual([['KM-1'], []]);
});

// 416 to another firm is within a few euros of the bill's 410. It must not make the match of
// 410.61, which is 410 and the fee, look doubtful.
test('the bank’s fee doesn’t make a bill’s payment as likely as one of about the sum to another firm', async () => {
  const { mcId, approve, mark, paidBy } = await startMarking();
  const bill = await approve({ number: 'KM-1', date: '2026-06-12', total: 410 });
  addPayment(mcId, 'with fee', 410.61, { ...TO_SUPPLIER, fee: { amount: 0.61, currency: 'EUR' } });
  addPayment(mcId, 'to another', 416, { ...TO_SUPPLIER, partnerName: 'Kalkara Sails Ltd' });
  await mark(bill);
  expect(paidBy('with fee')).toEqual(['KM-1']);
});

// The card payment of 1165 is 15 short, and alone doesn't cast doubt on the one of 1180. Once it
// names the bill, it outweighs the exact sum, and that payment is left alone.
test.each([
  ['matched to that', null, ['KM-6120']],
  ['not, if the other names it', 'KM-6120', []],
])('a bill whose sum its supplier got, and about as much by card, is %s', async (_what, narrative, matched) => {
  const { mcId, approve, mark, paidBy } = await startMarking();
  const bill = await approve({ number: 'KM-6120', date: '2026-06-04' });
  addPayment(mcId, 'own', 1180, TO_SUPPLIER);
  addPayment(mcId, 'by card', 1165, { ...TO_SUPPLIER, date: '2026-06-05', cardLast4: '4417', narrative });
  await mark(bill);
  expect(paidBy('own')).toEqual(matched);
});

test('each month’s bill of one sum is matched to the payment, with the bank’s fee, that was made when it was marked', async () => {
  const { core, mcId, approve, mark, paidBy } = await startMarking();
  // Pays and marks in one go, so that KM-1 already has its payment when the second one of 410.61
  // appears.
  const pay = async (number: string, date: string, paidOn: string) => {
    const bill = await approve({ number, date, total: 410 });
    addPayment(mcId, number, 410.61, { ...TO_SUPPLIER, date: paidOn, fee: { amount: 0.61, currency: 'EUR' } });
    await mark(bill);
  };
  await pay('KM-1', '2026-06-12', '2026-06-14');
  await core.clock.jump(30 * DAY_MS);
  await core.clock.run(signIn(core, core.sandbox));
  await pay('KM-2', '2026-07-12', '2026-07-14');
  expect(['KM-1', 'KM-2'].map(paidBy)).toEqual([['KM-1'], ['KM-2']]);
});

// In the first case the payment of the 6th follows the bill of the 3rd. In the second, that of the
// 3rd comes before the bill of the 14th. Either way June's bill must take June's payment, and not
// April's or May's, which have no bill.
test.each([
  ['one that is marked weeks later is matched to the only payment that is left', '06', '03', 37],
  ['each that comes only after that is matched to the payment before it', '03', '14', 30],
])('of bills of one sum by standing order, %s', async (_which, paidOn, billedOn, days) => {
  const { core, mcId, approve, mark, paidBy } = await startMarking();
  const pay = (month: string) => {
    const date = `2026-${month}-${paidOn}`;
    return addPayment(mcId, month, 410, { ...TO_SUPPLIER, date, narrative: 'Standing order' });
  };
  // Of what was paid before, no paper has come.
  for (const month of ['04', '05', '06']) pay(month);
  await mark(await approve({ number: 'KM-1', date: `2026-06-${billedOn}`, total: 410 }));
  await core.clock.jump(days * DAY_MS);
  await core.clock.run(signIn(core, core.sandbox));
  pay('07');
  // The model would take the next month's as well.
  expect(await core.clock.run(core.bridge.reconcileStrictRun(mcId))).toMatchObject({ ok: true, unlinked: 0 });
  await mark(await approve({ number: 'KM-2', date: `2026-07-${billedOn}`, total: 410 }));
  expect(['06', '07'].map(paidBy)).toEqual([['KM-1'], ['KM-2']]);
});

// Each payment is 363, so the sum tells nothing. In the second case the narrative misleads: "Berth
// 5/26" was paid on 9 May for bill 6/26 of 5 May, though there is a bill numbered 5/26, of 5
// April. There the days have to decide.
test.each([
  [
    'that names its short number',
    [
      ['G-771', '2026-04-12', '2026-04-15', 'Fra. G-771'],
      ['G-802', '2026-05-12', '2026-05-15', 'Fra. G-802'],
      ['G-833', '2026-06-05', '2026-06-08', 'Fra. G-833'],
    ],
  ],
  [
    'of its month, which looks like the number of another',
    [
      ['5/26', '2026-04-05', '2026-04-09', 'Berth 4/26'],
      ['6/26', '2026-05-05', '2026-05-09', 'Berth 5/26'],
      ['7/26', '2026-06-05', '2026-06-09', 'Berth 6/26'],
    ],
  ],
] as const)(
  'of bills of one sum that are marked together, months later, each finds the payment %s',
  async (_which, months) => {
    const { mcId, approve, mark, paidBy } = await startMarking();
    const bills = [];
    for (const [number, date, paidOn, narrative] of months) {
      addPayment(mcId, number, 363, { ...TO_SUPPLIER, date: paidOn, narrative });
      // Put in front, so that the newest bill is marked first and could take an older one's
      // payment.
      bills.unshift(await approve({ number, date, total: 363 }));
    }
    for (const bill of bills) await mark(bill);
    expect(months.map(([number]) => paidBy(number))).toEqual(months.map(([number]) => [number]));
  },
);

// The payment of 12 June is two days before KM-2 and 23 days after KM-1. The nearer bill must not
// keep it, since KM-1 would then have none that came after it.
test('a bill that was paid in cash leaves the payment before it to the last month’s bill, which was marked with it', async () => {
  const { mcId, approve, mark, paidBy } = await startMarking();
  const bills = [
    await approve({ number: 'KM-1', date: '2026-05-20' }),
    await approve({ number: 'KM-2', date: '2026-06-14' }),
  ];
  for (const date of ['2026-05-12', '2026-06-12']) addPayment(mcId, date, 1180, { ...TO_SUPPLIER, date });
  for (const bill of bills) await mark(bill);
  expect(paidBy('2026-06-12')).toEqual(['KM-1']);
});

test('a bill is not matched to what was paid after it was marked, and is looked at again only when the bank shows more', async () => {
  const { core, mcId, approve, mark, readBank, paidBy } = await startMarking();
  await mark(await approve({ number: 'KM-6120' }));
  addPayment(mcId, 'next', 1180, { ...TO_SUPPLIER, date: '2026-06-25' });
  await readBank();
  expect(paidBy('next')).toEqual([]);
  // The count of these events stands for how often the marked bills were looked at. The next
  // reading brings no new payment, so it must not grow.
  const looks = () => core.events('reconcileChanged').length;
  const before = looks();
  await readBank();
  expect(looks()).toBe(before);
  // A new payment changes what is compared with the last look, so the bills are looked at again.
  // 1175 is 5 short of the bill and is still taken.
  addPayment(mcId, 'own', 1175, TO_SUPPLIER);
  await readBank();
  expect(paidBy('own')).toEqual(['KM-6120']);
});

// The last two values are a second bill that still waits, if any, and whether the marked one gets
// the payment. A waiting bill of 1180 from 1 July is as good an owner for a payment of 2 July, so
// nothing is matched. One of 1170, or one from 1 May, doesn't raise that doubt.
test.each([
  ['that it names', '2026-06-25', 'KM-6120', [], true],
  ['of the day on which it is due', '2026-07-02', 'Mandate 4471', [], true],
  ['that may be for the next bill, which still waits', '2026-07-02', 'Mandate 4471', ['2026-07-01', 1180], false],
  ['of its sum, though another bill of about that waits', '2026-07-02', 'Mandate 4471', ['2026-07-01', 1170], true],
  ['of the day on which it is due, though an old bill waits', '2026-07-02', 'Mandate 4471', ['2026-05-01', 1180], true],
] as const)(
  'a bill that is marked before the bank pays it is matched to the payment %s',
  async (_which, paidOn, narrative, [date, total], isPaid) => {
    const { core, mcId, approve, mark, readBank, paidBy } = await startMarking();
    await mark(await approve({ number: 'KM-6120' }));
    await core.clock.jump(18 * DAY_MS);
    await core.clock.run(signIn(core, core.sandbox));
    if (date) await approve({ number: 'KM-6121', date, total });
    await core.clock.run(core.bridge.syncLogNow(null));
    addPayment(mcId, 'p', 1180, { ...TO_SUPPLIER, date: paidOn, narrative });
    await readBank();
    expect(paidBy('p')).toEqual(isPaid ? ['KM-6120'] : []);
  },
);

// The payment of 4 June is two days before the bill of 6 June. That of 4 July comes 28 days after
// it and has the same sum, but is the next month's.
test('of equal monthly payments, a bill marked weeks after its own does not take that of the next month', async () => {
  const { core, mcId, approve, mark, readBank, paidBy } = await startMarking();
  for (const date of ['2026-05-04', '2026-06-04'])
    addPayment(mcId, date, 1180, { ...TO_SUPPLIER, date, narrative: 'Diver' });
  await mark(await approve({ number: 'KM-6120', date: '2026-06-06' }));
  await core.clock.jump(20 * DAY_MS);
  await core.clock.run(signIn(core, core.sandbox));
  addPayment(mcId, 'next', 1180, { ...TO_SUPPLIER, date: '2026-07-04', narrative: 'Diver' });
  await readBank();
  expect(paidBy('next')).toEqual([]);
});

// For 1180 euros, 1290.31 dollars are about 1.0935 to the euro, and the round 1291 has to do as
// well. 1402.15 would be about 1.188, and must stay free.
test.each([1290.31, 1291])(
  'a bill in euros that was paid with %s dollars when due is matched once marked',
  async (sum) => {
    const { mcId, approve, mark, paidBy } = await startMarking();
    addPayment(mcId, 'other', 1402.15, { ...TO_SUPPLIER, currency: 'USD' });
    addPayment(mcId, 'own', sum, { ...TO_SUPPLIER, currency: 'USD' });
    await mark(await approve({ number: 'KM-6120', date: '2026-05-15' }));
    expect([paidBy('other'), paidBy('own')]).toEqual([[], ['KM-6120']]);
  },
);

test('a bill that was paid from dollars is matched by its number, whatever the bank calls its supplier', async () => {
  const { mcId, approve, mark, paidBy } = await startMarking();
  const toOther = { date: '2026-06-15', partnerName: 'PHUKET MARINE', currency: 'USD' };
  // The first two have half of the evidence each: the right sum without the number, then the
  // number with the wrong sum. It takes both to make up for a supplier's name in another script.
  addPayment(mcId, 'unnamed', 1290.31, { ...toOther, narrative: 'Repairs' });
  addPayment(mcId, 'other', 402.15, { ...toOther, narrative: 'IV69-0044' });
  addPayment(mcId, 'own', 1290.31, { ...toOther, narrative: 'IV69-0044' });
  const vendor = { ...SUPPLIERS.chandler, name: 'บริษัท ภูเก็ต มารีน จำกัด' };
  await mark(await approve({ vendor, number: 'IV69-0044', date: '2026-06-01' }));
  expect(['unnamed', 'other', 'own'].map(paidBy)).toEqual([[], [], ['IV69-0044']]);
});

test.each([
  ['when it was due', '2026-05-20'],
  ['at once', '2026-06-15'],
  ['before it was written', '2026-06-20'],
])(
  'a bill in lei is matched to what the bank exchanged into its very sum %s, under whatever name',
  async (_when, date) => {
    const { mcId, approve, mark, paidBy } = await startMarking();
    const byCard = { date: '2026-06-15', partnerName: 'OMV 4471', cardLast4: '4411' };
    addPayment(mcId, 'other', 451.08, { ...byCard, rate: 5.077697 });
    // The bank's rate leads back to the bill: 454.97 × 5.077697 is 2310.20, the very sum in lei.
    // The other, 451.08, gives about 2290.45. So exact a sum holds even where the bill is dated
    // five days after the payment.
    addPayment(mcId, 'own', 454.97, { ...byCard, rate: 5.077697 });
    await mark(await approve({ number: 'OP-7', date, total: 2310.2, currency: 'RON' }));
    expect(['other', 'own'].map(paidBy)).toEqual([[], ['OP-7']]);
  },
);

test('a bill in dollars is matched to both parts that were paid from euros and name it, so the next isn’t asked about', async () => {
  const { core, mcId, approve, mark, paidBy } = await startMarking();
  for (const part of ['first', 'second'])
    addPayment(mcId, part, 545.3, { ...TO_SUPPLIER, narrative: `KM-6120 ${part} half` });
  await mark(await approve({ number: 'KM-6120', currency: 'USD' }));
  expect(['first', 'second'].map(paidBy)).toEqual([['KM-6120'], ['KM-6120']]);
  // 592.74 dollars are 545.30 euros at a rate of 1.087, so a half that was left without its bill
  // could pass for this one's payment. The state stays approved, as both halves are taken.
  const next = await approve({ number: 'KM-6121', total: 592.74, currency: 'USD' });
  expect(await core.clock.run(core.bridge.billGet(mcId, next))).toMatchObject({ bill: { state: 'approved' } });
});

// The name on the payment isn't the supplier's, so the account or the number has to vouch for it.
// The very sum alone isn't enough.
test.each([
  ['went to its account', { partnerAccount: SUPPLIERS.chandler.iban }, ['KM-6120']],
  ['names it', { narrative: 'Direct debit KM-6120' }, ['KM-6120']],
  ['may be for anything', { narrative: 'Direct debit' }, []],
])('under whatever name, a bill is matched to a payment of its sum if that %s', async (_which, says, paid) => {
  const { core, mcId, approve, mark, paidBy } = await startMarking();
  addPayment(mcId, 'p', 1180, { ...TO_SUPPLIER, partnerName: 'GoCardless', ...says });
  await mark(await approve({ number: 'KM-6120' }));
  expect(paidBy('p')).toEqual(paid);
  // The strict run may neither take these matches off nor add one in the last case.
  expect(await core.clock.run(core.bridge.reconcileStrictRun(mcId))).toMatchObject({ ok: true, unlinked: 0 });
  expect(paidBy('p')).toEqual(paid);
});

test('a marked bill finds its payment though its paper came from a colleague, and was read after the bank', async () => {
  const { mcId, approve, mark, readBank, paidBy } = await startMarking();
  await mark(await approve({ number: 'KM-6120' }));
  const [[document = 0] = []] = [...billsOfDocuments(mcId)];
  const { total, parsed_json, vision_parsed_at } = documentRow(document) ?? {};
  // Empties the document like one that has arrived but hasn't been read. Without a total or
  // contents, there is nothing to match.
  updateDocument(document, { source: 'network', total: null, parsed_json: '{}', vision_parsed_at: null });
  addPayment(mcId, 'p', 1180, TO_SUPPLIER);
  await readBank();
  expect(paidBy('p')).toEqual([]);
  // No payment is new at the next reading. The bills are looked at again because the time at which
  // their papers were read is part of what is compared.
  updateDocument(document, { total, parsed_json, vision_parsed_at });
  await readBank();
  expect(paidBy('p')).toEqual(['KM-6120']);
});

test('a marked bill finds its payment though all was matched before the bank showed that', async () => {
  const { core, mcId, approve, mark, readBank, paidBy } = await startMarking();
  addPayment(mcId, 'other', 77, TO_SUPPLIER);
  await mark(await approve({ number: 'KM-6120' }));
  expect(await core.clock.run(core.bridge.reconcileStrictRun(mcId))).toMatchObject({ ok: true, checked: 1 });
  await core.clock.advance(MINUTE_MS);
  addPayment(mcId, 'p', 1180, TO_SUPPLIER);
  await readBank();
  expect(paidBy('p')).toEqual(['KM-6120']);
});

test('of two monthly bills that were paid from dollars when they were due, each finds its own payment', async () => {
  const { mcId, approve, mark, paidBy } = await startMarking();
  const bills = [
    await approve({ number: 'KM-6120', date: '2026-04-15', total: 1180.4 }),
    await approve({ number: 'KM-6121', date: '2026-05-15', total: 1180.4 }),
  ];
  // Both rates lead to 1180.40 (1290.31 × 0.914819 and 1284.11 × 0.919236), so the days have to
  // tell the payments apart. This one was made on 15 May, the very day of KM-6121, but is for the
  // bill of a month before.
  addPayment(mcId, 'first', 1290.31, { ...TO_SUPPLIER, date: '2026-05-15', currency: 'USD', rate: 0.914819 });
  addPayment(mcId, 'second', 1284.11, { ...TO_SUPPLIER, currency: 'USD', rate: 0.919236 });
  for (const bill of bills) await mark(bill);
  expect([paidBy('first'), paidBy('second')]).toEqual([['KM-6120'], ['KM-6121']]);
});

test('monthly bills that a card in dollars has paid on their days are matched though all were listed before', async () => {
  const { mcId, approve, mark, paidBy } = await startMarking();
  const paid = { ...TO_SUPPLIER, currency: 'USD', cardLast4: '4417' };
  addPayment(mcId, 'KM-1', 1290.31, { ...paid, date: '2026-05-01' });
  addPayment(mcId, 'KM-2', 1284.11, { ...paid, date: '2026-06-01' });
  addPayment(mcId, 'another', 60, { date: '2026-06-14', partnerName: 'Sultana' });
  await mark(await approve({ number: 'KM-1', date: '2026-05-01' }));
  await mark(await approve({ number: 'KM-2', date: '2026-06-01' }));
  expect(['KM-1', 'KM-2'].map(paidBy)).toEqual([['KM-1'], ['KM-2']]);
});

// The transfer of 10 June is five days before the bill. No bill of the month before is there to
// take it, and it still has to stay free.
test('a bill that is paid from dollars when it is due leaves the transfer before it to the last month’s', async () => {
  const { mcId, approve, mark, paidBy } = await startMarking();
  addPayment(mcId, 'last', 1290.31, { ...TO_SUPPLIER, date: '2026-06-10', currency: 'USD' });
  await mark(await approve({ number: 'KM-6121', date: '2026-06-15' }));
  expect(paidBy('last')).toEqual([]);
});

test('a payment that names its bill is that one’s, though a like bill still waits', async () => {
  const { mcId, approve, mark, paidBy } = await startMarking();
  // Both are approved, but just the first is kept to be marked. The payment is 15 short of KM-6121
  // and 20 short of the waiting KM-6120, so the number has to decide.
  const [bill] = [await approve({ number: 'KM-6121' }), await approve({ number: 'KM-6120', total: 1185 })];
  addPayment(mcId, 'p', 1165, { ...TO_SUPPLIER, narrative: 'KM-6121' });
  await mark(bill);
  expect(paidBy('p')).toEqual(['KM-6121']);
});

test.each(['2026-06-07', TO_SUPPLIER.date])(
  'a bill keeps the payment that stayed, though one of %s came back',
  async (date) => {
    const { core, mcId, approve, mark, paidBy } = await startMarking();
    const bill = await approve({ number: 'KM-6120' });
    await approve({ number: 'KM-7120', date: '2026-07-01' });
    // Three rows for one debt: a payment that was returned, the money coming back, and the payment
    // made again. In the second case they share one day, so it can't be the day that tells the
    // first from the last.
    addPayment(mcId, 'first', 1180, { ...TO_SUPPLIER, date, state: 'RETURNED' });
    addPayment(mcId, 'back', -1180, { ...TO_SUPPLIER, date });
    addPayment(mcId, 'again', 1180, TO_SUPPLIER);
    await mark(bill);
    expect([paidBy('first'), paidBy('again')]).toEqual([[], ['KM-6120']]);
    expect(await core.clock.run(core.bridge.reconcileStrictRun(mcId))).toMatchObject({ ok: true });
    expect([paidBy('first'), paidBy('again')]).toEqual([[], ['KM-6120']]);
    expect((await core.clock.run(core.bridge.toPayView(mcId, true))).open).toMatchObject([{ invoice: 'KM-7120' }]);
  },
);

test('a bill that was marked as paid by mistake is owed whole once it is opened again', async () => {
  const { core, mcId, approve, mark, paidBy } = await startMarking();
  const { bridge, clock } = core;
  const bill = await approve({ number: 'KM-6120' });
  addPayment(mcId, 'p', 1175, TO_SUPPLIER);
  await mark(bill);
  expect(paidBy('p')).toEqual(['KM-6120']);
  expect(await clock.run(bridge.billAct(mcId, bill, 'reopen'))).toMatchObject({ ok: true });
  expect(paidBy('p')).toEqual([]);
  // Opening the bill again has dropped the guessed link, so restMinor is null: no part of the bill
  // counts as paid.
  expect((await clock.run(bridge.toPayView(mcId, true))).open).toMatchObject([{ invoice: 'KM-6120', restMinor: null }]);
  // The link was dropped as 'auto' and not by a person, so the payment isn't kept off the bill,
  // and marking finds it anew.
  await mark(bill);
  expect(paidBy('p')).toEqual(['KM-6120']);
});

test.each([
  ['payment', undefined, ['KM-6120']],
  ['purchase with its slip', '4417', []],
])(
  'the %s that the service has tied to one bill is not found for another of its sum, which was paid in cash',
  async (_what, card, matched) => {
    const { core, id, holder } = await startPaying({ jobs: true });
    const { bridge, clock } = core;
    const bills = [await approvedBill(core, { number: 'KM-6120' }), await approvedBill(core, { date: '2026-06-10' })];
    holder.addRows([
      { account: EUR_ACCOUNT.number, amount: -1180, narrative: 'Ropes', ...TO_SUPPLIER, date: '2026-06-12', card },
    ]);
    await clock.run(bridge.bankSyncHistory(id));
    const [bought] = eachStored(id);
    const slip = card && (await clock.run(bridge.invoiceParse(id, await sampleFile({ type: 'receipt' }))));
    if (slip) linkDocument(slip.id, String(bought?.id), { by: 'auto' });
    await clock.advance(5 * MINUTE_MS);
    for (const bill of bills) {
      expect(await clock.run(bridge.billPay(id, bill.id, { method: 'outside' }))).toMatchObject({ ok: true });
      await clock.advance(5 * MINUTE_MS);
    }
    expect(billsPaidOutside(core.mcId)).toMatchObject([{ tiedTo: expect.any(String) }, { tiedTo: null }]);
    const documents = bills.map(({ invoiceId }) => documentRow(invoiceId));
    // The second bill has the same sum but must not get the first one's payment. With the slip
    // neither bill is linked, since the purchase stays with its receipt.
    const linked = documents.filter((document) => document?.linked_transfer_id);
    expect(linked.map((document) => document?.invoice_number)).toEqual(matched);
  },
);
