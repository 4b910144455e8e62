/** Writes the log's budget entries into the tables. One that makes no sense is passed over, so what stood before stays. */
import type { LogEntry } from '#core/network/entry';
import { loggedObject, priorState } from '#core/sharing/objects';
import { queuedRows } from '#core/sharing/outbox/rows';
import { databaseNow, transaction } from '#core/store/db';
import { isKeyOf, type JsonRecord } from '#shared/values';
import { applyLoggedPlan, betaPlanOfBody } from '../by-category/plans';
import {
  type BudgetType,
  insertVersion,
  markDeleted,
  READERS,
  setRev,
  storedRev,
  type Upsert,
  upsertAlloc,
  upsertApa,
  upsertLine,
  upsertMove,
  upsertPeriod,
  upsertPlan,
  upsertReserve,
} from './tables';

type Entry = Pick<LogEntry, 'object' | 'op' | 'rev' | 'at'>;
type Given = [primary: number, entry: Entry, body: JsonRecord | null];

/** For what people write: it can be deleted, and an older revision never replaces a newer one. */
function applyRevised(type: BudgetType, [primary, entry, given]: Given, upsert: Upsert): void {
  const { object, op, rev, at } = entry;
  const body = READERS[type](given);
  if (op === 'delete') markDeleted(type, primary, object, rev, at);
  else if (body && (storedRev(type, object) ?? rev) <= rev) upsert(primary, object, rev, body);
}

/** For what the service writes: it is taken as it comes, and never deleted. */
function applyServiced(type: BudgetType, [primary, entry, given]: Given, upsert: Upsert): void {
  const body = READERS[type](given);
  if (entry.op !== 'delete' && body) upsert(primary, entry.object, entry.rev, body);
}

function applyPlan(...given: Given): void {
  applyRevised('rec.budget', given, upsertPlan);
}

/** Plans of both formats travel under one type. */
export function applyBudget(...given: Given): void {
  const [primary, entry, body] = given;
  const first = entry.op === 'delete' ? null : betaPlanOfBody(body, primary, entry.at);
  if (first) applyLoggedPlan(primary, first, entry.rev);
  else applyPlan(...given);
}

export function applyLine(...given: Given): void {
  applyRevised('rec.budget_line', given, upsertLine);
}

export function applyVersion(...given: Given): void {
  applyServiced('rec.budget_version', given, insertVersion);
}

export function applyMove(...given: Given): void {
  applyServiced('rec.budget_move', given, upsertMove);
}

export function applyPeriod(...given: Given): void {
  applyRevised('rec.period', given, upsertPeriod);
}

export function applyAlloc(...given: Given): void {
  applyRevised('rec.alloc', given, upsertAlloc);
}

export function applyApa(...given: Given): void {
  applyServiced('apa.charter', given, upsertApa);
}

export function applyReserve(...given: Given): void {
  applyRevised('rec.reserve', given, upsertReserve);
}

/** What this Mac writes. */
const REVISED = {
  'rec.budget': applyPlan,
  'rec.budget_line': applyLine,
  'rec.period': applyPeriod,
  'rec.alloc': applyAlloc,
  'rec.reserve': applyReserve,
};

/**
 * Makes a row what the log holds, once the service has answered all of this Mac's changes to it. No entry would do
 * that: a refused edit would stay in an approved budget or a locked period for good, and one that was sent again would
 * never show here.
 */
export function followLog(primary: number, uid: string, type: string, object: string): void {
  if (!isKeyOf(type, REVISED)) return;
  const stored = storedRev(type, object);
  const { rev = 0, deleted = 1 } = loggedObject(uid, object) ?? {};
  if (stored === null || stored === rev || queuedRows(uid, object).length > 0) return;
  const body = priorState(uid, object);
  if (!body && !deleted) return;
  transaction(() => {
    setRev(type, primary, object, rev);
    REVISED[type](primary, { object, op: body ? 'upsert' : 'delete', rev, at: databaseNow() }, body);
  });
}
