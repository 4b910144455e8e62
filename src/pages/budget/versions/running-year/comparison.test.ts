/*
 * Checks how a running year is told against its first version: which lines changed, which months a
 * revision moved, and how much the note may claim. Each story joins frozen versions, today's lines
 * and applied moves; comparedLines and revised read it, and comparisonNote puts both results into
 * words. Whether a revision answers for a move depends on the times of the move, of the previous
 * version and of the revision's opening, so the dates in the stories are part of what is tested.
 * The last two tests cover the wording of the versions line and of the owner's approval.
 */
import { expect, test } from 'vitest';
import { twelve } from '#shared/budget/engine/spreads';
import type { LineRow, VersionBody } from '#shared/budget/plan/records';
import { planTotals, versionLines } from '#shared/budget/plan/versions';
import { lineRow } from '#testing/fixtures/budget-rows';
import type { YearContext } from '../../frame/context';
import type { Move } from '../waiting-move';
import { comparedLines, comparisonNote, type History, isChanged, revised } from './comparison';
import { ownersVersionWords, versionsLine } from './words';

const [CREW, FUEL, FOOD] = [lineRow('P01'), lineRow('O01'), lineRow('O04')];
/**
 * This falls in October, so a revision opened then can change fiscal months 10 and 11, counted
 * from 0: November and December.
 */
const OPENED = '2026-10-19T08:00:00Z';

/**
 * The version gets no approved or told stamp; a test that depends on one adds it.
 */
function frozen(version: number, lines: LineRow[]): VersionBody {
  const totals = planTotals(lines.map(({ body }) => body));
  return { plan: 'plan', version, kind: version > 1 ? 'told' : 'approved', ...totals, lines: versionLines(lines) };
}

/**
 * Ten months of 100,000 come before the two given. 50,000 and 150,000 therefore keep the year at
 * 1,200,000 and shift only its months.
 */
function withYearEnd(head: string, november: number, december: number): LineRow {
  const monthly_minor = [...twelve(100_000).slice(2), november, december];
  return lineRow(head, { monthly_minor, annual_minor: 1_000_000 + november + december });
}

function move(from: string, to: string, at: string): Move {
  const stamp = { by: null, at, role: null };
  return {
    qzid: at,
    plan: 'plan',
    state: 'applied',
    from,
    to,
    amount_minor: 20_000,
    reason: null,
    rule: 'manager',
    asked: stamp,
    decided: stamp,
  };
}

/**
 * By default today's lines equal the second version, and the first version is also the previous
 * one. `changes` is spread last, so a test can let the lines drift from what was frozen.
 */
function history(second: LineRow[], changes: Partial<History> = {}): History {
  const plan = { fiscal_year: 2026, start_month: 1, time_zone: 'Europe/Monaco' };
  const original = frozen(1, [CREW, FUEL, FOOD]);
  const versions = { original, previous: original, current: frozen(2, second) };
  return { plan, ...versions, revision: { by: null, at: OPENED }, lines: second, moves: [], ...changes };
}

const noteOf = (story: History) => comparisonNote(story, comparedLines(story), revised(story));

// The two lines have the same yearly sum, so the total hides the swap; only the fate of each line
// shows it. With no moves and a changed set of lines, neither sentence of the note holds and it
// stays empty.
test('a removed and an added line both count as changed', () => {
  const story = history([CREW, FUEL, lineRow('O06')]);
  expect(comparedLines(story).filter(isChanged)).toMatchObject([
    { head: 'O04', fate: 'removed', original: 1_200_000, current: 0 },
    { head: 'O06', fate: 'added', original: 0, current: 1_200_000 },
  ]);
  expect(noteOf(story)).toBe('');
});

// The move of 2 December comes after the revision was opened. The frozen version still has O01 at
// 50,000 and 150,000, and that is what the revision is judged by, not today's 130,000.
test('a revision answers for its own months, not for a move made after it', () => {
  const story = history([CREW, withYearEnd('O01', 50_000, 150_000), FOOD], {
    lines: [CREW, withYearEnd('O01', 50_000, 130_000), withYearEnd('O04', 100_000, 120_000)],
    moves: [move('O01', 'O04', '2026-12-02T08:00:00Z')],
  });
  expect(revised(story)).toMatchObject({ keepsYears: true, moved: [{ line: { head: 'O01' }, months: [10, 11] }] });
  expect(noteOf(story)).toMatch(/^The moves change two lines and no bucket\. The revision moved months only/);
});

// The August move is older than the second version's stamp of 1 September, so its sum is already
// in those figures. Replaying it would count it twice. Against version 2, O01 differs in November
// alone, 50,000 to 70,000, and P01 in both months.
test('a third version does not answer for what the second moved', () => {
  const second = [CREW, withYearEnd('O01', 50_000, 150_000), FOOD];
  const third = [withYearEnd('P01', 150_000, 50_000), withYearEnd('O01', 70_000, 150_000), FOOD];
  const told = { at: '2026-09-01T08:00:00Z' };
  const moves = [move('O04', 'O01', '2026-08-01T08:00:00Z')];
  const story = history(third, { previous: { ...frozen(2, second), told }, current: frozen(3, third), moves });
  expect(revised(story)?.moved.map(({ line, months }) => [line.head, months])).toEqual([
    ['O01', [10]],
    ['P01', [10, 11]],
  ]);
});

// The 20,000 crosses into another bucket, so "and no bucket" must go. O04 rises from 1,200,000 to
// 1,900,000, so the sentence about months only must go as well.
test('a move between buckets, and a revision that raises a year, are not played down', () => {
  const lines = [
    withYearEnd('P01', 100_000, 80_000),
    withYearEnd('O01', 100_000, 120_000),
    withYearEnd('O04', 0, 900_000),
  ];
  const moves = [move('P01', 'O01', '2026-12-02T08:00:00Z')];
  expect(noteOf(history(lines, { moves }))).toBe('The moves change two lines.');
});

// Opening and applying fall on one day, so the second time stands without it. Times are local to
// the plan: 08:00 UTC reads 10:00 in October, while 10:00 UTC in November reads 11:00.
test('the line of versions names a day only when it changes', () => {
  const story = history([CREW], { revision: { by: null, at: OPENED, applied_at: '2026-10-19T09:00:00Z' } });
  const first = { ...story.original, approved: { by: null, at: '2025-11-03T10:00:00Z' } };
  expect(versionsLine(story, [first, story.current])).toBe(
    'v1 Approved Mon 3 Nov 2025 11:00 → Revising v2 Mon 19 Oct 10:00 → Approved v2 11:00 (told)',
  );
});

// Both readers are owners, so the role alone cannot earn "by you". The stamp's id has a prefix and
// capitals, and must still match "ann". The reserve is in cents: 13,500,000 reads €135,000.
test('only the owner who approved a version reads that it was approved by them, and both read what it sets aside', () => {
  const people = { ann: { name: 'Ann', role: 'owner' }, ben: { name: 'Ben', role: 'owner' } };
  const report = { reserve: { target_annual_minor: 13_500_000 } };
  const wordsFor = (me: string) => {
    const ctx = { st: { me }, people, report, facts: null, ccy: () => 'EUR' } as unknown as YearContext;
    return ownersVersionWords(ctx, { ...frozen(1, [CREW]), approved: { by: 'qz:person:ANN', at: OPENED } });
  };
  expect([wordsFor('ann'), wordsFor('ben')]).toEqual([
    expect.stringMatching(/^approved by you · .* · set aside €135,000$/),
    expect.stringMatching(/^approved · .* · set aside €135,000$/),
  ]);
});
