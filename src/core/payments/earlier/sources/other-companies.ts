/**
 * Payments of the person's other companies for the very invoice. It may have been sent to these as well, or paid from the wrong account.
 */
import { copiesIn } from '#core/documents/consolidate/identity';
import { documentRow } from '#core/documents/rows';
import { mayRead } from '#core/identity/access';
import { companyNameOf, lite, primaryOf } from '#core/store/companies';
import { unique, uniqueBy } from '#shared/collections';
import { namesNumber, namesSibling, tellsInvoice } from '#shared/papers/invoice-numbers';
import { joinPresent } from '#shared/text';
import { text } from '#shared/values';
import { paidForDocuments } from '../certain';
import { hasStayed, type LedgerPayment, linesWhere, OF_SUM, paymentsWhere } from '../ledger';
import { leftOf } from '../other-papers/matched';
import type { Owed } from '../owed';
import { type EarlierPayment, ofLedger } from '../payment';
import { isNumbered } from '../same-invoice';
import { toldSince } from '../sent';
import { payingOf, wentTo } from './to-payee';
import { otherwisePaid } from './without-transfer';

const OF_MORE = 'txn.currency = ? AND round(txn.amount, 2) < round(?, 2) AND txn.date >= ?';

export function paidByOthers(owed: Owed): EarlierPayment[] {
  const { mcId, sourceInvoiceId, currency, amount } = owed;
  const invoice = (sourceInvoiceId && documentRow(sourceInvoiceId)) || owed.paper;
  const number = invoice?.invoice_number;
  if (!invoice || !number) return [];
  const companies = unique(lite().map(({ id }) => primaryOf(id)));
  const others = companies.filter((id) => id !== primaryOf(mcId) && mayRead(id, 'bank.read'));
  const told = ({ how, ...payment }: EarlierPayment, company: number, words: string) => {
    return { ...payment, how: joinPresent([`by ${companyNameOf(company)}`, how], ' '), words, isMerelyAlike: true };
  };

  const wordsOf = (line: LedgerPayment) => text(payingOf(line).reference);
  // Nobody can write a number on a card's purchase, and many write none on a transfer. Such a payment may be for this invoice until it is
  // matched to another one.
  const namesNone = (line: LedgerPayment) =>
    Boolean(line.txn.cardLast4) || !(isNumbered(payingOf(line)) || namesSibling(wordsOf(line), number));
  const isUnbilled = (line: LedgerPayment) =>
    namesNone(line) && leftOf(line, payingOf(line), { ...owed, paperType: invoice.document_type }) > 0;

  const matchedBy = (company: number) => {
    const papers = copiesIn(company, invoice);
    const paymentsOf = paidForDocuments(papers.map(({ id }) => id));
    return papers.flatMap((paper) => {
      const known = (paymentsOf.get(paper.id) ?? []).filter(({ standing }) => standing !== 'asked');
      const payments = known.length > 0 ? known : otherwisePaid(paper);
      return payments.map((payment) => told(payment, company, number));
    });
  };
  const namedBy = (company: number) => {
    // A payment from before the invoice's day bears its number for another reason, such as an insurance policy's for the month before.
    const since = invoice.issue_date ?? toldSince();
    const ofSum = paymentsWhere(company, OF_SUM, currency, -amount, since).filter(
      (line) => namesNumber(wordsOf(line), number) || isUnbilled(line),
    );
    // One transfer may pay what the supplier asks of both companies.
    const ofMore = linesWhere(company, OF_MORE, currency, -amount, since).filter(
      (line) => tellsInvoice(wordsOf(line), number) && hasStayed(line),
    );
    return [...ofSum, ...ofMore]
      .filter((line) => wentTo(owed, line))
      .map((line) => told(ofLedger(line), company, wordsOf(line)));
  };
  const payments = others.flatMap((company) => {
    // Where that company has the paper itself, its payments are known by that, and would be told twice by their words.
    const matched = matchedBy(company);
    return matched.length > 0 ? matched : namedBy(company);
  });
  return uniqueBy(payments, ({ id }) => id);
}
