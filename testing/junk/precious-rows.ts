import { sql } from '#core/store/db';

/** What the company's people would miss, without the columns that passes in the background fill. */
const PRECIOUS_ROWS = [
  'SELECT id, label, bank_url, tolvik_uid FROM managed_clients',
  'SELECT managed_client_id, transfer_id, amount FROM bank_transactions',
  'SELECT id, file_path FROM parsed_invoices',
  'SELECT id, invoice_id, transfer_id, role, allocated_amount FROM document_links',
  'SELECT note_id, body, deleted_at FROM transaction_notes',
  'SELECT id, status, amount FROM outgoing_payments',
  'SELECT * FROM saved_beneficiaries',
];

export function preciousRows(): string {
  return JSON.stringify(PRECIOUS_ROWS.map((query) => sql(query).all()));
}
