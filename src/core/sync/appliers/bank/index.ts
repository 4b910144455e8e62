/** Which managed client on this Mac is the bank that an entry names. */
import { perRun } from '#core/base/lifecycle';
import { bankQzidOf } from '#core/ledger/bank-ids';
import { readsBankHere } from '#core/ledger/wallets';
import type { CompanyContext } from '#core/sharing/context';
import { type BankIdentityRow, entityQzid, qzid } from '#core/sharing/program-ids';
import { canonicalUid, retiredInto } from '#core/store/companies/aliases';
import { placeholders, sql } from '#core/store/db';
import { portalKindForUrl } from '#shared/bank-kinds';
import { isRecent, now } from '#shared/clock';
import { unique } from '#shared/collections';
import { SECOND_MS } from '#shared/days';
import { isPresent, text } from '#shared/values';
import { type EntryState, KEPT } from '../../apply/result';

export const NO_BANK = `${KEPT}no bank here is the one the entry names`;

/**
 * The cache key holds the banks' rows but not the aliases, so a uid retired meanwhile is noticed
 * only once the index has expired, after five seconds.
 */
const TTL_MS = 5 * SECOND_MS;
const MAX_CACHED_INDEXES = 64;

type Bank = Omit<BankIdentityRow, 'tolvik_uid'> & { bank_url: string | null };

/**
 * Both maps lead to a managed client's id. Bank ids are keyed in lower case, connections as they
 * are written.
 */
interface BankIndex {
  byBankId: Map<string, number>;
  byConnection: Map<string, number>;
}

const indexes = perRun(() => new Map<string, { index: BankIndex; builtAt: number }>());

/**
 * A bank can have two kinds, the stored one and the one its address tells, and an entry may have
 * been named by either. A stored kind that is missing or blank falls back to the default.
 */
function kindsOf(bank: Bank): string[] {
  const stored = bank.bank_kind?.trim().toLowerCase() || 'tolvik';
  return unique([stored, portalKindForUrl(bank.bank_url)]).filter(isPresent);
}

/** The bank's own uid, the one that it stands for, and every other that was retired in favour of that one. */
function connectionsOf(companyUid: string, bank: Bank): string[] {
  const own = bank.connection_uid?.trim();
  // A bank without a connection can then be found only by its own ids.
  if (!own) return [];
  const canonical = canonicalUid(companyUid, own);
  return unique([own, canonical, ...retiredInto(companyUid, canonical)]);
}

/** The service does not know a portal's account numbers, so it names every bank by its connection. */
function serverBankQzid(companyUid: string, kind: string, connectionUid: string): string | null {
  const entityId = entityQzid(companyUid);
  return entityId && qzid('bank', [entityId, kind, connectionUid.toLowerCase()]);
}

function ownBankIds(bank: Bank): (string | null)[] {
  try {
    return [bank.bank_qzid, bankQzidOf(bank.id)];
  } catch {
    // The stored id and the connection still find the bank.
    return [bank.bank_qzid];
  }
}

function buildIndex(companyUid: string, banks: Bank[]): BankIndex {
  const byBankId = new Map<string, number>();
  const byConnection = new Map<string, number>();
  for (const bank of banks) {
    // A bank's own ids are set without a check and so replace an id that was only worked out for
    // another bank. The ids worked out below are added only where the place is free.
    for (const id of ownBankIds(bank)) if (id) byBankId.set(id.toLowerCase(), bank.id);
    for (const connection of connectionsOf(companyUid, bank)) {
      byConnection.set(connection, bank.id);
      for (const kind of kindsOf(bank)) {
        const id = serverBankQzid(companyUid, kind, connection);
        if (id && !byBankId.has(id)) byBankId.set(id, bank.id);
      }
    }
  }
  return { byBankId, byConnection };
}

function indexOf({ companyUid, mcIds }: CompanyContext): BankIndex {
  // Read on every call, even when the index is cached, since the key is made from these rows: a
  // changed connection or address gives another key and so a new index at once.
  const banks = sql<Bank>(
    `SELECT id, bank_kind, bank_url, connection_uid, bank_qzid FROM managed_clients
     WHERE id IN (${placeholders(mcIds)}) ORDER BY id`,
  ).all(mcIds);
  const key = [companyUid, ...banks.map((bank) => Object.values(bank))].join('|');
  const cache = indexes();
  const cached = cache.get(key);
  if (cached && isRecent(cached.builtAt, TTL_MS)) return cached.index;
  // Old keys are not removed one by one. Past the limit the whole cache is emptied, which costs no
  // more than building the indexes again.
  if (cache.size > MAX_CACHED_INDEXES) cache.clear();
  const index = buildIndex(companyUid, banks);
  cache.set(key, { index, builtAt: now() });
  return index;
}

export function bankOfEntry(ctx: CompanyContext, state: EntryState): number | null {
  if (!state || ctx.primaryId === null || ctx.mcIds.length === 0) return null;
  const { byBankId, byConnection } = indexOf(ctx);
  // The bank's id goes before the connection. A blank name finds nothing, as `buildIndex` puts no
  // empty id in the map.
  for (const named of [state.bank_qzid, state.bank]) {
    const mcId = byBankId.get(text(named).trim().toLowerCase());
    if (mcId !== undefined) return mcId;
  }
  const uid = text(state.connection_uid).trim();
  if (!uid) return null;
  // The uid is tried as written, then in lower case, and last by the uid that it was retired in
  // favour of.
  const mcId = byConnection.get(uid) ?? byConnection.get(uid.toLowerCase());
  return mcId ?? byConnection.get(canonicalUid(ctx.companyUid, uid)) ?? null;
}

/** A bank that cannot be looked up counts as one that is not here: the entry is kept rather than failed. */
export function bankAccountFor(ctx: CompanyContext, state: EntryState): number | null {
  try {
    return bankOfEntry(ctx, state);
  } catch {
    return null;
  }
}

/**
 * An entry whose bank is not found gives false, the same as a bank that another computer reads.
 */
export function readsEntryBankHere(ctx: CompanyContext, state: EntryState): boolean {
  const mcId = bankAccountFor(ctx, state);
  return mcId !== null && readsBankHere(mcId);
}
