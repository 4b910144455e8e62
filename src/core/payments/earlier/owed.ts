/** What is to be paid, and what its paper says of it. */
import { likelyCopies } from '#core/documents/likely-copies';
import { type DocumentRow, documentRow } from '#core/documents/rows';
import { primaryOf } from '#core/store/companies';
import { sql } from '#core/store/db';
import { unique } from '#shared/collections';
import { utcDay } from '#shared/days';
import type { InvoiceFacts } from '#shared/papers/kinship';
import { text } from '#shared/values';
import { billsOfDocuments, documentsOfBills } from '../bills/filing/papers';
import { paymentRowOfKey } from '../intents';
import type { PaymentRow } from '../records';
import { invoicesNamedBy } from './other-papers/invoices';
import { PAPER_TYPE } from './other-papers/matched';
import type { BillSum } from './rest';
import type { Paying } from './same-invoice';

/** What a payment is to pay. */
export interface Owed extends Paying {
  /** The company that pays, by any of its banks. */
  mcId: number;
  /** The document in Records. */
  sourceInvoiceId?: number | null;
  payslipId?: number | null;
  settlementId?: number | null;
  billId?: string | null;
  /** The payment that the bill's order has made, by its object in the log. It is no earlier one. */
  ordered?: string | null;
  /** What the bill's paper says. Before it is paid, a bill mostly has no document in Records. */
  paper?: InvoiceFacts | null;
  /** What its bill comes to, once somebody has approved that. */
  asked?: BillSum;
  /** The idempotency key of the payment itself, which is no earlier one. */
  key?: string | null;
}

/** Another paper that may be a copy of the one that is paid now, or the pro forma before it. */
export interface Copy {
  id: number;
  number: string | null;
  issued: string | null;
  isProforma: boolean;
}

export interface Wanted extends Owed {
  /** The payment itself, once it is recorded. */
  itself: PaymentRow | null;
  document: DocumentRow | null;
  /** Its document, and the other papers of its bill. These may not be folded into one yet. */
  documents: readonly DocumentRow[];
  copies: readonly Copy[];
  /** What its paper comes to. People may pay only a part of that now. */
  whole: number;
  /** The day of its paper; null without one. */
  issued: string | null;
  /** Salaries have a rule of their own for what is of another sum. */
  isPay: boolean;
  paperType: string | null | undefined;
}

/** What its bill or document comes to. Null where neither tells, as a sum that was typed may be the whole or the rest. */
export function totalOnPaper({ asked, sourceInvoiceId, currency }: Owed): number | null {
  const document = sourceInvoiceId ? documentRow(sourceInvoiceId) : null;
  return asked?.amount || (document?.currency === currency && document.total) || null;
}

export function wholeOf(owed: Owed): number {
  return totalOnPaper(owed) ?? owed.amount;
}

export function wantedBy(given: Owed): Wanted {
  const itself = given.key ? paymentRowOfKey(given.key) : null;
  // A recorded payment keeps its document and its bill, whatever the form still knows of them.
  const sourceInvoiceId = itself?.source_invoice_id ?? given.sourceInvoiceId;
  const document = sourceInvoiceId ? documentRow(sourceInvoiceId) : null;
  const billOf = billsOfDocuments(primaryOf(given.mcId));
  const billId = itself?.bill_id ?? given.billId ?? (document && billOf.get(document.id));
  const isPay = document?.document_type === 'payslip';
  // A payslip may also have come as a bill, as a scan. Its payments are tied to the payslip.
  const ofBill = isPay ? [] : (documentsOfBills(primaryOf(given.mcId)).get(text(billId)) ?? []);
  const bill = given.paper ? { ...given.paper, id: null, managed_client_id: given.mcId } : null;
  const paper = document ?? bill;
  const typeOf = sql<string | null>(`SELECT ${PAPER_TYPE} FROM parsed_invoices AS document WHERE id = ?`).pluck();
  const paperType = document ? typeOf.get(document.id) : bill?.document_type;
  const payee = { ...given, beneficiaryName: given.beneficiaryName || paper?.vendor_name };
  return {
    ...payee,
    itself,
    document,
    documents: unique([...(document ? [document.id] : []), ...ofBill.map(({ id }) => id)]).flatMap(
      (id) => documentRow(id) ?? [],
    ),
    copies: paper ? likelyCopies(paper) : invoicesNamedBy(payee),
    sourceInvoiceId,
    billId,
    invoiceNumber: given.invoiceNumber ?? paper?.invoice_number,
    whole: wholeOf({ ...given, sourceInvoiceId }),
    issued: paper ? (paper.issue_date ?? utcDay()) : null,
    isPay,
    paperType,
  };
}
