/** The bank's copy of a document never crowds out a better one that a person supplied. */
import { sql } from '#core/store/db';
import { daysBetween } from '#shared/days';
import { round6 } from '#shared/money';
import { normInvoiceNo } from '#shared/papers/invoice-numbers';
import { supplierKey } from '#shared/supplier-names';
import { oneOf } from '#shared/values';
import { isPaidTogether, type PaidSum } from '../as-paid';
import { linkDocument } from '../links';
import { otherPrimaryOn, RETIRED_DOCUMENTS } from '../links/lists';
import { type DocumentRow, documentRow, type LinkRole, type LinkRow } from '../rows';

type Invoice = Pick<DocumentRow, 'vendor_name' | 'total' | 'currency' | 'invoice_number' | 'issue_date'>;
type BankPrimary = Pick<LinkRow, 'invoice_id' | 'transfer_id'> &
  Invoice & {
    /** Whether it has been read, and is the invoice itself. */
    isInvoice: number;
    paid_on: string | null;
  };
type UnlinkedDocument = Pick<DocumentRow, 'id' | 'document_type'> & Invoice & { total: number };

/** From the day of the invoice, in days. Later, a payment may be for the next month's. */
const PAID = { earliest: 0, latest: 31 };
/** Where both name one number, that can only be of another year. */
const NUMBERED_PAID = { earliest: -31, latest: 150 };

const BANK_PRIMARIES = `
  SELECT link.invoice_id, link.transfer_id, doc.vendor_name, doc.total, doc.currency, doc.invoice_number, doc.issue_date,
    doc.vision_parsed_at IS NOT NULL AND doc.document_type = 'invoice' AS isInvoice,
    (SELECT date FROM bank_transactions WHERE (managed_client_id, transfer_id) = (@mcId, link.transfer_id)) AS paid_on
  FROM document_links AS link
  CROSS JOIN parsed_invoices AS doc INDEXED BY idx_parsed_invoices_from_bank ON doc.id = link.invoice_id
  WHERE link.managed_client_id = @mcId AND link.status = 'active' AND link.role IN ('invoice', 'receipt')
    AND doc.source = 'bank_attachment'`;

function chainRoleFor(documentType: string | null | undefined): LinkRole {
  return oneOf(documentType, ['proforma', 'receipt', 'credit_note', 'invoice', 'payslip']) ?? 'other';
}

function relink(mcId: number, transferId: string, invoiceId: number, role: LinkRole): boolean {
  return linkDocument(invoiceId, transferId, { role, by: 'auto', force: true, txnMc: mcId }).ok;
}

/** Whether the payment is large enough for the bank's document and the others on it, so that it repeats none of them. */
function isPaidBesideOthers(mcId: number, transferId: string, invoiceId: number): boolean {
  const sums = sql<PaidSum>(`
    SELECT coalesce(link.allocated_amount, doc.total) AS total, coalesce(link.allocated_currency, doc.currency) AS currency,
      txn.amount AS paid, txn.currency AS paid_in, txn.date AS paid_on
    FROM parsed_invoices AS doc
    LEFT JOIN document_links AS link ON link.invoice_id = doc.id AND link.managed_client_id = @mcId
      AND link.transfer_id = @transferId AND link.status = 'active'
    LEFT JOIN bank_transactions AS txn ON txn.managed_client_id = @mcId AND txn.transfer_id = @transferId
    WHERE doc.id = @invoiceId OR doc.id IN (
      SELECT invoice_id FROM document_links WHERE managed_client_id = @mcId AND transfer_id = @transferId
        AND status = 'active' AND role IN ('invoice', 'receipt')
    )
  `).all({ mcId, transferId, invoiceId });
  return isPaidTogether(sums);
}

export function roleRespectingPrimary(mcId: number, transferId: string, invoiceId: number, wanted: LinkRole): LinkRole {
  const isPrimary = wanted === 'invoice' || wanted === 'receipt';
  const isCopy =
    isPrimary &&
    otherPrimaryOn(mcId, transferId, invoiceId) !== null &&
    !isPaidBesideOthers(mcId, transferId, invoiceId);
  return isCopy ? 'payment_proof' : wanted;
}

/** For a bank document that has just been read, and so has a type of its own. */
export function relinkByType(mcId: number, transferId: string, invoiceId: number): void {
  const wanted = chainRoleFor(documentRow(invoiceId)?.document_type);
  relink(mcId, transferId, invoiceId, roleRespectingPrimary(mcId, transferId, invoiceId, wanted));
}

/** Makes a payment proof of each bank copy that stands beside another channel's primary. Answers how many. */
export function demoteDuplicateBankPrimaries(mcId: number, onlyTransferId?: string | null): number {
  // Naming the bank's document has it found first. Few payments have one, and the others' documents are then not read.
  const beside = sql<BankPrimary>(`${BANK_PRIMARIES} ${onlyTransferId ? 'AND link.transfer_id = @onlyTransferId' : ''}
    AND EXISTS (
      SELECT 1 FROM document_links AS other JOIN parsed_invoices AS supplied ON supplied.id = other.invoice_id
      WHERE other.managed_client_id = link.managed_client_id AND other.transfer_id = link.transfer_id
        AND other.invoice_id <> doc.id AND other.status = 'active' AND other.role IN ('invoice', 'receipt') AND supplied.source IS NOT 'bank_attachment'
    )
      AND link.created_by <> 'manual'
  `).all({ mcId, onlyTransferId });
  const crowding = beside.filter((link) => !isPaidBesideOthers(mcId, link.transfer_id, link.invoice_id));
  for (const link of crowding) relink(mcId, link.transfer_id, link.invoice_id, 'payment_proof');
  return crowding.length;
}

/** The bank holds the invoice itself, or a slip of its payment. */
function isOfItsDay({ isInvoice, issue_date, paid_on }: BankPrimary, issued: string, isNumbered: boolean): boolean {
  if (isInvoice && issue_date && (issue_date === issued || !isNumbered)) return issue_date === issued;
  const { earliest, latest } = isNumbered ? NUMBERED_PAID : PAID;
  const delay = daysBetween(issued, paid_on ?? '');
  return delay >= earliest && delay <= latest;
}

/** A supplier's monthly invoices often have one total, and then only their numbers and days tell them apart. */
function mayBeTwins(copy: BankPrimary, doc: UnlinkedDocument): boolean {
  const numbers = [copy, doc].map((each) => normInvoiceNo(each.invoice_number)).filter(Boolean);
  const currencies = [copy, doc].map(({ currency }) => currency).filter(Boolean);
  const difference = Math.abs(Math.abs(doc.total) - Math.abs(copy.total ?? 0));
  const isNumbered = numbers.length === 2;
  return (
    round6(difference) <= 0.01 &&
    [numbers, currencies].every((known) => new Set(known).size <= 1) &&
    (doc.issue_date ? isOfItsDay(copy, doc.issue_date, isNumbered) : isNumbered)
  );
}

/**
 * Puts an unlinked document of the same supplier and total back in front of the bank's copy. Answers how many.
 * A pro forma or a credit note cannot stand in for the invoice, and would leave the payment undocumented.
 */
export function restoreUnlinkedTwins(mcId: number): number {
  const copies = sql<BankPrimary>(BANK_PRIMARIES).all({ mcId });
  if (copies.length === 0) return 0;
  const unlinked = sql<UnlinkedDocument>(`
    SELECT id, document_type, vendor_name, invoice_number, issue_date, total, currency FROM parsed_invoices AS doc
    WHERE managed_client_id = ? AND source IS NOT 'bank_attachment' AND linked_transfer_id IS NULL AND total IS NOT NULL
      AND NOT EXISTS (SELECT 1 FROM document_links WHERE invoice_id = doc.id AND status = 'active')
      AND id NOT IN (${RETIRED_DOCUMENTS}) AND linked_by IS NOT 'dismissed'
      AND coalesce(document_type, '') NOT IN ('proforma', 'credit_note')
    ORDER BY coalesce(invoice_number, '') = '', id DESC
  `).all(mcId);
  const byVendor = Map.groupBy(unlinked, ({ vendor_name }) => supplierKey(vendor_name));
  const taken = new Set<number>();

  for (const copy of copies) {
    const { total, transfer_id: transferId, invoice_id: copyId } = copy;
    const vendor = supplierKey(copy.vendor_name);
    if (!vendor || total === null) continue;
    const twin = byVendor.get(vendor)?.find((doc) => !taken.has(doc.id) && mayBeTwins(copy, doc));
    if (!twin || otherPrimaryOn(mcId, transferId, copyId) !== null) continue;
    const role = chainRoleFor(twin.document_type);
    if (!relink(mcId, transferId, twin.id, role === 'other' ? 'invoice' : role)) continue;
    relink(mcId, transferId, copyId, 'payment_proof');
    taken.add(twin.id);
  }
  return taken.size;
}
