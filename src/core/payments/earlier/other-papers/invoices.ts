/** The payee's other invoices, and which of them a payment was most likely for. */
import { primaryOf, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { untilWritten } from '#core/store/until-written';
import { sumBy } from '#shared/collections';
import { toCents } from '#shared/money';
import { firstInvoiceNo, namesNumber, namesSibling } from '#shared/papers/invoice-numbers';
import { text } from '#shared/values';
import { askedByBills } from '../../bills/told';
import type { Wanted } from '../owed';
import { isLikelyPayee, isSameSum, type Paying } from '../same-invoice';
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

/** A bill has no document before it is paid. */
const askedFor = untilWritten((primary: number): Paying[] => [...invoicesOf(primary), ...askedByBills(primary)]);

/** Whether it names others than the invoice, as far as is known such as come to no less than was paid. */
export function namesWholeOthers(wanted: Wanted, { says, amount, currency }: Sent): boolean {
  const words = text(says.reference);
  if (!namesSibling(words, wanted.invoiceNumber)) return false;
  const named = askedFor(primaryOf(wanted.mcId)).filter(
    (other) => other.currency === currency && namesNumber(words, other.invoiceNumber) && isLikelyPayee(wanted, other),
  );
  // An invoice may be there as a document, as a bill and in a corrected form.
  const papersOf = Map.groupBy(named, ({ invoiceNumber }) => firstInvoiceNo(invoiceNumber));
  const cents = sumBy([...papersOf.values()], (papers) => Math.min(...papers.map((paper) => toCents(paper.amount))));
  return named.length === 0 || cents >= toCents(amount);
}

/** Whether one asks for just that. It came before the payment, and after the payee was last paid that sum. */
export function isOfOtherInvoice(wanted: Wanted, { says, day }: Sent, paid: readonly Sent[]): boolean {
  // A statement may be of that very invoice.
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
