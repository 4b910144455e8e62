/*
 * Checks that a ledger filter survives the way into route parameters and back, and that ill-formed
 * fields are dropped.
 */
import { expect, test } from 'vitest';
import { ledgerFilterOf, ledgerParams } from './ledger-link';

test('a filter travels in the route, less what is not well formed', () => {
  const period = { dateFrom: '2026-03-01', dateTo: '2026-03-31' };
  const filter = { ...period, direction: 'out', category: 'Fuel', compliance: 'missing', search: 'port' };
  expect(ledgerFilterOf(ledgerParams(filter))).toEqual(filter);
  expect(ledgerParams({ dateFrom: '2026-3-1', direction: 'both', category: 'Fuel' })).toEqual({ lf_cat: 'Fuel' });
  // With no usable field left the answer is null, not an empty filter.
  expect(ledgerFilterOf({ bank: '2', lf_dir: 'up' })).toBeNull();
});
