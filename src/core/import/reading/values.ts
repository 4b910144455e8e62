/** What the cells of an export say: its dates and amounts as a whole, a document's kind, and how it was paid. */
import type { DateDetection, DecimalDetection, ImportDocumentType, PaidWith } from '#shared/import/lines';
import type { ColumnMapping, DateOrder, DocumentSide, ImportField, Platform } from '#shared/import/platforms';
import { stripAccents } from '#shared/text';
import { detectDecimal } from './amounts';
import { detectDateOrder } from './dates';
import { isBlankCell } from './headers';

type Row = readonly string[];

/** The cell's text, trimmed; empty for a column that the row does not have. */
export function cell(row: Row, column: number | undefined): string {
  return column === undefined ? '' : (row[column]?.trim() ?? '');
}

/** How a file writes its dates and amounts. All of its rows are heard, documents or not. */
export function detectFor(
  rows: readonly Row[],
  mapping: ColumnMapping,
  hint: DateOrder,
): { date: DateDetection; decimal: DecimalDetection } {
  const valuesOf = (fields: ImportField[]) =>
    fields.flatMap((field) => rows.map((row) => cell(row, mapping[field])).filter(Boolean));
  return {
    date: detectDateOrder(valuesOf(['date', 'dueDate']), hint),
    decimal: detectDecimal(valuesOf(['total', 'net', 'vat'])),
  };
}

const SALES_WORDS =
  /\b(accrec|accreccredit|sales?|customer|income|revenue|money in|in|emessa|vendita|ventes?|verkauf|ausgangsrechnung|emitida|ventas?|izlazni|prodaja)\b/;
const PURCHASE_WORDS =
  /\b(accpay|accpaycredit|bills?|purchases?|expenses?|supplier|vendor|costs?|spend|spent|money out|check|cheque|out|acquisto|achats?|einkauf|eingangsrechnung|recibida|compras?|ulazni|nabava)\b/;
/** In English, Italian, French, German, Spanish and Croatian, without accents, as are the two below. */
const CREDIT_WORDS = /credit|refund|return|\bavoir\b|gutschrift|storno|\babono\b|rectificativa|odobrenje|povrat/;
const RECEIPT_WORDS =
  /receipt|expense|check|cheque|cash|scontrino|ricevuta|\brecu\b|\bticket\b|quittung|kassenbon|\brecibo\b|paragon/;
const INVOICE_WORDS = /invoice|bill|accpay|accrec|fattura|parcella|factur|rechnung|racun/;
const QUICKBOOKS_SALES = ['invoice', 'sales receipt', 'payment', 'deposit'];

function sideOf(type: string, platform: Platform): DocumentSide | null {
  if (SALES_WORDS.test(type)) return 'sales';
  if (PURCHASE_WORDS.test(type)) return 'purchase';
  if (platform !== 'quickbooks') return null;
  if (QUICKBOOKS_SALES.includes(type)) return 'sales';
  return /credit card credit|vendor credit/.test(type) ? 'purchase' : null;
}

/** Whether words on a document call it a credit note. */
export function saysCredit(written: string): boolean {
  const text = stripAccents(written.toLowerCase());
  return CREDIT_WORDS.test(text) && !/credit card|kredit/.test(text);
}

/** Null for what the type does not say. */
export function kindOfType(
  written: string,
  platform: Platform,
): { side: DocumentSide | null; docType: ImportDocumentType | null } {
  const type = stripAccents(written.trim().toLowerCase());
  if (!type) return { side: null, docType: null };
  const side = sideOf(type, platform);
  if (CREDIT_WORDS.test(type) && !/credit card (expense|charge|payment)/.test(type)) {
    return { side, docType: 'credit_note' };
  }
  if (/pro[ -]?forma|predracun/.test(type)) return { side, docType: 'proforma' };
  if (RECEIPT_WORDS.test(type)) return { side, docType: 'receipt' };
  if (INVOICE_WORDS.test(type)) return { side, docType: 'invoice' };
  return { side, docType: side ? null : 'other' };
}

const CASH_WORDS = ['cash', 'petty', 'gotovina', 'bargeld', 'efectivo', 'espèces', 'especes', 'contanti'];

export function paidWithOf(written: string): PaidWith | null {
  const method = written.trim().toLowerCase();
  if (method.split(/[^\p{L}\p{N}_]+/u).some((word) => CASH_WORDS.includes(word))) return 'cash';
  if (/own money|personal|out of pocket|reimburs|employee paid/.test(method)) return 'own';
  // A "SEPA credit transfer" is not paid by card.
  if (/transfer|sepa|wire|iban|swift/.test(method)) return 'bank';
  if (/card|visa|mastercard|amex|debit|credit/.test(method)) return 'card';
  return method.includes('bank') ? 'bank' : null;
}

/** What QuickBooks lists among the bills. Taken for a receipt, a bill's payment would leave the bill itself unpaid. */
const NO_DOCUMENT = /^(bill payment \(|bill pmt|purchase order)/i;

/** Not a blank row, a payment or an order, a sum under the lines, or one with neither a date nor an amount. */
export function isDocumentRow(row: Row, { date, total, net, type }: ColumnMapping): boolean {
  const first = row.find((each) => !isBlankCell(each));
  if (first === undefined || NO_DOCUMENT.test(cell(row, type))) return false;
  if (/\d/.test(cell(row, date))) return true;
  if (/^(total[es]?|totaal|grand total|subtotal|sum(me|a)?|gesamt|(sve)?ukupno)\b/.test(first.trim().toLowerCase()))
    return false;
  return cell(row, total) !== '' || cell(row, net) !== '';
}
