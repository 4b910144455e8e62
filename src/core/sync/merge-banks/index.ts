/**
 * One bank can end up as two managed clients: two devices each connected it before they met, a restore brought a second
 * copy, or an empty placeholder came first. They are made one again, under a connection uid that every device agrees on.
 */
import { EVERY_COMPANY, emit } from '#bridge/events';
import { reclaimLeases } from '#core/bank/lease';
import { attempt, defer } from '#core/base/background';
import { log } from '#core/base/log';
import { signals } from '#core/base/signals';
import { scheduleComplianceRecompute } from '#core/documents/compliance';
import { repairMissingAliases, syncAliasColumns } from '#core/documents/links';
import { recomputeAllAllocations } from '#core/ledger/allocations';
import { kickInternalTransfers } from '#core/ledger/internal-transfers';
import { writeBackup } from '#core/store/backups';
import { canonicalUid } from '#core/store/companies/aliases';
import { db, sql, transaction } from '#core/store/db';
import { setConnectionUid } from '#core/store/managed-clients';
import { unique } from '#shared/collections';
import { isThistlecomb } from '#shared/edition';
import { errorText } from '#shared/errors';
import { clientsByCompany, findDuplicateBanks } from './find';
import { forgetVaultShadow, type MergeResult, mergeBankAccounts } from './merge';
import { restartNetworkSync } from './settings';

const MAX_MERGES_PER_RUN = 20;

/** Answers how many managed clients took their canonical uid. One whose uid another client holds is left to the merge. */
export function adoptRetiredConnectionIds(companyUid?: string | null): number {
  let adopted = 0;
  for (const [uid, clients] of clientsByCompany(companyUid)) {
    const held = new Set(clients.map((client) => client.connection_uid));
    for (const { id, connection_uid: old } of clients) {
      if (!old) continue;
      const canonical = canonicalUid(uid, old);
      if (held.has(canonical)) continue;
      transaction(() => {
        setConnectionUid(id, canonical);
        forgetVaultShadow(uid, old);
        restartNetworkSync(id);
      });
      held.add(canonical);
      adopted += 1;
      log.info(`[bankMerge] account ${id}: ${old} is ${canonical} (the same bank) — renamed`);
      defer(`[bankMerge] mc=${id}: what names its canonical uid`, () => signals().bankPlaced(id));
    }
  }
  return adopted;
}

function writeSafetyCopy(): string | null {
  try {
    return writeBackup(db(), 'bank-merge');
  } catch (error) {
    log.warn(`[bankMerge] backup failed, nothing merged — ${errorText(error, 200)}`);
    return null;
  }
}

/** One pair at a time, since a merge changes what the next pair is. */
function mergeAll(companyUid?: string | null): MergeResult[] {
  const merges: MergeResult[] = [];
  let backup: string | null = null;
  try {
    while (merges.length < MAX_MERGES_PER_RUN) {
      const [pair] = findDuplicateBanks(companyUid);
      if (!pair) break;
      backup ??= writeSafetyCopy();
      if (!backup) break;
      merges.push(mergeBankAccounts(pair, backup));
    }
  } catch (error) {
    log.warn(`[bankMerge] repair stopped — ${errorText(error, 300)}`);
  }
  return merges;
}

function refreshLinkShortCuts(mcId: number): void {
  const ids = sql<number>('SELECT id FROM parsed_invoices WHERE managed_client_id = ?').pluck().all(mcId);
  transaction(() => {
    for (const id of ids) syncAliasColumns(id);
  });
}

async function followUp(keptIds: number[]): Promise<void> {
  // The one that stays may have been disconnected, and goes on with the other's login.
  await attempt('[bankMerge] leases', () => reclaimLeases(keptIds));
  await attempt('[bankMerge] document links', repairMissingAliases);
  for (const mcId of keptIds) {
    await attempt('[bankMerge] document links', () => refreshLinkShortCuts(mcId));
    await attempt('[bankMerge] documentation status', () => scheduleComplianceRecompute(mcId));
  }
  // Where both had a payment, its parts from both now stand side by side.
  await attempt('[bankMerge] category split', () => recomputeAllAllocations(keptIds));
  kickInternalTransfers();
  emit('recordsChanged', EVERY_COMPANY, 'account_profile');
}

/** For one company, or for all. It cannot run inside a transaction, because of the safety copy. */
export function repairDuplicateBanks(companyUid?: string | null): MergeResult[] {
  adoptRetiredConnectionIds(companyUid);
  const merges = isThistlecomb() ? mergeAll(companyUid) : [];
  if (merges.length > 0) defer('[bankMerge] follow-up', () => followUp(unique(merges.map(({ pair }) => pair.keep))));
  return merges;
}
