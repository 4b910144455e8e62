/*
 * Checks the rules for moving money between budget lines: which waiting move a reader is shown,
 * who must approve a sum, how much a line can give up, and which two lines the sheet starts with.
 * One test also makes sure that a removed line still counts in the comparison with the first
 * version. Two builders supply moves and lines with plain defaults, and the routing tests spread
 * one shared scene and change only the fields they are about. Nothing writes to that scene, so the
 * tests can run in any order.
 */
import { expect, test } from 'vitest';
import type { VersionBody } from '#shared/budget/plan/records';
import { planTotals, versionLines } from '#shared/budget/plan/versions';
import { sumBy } from '#shared/collections';
import { lineRow } from '#testing/fixtures/budget-rows';
import type { BudgetContext } from '../frame/context';
import { type MoveLine, type MoveScene, movableWords, presetLines, routingOf, standingOf } from './move-model';
import { comparedLines } from './summary';
import { type Move, pendingMoveFor } from './waiting-move';

function move(qzid: string, by: string, role: string, rule: string, state: Move['state'] = 'asked'): Move {
  return {
    qzid,
    plan: 'p',
    state,
    from: 'a',
    to: 'b',
    amount_minor: 100,
    reason: '',
    rule,
    asked: { by, role, at: '' },
  };
}

/**
 * With nothing committed, the budget less what is spent is exactly `left`: 800,000 left means
 * 1,200,000 spent of 2,000,000. The whole budget sits in the first two months, so the date of a
 * scene decides how much of it is still open.
 */
function line(qzid: string, left: number, delta_minor = 0): MoveLine {
  return {
    qzid,
    name: qzid,
    head: null,
    budget_minor: 2_000_000,
    monthly_minor: [1_100_000, 900_000, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0],
    spent_minor: 2_000_000 - left,
    committed_minor: 0,
    delta_minor,
  };
}

/**
 * On 20 January both funded months are still open, so here what a line has left is the only cap on
 * a sum.
 */
const SCENE: MoveScene = {
  ccy: 'EUR',
  year: { fiscal_year: 2026, start_month: 1, as_of: '2026-01-20' },
  role: 'manager',
  move: null,
  isDeciding: false,
  askedBy: '',
  askedAt: '',
  names: { asker: 'Zoe', manager: 'Ben', captain: 'the captain' },
};

// A move the reader may decide comes before their own: Ada asked for one that stands earlier in
// the list, yet gets the captain's. The chef decides nothing and is shown the move they asked for,
// found although the id differs in case and prefix. The applied move is passed over for everybody.
test.each([
  ['ada', 'owner', 'of the captain'],
  ['ben', 'manager', 'of the captain'],
  ['relief', 'captain', 'of the chef'],
  ['CHEF', 'crew', 'of the chef'],
  ['bosun', 'crew', undefined],
])('%s, the %s, is shown the move %s', (me, role, shown) => {
  const moves = [
    move('decided', 'qz:person:cap', 'captain', 'manager', 'applied'),
    move('of the owner', 'qz:person:ada', 'owner', 'nobody'),
    move('of the captain', 'qz:person:cap', 'captain', 'manager'),
    move('of the chef', 'qz:person:chef', 'crew', 'captain'),
  ];
  const people = { cap: { name: 'Ann', role: 'captain', dept: null, lead: false } };
  expect(pendingMoveFor({ st: { me, role }, people, detail: { moves } })?.qzid).toBe(shown);
});

// The move's rule says captain, but `people` holds none, so the decision falls to the manager.
test('aboard a yacht without a captain the manager decides the small moves', () => {
  const people = { ben: { name: 'Ben', role: 'manager', dept: null, lead: false } };
  const moves = [move('of the chef', 'qz:person:chef', 'crew', 'captain')];
  const st = { me: 'ben', role: 'manager', kind: 'vessel' };
  expect(pendingMoveFor({ st, people, detail: { moves } })?.qzid).toBe('of the chef');
});

// The current detail has P01 alone, while the frozen version has both lines. If the comparison
// started from today's lines, the originals would add up to less than the version's total.
test('a line that a revision took out still counts in the original', () => {
  const [kept, gone] = [lineRow('P01'), lineRow('P02')];
  const bodies = [kept, gone].map((row) => row.body);
  const original: VersionBody = {
    ...planTotals(bodies),
    ...{ plan: 'p', version: 1, kind: 'approved', lines: versionLines([kept, gone]) },
  };
  const ctx = { ccy: () => 'EUR', detail: { lines: [kept], moves: [] } } as unknown as BudgetContext;
  const lines = comparedLines(ctx, [original]);
  expect(sumBy(lines, (line) => line.original)).toBe(original.total_minor);
  expect(lines[1]).toMatchObject({ sub: 'P02 · removed after v1', current: 0 });
});

// Amounts are in cents. The captain's limit includes its own figure: 100,000 is applied at once,
// 100,001 goes to the manager. What the line has left binds every role, so even the owner cannot
// move 800,001 out of 800,000.
test.each([
  ['crew', 50_000, 'Goes to the captain to decide'],
  ['crew', 150_000, 'Goes to the manager to decide'],
  ['captain', 100_000, 'Applied at once — within your limit'],
  ['captain', 100_001, 'Goes to the manager to decide'],
  ['manager', 800_000, 'Applied at once'],
  ['owner', 800_001, 'Fuel has €8,000 left — less than that.'],
])('a %s who moves %i reads “%s”', (role, amount, verdict) => {
  expect(routingOf({ ...SCENE, role }, line('Fuel', 800_000), amount).verdict).toBe(verdict);
});

// Fuel has 1,000,000 left, but on 1 February January's 1,100,000 is closed and only February's
// 900,000 can move. The lower figure wins, so 900,000 passes and one cent more is refused, for the
// one who asks and the one who decides alike. In January the months set no cap, hence the null.
test('only the budget of the months still open can move, which is told before and after a sum is typed', () => {
  const scene = { ...SCENE, year: { ...SCENE.year, as_of: '2026-02-01' } };
  const fuel = line('Fuel', 1_000_000);
  expect(movableWords(fuel, SCENE)).toBeNull();
  expect(movableWords(fuel, scene)).toBe('€9,000 can move');
  expect(routingOf(scene, fuel, 900_000).verdict).toBe('Applied at once');
  for (const isDeciding of [false, true]) {
    const { verdict, text } = routingOf({ ...scene, isDeciding }, fuel, 900_001);
    expect(verdict).toBe('Only €9,000 can move out of Fuel.');
    expect(text).toContain('from February on');
  }
});

// `small` says who decides the small moves. The captain's case must give three matches, which
// proves that these texts do speak of the limit when there is one; without it the first check
// could pass on empty words.
test('where nobody is captain, the sheet speaks of no captain’s limit', () => {
  const asked = move('of the office', 'zoe', 'crew', 'manager');
  const told = (small: 'captain' | 'manager') => {
    const scene = { ...SCENE, move: asked, isDeciding: true, small };
    const fuel = line('Fuel', 800_000);
    return [
      routingOf(scene, undefined, null).text,
      routingOf(scene, fuel, 100).text,
      standingOf(scene, asked, fuel).why,
    ].join();
  };
  expect(told('manager')).not.toMatch(/captain/i);
  expect(told('captain').match(/captain limit|captain’s/gi)).toHaveLength(3);
});

// The usual limit would let a captain move 50,000 at once; the company's 20,000, or €200, sends it
// to the manager.
test('a company’s own limit holds over the usual one', () => {
  const scene = { ...SCENE, role: 'captain', rules: { matrix: { move_captain_minor: 20_000 } } };
  expect(routingOf(scene, line('Fuel', 800_000), 50_000)).toMatchObject({
    verdict: 'Goes to the manager to decide',
    underLimit: 'Under your limit (up to €200)',
  });
});

// "over" has 900 left, more than "much" with 500, but its delta of 50 rules it out as the giver.
// Once "far over" is preset as the giver, the receiver becomes the next line over.
test('the sheet opens from the line with the most to spare to the one furthest over, never on one line twice', () => {
  const lines = [line('little', 100), line('over', 900, 50), line('much', 500), line('far over', 0, 70)];
  expect(presetLines(lines, {})).toEqual({ from: 'much', to: 'far over' });
  expect(presetLines(lines, { from: 'far over' })).toEqual({ from: 'far over', to: 'over' });
});
