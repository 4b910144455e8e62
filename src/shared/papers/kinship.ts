/**
 * The one answer to "are these two papers one?". Folding, the guard before paying, VAT and the budget all ask `kinshipOf`, and each
 * decides what follows: only what is surely `one` is joined by itself.
 */
import { hasDayShape } from '#shared/days';
import { toCents } from '#shared/money';
import { isOneSupplier, supplierKey } from '#shared/supplier-names';
import { isOneOf, parseJson, record, text } from '#shared/values';
import { differByAddition, firstInvoiceNo, normInvoiceNo, TELLING_NUMBER } from './invoice-numbers';
import { isOneTaxNumber, normTaxId } from './tax-numbers';

interface SupplierFacts {
  vendor_name: string | null;
  supplier_vat_id: string | null;
}

/** What tells one invoice from another. */
export interface InvoiceFacts extends SupplierFacts {
  document_type: string | null;
  invoice_number: string | null;
  issue_date: string | null;
  total: number | null;
  currency: string | null;
  /** Its reading, which may tell what the others lack. */
  parsed_json?: string;
}

/** What one paper is to another of its supplier. */
export type Kinship =
  /** They say the same, to the number. */
  | 'one'
  /** Of one day and sum. A reader may have missed a digit, since two invoices hardly ever are. */
  | 'alike'
  /** The number of one says that it corrects the other. */
  | 'corrected'
  /**
   * Under one number, or that with a mere addition, but of another day or sum: a reminder, an instalment, an invoice written anew or for
   * extras, or the next bill under a contract's number.
   */
  | 'numbered'
  /** A pro forma and what came after it. */
  | 'ahead';

const SHORTEST_TAX_ID = 5;
const SHORTEST_NAME = 3;
const SHORTEST_SLIP_NUMBER = 3;

/** Either may lack the tax number, as on a photograph that shows half of the slip. */
export function areOfOneSupplier(one: SupplierFacts, other: SupplierFacts): boolean {
  if (normTaxId(one.supplier_vat_id) && normTaxId(other.supplier_vat_id))
    return isOneTaxNumber(one.supplier_vat_id, other.supplier_vat_id);
  return isOneSupplier(one.vendor_name, other.vendor_name);
}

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
function identityOf(paper: InvoiceFacts) {
  const reading = record(parseJson(paper.parsed_json));
  const vendor = record(reading.vendor);
  const number = normInvoiceNo(paper.invoice_number || reading.invoiceNumber);
  const currency = text(paper.currency || reading.currency).toUpperCase();
  const date = paper.issue_date || reading.issueDate;
  if (typeof paper.total !== 'number' || !isTellingNumber(number, paper) || !currency || !hasDayShape(date))
    return null;
  return {
    invoice: [number, toCents(Math.abs(paper.total)), currency, date, kindOf(paper)].join('|'),
    taxId: normTaxId(text(paper.supplier_vat_id || vendor.vatId)),
    name: supplierKey(text(paper.vendor_name || vendor.name)),
  };
}

export function contentKey(paper: InvoiceFacts): string | null {
  const identity = identityOf(paper);
  return identity && identity.taxId.length >= SHORTEST_TAX_ID ? `${identity.taxId}|${identity.invoice}` : null;
}

export function nameKey(paper: InvoiceFacts): string | null {
  const identity = identityOf(paper);
  return identity && identity.name.length >= SHORTEST_NAME ? `name:${identity.name}|${identity.invoice}` : null;
}

/** Whether they are papers of one invoice, and so are folded into one document. */
export function areOneInvoice(one: InvoiceFacts, other: InvoiceFacts): boolean {
  // Most differ in that, which takes the least to see.
  if (Math.abs(one.total ?? 0) !== Math.abs(other.total ?? 0)) return false;
  return [contentKey, nameKey].some((keyOf) => keyOf(one) !== null && keyOf(one) === keyOf(other));
}

function isProformaOf(one: InvoiceFacts, final: InvoiceFacts): boolean {
  const isBefore = !one.issue_date || !final.issue_date || one.issue_date <= final.issue_date;
  return one.document_type === 'proforma' && final.document_type !== 'proforma' && isBefore;
}

/**
 * Tills number their slips, and two of one sum are two tickets or taxis. Of one slip, a photograph may show the till before the number,
 * as in "T3-0917", and another not.
 */
function areTwoSlips(one: InvoiceFacts, other: InvoiceFacts): boolean {
  const [number = '', longer = ''] = [one, other]
    .map((paper) => (paper.document_type === 'receipt' ? normInvoiceNo(paper.invoice_number) : ''))
    .sort((first, second) => first.length - second.length);
  return number !== '' && number !== longer && !(number.length >= TELLING_NUMBER && longer.includes(number));
}

export function kinshipOf(one: InvoiceFacts, other: InvoiceFacts): Kinship | null {
  if (areOneInvoice(one, other)) return 'one';
  // A credit note may be over the very sum that it takes back.
  if ([one, other].filter(({ document_type: type }) => type === 'credit_note').length === 1) return null;
  const isOfSum = Boolean(one.total) && one.total === other.total && one.currency === other.currency;
  const isOfDay = isOfSum && one.issue_date === other.issue_date;
  const number = firstInvoiceNo(one.invoice_number);
  const isOfNumber = number !== '' && number === firstInvoiceNo(other.invoice_number);
  if (!areOfOneSupplier(one, other)) {
    // An invoice may show a trading name beside the firm's, and each scan be read under another.
    const areTwo = normTaxId(one.supplier_vat_id) && normTaxId(other.supplier_vat_id);
    return isOfDay && isOfNumber && number.length >= TELLING_NUMBER && !areTwo ? 'alike' : null;
  }
  if (isProformaOf(one, other) || isProformaOf(other, one)) return 'ahead';
  if (isOfNumber && normInvoiceNo(one.invoice_number) !== normInvoiceNo(other.invoice_number)) return 'corrected';
  if (areTwoSlips(one, other)) return null;
  if (isOfDay) return 'alike';
  return isOfNumber || differByAddition(one.invoice_number, other.invoice_number) ? 'numbered' : null;
}
