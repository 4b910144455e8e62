/** Which payments can be those of a marked bill. */
import { isReceivedAs } from '#core/documents/as-paid';
import { documentRow } from '#core/documents/rows';
import { returnOfListed } from '#core/ledger/returned';
import type { MarkedPaid } from '#core/reconcile/auto';
import { choicesOf } from '#core/reconcile/combined/exact';
import { quotesAnother } from '#core/reconcile/timing';
import type { BankTransaction, CompanyTransaction } from '#shared/bank-records';
import { addDays, dayParts, daysBetween } from '#shared/days';
import { toCents } from '#shared/money';
import { namesNumber, normInvoiceNo, tellsInvoice } from '#shared/papers/invoice-numbers';
import { joinPresent } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { text } from '#shared/values';
import { LISTED_WITHIN } from '../../../earlier/rest';
import type { Paying } from '../../../earlier/same-invoice';
import { sentTo } from '../../../earlier/sources/to-payee';
import { documentsOfBills } from '../papers';
import { isOfLikeSum, isOfPayee, lastDayOf, type MarkedBill, tiedPayments } from './bills';

/** Days. Less than half a month, as the next one's payment may be of the same sum. */
const SAME_MONTH_WITHIN = 10;

/** Days. Some bills come only after their standing order has paid them. Less than half a month as well. */
export const PAID_AHEAD_WITHIN = 14;

/** Letters and digits. Two may be a day or a month. */
const SHORTEST_NUMBER = 3;

type Worded = Partial<Pick<BankTransaction, 'date' | 'narrative' | 'reference'>>;

/** What is paid in May for "Berth 5/26" is hardly for the year's fifth invoice. */
function isMonthOf({ date }: Pick<Worded, 'date'>, invoiceNumber: string): boolean {
  const { year, month } = dayParts(text(date));
  return new RegExp(`^0?${month}\\D(?:20)?${year % 100}$`).test(invoiceNumber);
}

/** Beside the payee and the sum, a number tells which payment is whose even if it is as short as "G-802". */
export function isNamedBy(txn: Worded, { invoiceNumber }: Pick<MarkedBill, 'invoiceNumber'>): boolean {
  const number = text(invoiceNumber);
  const words = joinPresent([txn.narrative, txn.reference]);
  const isNamed = normInvoiceNo(number).length >= SHORTEST_NUMBER && namesNumber(words, number);
  return (isNamed || tellsInvoice(words, number)) && !isMonthOf(txn, number);
}

/**
 * A payment that doesn't name the bill was made by the time somebody marked that, or else when it was due: people also mark what the bank
 * is still to pay, or the supplier to debit.
 */
function isLikelyFor(txn: CompanyTransaction, bill: MarkedBill): boolean {
  const { due, markedOn, waiting } = bill;
  const date = text(txn.date);
  const isWhenDue = due !== null && Math.abs(daysBetween(due, date)) <= LISTED_WITHIN;
  const isOfSum = isReceivedAs(txn, bill);
  // Next month's bill had not come by then, last month's was long due, and one of another sum was not paid by this one's.
  const isNotFor = (other: MarkedBill['waiting'][number]) => {
    if (text(other.issueDate) > lastDayOf(date)) return true;
    if (isReceivedAs(txn, other) !== isOfSum) return isOfSum;
    const isLongDue = other.due !== null && other.due < addDays(date, -SAME_MONTH_WITHIN);
    return !isOfLikeSum(bill, other) || (isWhenDue && isLongDue);
  };
  const isTimely = isWhenDue || date <= lastDayOf(markedOn);
  return (isTimely && waiting.every(isNotFor)) || isNamedBy(txn, bill);
}

/** Whoever marked the bill knew what had come back by then. */
function hadComeBack(txn: CompanyTransaction, { markedOn }: MarkedBill): boolean {
  const back = returnOfListed(txn);
  return back !== null && back.backOn <= markedOn;
}

/**
 * Tells whether the service leaves a payment to a bill. What it has tied to one is that one's alone, but a deposit that was paid on a pro
 * forma is a part of the invoice, too. The service goes by the sum and the day: a payment's words know better, and so does whatever has
 * matched the other bill to a payment of its own.
 */
function tieTest(primary: number) {
  const tied = tiedPayments(primary);
  const hasAnother = (bill: string, payment: CompanyTransaction) =>
    (documentsOfBills(primary).get(bill) ?? []).some(({ id }) => {
      const matched = documentRow(id)?.linked_transfer_id;
      return matched && matched !== String(payment.id);
    });
  return (payment: CompanyTransaction, bill: MarkedBill): boolean => {
    const owner = tied.get(txnKey(payment.bankMc, payment.id));
    if ((owner?.tiedTo ?? null) === bill.tiedTo || isNamedBy(payment, bill)) return true;
    if (!owner || bill.tiedTo) return false;
    return owner.isProforma ? owner.amount < bill.amount : hasAnother(owner.bill, payment);
  };
}

/** People mark most bills within days of paying them. What is paid later, when the bill is due, may be next month's. */
function madeWhenMarked(bill: MarkedBill) {
  const { markedOn, invoiceNumber, issueDate, waiting } = bill;
  const since = waiting.length === 0 && issueDate ? addDays(issueDate, -PAID_AHEAD_WITHIN) : markedOn;
  const [first = markedOn] = [addDays(markedOn, -SAME_MONTH_WITHIN), since].sort();
  const last = lastDayOf(markedOn);
  return (txn: CompanyTransaction): boolean => {
    const date = text(txn.date);
    return isNamedBy(txn, bill) || (first <= date && date <= last && !quotesAnother(txn, invoiceNumber));
  };
}

/**
 * Tells whether a payment of only about the bill's sum is for something else: it is just what other bills of the payee ask, or other
 * payments make up this one to the cent, in parts or with other bills.
 */
function otherSumTest(primary: number, bill: MarkedBill, others: readonly Paying[]) {
  const areBilled = (cents: number) => choicesOf(others, ({ amount }) => toCents(amount), cents).length > 0;
  const asked = toCents(bill.amount);
  const until = lastDayOf(bill.markedOn);
  let sent: { key: string; cents: number }[] | undefined;
  return (txn: CompanyTransaction): boolean => {
    const paid = { amount: Math.abs(txn.amount), currency: text(txn.currency) };
    if (paid.currency !== bill.currency || !isOfLikeSum(bill, paid) || isReceivedAs(txn, bill)) return false;
    sent ??= sentTo(primary, { ...bill, paperType: 'invoice' }, text(bill.issueDate))
      .filter(({ currency, left, day }) => currency === bill.currency && left > 0 && text(day) <= until)
      .map(({ mcId, key, left }) => ({ key: txnKey(mcId, key), cents: toCents(left) }));
    const rest = sent.filter(({ key }) => key !== txnKey(txn.bankMc, txn.id));
    const isMadeUp = choicesOf(rest, ({ cents }) => cents, asked).length > 0;
    return isMadeUp || areBilled(toCents(paid.amount)) || rest.some(({ cents }) => areBilled(cents - asked));
  };
}

/** By document, what each marked bill tells of its payment. */
export function paymentsOfMarked(
  primary: number,
  marked: ReadonlyMap<number, MarkedBill>,
): ReadonlyMap<number, MarkedPaid> {
  const isLeftTo = tieTest(primary);
  const tellsOf = (bill: MarkedBill): MarkedPaid => {
    const ofPayee = [...marked.values()].filter((other) => other !== bill && isOfPayee(bill, other));
    const others = [...ofPayee.filter((other) => isOfLikeSum(bill, other)), ...bill.waiting];
    const isOfOtherSum = otherSumTest(primary, bill, [...ofPayee, ...bill.waiting]);
    const mayBePaidBy = (txn: CompanyTransaction) => {
      if (!isLeftTo(txn, bill) || !isLikelyFor(txn, bill) || hadComeBack(txn, bill)) return false;
      return isNamedBy(txn, bill) || !(others.some((other) => isNamedBy(txn, other)) || isOfOtherSum(txn));
    };
    return { mayBePaidBy, isOfThen: madeWhenMarked(bill) };
  };
  return new Map([...marked].map(([id, bill]) => [id, tellsOf(bill)]));
}
