/** The company's shared data in a form that is the same everywhere: one line for each thing, with no local ids. */
import { NEXT_YEAR } from './belongings';
import type { Mac } from './mac';

/** By name, such as "category 1004" or "link INV-1 1004". */
export type Facts = Map<string, string>;

/** People add and link the papers alone. A payslip's document and its link follow from paying it. */
const DOCUMENT = "CASE WHEN invoice_number GLOB 'INV-*' THEN '' ELSE 'filed ' END";

/** What everybody gets in a month. */
const FIGURES = `(
  SELECT group_concat(employee_name || ' ' || (net_cents / 100), ', ' ORDER BY employee_name)
  FROM payroll_payslips JOIN payroll_contracts ON payroll_contracts.id = contract_id WHERE run_id = run.id
)`;

const QUERIES = [
  `SELECT 'note ' || substr(body, 1, instr(body, ':') - 1) || ' ' || transfer_id, body
   FROM transaction_notes WHERE deleted_at IS NULL`,
  `SELECT 'category ' || transfer_id, category FROM bank_transactions WHERE category_source = 'manual'`,
  `SELECT ${DOCUMENT} || 'document ' || invoice_number, 'held' FROM parsed_invoices`,
  `SELECT ${DOCUMENT} || 'link ' || invoice_number || ' ' || transfer_id, document_links.status
   FROM document_links JOIN parsed_invoices ON parsed_invoices.id = invoice_id`,
  `SELECT 'payment ' || reference || ' ' || idempotency_key, status FROM outgoing_payments`,
  `SELECT 'payslip ' || ref, 'held' FROM payroll_payslips WHERE ref NOTNULL`,
  `SELECT 'transaction ' || transfer_id, data ->> 'amount' FROM bank_transactions`,
  `SELECT 'budget ' || qzid, body ->> 'annual_minor' FROM budget_v2_lines WHERE fiscal_year = ${NEXT_YEAR}`,
  `SELECT 'order ' || (body ->> '$.lines[0].text'), body ->> 'est_minor' FROM prov_orders WHERE deleted_at IS NULL`,
  `SELECT 'progress of order ' || (body ->> '$.lines[0].text'),
     state || ' ' || coalesce(body ->> '$.lines[0].received_milli', 0)
   FROM prov_orders WHERE deleted_at IS NULL`,
  `SELECT 'receipt ' || qzid, order_qzid FROM prov_receipts`,
  `SELECT 'stock move ' || qzid, body ->> 'qty_milli' FROM prov_moves`,
  `SELECT 'card ' || key, atom FROM company_cards, json_each(card, '$.contact')
   WHERE key IN ('phone', 'website') AND atom NOTNULL`,
  `SELECT 'asset ' || key, atom FROM records, json_each(body) WHERE kind = 'asset' AND deleted_at IS NULL`,
  `SELECT 'pay item ' || label || ' amount', CAST(amount AS INTEGER) FROM payroll_pay_items`,
  `SELECT 'pay item ' || label || ' notes', notes FROM payroll_pay_items WHERE notes NOTNULL`,
  `SELECT 'pay ' || period, ${FIGURES} FROM payroll_runs AS run`,
  `SELECT 'approved pay ' || period, ${FIGURES} FROM payroll_runs AS run WHERE status = 'approved'`,
  `SELECT 'address ' || (value ->> 'address'), 'held' FROM company_cards, json_each(card, '$.addresses.list')`,
];

/** Things of one name are put side by side. */
export function gather(things: Iterable<readonly [name: string, value: unknown]>): Facts {
  const facts: Facts = new Map();
  for (const [name, value] of things) {
    const held = facts.get(name);
    facts.set(name, held === undefined ? String(value) : `${held} and again ${value}`);
  }
  return facts;
}

/** A thing that is held twice shows both values, and so differs from every value that was written. */
export function factsOf(mac: Mac): Facts {
  return gather(mac.pairs(QUERIES.join(' UNION ALL ')));
}
