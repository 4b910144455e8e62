/** What the rules make of the transactions that have no category yet, and which merchants they leave to the model. */
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { holderOf } from '#core/store/own-transfers';
import { type CategorySource, STATION_SOURCE } from '#shared/categories';
import { getUncategorized, type KeyedTransaction } from '../transactions';
import { invoiceVendors, knownMerchants, type MerchantRow } from './merchants';
import { type MerchantItem, merchantItem } from './prompt';
import {
  categoryKeyOf,
  chartererTest,
  goesBack,
  isDepositLeft,
  isWages,
  merchantKeyOf,
  stationOf,
  structuralCategory,
} from './rules';

interface Verdict {
  category: string;
  source: CategorySource;
}

export type DecidedRow = Verdict & { key: string };

/** A row that only the model can decide. */
export interface OpenRow {
  key: string;
  merchant: MerchantItem;
  goesBack: boolean;
}

/** What a charterer gets back, such as the rest of an advance, was never earned and is no cost. */
export const CHARTER_BACK: Verdict = { category: 'Charter & revenue', source: 'structural' };

const WAGES: Verdict = { category: 'Payroll & crew', source: 'rule' };

export const ROWS_PER_READ = 5000;

interface Known {
  own: ReturnType<typeof holderOf>;
  vendors: Map<string, string>;
  merchants: Map<string, MerchantRow>;
  isCharterer(name: string): boolean;
}

/**
 * Who has sent what a person or the company's own invoice has filed as a charter's, or a deposit. One that comes from somebody who was
 * paid before is rather the company's own, given back.
 */
function charterPayers(mcId: number): string[] {
  const scope = scopeSql(mcId);
  const received = sql<{ name: string; narrative: string | null; reference: string | null; isFiled: number }>(`
    WITH line AS (
      SELECT iif(json_valid(data), data ->> 'partnerName', NULL) AS name, * FROM bank_transactions WHERE ${scope.sql}
    ), payee AS (SELECT name, min(date) AS since FROM line WHERE direction = 'out' GROUP BY name)
    SELECT DISTINCT name, data ->> 'narrative' AS narrative, data ->> 'reference' AS reference,
      category IS 'Charter & revenue' AND category_source IN ('manual', 'invoice') AS isFiled
    FROM line LEFT JOIN payee USING (name)
    WHERE direction = 'in' AND name <> ''
      AND (isFiled OR (coalesce(category, 'Other') = 'Other' AND date <= coalesce(since, date)))
  `).all(...scope.args);
  return received.flatMap(({ name, isFiled, ...words }) => (isFiled || isDepositLeft(words) ? name : []));
}

/** Tells who has chartered the yacht. */
export function chartererOf(mcId: number, merchants: ReadonlyMap<string, MerchantRow>): (name: string) => boolean {
  return chartererTest(merchants, () => charterPayers(mcId));
}

/** The category, or else the merchant to ask about. */
function decide(
  { key: transfer, txn }: KeyedTransaction,
  { own, vendors, merchants, isCharterer }: Known,
): Verdict | MerchantItem {
  const vendor = vendors.get(transfer);
  const structural = structuralCategory(txn, { ...own, vendor });
  if (structural) return { category: structural, source: 'structural' };
  const name = merchantKeyOf(txn, vendor);
  if (!name) return { category: 'Other', source: 'structural' };
  if (goesBack(txn, vendor) && isCharterer(txn.merchant || txn.partnerName || name)) return CHARTER_BACK;
  const key = categoryKeyOf(txn, vendor, merchants);
  const known = merchants.get(key);
  if (known?.source !== 'manual') {
    if (isWages(txn, vendor)) return WAGES;
    const station = !vendor && txn.direction === 'out' ? stationOf(txn) : null;
    if (station) return { category: station.category, source: STATION_SOURCE };
  }
  return known ? { category: known.category, source: 'cache' } : merchantItem(key, txn, vendor);
}

export function sortUncategorized(mcId: number, offset = 0): { decided: DecidedRow[]; open: OpenRow[] } {
  const rows = getUncategorized(mcId, ROWS_PER_READ, offset);
  if (rows.length === 0) return { decided: [], open: [] };
  const merchants = knownMerchants(mcId);
  const isCharterer = chartererOf(mcId, merchants);
  const known = { own: holderOf(mcId), vendors: invoiceVendors(mcId), merchants, isCharterer };
  const decided: DecidedRow[] = [];
  const open: OpenRow[] = [];
  for (const row of rows) {
    const { key, txn } = row;
    const verdict = decide(row, known);
    if ('category' in verdict) decided.push({ key, ...verdict });
    else open.push({ key, merchant: verdict, goesBack: goesBack(txn, known.vendors.get(key)) });
  }
  return { decided, open };
}
