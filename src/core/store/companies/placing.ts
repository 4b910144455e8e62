/** Finds the managed client that holds a bank connection reported by the network service or a vault. */
import { defer } from '#core/base/background';
import { log } from '#core/base/log';
import { signals } from '#core/base/signals';
import { isBankKindShape } from '#shared/bank-kinds';
import { isConnectionUid } from '#shared/connection-uid';
import { compactIban } from '#shared/iban';
import { parseJson, records, text } from '#shared/values';
import { sql, transaction } from '../db';
import { get, setConnectionUid } from '../managed-clients';
import { canonicalUid, recordAlias } from './aliases';
import { addBankConnection, reportedKind } from './connections';
import { type CompanyEntity, entityOf } from './index';
import { networkOriginalBank } from './network-banks';

export interface NetworkConnection {
  connection_uid?: string | null;
  bank_kind?: string | null;
  is_legacy_alias?: boolean | number | null;
  label?: string | null;
}

/** What was seen under a network connection. */
export interface SameBankEvidence {
  /** Numbers or IBANs. */
  accounts?: readonly (string | null | undefined)[];
  transfers?: readonly SeenTransfer[];
}

export interface SeenTransfer {
  id: string;
  isIncoming: boolean;
}

/** The transfers of one bank. */
export interface Transfers {
  ids: ReadonlySet<string>;
  incomingAmong(ids: ReadonlySet<string>): Set<string>;
}

/** A shorter number tells no bank from another. */
export const MIN_ACCOUNT_LENGTH = 6;
const MIN_SHARED_TRANSFERS = 3;
const SAME_BANK_REASON = 'same bank: the same account numbers or transactions';

/**
 * Those that the bank or the log has told. The ids lie in an index. The directions do not, so they are read only of those
 * that matter.
 */
export function storedTransfers(mcId: number): Transfers {
  const told = sql<string>(`
    SELECT transfer_id FROM bank_transactions WHERE managed_client_id = @mcId
    EXCEPT SELECT transfer_id FROM bank_transactions WHERE managed_client_id = @mcId AND unconfirmed`);
  const ids = told.pluck().all({ mcId });
  const incoming = `
    SELECT transfer_id FROM json_each(@wanted) AS wanted CROSS JOIN bank_transactions ON transfer_id = wanted.value
    WHERE managed_client_id = @mcId AND direction = 'in'`;
  return {
    ids: new Set(ids),
    incomingAmong(shared) {
      const wanted = JSON.stringify([...shared]);
      return new Set(sql<string>(incoming).pluck().all({ mcId, wanted }));
    },
  };
}

function seenTransfers(seen: readonly SeenTransfer[]): Transfers {
  const incoming = new Set(seen.filter(({ isIncoming }) => isIncoming).map(({ id }) => id));
  return { ids: new Set(seen.map(({ id }) => id)), incomingAmong: (wanted) => incoming.intersection(wanted) };
}

/** Whether they are one bank's. A few equal ids can be chance, so at least half of the smaller side must be shared too. */
export function sharesTransfers(one: Transfers, other: Transfers): boolean {
  const fewest = Math.max(MIN_SHARED_TRANSFERS, Math.min(one.ids.size, other.ids.size) / 2);
  const shared = one.ids.intersection(other.ids);
  if (shared.size < fewest) return false;
  // A transfer between two banks of the company has one id in both, but it is money out of one and into the other.
  const betweenThem = one.incomingAmong(shared).symmetricDifference(other.incomingAmong(shared));
  return shared.size - betweenThem.size >= fewest;
}

function accountNumbers(values: readonly unknown[]): Set<string> {
  const compact = values.map((value) => compactIban(text(value)));
  return new Set(compact.filter((number) => number.length >= MIN_ACCOUNT_LENGTH));
}

/** The numbers of the bank's accounts that the bank or the log has told. */
export function storedAccountNumbers(mcId: number): Set<string> {
  const query = 'SELECT accounts FROM bank_wallets WHERE managed_client_id = ? AND NOT unconfirmed';
  const json = sql<string | null>(query).pluck().get(mcId);
  return accountNumbers(records(parseJson(json)).flatMap((account) => [account.number, account.iban]));
}

/** The company's bank of this kind that the evidence shows to be the same bank. */
export function sameBankHere(entity: CompanyEntity, kind: string, evidence?: SameBankEvidence | null): number | null {
  const accounts = accountNumbers(evidence?.accounts ?? []);
  const transfers = seenTransfers(evidence?.transfers ?? []);
  const match = entity.mcIds.find((id) => {
    const client = get(id);
    if (!client || reportedKind(client) !== kind) return false;
    return (
      !storedAccountNumbers(id).isDisjointFrom(accounts) ||
      (transfers.ids.size > 0 && sharesTransfers(storedTransfers(id), transfers))
    );
  });
  return match ?? null;
}

function holderOf(entity: CompanyEntity, uid: string): number | undefined {
  const canonical = (of: string) => (entity.uid ? canonicalUid(entity.uid, of) : of);
  const target = canonical(uid);
  return entity.mcIds.find((id) => {
    const held = get(id)?.connection_uid;
    return held && canonical(held) === target;
  });
}

/** A bank with two uids keeps its own, unless the other is the one the network knows as the company's original. */
function joinUids(companyUid: string, mcId: number, uid: string): void {
  const held = get(mcId)?.connection_uid;
  if (!held) {
    setConnectionUid(mcId, uid);
  } else if (networkOriginalBank(companyUid) === uid) {
    recordAlias(companyUid, held, uid, SAME_BANK_REASON);
    setConnectionUid(mcId, uid);
  } else {
    recordAlias(companyUid, uid, held, SAME_BANK_REASON);
  }
}

/** What others shared of the bank may have come before it. */
function placed(mcId: number): number {
  defer(`[entity] mc=${mcId}: what waited for the bank`, () => signals().bankPlaced(mcId));
  return mcId;
}

/** The managed client that holds the connection on this device; a new bank is added when none does. */
export function accountForConnection(
  primaryId: number,
  conn: NetworkConnection,
  evidence?: SameBankEvidence | null,
): number {
  const entity = entityOf(primaryId);
  const uid = conn.connection_uid;
  if (!uid) return entity.primaryId;

  const holder = holderOf(entity, uid);
  if (holder !== undefined) return holder;

  if (conn.is_legacy_alias && !isConnectionUid(get(entity.primaryId)?.connection_uid)) {
    setConnectionUid(entity.primaryId, uid);
    return placed(entity.primaryId);
  }

  const kind = isBankKindShape(conn.bank_kind) ? conn.bank_kind : 'tolvik';
  const companyUid = entity.uid;
  const sameBank = companyUid ? sameBankHere(entity, kind, evidence) : null;
  if (!companyUid || sameBank === null) return placed(addBankConnection(entity.primaryId, kind, uid, conn.label).id);

  transaction(() => joinUids(companyUid, sameBank, uid));
  log.info(`[entity] ${companyUid.slice(0, 8)}: connection ${uid} is account ${sameBank}'s bank — no second account`);
  return placed(sameBank);
}
