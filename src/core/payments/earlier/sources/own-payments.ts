/** The app's own payments that are for what is to be paid now, or may be. */
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { namesSibling } from '#shared/papers/invoice-numbers';
import { requestNamedIn } from '#shared/payment-requests/reference';
import { text } from '#shared/values';
import { declinedAt } from '../../approval/decisions';
import { type PaymentRow, wasReturned } from '../../records';
import { bankIdsOf } from '../ledger';
import { isOfAnother, PAPER_TYPE } from '../other-papers/matched';
import type { Wanted } from '../owed';
import { ofRow } from '../payment';
import { isLikelyPayee, isSameSum } from '../same-invoice';
import { isSurelyFor, type Sent, sentFor } from '../sent';
import type { sentTo } from './to-payee';

export const isCancelled = ({ status }: PaymentRow) => status === 'cancelled';
export const isDeclined = (row: PaymentRow) => declinedAt(row) !== null;
export const isLive = (row: PaymentRow) => !isCancelled(row) && row.status !== 'failed' && !isDeclined(row);

/** Its document stays matched. What became of a cancelled payment, only its bank can say. */
export const isUndone = (row: PaymentRow) => isCancelled(row) || wasReturned(row);

export interface Recorded extends PaymentRow {
  /** Its document or its bill says so. */
  isForIt: boolean;
  /** So does, without one, the invoice's number. */
  isSure: boolean;
  sent: Sent;
}

interface OwnRow extends PaymentRow {
  invoiceNumber: string | null;
  paper: number | null;
  paperType: string | null;
  /** The least that anybody got of a settlement without fees. */
  leastPay: number | null;
}

/**
 * Whether another paper accounts for the payment: one of another purchase, or a bill that may not be in Records yet. A payment
 * request has no paper, and may be of the same purchase as an invoice.
 */
function isAccountedFor(row: OwnRow, owed: Wanted): boolean {
  // What is less than anybody's pay is the payroll company's fee.
  const isFee = row.leastPay !== null && row.currency === owed.currency && owed.whole < row.leastPay;
  if (isFee) return true;
  const isRequest = Boolean(owed.invoiceNumber) && requestNamedIn(row.reference) !== null;
  const isOther = !isSameSum(owed, row) || namesSibling(text(row.reference), owed.invoiceNumber);
  const isBilled = row.bill_id !== null && isOther && !isRequest;
  return (row.paper !== null || isBilled) && isOfAnother(row.paperType, owed.paperType);
}

/** All of the app's own payments that may be for it, but the one that is to pay it now. `lines` tell what they were matched to. */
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
  return rows.flatMap((row) => {
    const { beneficiary_name: beneficiaryName, beneficiary_iban: beneficiaryIban, to_account: toAccount } = row;
    // A bill's order carries the number of its invoice.
    const invoiceNumber = row.invoiceNumber ?? (row.bill_id && row.reference);
    const says = { ...row, beneficiaryName, beneficiaryIban, toAccount, invoiceNumber };
    const [matched = row.amount] = bankIdsOf(row).flatMap((id) => leftOfLine.get(id) ?? []);
    const isOfPaper = sourceInvoiceId !== null && row.source_invoice_id === sourceInvoiceId;
    const isForIt = isOfPaper || (billId !== null && row.bill_id === billId);
    const sent: Sent = {
      ...ofRow(row),
      says,
      left: isAccountedFor(row, owed) ? 0 : matched,
      copy: owed.copies.find(({ id }) => id === row.source_invoice_id),
      // Another paper may be a copy, or the next bill under a contract's number.
      isDoubtful: (sourceInvoiceId !== null && row.paper !== null) || (billId !== null && row.bill_id !== null),
    };
    return sentFor(owed, sent, isForIt || isLikelyPayee(owed, says)).map((each) => {
      return { ...row, isForIt, isSure: isForIt || isSurelyFor(owed, each), sent: each };
    });
  });
}
