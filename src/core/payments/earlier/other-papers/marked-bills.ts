/** What the payee's bills that were paid outside the app, and marked as paid, account for. */
import { primaryOf } from '#core/store/companies';
import { addDays } from '#shared/days';
import { compareText } from '#shared/text';
import { text } from '#shared/values';
import { billsOfDocuments } from '../../bills/filing/papers';
import { billsPaidOutside } from '../../bills/told';
import { matchedTo } from '../ledger';
import type { Wanted } from '../owed';
import { LISTED_WITHIN, restToPay } from '../rest';
import { isLikelyPayee, isOfOneNumber, isSameSum } from '../same-invoice';
import type { Sent } from '../sent';

/** What the bill asked for. One for a pro forma leaves the invoice after it open. */
export type MarkedPaper = 'invoice' | 'proforma';

/**
 * The payee's, each with the payments that are matched to its document. Invoices come before pro formas. What accounts for a copy of
 * the paper is for that, too.
 */
function billsOf(payee: Wanted) {
  const primary = primaryOf(payee.mcId);
  const billOf = billsOfDocuments(primary);
  const copies = payee.copies.flatMap(({ id, isProforma }) => (isProforma ? [] : (billOf.get(id) ?? [])));
  const bills = billsPaidOutside(primary).filter((bill) => !copies.includes(bill.bill) && isLikelyPayee(payee, bill));
  const wanted = new Set(bills.map(({ bill }) => bill));
  const documents = [...billOf].flatMap(([id, bill]) => (wanted.has(bill) ? id : []));
  const matched = Map.groupBy(matchedTo(documents), ({ documentId }) => billOf.get(documentId));
  const placeOf = ({ isProforma, markedOn }: (typeof bills)[number]) => `${isProforma ? 1 : 0} ${markedOn}`;
  return bills
    .toSorted((one, other) => compareText(placeOf(one), placeOf(other)))
    .map((bill) => ({ ...bill, matched: matched.get(bill.bill) ?? [] }));
}

/**
 * Of these payments to the payee, those that name such bills and paid no more, and the first that is of what these and the matched
 * ones have left of a bill. One that has a paper, such as a pro forma, comes after all others. To a pro forma that is paid now,
 * another is like an invoice.
 */
export function markedAsPaid(payee: Wanted, payments: readonly Sent[]): ReadonlyMap<Sent, MarkedPaper> {
  const marked = new Map<Sent, MarkedPaper>();
  if (payments.length === 0) return marked;
  const placeOf = ({ copy, day }: Sent) => `${copy ? 1 : 0} ${text(day)}`;
  const inOrder = payments.toSorted((one, other) => compareText(placeOf(one), placeOf(other)));
  const bills = billsOf(payee);
  const paidMore = ({ says, left, currency }: Sent) => {
    const named = bills.filter((bill) => isOfOneNumber(bill, says));
    return restToPay(left, currency, named) > 0;
  };
  for (const { matched, isProforma, markedOn, ...bill } of bills) {
    const latest = addDays(markedOn, LISTED_WITHIN);
    const open = inOrder.filter((payment) => !marked.has(payment) && text(payment.day) <= latest);
    const named = open.filter(({ says }) => isOfOneNumber(bill, says));
    const rest = restToPay(bill.amount, bill.currency, [...matched, ...named]);
    const other = open.find((payment) => !named.includes(payment) && isSameSum(payment, { ...bill, amount: rest }));
    const type = isProforma && payee.paperType !== 'proforma' ? 'proforma' : 'invoice';
    const whole = named.filter((payment) => !paidMore(payment));
    for (const payment of other ? [...whole, other] : whole) marked.set(payment, type);
  }
  return marked;
}
