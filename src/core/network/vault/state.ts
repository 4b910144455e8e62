/** The vault's common ground: which company a call is about, what was merged and pushed, and whose turn it is. */
import { perRun } from '#core/base/lifecycle';
import { canAct, hasRole, mayRead } from '#core/identity/access';
import { entityOf, lite } from '#core/store/companies';
import { ensureConnectionUid } from '#core/store/companies/connections';
import { sql, uncounted } from '#core/store/db';
import type { NeededAbility } from '#shared/abilities';
import { SERVICE_NAME } from '#shared/addresses';
import { SerialQueues } from '#shared/async';
import { nowIso, steadyNow } from '#shared/clock';
import { HOUR_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { isUuid, parseJson, record, text } from '#shared/values';
import { isNotFound, isTimeout, VaultError } from './errors';
import { TRANSIENT } from './transport';

export const AREAS = ['company', 'ledger', 'documents', 'notes', 'budget', 'payments', 'payroll'] as const;

export type Area = (typeof AREAS)[number];

export const NO_UID = 'no Tolvik UID';
export const NOT_KEPT = `not on ${SERVICE_NAME} yet`;

const NOT_KEPT_MS = 6 * HOUR_MS;
/** "terminated" is said of a line that breaks in the middle of an answer. */
const PASSING_FAILURE =
  /fetch failed|terminated|ECONNRESET|ETIMEDOUT|EAI_AGAIN|ENOTFOUND|socket hang up|aborted|network/i;

const AREA_ABILITIES: Record<Area, { read: NeededAbility | null; write: NeededAbility }> = {
  company: { read: null, write: 'docs.add' },
  ledger: { read: 'txn.read', write: 'txn.read' },
  documents: { read: 'docs.read', write: 'docs.add' },
  notes: { read: 'txn.read', write: 'docs.add' },
  budget: { read: 'budget.read', write: 'budget.edit' },
  payments: { read: 'txn.read', write: 'payments.draft' },
  payroll: { read: 'payroll.read', write: 'payroll.run' },
};

/** Never kept: rights, banks and the primary can all change between two calls. */
export interface VaultContext {
  /** In lower case. */
  uid: string;
  primaryId: number;
  /** The primary first. */
  mcIds: number[];
  /** Those that the person may read, in the order of `AREAS`. No other is built or merged. */
  areas: ReadonlySet<string>;
}

interface VaultState {
  merged_version_id: string | null;
  merged_at: string | null;
  /** JSON: the digest of each part of that version that this device has dealt with, by the part's name. */
  merged_parts: string;
  pushed_version_id: string | null;
  pushed_at: string | null;
  pushed_fingerprint: string | null;
  checked_at: string | null;
  last_error: string | null;
}

const BLANK_STATE: VaultState = {
  merged_version_id: null,
  merged_at: null,
  merged_parts: '{}',
  pushed_version_id: null,
  pushed_at: null,
  pushed_fingerprint: null,
  checked_at: null,
  last_error: null,
};
const STATE_COLUMNS = Object.keys(BLANK_STATE);

const memory = perRun(() => ({
  turns: new SerialQueues<string>(),
  notKeptUntil: new Map<string, number>(),
  /** The companies whose last push failed. */
  unsent: new Set<string>(),
}));

/** Null without a company uid. `mint` gives a connection uid to each bank that lacks one. */
export function vaultCtx(mcId: number, mint = true): VaultContext | null {
  const { uid, primaryId, mcIds } = entityOf(mcId);
  if (!isUuid(uid)) return null;
  const areas = AREAS.filter((area) => {
    const { read } = AREA_ABILITIES[area];
    return read === null || mayRead(primaryId, read);
  });
  if (mint) for (const id of mcIds) ensureConnectionUid(id);
  return { uid, primaryId, mcIds, areas: new Set(areas) };
}

/** For work under way, during which the company may be removed. */
export function requireCtx(mcId: number | null, mint = true): VaultContext {
  const ctx = mcId === null ? null : vaultCtx(mcId, mint);
  if (!ctx) throw new Error('This company is no longer on this Mac.');
  return ctx;
}

/**
 * Throws once one of the company's banks has left this Mac. Were its rows then noted as agreed with the vault, they would count as
 * deleted here when it comes back, and the next push would delete them everywhere.
 */
export function assertStillHere({ mcIds }: Pick<VaultContext, 'mcIds'>): void {
  const here = new Set(lite().map(({ id }) => id));
  if (!mcIds.every((id) => here.has(id))) throw new Error('A bank of this company has left this Mac meanwhile.');
}

export function mayWriteArea({ areas, primaryId }: VaultContext, area: Area): boolean {
  return areas.has(area) && canAct(primaryId, AREA_ABILITIES[area].write);
}

/** As `mayWriteArea`, for what the person changes before it can be sent. */
export function hasAreaRole(primaryId: number, area: Area): boolean {
  const { read, write } = AREA_ABILITIES[area];
  return (read === null || mayRead(primaryId, read)) && hasRole(primaryId, write);
}

export function mayWriteAnyArea(ctx: VaultContext): boolean {
  return AREAS.some((area) => mayWriteArea(ctx, area));
}

export function stateOf(uid: string): VaultState {
  const query = `SELECT ${STATE_COLUMNS.join(', ')} FROM vault_state WHERE company_uid = ?`;
  return sql<VaultState>(query).get(uid) ?? BLANK_STATE;
}

export function saveState(uid: string, changes: Partial<VaultState>): void {
  const upsert = sql(`
    INSERT OR REPLACE INTO vault_state (company_uid, ${STATE_COLUMNS.join(', ')}, updated_at)
    VALUES (@uid, ${STATE_COLUMNS.map((column) => `@${column}`).join(', ')}, CURRENT_TIMESTAMP)
  `);
  const state = { ...stateOf(uid), ...changes, uid };
  uncounted(() => upsert.run(state));
}

/** Null after a push that went well. */
export function notePush(uid: string, error: string | null): void {
  if (error === null) memory().unsent.delete(uid);
  else memory().unsent.add(uid);
  saveState(uid, { last_error: error });
}

/** After a pull that found nothing new. It takes back the failure of an earlier pull, but not that of a push. */
export function notePull(uid: string, error: string | null): void {
  if (!memory().unsent.has(uid)) saveState(uid, { last_error: error });
}

export function mergedParts(uid: string): Map<string, string> {
  const stored = record(parseJson(stateOf(uid).merged_parts));
  return new Map(Object.entries(stored).map(([name, digest]) => [name, text(digest)]));
}

/** Runs the work once all earlier vault work of the company has ended. */
export function once<Result>(uid: string, work: () => Promise<Result>): Promise<Result> {
  return memory().turns.run(uid, work);
}

/**
 * Whether the failure says that the service keeps no vault for the company, which is then left alone for a while. Of a vault that
 * this device has read it says nothing: there it is a failure like others.
 */
export function noteUnsupported(uid: string, error: unknown): boolean {
  if (!isNotFound(error) || stateOf(uid).merged_version_id !== null) return false;
  memory().notKeptUntil.set(uid, steadyNow() + NOT_KEPT_MS);
  saveState(uid, { last_error: `${SERVICE_NAME} does not keep company vaults yet`, checked_at: nowIso() });
  return true;
}

export function notYet(uid: string): boolean {
  return steadyNow() < (memory().notKeptUntil.get(uid) ?? 0);
}

/** Whether the failure will pass by itself. */
export function isTransient(error: unknown): boolean {
  if (error instanceof VaultError) return TRANSIENT.has(error.status);
  return isTimeout(error) || PASSING_FAILURE.test(errorText(error));
}

/** Of such a failure, for a person: it may be the service or their own line. */
export function passingWords(error: unknown): string {
  return `${SERVICE_NAME} ${error instanceof VaultError ? 'is busy' : 'can’t be reached'} right now`;
}

/** What is known here; the service is not asked. */
export function vaultStatus(mcId: number) {
  const uid = vaultCtx(mcId, false)?.uid ?? null;
  const state = uid ? stateOf(uid) : BLANK_STATE;
  return {
    companyUid: uid,
    mergedVersionId: state.merged_version_id,
    mergedAt: state.merged_at,
    pushedVersionId: state.pushed_version_id,
    pushedAt: state.pushed_at,
    checkedAt: state.checked_at,
    lastError: state.last_error,
    latest: null,
    parts: uid ? mergedParts(uid).size : 0,
    files: 0,
  };
}
