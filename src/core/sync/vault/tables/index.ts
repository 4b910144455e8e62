/** What the vault asks about a table: its spec, its columns, and whether the sync log carries it instead. */
import { perRun } from '#core/base/lifecycle';
import { sql } from '#core/store/db';
import { SPECS, type TableSpec } from './specs';
import { VIRTUAL } from './virtual';

export const DOCUMENTS = 'parsed_invoices';

/** Every device rebuilds these from its ledger. */
export const DERIVED_TABLES: ReadonlySet<string> = new Set(['internal_transfers']);

/** With the log on, these come from the vault only once, as history. Each is listed with the types that carry it. */
const LOG_TABLES: Readonly<Record<string, readonly string[]>> = {
  bank_transactions: ['txn', 'rec.category'],
  bank_wallets: ['account', 'card'],
  transaction_notes: ['rec.note'],
  budget_plans: ['rec.budget'],
  budget_v2_plans: ['rec.budget'],
  budget_v2_lines: ['rec.budget_line'],
  budget_v2_versions: ['rec.budget_version'],
  budget_v2_moves: ['rec.budget_move'],
  budget_v2_periods: ['rec.period'],
  budget_v2_allocs: ['rec.alloc'],
  budget_v2_apa: ['apa.charter'],
  budget_v2_reserve: ['rec.reserve'],
  prov_items: ['prov.item'],
  prov_locations: ['prov.location'],
  prov_suppliers: ['prov.supplier'],
  prov_orders: ['prov.order'],
  prov_quotes: ['prov.quote'],
  prov_receipts: ['prov.receipt'],
  prov_moves: ['prov.move'],
  prov_counts: ['prov.count'],
  records: ['rec.<kind>'],
  parsed_invoices: ['doc'],
  document_links: ['doc', 'rec.link'],
  document_decisions: ['doc'],
  hosted_documents: ['doc'],
  external_receipts: ['rec.expense'],
  vessel_positions: ['vessel.position'],
};

/** What the reader and the checks found in a document. These travel through the vault even when the log is on. */
export const READING_COLUMNS: readonly string[] = `
  parsed_json vendor_name invoice_number issue_date due_date total currency document_type confidence parsed_at notes
  supplier_vat_id supplier_country buyer_vat_id buyer_country vat_amount vat_rate vat_scheme subtotal
  vision_parsed_at reader_version ai_check_status ai_confidence ai_discrepancies ai_checked_at strict_checked_at
  vat_claimable vat_claimable_eligible vat_claimable_currency vat_claim_status vat_claim_flags vat_claim_reason
  vat_claim_kb_version fiscal_valid fiscal_confidence fiscal_flags fiscal_checked_at fiscal_verdict fiscal_checks
  fiscal_rules_version`
  .trim()
  .split(/\s+/);

const knownColumns = perRun(() => new Map<string, ReadonlySet<string>>());

export function specOf(table: string): TableSpec | undefined {
  return SPECS.find((spec) => spec.table === table);
}

function logCarries(table: string): boolean {
  return Object.hasOwn(LOG_TABLES, table);
}

export function vaultCarries(table: string): boolean {
  return !logCarries(table);
}

/** The columns that the vault carries of a table that is otherwise the log's. */
export function vaultColumnsOf(table: string): readonly string[] | null {
  return table === DOCUMENTS ? READING_COLUMNS : null;
}

/** Empty for a table that does not exist. */
export function columnsOf(table: string): ReadonlySet<string> {
  let columns = knownColumns().get(table);
  if (!columns) {
    const virtual = VIRTUAL.get(table);
    columns = new Set(virtual?.columns ?? sql<string>('SELECT name FROM pragma_table_info(?)').pluck().all(table));
    knownColumns().set(table, columns);
  }
  return columns;
}

/** Ids as an SQL list. That of no ids matches nothing. */
export function inList(ids: readonly number[]): string {
  return ids.map(Math.trunc).join(',') || '-1';
}
