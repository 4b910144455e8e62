/** What people do with the bills of `purchases.ts`, on the real database. */
import { linkDocument } from '#core/documents/links';
import { recordIntent } from '#core/payments/intents';
import { sql } from '#core/store/db';
import type { BankTransaction } from '#shared/bank-records';
import { utcDay } from '#shared/days';
import type { PaymentDraft } from '#shared/payment-draft';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { FUEL_PAYMENT } from '#testing/fixtures/payments';
import type { Bill } from './purchases';

export const wordsOf = ({ words, number, payee }: Bill) => words ?? number ?? payee;
export const owedOf = ({ total, part = total }: Bill) => part;

/** Answers its document, if there is any paper of it. */
export function fileBill(
  mcId: number,
  { payee, vendor = payee, number, total, day, type, isTyped }: Bill,
): number | null {
  const columns = { vendor_name: vendor, invoice_number: number, total, issue_date: day, document_type: type };
  return isTyped ? null : addDocument(mcId, columns);
}

let listed = 0;

/** The bank lists a payment of today. Answers its id. */
export function listPayment(mcId: number, amount: number, words: string, party: Partial<BankTransaction>): string {
  return addPayment(mcId, `${mcId}-${listed++}`, amount, { date: utcDay(), narrative: words, ...party });
}

export function draftOf(bill: Bill, sourceInvoiceId: number | null): PaymentDraft {
  const payee = { beneficiaryName: bill.payee, beneficiaryIban: bill.account };
  return { ...FUEL_PAYMENT, ...payee, amount: owedOf(bill), reference: wordsOf(bill), sourceInvoiceId };
}

/** The app pays it, and the bank lists that. Answers the payment's id at the bank. */
export function sendBill(mcId: number, bill: Bill, document: number | null): string {
  const party = { partnerName: bill.payee, partnerAccount: bill.account };
  const line = listPayment(mcId, owedOf(bill), wordsOf(bill), party);
  const { id } = recordIntent(mcId, draftOf(bill, document), line);
  sql("UPDATE outgoing_payments SET status = 'executed', bank_transfer_id = ? WHERE id = ?").run(line, id);
  if (document) linkDocument(document, line);
  return line;
}
