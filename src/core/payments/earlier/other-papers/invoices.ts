/** The payee's other invoices, and which of them a payment was most likely for. */
import { primaryOf, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { untilWritten } from '#core/store/until-written';
import { sumBy } from '#shared/collections';
import { toCents } from '#shared/money';
import { firstInvoiceNo, namesNumber, namesSibling } from '#shared/papers/invoice-numbers';
import { text } from '#shared/values';
import { askedByBills } from '../../bills/told';
import type { Copy, Owed, Wanted } from '../owed';
import { isLikelyPayee, isOfOneNumber, isSameSum, type Paying } from '../same-invoice';
import { type Sent, toldSince } from '../sent';
import { isOfAnother } from './matched';

interface Invoice extends Paying {
  id: number;
  issued: string;
}

const invoicesOf = untilWritten((primary: number): Invoice[] => {
  const scope = scopeSql(primary);
  return sql<Invoice>(
    `SELECT id, total AS amount, currency, vendor_name AS beneficiaryName, invoice_number AS invoiceNumber, issue_date AS issued
     FROM parsed_invoices
     WHERE ${scope.sql} AND issue_date >= ? AND document_type = 'invoice' AND total > 0`,
  ).all(...scope.args, toldSince());
});

/** The invoices in Records of which the words of a payment bear the number. Whoever types one again has no paper of it. */
export function invoicesNamedBy(payment: Owed): Copy[] {
  return invoicesOf(primaryOf(payment.mcId))
    .filter((invoice) => isOfOneNumber(payment, invoice) && isLikelyPayee(payment, invoice))
    .map(({ id, invoiceNumber: number = null, issued }) => ({ id, number, issued, isProforma: false }));
}

/** Bills that wait in To Pay count as well, since these have no document before they are paid. */
const askedFor = untilWritten((primary: number): Paying[] => [...invoicesOf(primary), ...askedByBills(primary)]);

/**
 * Whether a payment names only other invoices, and these come to all of it. Where they are known to come to less, the rest may have been
 * for this one.
 */
export function namesWholeOthers(wanted: Wanted, { says, amount, currency }: Sent): boolean {
  const words = text(says.reference);
  if (!namesSibling(words, wanted.invoiceNumber)) return false;
  const named = askedFor(primaryOf(wanted.mcId)).filter(
    (other) => other.currency === currency && namesNumber(words, other.invoiceNumber) && isLikelyPayee(wanted, other),
  );
  // One invoice may be here three times: as a document, as a bill and in a corrected form.
  const papersOf = Map.groupBy(named, ({ invoiceNumber }) => firstInvoiceNo(invoiceNumber));
  const cents = sumBy([...papersOf.values()], (papers) => Math.min(...papers.map((paper) => toCents(paper.amount))));
  return named.length === 0 || cents >= toCents(amount);
}

/** The days of the payee's other invoices over the very sum. Copies are left out, as a rule of their own asks about these. */
export function daysBilled(wanted: Wanted): string[] {
  const own = [...wanted.documents, ...wanted.copies].map(({ id }) => id);
  return invoicesOf(primaryOf(wanted.mcId))
    .filter((other) => isSameSum(other, wanted) && !own.includes(other.id) && isLikelyPayee(wanted, other))
    .map(({ issued }) => issued);
}

/**
 * Whether another invoice explains the payment: it is over the very sum, came before the payment, and came after the payee had last been
 * paid that sum.
 */
export function isOfOtherInvoice(wanted: Wanted, { says, day }: Sent, paid: readonly Sent[]): boolean {
  // What is paid now may be a statement that lists that very invoice.
  if (!isOfAnother('invoice', wanted.paperType)) return false;
  const own = [...wanted.documents, ...wanted.copies].map(({ id }) => id);
  const before = paid.filter((other) => isSameSum(other.says, says) && text(other.day) < text(day));
  return invoicesOf(primaryOf(wanted.mcId)).some(
    (invoice) =>
      isSameSum(invoice, says) &&
      invoice.issued <= text(day) &&
      before.every((other) => text(other.day) < invoice.issued) &&
      !own.includes(invoice.id) &&
      isLikelyPayee(wanted, invoice),
  );
}
