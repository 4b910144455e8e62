/*
 * Checks which of the bank's payments a bill is matched to once someone marks it as paid outside
 * the app. Most tests go the same way: `start` signs in, bills are added and approved through the
 * bridge, payments are put straight into the ledger, and `mark` or `readBank` lets a minute of the
 * test clock pass before `paidBy` reads the links. The order of these calls is what is being
 * tested: a payment added before `mark` is there when the bill is marked, while one added later is
 * followed by `readBank`. Tests of payments that the service has itself tied to a bill use
 * `startPaying` and a simulated account holder instead, and sync the history through the bridge.
 */
import { expect, test } from 'vitest';
import { signals } from '#core/base/signals';
import { keep as keepRates } from '#core/budget/network/rates';
import { linkDocument, linksOf } from '#core/documents/links';
import { listLinksForTransfer } from '#core/documents/links/lists';
import { documentRow } from '#core/documents/rows';
import { eachStored } from '#core/ledger/transaction-lists';
import { SUPPLIERS } from '#sandbox/model/samples/parties';
import type { SampleFacts } from '#sandbox/model/samples/reading';
import { DAY_MS, MINUTE_MS } from '#shared/days';
import { setUpPaymentKey } from '#testing/addon';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { approvedBill, startPaying } from '#testing/fixtures/paying';
import { EUR_ACCOUNT } from '#testing/fixtures/portal';
import { sampleFile } from '#testing/fixtures/sample-files';
import { signIn, startSignedIn } from '#testing/sign-in';
import { billsPaidOutside } from '../told';

/**
 * Spread first into a payment's facts, so that whatever a test writes after it, such as another
 * date or partner name, wins.
 */
const TO = { partnerName: 'Kalkara Marine Supplies Ltd', date: '2026-06-15' };

/**
 * Each test calls this for itself, so no bills, payments or links are handed from one test to the
 * next. The payment key is set up before any bill is added.
 */
async function start() {
  const core = await startSignedIn();
  const { bridge, clock, mcId } = core;
  await setUpPaymentKey(core);
  // Takes a bill the whole way from a sample file to an approved one and answers its id, which
  // `mark` and `press` need. Facts that a test leaves out come from the sample: where no total is
  // given, the payments below reckon with 1180.
  const approve = async (facts: SampleFacts) => {
    const { added } = await clock.run(bridge.billAddFiles(mcId, [await sampleFile(facts)]));
    const id = added[0]?.bill ?? '';
    await clock.run(bridge.billAct(mcId, id, 'decide', { decision: 'approve' }));
    return id;
  };
  // Insists that the press itself succeeds, so a later empty `paidBy` means that nothing was
  // matched and not that the bill was never marked. The minute gives the matching that follows the
  // press time to run.
  const mark = async (bill: string) => {
    expect(await clock.run(bridge.billPay(mcId, bill, { method: 'outside' }))).toMatchObject({ ok: true });
    await clock.advance(MINUTE_MS);
  };
  // Stands for a sync of the bank's history: it raises the signal that a sync would, then lets a
  // minute pass. Tests that add payments after marking a bill call it before they look for links.
  const readBank = async () => {
    signals().historySynced(mcId);
    await clock.advance(MINUTE_MS);
  };
  // Goes from the payment to its documents, so one payment that settles several bills gives
  // several numbers and an unmatched one gives an empty list. Where more than one is expected the
  // tests sort them, so as not to rest on the order of the links.
  const paidBy = (payment: string) =>
    listLinksForTransfer(mcId, payment).map(({ invoiceId }) => documentRow(invoiceId)?.invoice_number);
  // Unlike `mark`, this expects nothing and lets no time pass: it hands back the raw answer, so
  // that a test can look at a refusal as well as at a payment under way.
  const press = (bill: string, method: string) =>
    clock.run(bridge.billPay(mcId, bill, { method, fromAccount: EUR_ACCOUNT.number }));
  return { core, mcId, approve, press, mark, readBank, paidBy };
}

// Only KM-6120 is marked at first, and the payment names KM-6121, which is still approved. The
// payment has to stay free until its own bill is marked, whether the sums are equal (1180 and
// 1180) or only close (1180 and 1170).
test.each([
  ['of the same sum', 1180],
  ['of nearly the same sum', 1170],
])('a bill paid in cash leaves the bank’s payment to another %s that is still to be marked', async (_like, total) => {
  const { mcId, approve, mark, readBank, paidBy } = await start();
  const [inCash, byBank] = [await approve({ number: 'KM-6120' }), await approve({ number: 'KM-6121', total })];
  await mark(inCash);
  addPayment(mcId, 'p', total, { ...TO, narrative: 'KM-6121' });
  await readBank();
  expect(paidBy('p')).toEqual([]);
  await mark(byBank);
  expect(paidBy('p')).toEqual(['KM-6121']);
});

// Both payments are 0.61 above their bills, but only the first says that 0.61 of it is a fee:
// 410.61 − 0.61 = 410, the exact total of KM-1. For 730.61 no fee is given, so after these weeks
// it must not pass for 730.
test('a bill that was paid weeks later is matched though the bank has added its fee, but to no other sum', async () => {
  const { core, mcId, approve, mark, paidBy } = await start();
  const bills = [await approve({ number: 'KM-1', total: 410 }), await approve({ number: 'KM-2', total: 730 })];
  await core.clock.jump(30 * DAY_MS);
  // The clock has jumped by a month, so the test signs in anew before it uses the bridge again.
  await core.clock.run(signIn(core, core.sandbox));
  const later = { ...TO, date: '2026-07-14' };
  addPayment(mcId, 'with fee', 410.61, { ...later, fee: { amount: 0.61, currency: 'EUR' } });
  addPayment(mcId, 'another sum', 730.61, later);
  for (const bill of bills) await mark(bill);
  expect(['with fee', 'another sum'].map(paidBy)).toEqual([['KM-1'], []]);
});

// Two payments of one day compete for a bill of 410: 410.61, with its fee of 0.61, to the supplier
// itself, and 416 to a firm whose name begins alike. If the fee counted as a difference in the
// sum, the two could look equally likely and the bill might be left without either.
test('the bank’s fee doesn’t make a bill’s payment as likely as one of about the sum to another firm', async () => {
  const { mcId, approve, mark, paidBy } = await start();
  const bill = await approve({ number: 'KM-1', date: '2026-06-12', total: 410 });
  addPayment(mcId, 'with fee', 410.61, { ...TO, fee: { amount: 0.61, currency: 'EUR' } });
  addPayment(mcId, 'to another', 416, { ...TO, partnerName: 'Kalkara Sails Ltd' });
  await mark(bill);
  expect(paidBy('with fee')).toEqual(['KM-1']);
});

// Both rounds have the same sum, fee and supplier, so only the dates tell them apart. The second
// bill is marked when the first payment is already linked, and the last line checks that the first
// link has not moved.
test('each month’s bill of one sum is matched to the payment, with the bank’s fee, that was made when it was marked', async () => {
  const { core, mcId, approve, mark, paidBy } = await start();
  const pay = async (number: string, date: string, paidOn: string) => {
    const bill = await approve({ number, date, total: 410 });
    addPayment(mcId, number, 410.61, { ...TO, date: paidOn, fee: { amount: 0.61, currency: 'EUR' } });
    await mark(bill);
  };
  await pay('KM-1', '2026-06-12', '2026-06-14');
  await core.clock.jump(30 * DAY_MS);
  await core.clock.run(signIn(core, core.sandbox));
  await pay('KM-2', '2026-07-12', '2026-07-14');
  expect(['KM-1', 'KM-2'].map(paidBy)).toEqual([['KM-1'], ['KM-2']]);
});

// Three payments of 410 are there before the first bill, and those of April and May have no bill
// at all. KM-1, dated 2026-06-03, has to take the one of 2026-06-06, the nearest after it. KM-2
// then has to take the new one of July rather than fall back on an older one that is still free.
test('of bills of one sum by standing order, one that is marked weeks later is matched to the only payment that is left', async () => {
  const { core, mcId, approve, mark, paidBy } = await start();
  const pay = (date: string) => addPayment(mcId, date, 410, { ...TO, date, narrative: 'Standing order' });
  // Of what was paid before, no paper has come.
  for (const date of ['2026-04-06', '2026-05-06', '2026-06-06']) pay(date);
  await mark(await approve({ number: 'KM-1', date: '2026-06-03', total: 410 }));
  await core.clock.jump(37 * DAY_MS);
  await core.clock.run(signIn(core, core.sandbox));
  pay('2026-07-06');
  await mark(await approve({ number: 'KM-2', date: '2026-07-03', total: 410 }));
  expect(['2026-06-06', '2026-07-06'].map(paidBy)).toEqual([['KM-1'], ['KM-2']]);
});

// In the second set the words mislead: the bill numbered 5/26 was paid with “Berth 4/26”, while
// “Berth 5/26” stands on the payment for the bill 6/26. A match by number alone would shift every
// link by a month, so the dates have to outweigh it: each payment comes three or four days after
// its own bill.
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
    const { mcId, approve, mark, paidBy } = await start();
    const bills = [];
    for (const [number, date, paidOn, narrative] of months) {
      addPayment(mcId, number, 363, { ...TO, date: paidOn, narrative });
      // Puts the newest bill first, so the bills are marked in the reverse order of their
      // payments. Pairing the first marked with the oldest payment would fail here.
      bills.unshift(await approve({ number, date, total: 363 }));
    }
    for (const bill of bills) await mark(bill);
    // Each payment was stored under its bill's number, so the expected list is simply every number
    // by itself.
    expect(months.map(([number]) => paidBy(number))).toEqual(months.map(([number]) => [number]));
  },
);

// The payment of 2026-06-12 comes two days before KM-2 was written but three weeks after KM-1, so
// it belongs to KM-1, and KM-2 is the one paid in cash. The payment of 2026-05-12 is older than
// both bills.
test('a bill that was paid in cash leaves the payment before it to the last month’s bill, which was marked with it', async () => {
  const { mcId, approve, mark, paidBy } = await start();
  const bills = [
    await approve({ number: 'KM-1', date: '2026-05-20' }),
    await approve({ number: 'KM-2', date: '2026-06-14' }),
  ];
  for (const date of ['2026-05-12', '2026-06-12']) addPayment(mcId, date, 1180, { ...TO, date });
  for (const bill of bills) await mark(bill);
  expect(paidBy('2026-06-12')).toEqual(['KM-1']);
});

// Three steps: a payment dated ten days after the marking is left alone, a sync that brings
// nothing new causes no further look, and a payment of 1175 on the right day is then accepted for
// the bill of 1180. The last step shows that the bill was still waiting, not given up.
test('a bill is not matched to what was paid after it was marked, and is looked at again only when the bank shows more', async () => {
  const { core, mcId, approve, mark, readBank, paidBy } = await start();
  await mark(await approve({ number: 'KM-6120' }));
  addPayment(mcId, 'next', 1180, { ...TO, date: '2026-06-25' });
  await readBank();
  expect(paidBy('next')).toEqual([]);
  // Counts the events that tell of changed matches, which serves as a measure of whether the
  // matching ran again.
  const looks = () => core.events('reconcileChanged').length;
  const before = looks();
  await readBank();
  expect(looks()).toBe(before);
  addPayment(mcId, 'own', 1175, TO);
  await readBank();
  expect(paidBy('own')).toEqual(['KM-6120']);
});

// The bill is marked first and the bank pays it later. A payment ten days later is accepted if it
// names the bill; one that names nothing must fall on the day the bill is due. Even then another
// approved bill gets in the way if it is dated close by and has the very sum: 1180 of 2026-07-01
// blocks the match, while 1170 of that day or 1180 of 2026-05-01 doesn't.
test.each([
  ['that it names', '2026-06-25', 'KM-6120', [], true],
  ['of the day on which it is due', '2026-07-02', 'Mandate 4471', [], true],
  ['that may be for the next bill, which still waits', '2026-07-02', 'Mandate 4471', ['2026-07-01', 1180], false],
  ['of its sum, though another bill of about that waits', '2026-07-02', 'Mandate 4471', ['2026-07-01', 1170], true],
  ['of the day on which it is due, though an old bill waits', '2026-07-02', 'Mandate 4471', ['2026-05-01', 1180], true],
] as const)(
  'a bill that is marked before the bank pays it is matched to the payment %s',
  async (_which, paidOn, narrative, [date, total], isPaid) => {
    const { core, mcId, approve, mark, readBank, paidBy } = await start();
    await mark(await approve({ number: 'KM-6120' }));
    await core.clock.jump(18 * DAY_MS);
    await core.clock.run(signIn(core, core.sandbox));
    // The first two cases carry an empty tuple, so `date` is undefined there and no second bill is
    // made.
    if (date) await approve({ number: 'KM-6121', date, total });
    await core.clock.run(core.bridge.syncLogNow(null));
    addPayment(mcId, 'p', 1180, { ...TO, date: paidOn, narrative });
    await readBank();
    expect(paidBy('p')).toEqual(isPaid ? ['KM-6120'] : []);
  },
);

// By the time July's payment is listed, the bill has been marked for weeks and two older payments
// of the same sum are known. Since the money goes out on the 4th of each month, the one of
// 2026-07-04 belongs to the next month's bill. The test checks only that this one stays free.
test('of equal monthly payments, a bill marked weeks after its own does not take that of the next month', async () => {
  const { core, mcId, approve, mark, readBank, paidBy } = await start();
  for (const date of ['2026-05-04', '2026-06-04']) addPayment(mcId, date, 1180, { ...TO, date, narrative: 'Diver' });
  await mark(await approve({ number: 'KM-6120', date: '2026-06-06' }));
  await core.clock.jump(20 * DAY_MS);
  await core.clock.run(signIn(core, core.sandbox));
  addPayment(mcId, 'next', 1180, { ...TO, date: '2026-07-04', narrative: 'Diver' });
  await readBank();
  expect(paidBy('next')).toEqual([]);
});

// At 1.087 the bill's 1180 euros are 1282.66 dollars. Both sums tried are about 0.6% above that,
// as a bank's own rate may well be, and have to match. The other payment, 1402.15, is some 9%
// above and must not, though it went to the same supplier on the same day.
test.each([1290.31, 1291])(
  'a bill in euros that was paid with %s dollars when due is matched once marked',
  async (sum) => {
    const { mcId, approve, mark, paidBy } = await start();
    keepRates({ latest: null, tables: { '2026-06-15': { USD: '1.087' } } });
    addPayment(mcId, 'other', 1402.15, { ...TO, currency: 'USD' });
    addPayment(mcId, 'own', sum, { ...TO, currency: 'USD' });
    await mark(await approve({ number: 'KM-6120', date: '2026-05-15' }));
    expect([paidBy('other'), paidBy('own')]).toEqual([[], ['KM-6120']]);
  },
);

// The partner's name is in another script than the supplier's, so it can't help. Of the three
// payments one has the right sum but no number, one has the number but only 402.15 dollars, and
// one has both: 1290.31 is close to 1180 × 1.087 = 1282.66. Only the last may match.
test('a bill that was paid from dollars is matched by its number, whatever the bank calls its supplier', async () => {
  const { mcId, approve, mark, paidBy } = await start();
  keepRates({ latest: null, tables: { '2026-06-15': { USD: '1.087' } } });
  const toOther = { date: '2026-06-15', partnerName: 'PHUKET MARINE', currency: 'USD' };
  addPayment(mcId, 'unnamed', 1290.31, { ...toOther, narrative: 'Repairs' });
  addPayment(mcId, 'other', 402.15, { ...toOther, narrative: 'IV69-0044' });
  addPayment(mcId, 'own', 1290.31, { ...toOther, narrative: 'IV69-0044' });
  const vendor = { ...SUPPLIERS.chandler, name: 'บริษัท ภูเก็ต มารีน จำกัด' };
  await mark(await approve({ vendor, number: 'IV69-0044', date: '2026-06-01' }));
  expect(['unnamed', 'other', 'own'].map(paidBy)).toEqual([[], [], ['IV69-0044']]);
});

// The payment carries the bank's own rate, so the sum can be checked to the cent: 454.97 ×
// 5.077697 = 2310.20 lei, the bill's total, while 451.08 comes to only 2290.45. So exact a sum is
// enough by itself, even with a stranger's name and with a bill dated five days after the payment.
test.each([
  ['when it was due', '2026-05-20'],
  ['at once', '2026-06-15'],
  ['before it was written', '2026-06-20'],
])(
  'a bill in lei is matched to what the bank exchanged into its very sum %s, under whatever name',
  async (_when, date) => {
    const { mcId, approve, mark, paidBy } = await start();
    const byCard = { date: '2026-06-15', partnerName: 'OMV 4471', cardLast4: '4411' };
    addPayment(mcId, 'other', 451.08, { ...byCard, rate: 5.077697 });
    addPayment(mcId, 'own', 454.97, { ...byCard, rate: 5.077697 });
    await mark(await approve({ number: 'OP-7', date, total: 2310.2, currency: 'RON' }));
    expect(['other', 'own'].map(paidBy)).toEqual([[], ['OP-7']]);
  },
);

// The bill is for 1180 dollars, or 1085.56 euros at 1.087, and the two parts come to 1090.60. Both
// name the bill, so both have to be linked to it.
test('a bill in dollars is matched to both parts that were paid from euros and name it, so the next isn’t asked about', async () => {
  const { core, mcId, approve, mark, paidBy } = await start();
  keepRates({ latest: null, tables: { '2026-06-15': { USD: '1.087' } } });
  for (const part of ['first', 'second']) addPayment(mcId, part, 545.3, { ...TO, narrative: `KM-6120 ${part} half` });
  await mark(await approve({ number: 'KM-6120', currency: 'USD' }));
  expect(['first', 'second'].map(paidBy)).toEqual([['KM-6120'], ['KM-6120']]);
  // At that rate 592.74 dollars are 545.30 euros, exactly one of the two parts. Had a part been
  // left unmatched, it could be taken for a payment of this bill; since both are linked, the bill
  // simply stays approved.
  const next = await approve({ number: 'KM-6121', total: 592.74, currency: 'USD' });
  expect(await core.clock.run(core.bridge.billGet(mcId, next))).toMatchObject({ bill: { state: 'approved' } });
});

// The partner's name is that of a collector and not of the supplier, so the sum alone proves
// little. Either the supplier's account number or the bill's number has to back it up.
test.each([
  ['went to its account', { partnerAccount: SUPPLIERS.chandler.iban }, ['KM-6120']],
  ['names it', { narrative: 'Direct debit KM-6120' }, ['KM-6120']],
  ['may be for anything', { narrative: 'Direct debit' }, []],
])('under whatever name, a bill is matched to a payment of its sum if that %s', async (_which, says, paid) => {
  const { core, mcId, approve, mark, paidBy } = await start();
  addPayment(mcId, 'p', 1180, { ...TO, partnerName: 'GoCardless', ...says });
  await mark(await approve({ number: 'KM-6120' }));
  expect(paidBy('p')).toEqual(paid);
  // A strict run looks at the links afresh. It must neither undo a link that was made on this
  // evidence nor add one in the case that had none, so the same list is expected again below.
  expect(await core.clock.run(core.bridge.reconcileStrictRun(mcId))).toMatchObject({ ok: true, unlinked: 0 });
  expect(paidBy('p')).toEqual(paid);
});

// The whole matching has already run once, when only an unrelated payment of 77 was there. The
// bill must not count as done with after that: when the bank lists the 1180 later, it still has to
// be found.
test('a marked bill finds its payment though all was matched before the bank showed that', async () => {
  const { core, mcId, approve, mark, readBank, paidBy } = await start();
  addPayment(mcId, 'other', 77, TO);
  await mark(await approve({ number: 'KM-6120' }));
  expect(await core.clock.run(core.bridge.reconcileStrictRun(mcId))).toMatchObject({ ok: true, checked: 1 });
  await core.clock.advance(MINUTE_MS);
  addPayment(mcId, 'p', 1180, TO);
  await readBank();
  expect(paidBy('p')).toEqual(['KM-6120']);
});

// Reckoned with its own rate, each payment is exactly 1180.40 euros (1290.31 × 0.914819 and
// 1284.11 × 0.919236), so the sums can't tell them apart. The first is dated a month after KM-6120
// but on the very day of KM-6121, so it could be for either. Leaving both unmatched is the
// expected answer here, not a wrong link.
test('of two monthly bills that were paid from dollars when they were due, neither takes the other’s payment', async () => {
  const { mcId, approve, mark, paidBy } = await start();
  keepRates({ latest: null, tables: { '2026-05-15': { USD: '1.087' }, '2026-06-15': { USD: '1.087' } } });
  const bills = [
    await approve({ number: 'KM-6120', date: '2026-04-15', total: 1180.4 }),
    await approve({ number: 'KM-6121', date: '2026-05-15', total: 1180.4 }),
  ];
  addPayment(mcId, 'first', 1290.31, { ...TO, date: '2026-05-15', currency: 'USD', rate: 0.914819 });
  addPayment(mcId, 'second', 1284.11, { ...TO, currency: 'USD', rate: 0.919236 });
  for (const bill of bills) await mark(bill);
  expect([paidBy('first'), paidBy('second')]).toEqual([[], []]);
});

// Here each purchase falls on the day of its own bill, which is enough to tell the two apart
// although their sums in dollars differ by only 6.20. The payment of 60 is the latest in the list,
// so the bank has already shown days after both purchases when the bills are marked.
test('monthly bills that a card in dollars has paid on their days are matched though all were listed before', async () => {
  const { mcId, approve, mark, paidBy } = await start();
  keepRates({ latest: null, tables: { '2026-05-01': { USD: '1.087' }, '2026-06-01': { USD: '1.087' } } });
  const paid = { ...TO, currency: 'USD', cardLast4: '4417' };
  addPayment(mcId, 'KM-1', 1290.31, { ...paid, date: '2026-05-01' });
  addPayment(mcId, 'KM-2', 1284.11, { ...paid, date: '2026-06-01' });
  addPayment(mcId, 'another', 60, { date: '2026-06-14', partnerName: 'Sultana' });
  await mark(await approve({ number: 'KM-1', date: '2026-05-01' }));
  await mark(await approve({ number: 'KM-2', date: '2026-06-01' }));
  expect(['KM-1', 'KM-2'].map(paidBy)).toEqual([['KM-1'], ['KM-2']]);
});

// The sum would fit, as 1290.31 dollars are about 0.6% above 1180 euros at 1.087, but the transfer
// was made five days before the bill was written. It has to stay free for an earlier bill.
test('a bill that is paid from dollars when it is due leaves the transfer before it to the last month’s', async () => {
  const { mcId, approve, mark, paidBy } = await start();
  keepRates({ latest: null, tables: { '2026-06-10': { USD: '1.087' } } });
  addPayment(mcId, 'last', 1290.31, { ...TO, date: '2026-06-10', currency: 'USD' });
  await mark(await approve({ number: 'KM-6121', date: '2026-06-15' }));
  expect(paidBy('last')).toEqual([]);
});

// The payment of 1165 is near both totals, the sample's and 1185, and KM-6120 is still waiting for
// money. The number in the narrative decides. Both bills have to be approved before the first is
// marked, or there would be no rival.
test('a payment that names its bill is that one’s, though a like bill still waits', async () => {
  const { mcId, approve, mark, paidBy } = await start();
  const [bill] = [await approve({ number: 'KM-6121' }), await approve({ number: 'KM-6120', total: 1185 })];
  addPayment(mcId, 'p', 1165, { ...TO, narrative: 'KM-6121' });
  await mark(bill);
  expect(paidBy('p')).toEqual(['KM-6121']);
});

// The payments come to 300 or 601, far below the bill's 1180, since the first part isn't among
// them. With a sum that proves nothing, only the bill's number can tie a part to it, and the
// strict run has to keep such links as well.
test.each([
  ['a rest that names it', ['KM-6120 balance'], ['KM-6120']],
  ['all parts that name it', ['KM-6120 second stage', 'Rest of KM-6120'], ['KM-6120', 'KM-6120']],
  ['no part that doesn’t', ['Balance'], []],
])('a bill whose first part was paid ahead is matched to %s once it is marked', async (_which, words, paid) => {
  const { core, mcId, approve, mark, paidBy } = await start();
  const bill = await approve({ number: 'KM-6120' });
  for (const [index, narrative] of words.entries()) addPayment(mcId, `p${index}`, 300 + index, { ...TO, narrative });
  await mark(bill);
  const found = () => words.flatMap((_words, index) => paidBy(`p${index}`));
  expect(found()).toEqual(paid);
  expect(await core.clock.run(core.bridge.reconcileStrictRun(mcId))).toMatchObject({ ok: true, unlinked: 0 });
  expect(found()).toEqual(paid);
});

// The deposit and the rest add up to the invoice: 472.35 + 707.65 = 1180, or 590 + 590. The
// deposit therefore ends with two documents, its pro forma and the invoice, and the rest with the
// invoice alone. With two halves the rest also equals the pro forma's total, yet must not be
// linked to it.
test.each([
  ['of odd sums', 472.35],
  ['of two halves', 590],
])(
  'a bill whose deposit was paid on a pro forma is matched to that and to the rest, which names nothing, %s',
  async (_which, deposit) => {
    const { mcId, approve, mark, paidBy } = await start();
    addPayment(mcId, 'deposit', deposit, { ...TO, date: '2026-05-22', narrative: 'Deposit' });
    await mark(await approve({ type: 'proforma', number: 'PF-77', date: '2026-05-20', total: deposit }));
    const bill = await approve({ number: 'KM-6120', date: '2026-06-08' });
    addPayment(mcId, 'rest', 1180 - deposit, { ...TO, narrative: 'Balance' });
    await mark(bill);
    expect(['deposit', 'rest'].map((id) => paidBy(id).sort())).toEqual([['KM-6120', 'PF-77'], ['KM-6120']]);
  },
);

// In dollars each part is about 0.6% above the rate: 472.35 × 1.087 = 513.44 against 516.52, and
// 707.65 × 1.087 = 769.22 against 773.84. The second case pays the rest in euros, so parts in two
// currencies have to be added up to the one total of 1180.
test.each([
  ['and the rest', 'USD', 773.84],
  ['and the rest from euros', 'EUR', 707.65],
])(
  'a deposit that was paid from dollars is matched to its pro forma and to the invoice, %s',
  async (_which, currency, rest) => {
    const { mcId, approve, mark, paidBy } = await start();
    keepRates({ latest: null, tables: { '2026-05-22': { USD: '1.087' }, '2026-06-15': { USD: '1.087' } } });
    addPayment(mcId, 'deposit', 516.52, { ...TO, date: '2026-05-22', narrative: 'Deposit', currency: 'USD' });
    addPayment(mcId, 'another', 60, { date: '2026-06-05', partnerName: 'Sultana' });
    await mark(await approve({ type: 'proforma', number: 'PF-77', date: '2026-05-20', total: 472.35 }));
    // Checked before the invoice exists, so that the link to the pro forma is known to come first
    // and the invoice to join it later.
    expect(paidBy('deposit')).toEqual(['PF-77']);
    const bill = await approve({ number: 'KM-6120', date: '2026-06-08' });
    addPayment(mcId, 'rest', rest, { ...TO, narrative: 'Balance', currency });
    await mark(bill);
    expect(['deposit', 'rest'].map((id) => paidBy(id).sort())).toEqual([['KM-6120', 'PF-77'], ['KM-6120']]);
  },
);

// One payment, two documents of the same sum: the pro forma is marked first and takes it. The
// invoice, written 17 days after the payment, then has to join that link and not be left as
// unpaid.
test('an invoice that was paid whole on its pro forma, from dollars, is matched to that', async () => {
  const { mcId, approve, mark, paidBy } = await start();
  keepRates({ latest: null, tables: { '2026-05-22': { USD: '1.087' } } });
  addPayment(mcId, 'p', 1290.31, { ...TO, date: '2026-05-22', currency: 'USD' });
  addPayment(mcId, 'another', 60, { date: '2026-06-05', partnerName: 'Sultana' });
  await mark(await approve({ type: 'proforma', number: 'PF-77', date: '2026-05-20' }));
  await mark(await approve({ number: 'KM-6120', date: '2026-06-08' }));
  expect(paidBy('p').sort()).toEqual(['KM-6120', 'PF-77']);
});

// The service ties a payment to one bill only, here the deposit to the pro forma, and knows of
// none for the invoice. The invoice still has to get both payments, and the amounts allocated to
// it, 707.65 and 472.35, make up its 1180.
test('a deposit that the service has tied to its pro forma is matched to the invoice all the same', async () => {
  const { core, id, holder } = await startPaying({ jobs: true });
  const { bridge, clock } = core;
  // Runs one bill through in the order of real life: approved, paid at the bank, synced, then
  // marked. The waits of five minutes let the background jobs work between the steps. It answers
  // the document's id, not the bill's, because links are kept by document.
  const payMarked = async (amount: number, date: string, facts: SampleFacts) => {
    const bill = await approvedBill(core, facts);
    holder.addRows([{ account: EUR_ACCOUNT.number, amount: -amount, narrative: 'Thanks', ...TO, date }]);
    await clock.run(bridge.bankSyncHistory(id));
    await clock.advance(5 * MINUTE_MS);
    expect(await clock.run(bridge.billPay(id, bill.id, { method: 'outside' }))).toMatchObject({ ok: true });
    await clock.advance(5 * MINUTE_MS);
    return bill.invoiceId;
  };
  await payMarked(472.35, '2026-06-10', { type: 'proforma', number: 'PF-77', date: '2026-06-08', total: 472.35 });
  const invoice = await payMarked(707.65, '2026-06-13', { number: 'KM-6120', date: '2026-06-12' });
  expect(billsPaidOutside(core.mcId)).toMatchObject([{ tiedTo: expect.any(String) }, { tiedTo: null }]);
  expect(linksOf(invoice).map((link) => link.allocated_amount)).toEqual([707.65, 472.35]);
});

// Both payments are for 1180 to the same supplier, and May's bill is marked first. In the first
// case each narrative names its own bill. In the second both say the same, but May's payment is
// already linked to May's bill, which leaves June's for the other.
test.each([
  ['that names its bill', 'KM-6120', null],
  ['beside which last month’s is matched', 'Standing order', 'auto'],
] as const)(
  'the payment %s is that one’s, though the service has tied it to last month’s, marked a moment before',
  async (_which, narrative, by) => {
    const { core, id, holder } = await startPaying({ jobs: true });
    const { bridge, clock } = core;
    const to = { account: EUR_ACCOUNT.number, amount: -1180, ...TO };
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
    // Has to come before the bills are marked: with equal narratives this link is what shows that
    // May's bill already has its payment.
    if (by) linkDocument(bills[0]?.invoiceId ?? 0, may ?? '', { by });
    await clock.advance(5 * MINUTE_MS);
    for (const bill of bills) {
      expect(await clock.run(bridge.billPay(id, bill.id, { method: 'outside' }))).toMatchObject({ ok: true });
      await clock.advance(5 * MINUTE_MS);
    }
    const matched = bills.map(({ invoiceId }) => linksOf(invoiceId).map((link) => link.transfer_id));
    expect(matched).toEqual([[may], [june]]);
  },
);

// The halves are 590 each, or 590.61 with a fee of 0.61 on each one, so the fee has to be taken
// off every part before they are added up to 1180. In the second case the halves lie more than
// five weeks apart.
test.each([
  ['2026-06-12', 0],
  ['2026-07-14', 0],
  ['2026-06-12', 0.61],
])(
  'a bill that was paid in two halves until %s is matched to both, with the bank’s fee of %s',
  async (date, amount) => {
    const { core, mcId, approve, mark, paidBy } = await start();
    const bill = await approve({ number: 'KM-6120' });
    await core.clock.jump(30 * DAY_MS);
    const half = { ...TO, fee: amount ? { amount, currency: 'EUR' } : null };
    addPayment(mcId, 'first', 590 + amount, { ...half, date: '2026-06-05', narrative: 'KM-6120 first half' });
    addPayment(mcId, 'second', 590 + amount, { ...half, date, narrative: 'KM-6120 second half' });
    await mark(bill);
    expect(['first', 'second'].map(paidBy)).toEqual([['KM-6120'], ['KM-6120']]);
  },
);

// Without a number in the narrative, two payments count as halves only if they are all that the
// supplier got. A third of 590 leaves open which two belong to the bill, so none is matched. In
// dollars 590 × 1.087 = 641.33, and 645.20 is again about 0.6% above; a rate is kept only for the
// first of the two days.
test.each([
  ['matched to both, which are all that its supplier got', ['06-05', '06-12'], 590, 'EUR', 2],
  ['matched to both, though they were paid from dollars', ['06-05', '06-12'], 645.2, 'USD', 2],
  ['not matched where its supplier got another', ['06-05', '06-12', '06-13'], 590, 'EUR', 0],
])('a bill that was paid in two halves that name nothing is %s', async (_what, days, half, currency, matched) => {
  const { mcId, approve, mark, paidBy } = await start();
  keepRates({ latest: null, tables: { '2026-06-05': { USD: '1.087' } } });
  for (const day of days) addPayment(mcId, day, half, { ...TO, date: `2026-${day}`, narrative: 'Premium', currency });
  await mark(await approve({ number: 'KM-6120', date: '2026-06-01' }));
  expect(days.flatMap(paidBy)).toHaveLength(matched);
});

// The sum of the bills is what has to fit: 4317.35 + 2688.12 = 7005.47, and in dollars 7614.95, to
// which the 7690.12 paid is about 1% more. Round sums such as 5000 + 3000 come with both numbers
// in the narrative, and a strange partner name comes with the supplier's account.
test.each([
  ['of odd sums', { first: 4317.35, second: 2688.12, paid: 7005.47, narrative: 'May account' }],
  ['of round sums that it names', { first: 5000, second: 3000, paid: 8000, narrative: 'KM-5101, KM-5117' }],
  ['from dollars', { first: 4317.35, second: 2688.12, paid: 7690.12, currency: 'USD', narrative: 'May account' }],
  [
    'to their account, under another name,',
    { first: 4317.35, second: 2688.12, paid: 7005.47, partnerName: 'Sultana', partnerAccount: SUPPLIERS.chandler.iban },
  ],
])('one payment for a month’s deliveries %s is matched once all are marked', async (_which, facts) => {
  const { first, second, paid, ...words } = facts;
  const { mcId, approve, mark, paidBy } = await start();
  keepRates({ latest: null, tables: { '2026-06-15': { USD: '1.087' } } });
  const bills = [
    await approve({ number: 'KM-5101', date: '2026-05-02', total: first }),
    await approve({ number: 'KM-5117', date: '2026-05-19', total: second }),
  ];
  addPayment(mcId, 'p', paid, { ...TO, ...words });
  // After the first bill is marked the payment is still too large for it alone. The match can come
  // only with the second, so the first has to be looked at again then.
  for (const bill of bills) await mark(bill);
  expect(paidBy('p').sort()).toEqual(['KM-5101', 'KM-5117']);
});

// Both documents are already marked when the bank lists anything, so they compete for the same
// payments. The 1290.31 must go to KM-6120 alone and not be shared out: the small bill has its own
// payment, 47.24 against 43.20 × 1.087 = 46.96, and the pro forma gets nothing.
test.each([
  ['a small one', { number: 'KM-6121', total: 43.2 }, ['KM-6120'], ['KM-6121']],
  ['its pro forma', { type: 'proforma', number: 'PF-77' }, ['KM-6120'], []],
] as const)(
  'a bill that was paid from dollars has its payment though %s was marked, too, before the bank listed any',
  async (_which, facts, first, second) => {
    const { mcId, approve, mark, readBank, paidBy } = await start();
    keepRates({ latest: null, tables: { '2026-06-15': { USD: '1.087' } } });
    for (const each of [{ number: 'KM-6120' }, facts]) await mark(await approve({ date: '2026-06-08', ...each }));
    addPayment(mcId, 'first', 1290.31, { ...TO, currency: 'USD' });
    addPayment(mcId, 'second', 47.24, { ...TO, currency: 'USD' });
    addPayment(mcId, 'another', 60, { date: '2026-06-28', partnerName: 'Sultana' });
    await readBank();
    expect(['first', 'second'].map(paidBy)).toEqual([first, second]);
  },
);

// The bill is the sum of four purchases: 80 + 50 + 50 + 62.40 = 242.40. The one of 2026-04-29 lies
// in the month before and the one of 2026-05-30 a day after the bill, so both stay out.
test('a bill for a month’s purchases by card is matched to each of them while it is marked', async () => {
  const { core, mcId, approve, mark, paidBy } = await start();
  const bought = { '04-29': 50, '05-02': 80, '05-09': 50, '05-20': 50, '05-28': 62.4, '05-30': 45 };
  for (const [day, sum] of Object.entries(bought)) {
    addPayment(mcId, day, sum, { merchant: 'KALKARA MARINE SUPPLIES', cardLast4: '4417', date: `2026-${day}` });
  }
  const matched = () => Object.keys(bought).filter((day) => paidBy(day).length > 0);
  // Some of them come to another bill’s sum by chance.
  await mark(await approve({ number: 'KM-6119', date: '2026-05-29', total: 100 }));
  // Two purchases of 50 would make 100, the total of the other bill, but a sum that comes about by
  // chance must not be taken for a match.
  expect(matched()).toEqual([]);
  const bill = await approve({ number: 'KM-6120', date: '2026-05-29', total: 242.4 });
  await mark(bill);
  expect(matched()).toEqual(['05-02', '05-09', '05-20', '05-28']);
  // Opening the bill again has to undo all four links at once, not just one of them.
  expect(await core.clock.run(core.bridge.billAct(mcId, bill, 'reopen'))).toMatchObject({ ok: true });
  expect(matched()).toEqual([]);
});

/** A purchase by card of which the crew have photographed the slip. */
function buyWithSlip(mcId: number, id: string, merchant: string): void {
  // Links the slip before any bill is marked, so a test starts with a purchase that already has a
  // document. The slip's number is made from the payment's id, which lets `paidBy` tell it from
  // the bill.
  addPayment(mcId, id, 1180, { merchant, cardLast4: '4417', date: '2026-06-12' });
  linkDocument(addDocument(mcId, { document_type: 'receipt', invoice_number: `T-${id}`, total: 1180 }), id, {
    by: 'auto',
  });
}

// Two purchases have the same sum, day and card, so only the merchant's name tells which one the
// bill is for. The bill joins the slip and doesn't replace it, and opening the bill again takes
// away just the bill's link.
test('a bill for what was bought by card is matched to that though the slip came first, until it is opened again', async () => {
  const { core, mcId, approve, mark, paidBy } = await start();
  buyWithSlip(mcId, 'own', 'KALKARA MARINE SUPPLIES');
  buyWithSlip(mcId, 'other', 'MARINA FUEL 4471');
  const bill = await approve({ number: 'KM-6120', date: '2026-06-11' });
  await mark(bill);
  expect(['own', 'other'].map((id) => paidBy(id).sort())).toEqual([['KM-6120', 'T-own'], ['T-other']]);
  expect(await core.clock.run(core.bridge.billAct(mcId, bill, 'reopen'))).toMatchObject({ ok: true });
  expect(paidBy('own')).toEqual(['T-own']);
});

// Two documents are expected on the purchase: its slip and one of the bills. Which of the bills
// gets it is left open, as nothing sets them apart; three would mean that one purchase had paid
// for both.
test('one purchase by card is matched to only one of two like bills that were marked before it was listed', async () => {
  const { mcId, approve, mark, readBank, paidBy } = await start();
  for (const number of ['KM-6120', 'KM-6121']) await mark(await approve({ number, date: '2026-06-11' }));
  buyWithSlip(mcId, 'p', 'KALKARA MARINE SUPPLIES');
  await readBank();
  expect(paidBy('p')).toHaveLength(2);
});

// The purchase was made three days before this bill was written, whereas the bill that does match
// one further up is dated a day before it. Only the slip may stay linked.
test('what was bought by card is not matched to an invoice of these days, whose own purchase may not be listed yet', async () => {
  const { mcId, approve, mark, paidBy } = await start();
  buyWithSlip(mcId, 'p', 'KALKARA MARINE SUPPLIES');
  await mark(await approve({ number: 'KM-6120', date: '2026-06-15' }));
  expect(paidBy('p')).toEqual(['T-p']);
});

// The first payment went out, was returned and came back as −1180; the second one stayed. In the
// second case all three have the same date, so the date can't show which to keep. The strict run
// must come to the same result, and KM-7120 has to remain open as a bill that nobody has paid.
test.each(['2026-06-07', TO.date])('a bill keeps the payment that stayed, though one of %s came back', async (date) => {
  const { core, mcId, approve, mark, paidBy } = await start();
  const bill = await approve({ number: 'KM-6120' });
  await approve({ number: 'KM-7120', date: '2026-07-01' });
  addPayment(mcId, 'first', 1180, { ...TO, date, state: 'RETURNED' });
  addPayment(mcId, 'back', -1180, { ...TO, date });
  addPayment(mcId, 'again', 1180, TO);
  await mark(bill);
  expect([paidBy('first'), paidBy('again')]).toEqual([[], ['KM-6120']]);
  expect(await core.clock.run(core.bridge.reconcileStrictRun(mcId))).toMatchObject({ ok: true });
  expect([paidBy('first'), paidBy('again')]).toEqual([[], ['KM-6120']]);
  expect((await core.clock.run(core.bridge.toPayView(mcId, true))).open).toMatchObject([{ invoice: 'KM-7120' }]);
});

// The payment was 1175 for a bill of 1180. Once the bill is opened again its link has to go, and
// `restMinor` has to be null: no rest may be left over from the payment that had been matched.
// Marking the bill anew finds the same payment, so opening it has not barred that.
test('a bill that was marked as paid by mistake is owed whole once it is opened again', async () => {
  const { core, mcId, approve, mark, paidBy } = await start();
  const { bridge, clock } = core;
  const bill = await approve({ number: 'KM-6120' });
  addPayment(mcId, 'p', 1175, TO);
  await mark(bill);
  expect(paidBy('p')).toEqual(['KM-6120']);
  expect(await clock.run(bridge.billAct(mcId, bill, 'reopen'))).toMatchObject({ ok: true });
  expect(paidBy('p')).toEqual([]);
  expect((await clock.run(bridge.toPayView(mcId, true))).open).toMatchObject([{ invoice: 'KM-6120', restMinor: null }]);
  await mark(bill);
  expect(paidBy('p')).toEqual(['KM-6120']);
});

// The service ties the one payment to the first bill in both cases, and the second bill, of the
// same sum, was paid in cash and must get nothing. Without a card the first bill has the link; a
// purchase whose slip is linked already stays with the slip, so neither bill has one.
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
      { account: EUR_ACCOUNT.number, amount: -1180, narrative: 'Ropes', ...TO, date: '2026-06-12', card },
    ]);
    await clock.run(bridge.bankSyncHistory(id));
    const [bought] = eachStored(id);
    // Without a card this is undefined and no slip is read or linked.
    const slip = card && (await clock.run(bridge.invoiceParse(id, await sampleFile({ type: 'receipt' }))));
    if (slip) linkDocument(slip.id, String(bought?.id), { by: 'auto' });
    await clock.advance(5 * MINUTE_MS);
    for (const bill of bills) {
      expect(await clock.run(bridge.billPay(id, bill.id, { method: 'outside' }))).toMatchObject({ ok: true });
      await clock.advance(5 * MINUTE_MS);
    }
    expect(billsPaidOutside(core.mcId)).toMatchObject([{ tiedTo: expect.any(String) }, { tiedTo: null }]);
    const documents = bills.map(({ invoiceId }) => documentRow(invoiceId));
    const linked = documents.filter((document) => document?.linked_transfer_id);
    expect(linked.map((document) => document?.invoice_number)).toEqual(matched);
  },
);

// A match to a bill marked as paid outside is not certain, since that bill may have been paid in
// cash. If the payment names no bill, the next one of its sum is answered with an error that
// quotes the payment's words; if it names KM-6120, the next goes ahead. In dollars the sum fits at
// 1180 / 1.087 = 1085.56 euros.
test.each([
  ['may be for the next bill of its sum, so that is asked about', 'EUR', 'Thanks'],
  ['may be for the next bill in dollars, so that is asked about', 'USD', 'Thanks'],
  ['is for no other bill if it names that one', 'EUR', 'KM-6120'],
])('what a bill was matched to that may have been paid in cash %s', async (_what, currency, narrative) => {
  const { mcId, approve, press, mark, paidBy } = await start();
  keepRates({ latest: null, tables: { '2026-06-15': { USD: '1.087' } } });
  addPayment(mcId, 'p', currency === 'USD' ? 1085.56 : 1180, { ...TO, narrative });
  await mark(await approve({ number: 'KM-6120', currency }));
  expect(paidBy('p')).toEqual(['KM-6120']);
  const answer = await press(await approve({ number: 'KM-6199', currency }), 'bank');
  expect(answer).toMatchObject(
    narrative === 'Thanks' ? { error: expect.stringContaining('(“Thanks”)') } : { state: 'paying' },
  );
});
