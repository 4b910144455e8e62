/**
 * Mends, at launch, what mirroring and restores from the network left in the bank data. A repair that fails is skipped,
 * and is tried again at the next launch.
 */
import { emit } from '#bridge/events';
import { background } from '#core/base/background';
import { log } from '#core/base/log';
import { primaryOf } from '#core/store/companies';
import { addNotice } from '#core/store/notices';
import { SERVICE_NAME } from '#shared/addresses';
import { errorText } from '#shared/errors';
import { markVaultsFresh } from './fresh-vault';
import { markerKey } from './markers';
import type { RepairReport } from './report';
import { repairThinRows } from './thin-rows';
import { repairWallets, type WalletRepair } from './wallets';

function orSkipped<Report>(what: string, repair: () => Report[]): Report[] {
  try {
    return repair();
  } catch (error) {
    log.warn(`${what} skipped — ${errorText(error, 160)}`);
    return [];
  }
}

/** Leaves a bank that this Mac reads with only its own accounts and cards. */
export function startWalletTruth(): WalletRepair[] {
  const repairs = orSkipped('[wallets] repair', repairWallets);
  for (const { mcId, mode, accounts, cards } of repairs) {
    log.info(
      `[wallets] mc=${mcId} (${mode}): ${accounts} account and ${cards} card copies from ${SERVICE_NAME} taken out — the bank's own list is kept`,
    );
    emit('bankSyncState', mcId);
    emit('networkSyncChanged', mcId);
  }
  return repairs;
}

function tell({ mcId, words, label, restored, reread, datesMoved, backup, keys }: RepairReport): void {
  if (!words) return;
  log.info(`[txn-repair] mc=${mcId}: ${words} — ${JSON.stringify(keys)}`);
  const payload = { words, label, rows: restored, reread, dates_moved: datesMoved, backup };
  background('[txn-repair] notice', () =>
    addNotice('bank.rows.restored', payload, { mcId: primaryOf(mcId), onceKey: markerKey('thinRows', mcId) }),
  );
}

/** `walletsRepaired` are the managed clients that `startWalletTruth` changed. */
export function repairThinRowsAtLaunch(walletsRepaired: readonly number[]): RepairReport[] {
  const reports = orSkipped('[txn-repair]', repairThinRows);
  for (const report of reports) tell(report);
  const changed = reports.filter(({ restored, sources }) => restored + sources > 0).map(({ mcId }) => mcId);
  for (const mcId of changed) {
    emit('bankSyncState', mcId);
    emit('bankCategorized', mcId);
    emit('networkSyncChanged', mcId);
  }
  markVaultsFresh(walletsRepaired, changed);
  return reports;
}
