/*
 * Calls the bridge's operations with junk for arguments and checks that they answer or refuse in
 * words and leave the world around them whole. One helper gathers the faults of a single
 * operation; another runs a list of operations in one world, then looks at the database, the log,
 * the printed pages and the disk. The three tests differ in the world they start and in the
 * operations they pick for it.
 */
import { readdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { db, sql } from '#core/store/db';
import { perAccountTables } from '#core/store/managed-clients';
import { getSettings } from '#core/store/settings';
import { temporaryFolder } from '#testing/folder';
import { describeCall, ESCAPED, junkCalls, junkValues } from '#testing/junk/calls';
import { faultOf, loggedFault, type Target, targetsOf } from '#testing/junk/faults';
import { preciousRows } from '#testing/junk/precious-rows';
import { FURTHER_WORLDS, type JunkWorld, printedMarkup, startJunkWorld, withApiBank } from '#testing/junk/world';
import { type Operations, operationTables } from './operations';

/** The tables in which a value stands that was written down without being converted, or a row of no company. */
function tablesWithJunk(): string[] {
  const tables = sql<string>("SELECT name FROM sqlite_schema WHERE type = 'table'").pluck().all();
  // `JSON.stringify` turns a real NaN into null, so this finds only junk that became text. A
  // column holding 'undefined' or 'bank:NaN' matches; a sentence that merely begins with
  // "undefined" does not, since a closing quote must follow.
  const holdsJunk = (table: string) =>
    /\[object Object\]|[":](undefined|NaN)"/.test(JSON.stringify(sql(`SELECT * FROM "${table}"`).all()));
  // `Number('')` and `Number(null)` are both 0, so a junk id that was converted but not refused
  // shows up as company 0.
  const hasOrphans = (table: string) => sql(`SELECT 1 FROM "${table}" WHERE managed_client_id = 0`).get();
  return [...tables.filter(holdsJunk), ...perAccountTables().filter(hasOrphans)];
}

/** One line for each different fault of the operation, with the first call that showed it. */
async function faultsOf(world: JunkWorld, { name, handler, parameters }: Target, junk: unknown[]) {
  const faults = new Map<string, string>();
  const logged = world.core.logText().length;
  // Rows are compared only for a call that is aimless, and only when the call itself showed no
  // fault.
  for (const { args, isAimless } of junkCalls(parameters, junk, world.sound)) {
    const rows = isAimless && preciousRows();
    const fault =
      (await faultOf(world.core, handler, args)) ??
      (rows && rows !== preciousRows() && 'changes rows that it did not name');
    if (fault && !faults.has(fault)) faults.set(fault, `${describeCall(name, args)} ${fault}`);
  }
  const line = loggedFault(world.core.logText(), logged);
  return [...faults.values(), ...(line ? [`${name} logs "${line}"`] : [])];
}

async function expectToWithstandJunk(world: JunkWorld, targets: Target[]): Promise<void> {
  const outside = temporaryFolder();
  // The folder must end with this one file, so a file added there and this one deleted both show.
  writeFileSync(join(outside, 'bystander.txt'), '');
  const faults: string[] = [];
  for (const target of targets) faults.push(...(await faultsOf(world, target, junkValues(outside))));

  expect(faults).toEqual([]);
  expect(tablesWithJunk()).toEqual([]);
  expect(printedMarkup(world.core)).toMatchObject({ asMarkup: false });
  expect(readdirSync(outside)).toEqual(['bystander.txt']);
  // The search starts one folder above the user data, to see a file whose name climbed out of it.
  const written = readdirSync(dirname(world.core.userData), { recursive: true, withFileTypes: true });
  expect(written.filter(({ name }) => name.startsWith(ESCAPED))).toEqual([]);
  expect(getSettings()).toMatchObject({ digest_hour: 9, muted_managed_client_ids: [] });
  // SQLite's integrity check does not look at foreign keys, so they have a check of their own.
  expect(db().pragma('integrity_check', { simple: true })).toBe('ok');
  expect(db().pragma('foreign_key_check')).toEqual([]);
}

const tables: readonly Operations[] = operationTables();

test.for(tables.map((table) => ({ table, first: Object.keys(table)[0] })))(
  'junk gets an answer or a sentence from $first and the rest of its table',
  async ({ table }) => expectToWithstandJunk(await startJunkWorld(), targetsOf(table)),
);

/** To the payroll a month, and to the budget a record. */
const AMBIGUOUS = 'period';

/** A table is tried again in each world that has something of which one of its operations takes the name. */
test.for(Object.entries(FURTHER_WORLDS))('junk gets an answer or a sentence with %s', async ([, grow]) => {
  const world = await grow(await startJunkWorld());
  const isMeant = ({ parameters }: Target) =>
    parameters.some((name) => name !== AMBIGUOUS && world.added.includes(name));
  const targets = tables.map(targetsOf).filter((own) => own.some(isMeant));
  // Without this, a world that no operation's parameters name would pass without a single call.
  expect(targets).not.toEqual([]);
  await expectToWithstandJunk(world, targets.flat());
});

test.for(['revolut', 'wise'] as const)('junk gets an answer or a sentence from a connected %s', async (kind) => {
  const ofOneBank = tables
    .flatMap(targetsOf)
    .filter(({ name, parameters }) => /^(bank|payment)/.test(name) && parameters[0] === 'id' && parameters.length > 1);
  await expectToWithstandJunk(await withApiBank(await startJunkWorld(), kind), ofOneBank);
});
