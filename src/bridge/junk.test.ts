import { readdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { bankCardOperations } from '#core/bank/operations/cards';
import { bankConnectorOperations } from '#core/bank/operations/connectors';
import { bankReadOperations } from '#core/bank/operations/reads';
import { budgetOperations } from '#core/budget/operations';
import { planOperations } from '#core/budget/plan-operations';
import { importOperations } from '#core/import/operations';
import { invoicingOperations } from '#core/invoicing/operations';
import { paymentOperations } from '#core/payments/operations';
import { crewOperations } from '#core/payroll/crew/operations';
import { payrollOperations } from '#core/payroll/operations';
import { provisioningMemberOperations } from '#core/provisioning/member-operations';
import { provisioningReadOperations } from '#core/provisioning/read-operations';
import { provisioningWorkflowOperations } from '#core/provisioning/workflow-operations';
import { db, sql } from '#core/store/db';
import { perAccountTables } from '#core/store/managed-clients';
import { getSettings } from '#core/store/settings';
import { isRecord, record, text } from '#shared/values';
import { temporaryFolder } from '#testing/folder';
import { describeCall, ESCAPED, junkCalls, junkValues, parameterNames } from '#testing/junk/calls';
import { SUB_OPERATIONS } from '#testing/junk/sub-operations';
import {
  type JunkWorld,
  startJunkWorld,
  withApiBank,
  withBudget,
  withCrew,
  withImport,
  withInvoice,
  withPayroll,
  withPeople,
  withProvisioning,
} from '#testing/junk/world';
import { type Operations, operationTables } from './operations';
import { encode } from './wire';

/** The words of the language, the database and the file system, and what is left of a value that was not converted. */
const RAW_WORDS =
  /Cannot (read|destructure|convert|use|set propert|stringify)|is not (a function|iterable|defined|valid JSON)|must be (of type|a string)|Invalid (time value|URL|array length)|URI malformed|ByteString|Headers\.|SQLite|constraint failed|datatype mismatch|named parameter|parameter values|too complex|\bE(NOENT|ISDIR|NOTDIR|NAMETOOLONG|ACCES|EXIST)\b|\[object |\b(undefined|NaN)\b/;
/** A follow-up that nobody awaits fails only in the log. */
const LOGGED_FAULT =
  /(\[crash\]|Cannot (read|destructure|convert)|is not (a function|iterable)|SQLite|constraint failed).{0,200}/;
const LONGEST_SENTENCE = 500;
const FAULT_CLASSES = ['TypeError', 'RangeError', 'SyntaxError', 'ReferenceError', 'URIError', 'SqliteError'];

/** What the company's people would miss, without the columns that passes in the background fill. */
const PRECIOUS_ROWS = [
  'SELECT id, label, bank_url, tolvik_uid FROM managed_clients',
  'SELECT managed_client_id, transfer_id, amount FROM bank_transactions',
  'SELECT id, file_path FROM parsed_invoices',
  'SELECT id, invoice_id, transfer_id, role, allocated_amount FROM document_links',
  'SELECT note_id, body, deleted_at FROM transaction_notes',
  'SELECT id, status, amount FROM outgoing_payments',
  'SELECT * FROM saved_beneficiaries',
];

interface Target {
  name: string;
  handler: Operations[string];
  parameters: string[];
}

/** These end the session whatever they are given, so the others of their table go first. */
const isSignOut = (name: string) => name.startsWith('sessionSignOut');

function wordsFault(words: string): string | null {
  if (words.length > LONGEST_SENTENCE) return `says ${words.length} characters`;
  return RAW_WORDS.test(words) ? `says "${words}"` : null;
}

function thrownFault(error: unknown): string | null {
  const isRefusal = error instanceof Error && error.message !== '' && !FAULT_CLASSES.includes(error.name);
  return isRefusal ? wordsFault(error.message) : `throws ${String(error).slice(0, LONGEST_SENTENCE)}`;
}

/** Many handlers catch what is thrown and answer its message, at the top or for each item of a list. */
function answerFault(answer: unknown): string | null {
  const parts = [answer, ...Object.values(record(answer))].flat().filter(isRecord);
  const sentences = parts.flatMap(({ error, message, detail, reason }) => [error, message, detail, reason].map(text));
  return sentences.map(wordsFault).find(Boolean) ?? null;
}

/** The handler is called without the bridge, behind which the class of an error would be lost. */
async function faultOf({ core }: JunkWorld, handler: Operations[string], args: unknown[]): Promise<string | null> {
  let fault: string | null = 'never answers';
  async function call(): Promise<void> {
    try {
      const value = await Reflect.apply(handler, undefined, [core.host.windows.pages()[0], ...args]);
      encode({ kind: 'answer', id: 0, value });
      fault = answerFault(value);
    } catch (error) {
      fault = thrownFault(error);
    }
  }
  const called = call();
  await core.clock.settle();
  for (const popup of core.host.windows.popups) popup.close();
  await core.clock.run(called);
  return fault;
}

function preciousRows(): string {
  return JSON.stringify(PRECIOUS_ROWS.map((query) => sql(query).all()));
}

/** The tables in which a value stands that was written down without being converted, or a row of no company. */
function tablesWithJunk(): string[] {
  const tables = sql<string>("SELECT name FROM sqlite_schema WHERE type = 'table'").pluck().all();
  const holdsJunk = (table: string) =>
    /\[object Object\]|[":](undefined|NaN)"/.test(JSON.stringify(sql(`SELECT * FROM "${table}"`).all()));
  const hasOrphans = (table: string) => sql(`SELECT 1 FROM "${table}" WHERE managed_client_id = 0`).get();
  return [...tables.filter(holdsJunk), ...perAccountTables().filter(hasOrphans)];
}

/** One line for each different fault of the operation, with the first call that showed it. */
async function faultsOf(world: JunkWorld, { name, handler, parameters }: Target, junk: unknown[]) {
  const faults = new Map<string, string>();
  const logged = world.core.logText().length;
  for (const { args, isAimless } of junkCalls(parameters, junk, world.sound)) {
    const rows = isAimless && preciousRows();
    const fault =
      (await faultOf(world, handler, args)) ?? (rows && rows !== preciousRows() && 'changes rows that it did not name');
    if (fault && !faults.has(fault)) faults.set(fault, `${describeCall(name, args)} ${fault}`);
  }
  const [line] = LOGGED_FAULT.exec(world.core.logText().slice(logged)) ?? [];
  return [...faults.values(), ...(line ? [`${name} logs "${line}"`] : [])];
}

function targetsOf(table: Operations): Target[] {
  return Object.entries(table)
    .map(([name, handler]) => ({ name, handler, parameters: parameterNames(handler) }))
    .sort((one, other) => Number(isSignOut(one.name)) - Number(isSignOut(other.name)));
}

function subTargetsOf({ name, handler }: Target): Target[] {
  return Object.entries(SUB_OPERATIONS[name] ?? {}).map(([call, parameters]) => ({
    name: `${name}.${call}`,
    handler: (sender, ...args) => Reflect.apply(handler, undefined, [sender, call, ...args]),
    parameters,
  }));
}

async function expectToWithstandJunk(world: JunkWorld, targets: Target[]): Promise<void> {
  const outside = temporaryFolder();
  writeFileSync(join(outside, 'bystander.txt'), '');
  const faults: string[] = [];
  for (const target of targets) faults.push(...(await faultsOf(world, target, junkValues(outside))));

  expect(faults).toEqual([]);
  expect(tablesWithJunk()).toEqual([]);
  expect(readdirSync(outside)).toEqual(['bystander.txt']);
  const written = readdirSync(dirname(world.core.userData), { recursive: true, withFileTypes: true });
  expect(written.filter(({ name }) => name.startsWith(ESCAPED))).toEqual([]);
  expect(getSettings()).toMatchObject({ digest_hour: 9, muted_managed_client_ids: [] });
  expect(db().pragma('integrity_check', { simple: true })).toBe('ok');
  expect(db().pragma('foreign_key_check')).toEqual([]);
}

const tables: readonly Operations[] = operationTables();

test.for(tables.map((table) => ({ table, first: Object.keys(table)[0] })))(
  'junk gets an answer or a sentence from $first and the rest of its table',
  async ({ table }) => expectToWithstandJunk(await startJunkWorld(), targetsOf(table)),
);

test('junk gets an answer or a sentence from each call about people and the personal account', async () => {
  const targets = tables.flatMap(targetsOf).flatMap(subTargetsOf);
  await expectToWithstandJunk(await withPeople(await startJunkWorld()), targets);
});

test('junk gets an answer or a sentence from a budget that is on', async () => {
  const targets = [planOperations, budgetOperations].flatMap(targetsOf);
  await expectToWithstandJunk(await withBudget(await startJunkWorld()), targets);
});

test('junk gets an answer or a sentence from an import under way', async () => {
  await expectToWithstandJunk(await withImport(await startJunkWorld()), targetsOf(importOperations));
});

test('junk gets an answer or a sentence from a payroll with a run', async () => {
  await expectToWithstandJunk(await withPayroll(await startJunkWorld()), targetsOf(payrollOperations));
});

test('junk gets an answer or a sentence from provisioning that is on', async () => {
  const provisioning = [provisioningReadOperations, provisioningWorkflowOperations, provisioningMemberOperations];
  await expectToWithstandJunk(await withProvisioning(await startJunkWorld()), provisioning.flatMap(targetsOf));
});

test('junk gets an answer or a sentence from invoices that are on', async () => {
  await expectToWithstandJunk(await withInvoice(await startJunkWorld()), targetsOf(invoicingOperations));
});

test('junk gets an answer or a sentence from a crew with a certificate', async () => {
  await expectToWithstandJunk(await withCrew(await startJunkWorld()), targetsOf(crewOperations));
});

test.for(['revolut', 'wise'] as const)('junk gets an answer or a sentence from a connected %s', async (kind) => {
  const targets = [bankReadOperations, bankCardOperations, paymentOperations, bankConnectorOperations].flatMap(
    targetsOf,
  );
  const ofOneBank = targets.filter(({ parameters }) => parameters[0] === 'id' && parameters.length > 1);
  await expectToWithstandJunk(await withApiBank(await startJunkWorld(), kind), ofOneBank);
});
