/*
 * Checks how a line's head, its dated amounts and its own stamp decide the input for shaping, or
 * that there is none. Each row changes a fixture line and runs it through shapeInputOf with the
 * same April year and pattern.
 */
import { expect, test } from 'vitest';
import type { LineBody } from '#shared/budget/plan/records';
import { lineRow } from '#testing/fixtures/budget-rows';
import { shapeInputOf } from './shape-input';

const stamp = { at: '2026-01-01T00:00:00Z', from: 'calendar' };

test.each<[string, Partial<LineBody>, object | null]>([
  ['P01', {}, { class: 'F' }],
  ['P03', {}, null],
  ['P10', {}, { class: 'Y', base_bp: 0, kinds: ['yard'] }],
  ['P10', { dated: [{ month: '2026-05', amount_minor: 1 }] }, null],
  ['O01', { shape: { ...stamp, class: 'D' } }, null],
  ['O03', { shape: { ...stamp, class: 'S', base_bp: 500 } }, { base_bp: 500, kinds: ['owner_trip'] }],
  ['O01', {}, { pattern_shape: [449, 843, 1405, 2247, 2247, 1405, 674, 169, 112, 112, 112, 225] }],
  ['P11', {}, null],
])('a line of %s with %j is shaped as %j', (head, changes, expected) => {
  const input = shapeInputOf(
    lineRow(head, changes).body,
    { fiscal_year: 2026, start_month: 4, phasing_bp: [] },
    'med_private',
    [],
    null,
  );
  // An expected object need only match the fields it names; an expected null must be exactly null.
  expect(input).toEqual(expected && expect.objectContaining(expected));
});
