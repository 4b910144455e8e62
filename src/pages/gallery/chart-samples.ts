/*
 * Makes the steady sample data behind the gallery's charts. sampleFacts walks the days from the
 * first bank's start to a fixed today and books each habit when its turn comes, and SAMPLE_YEAR
 * holds a budget year whose totals are written out by hand. Nothing here reads the clock or draws
 * random numbers.
 */
import type { BudgetV2YearFacts, BudgetYearFacts } from '#pages/charts/cards/budget';
import type { ChartFacts } from '#shared/chart-facts';
import { addDays, dayRange } from '#shared/days';
import { MONTH_NAMES } from '#shared/written-days';

export const SAMPLE_TODAY = '2026-10-19';

/** A payment that recurs every so many days. Money in has no category. */
type Habit = [everyDays: number, bank: string, currency: string, amount: number, category?: string];

const HABITS: Habit[] = [
  [19, '1', 'EUR', 96_000],
  [30, '1', 'EUR', 54_000, 'Payroll & crew'],
  [11, '1', 'EUR', 12_400, 'Fuel & bunkering'],
  [9, '1', 'EUR', 6_900, 'Maintenance & repairs'],
  [13, '1', 'EUR', 7_300, 'Berthing & port'],
  [29, '1', 'EUR', 6_500, 'Agency & management'],
  [37, '1', 'EUR', 4_800, 'Insurance'],
  [17, '2', 'EUR', 9_000],
  [2, '2', 'EUR', 780, 'Provisions & supplies'],
  [15, '2', 'EUR', 1_250, 'Travel'],
  [21, '2', 'GBP', 2_100, 'Maintenance & repairs'],
];

/** A yacht with two banks whose history starts on the given days. The figures are the same on every run. */
export function sampleFacts(firstBankFrom: string, secondBankFrom: string): ChartFacts {
  const banks: ChartFacts['banks'] = [
    { key: '1', name: 'Tolvik', historyFrom: firstBankFrom, balances: { EUR: 286_400 } },
    { key: '2', name: 'Wise', historyFrom: secondBankFrom, balances: { EUR: 48_250, GBP: 12_300 } },
  ];
  const facts: ChartFacts = { today: SAMPLE_TODAY, from: addDays(SAMPLE_TODAY, -729), banks, days: [], spend: [] };
  // The walk starts with the first bank, so the second must not start earlier, or its first days
  // would be missing. `place` counts days from zero.
  for (const [place, d] of dayRange(firstBankFrom, SAMPLE_TODAY).entries()) {
    for (const [everyDays, b, c, usual, k] of HABITS) {
      // The shift of 3 keeps all habits from falling on the first day together: one of 19 days
      // first falls at place 16, then at 35.
      if ((place + 3) % everyDays !== 0 || (b === '2' && d < secondBankFrom)) continue;
      // The sine varies each amount by up to a quarter either way, so 12,400 stays between 9,300
      // and 15,500, and gives the same result for the same day.
      const a = Math.round(usual * (1 + 0.25 * Math.sin(place * everyDays)));
      facts.days.push({ d, b, c, net: k ? -a : a, in: k ? 0 : a, out: k ? a : 0 });
      if (k) facts.spend.push({ d, b, c, k, a, n: 1 });
    }
  }
  return facts;
}

/**
 * Takes thousands and gives hundredths: 96 becomes 9,600,000, which is 96,000 euros.
 */
const cents = (thousands: number[]) => thousands.map((amount) => amount * 100_000);

/**
 * Totals must follow the months when these change. The actual months add up to 116,600,000 and the
 * budget to 166,000,000; 0.63 of that budget is the expected 104,580,000, and the spending divided
 * by 0.63 gives about 185,080,000.
 */
export const SAMPLE_YEAR: BudgetYearFacts & BudgetV2YearFacts = {
  currency: 'EUR',
  monthLabels: MONTH_NAMES,
  elapsed: 0.63,
  monthlyActualCents: cents([96, 142, 188, 121, 134, 171, 196, 118, 0, 0, 0, 0]),
  paidMonthly: cents([96, 142, 188, 121, 134, 171, 196, 118, 0, 0, 0, 0]),
  budgetMonthly: cents([105, 130, 160, 125, 140, 165, 180, 180, 150, 120, 105, 100]),
  budgetCents: 166_000_000,
  spentCents: 116_600_000,
  expectedCents: 104_580_000,
  planToDateMinor: 110_580_000,
  projectedCents: 185_080_000,
  projectedMinor: 174_000_000,
};
