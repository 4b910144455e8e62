/** What says that two rows are the same document, and which of them to keep. */
import { isSha } from '#core/base/hash';
import { docKeyOf } from '#core/sharing/outbox/hooks/documents';
import { isOneTaxNumber } from '#core/vat/tax-numbers';
import { hasDayShape } from '#shared/days';
import { toCents } from '#shared/money';
import { normVendor } from '#shared/supplier-names';
import { isOneOf, parseJson, record, text } from '#shared/values';
import { normInvoiceNo } from '../invoice-numbers';
import { type DocumentRow, OPERATOR_SOURCES } from '../rows';

const PLACEHOLDER_NAMES = new Set([
  'UNKNOWN',
  'UNKNOWN SUPPLIER',
  'UNKNOWN VENDOR',
  'SUPPLIER',
  'VENDOR',
  'N A',
  'NA',
  'NONE',
  'NULL',
  'TBC',
]);

const SHORTEST_TAX_ID = 5;
const SHORTEST_NAME = 3;
const SHORTEST_SLIP_NUMBER = 3;

/** A VAT number gives the same key with and without its country letters. */
export function normTaxId(value: unknown): string {
  const compact = text(value)
    .replace(/[^A-Za-z0-9]/g, '')
    .toUpperCase();
  return /^[A-Z]{2}\d[A-Z0-9]{5,}$/.test(compact) ? compact.slice(2) : compact;
}

type SupplierFacts = Pick<DocumentRow, 'vendor_name' | 'supplier_vat_id'>;

/** Either may lack the tax number, as on a photograph that shows half of the slip. */
export function areOfOneSupplier(one: SupplierFacts, other: SupplierFacts): boolean {
  const [taxId, otherTaxId] = [one, other].map((paper) => normTaxId(paper.supplier_vat_id));
  if (taxId && otherTaxId) return isOneTaxNumber(one.supplier_vat_id, other.supplier_vat_id);
  const name = normVendor(one.vendor_name);
  return name !== '' && name === normVendor(other.vendor_name);
}

/** Why copies of one file are folded. They are one document, whatever anybody says. */
export const SAME_FILE = 'the same file';

/** What tells one invoice from another. */
export type InvoiceFacts = Pick<
  DocumentRow,
  'invoice_number' | 'issue_date' | 'total' | 'currency' | 'document_type' | 'vendor_name' | 'supplier_vat_id'
> &
  Partial<Pick<DocumentRow, 'parsed_json'>>;

/**
 * A till slip may be read as an invoice or a receipt, and a bad scan as neither. A reminder or a statement of account repeats an
 * invoice's facts.
 */
function kindOf({ document_type: type }: InvoiceFacts): string {
  return !type || isOneOf(type, ['invoice', 'receipt', 'unknown']) ? 'inv' : type;
}

/** Small suppliers begin each year with invoice 1. On a slip that may be the till or the table, and "n/a" is no number. */
function isTellingNumber(number: string, { document_type: type }: InvoiceFacts): boolean {
  return /[1-9]/.test(number) && (number.length >= SHORTEST_SLIP_NUMBER || type === 'invoice');
}

/**
 * The columns, with the reading standing in for those that are empty. Null when they cannot identify an invoice. The date
 * belongs to them: many suppliers number each year from 1, and bill the same sum each month.
 */
function invoiceFacts(row: InvoiceFacts) {
  const reading = record(parseJson(row.parsed_json));
  const vendor = record(reading.vendor);
  const number = normInvoiceNo(row.invoice_number || reading.invoiceNumber);
  const currency = text(row.currency || reading.currency).toUpperCase();
  const date = row.issue_date || reading.issueDate;
  if (typeof row.total !== 'number' || !isTellingNumber(number, row) || !currency || !hasDayShape(date)) return null;
  return {
    invoice: [number, toCents(Math.abs(row.total)), currency, date, kindOf(row)].join('|'),
    taxId: normTaxId(row.supplier_vat_id || vendor.vatId),
    name: normVendor(row.vendor_name || vendor.name),
  };
}

export function contentKey(row: InvoiceFacts): string | null {
  const facts = invoiceFacts(row);
  return facts && facts.taxId.length >= SHORTEST_TAX_ID ? `${facts.taxId}|${facts.invoice}` : null;
}

export function nameKey(row: InvoiceFacts): string | null {
  const facts = invoiceFacts(row);
  if (!facts || facts.name.length < SHORTEST_NAME || PLACEHOLDER_NAMES.has(facts.name)) return null;
  return `name:${facts.name}|${facts.invoice}`;
}

/** Whether they are papers of one invoice, and so are folded into one document. */
export function areOneInvoice(one: InvoiceFacts, other: InvoiceFacts): boolean {
  return [contentKey, nameKey].some((keyOf) => keyOf(one) !== null && keyOf(one) === keyOf(other));
}

/** The name by which the network service knows the document. */
export function networkDocRef(row: Pick<DocumentRow, 'capability_id' | 'file_hash'>): string | null {
  if (row.capability_id) return `doc:${row.capability_id}`;
  return row.file_hash ? `doc:pi:${row.file_hash}` : null;
}

function sourceRank({ source, external_ref: ref }: DocumentRow): number {
  if (ref?.startsWith('doc:')) return 0;
  if (isOneOf(source, [...OPERATOR_SOURCES, 'network'])) return 4;
  if (source === 'dext_csv') return 3;
  return source === 'bank_attachment' ? 2 : 1;
}

/**
 * Whatever brought a file here, it is from the network on every other device. So among files the hash decides: every device
 * then keeps the same copy, and hears of its changes. What has no file, such as the line of an export, is on this device alone.
 */
export function isBetterCopy(row: DocumentRow, than: DocumentRow): boolean {
  const hashOf = (copy: DocumentRow) => (isSha(docKeyOf(copy)) ? docKeyOf(copy) : '~');
  if (hashOf(row) !== hashOf(than)) return hashOf(row) < hashOf(than);
  const lead = sourceRank(row) - sourceRank(than);
  return lead === 0 ? String(row.vault_uid ?? row.id) < String(than.vault_uid ?? than.id) : lead > 0;
}
