/** How much of a payment the papers that are matched to it leave for the one that is to be paid now. */
import { isSha } from '#core/base/hash';
import { namesNumber, namesSibling, normInvoiceNo, TELLING_NUMBER } from '#core/documents/invoice-numbers';
import { type DocumentRow, documentRow, type LinkRow } from '#core/documents/rows';
import { docKeyOf } from '#core/sharing/outbox/hooks/documents';
import { primaryOf } from '#core/store/companies';
import { sql } from '#core/store/db';
import { otherAddressee } from '#core/vat/company-identity';
import { NEVER_PAID } from '#shared/document-kinds';
import { isOneOf, text } from '#shared/values';
import { billsOfDocuments } from '../../bills/filing/papers';
import { billsPaidOutside } from '../../bills/told';
import type { LedgerPayment } from '../ledger';
import { comeTo, restToPay } from '../rest';
import type { Paying } from '../same-invoice';

type PaperType = string | null | undefined;
export type Payee = Paying & { paperType: PaperType; issued?: string | null; mcId?: number };
type MatchedPaper = Pick<LedgerPayment, 'amount' | 'currency'> &
  Pick<DocumentRow, 'id' | 'document_type' | 'invoice_number' | 'content_sha256' | 'file_hash'> &
  Pick<LinkRow, 'created_by'>;

/**
 * The type of a `document`. A settlement is our own statement of what a payroll company is owed, for which that may send an
 * invoice, too.
 */
export const PAPER_TYPE = `iif(document.id IN (SELECT document_id FROM payroll_settlements), 'statement', document_type)`;

function isInvoice(type: PaperType): boolean {
  return !isOneOf(type, ['receipt', 'proforma', ...NEVER_PAID]);
}

/**
 * Whether what was paid for one paper is not for the other, which is to be paid now. A slip, a pro forma, a contract or a supplier's
 * statement may be of the same purchase as an invoice. But a pro forma asks for a purchase before all others do.
 */
export function isOfAnother(type: PaperType, wanted: PaperType): boolean {
  return wanted === 'proforma' || isInvoice(type) === isInvoice(wanted);
}

/** The line of an imported list, whose own invoice may come later. Many lists number their lines. */
function isMereLine(paper: MatchedPaper): boolean {
  return !isSha(docKeyOf(paper)) && normInvoiceNo(paper.invoice_number).length < TELLING_NUMBER;
}

/**
 * Whether a payment may have been for what is paid now, although it is matched to another paper: it is of the very sum, and its words
 * name no other invoice.
 */
function mayBeForThis({ mcId, day }: LedgerPayment, says: Paying, paper: MatchedPaper, wanted: Payee): boolean {
  if (!comeTo(wanted.amount, wanted.currency, [{ ...says, day }])) return false;
  const words = text(says.reference);
  if (namesNumber(words, paper.invoice_number) || namesSibling(words, wanted.invoiceNumber)) return false;
  if (isMereLine(paper)) return text(wanted.issued) <= text(day);
  if (paper.created_by !== 'auto') return false;
  // A pass takes what looks alike. Its paper may have been paid in cash, as somebody has marked its bill, or by its real addressee. But
  // what another company has paid is hardly for this one then.
  const primary = primaryOf(mcId);
  if (wanted.mcId && primaryOf(wanted.mcId) !== primary) return false;
  const own = billsOfDocuments(primary).get(paper.id);
  if (billsPaidOutside(primary).some(({ bill }) => bill === own)) return true;
  const document = documentRow(paper.id);
  return document !== null && otherAddressee(document) !== null;
}

/** What the papers that are matched to a payment leave of it for the one that is to be paid now. */
export function leftOf(payment: LedgerPayment, says: Paying, wanted: Payee): number {
  const { mcId, key, amount, currency, day } = payment;
  const papers = sql<MatchedPaper>(
    `SELECT document.id, coalesce(allocated_amount, total, ?) AS amount, coalesce(allocated_currency, currency) AS currency,
       document_type, invoice_number, content_sha256, file_hash, created_by
     FROM document_links AS link JOIN parsed_invoices AS document ON document.id = link.invoice_id
     WHERE link.managed_client_id = ? AND transfer_id = ? AND status = 'active' AND role IN ('invoice', 'receipt')`,
  ).all(amount, mcId, key);
  const others = papers.filter(
    (paper) => isOfAnother(paper.document_type, wanted.paperType) && !mayBeForThis(payment, says, paper, wanted),
  );
  const dated = others.map((paper) => ({ ...paper, day }));
  return dated.length > 0 ? restToPay(amount, currency, dated) : amount;
}
