/** Each operation asks for the right that `testing/operation-rights.ts` states, so that none is added without one. */
import { expect, test } from 'vitest';
import { db } from '#core/store/db';
import { roleDefaults } from '#shared/abilities';
import { countBy } from '#shared/collections';
import { parameterNames, soundCalls } from '#testing/junk/calls';
import { outcomeOf, refusalIn } from '#testing/junk/faults';
import { preciousRows } from '#testing/junk/precious-rows';
import { startWholeWorld } from '#testing/junk/world';
import { ASK_FOR_MORE, BY_ABILITY, BY_ROW, BY_SERVICE, OF_THIS_MAC, OWN, READS } from '#testing/operation-rights';
import { type Operations, operationTables } from './operations';

/**
 * A refusal is known by its words alone. If a message is reworded beyond these patterns, the
 * operation shows up below as one that does not ask for its ability.
 */
const REFUSAL =
  /[Yy]our role|ask a manager|Owners and Managers|needs Edit the budget|Places are changed by|needs prov\.manage/;

/**
 * The names are checked against the stated lists, and the handlers lend their parameter names to
 * `answersOf`.
 */
const handlers = new Map(operationTables().flatMap((table: Operations) => Object.entries(table)));

test('every operation states once what it asks of a person', () => {
  const stated = countBy([...Object.values(BY_ABILITY), BY_SERVICE, OWN, BY_ROW, OF_THIS_MAC, READS].flat());
  // Names from both sides are joined, so an operation in no list (count undefined), one in two
  // lists (count 2) and a listed name without a handler are all reported.
  const names = new Set([...handlers.keys(), ...stated.keys()]);
  const wrong = [...names].filter((name) => stated.get(name) !== 1 || !handlers.has(name));
  expect(wrong, 'Each has to be in one list of testing/operation-rights.ts, by the name of its operation').toEqual([]);
});

type World = Awaited<ReturnType<typeof startWholeWorld>>;

/**
 * The update has no `WHERE`, so it covers each company on this Mac. Without arguments it stores
 * `[]`, which is no ability at all.
 */
function giveOnly(...abilities: string[]): void {
  db().prepare('UPDATE account_access SET abilities = ?').run(JSON.stringify(abilities));
}

/** What a page is told by each sound call of the operation. */
async function answersOf({ core, soundEach }: World, name: string): Promise<string[]> {
  // The call goes through the bridge's own member, as a page's would, so the sender that
  // `outcomeOf` passes is dropped.
  const ask = (_sender: unknown, ...args: unknown[]) =>
    Reflect.apply(Reflect.get(core.bridge, name), core.bridge, args);
  const told: string[] = [];
  for (const args of soundCalls(parameterNames(handlers.get(name) ?? ask), soundEach)) {
    // An empty string stands for a call that was not refused.
    told.push(refusalIn(await outcomeOf(core, ask, args)));
  }
  return told;
}

test('without the ability that is stated, and only then, an operation is refused and changes nothing', async () => {
  const world = await startWholeWorld();
  const stated = Object.entries(BY_ABILITY).flatMap(([ability, names]) => names.map((name) => ({ ability, name })));
  // One refused call is enough. An operation for which there is no sound call counts as not
  // refused, and so is reported in the first pass.
  const isRefused = async (name: string) => (await answersOf(world, name)).some((told) => REFUSAL.test(told));
  const wrong: string[] = [];
  const rows = preciousRows();
  for (const { ability, name } of stated) {
    // A refresh meanwhile brings back what the service grants.
    giveOnly();
    if (!(await isRefused(name))) wrong.push(`${name} does not ask for ${ability}`);
  }
  expect(wrong).toEqual([]);
  // The rows are compared before the second pass, in which operations are let through and may
  // change them.
  expect(preciousRows()).toBe(rows);

  for (const { ability, name } of stated) {
    giveOnly(ability);
    // With its ability alone an operation must go through, unless it is in `ASK_FOR_MORE`, where
    // it must still be refused. Either mismatch is reported.
    if ((await isRefused(name)) !== ASK_FOR_MORE.includes(name)) wrong.push(`${name} and ${ability} alone`);
  }
  expect(wrong).toEqual([]);
});

/** A few of them first file the papers that the service has for the company, where the person may add documents. */
test('what is said to read changes nothing for somebody who may not add documents', async () => {
  const world = await startWholeWorld();
  const rows = preciousRows();
  const wrong: string[] = [];
  for (const name of READS) {
    // Set again for each operation, because an earlier call may have refreshed the abilities.
    giveOnly(...roleDefaults('manager').filter((ability) => ability !== 'docs.add'));
    await answersOf(world, name);
    if (preciousRows() !== rows) wrong.push(name);
    // `rows` is taken once, so after one change each later operation would be blamed as well. The
    // loop stops at the first culprit.
    if (wrong.length > 0) break;
  }
  expect(wrong).toEqual([]);
});
