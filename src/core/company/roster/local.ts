/** Giving a company of the network service a place on this Mac, and taking its bank sign-ins away again. */

import { isPortalBank } from '#core/bank/capabilities';
import { releaseBankConnection } from '#core/bank/lease';
import { isLoggedIn, logoutFromBank } from '#core/bank/router';
import { attempt } from '#core/base/background';
import { host } from '#core/base/host';
import { log } from '#core/base/log';
import { signals } from '#core/base/signals';
import { markRowFrozen } from '#core/identity/access-rows';
import { accountAliases, type WalletEntry } from '#core/ledger/wallet-identity';
import { walletAccounts } from '#core/ledger/wallets';
import { markKeyringDirtyLazy } from '#core/sharing/changed';
import { keptStates } from '#core/sharing/objects';
import { clearBankCredentials } from '#core/store/bank-credentials';
import { companyBanks, entityMcIds, primaryIdForUid } from '#core/store/companies';
import { reportedKind } from '#core/store/companies/connections';
import { rememberNetworkBanks } from '#core/store/companies/network-banks';
import { accountForConnection, type NetworkConnection } from '#core/store/companies/placing';
import { add, clearSession, get, list } from '#core/store/managed-clients';
import { clearConnectorSecrets } from '#core/store/secret-files';
import { SERVICE_NAME } from '#shared/addresses';
import { withTimeout } from '#shared/async';
import { DEFAULT_PORTAL_URL, portalUrlOf } from '#shared/bank-kinds';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { companyUidOf } from '#shared/managed-client';
import { type JsonRecord, record, text, textOrNull } from '#shared/values';
import type { ListedCompany } from './listed';

/** A managed client must have an address. This domain can never receive mail. */
const SYNTHETIC_MAIL_DOMAIN = 'thistlecomb.invalid';
const LAST_LABEL_NUMBER = 99;
/** A bank that does not answer holds nobody up for longer. Its session runs out by itself. */
const LONGEST_LOGOUT_MS = 4 * SECOND_MS;

function uniqueLabel(name: string | null, uid: string): string {
  const shortUid = uid.slice(0, 8);
  const base = name?.trim() || `Company ${shortUid}`;
  const others = list().filter((client) => companyUidOf(client) !== uid);
  const taken = new Set(others.map(({ label }) => label.toLowerCase()));
  for (let number = 1; number <= LAST_LABEL_NUMBER; number++) {
    const label = number === 1 ? base : `${base} (${number})`;
    if (!taken.has(label.toLowerCase())) return label;
  }
  return `${base} ${shortUid}`;
}

/** The company's primary managed client, which is added when the company is not on this Mac yet. */
export function materialize({ uid, name, bankKind }: Pick<ListedCompany, 'uid' | 'name' | 'bankKind'>): {
  id: number;
  added: boolean;
} {
  const existing = primaryIdForUid(uid);
  if (existing !== null) return { id: existing, added: false };
  const { id } = add({
    label: uniqueLabel(name, uid),
    crm_email: `tc-${uid}@${SYNTHETIC_MAIL_DOMAIN}`,
    bank_url: portalUrlOf(bankKind) ?? DEFAULT_PORTAL_URL,
    bank_kind: bankKind ?? 'tolvik',
    tolvik_uid: uid,
  });
  return { id, added: true };
}

/** By id as well as by number: a bank read without its accounts' details gives them other numbers. */
function accountKeys(accounts: readonly WalletEntry[]): Set<string> {
  return new Set(accounts.flatMap(accountAliases));
}

/** The accounts that the Mac which reads the connection has shared through the log. */
export function sharedAccounts(companyUid: string, connectionUid: string): WalletEntry[] {
  const states = keptStates(companyUid, 'account').map(({ state }) => state);
  return states
    .filter(({ connection_uid }) => connection_uid === connectionUid)
    .map(({ account }) => record(account))
    .map(({ id, number }) => ({ id: text(id), number: text(number) }));
}

/**
 * A connection that is new here while the company has a bank of its kind is most likely that bank, until the accounts of
 * both are known and they have none in common.
 */
function wouldDoubleABank(
  primaryId: number,
  { connection_uid, bank_kind, is_legacy_alias }: NetworkConnection,
): boolean {
  if (is_legacy_alias || !connection_uid) return false;
  const banks = companyBanks(primaryId);
  if (banks.some((bank) => bank.connection_uid === connection_uid)) return false;
  const alike = banks.filter((bank) => reportedKind(bank) === (bank_kind || 'tolvik'));
  if (alike.length === 0) return false;
  const companyUid = companyUidOf(get(primaryId));
  const theirs = accountKeys(companyUid ? sharedAccounts(companyUid, connection_uid) : []);
  const ours = alike.map(({ id }) => accountKeys(walletAccounts(id)));
  return theirs.size === 0 || ours.some((keys) => keys.size === 0 || !keys.isDisjointFrom(theirs));
}

/** Puts the service's bank connections on the company's managed clients, and answers how many banks that added. */
export function materializeConnections(primaryId: number, connections: JsonRecord[]): number {
  const companyUid = companyUidOf(get(primaryId));
  if (companyUid) rememberNetworkBanks(companyUid, connections);
  const banksBefore = entityMcIds(primaryId).length;
  for (const sent of connections) {
    const connection: NetworkConnection = {
      connection_uid: textOrNull(sent.connection_uid),
      bank_kind: textOrNull(sent.bank_kind),
      is_legacy_alias: Boolean(sent.is_legacy_alias),
      label: textOrNull(sent.label),
    };
    if (sent.status === 'merged' || sent.status === 'disconnected' || wouldDoubleABank(primaryId, connection)) continue;
    try {
      accountForConnection(primaryId, connection);
    } catch (error) {
      log.warn(`[identity] bank connection not placed: ${errorText(error, 120)}`);
    }
  }
  return entityMcIds(primaryId).length - banksBefore;
}

/** Removes everything with which this Mac could act at the managed client's bank. One failure does not stop the rest. */
export async function wipeActingSecrets(mcId: number): Promise<void> {
  const wipe = (what: string, step: () => unknown) => attempt(`[identity] mc=${mcId}: wiping ${what}`, step);
  await wipe('the bank web session', async () => {
    const partition = get(mcId)?.bank_partition;
    if (partition) await host().partition(partition).clear();
  });
  await wipe('the connector secrets', () => clearConnectorSecrets(mcId));
  await wipe('the portal session', () => clearSession(mcId));
  await wipe('the saved bank credentials', () => clearBankCredentials(mcId));
}

/** Goes before the lease: the session of whoever connects next, beside one that is still open, would lock the account. */
export async function endBankSession(mcId: number): Promise<void> {
  await attempt(`[identity] mc=${mcId}: logging out of the bank`, async () => {
    if (!isPortalBank(mcId) || !(await isLoggedIn(mcId))) return;
    await withTimeout(logoutFromBank(mcId), LONGEST_LOGOUT_MS, () => undefined);
  });
}

export async function giveUpBank(mcId: number): Promise<void> {
  await endBankSession(mcId);
  await wipeActingSecrets(mcId);
  await attempt(`[identity] mc=${mcId}: giving up the bank lease`, () => releaseBankConnection(mcId));
}

/** Access has ended: the company's data stays as a read-only copy, and its bank sign-ins go. */
export async function freeze(companyUid: string, primaryId: number): Promise<void> {
  markRowFrozen(companyUid);
  for (const mcId of entityMcIds(primaryId)) {
    await giveUpBank(mcId);
    signals().clientLeft(mcId);
    markKeyringDirtyLazy('roster');
    log.info(`[identity] mc=${mcId}: access removed on ${SERVICE_NAME} — kept a read-only copy, bank sign-ins wiped`);
  }
}
