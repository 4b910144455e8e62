/** Records of a Mac on which everything is shared, for tests of the words that describe them. */
import type { SyncAccount, SyncOverview } from '#core/sync/overview/record';
import type { SyncLogCompany, SyncLogStatus } from '#core/sync/status/record';

/** Monday 15 June at noon, wherever the test runs. */
export const NOON = new Date(2026, 5, 15, 12).getTime();

/**
 * Noon is local but the text is in UTC, so the same call gives different strings in different time
 * zones. Where local time is UTC, 60000 gives 2026-06-15T11:59:00.000Z.
 */
export function beforeNoon(ms: number): string {
  return new Date(NOON - ms).toISOString();
}

/**
 * By default the log has caught up: `seq` equals `headSeq`, and nothing is pending or refused. To
 * make a company that lags, pass a lower `seq` or a higher `headSeq`.
 */
export function logCompany(changes: Partial<SyncLogCompany> = {}): SyncLogCompany {
  return {
    uid: 'aurelia',
    managedClientId: 1,
    label: 'Aurelia',
    seq: 9,
    headSeq: 9,
    at: null,
    checkedAt: null,
    pending: 0,
    refused: 0,
    paused: null,
    denied: null,
    brokenAt: null,
    brokenReason: null,
    lastError: null,
    ...changes,
  };
}

/**
 * The totals are not worked out from `companies`. A test that passes a company with 2 refused
 * still gets `refused: 0` here unless it sets that as well.
 */
export function logStatus(changes: Partial<SyncLogStatus> = {}): SyncLogStatus {
  return {
    enabled: true,
    state: 'uptodate',
    pending: 0,
    waiting: 0,
    left: 0,
    refused: 0,
    online: true,
    running: false,
    entry: null,
    at: null,
    company: null,
    bringing: null,
    pausedCompanies: 0,
    brokenCompanies: 0,
    answeredAt: beforeNoon(0),
    jobs: [],
    needsSignIn: false,
    registryRefused: false,
    registryBehind: false,
    lastError: null,
    companies: [logCompany()],
    refusedTotal: 0,
    refusedEntries: [],
    lostEntries: [],
    ...changes,
  };
}

/**
 * The changes replace whole top-level fields. Passing `network` therefore means giving all of its
 * fields, because the defaults inside it are not merged in. `companyId` follows the account's own
 * id unless it is overridden.
 */
export function syncAccount(managedClientId: number, changes: Partial<SyncAccount> = {}): SyncAccount {
  // One moment serves all the default times, so that none of them looks older than another.
  const at = beforeNoon(0);
  return {
    managedClientId,
    companyId: managedClientId,
    label: 'Aurelia',
    level: 'ok',
    reason: 'Up to date',
    bankFresh: true,
    teamCurrent: true,
    ownerViewCurrent: true,
    upToDate: true,
    needs: [],
    bank: { fetchedAt: at, live: true, stale: false },
    network: {
      configured: true,
      needsPassphrase: false,
      online: true,
      running: false,
      lastOkAt: at,
      nextAt: null,
      waiting: 0,
      left: 0,
      lastError: null,
    },
    lanternwick: { publishedAt: null, ok: true, lastError: null },
    documents: { total: 0, sealed: 0, lost: 0, checkedAt: null, onlyHere: 0 },
    lease: { status: 'held', safeguard: 'network', heldBy: null, checkedAt: at, note: null, connection: null },
    classes: [],
    bankAt: at,
    bankWhere: 'this Mac',
    consentExpired: false,
    teamSharedAt: at,
    onNetwork: true,
    closed: false,
    checkedAt: at,
    ...changes,
  };
}

/** `banks` are those of one company; every other account stands alone. */
export function overviewOf(accounts: SyncAccount[], banks: number[] = []): SyncOverview {
  // The company stays "ok" whatever levels its accounts have, and `as const` keeps that word from
  // widening to a plain string.
  const companies = [{ companyId: 1, label: 'Aurelia Ltd', banks, level: 'ok' as const, reason: 'Up to date' }];
  // `upToDate` is fixed at 0 and not counted from the accounts.
  return { accounts, companies, upToDate: 0, lastFullSyncAt: null, generatedAt: beforeNoon(0) };
}
