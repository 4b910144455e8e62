/*
 * Checks how an import line is paired with what is already there: held documents, bank payments,
 * bills to pay and files in a folder. The builders give one ordinary purchase and one unrelated
 * document, and a test overrides just the fields its case turns on. The finders are called
 * directly on these plain objects, without a database or a core. Many expectations compare the
 * exact words of the reason, so a change of wording fails here as well as a change of rule.
 */
import { describe, expect, test } from 'vitest';
import { atOnce } from '#core/base/steps';
import type { ImportLine } from '#shared/import/lines';
import type { PaymentCandidate } from '#shared/import/sessions';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { refHash } from '../reading/lines';
import { billCandidates } from './bills';
import { duplicateFinder, type HeldDocument } from './duplicates';
import { matchFilesToLines } from './files';
import { normNumber } from './numbers';
import { type CandidateOptions, clearCandidate, orderCandidates, type Payment, paymentFinder } from './payments';
import { lastingRef, receiptIdFor } from './references';

/**
 * Later expectations lean on these defaults: 45 EUR, 8 June 2026, KM-5109 and Kalkara Marine.
 * Changing one shifts day counts and matches throughout.
 */
function line(fields: Partial<ImportLine> = {}): ImportLine {
  return {
    index: 0,
    rows: [2],
    ref: 'xero:1',
    externalId: null,
    date: '2026-06-08',
    dueDate: null,
    supplier: 'Kalkara Marine',
    number: 'KM-5109',
    total: 45,
    net: null,
    vat: null,
    currency: 'EUR',
    side: 'purchase',
    docType: 'invoice',
    direction: 'out',
    fileLink: null,
    fileLinks: [],
    fileName: null,
    paidWith: null,
    category: null,
    notes: null,
    problems: [],
    ...fields,
  };
}

/**
 * By default nothing here agrees with the default line, so a match comes from the fields that a
 * test sets.
 */
function held(fields: Partial<HeldDocument> = {}): HeldDocument {
  const names = { vendor: 'Other Ltd', number: 'X-77', category: 'Fuel' };
  const nothing = {
    total: null,
    currency: null,
    date: null,
    due: null,
    vat: null,
    sha: null,
    fileHash: null,
    ref: null,
  };
  return { id: 1, ...names, ...nothing, source: 'manual', hasFile: true, linked: true, ...fields };
}

test('parties and numbers are compared as people write them', () => {
  // Separators go first, then zeros that start the text or follow a letter, as long as a digit
  // comes after them. So "2024-001" keeps its inner zeros and "000" keeps one.
  expect(['INV-00123', '0042', '2024-001', '000', 'A00'].map(normNumber)).toEqual([
    'inv123',
    '42',
    '2024001',
    '0',
    'a0',
  ]);
});

describe('documents already held', () => {
  // Ids count from 1 in the order given, so the expected ids below are positions in the list.
  const find = (documents: Partial<HeldDocument>[], fields?: Partial<ImportLine>, sha?: string) =>
    duplicateFinder(documents.map((document, index) => held({ id: index + 1, ...document })))(line(fields), sha).map(
      ({ invoiceId, rule, words }) => [invoiceId, rule, words],
    );

  test('are found by each rule, the sure ones first', () => {
    // The negative total and the lower-case currency still equal the line's 45 EUR, since signs
    // and case are ignored.
    const sameDay = { date: '2026-06-08', total: -45, currency: 'eur' };
    const documents = [
      sameDay,
      { ...sameDay, currency: 'USD' },
      { ref: 'xero:1' },
      { fileHash: 'ABC' },
      { vendor: 'Kalkara Marine Ltd', number: 'km 05109' },
      { vendor: null, number: 'KM-5109' },
    ];
    // Document 1 comes last although it was given first, because its match is only a "maybe". The
    // second is ruled out by its currency, and the sixth because it names no vendor while the line
    // names a supplier.
    expect(find(documents, { ref: 'xero:1#14' }, 'abc')).toEqual([
      [3, 'ref', 'imported before from an export'],
      [4, 'content', 'the same file is already in Records'],
      [5, 'number+supplier', 'the same number (KM-5109) from the same supplier'],
      [1, 'amount+date', 'the same amount on the same day'],
    ]);
    // One digit is too short to identify an invoice, even from the same supplier.
    expect(find([{ vendor: 'Kalkara Marine', number: '9' }], { number: '9' })).toEqual([]);
    expect(find([{ vendor: 'Bluewater', number: 'KM-5109' }], { supplier: 'Blue Water' })).toHaveLength(1);
    const short = { supplier: 'Adriatic Yacht Svcs' };
    const full = { vendor: 'Adriatic Yacht Services d.o.o.', number: 'KM-5109', total: 45, currency: 'EUR' };
    // Both documents have the number and the vendor, but the shortened name is accepted only where
    // the sum agrees too, so the one with 90 drops out.
    expect(find([full, { ...full, total: 90 }], short).map(([id]) => id)).toEqual([1]);
    // Skippers ask the same fee.
    expect(find([{ ...full, vendor: 'Marko Babić' }], { supplier: 'Marko Horvat' })).toEqual([]);
    // QuickBooks writes this for each electronic payment.
    expect(find([{ vendor: 'Kalkara Marine', number: 'EFT' }], { number: 'EFT' })).toEqual([]);
    // A supplier may number each year from 1.
    const lastYears = { vendor: 'Kalkara Marine', number: 'KM-5109', date: '2025-06-10', total: 900 };
    // 10 June 2025 and 8 June 2026 are 363 days apart, over the limit of 180, which turns a sure
    // match into a "maybe".
    const words = 'the same number (KM-5109) from the same supplier, in another year';
    expect(duplicateFinder([held(lastYears)])(line())).toMatchObject([{ strength: 'maybe', words }]);
  });

  test('two spreadsheets that number their rows from 1 do not hold the same documents', () => {
    const second = line({ ref: 'csv:1' });
    const first = { ref: 'csv:1', total: 900, date: '2026-06-08' };
    // The refs are equal, yet a bare row number proves nothing when the sum, supplier and number
    // all differ.
    expect(find([first], second)).toEqual([]);
    // The same row with a mistake corrected since.
    expect(find([{ ...first, vendor: 'Kalkara Marine', number: second.number }], second)).toHaveLength(1);
    // Bought at the same place on the same day.
    expect(find([{ ...first, vendor: 'Kalkara Marine', number: 'KM-5110' }], second)).toEqual([]);
    // The lasting ref made from the line does identify the row, while the bare "csv:1" beside it
    // still doesn't.
    expect(find([first, { ref: lastingRef(second) }], second)).toEqual([[2, 'ref', 'imported before from an export']]);
  });

  test('a workbook that was imported before its currency was seen is known again', () => {
    const { supplier, date, total } = line();
    // The currency is part of the hash, so the same row gets another ref once its currency is
    // read. The finder must also try the ref without it.
    const refWith = (currency: string | null) => `csv:${refHash([supplier, null, date, total, currency])}`;
    const before = { ref: refWith(null), vendor: supplier, date, total, currency: 'EUR' };
    // Sum and day agree as well, but the ref is judged first and a document is reported once, by
    // its surest rule.
    expect(find([before], { ref: refWith('EUR'), number: null }).map(([, rule]) => rule)).toEqual(['ref']);
  });

  test('gain what they lack and the line has', () => {
    const lacking = held({ ref: 'xero:1', number: null, vendor: '', category: null, hasFile: false, linked: false });
    // A VAT of 0 is a known value and counts as something to add; only null means that it is
    // missing.
    const full = line({ vat: 0, dueDate: '2026-07-08', category: 'Fuel' });
    const [duplicate] = duplicateFinder([lacking])(full, null, { file: true, payment: true });
    const adds = ['picture', 'number', 'VAT', 'supplier', 'due date', 'category', 'payment link'];
    expect(duplicate).toMatchObject({ adds, label: 'A document' });
    // With no file or payment offered, and no VAT, due date or category on the line, nothing is
    // left to add.
    const dated = held({ ref: 'xero:1', total: 5, currency: 'EUR', date: '2026-06-08' });
    expect(duplicateFinder([dated])(line())[0]).toMatchObject({
      adds: [],
      label: 'Other Ltd · no. X-77 · 8 Jun 2026 · 5.00 EUR',
    });
  });
});

describe('payments', () => {
  const OPTIONS: CandidateOptions<Payment> = {
    keyOf: ({ id }) => `1:${id}`,
    documented: new Set(),
    claimed: new Map(),
  };
  // The bank writes money out as a negative amount, while a candidate shows it as 45. The date is
  // two days after the line's.
  const paid = (id: string, fields = {}) =>
    bankTransaction({ id, amount: -45, date: '2026-06-10', partnerName: 'Kalkara Marine', ...fields });

  test('say why they fit', () => {
    const payments = [
      paid('a'),
      paid('b', { direction: 'neutral', date: '2026-06-07', amount: -45.5, partnerName: 'Zed' }),
    ];
    const [best, other] = paymentFinder(payments)(line(), OPTIONS);
    expect(best).toMatchObject({ key: '1:a', exact: true, strength: 'strong', amount: 45 });
    expect(best?.words).toEqual([
      'the amount to the cent',
      'in EUR',
      'money out, as a purchase is',
      '2 days after the document',
      'the name matches',
    ]);
    expect(other?.words).toEqual([
      '0.50 off the amount',
      'in EUR',
      'direction not stated by the bank',
      '1 day before the document',
      'the name is not confirmed',
    ]);
    // A line with a total of zero gets no payments, not even as weak candidates.
    expect(paymentFinder(payments)(line({ total: 0 }), OPTIONS)).toEqual([]);
    const credit = paymentFinder([paid('c', { amount: 45 })])(
      line({ docType: 'credit_note', direction: 'in' }),
      OPTIONS,
    );
    expect(credit[0]?.words).toContain('money in, as a refund is');
  });

  test('are exact up to 12 days away, and never when documented or chosen by another line', () => {
    // Counted from 8 June, the 20th is 12 days away and still exact, the 21st is 13 and is not. A
    // payment without a date can't be exact.
    const payments = [
      paid('near', { date: '2026-06-20' }),
      paid('far', { date: '2026-06-21' }),
      paid('undated', { date: null }),
    ];
    const exact = paymentFinder(payments)(line(), OPTIONS).filter((candidate) => candidate.exact);
    expect(exact.map(({ key }) => key)).toEqual(['1:near']);
    const claimed = new Map([
      ['1:taken', 2],
      ['1:own', 0],
    ]);
    const options = { ...OPTIONS, claimed, documented: new Set(['1:done']) };
    const found = paymentFinder([paid('taken'), paid('done'), paid('own', { date: '2026-06-19' })])(line(), options);
    // "own" is 11 days away and the others 2, yet it leads, because a payment that is taken or
    // documented ranks below a free one.
    expect(found.map(({ key, words }) => [key, words.at(-1)])).toEqual([
      ['1:own', 'the name matches'],
      ['1:taken', 'chosen for line 3'],
      ['1:done', 'already has an invoice or receipt'],
    ]);
    expect(clearCandidate(found)).toBe('1:own');
  });

  test.each<[scores: [score: number, exact: boolean][], isClear: boolean]>([
    [
      [
        [0.95, true],
        [0.78, false],
      ],
      true,
    ],
    [
      [
        [0.95, true],
        [0.8, false],
      ],
      false,
    ],
    [[[0.95, true]], true],
    [[[0.89, true]], false],
    [
      [
        [1, true],
        [0.6, true],
      ],
      false,
    ],
    [[[1, false]], false],
  ])('one is clear when it leads: %j', (scores, isClear) => {
    // Just the fields that ranking and clearness need, hence the casts below. The first score in a
    // row is the one that should lead.
    const candidates = scores.map(([score, exact], index) => ({
      key: `k${index}`,
      score,
      exact,
      documented: false,
      claimedBy: null,
    }));
    // A lead of 0.17 is enough and one of 0.15 is not. A lone 0.89 is too low, a second exact
    // payment spoils even a wide lead, and a perfect score doesn't count unless it is exact.
    expect(clearCandidate(candidates as PaymentCandidate[])).toBe(isClear ? 'k0' : null);
    // Reversing the input shows that the order comes from the candidates themselves and not from
    // where they stood.
    expect(orderCandidates(candidates.toReversed() as PaymentCandidate[], null)[0]?.key).toBe('k0');
  });
});

test('bills in To Pay count hundredths in every currency', () => {
  const bill = (fields: object) => ({
    bill: 'b',
    state: 'approved' as const,
    amount: '4500',
    currency: 'EUR',
    due: null,
    invoiceNumber: null,
    payeeName: 'Kalkara Marine',
    ...fields,
  });
  const wordsFor = (fields: object, of?: Partial<ImportLine>) => billCandidates(line(of), [bill(fields)])[0]?.words;
  expect(wordsFor({})).toBe('the same amount, to the same payee');
  expect(wordsFor({ invoiceNumber: 'km5109' })).toBe('the same invoice number (km5109) and amount');
  // With no amount to compare, the number and the payee are enough, and the words leave the amount
  // out.
  expect(wordsFor({ amount: null, invoiceNumber: 'km5109' })).toBe('the same invoice number (km5109)');
  // These currencies don't all have two decimals in use, but a bill of "500000" is 5000 in each of
  // them.
  for (const currency of ['JPY', 'HUF', 'KWD']) {
    expect(wordsFor({ amount: '500000', currency }, { total: 5000, currency })).toBeTruthy();
  }
  expect(wordsFor({ payeeName: 'Zed' })).toBeUndefined();
  const full = { payeeName: 'Adriatic Yacht Services d.o.o.', invoiceNumber: 'km5109' };
  // The shortened supplier name passes because the amount agrees and both sides have a number.
  expect(wordsFor(full, { supplier: 'Adriatic Yacht Svcs' })).toBe('the same invoice number (km5109) and amount');
  // Next month's invoice of the same berth is not last month's bill.
  expect(wordsFor({ invoiceNumber: 'KM-5108' })).toBeUndefined();
  expect(wordsFor({ state: 'withdrawn' })).toBeUndefined();
  // The company's own invoice is not one that it has to pay.
  expect(wordsFor({ invoiceNumber: 'km5109' }, { side: 'sales', supplier: null })).toBeUndefined();
  // All four bills fit equally, and the list is cut at three.
  expect(billCandidates(line(), [{}, {}, {}, {}].map(bill))).toHaveLength(3);
});

describe('the files of a folder', () => {
  // Number, total and supplier are cleared so that the defaults can't match a file by accident.
  // The matcher yields after each path, and atOnce runs it through to its result.
  const match = (names: string[], lines: Partial<ImportLine>[]) =>
    atOnce(
      matchFilesToLines(
        names.map((name) => `/post/${name}`),
        lines.map((fields, index) => line({ index, number: null, total: null, supplier: null, ...fields })),
      ),
    ).map(({ index, path, why }) => [index, path, why]);

  test('go to the line that their names tell', () => {
    // Here "č" is a letter and a separate accent, so the names are equal only after normalising.
    // Case and extension differ too and are ignored.
    const asOnMac = 'račun 1.jpg'.normalize('NFD');
    const lines = [
      { fileName: 'Račun 1.PDF' },
      { externalId: 'R-9912' },
      { number: '123' },
      { total: 45, date: '2024-03-05' },
      { total: 1250, supplier: 'Kalkara Marine', date: null },
      { number: '12' },
    ];
    const names = ['kalkara_marine_1250,00.jpg', asOnMac, 'x r9912.pdf', 'INV-00123.pdf', '2024-03-05_45.00_acme.pdf'];
    // The results follow the lines, not the files. The line numbered "12" gets nothing, since a
    // number needs at least three characters to be searched for.
    expect(match(names, lines)).toEqual([
      [0, `/post/${asOnMac}`, 'by its file name'],
      [1, '/post/x r9912.pdf', 'by its id in the file name'],
      [2, '/post/INV-00123.pdf', 'by its number (123)'],
      [3, '/post/2024-03-05_45.00_acme.pdf', 'by its amount and date'],
      [4, '/post/kalkara_marine_1250,00.jpg', 'by its amount and supplier'],
    ]);
  });

  test('go to none by a piece of a longer number', () => {
    const lines = [{ number: '612' }, { externalId: '1015' }];
    // The digit runs are 20260612 and 101500, and neither "612" nor "1015" is a whole run.
    expect(match(['IMG_20260612_101500.jpg'], lines)).toEqual([]);
    // Runs are normalised one by one, so "00612" is found as "612" although the year stands before
    // it.
    expect(match(['2026_00612.jpg', 'b 1015 x.jpg'], lines)).toHaveLength(2);
  });

  test('go to none when two fit equally well', () => {
    expect(match(['a 777.pdf', 'b 777.pdf'], [{ number: '777' }])).toEqual([]);
    // Both numbers normalise to "777", so one file fits two lines by the same rule and goes to
    // neither.
    expect(match(['777.pdf'], [{ number: '777' }, { number: '0777' }])).toEqual([]);
    // The full file name is a surer rule than the number, so the first file wins and there is no
    // tie.
    expect(match(['777.pdf', 'x 777.pdf'], [{ number: '777', fileName: '777.pdf' }])).toHaveLength(1);
  });
});

test('a receipt has the same id whenever it is sent', () => {
  const idOf = (uid: string, fields: Partial<ImportLine>) => receiptIdFor(uid, line(fields));
  const id = idOf('7B0C1A52', { ref: 'R1' });
  // The shape of a version 4 UUID, with its fixed version digit and variant digit.
  expect(id).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
  // A corrected total or another case of the uid keeps the id, so sending again gives the same
  // receipt; another ref gives a new one.
  expect(
    [idOf('7b0c1a52', { ref: 'R1', total: 46 }), idOf('7b0c1a52', { ref: 'R2' })].map((each) => each === id),
  ).toEqual([true, false]);
});
