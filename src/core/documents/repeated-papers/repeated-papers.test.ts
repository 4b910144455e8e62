/*
 * Stores papers and payments, matches some of them, and checks which papers `repeatedPapers`
 * reports as repeating another. Each test starts its own core and adds the bank first, since
 * payments and papers are stored under that bank's id. The large table checks which papers are
 * found and in what order. The later tests check a partly assigned payment, the same choice on
 * every device, how sure a repetition is, and what a person's own decision changes.
 */
import { expect, test } from 'vitest';
import { keep as keepRates } from '#core/store/exchange-rates';
import { range } from '#shared/collections';
import { startOfflineCore } from '#testing/core';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { addBank, insertRow } from '#testing/fixtures/store';
import { linkDocument } from '../links';
import type { DocumentColumns } from '../rows';
import { repeatedPapers } from '.';

/**
 * Without a number a slip can be recognised by its payment, or by its supplier, day and sum;
 * `byNumber` looks at invoices alone.
 */
const SLIP = { document_type: 'receipt', invoice_number: null } as const;

const NUMBERED = { invoice_number: '88/1/1', supplier_vat_id: 'HR12345678901' };

/** Only an export tells of it. */
const BOOKED = { ...NUMBERED, issue_date: '2026-06-09', vision_parsed_at: null } as const;

/**
 * Its last digit differs from that of `NUMBERED`, so day and sum have to tie the two together.
 */
const MISREAD = { ...NUMBERED, invoice_number: '88/1/7' };
/**
 * Day and sum both differ from those of `NUMBERED`, so the shared number has to link them. One day
 * apart is well within `CORRECTED_WITHIN`, and as the newest of its month this one stands.
 */
const NEXT_DAY = { ...NUMBERED, issue_date: '2026-06-09', total: 90 };
/**
 * On one day the longer number sorts first, so this stands before `NUMBERED`. `byNumber` also
 * takes the paper with the shorter number as the first invoice, for which it then seeks a credit
 * note.
 */
const REVISED = { ...NUMBERED, invoice_number: '88/1/1-R', total: 90 };
/**
 * It is never compared as a repetition among the supplier's papers, which are invoices and
 * receipts. `isTakenBack` finds it by currency, day and sum without the sign, so -100 takes back
 * an invoice of 100.
 */
const CREDIT = { ...NUMBERED, document_type: 'credit_note', invoice_number: 'CN-4', total: -100 } as const;

/**
 * The second starts with the letter O where the first has a zero, as two scans of one number may.
 */
const [LONG, SHORT] = [{ invoice_number: '2026-0118' }, { invoice_number: 'O118' }];
/**
 * Its own number makes it `alike` rather than `sure` when only day and sum link it to an invoice.
 */
const TILL = { ...SLIP, invoice_number: '0917' };
/**
 * Among papers of one type, those without a number sort last, so a numbered copy stands even if it
 * was stored later.
 */
const UNNUMBERED = { invoice_number: null };
const ABROAD = { ...UNNUMBERED, currency: 'USD' };

/** The papers are known by their place, as are their payments of 100 or more. Null is for one without a payment. */
test.each<
  [
    string,
    repeated: number[],
    papers: DocumentColumns[],
    payments: (number | null)[],
    amount?: number,
    currency?: string,
  ]
>([
  ['an invoice and its till receipt on one payment', [0], [{ document_type: 'receipt' }, {}], [0, 0]],
  ['two invoices that one payment pays', [], [{}, {}], [0, 0], 200],
  ['two invoices paid with a discount', [], [{ invoice_number: 'A-1' }, { invoice_number: 'A-2' }], [0, 0], 196],
  ['two copies of an invoice, paid in forints', [1], [UNNUMBERED, UNNUMBERED], [0, 0], 40_000, 'HUF'],
  ['two invoices in dollars, paid in euros', [], [ABROAD, ABROAD], [0, 0], 160],
  ['a delivery note beside its receipt', [0], [{ document_type: 'delivery_note' }, SLIP], [0, 0]],
  ['invoices of different sums', [], [{}, { total: 60 }], [0, 0]],
  ['one slip photographed twice', [1], [SLIP, SLIP], [0, null]],
  ['one that nobody has matched yet', [1], [SLIP, SLIP], [null, null]],
  ['two slips with a payment each', [], [SLIP, SLIP], [0, 1]],
  ['two such slips and a further photograph', [0], [SLIP, SLIP, SLIP], [null, 0, 1]],
  ['a slip of which one photograph shows the number', [1], [TILL, SLIP], [0, null]],
  ['a slip of which one photograph shows the tax number', [1], [{ ...SLIP, supplier_vat_id: 'MT12345678' }, SLIP], []],
  [
    'two taxis of one name and a photograph without the tax number',
    [1],
    [SLIP, { ...SLIP, supplier_vat_id: 'HR12345678901' }, { ...SLIP, supplier_vat_id: 'HR98765432109' }],
    [],
  ],
  ['an invoice and its till receipt, paid in cash', [0], [SLIP, {}], []],
  ['an invoice and its correction', [0], [NUMBERED, { ...NUMBERED, issue_date: '2026-06-11', total: 90 }], [0, null]],
  ['an invoice, its till receipt and its correction', [0, 1], [NUMBERED, SLIP, NEXT_DAY], []],
  ['an invoice, its misread scan and its correction', [0, 1], [NUMBERED, MISREAD, NEXT_DAY], []],
  ['the same, of which the scan came first', [1, 0], [MISREAD, NUMBERED, NEXT_DAY], []],
  ['a correction of the next month', [1], [{ ...NUMBERED, issue_date: '2026-05-29' }, NUMBERED], []],
  ['one of the next month on the same payment', [1], [{ ...NUMBERED, issue_date: '2026-05-29' }, NUMBERED], [0, 0]],
  ['an invoice and another of its number and day', [1], [NUMBERED, { ...NUMBERED, total: 90 }], []],
  ['an invoice of which only the second copy is matched', [0], [NUMBERED, NUMBERED], [null, 0]],
  ['an invoice and the one marked as its correction', [0], [NUMBERED, REVISED], [0, 1]],
  ['one marked so that came first', [1], [REVISED, NUMBERED], []],
  ['one marked so that came months later', [1], [NUMBERED, { ...REVISED, issue_date: '2026-09-08' }], []],
  ['one whose first invoice a credit note took back', [], [NUMBERED, CREDIT, REVISED], []],
  ['one of the same day and sum', [], [NUMBERED, CREDIT, { ...REVISED, total: 100 }], []],
  ['bills that bear the customer’s number', [], [NUMBERED, { ...NUMBERED, issue_date: '2026-07-08' }], []],
  ['an invoice whose scans show more and less of its number', [1], [LONG, SHORT], [0, 0]],
  ['an invoice of which one scan shows no number', [1], [LONG, UNNUMBERED], []],
  ['the two on one payment', [0], [UNNUMBERED, LONG], [0, 0]],
  ['two such invoices with a payment each', [], [LONG, SHORT], [0, 1]],
  [
    'an invoice whose number its two papers write differently',
    [1],
    [{ invoice_number: '7/2026' }, { invoice_number: '7/A' }],
    [],
  ],
  [
    'an invoice of which one scan gives the day after its number',
    [0],
    [{ invoice_number: 'MTM 1043' }, { invoice_number: 'MTM 1043 din 08.06.2026' }],
    [],
  ],
  ['an invoice whose number one scan shows with another digit', [1], [LONG, { invoice_number: '2026-0113' }], []],
  ['two invoices of one day and sum, each with its payment', [], [LONG, { invoice_number: '2026-0119' }], [0, 1]],
  ['two that one payment has paid', [], [LONG, { invoice_number: '2026-0119' }], [0, 0], 200],
  ['two tickets of one day and sum', [], [TILL, { ...TILL, invoice_number: '0918' }], []],
  ['an invoice without a number and its numbered till receipt', [0], [TILL, UNNUMBERED], [0, 0]],
  ['an invoice and its till receipt of one number', [0], [{ ...SLIP, ...NUMBERED }, NUMBERED], [0, 0]],
  ['an invoice and its till receipt of one number, paid in cash', [0], [{ ...SLIP, ...NUMBERED }, NUMBERED], []],
  ['an invoice and its till receipt, which has a number of its own', [1], [LONG, TILL], [0, null]],
  ['an invoice and a till receipt with a payment each', [], [LONG, TILL], [0, 1]],
  ['slips of two days', [], [SLIP, { ...SLIP, issue_date: '2026-06-09' }], [0, null]],
  ['an invoice whose line in an export has its day in the books', [], [BOOKED, NUMBERED], []],
  ['the two on one payment', [], [BOOKED, NUMBERED], [0, 0]],
])('%s: %j is a repetition', async (_name, repeated, papers, payments, amount = 100, currency = 'EUR') => {
  await startOfflineCore();
  const mcId = addBank();
  // These rates let a payment be compared with papers in another currency: 160 euros are 200
  // dollars, enough for two invoices of 100, while 40,000 forints are 100 euros, enough for one.
  keepRates({ latest: '2026-06-10', tables: { '2026-06-10': { USD: '1.25', HUF: '400' } } });
  // Both payments have the same amount, and their ids "0" and "1" are what the table's numbers
  // refer to. An amount of 196 over papers of 100 rounds to 2, so a discount still leaves both
  // invoices counted.
  for (const index of range(2)) addPayment(mcId, String(index), amount, { currency });
  // Times one second apart make the stored order follow the place in the table, which decides
  // between papers that `standingFirst` holds equal. The single digit allows for ten papers at
  // most.
  const ids = papers.map((columns, index) =>
    addDocument(mcId, { ...columns, parsed_at: `2026-06-10 08:00:0${index}` }),
  );
  for (const [index, payment] of payments.entries()) {
    // Compared with null because 0 is a real payment. Papers beyond the end of the list stay
    // unmatched.
    if (payment !== null) linkDocument(ids[index] ?? 0, String(payment));
  }
  // The order matters too: repetitions by number are found before those by day and sum, so a
  // misread scan stored first still gives [1, 0].
  expect([...repeatedPapers(ids).keys()].map((id) => ids.indexOf(id))).toEqual(repeated);
});

// The query for one payment takes a link with an assigned amount only if that equals the whole
// payment. At 60 of 100 the invoice drops out, and the receipt has nothing left to repeat.
test.each([
  [100, true],
  [60, false],
])(
  'a till receipt repeats the invoice to which %i of its payment of 100 are assigned: %s',
  async (part, isRepeated) => {
    await startOfflineCore();
    const mcId = addBank();
    const payment = addPayment(mcId, 'p');
    // The invoice has another day than the receipt, so that day and sum can't link them and the
    // payment alone decides.
    const [slip, invoice] = [addDocument(mcId, TILL), addDocument(mcId, { ...LONG, issue_date: '2026-06-14' })];
    linkDocument(slip, payment);
    linkDocument(invoice, payment, { by: 'auto', force: true, allocatedAmount: part, allocatedCurrency: 'EUR' });
    expect([...repeatedPapers([slip, invoice]).keys()]).toEqual(isRepeated ? [slip] : []);
  },
);

// The number is the place in `ids` of the paper that is asked about. The first two pairs tie in
// `standingFirst`, so the one parsed later is asked about; in the third the newer day stands, so
// the older paper is.
test.each([
  ['slips', 0, SLIP, {}],
  ['invoices of one number and day', 0, NUMBERED, { total: 90 }],
  ['invoices of one number', 1, NUMBERED, { total: 90, issue_date: '2026-06-11' }],
])('of two %s every device asks about the same', async (_name, asked, paper, other) => {
  await startOfflineCore();
  const mcId = addBank();
  const stored = [
    { ...paper, parsed_at: '2026-06-10 08:00:00' },
    { ...paper, ...other, parsed_at: '2026-06-11 08:00:00' },
  ];
  // The paper parsed later gets the lower id, as on a device that received them the other way
  // round. Sorting by id would then give another answer.
  const ids = stored.toReversed().map((columns) => addDocument(mcId, columns));
  // Either word will do, as the pairs differ: slips of one sum are `alike`, while two sums under
  // one number and day give `corrected`.
  const likely = { repetition: expect.stringMatching(/alike|corrected/) };
  expect([...repeatedPapers(ids)]).toMatchObject([[ids[asked], likely]]);
});

// `repeatedOfSum` doubts only a paper of the same type with a number of its own. A receipt ranks
// below the invoice, so its number raises no doubt.
test.each([
  ['its till receipt surely does', TILL, 'sure'],
  ['another invoice may have been misread', { invoice_number: '2026-0119' }, 'alike'],
])('of what repeats an invoice on its payment, %s', async (_name, other, repetition) => {
  await startOfflineCore();
  const mcId = addBank();
  addPayment(mcId, 'p');
  const ids = [LONG, other].map((columns) => addDocument(mcId, columns));
  // With both matched, `byDayAndSum` leaves the pair alone, and the answer comes from the payment.
  for (const id of ids) linkDocument(id, 'p');
  expect([...repeatedPapers(ids).values()]).toMatchObject([{ repetition }]);
});

// By `standingFirst` alone the correction would stand, being the newest of its month, and the
// first invoice would be asked about. A person's decision on the first turns this round.
test('once a person has set what an invoice deducts, it is its later correction that is asked about', async () => {
  await startOfflineCore();
  const mcId = addBank();
  const [first, correction] = [
    addDocument(mcId, { ...NUMBERED, parsed_at: '2026-06-10 08:00:00' }),
    addDocument(mcId, { ...NUMBERED, issue_date: '2026-06-11', total: 90, parsed_at: '2026-06-12 08:00:00' }),
  ];
  const said = { invoice_id: first, managed_client_id: mcId, deductible_pct: 100 };
  // The decision is dated between the arrival of the two papers, so it was made before the
  // correction was there.
  insertRow('vat_doc_overrides', { ...said, updated_at: '2026-06-11 08:00:00' });
  expect([...repeatedPapers([first, correction])]).toMatchObject([
    [correction, { repetition: 'corrected', of: { id: first } }],
  ]);
});
