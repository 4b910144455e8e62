/** One transfer that pays several invoices. */
import { sumBy, unique, uniqueBy } from '#shared/collections';
import { roundMoney } from '#shared/money';
import { firstInvoiceNo } from '#shared/papers/invoice-numbers';
import { compareText, joinPresent } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import type { LinkedPayment } from './ledger';
import { isNegligible } from './rest';

const numberOf = ({ number, qzid, documentId }: LinkedPayment) => firstInvoiceNo(number) || (qzid ?? `${documentId}`);

/**
 * Tells which papers are of one invoice, by the id of the first. Those of one number are, as an invoice and its correction, if they lie at
 * one payment. At another payment, the same number may be another supplier's or another year's.
 */
function invoicesOn(lines: readonly LinkedPayment[][]): (payment: LinkedPayment) => number {
  const invoices = new Map<number, number>();
  const invoiceOf = ({ documentId }: LinkedPayment) => invoices.get(documentId) ?? documentId;
  for (const papers of lines.flatMap((of) => [...Map.groupBy(of, numberOf).values()])) {
    const invoice = Math.min(...papers.map(invoiceOf));
    for (const { documentId } of papers) invoices.set(documentId, invoice);
  }
  return invoiceOf;
}

/**
 * Shares out each transfer among the invoices that are matched to it: it pays them one after another, as far as it goes, less what other
 * payments have paid of them. All devices take them in the same order. Otherwise two people would each find another one unpaid, and pay its
 * rest.
 */
export function shareOut(payments: readonly LinkedPayment[]): void {
  const byLine = [...Map.groupBy(payments, ({ mcId, key }) => txnKey(mcId, key)).values()];
  const invoiceOf = invoicesOn(byLine);
  const owed = new Map(payments.map((payment) => [invoiceOf(payment), payment.total]));
  const isJoint = (of: readonly LinkedPayment[]) =>
    of.every(({ total }) => total) && unique(of.map(invoiceOf)).length > 1;
  const [joint, single] = [byLine.filter(isJoint), byLine.filter((of) => !isJoint(of))];
  const take = (payment: LinkedPayment, amount: number) => {
    const invoice = invoiceOf(payment);
    owed.set(invoice, Math.max(0, roundMoney((owed.get(invoice) ?? 0) - amount, payment.currency)));
  };
  for (const payment of single.flatMap((of) => uniqueBy(of, invoiceOf))) take(payment, payment.amount);
  const momentOf = ([payment]: readonly LinkedPayment[]) => joinPresent([payment?.day, payment?.key]);
  for (const of of joint.sort((one, other) => compareText(momentOf(one), momentOf(other)))) {
    const { amount = 0, currency = '' } = of[0] ?? {};
    let left = amount;
    const inOrder = of.toSorted((one, other) => compareText(numberOf(one), numberOf(other)));
    const byInvoice = Map.groupBy(inOrder, invoiceOf);
    const total = sumBy([...byInvoice.keys()], (invoice) => owed.get(invoice) ?? 0);
    if (isNegligible(roundMoney(total - left, currency), total, currency)) left = total;
    for (const [invoice, papers] of byInvoice) {
      const part = Math.min(left, owed.get(invoice) ?? 0);
      left = roundMoney(left - part, currency);
      for (const paper of papers) paper.amount = part;
      if (papers[0]) take(papers[0], part);
    }
  }
}
