/** How much of a payment the papers that are matched to it leave for the one that is to be paid now. */
import { isSha } from '#core/base/hash';
import type { DocumentRow } from '#core/documents/rows';
import { docKeyOf } from '#core/sharing/outbox/hooks/documents';
import { sql } from '#core/store/db';
import { NEVER_PAID } from '#shared/document-kinds';
import { namesNumber, namesSibling, normInvoiceNo, TELLING_NUMBER } from '#shared/papers/invoice-numbers';
import { isOneOf, text } from '#shared/values';
import type { LedgerPayment } from '../ledger';
import { comeTo, restToPay } from '../rest';
import type { Paying } from '../same-invoice';

type PaperType = string | null | undefined;
export type Payee = Paying & { paperType: PaperType; issued?: string | null };
type MatchedPaper = Pick<LedgerPayment, 'amount' | 'currency'> &
  Pick<DocumentRow, 'document_type' | 'invoice_number' | 'content_sha256' | 'file_hash'>;

/**
 * The type of a `document` in SQL. A settlement counts as a statement: we write it ourselves of what a payroll company is owed, and that
 * may send an invoice for the same.
 */
export const PAPER_TYPE = `iif(document.id IN (SELECT document_id FROM payroll_settlements), 'statement', document_type)`;

function isInvoice(type: PaperType): boolean {
  return !isOneOf(type, ['receipt', 'proforma', ...NEVER_PAID]);
}

/**
 * Whether a payment for one paper can't have been for the wanted one, as the two are of different purchases. Two invoices are. A slip, a
 * pro forma, a contract or a supplier's statement may be of the same purchase as an invoice. A wanted pro forma is the first paper of its
 * purchase, so whatever else was paid is of another.
 */
export function isOfAnother(type: PaperType, wanted: PaperType): boolean {
  return wanted === 'proforma' || isInvoice(type) === isInvoice(wanted);
}

/**
 * Whether the paper is only a line of an imported list, whose own invoice may come later. What stands there as a number is often only that
 * of the line.
 */
function isMereLine(paper: MatchedPaper): boolean {
  return !isSha(docKeyOf(paper)) && normInvoiceNo(paper.invoice_number).length < TELLING_NUMBER;
}

/**
 * Whether a payment may have been for what is paid now, although it is matched to another paper: it is of the very sum, and that paper
 * bears the same number, or is the line of a list while the payment's words name no other invoice.
 */
function mayBeForThis({ day }: LedgerPayment, says: Paying, paper: MatchedPaper, wanted: Payee): boolean {
  if (!comeTo(wanted.amount, wanted.currency, [{ ...says, day }])) return false;
  const number = normInvoiceNo(wanted.invoiceNumber);
  if (number.length >= TELLING_NUMBER && number === normInvoiceNo(paper.invoice_number)) return true;
  const words = text(says.reference);
  const namesOther = namesNumber(words, paper.invoice_number) || namesSibling(words, wanted.invoiceNumber);
  return isMereLine(paper) && text(wanted.issued) <= text(day) && !namesOther;
}

/** How much of a payment may have been for the wanted paper: what the other papers that are matched to it have left. */
export function leftOf(payment: LedgerPayment, says: Paying, wanted: Payee): number {
  const { mcId, key, amount, currency, day } = payment;
  const papers = sql<MatchedPaper>(
    `SELECT coalesce(allocated_amount, total, ?) AS amount, coalesce(allocated_currency, currency) AS currency,
       document_type, invoice_number, content_sha256, file_hash
     FROM document_links AS link JOIN parsed_invoices AS document ON document.id = link.invoice_id
     WHERE link.managed_client_id = ? AND transfer_id = ? AND status = 'active' AND role IN ('invoice', 'receipt')`,
  ).all(amount, mcId, key);
  const others = papers.filter(
    (paper) => isOfAnother(paper.document_type, wanted.paperType) && !mayBeForThis(payment, says, paper, wanted),
  );
  const dated = others.map((paper) => ({ ...paper, day }));
  return dated.length > 0 ? restToPay(amount, currency, dated) : amount;
}
