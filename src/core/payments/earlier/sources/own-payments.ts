/** The app's own payments that are for what is to be paid now, or may be. */
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { namesSibling } from '#shared/papers/invoice-numbers';
import { requestNamedIn } from '#shared/payment-requests/reference';
import { text } from '#shared/values';
import { declinedAt } from '../../approval/decisions';
import { type PaymentRow, wasReturned } from '../../records';
import { bankIdsOf, matchedTo } from '../ledger';
import { isOfAnother, PAPER_TYPE } from '../other-papers/matched';
import type { Wanted } from '../owed';
import { ofRow } from '../payment';
import { isLikelyPayee, isSameSum } from '../same-invoice';
import { isSurelyFor, type Sent, sentFor } from '../sent';
import type { sentTo } from './to-payee';

export const isCancelled = ({ status }: PaymentRow) => status === 'cancelled';
export const isDeclined = (row: PaymentRow) => declinedAt(row) !== null;
export const isLive = (row: PaymentRow) => !isCancelled(row) && row.status !== 'failed' && !isDeclined(row);

/**
 * Whether it was cancelled or came back. Its document stays matched to it all the same, and only the bank can say what became of a
 * cancelled one.
 */
export const isUndone = (row: PaymentRow) => isCancelled(row) || wasReturned(row);

export interface Recorded extends PaymentRow {
  /** It has the very document or bill that is to be paid now. */
  isForIt: boolean;
  /** The same, or it bears the invoice's number and has no document of its own. */
  isSure: boolean;
  sent: Sent;
}

interface OwnRow extends PaymentRow {
  invoiceNumber: string | null;
  paper: number | null;
  paperType: string | null;
  /** Where it paid a settlement without fees: the lowest salary on that. */
  leastPay: number | null;
}

/**
 * Whether the payment was for something else, by its own paper or by its bill, of which the paper may not be in Records yet. A payment
 * request doesn't tell: it has no paper, and an invoice may come for the same purchase.
 */
function isAccountedFor(row: OwnRow, owed: Wanted): boolean {
  // A payroll company also sends an invoice for its fee. That is lower than anybody's salary, and wasn't paid with these.
  const isFee = row.leastPay !== null && row.currency === owed.currency && owed.whole < row.leastPay;
  if (isFee) return true;
  const isRequest = Boolean(owed.invoiceNumber) && requestNamedIn(row.reference) !== null;
  const isOther = !isSameSum(owed, row) || namesSibling(text(row.reference), owed.invoiceNumber);
  const isBilled = row.bill_id !== null && isOther && !isRequest;
  return (row.paper !== null || isBilled) && isOfAnother(row.paperType, owed.paperType);
}

/**
 * The app's own payments that are or may be for what is to be paid, without the one that is to pay it now. `lines` tell how much their
 * papers leave of them.
 */
export function recordedFor(owed: Wanted, lines: ReturnType<typeof sentTo>): Recorded[] {
  const leftOfLine = new Map(
    lines.flatMap(({ key, txn, left }) => [key, text(txn.bankReference)].map((id) => [id, left])),
  );
  const scope = scopeSql(owed.mcId, 'payment.managed_client_id');
  const { sourceInvoiceId = null, billId = null, key = null } = owed;
  const rows = sql<OwnRow>(
    `SELECT payment.*, document.invoice_number AS invoiceNumber, document.id AS paper, ${PAPER_TYPE} AS paperType,
       (SELECT min(net_cents) / 100.0 FROM payroll_settlements AS settled CROSS JOIN payroll_payslips ON settlement_id = settled.id
        WHERE settled.document_id = document.id AND fees_cents = 0) AS leastPay
     FROM outgoing_payments AS payment LEFT JOIN parsed_invoices AS document ON document.id = payment.source_invoice_id
     WHERE ${scope.sql} AND payment.idempotency_key IS NOT ? ORDER BY payment.created_at, payment.id`,
  ).all(...scope.args, key);
  const onCopies = matchedTo(owed.copies.map(({ id }) => id));
  return rows.flatMap((row) => {
    // A payment that was typed in Banking may be matched to its paper later. Without that, it would count beside its own line.
    const paper = row.source_invoice_id ?? onCopies.find(({ key: line }) => bankIdsOf(row).includes(line))?.documentId;
    const { beneficiary_name: beneficiaryName, beneficiary_iban: beneficiaryIban, to_account: toAccount } = row;
    // The reference of a bill's payment is the number of its invoice.
    const invoiceNumber = row.invoiceNumber ?? (row.bill_id && row.reference);
    const says = { ...row, beneficiaryName, beneficiaryIban, toAccount, invoiceNumber };
    const [matched = row.amount] = bankIdsOf(row).flatMap((id) => leftOfLine.get(id) ?? []);
    const isOfPaper = sourceInvoiceId !== null && row.source_invoice_id === sourceInvoiceId;
    const isForIt = isOfPaper || (billId !== null && row.bill_id === billId);
    const sent: Sent = {
      ...ofRow(row),
      says,
      left: isAccountedFor(row, owed) ? 0 : matched,
      copy: owed.copies.find(({ id }) => id === paper),
      // Two papers of one number may be copies, but also two bills under a contract's number.
      isDoubtful: (sourceInvoiceId !== null && row.paper !== null) || (billId !== null && row.bill_id !== null),
    };
    return sentFor(owed, sent, isForIt || isLikelyPayee(owed, says)).map((each) => {
      return { ...row, isForIt, isSure: isForIt || isSurelyFor(owed, each), sent: each };
    });
  });
}
