/** Is every company on this Mac up to date? Computed afresh at each call. */
import { companyNameOf, primaryOf, scopeIds } from '#core/store/companies';
import { reportedKind } from '#core/store/companies/connections';
import * as managed from '#core/store/managed-clients';
import { bankName } from '#shared/bank-kinds';
import { nowIso } from '#shared/clock';
import type { ManagedClient } from '#shared/managed-client';
import { maxIso } from '#shared/stamps';
import { syncAccountStatus } from './account';
import type { SyncAccount, SyncCompany, SyncLevel, SyncOverview } from './record';

/**
 * Makes the levels comparable; a higher number is worse.
 */
const SEVERITY: Record<SyncLevel, number> = { ok: 0, warn: 1, bad: 2 };

async function accountOf(client: ManagedClient): Promise<SyncAccount> {
  const status = await syncAccountStatus(client.id, client.label);
  // A company with one bank gets no `bankName`, which keeps `companyOf` from putting a bank before
  // the reason.
  if (scopeIds(client.id).length <= 1) return { ...status, companyId: client.id };
  return { ...status, companyId: primaryOf(client.id), bankName: bankName(reportedKind(client)) };
}

/** The first of the worst accounts speaks for the company, by its bank's name where there are several. */
function companyOf(companyId: number, accounts: SyncAccount[]): SyncCompany {
  // The strict comparison keeps the earlier of equals: of ok, bad, bad the second is chosen. There
  // is no starting value, so the list must not be empty, and a group made by `Map.groupBy` never
  // is.
  const worst = accounts.reduce((one, other) => (SEVERITY[other.level] > SEVERITY[one.level] ? other : one));
  // An account that is ok names no bank. The first account also goes without if its reason already
  // contains a colon, which avoids a second one.
  const namesBank = worst.bankName && worst.level !== 'ok' && (worst !== accounts[0] || !worst.reason.includes(':'));
  const isPrimary = (id: number) => Number(id === companyId);
  // The primary leads and the rest follow by id: 7, 3, 5 in company 5 become 5, 3, 7.
  const banks = accounts
    .map(({ managedClientId }) => managedClientId)
    .sort((one, other) => isPrimary(other) - isPrimary(one) || one - other);
  return {
    companyId,
    label: banks.length > 1 ? companyNameOf(companyId) : worst.label,
    level: worst.level,
    reason: namesBank ? `${worst.bankName}: ${worst.reason}` : worst.reason,
    banks,
  };
}

export async function syncOverview(): Promise<SyncOverview> {
  const accounts = await Promise.all(managed.list().map(accountOf));
  // Groups keep the order in which their first account appears in `managed.list()`.
  const byCompany = Map.groupBy(accounts, ({ companyId }) => companyId);
  return {
    accounts,
    upToDate: accounts.filter(({ upToDate }) => upToDate).length,
    lastFullSyncAt: maxIso(...accounts.map(({ network }) => network.lastOkAt)),
    generatedAt: nowIso(),
    companies: [...byCompany].map(([companyId, members]) => companyOf(companyId, members)),
  };
}
