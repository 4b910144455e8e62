/*
 * Pins the exact wording of amounts, days, periods, IBANs, vessel names and bridge errors, and how
 * long a toast stays for a text of a given length.
 */
import { expect, test } from 'vitest';
import { dayWord, fmtMoney, ibanGrouped, ipcErrorText, keepVesselName, moneyParts, periodWords } from './format';
import { toastMs } from './toast';

// An empty currency counts as euro, and -0.001 rounds to zero without keeping its minus. "EURO" is
// no three-letter code, so it takes the plain fallback with two decimals and no grouping.
test.each([
  [1234.5, '', '€1,234.50'],
  [-3, 'GBP', '-£3.00'],
  [-0.001, 'EUR', '€0.00'],
  [0.125, 'EUR', '€0.13'],
  [1500, 'JPY', 'JP¥1,500'],
  [1.234, 'KWD', 'KWD\u00a01.23'],
  [1212.5, 'EURO', 'EURO 1212.50'],
])('%d %s reads %s', (amount, currency, words) => {
  expect(fmtMoney(amount, currency)).toBe(words);
});

test('money parts follow the decimals of the currency', () => {
  // With two decimals, 123406 splits into 1234 and a remainder of 6, padded to "06".
  expect(moneyParts(-123_406, 'EUR')).toEqual({ sign: '−', whole: '€1,234', cents: '.06' });
  expect(moneyParts(500, 'JPY')).toEqual({ sign: '', whole: 'JP¥500', cents: '' });
  expect(moneyParts(123_456, 'EURO').whole).toBe('EURO 1,234');
});

test('a day reads as it is written, and a period names a shared year once', () => {
  expect(['2026-10-19T23:59:00Z', 'soon', null].map(dayWord)).toEqual(['19 Oct 2026', 'soon', '—']);
  expect(periodWords('2026-03-03', '2026-10-19')).toBe('3 Mar – 19 Oct 2026');
  expect(periodWords('2025-12-28', '2026-01-03')).toBe('28 Dec 2025 – 3 Jan 2026');
});

test('IBANs are grouped, and a vessel keeps its prefix', () => {
  expect([' mt84ma lt0110', null].map(ibanGrouped)).toEqual(['MT84 MALT 0110', '']);
  expect(['m/y  Everdeen II', 'Myra Ltd'].map(keepVesselName)).toEqual(['m/y\u00a0Everdeen II', 'Myra Ltd']);
});

// Only the leading wrapper and one error kind are cut, so a later quote and colon stay in the
// sentence.
test.each([
  [new Error("Error invoking remote method 'bank:list': WebbankError: It's gone: 'a': b"), "It's gone: 'a': b"],
  ['Error: Label is required ', 'Label is required'],
  [new Error(''), 'Something went wrong — try again.'],
  [undefined, 'Something went wrong — try again.'],
])('the failure %s is told as its sentence', (error, sentence) => {
  expect(ipcErrorText(error)).toBe(sentence);
});

test('a toast stays long enough to be read', () => {
  // The times fit 1500 ms plus 60 ms a character, held between 4000 and 12,000: 41 characters give
  // 3960, which is raised.
  expect([0, 41, 42, 100, 500].map((length) => toastMs('x'.repeat(length)))).toEqual([4000, 4000, 4020, 7500, 12_000]);
});
