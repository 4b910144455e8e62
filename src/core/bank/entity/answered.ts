/** How fresh a bank's data is: when the bank last answered, to this Mac or to the one that the network copied it from. */

import { getSyncState, lackedDays } from '#core/ledger/history-state';
import { loadWalletAccounts, readsBankHere } from '#core/ledger/wallets';
import { disconnectedAt } from '#core/store/companies/disconnected';
import { networkBanks } from '#core/store/companies/network-banks';
import { sql } from '#core/store/db';
import { orElse } from '#core/store/guarded';
import * as managed from '#core/store/managed-clients';
import { companyUidOf } from '#shared/managed-client';
import { bankDay, maxIso } from '#shared/stamps';
import { isPresent } from '#shared/values';
import { isPortalBank } from '../capabilities';

export interface BankAnswered {
  at: string | null;
  /** The newest answer is this Mac's own sync of the history. */
  here: boolean;
  /** The newest answer is the network service's copy. */
  network: boolean;
}

/** The table `network_ledger_state`: what is known of the service's copy of a bank that another device reads. */
export interface NetworkLedgerState {
  /** The bank's newest answer, as the service's copy has it. */
  networkUpdatedAt: string | null;
  /** When this device last took something from that copy. */
  pulledAt: string | null;
}

export function noteNetworkCopy(mcId: number, updatedAt: string | null): void {
  sql(`
    INSERT INTO network_ledger_state (managed_client_id, network_updated_at, pulled_at) VALUES (?, ?, CURRENT_TIMESTAMP)
    ON CONFLICT (managed_client_id) DO UPDATE SET pulled_at = excluded.pulled_at, network_updated_at =
      iif(excluded.network_updated_at > coalesce(network_updated_at, ''), excluded.network_updated_at, network_updated_at)
  `).run(mcId, updatedAt);
}

function asIso(stored: string | null | undefined): string | null {
  return stored ? stored.replace(' ', 'T').replace(/(Z*|[+-]00:?00)$/, 'Z') : null;
}

export function networkLedgerState(mcId: number): NetworkLedgerState {
  const row = orElse(undefined, () =>
    sql<Record<'network_updated_at' | 'pulled_at', string | null>>(
      'SELECT network_updated_at, pulled_at FROM network_ledger_state WHERE managed_client_id = ?',
    ).get(mcId),
  );
  return { networkUpdatedAt: asIso(row?.network_updated_at), pulledAt: asIso(row?.pulled_at) };
}

export function bankAnswered(mcId: number): BankAnswered {
  const synced = maxIso(getSyncState(mcId).syncedAt);
  const copied = maxIso(networkLedgerState(mcId).networkUpdatedAt);
  const accounts = loadWalletAccounts(mcId) ?? [];
  // An account that came with the copy bears the copy's own time.
  const read = accounts.flatMap(({ readAt }) => (readAt && maxIso(readAt) !== copied ? readAt : []));
  const own = maxIso(synced, ...read);
  const at = maxIso(own, copied);
  return { at, here: at !== null && at === synced, network: at !== own };
}

export function bankAnsweredAt(mcId: number): string | null {
  return bankAnswered(mcId).at;
}

/** Its balances and its movements are read one after the other, and either can fail alone. */
function wholeReadAt(mcId: number): string | null {
  if (!readsBankHere(mcId)) return bankAnsweredAt(mcId);
  const balances = (loadWalletAccounts(mcId) ?? []).map(({ readAt }) => readAt);
  const stamps = [getSyncState(mcId).syncedAt, ...balances].map((stamp) => maxIso(stamp));
  return stamps.filter(isPresent).sort()[0] ?? null;
}

/** When the bank may last have been paid from. */
export function lastPaidAt(mcId: number): string | null {
  // What somebody released in an API bank's own app counts as executed once a reading has shown it.
  const paidAt = isPortalBank(mcId) ? 'coalesce(executed_at, created_at)' : 'created_at';
  const last = sql<string | null>(
    `SELECT max(datetime(${paidAt})) FROM outgoing_payments
     WHERE managed_client_id = ? AND (status IN ('awaiting_bank', 'executed')
       OR (status = 'pending' AND coalesce(error, bank_transfer_id) NOTNULL))`,
  );
  return maxIso(last.pluck().get(mcId));
}

/** When the bank was last read, if that was before the last payment: what is known of it is then not as of now. */
export function readBeforePayment(mcId: number): string | null {
  const readAt = wholeReadAt(mcId);
  return readAt !== null && readAt < (lastPaidAt(mcId) ?? '') ? readAt : null;
}

/** Whether payments of the period may be missing here. An empty end of it is open. */
function lacksPaymentsOf(mcId: number, { from, to = '' }: { from: string; to?: string }): boolean {
  const lacks = lackedDays(mcId);
  return lacks !== null && from <= lacks.until && (to === '' || lacks.from <= to);
}

/** Disconnected on purpose, here or by a colleague, and read by nobody since. */
function isGivenUp(mcId: number, answeredAt: string | null): boolean {
  const client = managed.get(mcId);
  const uid = companyUidOf(client);
  const listed = uid && networkBanks(uid)?.find(({ connection_uid }) => connection_uid === client?.connection_uid);
  const endedAt = disconnectedAt(mcId);
  return (listed && listed.status === 'disconnected') || (endedAt !== null && (answeredAt ?? '') <= endedAt);
}

/**
 * The banks that will tell no more of the days since `from`, as they were disconnected before they had told all. Those of a
 * company without any other still count.
 */
export function endedBanks(mcIds: readonly number[], from: string): number[] {
  const hasEnded = (mcId: number) => {
    const at = bankAnsweredAt(mcId);
    const isOld = (bankDay(at) ?? from) < from;
    return (isOld || lacksPaymentsOf(mcId, { from })) && isGivenUp(mcId, at);
  };
  const ended = mcIds.filter(hasEnded);
  return ended.length < mcIds.length ? ended : [];
}

/** The first bank that broke off before it had told all payments of the period, and may still tell them. */
export function brokenOffBank(mcIds: readonly number[], period: { from: string; to: string }): number | undefined {
  const ended = endedBanks(mcIds, period.from);
  return mcIds.find((mcId) => !ended.includes(mcId) && lacksPaymentsOf(mcId, period));
}

/**
 * Several banks together are only as fresh as the stalest of those that ever answered. For a period that begins with `from`, those
 * that had ended before don't count, and one that broke off counts by the day from which its payments are lacking.
 */
export function oldestBankAnswered(mcIds: readonly number[], from?: string): string | null {
  const ended = from ? endedBanks(mcIds, from) : [];
  const telling = mcIds.filter((mcId) => !ended.includes(mcId));
  const lacking = telling.filter((mcId) => from && lacksPaymentsOf(mcId, { from }));
  const lackedFrom = lacking.map((mcId) => lackedDays(mcId)?.from ?? '');
  if (from && lackedFrom.some((day) => day <= from)) return null;
  const stamps = [...telling.map(bankAnsweredAt), ...lackedFrom.map((day) => `${day}T12:00:00.000Z`)];
  return stamps.filter(isPresent).sort()[0] ?? null;
}
