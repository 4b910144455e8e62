/** Finds the managed clients of one company that are the same bank, and decides which of two stays. */

import { normKey } from '#core/ledger/wallet-identity';
import { areAccountsUnconfirmed, walletAccounts } from '#core/ledger/wallets';
import { hasBankCredentials } from '#core/store/bank-credentials';
import { isPrimary, type LiteClient, lite } from '#core/store/companies';
import { canonicalUid } from '#core/store/companies/aliases';
import { reportedKind } from '#core/store/companies/connections';
import { networkBanks, networkOriginalBank } from '#core/store/companies/network-banks';
import { sharesTransfers, storedTransfers, type Transfers } from '#core/store/companies/placing';
import { sql } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { hasConnectorSecrets } from '#core/store/secret-files';
import { SERVICE_NAME } from '#shared/addresses';
import { companyUidOf, normalizeCompanyUid } from '#shared/managed-client';
import { record } from '#shared/values';

export interface BankEvidence {
  mc: number;
  companyUid: string;
  kind: string;
  conn: string | null;
  /** Its account numbers and IBANs. */
  accounts: Set<string>;
  /** Of its stored transactions. */
  txns: Transfers;
  signedIn: boolean;
  primary: boolean;
  /** Nothing was ever read through it. */
  blank: boolean;
}

export interface MergePair {
  companyUid: string;
  /** Managed client ids. */
  keep: number;
  drop: number;
  /** The connection uid that stays. It need not be that of the managed client that does. */
  canonical: string | null;
  retired: string | null;
  reason: string;
}

const SHORTEST_NUMBER = 6;
const SHORTEST_IBAN = 15;

function accountNumbersOf(mc: number): Set<string> {
  if (areAccountsUnconfirmed(mc)) return new Set();
  const accounts = walletAccounts(mc).map(record);
  const numbers = accounts.map(({ number }) => normKey(number)).filter((key) => key.length >= SHORTEST_NUMBER);
  const ibans = accounts.map(({ iban }) => normKey(iban)).filter((key) => key.length >= SHORTEST_IBAN);
  return new Set([...numbers, ...ibans]);
}

/** Null for a managed client that belongs to no company on the network. */
export function evidenceOf(mc: number): BankEvidence | null {
  const client = managed.get(mc);
  const companyUid = companyUidOf(client);
  if (!client || !companyUid) return null;
  const accounts = accountNumbersOf(mc);
  const txns = storedTransfers(mc);
  const hasSynced = sql('SELECT 1 FROM bank_sync_state WHERE managed_client_id = ?').get(mc) !== undefined;
  const signedIn = hasSynced || hasBankCredentials(mc) || hasConnectorSecrets(mc);
  const hasUnconfirmed =
    areAccountsUnconfirmed(mc) ||
    sql('SELECT 1 FROM bank_transactions WHERE managed_client_id = ? AND unconfirmed').get(mc) !== undefined;
  return {
    mc,
    companyUid,
    kind: reportedKind(client),
    conn: client.connection_uid || null,
    accounts,
    txns,
    signedIn,
    primary: isPrimary(mc),
    blank: txns.ids.size === 0 && accounts.size === 0 && !hasUnconfirmed && !signedIn,
  };
}

/** Only while the company has one real bank of that kind can the placeholder be told to stand for it. */
function isPlaceholderOf(placeholder: BankEvidence, bank: BankEvidence, all: readonly BankEvidence[]): boolean {
  const real = all.filter(({ kind, blank }) => kind === bank.kind && !blank);
  return placeholder.blank && placeholder.primary && !bank.blank && real.length === 1;
}

/** Why the two are one bank; null when they are not. `all` is the evidence of the whole company. */
export function sameBank(one: BankEvidence, other: BankEvidence, all: readonly BankEvidence[]): string | null {
  if (one.kind !== other.kind) return null;
  const { companyUid } = one;
  if (one.conn && other.conn && canonicalUid(companyUid, one.conn) === canonicalUid(companyUid, other.conn)) {
    return `already merged on another Mac or on ${SERVICE_NAME}`;
  }
  if (!one.accounts.isDisjointFrom(other.accounts)) return 'the same bank account numbers';
  if (sharesTransfers(one.txns, other.txns)) return 'the same bank transactions';
  const hasPlaceholder = isPlaceholderOf(one, other, all) || isPlaceholderOf(other, one, all);
  return hasPlaceholder ? 'an empty placeholder of the same bank' : null;
}

/** Every device has to arrive at the same uid, so what all of them know counts before what this one knows. */
export function pickCanonical(one: BankEvidence, other: BankEvidence): string | null {
  if (!one.conn || !other.conn) return one.conn ?? other.conn;
  const { companyUid } = one;
  const uids = [one.conn, other.conn];
  const listed = networkBanks(companyUid)?.filter(({ status }) => status !== 'merged') ?? [];
  const tests: ((uid: string) => boolean)[] = [
    (uid) => uids.some((alias) => alias !== uid && canonicalUid(companyUid, alias) === uid),
    (uid) => uid === networkOriginalBank(companyUid),
    (uid) => listed.some((bank) => bank.connection_uid === uid),
    (uid) => [one, other].some(({ conn, blank }) => conn === uid && !blank),
  ];
  const decided = tests.map((test) => uids.filter(test)).find((passing) => passing.length === 1);
  return (decided ?? uids.sort())[0] ?? null;
}

function staysRatherThan(one: BankEvidence, other: BankEvidence): boolean {
  const lead =
    Number(one.signedIn) - Number(other.signedIn) ||
    Number(one.primary) - Number(other.primary) ||
    one.txns.ids.size - other.txns.ids.size ||
    other.mc - one.mc;
  return lead > 0;
}

function pairOf(one: BankEvidence, other: BankEvidence, reason: string): MergePair {
  const [keep, drop] = staysRatherThan(one, other) ? [one.mc, other.mc] : [other.mc, one.mc];
  const canonical = pickCanonical(one, other);
  const retired = [one.conn, other.conn].find((uid) => uid && uid !== canonical) ?? null;
  return { companyUid: one.companyUid, keep, drop, canonical, retired, reason };
}

function pairsAmong(banks: BankEvidence[]): MergePair[] {
  const pairs: MergePair[] = [];
  const taken = new Set<BankEvidence>();
  for (const [index, one] of banks.entries()) {
    for (const other of banks.slice(index + 1)) {
      const reason = taken.has(one) || taken.has(other) ? null : sameBank(one, other, banks);
      if (!reason) continue;
      pairs.push(pairOf(one, other, reason));
      taken.add(one).add(other);
    }
  }
  return pairs;
}

/** The managed clients by company uid: of one company, or of all when none is given. */
export function clientsByCompany(companyUid?: string | null): [uid: string, clients: LiteClient[]][] {
  const only = normalizeCompanyUid(companyUid);
  const groups = Map.groupBy(lite(), (client) => companyUidOf(client) ?? '');
  return [...groups].filter(([uid]) => uid !== '' && (only === null || uid === only));
}

/** No managed client is in two of the pairs. */
export function findDuplicateBanks(companyUid?: string | null): MergePair[] {
  return clientsByCompany(companyUid)
    .filter(([, clients]) => clients.length > 1)
    .flatMap(([, clients]) => pairsAmong(clients.flatMap(({ id }) => evidenceOf(id) ?? [])));
}
