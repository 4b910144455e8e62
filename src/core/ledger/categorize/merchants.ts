/** One category for each merchant, shared by every company on this device. */
import { sql } from '#core/store/db';
import { type Category, isCategory } from '#shared/categories';
import { indexBy } from '#shared/collections';
import { clip } from '#shared/text';
import { normString } from './rules';

export interface MerchantRow {
  norm_key: string;
  category: string;
  source: 'manual' | 'ai' | 'counterparty' | null;
}

const SELECT_MERCHANTS = 'SELECT norm_key, category, source FROM merchant_categories';

export function assertCategory(category: string): asserts category is Category {
  if (!isCategory(category)) throw new Error(`Unknown category: ${clip(category, 60)}`);
}

function merchantRow(key: string): MerchantRow | undefined {
  return sql<MerchantRow>(`${SELECT_MERCHANTS} WHERE norm_key = ?`).get(key);
}

/** The whole table by merchant key, for a pass over many transactions. */
export function knownMerchants(): Map<string, MerchantRow> {
  return indexBy(sql<MerchantRow>(SELECT_MERCHANTS).all(), (row) => row.norm_key);
}

export function getCached(key: string): string | null {
  return merchantRow(key)?.category ?? null;
}

export function getManualMerchant(key: string): string | null {
  const row = merchantRow(key);
  return row?.source === 'manual' ? row.category : null;
}

/** The model's answer never replaces a person's choice, which may have been made while the model was thinking. */
export function setCached(key: string, category: Category, source: 'ai' | 'manual'): void {
  sql(`
    INSERT INTO merchant_categories (norm_key, category, source) VALUES (?, ?, ?)
    ON CONFLICT (norm_key) DO UPDATE
    SET category = excluded.category, source = excluded.source, updated_at = CURRENT_TIMESTAMP
    WHERE excluded.source = 'manual' OR source IS NOT 'manual'
  `).run(key, category, source);
}

/** What a counterparty's profile suggests counts only for a merchant that has no category yet. */
export function learnFromCounterparty(name: string | null, category: Category): void {
  const key = normString(name);
  const insert = "INSERT OR IGNORE INTO merchant_categories (norm_key, category, source) VALUES (?, ?, 'counterparty')";
  if (key) sql(insert).run(key, category);
}

/** A person's choice for the merchant's transactions to come. Those that have a category keep it. */
export function rememberMerchantCategory(label: string, category: string): void {
  assertCategory(category);
  const key = normString(label);
  if (key) setCached(key, category, 'manual');
}

/** By transaction key, the vendor of the newest document linked to it. */
export function invoiceVendors(mcId: number): Map<string, string> {
  const rows = sql<{ key: string; vendor: string }>(`
    SELECT linked_transfer_id AS key, vendor_name AS vendor FROM parsed_invoices
    WHERE managed_client_id = ? AND vendor_name <> '' AND linked_transfer_id IS NOT NULL ORDER BY id
  `).all(mcId);
  return new Map(rows.map(({ key, vendor }) => [key, vendor]));
}
