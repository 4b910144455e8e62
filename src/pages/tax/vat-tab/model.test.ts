/*
 * Pins the wording and choices of the VAT tab with plain data, and needs neither a page nor a
 * bridge. The current day is passed in where a result depends on it, so the outcomes do not shift
 * with the calendar. `listed` reduces the readiness list to its texts, while `answerOf` wraps
 * partial lines in a determination. That wrapping is a cast, so the type checker will not report a
 * field that the tested code reads and the fixture lacks.
 */
import { expect, test } from 'vitest';
import type { VatDetermination } from '#core/vat/determinations';
import { askedAbout, chargesWrongVat, correctionRequest, lawFacts, leadingLine, linesAsked, naturesWith } from './law';
import { customPeriod, periodHolding, periods, readiness, refundNote } from './model';

/**
 * `pending` feeds three counters at once, so 1 means one unread document, one to check and one
 * movement to type. Tones and actions are dropped, so these tests do not cover them.
 */
function listed(
  gaps: string[],
  { pending = 0, profileConfirmed = true, viesAsked = true, billsToPay = 0 } = {},
): string[] {
  const byStatus = { 'not-read': pending, review: pending };
  const summary = { byStatus, transactions: { toType: pending }, gaps, billsToPay };
  return readiness(summary, { profileConfirmed, viesAsked }).map(({ text }) => text);
}

test('in January both quarters are last year’s, and a range must be in order', () => {
  expect(periods('2026-01-31').map(({ label }) => label)).toEqual(['Q4 2025', 'Q3 2025', '2026 so far']);
  const labelOf = (from: string, to: string) => customPeriod(from, to, '2026-01-31')?.label;
  expect(labelOf('2026-03-01', '2026-04-02')).toBe('1 Mar – 2 Apr');
  // The start is worded against the end and the end against today, so 2025 is written once, on the
  // end.
  expect(labelOf('2025-01-01', '2025-12-31')).toBe('1 Jan – 31 Dec 2025');
  expect(customPeriod('2026-03-02', '2026-03-01')).toBeNull();
  // A count of documents leads to days that hold them all.
  const holding = (from?: string, to?: string) => periodHolding(from, to, '2026-10-15')?.label;
  // The first range fits both Q3 and the year, and the quarter is offered first. One day in
  // October falls outside Q3 and leaves the year.
  expect([holding('2026-07-04', '2026-09-01'), holding('2026-07-04', '2026-10-01')]).toEqual([
    'Q3 2026',
    '2026 so far',
  ]);
  // A start in 2025 fits no offered period, so the days themselves become the label. Without days
  // there is no period at all.
  expect([holding('2025-11-04', '2026-10-01'), holding()]).toEqual(['4 Nov 2025 – 1 Oct', undefined]);
});

test('a run is ready only when VIES was asked and has answered for every number', () => {
  expect(listed([])).toEqual(['Ready to keep', 'Every EU number checked with VIES']);
  const toPay = '1 bill still to be paid, whose VAT counts only then';
  // Unpaid bills have the tone `ok`, so they are listed without holding up readiness.
  expect(listed([], { billsToPay: 1 })).toEqual(['Ready to keep', 'Every EU number checked with VIES', toPay]);
  expect(listed([], { viesAsked: false })).toEqual(['Ask VIES for the VAT numbers']);
  // VIES was asked here, but a gap that mentions it still blocks the `ok` line. The gap's own text
  // is left out because the request already covers it.
  expect(listed(['1 EU VAT number has not been checked with VIES'])).toEqual(['Ask VIES for the VAT numbers']);
});

test('at most five things are named, each in short, and none twice', () => {
  const gaps = [
    'No registration on its profile — none.',
    '1 movement (group transfers, unmarked own transfers …) must be typed: funding is outside VAT.',
    'Where the company is established is not set — it matters.',
    'Another',
  ];
  // Three counts leave room for 5 - 1 - 3 = 1 gap. The registration gap goes because it mentions
  // the unconfirmed profile, the movement gap because its count is listed, and “Another” for want
  // of room. The VIES line would be sixth and is cut.
  expect(listed(gaps, { pending: 1, profileConfirmed: false })).toEqual([
    '1 document not read yet',
    '1 document to check',
    '1 movement to type',
    'Where the company is established is not set',
    'The VAT profile is not confirmed',
  ]);
  // A confirmed profile may lack the number all the same.
  expect(listed([...gaps, 'A '.repeat(40), 'A fifth'])).toEqual([
    'No registration on its profile',
    'Where the company is established is not set',
    'Another',
    expect.stringMatching(/^.{71}…$/),
    'Every EU number checked with VIES',
  ]);
});

test('a run isn’t ready while it deducts another share than its kept one, though the advice names the profile', () => {
  // Gaps are matched after the advice behind the dash is cut off, so “profile” there cannot hide
  // this one.
  expect(
    listed(['1 purchase deducts another share than in the kept run — set that of the time in its profile.']),
  ).toEqual(['1 purchase deducts another share than in the kept run', 'Every EU number checked with VIES']);
});

test('a refund claim whose last day has passed says so', () => {
  const terms = { deadline: '2027-09-30', route: 'refund-8th', belowMinimum: false, cite: 'art. 15' } as const;
  const claim = { ...terms, country: 'HR', vat: 250, currency: 'EUR', documents: [1], conditions: '' };
  // The deadline day itself is still in time; the wording changes on the day after.
  expect(refundNote(claim, 'MT', '2027-09-30')).toBe('By 30 Sep 2027 · through the Malta portal (art. 15).');
  expect(refundNote({ ...claim, belowMinimum: true, isOfYear: true }, 'MT', '2027-09-30')).toMatch(
    / · below the year’s minimum \(/,
  );
  expect(refundNote({ ...claim, vat: -250 }, 'MT', '2027-09-30')).toMatch(/ · VAT to give back: /);
  expect(refundNote(claim, 'MT', '2027-10-01')).toMatch(/^Its deadline was 30 Sep 2027 ·/);
});

test('setting one line keeps what a person set on the others', () => {
  const lines = [
    { index: 0, nature: 'berth', natureFrom: 'override' },
    { index: 1, nature: 'goods', natureFrom: 'words' },
    { index: 2, nature: 'repair', natureFrom: 'override' },
  ] as const;
  expect(naturesWith(lines, [0], 'fuel')).toEqual({ 0: 'fuel', 2: 'repair' });
});

const LINE = {
  net: 100,
  vat: 0,
  review: [],
  notes: [],
  vatCorrect: 'yes',
  liable: 'supplier',
  placeOfSupply: 'FR',
  placeRule: 'art. 47',
};
const AGENCY = { ...LINE, vat: 10, vatCorrect: 'no', liable: 'customer', placeOfSupply: 'MT', placeRule: 'art. 44' };

/**
 * The status is `review` and the VAT total 30 whatever lines are passed, so a test that depends on
 * either must override it.
 */
function answerOf(...lines: object[]): VatDetermination {
  const facts = {
    date: '2026-05-12',
    currency: 'EUR',
    supplierCountry: 'FR',
    status: 'review',
    summary: '',
    review: [],
  };
  return { ...facts, lines, totals: { vat: 30 }, cites: [] } as unknown as VatDetermination;
}

test('what a person says is of the line in question, though others stand before it', () => {
  const [berth, unclear] = [LINE, { ...LINE, review: ['What this line pays for is not known'] }];
  // An open question outranks an earlier line that has an amount.
  expect(leadingLine(answerOf(berth, unclear))).toBe(unclear);
  expect(leadingLine(answerOf({ ...LINE, net: 0 }, berth))).toBe(berth);
  const part = { ...unclear, nature: 'repair', natureFrom: 'reader-category' };
  // The copy whose nature came from `words` is left out, as is `unclear`, which has no
  // `natureFrom`.
  expect(linesAsked(answerOf(berth, part, part, { ...part, natureFrom: 'words' }, unclear))).toEqual([part, part]);
});

test('a corrected invoice is asked for only where VAT was charged that is not due', () => {
  // Fuel free of VAT for a vessel that does not qualify.
  expect(chargesWrongVat(answerOf({ ...LINE, vatCorrect: 'no' }, { ...LINE, vat: 20 }))).toBe(false);
  const mixed = answerOf({ ...LINE, vat: 20 }, AGENCY);
  // Only the agency line's 10 is counted, not the total of 30, and this wording comes before that
  // of the `review` status.
  expect(lawFacts(mixed, 'Aurora').find(({ isWarning }) => isWarning)?.text).toMatch('Not due: €10.00');
  expect(correctionRequest(mixed, { addressee: 'Aurora' })).toContain(
    'charges France VAT of €10.00. The supply is taxed in Malta (art. 44)',
  );
});

test('a paper that the run asks about is not said to be deducted', () => {
  const clear = { ...answerOf({ ...LINE, vat: 20 }), status: 'claimable', totals: { vat: 20, deductibleInReturn: 20 } };
  // The first two facts, place and who owes, are skipped.
  const wordsOf = (questions?: string[]) =>
    lawFacts(askedAbout(clear as VatDetermination, questions), 'Aurora')
      .slice(2)
      .map(({ text }) => text);
  expect(wordsOf()).toEqual(['€20.00 is deducted in the return']);
  expect(wordsOf(['A second copy?'])).toEqual(['Not counted until it is decided', 'A second copy?']);
});
