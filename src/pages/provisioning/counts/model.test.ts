/*
 * Checks the words of a stock count through countPage and lastCountCell, with one set of facts
 * that each test varies. The counted lines, the items and the names are linked by id, so a change
 * to one fixture usually moves the expected sentences and sums of several tests. The expected
 * times are local to Monaco, two hours ahead of the UTC times in the facts.
 */
import { expect, test } from 'vitest';
import { type CountFacts, countPage, lastCountCell } from './model';

/**
 * Quantities are in thousandths and costs in cents per unit. Three lines differ, worth 430.00,
 * 82.00 and 34.00, which makes the 546.00 expected below; the fourth matches its expected amount
 * and must not appear. The gin has no reason, so the fallback is covered too.
 */
const LINES = [
  { item: 'vintage', counted_milli: 16_000, expected_milli: 18_000, cost_minor: 21_500, reason: 'owner' },
  { item: 'barolo', counted_milli: 11_000, expected_milli: 12_000, cost_minor: 8_200, reason: 'broken' },
  { item: 'gin', counted_milli: 6_400, expected_milli: 5_400, cost_minor: 3_400 },
  { item: 'sancerre', counted_milli: 16_000, expected_milli: 16_000, cost_minor: 2_900 },
];

const item = (id: string, name: string, more = {}) => {
  return { item: id, name, unit: 'btl', bin: null, high_value: false, budget_head: null, on_hand_milli: 5000, ...more };
};

/**
 * `changes` replaces whole top-level facts, while `body` is spread last into the count's body and
 * so overrides its kind, note or lines one by one.
 */
function facts(changes: Partial<CountFacts> = {}, body = {}): CountFacts {
  // The counter's id is in capitals while `names` has it in small letters, so finding Ann Lee also
  // proves that ids are normalised before the lookup.
  const count = { location: 'cellar', kind: 'charter_end', blind: true, at: '2026-06-14T15:00:00Z', by: 'QZ-1' };
  return {
    count: { qzid: 'qz:prov:count', rev: 1, body: { ...count, lines: LINES, ...body } } as CountFacts['count'],
    place: { name: 'Wine cellar', every: 'monthly', blind: true, next_on: '2026-07-14', value_minor: 1_000_000 },
    items: [
      item('vintage', 'Champagne, vintage brut', { bin: 'A1', high_value: true, budget_head: 'O04' }),
      item('barolo', 'Barolo', { high_value: true }),
      item('gin', 'Gin, London dry'),
      item('sancerre', 'Sancerre'),
    ],
    lines: [{ head: 'O04', name: 'Wine and bar' }],
    names: { 'qz-1': 'Ann Lee', 'qz-2': 'Luca Moretti' },
    approved: null,
    served: null,
    needs: true,
    approver: 'Luca Moretti',
    currency: 'EUR',
    ...changes,
  };
}

/**
 * Someone other than the counter, so the count reads "by Ann Lee" and not "by you".
 */
const READER = { me: 'qz-2', canApprove: true, tz: 'Europe/Monaco' };

test('a waiting count tells what each difference is worth and where it goes', () => {
  const page = countPage(facts(), READER);
  expect(page.header).toBe('Wine cellar · counted blind by Ann Lee and sent Sun 14 Jun 17:00 · end of charter');
  expect(page.sub).toBe(
    '3 differences · €546.00 · high-value differences wait for the captain or the manager · you approve them',
  );
  expect(page.rows.map(({ sub, counted, diff, value, goes }) => [sub, counted, diff, value, goes])).toEqual([
    [
      'bin A1 · high value',
      '16 btl',
      '2 fewer than expected',
      '2 × €215.00 = €430.00',
      'O04 · Wine and bar · the owner’s',
    ],
    ['high value', '11 btl', '1 broken', '€82.00', 'Stock losses'],
    ['', '6.4 btl', '1 more than expected', '€34.00', 'Back into stock'],
  ]);
  // Not everybody may read the plan's lines.
  expect(countPage({ ...facts(), lines: [] }, READER).rows[0]?.goes).toBe('O04 · the owner’s');
  // From a stock of 10,000.00, the two shortages take 430.00 and 82.00 and the surplus gives back
  // 34.00, leaving 9,522.00.
  expect(page.after).toMatch(/^After approval the cellar holds €9,522.00 at cost\./);
  expect(page.approved).toBeNull();
  expect(countPage(facts(), { ...READER, canApprove: false }).sub).toMatch(/Luca Moretti approves them$/);
});

test('an approved count tells its story', () => {
  const approved = { by: 'qz-2', at: '2026-06-14T16:05:00Z' };
  const story = countPage(facts({ needs: false, approved }), READER).approved;
  expect(story?.title).toBe('Wine cellar count approved by Luca Moretti · Sun 14 Jun 18:05');
  expect(story?.sub).toMatch(
    /^Counted blind by Ann Lee and sent 17:00 · end of charter · 3 differences · €546.00 booked/,
  );
  expect(story?.note).toBe(
    'The owner’s two bottles count on O04 · Wine and bar; the broken Barolo goes to stock losses; Gin, London dry · 1 more than expected · back into stock. Each moves the stock once.',
  );
  // Once approved, the place's value is shown as it was given, without the differences being
  // applied again.
  expect(story?.tiles.map(({ value, line }) => `${value} ${line}`)).toEqual([
    '€10,000.00 after approval',
    '€546.00 3 lines · booked 18:05',
    'Overdue since 14 Jul monthly · blind · by its schedule',
  ]);
  expect(story?.happened).toHaveLength(3);

  // An approver who is not in `names`, with no served label either, becomes "the captain".
  // Approval on a later day also makes the sent time carry its date.
  const nextDay = countPage(facts({ needs: false, approved: { by: 'gone', at: '2026-06-15T16:05:00Z' } }), READER);
  expect(nextDay.approved?.title).toMatch(/ approved by the captain /);
  expect(nextDay.approved?.sub).toMatch(/sent Sun 14 Jun 17:00/);
});

test('an opening count has no differences', () => {
  // The lines still differ here, so the empty rows come from the kind alone; the note takes the
  // place of the kind's words.
  const page = countPage(facts({ needs: false }, { kind: 'opening', note: 'Before the season' }), READER);
  expect(page.rows).toEqual([]);
  expect(page.header).toMatch(/ · before the season$/);
});

test('a last count is told with what is known of it', () => {
  const last = { at: '2026-06-14T15:00:00Z', kind: 'charter_end' };
  const cell = (more = {}, known = {}) => lastCountCell({ ...last, ...more }, 'Europe/Monaco', known);
  expect(lastCountCell(null, null)).toBe('—');
  expect(cell({ kind: 'opening' })).toBe('Sun 14 Jun · opening');
  // Zero differences are left out rather than told as "0 differences".
  expect(cell({}, { diffs: 0 })).toBe('Sun 14 Jun 17:00 · end of charter');
  expect(cell({}, { diffs: 2 })).toBe('Sun 14 Jun 17:00 · end of charter · 2 differences');
  // With both known, the approval is told and the number of differences is not.
  expect(cell({}, { diffs: 2, approvedAt: last.at })).toBe('Sun 14 Jun 17:00 · end of charter · approved 17:00');
});
