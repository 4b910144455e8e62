import { expect, test } from 'vitest';
import { dotLabel } from './dot-label';
import { moneyParts, typedMinor } from './money';
import { type DatePreset, ledgerPresets, taxPresets } from './presets';

test.each([
  ['1,234.5', 'EUR', 123_450],
  ['12,5', 'EUR', 1250],
  ['0,50', 'EUR', 50],
  ['1,234', 'EUR', 123_400],
  ['1’000 000', 'EUR', 100_000_000],
  ['0.125', 'KWD', 125],
  ['0,500', 'KWD', 500],
  ['150', 'JPY', 150],
  ['100000000000', 'EUR', 10 ** 13],
  ['100000000000.01', 'EUR', null],
  ['0,500', 'EUR', null],
  ['0.125', 'EUR', null],
  ['1.234,56', 'EUR', null],
  ['1.5', 'JPY', null],
  ['-5', 'EUR', null],
  ['0', 'EUR', null],
  ['1e3', 'EUR', null],
])('"%s" typed in %s is %s minor units', (text, currency, minor) => {
  expect(typedMinor(text, currency)).toBe(minor);
});

test('money parts follow the decimals of the currency', () => {
  expect(moneyParts(-123_406, 'EUR')).toEqual({ sign: '−', whole: '€1,234', cents: '.06' });
  expect(moneyParts(500, 'JPY')).toEqual({ sign: '', whole: 'JP¥500', cents: '' });
  expect(moneyParts(123_456, 'EURO').whole).toBe('EURO 1,234');
});

test('a dot does not repeat its level', () => {
  expect(dotLabel('ok', ' up to date. ')).toBe('Up to date');
  expect(dotLabel('warn', '2 changes wait.')).toBe('Needs attention: 2 changes wait');
  expect(dotLabel('none', '')).toBe('Not checked yet');
});

test('presets roll over into the year before, by the local calendar', () => {
  const lines = (presets: DatePreset[]) => presets.map((preset) => Object.values(preset).join(' '));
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
