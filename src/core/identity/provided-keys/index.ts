/** Keys that the maker sets up for a company, so that nobody has to type them. The service seals each to this device. */

import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { signedCall } from '#core/network/company-calls';
import { entityOf, primaryOf, scopeIds } from '#core/store/companies';
import { get } from '#core/store/managed-clients';
import { now } from '#shared/clock';
import { HOUR_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { companyUidOf } from '#shared/managed-client';
import { isOneOf, type JsonRecord, record, records, text, textOrNull } from '#shared/values';
import { canAct, personModeFor } from '../access';
import { workingCompany } from '../company-context';
import type { DeviceKey } from '../device-key';
import { ensureEncKey } from '../enc-key';
import { openSealed } from '../sealed-box';
import { currentPersonUid } from '../session-store';
import { applyBank, bankSetUpByTolvik, dropSetUpSecrets, holdsRevolutKey, lacksConsent } from './banks';
import { BANK_KEY_KINDS, clear, load, type SetupInfo, type SetupKeys, save } from './store';

const REFRESH_EVERY_MS = 30 * MINUTE_MS;
const REFUSED_HOLD_MS = 6 * HOUR_MS;

export interface KeyRefresh {
  applied: number;
  error: string | null;
  /** False when nothing was tried. */
  ran?: false;
}

interface Refresh {
  personUid: string;
  companyUid: string;
  primaryId: number;
  startedAt: number;
}

/** An entry of the service's answer. */
interface SetupKeyItem {
  kind: unknown;
  scope: unknown;
  connectionUid: string | null;
  info: SetupInfo;
  /** Null when it does not open here. */
  box: JsonRecord | null;
}

const state = perRun(() => ({
  /** By company uid: the time from which an unforced refresh runs again. */
  dueAt: new Map<string, number>(),
  running: new Set<Refresh>(),
}));

function openItems(data: unknown, key: DeviceKey): SetupKeyItem[] {
  return records(record(data).items).flatMap((item) => {
    if (typeof item.sealed !== 'string') return [];
    const box = openSealed(item.sealed, key);
    const info = {
      fingerprint: text(item.fingerprint),
      setBy: textOrNull(item.set_by),
      setAt: textOrNull(item.set_at),
    };
    return { kind: item.kind, scope: item.scope, connectionUid: textOrNull(item.connection_uid), info, box };
  });
}

/** Changes `keys` and answers how many were applied. */
function takeModelKeys(keys: SetupKeys, items: SetupKeyItem[], { companyUid, primaryId }: Refresh): number {
  delete keys.companyClaude[companyUid];
  // Only a company in which the person may add documents lists this key, so its absence elsewhere says nothing.
  if (canAct(primaryId, 'docs.add')) keys.wideClaude = null;
  let applied = 0;
  for (const { kind, scope, info, box } of items) {
    const key = textOrNull(box?.api_key)?.trim();
    if (kind !== 'claude' || !key) continue;
    if (scope === 'tolvik') keys.wideClaude = { ...info, key };
    else keys.companyClaude[companyUid] = { ...info, key };
    applied += 1;
  }
  return applied;
}

function dropUnlistedBanks(keys: SetupKeys, listed: Set<string>, { primaryId, startedAt }: Refresh): void {
  const companyBanks = scopeIds(primaryId);
  // A bank whose connection uid was retired is listed under the other one, and keeps its key.
  const stillListed = new Set([...listed].map((connectionUid) => keys.banks[connectionUid]?.mcId));
  for (const [connectionUid, { mcId, selfAt }] of Object.entries(keys.banks)) {
    const isNewerThanAnswer = selfAt !== undefined && selfAt >= startedAt - SECOND_MS;
    if (listed.has(connectionUid) || !companyBanks.includes(mcId) || isNewerThanAnswer) continue;
    if (!stillListed.has(mcId)) dropSetUpSecrets(mcId);
    delete keys.banks[connectionUid];
  }
}

/** Changes `keys` and answers how many were applied. */
function takeBankKeys(keys: SetupKeys, items: SetupKeyItem[], refresh: Refresh): number {
  const listed = new Set<string>();
  let applied = 0;
  for (const { kind, connectionUid, info, box } of items) {
    if (!isOneOf(kind, BANK_KEY_KINDS) || !connectionUid) continue;
    listed.add(connectionUid);
    if (!box) continue;
    const held = keys.banks[connectionUid];
    const isSame = held?.fingerprint === info.fingerprint && bankSetUpByTolvik(held.mcId);
    if (isSame && !lacksConsent(held.mcId, box)) continue;
    // A consent handed back changes the fingerprint, but not who made the key.
    const selfAt = held && holdsRevolutKey(held.mcId, box) ? held.selfAt : undefined;
    const mcId = applyBank(refresh.primaryId, connectionUid, kind, box, refresh.startedAt);
    if (mcId === null) continue;
    keys.banks[connectionUid] = { ...info, kind, mcId, selfAt };
    applied += 1;
  }
  dropUnlistedBanks(keys, listed, refresh);
  return applied;
}

async function fetchKeys(refresh: Refresh): Promise<KeyRefresh> {
  const { personUid, companyUid, primaryId, startedAt } = refresh;
  const own = await ensureEncKey(personUid);
  if (!own) return { applied: 0, error: null };
  const { status, data, message } = await signedCall(primaryId, 'GET', 'secrets', 'secrets');
  if (status === 404 || status === 503) return { applied: 0, error: null };
  if (status === 401 || status === 403) state().dueAt.set(companyUid, startedAt + REFUSED_HOLD_MS);
  if (status !== 200) return { applied: 0, error: `HTTP ${status} ${message}`.trim() };
  // An answer that arrives after a sign-out must not bring the keys back.
  if (currentPersonUid() !== personUid) return { applied: 0, error: null };

  const items = openItems(data, own.key);
  const keys = structuredClone(load());
  const applied = takeModelKeys(keys, items, refresh) + takeBankKeys(keys, items, refresh);
  save(keys);
  if (applied > 0) log.info(`[setup] ${companyUid.slice(0, 8)}: ${applied} key(s) set up by Tolvik applied`);
  return { applied, error: null };
}

/** Brings a company's set-up keys up to date; unforced, at most every 30 minutes. */
export async function refreshSetupKeys(mcId: number, force = false): Promise<KeyRefresh> {
  const { uid: companyUid, primaryId } = entityOf(mcId);
  const personUid = currentPersonUid();
  const { dueAt, running } = state();
  const startedAt = now();
  const isDue = force || startedAt >= (dueAt.get(companyUid ?? '') ?? 0);
  if (!companyUid || !personUid || !personModeFor(primaryId) || !isDue) return { applied: 0, error: null, ran: false };

  const refresh = { personUid, companyUid, primaryId, startedAt };
  dueAt.set(companyUid, startedAt + REFRESH_EVERY_MS);
  running.add(refresh);
  try {
    return await fetchKeys(refresh);
  } catch (error) {
    return { applied: 0, error: errorText(error, 200) };
  } finally {
    running.delete(refresh);
  }
}

export function keysBeingFetched(mcId: number): boolean {
  const primaryId = primaryOf(mcId);
  return [...state().running].some((refresh) => refresh.primaryId === primaryId);
}

/** The model key of that company, or of the one being worked for. */
export function setupOwnClaudeKey(mcId = workingCompany()): string | null {
  const companyUid = mcId === null ? null : companyUidOf(get(mcId));
  return companyUid === null ? null : (load().companyClaude[companyUid]?.key ?? null);
}

/** The company's own model key, else the one for all of the person's companies. */
export function setupClaudeKey(mcId = workingCompany()): string | null {
  return setupOwnClaudeKey(mcId) ?? load().wideClaude?.key ?? null;
}

export function forgetSetupKeys(): void {
  for (const { mcId } of Object.values(load().banks)) dropSetUpSecrets(mcId);
  clear();
}
