/*
 * Runs the payroll engine on named rule packs and compares what comes out with figures worked out
 * beforehand. Whole payslips are made through the payslipUnder fixture from a pack, a monthly
 * amount and changes to the contract's terms. The day count, the daily rate and the suggestion of
 * a pack are called directly, without a payslip around them. Refusals are told apart by a part of
 * the sentence thrown, so rewording one in the engine breaks its case here.
 */
import { expect, test } from 'vitest';
import { packOf, payslipUnder } from '#testing/fixtures/payroll';
import { suggestPack } from '../rules/suggest-pack';
import { oneOffFor } from '.';
import { coveredDays, dailyRateCents } from './days';
import type { Terms } from './records';

const BONUS = { id: 1, kind: 'bonus', label: 'Season', amount: 500, taxable: true } as const;
const TAXI = { id: 2, kind: 'reimbursement', label: 'Taxi', amount: 80, taxable: false } as const;
const ADVANCE = { id: 3, kind: 'advance', label: 'Advance', amount: 100, taxable: false } as const;
/**
 * On a base of 3000 the pack sees 3000 + 200 + 500 = 3700, and 15% of that is the expected MIO_I
 * of 555. Food and the taxi join after the pack has run, which makes 3930 earned; the cabin and
 * the advance come off the net alone.
 */
const EVERYTHING = {
  allowances: [
    { label: 'Seniority', amount: 200, taxable: true },
    { label: 'Food', amount: 150, taxable: false },
  ],
  deductions: [{ label: 'Cabin', amount: 50 }],
  oneOff: oneOffFor([BONUS, TAXI, ADVANCE]),
};

// From 16 March, 16 of 31 days count: 3000 becomes 1548.39 and the allowance of 600 becomes
// 309.68. With a basis of net, the amount is the target and BASE the answer. Yen stay whole:
// 400,001 × 16 ÷ 31 is 206,452.13, paid as 206,452.
test.each<[string, number, Partial<Terms>, Record<string, number>]>([
  ['hr-2026', 3000, {}, { MIO_I: 450, ALLOWANCE: 600, INCOME_TAX: 414, NET: 1986, EMPLOYER_COST: 3495 }],
  ['hr-2026', 3000, { startDate: '2026-03-16' }, { BASE: 1548.39, ALLOWANCE: 309.68, NET: 1025.03, HZZO: 255.48 }],
  ['hr-2026', 12_000, {}, { MIO_I: 1793.7, INCOME_TAX: 2472.77, NET: 7135.63, EMPLOYER_COST: 13_980 }],
  ['hr-2026', 500, {}, { MIO_I: 30, ALLOWANCE: 445, INCOME_TAX: 0, NET: 445 }],
  ['hr-2026', 200, {}, { MIO_I: 0, MIO_II: 10 }],
  ['hr-2026', 2000, { basis: 'net' }, { BASE: 3022.73, NET: 2000 }],
  ['hr-2026', 3000, EVERYTHING, { MIO_I: 555, ADVANCE_3: 100, NET: 2497.2, EMPLOYER_COST: 4540.5 }],
  ['provider-fixed-2026', 2500, { endDate: '2026-03-10' }, { BASE: 806.45, SS_EMP: 217.72, EMPLOYER_COST: 1060.65 }],
  ['mt-2026', 2000, {}, { SSC_EMP: 200, FSS: 216.67, MATERNITY: 6, NET: 1583.33, EMPLOYER_COST: 2206 }],
  ['mt-2026', 900, {}, { FSS: 0 }],
  ['mt-2026', 3000, {}, { SSC_EMP: 242.36, MATERNITY: 7.27, FSS: 466.67, NET: 2290.97 }],
  ['mt-2026', 2000, { basis: 'net' }, { BASE: 2612.04, NET: 2000 }],
  ['mt-2026', 3000, { ruleParams: { ssRateEmployee: 0 } }, { SSC_EMP: 0, SSC_ER: 300 }],
  ['seafarer-gross', 4500, { basis: 'net', oneOff: oneOffFor([BONUS]) }, { BASE: 4500, NET: 5000 }],
  ['seafarer-gross', 4500, { basis: 'net', oneOff: oneOffFor([ADVANCE]) }, { BASE: 4500, NET: 4400 }],
  ['seafarer-gross', 400_001, { currency: 'JPY', startDate: '2026-03-16' }, { BASE: 206_452, NET: 206_452 }],
  ['seafarer-gross', 400_001, { currency: 'JPY', startDate: '2026-03-16', basis: 'net' }, { BASE: 206_452 }],
])('%s, %d a month, case %#', (pack, amount, terms, expected) => {
  const { lines } = payslipUnder(pack, amount, terms);
  // Only the codes a case names are compared, so a further line in the payslip does not fail it.
  expect(Object.fromEntries(lines.map(({ code, amountCents }) => [code, amountCents / 100]))).toMatchObject(expected);
});

test('a tax line says how it was reached', () => {
  // Takes the first line that has a detail, so the order of the pack's lines matters: at 500 the
  // relief is found before the allowance that is capped at its base.
  const detail = (pack: string, amount: number) => payslipUnder(pack, amount).lines.find((line) => line.detail)?.detail;
  expect(detail('hr-2026', 12_000)).toBe('5000.00 @ 23% + 4008.40 @ 33%');
  expect(detail('hr-2026', 500)).toBe('500.00 less a reduction of 300.00');
  expect(detail('mt-2026', 2000)).toBe('2000.00 × 25% − 283.33');
  expect(detail('mt-2026', 900)).toBe('900.00 × 0%');
});

// In the last case, rates of 200 make the net fall as the gross rises, so the search for a base
// never reaches its target.
test.each<[Partial<Terms>, string, string]>([
  [{}, '2026-3', 'Bad period 2026-3'],
  [{}, '2025-12', 'is not effective for 2025-12.'],
  [{ currency: 'USD' }, '2026-03', 'is defined in EUR; the contract is in USD.'],
  [{ endDate: '2026-02-28' }, '2026-03', 'Contract is not active in 2026-03.'],
  [{ basis: 'net', ruleParams: { lowRate: 200, highRate: 200 } }, '2026-03', 'Gross-up did not converge'],
])('%o is refused for %s', (terms, period, sentence) => {
  expect(() => payslipUnder('hr-2026', 3000, terms, period)).toThrow(sentence);
});

// A whole February counts as 30 of thirty, but half of it as its own 14 days. In January, starting
// on the 2nd still gives 30.
test.each([
  ['2026-02-01', '2026-02-28', 30, 28],
  ['2026-02-15', '2026-02-28', 14, 14],
  ['2026-01-02', '2026-01-31', 30, 30],
  ['2026-03-10', '2026-03-20', 11, 11],
])('%s to %s is %d days of thirty and %d of the calendar', (startDate, endDate, ofThirty, ofCalendar) => {
  const period = startDate.slice(0, 7);
  expect(coveredDays({ startDate, endDate }, period, 'thirty-days').daysWorked).toBe(ofThirty);
  expect(coveredDays({ startDate, endDate }, period, 'calendar-days').daysWorked).toBe(ofCalendar);
});

// February 2026 has 28 days, so 3000 a month is 107.14 a day by the calendar and 100.00 by thirty.
test.each([
  ['thirty', 10_000],
  ['calendar', 10_714],
  ['working-21.67', 13_844],
] as const)('the daily rate by %s', (dailyRate, cents) => {
  expect(dailyRateCents({ ...packOf('hr-2026'), dailyRate }, 3000, '2026-02').cents).toBe(cents);
});

// Case and spaces around the code do not matter, but a country's name in place of its code
// suggests nothing.
test.each([
  [{ employerJurisdiction: ' hr' }, 'hr-2026'],
  [{ employerJurisdiction: 'MT', socialSecurity: 'She Declares her own income' }, 'seafarer-gross'],
  [{ employerJurisdiction: 'Croatia' }, null],
  [{ employerJurisdiction: 'GR' }, null],
])('a reading of %o suggests %s', (reading, id) => expect(suggestPack(reading).id).toBe(id));
