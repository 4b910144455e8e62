/*
 * Checks which facts about a company become rows, in what order and in which words, against one
 * fixed afternoon in June 2026. Sample companies start out needing nothing, and a test adds just
 * the facts it is about, so a row in the result comes from those facts. Most cases compare
 * finished sentences, so a change of wording in the helpers behind the rows shows up here too. The
 * later tests cover the texts built from rows, the crew's line and the currency totals, which take
 * plain objects instead of companies.
 */
import { expect, test } from 'vitest';
import { crewLine, fleetLead, fleetRows, fleetTotals, type NeedyCompany, reminderText, teamSummary } from './rows';

/** A Monday. */
const NOW = new Date(2026, 5, 15, 14, 30).getTime();
/**
 * Ten to midnight, local time, so that only calendar days can give the expected counts: `at(2)` is
 * about 39 hours before `NOW` and still counts as two days. `at(0)` even lies after `NOW`.
 */
const at = (daysAgo: number) => new Date(2026, 5, 15 - daysAgo, 23, 50).toISOString();

/**
 * Needs nothing unless `fields` says otherwise, as these are spread last. `cash` is an object
 * here, not null, which matters once a test sets `bankAt` to null.
 */
function company(label: string, fields: Partial<NeedyCompany> = {}): NeedyCompany {
  const undocumented = { count: 0, byCurrency: {}, cards: 0, oldest: null };
  const quiet = {
    cash: { byCurrency: {}, asOf: null },
    bankAt: at(0),
    bankHolder: null,
    holdsBank: false,
    waitingOwner: [],
    ownerSaid: [],
    budgets: [],
  };
  return { mcId: 1, label, renewals: [], payroll: null, undocumented, ...quiet, ...fields };
}

/**
 * Goes through `fleetRows` for a single company, so the order by kind applies. Kind and `whoRole`
 * are dropped; tests that care about them call `fleetRows` themselves.
 */
const rowsOf = (fields: Partial<NeedyCompany>) =>
  fleetRows([company('A', fields)], NOW).map(({ title, sub }) => `${title} / ${sub}`);

test('a bank needs someone from the second day on', () => {
  expect(rowsOf({ bankAt: at(1) })).toEqual([]);
  expect(rowsOf({ bankAt: at(2) })).toEqual([
    'The bank last answered 2 days ago / Payments made since then are not in Tolvik yet',
  ]);
  // No answer on record but cash known gives no row; both have to be null for the bank to count as
  // never read.
  expect(rowsOf({ bankAt: null })).toEqual([]);
  expect(rowsOf({ bankAt: null, cash: null })).toEqual([
    'The bank has not been read yet / Nothing from the bank is in Tolvik yet',
  ]);
});

test('late wages go before banks that nobody has read over the holidays', () => {
  const payroll = { period: '2026-05', payDay: 28, crew: 4, run: 'draft', toPay: 0 } as const;
  // The May wages were due on 28 May, 18 days before `NOW`, so they outrank both banks although B
  // comes after A by name.
  const rows = fleetRows([company('A', { bankAt: at(6) }), company('B', { bankAt: at(6), payroll })], NOW);
  expect(rows.map(({ company: name, kind }) => `${name} ${kind}`)).toEqual(['B payroll', 'A bank', 'B bank']);
});

test('what waits for the owner says since when and why', () => {
  // The amount is in whole units, 12,400 euros, unlike the cents of budgets. `at(3)` below is
  // Friday 12 June.
  const asked = { amount: 12_400, currency: 'EUR', beneficiaryName: 'Yard', reference: 'R-1', askedAt: at(1) };
  const payment = { ...asked, askNote: null, firstToPayee: false };
  expect(
    rowsOf({
      waitingOwner: [
        payment,
        { ...payment, askNote: 'Is it agreed?', askedAt: at(3) },
        { ...payment, beneficiaryName: null, askedAt: null },
        { ...payment, firstToPayee: true },
      ],
    }),
  ).toEqual([
    '€12,400 waits for the owner since yesterday / Yard · R-1',
    '€12,400 waits for the owner since Friday / Yard · “Is it agreed?”',
    '€12,400 waits for the owner / R-1',
    '€12,400 waits for the owner since yesterday / Yard · first payment to this payee',
  ]);
});

// The three answers share one kind and one company, so they also show that sorting keeps the order
// in which they were given.
test('what the owner has spoken about needs somebody again', () => {
  const payment = { amount: 2400, currency: 'EUR', beneficiaryName: 'Yard', reference: 'R-1' };
  const ownerSaid = [
    { ...payment, said: 'approved' as const, words: null },
    { ...payment, said: 'question' as const, words: 'For the whole year?' },
    { ...payment, said: 'declined' as const, words: null },
  ];
  const rows = fleetRows([company('A', { ownerSaid })], NOW);
  expect(rows.map(({ title, sub, whoRole }) => [title, sub, whoRole])).toEqual([
    ['€2,400 is approved and not sent yet', 'Yard', 'you'],
    ['The owner asks about €2,400', 'Yard · “For the whole year?”', 'you'],
    ['The owner declined €2,400', 'Yard', 'you'],
  ]);
});

// Boundaries: 15 July is exactly 30 days off and listed, 16 July is 31 and left out. Pay day 31
// becomes the 30th in June. Two card receipts of three are more than half. The percentages are
// 12,000 against 10,000 cents, and 25,000 projected against 20,000 for the year.
test('budgets, papers, payroll and receipts that need someone', () => {
  const line = { currency: 'EUR', actualCents: 12_000, expectedCents: 10_000, annualCents: 20_000 };
  expect(
    rowsOf({
      budgets: [
        { ...line, category: 'Provisions & supplies' },
        { ...line, category: 'Insurance', state: 'will_be_over', projectedCents: 25_000 },
      ],
      renewals: [
        { name: 'Radio licence', expiresOn: '2026-07-15' },
        { name: 'Class', expiresOn: '2026-06-14' },
        { name: 'Safety', expiresOn: '2026-07-16' },
      ],
      payroll: { period: '2026-06', payDay: 31, crew: 4, run: 'draft', toPay: 0 },
      undocumented: { count: 3, byCurrency: { USD: 5, EUR: 900 }, cards: 2, oldest: '2025-07-04' },
    }),
  ).toEqual([
    'Provisions & supplies are 20% over budget / €120 spent of €100 expected by now',
    'Insurance: will be over · 25% over at year end / €120 spent and committed of a €200 budget · projected €250',
    'Radio licence ends in 30 days / Ends 15 Jul · the renewal is not on file yet',
    'Class ended yesterday / Ended 14 Jun · the renewal is not on file yet',
    'June payroll is due on the 30th / 4 crew · draft not approved yet',
    '3 receipts missing / €900 + US$5 · mostly crew cards · oldest 4 Jul 2025',
  ]);
});

test('an approved payroll that nobody pays from here may have been paid elsewhere', () => {
  // With `toPay` 1 something is still open here; with 0 nothing is, yet the run is not marked as
  // paid, so the row stays with other words.
  const payroll = { period: '2026-05', payDay: 28, crew: 4, run: 'approved' } as const;
  expect([1, 0].flatMap((toPay) => rowsOf({ payroll: { ...payroll, toPay } }))).toEqual([
    'May payroll was due on the 28th / 4 crew · approved · not all paid',
    'May payroll was due on the 28th / 4 crew · approved · not marked as paid',
  ]);
});

test('the rows are grouped by what they are about, then by company', () => {
  const needy = { bankAt: at(5), renewals: [{ name: 'Class', expiresOn: '2026-06-15' }] };
  const rows = fleetRows([company('B', needy), company('A', needy)], NOW);
  expect(rows.map(({ kind, company: label }) => `${kind} ${label}`)).toEqual([
    'bank A',
    'bank B',
    'renewal A',
    'renewal B',
  ]);
  // Counts rows, not companies: two companies with two needs each make four things.
  expect(fleetLead(rows, NOW)).toBe('Monday 15 June · 4 things need someone today');
  expect(fleetLead([], NOW)).toBe('Monday 15 June · nothing needs anyone today');
});

test('notes to the people who should act', () => {
  const row = { title: 'Class ends today', sub: 'Ends 15 Jun' };
  expect(reminderText(row, 'Ines')).toBe('For Ines: Class ends today — Ends 15 Jun.');
  expect(reminderText({ ...row, sub: '' }, null)).toBe('Class ends today.');
  expect(teamSummary('Aurelia', [row, { title: 'B', sub: '' }], NOW)).toBe(
    'Aurelia · Monday 15 June\n• Class ends today (Ends 15 Jun)\n• B',
  );
});

test('the crew’s receipts and the cash books in one line each', () => {
  const receipts = (...matched: boolean[]) => crewLine(matched.map((one) => ({ matched: one })));
  expect([receipts(), receipts(true, true), receipts(true, false)]).toEqual([
    'No receipts from the crew this week.',
    '2 matched automatically',
    '1 matched automatically · 1 to look at',
  ]);
  const books: { byCurrency: Record<string, number> }[] = [
    { byCurrency: { GBP: 900, EUR: 5 } },
    { byCurrency: { USD: 4000, EUR: 6 } },
  ];
  // EUR adds up to 5 + 6 = 11 and still comes first, ahead of far larger sums.
  expect(fleetTotals(books).map(({ currency, minor }) => `${currency} ${minor}`)).toEqual([
    'EUR 11',
    'USD 4000',
    'GBP 900',
  ]);
});
