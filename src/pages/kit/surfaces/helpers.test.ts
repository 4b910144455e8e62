/*
 * Pins down the exact output of three helpers for one input each way: money split into sign, whole
 * and cents, the words beside a status dot, and the date ranges offered for a ledger and for tax.
 */
import { expect, test } from 'vitest';
import { dotLabel } from './dot-label';
import { moneyParts } from './money';
import { type DatePreset, ledgerPresets, taxPresets } from './presets';

test('money parts follow the decimals of the currency', () => {
  // With two decimals, 123406 splits into 1234 and a remainder of 6, padded to ".06"; without the
  // padding it would read as sixty cents.
  expect(moneyParts(-123_406, 'EUR')).toEqual({ sign: '−', whole: '€1,234', cents: '.06' });
  expect(moneyParts(500, 'JPY')).toEqual({ sign: '', whole: 'JP¥500', cents: '' });
  expect(moneyParts(123_456, 'EURO').whole).toBe('EURO 1,234');
});

test('a dot does not repeat its level', () => {
  expect(dotLabel('ok', ' up to date. ')).toBe('Up to date');
  expect(dotLabel('ok', 'Up to date · 10:24')).toBe('Up to date · 10:24');
  expect(dotLabel('warn', '2 changes wait.')).toBe('Needs attention: 2 changes wait');
  expect(dotLabel('none', '')).toBe('Not checked yet');
});

test('presets roll over into the year before, by the local calendar', () => {
  const lines = (presets: DatePreset[]) => presets.map((preset) => Object.values(preset).join(' '));
  // One minute before local midnight, a date taken through UTC could land on another day. Ninety
  // days count both ends: 18 October to 15 January.
  const now = new Date(2026, 0, 15, 23, 59);
  expect(lines(ledgerPresets(now))).toEqual([
    'This month 2026-01-01 2026-01-15',
    'Last month 2025-12-01 2025-12-31',
    'This quarter 2026-01-01 2026-01-15 Q1 2026',
    'Year to date 2026-01-01 2026-01-15',
    'Last 90 days 2025-10-18 2026-01-15 bank window',
  ]);
  expect(lines(taxPresets(now))).toEqual([
    'Q4 2025 2025-10-01 2025-12-31',
    'Q1 2026 2026-01-01 2026-03-31',
    '2026 to date 2026-01-01 2026-01-15',
    '2025 2025-01-01 2025-12-31',
  ]);
});
