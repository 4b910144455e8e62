/*
 * Checks the stored rows of the budget by feeding them in and reading them back. Four tests hand
 * made-up log entries to the appliers, choosing each revision so that order, repeats and nonsense
 * can be told apart. The last one starts from an existing budget, writes through writePlan, then
 * syncs and looks at the sandbox's log. Each test starts its own core, so no rows are shared
 * between them.
 */
import { expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { budgetQzid } from '#core/sharing/program-ids';
import { lineBody, newPlanBody } from '#shared/budget/plan/bodies';
import { startOfflineCore } from '#testing/core';
import { startWithBudget } from '#testing/fixtures/budget';
import { addBank, addLocalBank } from '#testing/fixtures/store';
import { AURELIA } from '#testing/sync-log';
import { lineOf, linesOf, movesOf, pendingEntries, periodsOf, planOf, versionsOf, yearsOf } from '.';
import { applyBudget, applyLine, applyMove, applyPeriod, applyVersion } from './appliers';
import { storedRev } from './tables';
import { writePlan } from './writers';

const PLAN = newPlanBody({ fiscal_year: 2026, kind: 'vessel' });
/**
 * The first test applies lines under this plan id without storing a plan, so a line does not need
 * its plan to be there first.
 */
const LINE = lineBody({ plan: 'plan', fiscal_year: 2026, kind: 'vessel', head: 'P01' });

/**
 * The time is the same for every entry, so which one wins can rest only on the revision and the
 * order of the calls.
 */
const entry = (object: string, rev: number, op: 'upsert' | 'delete' = 'upsert') => ({
  object,
  rev,
  op,
  at: '2026-06-15T10:00:00Z',
});

/**
 * The spread is awaited before addBank runs, so the company is added to a core that has already
 * started.
 */
async function startCompany() {
  return { ...(await startOfflineCore()), mcId: addBank() };
}

test('a line keeps its newest revision, and a delete never lowers it', async () => {
  const { mcId } = await startCompany();
  applyLine(mcId, entry('line', 5), { ...LINE, name: 'Five' });
  applyLine(mcId, entry('line', 4), { ...LINE, name: 'Four' });
  expect(lineOf(mcId, 'line')?.body.name).toBe('Five');
  applyLine(mcId, entry('line', 3, 'delete'), null);
  // lineOf hides the deleted row while storedRev still sees it: the delete came with 3, the row
  // had 5, and 5 stays.
  expect([lineOf(mcId, 'line'), storedRev('rec.budget_line', 'line')]).toEqual([null, 5]);
  // A revision equal to the stored one is accepted, which is how a deleted line comes back at 5.
  applyLine(mcId, entry('line', 5), { ...LINE, name: 'Back' });
  expect(linesOf(mcId, 'plan')).toMatchObject([{ rev: 5, body: { name: 'Back' } }]);

  // The same id under another company, even at revision 9, must not overwrite this company's row.
  applyLine(addLocalBank('Another company'), entry('line', 9), { ...LINE, name: 'Taken' });
  expect(lineOf(mcId, 'line')?.body.name).toBe('Back');
});

test('a year has one plan, a version its first body, and a move its last', async () => {
  const { mcId } = await startCompany();
  for (const odd of [{ v: 3 }, { fiscal_year: 2026.5 }]) applyBudget(mcId, entry('odd', 1), { ...PLAN, ...odd });
  expect(yearsOf(mcId)).toEqual([]);
  applyBudget(mcId, entry('first', 7), PLAN);
  // Revision 1 replaces a plan at 7 because the ids differ: the year decides which row is
  // replaced, not the revision.
  applyBudget(mcId, entry('plan', 1), PLAN);
  applyBudget(mcId, entry('beta', 1), { fiscal_year: 2026, plan: { lines: [] } });
  expect([planOf(mcId, 2026)?.qzid, yearsOf(mcId)]).toEqual(['plan', [2026]]);

  for (const reason of ['first', 'second']) applyVersion(mcId, entry('v1', 1), { plan: 'plan', version: 1, reason });
  const asked = { by: null, at: '2026-06-15T10:00:00Z' };
  applyMove(mcId, entry('move', 2), { plan: 'plan', state: 'applied', asked });
  // Unlike a line, a move takes whatever is applied last, so revision 1 overwrites revision 2.
  applyMove(mcId, entry('move', 1), { plan: 'plan', state: 'asked', asked });
  expect(versionsOf(mcId, 'plan')).toMatchObject([{ body: { reason: 'first' } }]);
  expect(movesOf(mcId, 'plan')).toMatchObject([{ body: { state: 'asked' } }]);
  // The service names no limit where none applied, which is not a limit of 0.
  applyMove(mcId, entry('move', 3), { plan: 'plan', state: 'applied', asked, captain_limit_minor: null });
  expect(movesOf(mcId, 'plan')).toMatchObject([{ body: { captain_limit_minor: null } }]);
});

test('two periods of the same days have one order, whichever a computer heard of first', async () => {
  const { mcId } = await startCompany();
  // Applied as b, then a, with equal days, so only a tie-break on the id can give a, b.
  for (const id of ['b', 'a']) {
    applyPeriod(mcId, entry(id, 1), { kind: 'charter', starts_on: '2026-06-01', ends_on: '2026-06-08' });
  }
  expect(periodsOf(mcId).map(({ qzid }) => qzid)).toEqual(['a', 'b']);
});

test('an entry that makes no sense leaves what stood before, and a field of the wrong kind reads as empty', async () => {
  const { mcId } = await startCompany();
  const period = { kind: 'charter', starts_on: '2026-06-01', ends_on: '2026-06-08' };
  applyPeriod(mcId, entry('period', 1), period);
  // Each of these has a newer revision than the stored 1, so only the reading of the body can turn
  // it away. The third starts after its end on 2026-06-08.
  for (const odd of [{ starts_on: {} }, { ends_on: '2026-99-99' }, { starts_on: '2026-07-01' }]) {
    applyPeriod(mcId, entry('period', 2), { ...period, ...odd });
  }
  expect(periodsOf(mcId)).toEqual([{ qzid: 'period', rev: 1, body: period }]);

  applyLine(mcId, entry('line', 1), LINE);
  for (const odd of [{ monthly_minor: [1] }, { annual_minor: 1e300 }, { plan: 7 }]) {
    applyLine(mcId, entry('line', 2), { ...LINE, ...odd });
  }
  expect(lineOf(mcId, 'line')).toEqual({ qzid: 'line', rev: 1, body: LINE });
  applyLine(mcId, entry('line', 3), { ...LINE, driver: { components: 'oil' }, note: [], later: 'kept' });
  expect(lineOf(mcId, 'line')?.body).toEqual({ ...LINE, driver: null, note: null, later: 'kept' });
  // February 2026 has 28 days, so the 31 reads as null while its item stays in the list.
  const days = [28, 31].map((day) => ({ month: '2026-02', day, amount_minor: 500 }));
  applyLine(mcId, entry('line', 4), { ...LINE, method: 'dated', dated: days });
  expect(lineOf(mcId, 'line')?.body.dated?.map(({ day }) => day)).toEqual([28, null]);
});

test('a write stores and queues all of its rows or none, and the windows hear of each batch once', async () => {
  const core = await startWithBudget({ P01: {}, P09: {} });
  const { mcId, ids, sandbox } = core;
  expect(core.events('budgetChanged').length).toBeGreaterThan(0);
  const line = { ...LINE, plan: budgetQzid(AURELIA, 2026) };
  const removal = { qzid: ids.P09, body: null };

  const oversized = { qzid: ids.P01, body: { ...line, note: 'x'.repeat(70_000) } };
  // The removal is written first and the oversized line fails after it, so P09 still at revision 1
  // shows that the earlier row was rolled back too.
  expect(() => writePlan(mcId, null, [removal, oversized])).toThrow('too large');
  expect([lineOf(mcId, ids.P09)?.rev, pendingEntries(mcId)]).toEqual([1, 0]);

  // Lets the notices of the setup go out first, or they would be counted with those of the write
  // below.
  await backgroundIdle();
  const heard = core.events('budgetChanged').length;
  writePlan(mcId, null, [removal, { qzid: ids.P01, body: line }]);
  expect(pendingEntries(mcId)).toBe(2);
  await core.sync();
  // Both rows call budgetChanged, yet one event is expected for the pair.
  expect(core.events('budgetChanged')).toHaveLength(heard + 1);
  expect(sandbox.network.log.current(AURELIA, ids.P09)).toMatchObject({ op: 'delete', rev: 2 });
  expect(() => writePlan(addLocalBank('Local'), null, [removal])).toThrow('no Tolvik UID yet');
});
