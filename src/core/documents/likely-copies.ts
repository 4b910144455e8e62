/** Papers that may be of one purchase. Whoever pays one is told of what was paid for the others. */
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { addDays } from '#shared/days';
import { isAboutEstimate } from '#shared/document-kinds';
import { countedFrom, firstInvoiceNo, normInvoiceNo, withoutAddition } from '#shared/papers/invoice-numbers';
import { areOfOneSupplier, type InvoiceFacts, kinshipOf } from '#shared/papers/kinship';
import { isOneOf, text } from '#shared/values';
import { SEPARATE_DOCUMENTS } from './links/decisions';
import type { DocumentRow } from './rows';

type Paper = InvoiceFacts & Pick<DocumentRow, 'id' | 'subtotal'>;

/** A document, or a bill that has none yet. */
type PayablePaper = InvoiceFacts &
  Pick<DocumentRow, 'managed_client_id'> &
  Partial<Pick<DocumentRow, 'subtotal'>> & { id: number | null };

/** Days. Less than a year, after which many suppliers number anew. */
export const NUMBERED_WITHIN = 300;

/** A reminder is often read as "other". */
const PAYABLE_TYPES: readonly (string | null)[] = ['invoice', 'receipt', 'proforma', 'other'];

/** Whether its payment is matched to the invoice that took its place, or to the receipt that was called the final one. */
function hasFinal({ id, document_type: type }: Paper): boolean {
  const find = sql(`
    SELECT 1 FROM document_links AS own JOIN document_links AS final USING (managed_client_id, transfer_id)
    WHERE own.invoice_id = ? AND final.invoice_id <> own.invoice_id AND final.status = 'active'
      AND (final.role = 'invoice' OR own.status = 'superseded')
  `);
  return isOneOf(type, ['proforma', 'receipt']) && find.get(id) !== undefined;
}

const netOf = ({ subtotal, total }: Pick<PayablePaper, 'subtotal' | 'total'>) => subtotal ?? total;

/**
 * Suppliers who charged the wrong VAT, or any by mistake, often send the corrected invoice under another number. They do so before
 * they ask for the corrected sum again, as with the next month's fee.
 */
function isOfOtherVat(other: Paper, paper: PayablePaper, others: readonly Paper[]): boolean {
  const isOfNet = Boolean(netOf(paper)) && netOf(other) === netOf(paper) && other.currency === paper.currency;
  if (!isOfNet || other.total === paper.total) return false;
  const [first, corrected] = text(other.issue_date) < text(paper.issue_date) ? [other, paper] : [paper, other];
  const isBetween = (day: string) => text(first.issue_date) < day && day < text(corrected.issue_date);
  return !others.some(
    (next) => next.total === corrected.total && isBetween(text(next.issue_date)) && areOfOneSupplier(next, paper),
  );
}

/** Whether two papers may ask for the same money: as copies, or as an invoice with its correction, its pro forma or the till's slip. */
export function askForTheSame(one: InvoiceFacts, other: InvoiceFacts): boolean {
  if (!one.total || !other.total || one.currency !== other.currency) return false;
  const kinship = kinshipOf(one, other);
  if (kinship === 'ahead') return isAboutEstimate(one.total, other.total);
  return kinship !== null && kinship !== 'numbered';
}

/**
 * Whether they are two stages of one work, as "118" and "118-2" are once there is a "118-1". Without a third, one may as well be the other
 * written anew.
 */
function areStages(other: Paper, paper: PayablePaper, others: readonly Paper[]): boolean {
  const numberOf = (each: InvoiceFacts) => normInvoiceNo(each.invoice_number);
  if (numberOf(other) === numberOf(paper)) return false;
  const first = countedFrom(paper.invoice_number);
  const stages = others.filter((each) => countedFrom(each.invoice_number) === first && areOfOneSupplier(each, paper));
  return stages.includes(other) && new Set([paper, ...stages].map(numberOf)).size > 2;
}

function isLikelyCopy(other: Paper, paper: PayablePaper, others: readonly Paper[]): boolean {
  const kinship = kinshipOf(other, paper);
  // A deposit on a pro forma is of less.
  if (kinship === 'ahead') return other.document_type === 'proforma' || askForTheSame(other, paper);
  if (kinship === 'numbered' && areStages(other, paper, others)) return false;
  return kinship !== null || (areOfOneSupplier(other, paper) && isOfOtherVat(other, paper, others));
}

/**
 * Other papers that may be of the same purchase: a copy, a correction, a reminder, or the pro forma or slip beside its invoice. Only
 * a person can tell them from the next bill that bears a contract's number.
 */
export function likelyCopies(paper: PayablePaper) {
  const { id, managed_client_id, issue_date: date, document_type: type, total } = paper;
  if (!isOneOf(type, PAYABLE_TYPES)) return [];
  const scope = scopeSql(managed_client_id);
  const near = date ? [addDays(date, -NUMBERED_WITHIN), addDays(date, NUMBERED_WITHIN)] : ['', '~'];
  const number = firstInvoiceNo(withoutAddition(paper.invoice_number));
  // A number may have other marks between its letters.
  const likeNumber = number ? `%${[...number].join('%')}%` : null;
  const others = sql<Paper>(`
    SELECT id, document_type, invoice_number, issue_date, currency, total, subtotal, supplier_vat_id, vendor_name
    FROM parsed_invoices
    WHERE ${scope.sql} AND id IS NOT ? AND document_type IN (SELECT value FROM json_each(?))
      AND (issue_date BETWEEN ? AND ? OR issue_date IS NULL) AND id NOT IN (${SEPARATE_DOCUMENTS})
      AND (total = ? OR coalesce(subtotal, total) = ? OR document_type = 'proforma' OR invoice_number LIKE ?)
  `).all(...scope.args, id, JSON.stringify(PAYABLE_TYPES), ...near, total, netOf(paper), likeNumber);
  const copies = others.filter((other) => isLikelyCopy(other, paper, others) && !hasFinal(other));
  return copies.map((copy) => ({
    id: copy.id,
    number: copy.invoice_number,
    issued: copy.issue_date,
    isProforma: copy.document_type === 'proforma',
  }));
}
