/** Repairs of categories that older rules got wrong. Those with a version run once for each managed client. */
import { log } from '#core/base/log';
import type { Steps } from '#core/base/steps';
import { sql, transaction } from '#core/store/db';
import { holderOf } from '#core/store/own-transfers';
import { textSetting } from '#core/store/settings';
import { CATEGORIES, STATION_SOURCE } from '#shared/categories';
import { chunk } from '#shared/collections';
import { isOneOf } from '#shared/values';
import {
  categoryOf,
  clearCategory,
  type KeyedTransaction,
  setCategory,
  storedRecordOf,
  transactionsWhere,
} from '../transactions';
import { invoiceVendors, knownMerchants } from './merchants';
import { broadcast } from './notice';
import { fitsDirection, merchantKeyOf, stationOf, structuralCategory } from './rules';

const STRUCTURAL_SWEEP_VERSION = '2027-01-01-own-words-v1';
const CARD_FX_VERSION = '2026-09-25-card-fx-v1';
const STATION_SWEEP_VERSION = '2026-10-03-stations-v1';
const ROWS_PER_STEP = 500;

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

/** Own moves and refunds that were taken for what the merchant sells. It reads nearly the whole ledger, so it takes turns. */
export function* sweepStructural(mcId: number): Steps {
  const marker = textSetting(`internal_sweep:${mcId}`);
  const own = holderOf(mcId);
  // Payments to the company itself are known for own moves only by its legal name and with a second bank, which may both come later.
  const version = JSON.stringify([STRUCTURAL_SWEEP_VERSION, own]);
  if (marker.get() === version) return;
  const vendors = invoiceVendors(mcId);
  // What a colleague or an invoice says of a line stands.
  const keys = sql<string>(`
    SELECT transfer_id FROM bank_transactions WHERE managed_client_id = ?
      AND category NOT IN ('Internal transfer', 'Refunds') AND category_source IN ('structural', 'ai', 'cache')
  `).pluck();
  let changed = 0;
  for (const some of chunk(keys.all(mcId), ROWS_PER_STEP)) {
    changed += transaction(() => {
      const wrong = some.flatMap((key) => {
        const txn = storedRecordOf(mcId, key);
        const category = txn && structuralCategory(txn, { ...own, vendor: vendors.get(key) });
        if (!category || !isOneOf(category, ['Internal transfer', 'Refunds'])) return [];
        // A person, a colleague or an invoice may have filed it since the first turn.
        return isOneOf(categoryOf(mcId, key)?.source, ['structural', 'ai', 'cache']) ? { key, category } : [];
      });
      for (const { key, category } of wrong) setCategory(mcId, key, category, 'structural');
      return wrong.length;
    });
    yield;
  }
  marker.set(version);
  if (changed === 0) return;
  log.info(`[categorize] own-account sweep mc=${mcId}: ${changed} row(s) → Internal transfer or Refunds`);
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

/**
 * Takes back guesses from when a merchant had one category for money in and money out. An earlier release on a colleague's
 * Mac still sends such, so each pass looks for them, in an index of the guesses.
 */
export function clearWrongDirections(mcId: number): void {
  const wrong = (['in', 'out'] as const).flatMap((direction) =>
    sql<string>(`
      SELECT transfer_id FROM bank_transactions INDEXED BY idx_bank_txns_guesses
      WHERE managed_client_id = ? AND direction = ? AND category IN (SELECT value FROM json_each(?))
        AND category_source IN ('ai', 'cache')
    `)
      .pluck()
      .all(mcId, direction, JSON.stringify(CATEGORIES.filter((category) => !fitsDirection(category, direction)))),
  );
  if (wrong.length === 0) return;
  transaction(() => {
    for (const key of wrong) clearCategory(mcId, key);
  });
  log.info(`[categorize] direction repair mc=${mcId}: ${wrong.length} row(s) back to the classifier`);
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
