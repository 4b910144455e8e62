/*
 * Checks the plan edits, the split arithmetic, the CSV and the sentences of the model as plain
 * functions, with nothing drawn. Two sample lines, one with a figure, months and a note and one at
 * zero, serve the tests of edits and suggestions. The tests of the CSV and the sentences each
 * build a new report through `report()`.
 */
import { expect, test } from 'vitest';
import { evenSplit, UNCATEGORIZED } from '#shared/budget/by-category';
import {
  asOfWords,
  budgetCsv,
  categoriesToAdd,
  type Line,
  monthLabels,
  notesSentence,
  type Report,
  splitState,
  startingSplit,
  suggestedWords,
  typedCents,
  usableSuggestions,
  withAnnual,
  withLine,
  withLineBack,
} from './model';

const FUEL: Line = {
  category: 'Fuel & bunkering',
  annualCents: 100_000,
  monthlyCents: evenSplit(100_000),
  note: 'Med',
};
const PORT: Line = { category: 'Berthing & port', annualCents: 0, monthlyCents: null, note: null };

// A comma is read by its place: it groups thousands in 1,250.50 but marks the decimals in 1,45.
// Zero is an amount, so it must not come out as null.
test.each([
  ['1,250.50', 125_050],
  ['1,45', 145],
  ['0', 0],
  ['-5', null],
  ['many', null],
])('%s as an annual figure', (text, cents) => {
  expect(typedCents(text)).toBe(cents);
});

test('a seasonal split goes with the figure that it adds up to, and a note stays', () => {
  expect(withAnnual([FUEL], FUEL.category, 100_000)).toEqual([FUEL]);
  // The note survives because withAnnual names only the figure and the months in its change.
  expect(withAnnual([FUEL], FUEL.category, 5)).toEqual([{ ...FUEL, annualCents: 5, monthlyCents: null }]);
  expect(withLine([FUEL], PORT.category, {})).toEqual([FUEL, PORT]);
});

test('a removed line comes back to its place, but not beside a new one', () => {
  expect(withLineBack([PORT], FUEL, 0)).toEqual([FUEL, PORT]);
  // An index past the end appends the line. In the next case the category is back already, and its
  // 0 wins over the 7 of the removed line.
  expect(withLineBack([PORT], FUEL, 9)).toEqual([PORT, FUEL]);
  expect(withLineBack([PORT], { ...PORT, annualCents: 7 }, 0)).toEqual([PORT]);
});

// 100,000 cents do not divide by twelve: four months of 83.34 and eight of 83.33 make 333.36 +
// 666.64 = 1,000.00.
test('1,000.00 splits into twelve months that are whole again, whatever was typed', () => {
  const texts = startingSplit({ annualCents: 100_000, monthlyCents: null });
  expect(texts).toEqual([...Array(4).fill('83.34'), ...Array(8).fill('83.33')]);
  expect(splitState(texts, 100_000, 'EUR')).toEqual({ words: 'Total €1,000.00 ✓', months: evenSplit(100_000) });
  expect(splitState(['', '1,5'], 150, 'EUR').months).toEqual([0, 150]);
  expect(splitState(['2'], 150, 'EUR')).toEqual({ words: 'Total €2.00 · +€0.50 vs annual', months: null });
  expect(splitState(['1', '−2'], 100, 'EUR').months).toBeNull();
});

// Fuel has a figure and Refunds is no spending category, so both drop out. Berthing has a line,
// but at 0, which counts as empty.
test('suggestions fill only what is empty, and never what is not spending', () => {
  const suggestion = (category: string) => ({
    category,
    sampleCents: 1,
    annualCents: 10_000,
    basis: 'last12' as const,
  });
  const all = [FUEL.category, PORT.category, 'Refunds', 'Insurance'].map(suggestion);
  const kept = usableSuggestions(all, [FUEL, PORT]);
  expect(kept.map(({ category }) => category)).toEqual([PORT.category, 'Insurance']);
  expect(suggestedWords(kept)).toMatch(/^Suggested 2 budget lines from the last 12 months/);
  expect(categoriesToAdd([])).toHaveLength(17);
});

/**
 * The periods differ only in key and label and share one pair of dates, which is enough for the
 * functions tested here.
 */
function report(): Report {
  const periods = monthLabels({ fiscalYear: 2026, startMonth: 4 }).map((label, index) => ({
    ...{ key: `M${index + 1}`, label, from: '2026-04-01', to: '2026-04-30' },
    ...{ budgetCents: 10, actualCents: 5, elapsed: 0 },
  }));
  const figures = {
    ...{ annualCents: 100_000, actualYtdCents: 123_456, expectedYtdCents: 0, varianceCents: -123_456 },
    projectedYearCents: 1,
  };
  const each = { ...figures, budgeted: true, monthlyCents: null, note: null, txnCount: 1, monthlyActualCents: [] };
  const category = (name: string) => ({ ...each, category: name, pace: 'over' as const, periods });
  return {
    plan: { managedClientId: 1, fiscalYear: 2026, currency: 'EUR', startMonth: 4, lines: [], updatedAt: null },
    ...{ from: '2026-04-01', to: '2027-03-31', asOf: '2026-09-05', elapsedFraction: 0.433, granularity: 'month' },
    totals: { ...figures, unbudgetedCents: 0, uncategorizedCents: 0 },
    categories: [category('=Rent "new"'), category(UNCATEGORIZED)],
    periods,
    otherCurrencies: { USD: 5000 },
    excludedInternalCents: 0,
  };
}

// 31 is the name, four amounts, the pace, the projection, and twelve months spent and twelve
// budgeted. Counting by splitting at commas works only while no sample name contains one.
test('the CSV has 31 fields a line, and no category reaches a spreadsheet as a formula', () => {
  const lines = budgetCsv(report()).split('\n');
  expect(lines.map((line) => line.split(',').length)).toEqual([31, 31, 31, 31]);
  expect(lines[0]).toMatch(/^Category,Budget 2026 \(EUR\),.*,Apr 2026 spent,.*,Mar 2027 budget$/);
  expect(lines[1]).toMatch(/^"'=Rent ""new""",1000\.00,1234\.56,0\.00,-1234\.56,Over,0\.01,0\.05,/);
  expect(lines[3]).toMatch(/^"TOTAL",1000\.00,1234\.56,0\.00,-1234\.56,,0\.01,/);
});

// Nothing internal was excluded in this report, so that sentence is left out and the one on
// currencies comes first.
test('the line under the year says how much of it has passed, and the note which currencies it leaves out', () => {
  expect(asOfWords(report())).toBe('1 Apr 2026 – 31 Mar 2027 · as of 5 Sep 2026 · 43% of the year elapsed');
  expect(notesSentence(report())).toMatch(
    /^Not counted \(other currencies, no conversion applied\): US\$50\.00\. Actuals/,
  );
});
