/** Stores this Mac's changes to a budget. The rows of a call and their log entries are written together, or not at all. */
import { isOnline } from '#core/network/installation';
import { queueEntry, revOfChange } from '#core/sharing/outbox';
import { hooksActive } from '#core/sharing/outbox/hooks';
import { allocQzid, reserveQzid } from '#core/sharing/program-ids';
import { primaryOf } from '#core/store/companies';
import { databaseNow, transaction } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { SERVICE_NAME } from '#shared/addresses';
import type { AllocBody, LineBody, PeriodBody, PlanBody, ReserveBody } from '#shared/budget/plan/records';
import { BudgetWriteError } from '../refusal';
import { markDeleted, storedRev, upsertAlloc, upsertLine, upsertPeriod, upsertPlan, upsertReserve } from './tables';

const UPSERTS = {
  'rec.budget': upsertPlan,
  'rec.budget_line': upsertLine,
  'rec.period': upsertPeriod,
  'rec.alloc': upsertAlloc,
  'rec.reserve': upsertReserve,
};

interface Writer {
  primary: number;
  uid: string;
}

/** A budget has no other way to the company's devices than the log, so it is not written without. */
function writer(mcId: number): Writer {
  const primary = primaryOf(mcId);
  const uid = companyUidOf(primary);
  if (!uid) throw new BudgetWriteError(`This company has no Tolvik UID yet — the budget is kept on ${SERVICE_NAME}`);
  if (!hooksActive())
    throw new BudgetWriteError('Budget v2 travels through the company’s log, which is off on this Mac');
  return { primary, uid };
}

/** A null body deletes. Answers the row's new revision. */
function write({ primary, uid }: Writer, type: keyof typeof UPSERTS, qzid: string, body: object | null): number {
  return transaction(() => {
    const rev = revOfChange(uid, qzid, storedRev(type, qzid) ?? 0);
    if (body) UPSERTS[type](primary, qzid, rev, body);
    else markDeleted(type, primary, qzid, rev, databaseNow());
    const queued = queueEntry({ mcId: primary, object: qzid, type, rev, state: body, offline: !isOnline() });
    if (queued === null) throw new BudgetWriteError('This is too large to share with the company, so it was not saved');
    return rev;
  });
}

/** Answers the plan's new revision; null when only lines were given. A line without a body is deleted. */
export function writePlan(
  mcId: number,
  plan: { qzid: string; body: PlanBody } | null,
  lines: readonly { qzid: string; body: LineBody | null }[] = [],
): { rev: number | null } {
  const company = writer(mcId);
  return transaction(() => {
    const rev = plan && write(company, 'rec.budget', plan.qzid, plan.body);
    for (const { qzid, body } of lines) write(company, 'rec.budget_line', qzid, body);
    return { rev };
  });
}

export function writeAlloc(mcId: number, target: string, body: AllocBody | null): void {
  write(writer(mcId), 'rec.alloc', allocQzid(target), body);
}

type Placed = Required<Pick<AllocBody, 'target' | 'currency' | 'amount_minor'>>;

/** Notes on which lines a person has put a payment, a bill or a cash move. */
export function placeByHand(mcId: number, { target, currency, amount_minor }: Placed, parts: AllocBody['parts']): void {
  writeAlloc(mcId, target, { v: 1, target, currency, amount_minor, by: 'person', rule: 'person', parts });
}

export function writePeriod(mcId: number, periodQzid: string, body: PeriodBody): void {
  write(writer(mcId), 'rec.period', periodQzid, body);
}

export function writeReserve(mcId: number, body: ReserveBody): void {
  const company = writer(mcId);
  write(company, 'rec.reserve', reserveQzid(company.uid), body);
}
