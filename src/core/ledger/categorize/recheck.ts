/** Asks the model again about the merchants whose category no person and no rule decided. */
import { scopeIds } from '#core/store/companies';
import { transaction } from '#core/store/db';
import type { Category } from '#shared/categories';
import { chunk, getOrCreate } from '#shared/collections';
import { scheduleLinked } from '../allocations';
import { categoryOf, setCategory, transactionsWhere } from '../transactions';
import { BATCH, classifyMerchants } from './classify';
import { getManualMerchant, invoiceVendors, knownMerchants, learnMerchant } from './merchants';
import { broadcast } from './notice';
import { largestFirst, type MerchantItem, merchantItem } from './prompt';
import { categoryKeyOf, merchantKeyOf } from './rules';

/**
 * A merchant whose category is still a guess: `item` is what the model gets to see, and `rows` are
 * the transactions that take over its answer, each with the bank it was read from.
 */
export interface AiMerchant {
  item: MerchantItem;
  rows: { mc: number; key: string }[];
}

/** By merchant key, over all the banks of the company. */
export function aiMerchantsOf(mcId: number): Map<string, AiMerchant> {
  const known = knownMerchants(mcId);
  const merchants = new Map<string, AiMerchant>();
  for (const mc of scopeIds(mcId)) {
    const vendors = invoiceVendors(mc);
    const guessed = transactionsWhere(mc, "category_source IN ('ai', 'cache')");
    // The largest payment of a bank comes first, and getOrCreate keeps the item of the first row
    // it meets. Of payments of -50 and -900 the model sees the -900; the other only joins `rows`,
    // as do those of later banks.
    for (const { key, txn } of guessed.sort((one, other) => largestFirst(one.txn, other.txn))) {
      const vendor = vendors.get(key);
      const merchant = categoryKeyOf(txn, vendor, known);
      // The plain name is tested because the directed key is not empty without one: for money in
      // it would be " in", and payers with no Latin letter in their names would count as one
      // merchant.
      if (!merchantKeyOf(txn, vendor) || known.get(merchant)?.source === 'manual') continue;
      const item = merchantItem(merchant, txn, vendor);
      getOrCreate(merchants, merchant, () => ({ item, rows: [] })).rows.push({ mc, key });
    }
  }
  return merchants;
}

/** Answers the number of rows written. A re-check takes minutes, and whatever was decided otherwise meanwhile stays. */
function applyAnswer(mcId: number, { item, rows }: AiMerchant, category: Category): number {
  learnMerchant(mcId, item.key, category);
  const stillGuessed = rows.filter(({ mc, key }) => ['ai', 'cache'].includes(categoryOf(mc, key)?.source ?? ''));
  for (const { mc, key } of stillGuessed) {
    setCategory(mc, key, category, 'ai');
    // Where an invoice tells what was bought, that stands.
    scheduleLinked(mc, [key]);
  }
  return stillGuessed.length;
}

/**
 * Each batch has a transaction of its own, so what is written stays when a later one stops or
 * fails. `limit` counts merchants, not rows, and without it all are asked about. `changed` also
 * counts rows that get the same category again.
 */
export async function recheckCategories(
  mcId: number,
  { limit, shouldStop }: { limit?: number; shouldStop?: () => boolean } = {},
): Promise<{ merchants: number; changed: number }> {
  const totals = { merchants: 0, changed: 0 };
  for (const batch of chunk([...aiMerchantsOf(mcId).values()].slice(0, limit), BATCH)) {
    if (shouldStop?.()) break;
    const items = batch.map(({ item }) => item);
    const { answered } = await classifyMerchants(mcId, items, { origin: 'user', force: true });
    transaction(() => {
      for (const merchant of batch) {
        const category = answered.get(merchant.item.key);
        // A person may have decided on the merchant during the await, so this is looked up anew.
        // One that the answer leaves out keeps its category and adds to neither total.
        if (!category || getManualMerchant(mcId, merchant.item.key)) continue;
        totals.merchants += 1;
        totals.changed += applyAnswer(mcId, merchant, category);
      }
    });
    for (const id of scopeIds(mcId)) broadcast(id);
  }
  return totals;
}
