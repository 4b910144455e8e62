/*
 * These tests pin down the calendar code from typed days up to the finished sentences. Season
 * windows are month-day pairs without a year; seasonStretches dates them against a given year, and
 * placeWords reads those dated stretches. The revision tests build a frozen version and the
 * present lines from one helper, so the expected differences come from the amounts passed in.
 * Money is in minor units throughout.
 */
import { expect, test } from 'vitest';
import { bandWords, seasonStretches } from '#pages/charts/budget/ribbon';
import { twelve } from '#shared/budget/engine/spreads';
import type { VersionBody } from '#shared/budget/plan/records';
import { planTotals, versionLines } from '#shared/budget/plan/versions';
import { calendarChangedWords } from '#shared/budget/words/calendar-changes';
import { lineRow } from '#testing/fixtures/budget-rows';
import type { Move } from '../versions/waiting-move';
import {
  belowThresholdWords,
  type Change,
  movesTable,
  placeWords,
  servedRevision,
  yearChanges,
} from './revising/model';
import { emptyWindow, typedMonthDay, windowsOverlap } from './season-list';

const season = (from: string, to: string, key = 's1') => ({ key, label: 'Season', from, to });

// Both ends of a window count, so sharing the single day 04-15 is an overlap while ending on 04-14
// is not. A window whose end comes before its start runs over the new year; 03-02 to 03-01
// therefore covers the whole year and meets 07-01. The two February rows hold 02-29 to its place
// just before 03-01.
test.each([
  ['12-01', '04-15', '04-15', '09-30', true],
  ['12-01', '04-14', '04-15', '09-30', false],
  ['01-01', '02-29', '03-01', '04-01', false],
  ['01-01', '03-01', '02-29', '04-01', true],
  ['03-02', '03-01', '07-01', '07-01', true],
])('%s to %s against %s to %s overlaps: %s', (from, to, otherFrom, otherTo, overlaps) => {
  expect(windowsOverlap([season(from, to), season(otherFrom, otherTo)])).toBe(overlaps);
});

test('a day of the year is read in several forms, and a new window takes a free key', () => {
  expect(['1 Apr', 'april 1', '1/4', '04-01'].map(typedMonthDay)).toEqual(Array(4).fill('04-01'));
  // A season has no year, so 29 Feb must be accepted, whereas 30 Feb exists in no year.
  expect(['29 Feb', '30 Feb', '1 Foo', '13/13', ''].map(typedMonthDay)).toEqual(['02-29', '', '', '', '']);
  expect(emptyWindow([season('', '', 's2')]).key).toBe('s3');
});

test('a season over the new year is shaded at both ends, and holds a January charter', () => {
  // One window gives two stretches here because it touches 2027 at both ends. They are not clipped
  // to the year, and the end on 29 February becomes the 28th in 2027 but stays the 29th in 2028, a
  // leap year.
  const stretches = seasonStretches([season('12-01', '02-29')], '2027-01-01', '2027-12-31');
  expect(stretches.map(({ from, to }) => [from, to])).toEqual([
    ['2026-12-01', '2027-02-28'],
    ['2027-12-01', '2028-02-29'],
  ]);
  const unpriced = { period: 'p', status: 'confirmed', fee_minor: null, currency: null, at: '' };
  const charter: Change = {
    ...unpriced,
    fate: 'added',
    kind: 'charter',
    name: 'Marlowe',
    starts_on: '2027-01-09',
    ends_on: '2027-01-16',
  };
  // On 30 December the January of the next year is still to come, so the comparison has to take
  // the year into account and not the month number alone.
  expect(placeWords(charter, stretches, '2026-12-30')).toMatch(
    /^The new Marlowe week sits in January, in the season\. The lines that follow use take their January months/,
  );
  expect(placeWords(charter, stretches, '2027-03-02')).toContain('Only months after March can still follow it;');
  expect(bandWords({ kind: 'charter', from: '2027-07-03', to: '2027-07-10' })).toBe('Charter · 3–10 Jul');
});

test('a changed calendar is told in kinds that make a sentence, by month', () => {
  const stay = (kind: string, starts_on: string) => ({ kind, starts_on });
  const added = [stay('delivery', '2027-07-03'), stay('delivery', '2027-07-20'), stay('yard', '2027-11-02')];
  // Entries are counted by kind and month: the two deliveries of July merge into "2 crossings".
  expect(calendarChangedWords({ added, moved: [], cancelled: [stay('laid_up', '2027-12-01')] })).toBe(
    'Her calendar changed: 2 crossings added in July, 1 yard stay added in November, 1 lay-up cancelled in December. The months could follow it.',
  );
});

test('a revision is called unchanged only when it is, whatever was moved since the approval', () => {
  const linesOf = (fuel: number, crew: number) => [
    lineRow('O01', { bucket: 'operational', annual_minor: fuel }),
    lineRow('P01', { bucket: 'planned', annual_minor: crew }),
  ];
  const approved = linesOf(1_000_000, 1_000_000);
  const stamp = { by: null, at: '2026-01-01T10:00:00Z' };
  const totals = planTotals(approved.map(({ body }) => body));
  const version: VersionBody = {
    ...totals,
    plan: 'p',
    version: 1,
    kind: 'approved',
    approved: stamp,
    lines: versionLines(approved),
  };
  // The applied move takes 50_000 from the first line, O01, and gives it to the second, P01.
  const [from = '', to = ''] = approved.map(({ qzid }) => qzid);
  const asked = { by: null, role: 'manager', at: '2026-03-01T10:00:00Z' };
  const moves: Move[] = [
    { qzid: 'm', plan: 'p', state: 'applied', from, to, amount_minor: 50_000, reason: '', rule: 'manager', asked },
  ];

  // Once the move is counted, the version in force stands at 950_000 and 1_050_000, which is what
  // the lines now hold, so nothing is left for the revision to have changed.
  const onlyMoved = yearChanges({ lines: linesOf(950_000, 1_050_000), moves }, version);
  expect(onlyMoved.keepsEveryYear).toBe(true);
  expect(belowThresholdWords(onlyMoved, 'EUR')).toBe('The total does not move and no bucket moves.');
  // Fuel is now 980_000 against 950_000 after the move: 30_000 minor units, written as €300.
  const raised = yearChanges({ lines: linesOf(980_000, 1_050_000), moves }, version);
  expect(raised.keepsEveryYear).toBe(false);
  expect(belowThresholdWords(raised, 'EUR')).toBe('The total moves by +€300 (Operational +€300).');
});

test('the service’s moved months become rows in the plan’s own order of months', () => {
  // The months come in reverse order on purpose. With a year that starts in April, July is index 3
  // and January index 9, so July must be written first. The year is ten months of 100 plus 150 and
  // 50, which makes 1200, or €12.00.
  const fuel = { line: 'fuel', head: 'O01', name: 'Fuel', was_minor: 100 };
  const moved = [
    { ...fuel, month: '2027-01', now_minor: 50 },
    { ...fuel, month: '2026-07', now_minor: 150 },
  ];
  const lines = [{ qzid: 'fuel', monthly_minor: twelve(100) }];
  const { rows } = servedRevision({ moved, calendar_changed: null, found_at: null }, lines, 4);
  expect(movesTable(rows, 4, 'EUR')).toEqual({
    label: 'Jul · Jan',
    rows: [{ name: 'Fuel', head: 'O01', year: '€12.00', before: '€1.00 · €1.00', after: '€1.50 · €0.50' }],
  });
});
