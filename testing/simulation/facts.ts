/** A device's shared data in a form that is the same everywhere: one line for each thing, with no local ids. */
import type { Mac } from './mac';

/** By name, such as "category 1004" or "link INV-1 1004". */
export type Facts = Map<string, string>;

const QUERIES = [
  `SELECT 'note ' || substr(body, 1, instr(body, ':') - 1), transfer_id || ' ' || body
   FROM transaction_notes WHERE deleted_at IS NULL`,
  `SELECT 'category ' || transfer_id, category FROM bank_transactions WHERE category_source = 'manual'`,
  `SELECT 'document ' || invoice_number, 'held' FROM parsed_invoices`,
  `SELECT 'link ' || invoice_number || ' ' || transfer_id, status
   FROM document_links JOIN parsed_invoices ON parsed_invoices.id = invoice_id`,
  `SELECT 'payment ' || reference || ' ' || idempotency_key, status FROM outgoing_payments`,
  `SELECT 'transaction ' || transfer_id, data ->> 'amount' FROM bank_transactions`,
];

const ALL_FACTS = `WITH facts (name, value) AS (${QUERIES.join(' UNION ALL ')})
  SELECT name, group_concat(value, ' and again ') AS value FROM facts GROUP BY name`;

/** A thing that is held twice shows both values, and so differs from every value that was written. */
export function factsOf(mac: Mac): Facts {
  return new Map(mac.rows<{ name: string; value: string }>(ALL_FACTS).map(({ name, value }) => [name, value]));
}
