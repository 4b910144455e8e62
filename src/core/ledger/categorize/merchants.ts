/**
 * What each merchant is known for, apart for money in and out. What is decided on this device serves all its companies,
 * and what a company's colleagues share serves that company alone. So does what the model makes of money in and of
 * funding: the company that one owner funds is another's client.
 */
import { sql } from '#core/store/db';
import { type Category, FUNDING_CATEGORIES, isCategory } from '#shared/categories';
import { indexBy } from '#shared/collections';
import { NOT_SPENDING } from '#shared/spending';
import { clip } from '#shared/text';
import { isOneOf, type JsonRecord, textOrNull } from '#shared/values';
import { directedKey, normString } from './rules';

export interface MerchantRow {
  norm_key: string;
  category: string;
  source: 'manual' | 'ai' | 'counterparty' | null;
  updated_at: string | null;
}

const COLUMNS = 'norm_key, category, source, updated_at';

/** A company that isn't shared has no uid. */
const COMPANY = `(
  SELECT coalesce(nullif(lower(trim(tolvik_uid)), ''), 'mc ' || id) FROM managed_clients WHERE id = ?
)`;

const OF_ONE_COMPANY = `(norm_key GLOB '* in' OR category IN (${FUNDING_CATEGORIES.map((name) => `'${name}'`).join()}))`;

function isOfOneCompany(key: string, category: Category): boolean {
  const query = `SELECT ${OF_ONE_COMPANY} FROM (SELECT ? AS norm_key, ? AS category)`;
  return sql<number>(query).pluck().get(key, category) === 1;
}

/** Those that count in the managed client's company. Of two for one merchant, the later in this order stands. */
const merchantsWhere = (condition: string) => `
  SELECT ${COLUMNS} FROM (
    SELECT ${COLUMNS} FROM merchant_categories WHERE source IS 'manual' OR NOT ${OF_ONE_COMPANY}
    UNION ALL SELECT ${COLUMNS} FROM shared_merchants WHERE company_uid = ${COMPANY}
  ) WHERE ${condition} ORDER BY iif(source IS 'manual', 2, ${OF_ONE_COMPANY}), updated_at`;

export function assertCategory(category: string): asserts category is Category {
  if (!isCategory(category)) throw new Error(`Unknown category: ${clip(category, 60)}`);
}

export function merchantOf(mcId: number, key: string): MerchantRow | null {
  return sql<MerchantRow>(merchantsWhere('norm_key = ?')).all(mcId, key).at(-1) ?? null;
}

/** All of them as they are stored, by their key. */
export function storedMerchants(mcId: number): Map<string, MerchantRow> {
  return indexBy(sql<MerchantRow>(merchantsWhere('TRUE')).all(mcId), (row) => row.norm_key);
}

/**
 * For a pass over many transactions, by `categoryKeyOf`. An income under a plain key was learnt from money in, unless it is what the
 * counterparty's profile says that it lives on: a yacht's company also lends money.
 */
export function knownMerchants(mcId: number): Map<string, MerchantRow> {
  const stored = storedMerchants(mcId);
  const received = [...stored].filter(
    ([, { category, source }]) => source !== 'counterparty' && isOneOf(category, NOT_SPENDING),
  );
  return new Map([...received.map(([key, row]) => [directedKey(key, 'in', stored), row] as const), ...stored]);
}

export function getCached(mcId: number, key: string): string | null {
  return merchantOf(mcId, key)?.category ?? null;
}

export function getManualMerchant(mcId: number, key: string): string | null {
  const row = merchantOf(mcId, key);
  return row?.source === 'manual' ? row.category : null;
}

/** Takes what a colleague has shared. */
export function takeSharedMerchant(
  companyUid: string,
  key: string,
  { category, source, updated_at = null }: JsonRecord,
): void {
  if (!key || !isCategory(category)) return;
  sql(`
    INSERT INTO shared_merchants (company_uid, ${COLUMNS})
    VALUES (@companyUid, @key, @category, @source, coalesce(@updatedAt, CURRENT_TIMESTAMP))
    ON CONFLICT DO UPDATE SET category = excluded.category, source = excluded.source, updated_at = excluded.updated_at
    WHERE excluded.source IS 'manual' OR source IS NOT 'manual'
  `).run({ companyUid, key, category, source: textOrNull(source), updatedAt: textOrNull(updated_at) });
}

/** The model's answer never replaces a person's choice, which may have been made while the model was thinking. */
export function setCached(key: string, category: Category, source: 'ai' | 'manual'): void {
  // The person has seen what colleagues chose, whose clocks may be ahead.
  if (source === 'manual') sql('DELETE FROM shared_merchants WHERE norm_key = ?').run(key);
  sql(`
    INSERT INTO merchant_categories (norm_key, category, source) VALUES (?, ?, ?)
    ON CONFLICT (norm_key) DO UPDATE
    SET category = excluded.category, source = excluded.source, updated_at = CURRENT_TIMESTAMP
    WHERE excluded.source = 'manual' OR source IS NOT 'manual'
  `).run(key, category, source);
}

/** Keeps what the model has answered for a merchant of the company. */
export function learnMerchant(mcId: number, key: string, category: Category): void {
  const company = sql<string>(`SELECT ${COMPANY}`).pluck().get(mcId);
  if (company && isOfOneCompany(key, category)) {
    takeSharedMerchant(company, key, { category, source: 'ai' });
    return;
  }
  // Else the company's funding of it, as it was taken for before, would still come first.
  sql("DELETE FROM shared_merchants WHERE company_uid = ? AND norm_key = ? AND source IS NOT 'manual'").run(
    company,
    key,
  );
  setCached(key, category, 'ai');
}

/** Most serve every company on this device, so they stay as long as there is one. */
export function forgetMerchantsOnceEmpty(): void {
  for (const table of ['merchant_categories', 'shared_merchants']) {
    sql(`DELETE FROM ${table} WHERE NOT EXISTS (SELECT 1 FROM managed_clients)`).run();
  }
}

/**
 * What a counterparty's profile suggests counts only for a merchant that has no category yet. Of somebody who was paid back, the
 * profile may tell only what for.
 */
export function learnFromCounterparty(name: string | null, category: Category): void {
  const key = normString(name);
  if (!key || isOfOneCompany(key, category)) return;
  sql(`
    INSERT OR IGNORE INTO merchant_categories (norm_key, category, source) SELECT @key, @category, 'counterparty'
    WHERE NOT EXISTS (SELECT 1 FROM merchant_categories WHERE norm_key = @key || ' back')
  `).run({ key, category });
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
