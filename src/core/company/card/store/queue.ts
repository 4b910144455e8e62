/** The changes that the network service has not confirmed yet, and the last one that it refused. */
import { perRun } from '#core/base/lifecycle';
import { currentPersonUid } from '#core/identity/session-store';
import { isOnline } from '#core/network/installation';
import { isPrimary } from '#core/store/companies';
import { sql } from '#core/store/db';
import { get } from '#core/store/managed-clients';
import { applyOps, baseOf, coalesce, opPaths, readOp } from '#shared/company/card/changes';
import { findItem } from '#shared/company/card/paths';
import type { CardEdit, CardOp, CardRefusal, CompanyCard } from '#shared/company/card/records';
import { companyUidOf } from '#shared/managed-client';
import { list, parseJson, record } from '#shared/values';
import type { CardCompany } from './rows';

const LONGEST_ERROR = 200;

/** The service names whoever sends a change, so what a colleague left here waits for them. */
const OWN = 'coalesce(person_uid, @me) IS @me';
const LEFT = `NOT (${OWN})`;

export interface EditRow {
  id: number;
  ops: string;
  base: string | null;
  /** Null for an edit that was made before any card was stored. */
  base_rev: number | null;
  attempts: number;
}

/** By company uid. */
export const refusals = perRun(() => new Map<string, CardRefusal>());

/** The refs that new items have got, by company uid and temporary ref. */
const givenRefs = perRun(() => new Map<string, string>());

function editsWhere(uid: string, condition: string): EditRow[] {
  return sql<EditRow>(`
    SELECT id, ops, base, base_rev, attempts FROM company_card_edits
    WHERE company_uid = @uid AND ${condition} ORDER BY id
  `).all({ uid, me: currentPersonUid() });
}

/** The person's own, oldest first. */
export function edits(uid: string): EditRow[] {
  return editsWhere(uid, OWN);
}

/** Counted on the company's first bank, like its other changes. */
function countOf(mcId: number, condition: string): number {
  const uid = isPrimary(mcId) ? companyUidOf(get(mcId)) : null;
  return uid ? editsWhere(uid, condition).length : 0;
}

export function cardEditsWaiting(mcId: number): number {
  return countOf(mcId, OWN);
}

/** Those that only a colleague who made them here can send. */
export function cardEditsLeft(mcId: number): number {
  return countOf(mcId, LEFT);
}

export function uidsWithEdits(): string[] {
  return sql<string>('SELECT DISTINCT company_uid FROM company_card_edits').pluck().all();
}

export function editOf({ ops, base }: EditRow): CardEdit {
  return { ops: list(parseJson(ops)).flatMap((op) => readOp(op) ?? []), base: record(parseJson(base)) };
}

/** The rows as one edit. */
export function editOps(rows: readonly EditRow[]): CardEdit {
  return coalesce(rows.map(editOf));
}

export function withQueuedOps(uid: string, card: CompanyCard): CompanyCard {
  const { ops } = editOps(edits(uid));
  return ops.length > 0 ? applyOps(card, ops) : card;
}

/** The card as each change would leave it, also those of colleagues. */
export function withEachEdit(uid: string, card: CompanyCard): CompanyCard[] {
  return editsWhere(uid, 'TRUE').map((row) => applyOps(card, editOf(row).ops));
}

/** What colleagues have changed here and not sent. */
export function pathsLeft(uid: string): string[] {
  return opPaths(editOps(editsWhere(uid, LEFT)).ops);
}

/** `against` is the card on which the ops were made. */
export function queueEdit({ primary, uid }: CardCompany, ops: readonly CardOp[], against: CompanyCard): void {
  // A card that was built here has no revision.
  const [base, baseRev] = [baseOf(against, ops), against.rev || null];
  sql(`
    INSERT INTO company_card_edits (company_uid, managed_client_id, ops, base, base_rev, offline, person_uid)
    VALUES (?, ?, ?, ?, ?, ?, ?)
  `).run(uid, primary, JSON.stringify(ops), JSON.stringify(base), baseRev, Number(!isOnline()), currentPersonUid());
}

/** A change made while its item was still being sent names that by its temporary ref. */
export function nameQueuedItem(uid: string, tmpRef: string, ref: string): void {
  const [inOps, inBase] = [JSON.stringify(ref), JSON.stringify(`[${ref}]`).slice(1, -1)];
  sql(`
    UPDATE company_card_edits SET ops = replace(ops, ?, ?), base = replace(base, ?, ?) WHERE company_uid = ?
  `).run(JSON.stringify(tmpRef), inOps, `[${tmpRef}]`, inBase, uid);
  givenRefs().set(`${uid} ${tmpRef}`, ref);
}

/** A form that was open while its item was sent still names that by the temporary ref, and would add it once more. */
export function withGivenRefs(uid: string, ops: readonly CardOp[], shown: CompanyCard): CardOp[] {
  return ops.map((op) => {
    if (op.kind !== 'item' || !op.ref || findItem(shown, op.list, op.ref)) return op;
    return { ...op, ref: givenRefs().get(`${uid} ${op.ref}`) ?? op.ref };
  });
}

export function dropEdits(rows: readonly EditRow[]): void {
  const drop = sql('DELETE FROM company_card_edits WHERE id = ?');
  for (const { id } of rows) drop.run(id);
}

/** Answers how many attempts the rows have now had. */
export function countAttempt(rows: readonly EditRow[], why: string): number {
  const attempts = Math.max(0, ...rows.map((row) => row.attempts)) + 1;
  const count = sql('UPDATE company_card_edits SET attempts = ?, error = ? WHERE id = ?');
  for (const { id } of rows) count.run(attempts, why.slice(0, LONGEST_ERROR), id);
  return attempts;
}
