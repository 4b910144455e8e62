/*
 * Checks which purchases by card a bill ends up with once somebody has marked it as paid. Each
 * test starts from its own state, puts payments and sometimes slips in place, then approves and
 * marks a bill, and reads through paidBy the numbers of the documents matched to a payment. The
 * order matters: marking runs a pass over what is listed by then, so a purchase added afterwards
 * counts only once readBank has run. Opening the bill again has to undo just what such a pass has
 * matched.
 */
import { expect, test } from 'vitest';
import { linkDocument } from '#core/documents/links';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { startMarking } from '#testing/fixtures/marked-bills';
import { sampleFile } from '#testing/fixtures/sample-files';

test('a bill for a month’s purchases by card is matched to each of them while it is marked', async () => {
  const { core, mcId, approve, mark, paidBy } = await startMarking();
  // An invoice of 29 May for 242.40 is 80 + 50 + 50 + 62.40, bought from 2 to 28 May. The 50 of 29
  // April and the 45 of 30 May lie just outside on either side and must stay free.
  const bought = { '04-29': 50, '05-02': 80, '05-09': 50, '05-20': 50, '05-28': 62.4, '05-30': 45 };
  for (const [day, sum] of Object.entries(bought)) {
    addPayment(mcId, day, sum, { merchant: 'KALKARA MARINE SUPPLIES', cardLast4: '4417', date: `2026-${day}` });
  }
  const matched = () => Object.keys(bought).filter((day) => paidBy(day).length > 0);
  // Some of them come to another bill’s sum by chance.
  await mark(await approve({ number: 'KM-6119', date: '2026-05-29', total: 100 }));
  // Three purchases of 50 give three pairs that make 100, so a fitting sum alone must not match
  // anything.
  expect(matched()).toEqual([]);
  const bill = await approve({ number: 'KM-6120', date: '2026-05-29', total: 242.4 });
  await mark(bill);
  expect(matched()).toEqual(['05-02', '05-09', '05-20', '05-28']);
  expect(await core.clock.run(core.bridge.billAct(mcId, bill, 'reopen'))).toMatchObject({ ok: true });
  // Parts are let go only if each active link of the bill was made by a pass, with an allocated
  // amount and on a payment by card.
  expect(matched()).toEqual([]);
});

/** A purchase by card of which the crew have photographed the slip. */
function buyWithSlip(mcId: number, id: string, merchant: string, date = '2026-06-12'): void {
  addPayment(mcId, id, 1180, { merchant, cardLast4: '4417', date });
  // Linked first and without an allocated amount, so the payment already has its receipt when the
  // bill comes. The bill's link must therefore be forced beside it.
  linkDocument(addDocument(mcId, { document_type: 'receipt', invoice_number: `T-${id}`, total: 1180 }), id, {
    by: 'auto',
  });
}

test('a bill for what was bought by card is matched to that though the slip came first, until it is opened again', async () => {
  const { core, mcId, approve, mark, paidBy } = await startMarking();
  buyWithSlip(mcId, 'own', 'KALKARA MARINE SUPPLIES');
  buyWithSlip(mcId, 'other', 'MARINA FUEL 4471');
  const bill = await approve({ number: 'KM-6120', date: '2026-06-11' });
  await mark(bill);
  expect(['own', 'other'].map((id) => paidBy(id).sort())).toEqual([['KM-6120', 'T-own'], ['T-other']]);
  expect(await core.clock.run(core.bridge.billAct(mcId, bill, 'reopen'))).toMatchObject({ ok: true });
  // Only the links of the reopened bill's own document are dropped, so the slip keeps its payment.
  expect(paidBy('own')).toEqual(['T-own']);
});

test('one purchase by card is matched to only one of two like bills that were marked before it was listed', async () => {
  const { mcId, approve, mark, readBank, paidBy } = await startMarking();
  for (const number of ['KM-6120', 'KM-6121']) await mark(await approve({ number, date: '2026-06-11' }));
  buyWithSlip(mcId, 'p', 'KALKARA MARINE SUPPLIES');
  await readBank();
  // The slip and one bill. The halves are loaded once for a pass, so a purchase is taken out of
  // them as soon as it is matched; otherwise the second bill would find it there, too.
  expect(paidBy('p')).toHaveLength(2);
});

// In the second case 60 days lie between purchase and invoice. That is within the 90 days looked
// back, so the start of that search is not what keeps them apart.
test.each([
  ['of these days, whose own purchase may not be listed yet', '2026-06-12', '2026-06-15'],
  ['that came months later', '2026-04-10', '2026-06-09'],
])('what was bought by card is not matched to an invoice %s', async (_which, bought, date) => {
  const { mcId, approve, mark, paidBy } = await startMarking();
  buyWithSlip(mcId, 'p', 'KALKARA MARINE SUPPLIES', bought);
  await mark(await approve({ number: 'KM-6120', date }));
  expect(paidBy('p')).toEqual(['T-p']);
});

test.each([
  ['EUR', 'still open', []],
  ['USD', 'still open', []],
  ['USD', 'matched before', ['T-1']],
])(
  'a bill in %s for what a card in euros has bought is matched to that though its slip is %s',
  async (currency, slipIs, others) => {
    const { core, mcId, approve, mark, paidBy } = await startMarking();
    const shop = { partnerName: null, merchant: 'KALKARA MARINE SUPPLIES' };
    // In dollars the card is charged 1085.56 instead of 1180, about 0.92 of it, so the match can't
    // rest on equal figures.
    addPayment(mcId, 'p', currency === 'USD' ? 1085.56 : 1180, { ...shop, cardLast4: '4417', date: '2026-06-12' });
    addPayment(mcId, 'another', 60, { date: '2026-06-28', partnerName: 'Sultana' });
    const printed = await sampleFile({ type: 'receipt', number: 'T-1', date: '2026-06-12', currency });
    const slip = await core.clock.run(core.bridge.invoiceParse(mcId, printed));
    if (slipIs === 'matched before') linkDocument(slip.id, 'p', { by: 'auto' });
    await mark(await approve({ number: 'KM-6120', date: '2026-06-11', currency }));
    expect(paidBy('p').sort()).toEqual(['KM-6120', ...others]);
  },
);

test.each([
  ['cuts off its name', { merchant: 'Kalkara Marine' }],
  ['cuts it off and prints all in capitals', { narrative: 'Purchases & Services KALKARA MARINE MOSTA MT' }],
])('a bill in dollars is matched to the purchase at a till abroad that %s, and to no other', async (_how, shop) => {
  const { mcId, approve, mark, paidBy } = await startMarking();
  for (const [id, names] of Object.entries({ own: shop, other: { merchant: 'Sultana' } }))
    addPayment(mcId, id, 1098.4, { partnerName: null, ...names, cardLast4: '4417', date: '2026-05-15' });
  const bills = ['KM-6120', 'KM-6121'].map((number) => approve({ number, date: '2026-05-15', currency: 'USD' }));
  for (const bill of await Promise.all(bills)) await mark(bill);
  // Two like bills compete for one fitting purchase. The one left over must stay without a payment
  // rather than take the equal sum paid to Sultana.
  expect(['own', 'other'].map((id) => paidBy(id).length)).toEqual([1, 0]);
});

test.each([
  ['of a sum that hardly comes about twice is matched to that, whatever the till', 854.96, ['KM-6120']],
  ['of a round sum is not, if the till', 850, []],
])('a bill for what was bought by card %s is called', async (_which, total, paid) => {
  const { core, mcId, approve, mark, paidBy } = await startMarking();
  addPayment(mcId, 'card', total, { merchant: 'KMS 4471', cardLast4: '4417', date: '2026-06-09' });
  await mark(await approve({ number: 'KM-6120', date: '2026-06-11', total }));
  expect(paidBy('card')).toEqual(paid);
  // The strict run must not undo a match that rests on the unusual sum while the till's name tells
  // nothing.
  expect(await core.clock.run(core.bridge.reconcileStrictRun(mcId))).toMatchObject({ ok: true, unlinked: 0 });
  expect(paidBy('card')).toEqual(paid);
});

test('of like purchases by card, each with its slip, an invoice is matched to its own, even if that is listed later', async () => {
  const { core, mcId, approve, mark, readBank, paidBy } = await startMarking();
  const shop = { partnerName: null, merchant: 'KALKARA MARINE SUPPLIES', cardLast4: '4417' };
  const buy = (date: string) => addPayment(mcId, date, 1180, { ...shop, date });
  for (const date of ['2026-06-01', '2026-06-08'])
    await core.clock.run(core.bridge.invoiceParse(mcId, await sampleFile({ type: 'receipt', number: date, date })));
  buy('2026-06-01');
  await mark(await approve({ number: 'KM-6120', date: '2026-06-08' }));
  // The only purchase listed so far has the right shop and sum, yet the invoice must wait for that
  // of its own day.
  expect(paidBy('2026-06-01')).toEqual([]);
  buy('2026-06-08');
  // A new payment raises the count in shownPayments, so the pass isn't skipped as one that has
  // nothing new to look at.
  await readBank();
  expect(['2026-06-01', '2026-06-08'].map(paidBy)).toEqual([[], ['KM-6120']]);
});
