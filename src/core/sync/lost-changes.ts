/** What Sync tells of changes that gave way to others' or, in a budget, were refused, and what a person can do about them. */

import { movesFixedMoney } from '#core/budget/edits/save';
import { planWithLine } from '#core/budget/store';
import { BUDGET_TABLES } from '#core/budget/store/tables';
import { hasRole } from '#core/identity/access';
import { ctxOf } from '#core/sharing/context';
import { differences, type Row } from '#core/sharing/join';
import { DOCUMENT_FIGURES, joinRulesOf } from '#core/sharing/join-rules';
import { type LostChange, listLost, takeLost } from '#core/sharing/lost-changes';
import { priorState } from '#core/sharing/objects';
import { queueAgain, withWish } from '#core/sharing/outbox/overtaken';
import type { OutboxRow } from '#core/sharing/outbox/rows';
import { currentPersonSpid } from '#core/sharing/outbox/signing';
import { mayWriteType } from '#core/sharing/records/kinds';
import { primaryIdForUid } from '#core/store/companies';
import { transaction } from '#core/store/db';
import { lineRefusal } from '#shared/budget/plan/bodies';
import type { LineBody, PlanBody } from '#shared/budget/plan/records';
import { isKeyOf, isPresent, parseJson, record, recordOrNull, trimmedOrNull } from '#shared/values';
import { typeLostAgain, wishInFigures } from './apply/typed-figures';
import { writeStanding } from './apply/write';
import { notifyApplied } from './pull/batch';
import type { LostEntry, RefusedEntry } from './status/record';
import { changeInVaultAgain, isOfVault, mayChangeInVault, wishInVault } from './vault/lost-changes';

const NAMING = [
  'name',
  'full_name',
  'employee_name',
  'guest',
  'label',
  'what',
  'title',
  'category',
  'vendor',
  'number',
];

/** What a budget line notes by itself when somebody types its figures. */
const COMES_ALONG = ['method', 'source'];

/** What people call the thing. */
function nameOf(row: Row): string | null {
  const content = { ...row, ...record(row?.body) };
  const { fiscal_year: year } = content as Partial<PlanBody>;
  return NAMING.map((field) => trimmedOrNull(content[field])).find(Boolean) ?? (year ? String(year) : null);
}

/** Colleagues can share a Mac, and not everyone may see what such a change holds. */
function isForReader({ companyUid, kind, actor }: Pick<LostChange, 'companyUid' | 'kind' | 'actor'>): boolean {
  const mcId = primaryIdForUid(companyUid);
  if (mcId === null || !hasRole(mcId, 'member')) return false;
  if (actor !== null && actor !== currentPersonSpid()) return false;
  if (kind === DOCUMENT_FIGURES) return mayWriteType(mcId, 'ai.read');
  return isOfVault({ kind }) ? mayChangeInVault(mcId, kind) : mayWriteType(mcId, kind);
}

function assertIsTheirs(change: LostChange | null): void {
  if (change && !isForReader(change)) throw new Error('Your role in this company does not allow this — ask a manager');
}

function wishInLog(change: LostChange) {
  const { now, wished } = withWish(change);
  return { now, wished, fields: differences(now, wished, joinRulesOf(change.kind)) };
}

function wishOf(change: LostChange) {
  if (change.kind === DOCUMENT_FIGURES) return wishInFigures(change);
  return isOfVault(change) ? wishInVault(change) : wishInLog(change);
}

/** Of a budget line that there is none of now, what it had for the year. */
function yearOf(wished: Row): LostEntry['fields'] {
  const yours = wished?.annual_minor;
  return isPresent(yours) ? [{ path: ['annual_minor'], yours, stands: null }] : [];
}

/** Null for a change that has come about since, by whoever's hand. It is forgotten. */
function entryOf(change: LostChange, labelOf: (companyUid: string) => string): LostEntry | null {
  const { id, kind, at } = change;
  const { now, wished, fields } = wishOf(change);
  if (fields.length === 0) {
    takeLost(id);
    return null;
  }
  return {
    id,
    company: labelOf(change.companyUid),
    type: kind,
    name: nameOf(now ?? wished) ?? nameOf(change.stands),
    at,
    wasDeleted: wished === null,
    fields: now && wished ? fields.map(({ path, stands, wished: yours }) => ({ path, yours, stands })) : yearOf(wished),
  };
}

export function lostEntries(labelOf: (companyUid: string) => string): LostEntry[] {
  return listLost()
    .filter(isForReader)
    .map((change) => entryOf(change, labelOf))
    .filter(isPresent);
}

/**
 * Of a refused change to a budget, which line it was and what the person had put there. Once refused it shows nowhere else,
 * as the budget is again as the log has it.
 */
export function refusedBudgetChange(row: OutboxRow): Pick<RefusedEntry, 'name' | 'typed' | 'wasDeletion'> | null {
  const { company_uid: companyUid, object, type: kind, actor, body } = row;
  if (!isKeyOf(kind, BUDGET_TABLES) || !isForReader({ companyUid, kind, actor })) return null;
  const stands = priorState(companyUid, object);
  const wished = recordOrNull(parseJson(body));
  const fields = stands && wished ? differences(stands, wished, joinRulesOf(kind)) : [];
  return {
    name: nameOf(stands) ?? nameOf(wished),
    wasDeletion: wished === null,
    typed: fields
      .filter(({ path: [field = ''] }) => !COMES_ALONG.includes(field))
      .map(({ path, stands: now, wished: yours }) => ({ path, yours, stands: now })),
  };
}

export function letLostGo(id: number): void {
  transaction(() => assertIsTheirs(takeLost(id)));
}

/** A budget that waits for its owner, or has their approval, takes no change of its money. */
function assertMoneyStands(change: LostChange): void {
  const { kind, object, companyUid } = change;
  const mcId = primaryIdForUid(companyUid);
  if (mcId === null) return;
  const { now, wished } = withWish(change);
  if (kind === 'rec.budget_line') {
    const plan = planWithLine(mcId, object);
    const refused = plan && lineRefusal(plan.body, now as LineBody | null, wished as LineBody | null);
    if (refused) throw new Error(refused.message);
  }
  if (kind === 'rec.budget' && now && wished) {
    const plan = { qzid: object, body: now as unknown as PlanBody };
    if (movesFixedMoney(mcId, plan, wished as unknown as PlanBody)) {
      throw new Error('The planned use changes in a revision of the budget: begin one, then send this again');
    }
  }
}

/** Whoever approves an order approves what it is now. Somebody may have sent it back meanwhile. */
function assertIsNoApproval(change: LostChange): void {
  const { now, wished } = withWish(change);
  if (change.kind === 'prov.order' && wished?.state === 'approved' && now?.state !== 'approved') {
    throw new Error('Somebody has changed this order since or sent it back: open it under Provisioning to approve it');
  }
}

/** Makes the change again, on the row as it stands now. False when there is nothing left to send. */
export function sendLostAgain(id: number): boolean {
  return transaction(() => {
    const change = takeLost(id);
    if (!change) return false;
    assertIsTheirs(change);
    if (change.kind === DOCUMENT_FIGURES) return typeLostAgain(change);
    if (isOfVault(change)) return changeInVaultAgain(change);
    assertMoneyStands(change);
    assertIsNoApproval(change);
    const standing = queueAgain(change);
    if (!standing) return false;
    notifyApplied(change.companyUid, [writeStanding(ctxOf(change.companyUid), change.object, standing)]);
    return true;
  });
}
