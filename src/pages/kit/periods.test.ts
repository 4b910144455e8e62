/*
 * Checks both preset lists on a January day, when last month and last quarter fall in the year
 * before.
 */
import { expect, test } from 'vitest';
import { type DatePreset, ledgerPresets, taxPresets } from './periods';

test('presets roll over into the year before, by the local calendar', () => {
  const lines = (presets: DatePreset[]) => presets.map((preset) => Object.values(preset).join(' '));
  // Month 0 is January. This late, a day taken in UTC would already be the 16th west of Greenwich.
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
