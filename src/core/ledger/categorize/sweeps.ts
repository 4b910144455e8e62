/** Repairs of categories that older rules got wrong. Each runs once for a managed client, and again with a new version. */
import { log } from '#core/base/log';
import { sql, transaction } from '#core/store/db';
import { textSetting } from '#core/store/settings';
import { STATION_SOURCE } from '#shared/categories';
import { clearCategory, type KeyedTransaction, parseStoredOrNull, setCategory } from '../transactions';
import { invoiceVendors, knownMerchants } from './merchants';
import { broadcast } from './notice';
import { isOwnAccountMove, merchantKeyOf, stationOf, structuralCategory } from './rules';

const INTERNAL_SWEEP_VERSION = '2026-09-02-ownfunds-v1';
const CARD_FX_VERSION = '2026-09-25-card-fx-v1';
const STATION_SWEEP_VERSION = '2026-10-03-stations-v1';

/** The readable transactions that meet a condition of our own, never one from outside. */
export function transactionsWhere(mcId: number, condition: string): KeyedTransaction[] {
  const query = `SELECT transfer_id AS key, data FROM bank_transactions WHERE managed_client_id = ? AND ${condition}`;
  return sql<{ key: string; data: string }>(query)
    .all(mcId)
    .flatMap(({ key, data }) => {
      const txn = parseStoredOrNull(data);
      return txn ? [{ key, txn }] : [];
    });
}

/** Answers the number of rows repaired: 0 when this version has run before. */
function sweepOnce(settingKey: string, version: string, find: () => KeyedTransaction[], repair: (key: string) => void) {
  const marker = textSetting(settingKey);
  if (marker.get() === version) return 0;
  return transaction(() => {
    const wrong = find();
    for (const { key } of wrong) repair(key);
    marker.set(version);
    return wrong.length;
  });
}

function unmarkedOwnMoves(mcId: number): KeyedTransaction[] {
  const vendors = invoiceVendors(mcId);
  const rows = transactionsWhere(mcId, "category IS NOT 'Internal transfer' AND category_source IS NOT 'manual'");
  return rows.filter(({ key, txn }) => isOwnAccountMove(txn) && !vendors.has(key));
}

function purchasesMarkedFx(mcId: number): KeyedTransaction[] {
  const rows = transactionsWhere(mcId, "category = 'FX' AND category_source IS NOT 'manual'");
  return rows.filter(({ txn }) => structuralCategory(txn) !== 'FX');
}

function unmarkedStations(mcId: number): KeyedTransaction[] {
  const vendors = invoiceVendors(mcId);
  const merchants = knownMerchants(mcId);
  const guessed = "direction = 'out' AND category IS NOT NULL AND category_source IN ('ai', 'cache', 'rule')";
  return transactionsWhere(mcId, guessed).filter(
    ({ key, txn }) => stationOf(txn) && !vendors.has(key) && merchants.get(merchantKeyOf(txn))?.source !== 'manual',
  );
}

export function sweepStructuralInternal(mcId: number): void {
  const changed = sweepOnce(
    `internal_sweep:${mcId}`,
    INTERNAL_SWEEP_VERSION,
    () => unmarkedOwnMoves(mcId),
    (key) => setCategory(mcId, key, 'Internal transfer', 'structural'),
  );
  if (changed === 0) return;
  log.info(`[categorize] own-account sweep mc=${mcId}: ${changed} row(s) → Internal transfer`);
  broadcast(mcId);
}

export function sweepCardFx(mcId: number): void {
  const changed = sweepOnce(
    `card_fx_sweep:${mcId}`,
    CARD_FX_VERSION,
    () => purchasesMarkedFx(mcId),
    (key) => clearCategory(mcId, key),
  );
  if (changed > 0) log.info(`[categorize] card-FX repair mc=${mcId}: ${changed} row(s) back to the classifier`);
}

export function sweepStations(mcId: number): number {
  const changed = sweepOnce(
    `station_sweep:${mcId}`,
    STATION_SWEEP_VERSION,
    () => unmarkedStations(mcId),
    (key) => setCategory(mcId, key, 'Fuel & bunkering', STATION_SOURCE),
  );
  if (changed === 0) return 0;
  log.info(`[categorize] fuel-station sweep mc=${mcId}: ${changed} row(s) → Fuel & bunkering (uncertain)`);
  broadcast(mcId);
  return changed;
}
