/**
 * The payments of bills that were paid outside the app, and marked as paid. Without its payment such a bill counts in the budget
 * beside it, since the service ties only one of the bill's very sum.
 */
import { perRun } from '#core/base/lifecycle';
import { signals } from '#core/base/signals';
import { promptly, type Steps } from '#core/base/steps';
import { isReceivedAs } from '#core/documents/as-paid';
import { namesNumber, normInvoiceNo, tellsInvoice } from '#core/documents/invoice-numbers';
import { linkDocument, unlinkDocument } from '#core/documents/links';
import { isWagesPaper } from '#core/documents/rights';
import { documentRow, type LinkRow } from '#core/documents/rows';
import { hasRole } from '#core/identity/access';
import { returnOf } from '#core/ledger/returned';
import { autoReconcile } from '#core/reconcile/auto';
import { isStillOpen } from '#core/reconcile/documents';
import { guessedLinks } from '#core/reconcile/near-links';
import { LEAST_PAID_SHARE } from '#core/reconcile/near-sums';
import { loadHalves } from '#core/reconcile/strict/payments';
import { quotesAnother } from '#core/reconcile/timing';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import type { CompanyTransaction } from '#shared/bank-records';
import { indexBy } from '#shared/collections';
import { addDays, dayParts, daysBetween, utcDay } from '#shared/days';
import { joinPresent } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { text } from '#shared/values';
import { billedTogether } from '../../earlier/bought-by-card';
import { LISTED_WITHIN } from '../../earlier/rest';
import { isLikelyPayee, isOfOneNumber, isSameInvoice, isSameSum, type Paying } from '../../earlier/same-invoice';
import { sentTo, wentTo } from '../../earlier/sources/to-payee';
import { documentsGivenBack } from '../money-back';
import { askedByBills, billsPaidOutside } from '../told';
import { bringPaidBillsFor } from '.';
import { billsOfDocuments, documentsOfBills } from './papers';

/** Days. Later, whoever wants it matched asks for that. */
const LOOKED_FOR = 90;

/** Days. Less than half a month, as the next one's payment may be of the same sum. */
const SAME_MONTH_WITHIN = 10;

/** Letters and digits. Two may be a day or a month. */
const SHORTEST_NUMBER = 3;

/** By company, what there was when its bills were last looked at. */
const lookedAt = perRun(() => new Map<number, string>());

function isLike(one: Paying, other: Paying): boolean {
  const [less = 0, more = 0] = [one.amount, other.amount].sort((a, b) => a - b);
  return one.currency === other.currency && less >= more * LEAST_PAID_SHARE && isLikelyPayee(one, other);
}

const lastDayOf = (day: string) => addDays(day, LISTED_WITHIN);

type MarkedBill = ReturnType<typeof billsPaidOutside>[number] & {
  /** Like bills that nobody has marked yet. They have no document that could keep their payment from this one. */
  waiting: ReturnType<typeof askedByBills>;
};

/** By document, while that has no payment. */
function openMarkedBills(primary: number): Map<number, MarkedBill> {
  const since = addDays(utcDay(), -LOOKED_FOR);
  // A payslip that was scanned as a bill is matched with the pay.
  const marked = billsPaidOutside(primary).filter(
    ({ markedOn, invoiceNumber }) => markedOn >= since && !isWagesPaper({ invoice_number: invoiceNumber }),
  );
  const open = marked.length > 0 ? askedByBills(primary).filter(({ isOpen }) => isOpen) : [];
  const byId = new Map(
    marked.map((bill) => [bill.bill, { ...bill, waiting: open.filter((other) => isLike(bill, other)) }]),
  );
  return new Map(
    [...billsOfDocuments(primary)].flatMap(([documentId, id]) => {
      const bill = byId.get(id);
      return bill && isStillOpen(documentId) ? [[documentId, bill]] : [];
    }),
  );
}

/** The payments that the service has tied to such bills, by `txnKey`, each with its bill. */
function tiedPayments(primary: number) {
  const tied = indexBy(billsPaidOutside(primary), ({ tiedTo }) => tiedTo);
  const rows = sql<{ bank: number; id: string; qzid: string }>(
    'SELECT managed_client_id AS bank, transfer_id AS id, qzid FROM bank_transactions WHERE qzid IN (SELECT value FROM json_each(?))',
  ).all(JSON.stringify([...tied.keys()]));
  return new Map(rows.map(({ bank, id, qzid }) => [txnKey(bank, id), tied.get(qzid)]));
}

/** What is paid in May for "Berth 5/26" is hardly for the year's fifth invoice. */
function isMonthOf({ date }: CompanyTransaction, invoiceNumber: string): boolean {
  const { year, month } = dayParts(text(date));
  return new RegExp(`^0?${month}\\D(?:20)?${year % 100}$`).test(invoiceNumber);
}

/** Beside the payee and the sum, a number tells which payment is whose even if it is as short as "G-802". */
function isNamedBy(txn: CompanyTransaction, { invoiceNumber }: Pick<MarkedBill, 'invoiceNumber'>): boolean {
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
  // Next month's bill had not come by then, last month's was long due, and one of another sum was not paid by this one's.
  const isNotFor = (other: MarkedBill['waiting'][number]) =>
    text(other.issueDate) > lastDayOf(date) ||
    (isWhenDue && other.due !== null && other.due < addDays(date, -SAME_MONTH_WITHIN)) ||
    (isReceivedAs(txn, bill) && !isReceivedAs(txn, other));
  const isTimely = isWhenDue || date <= lastDayOf(markedOn);
  return (isTimely && waiting.every(isNotFor)) || isNamedBy(txn, bill);
}

/** Whether a payment made by the time somebody marked the bill may be its own. What is paid when it is due is then next month's. */
function wasLikelyPaid(primary: number, bill: MarkedBill): boolean {
  const issued = text(bill.issueDate);
  const owed = { ...bill, paperType: 'invoice', issued };
  return sentTo(primary, owed, addDays(issued || bill.markedOn, -SAME_MONTH_WITHIN)).some(
    ({ day, says, left }) => text(day) <= lastDayOf(bill.markedOn) && isSameSum(owed, { ...says, amount: left }),
  );
}

/**
 * Tells which payments can be those of a marked bill. What the service has tied to one is that one's alone, but a deposit that was paid
 * on a pro forma is a part of the invoice, too. The service goes by the sum and the day: a payment's words know better, and so does
 * whatever has matched the other bill to a payment of its own.
 */
function paymentTest(primary: number) {
  const tied = tiedPayments(primary);
  const hasAnother = (bill: string, payment: CompanyTransaction) =>
    (documentsOfBills(primary).get(bill) ?? []).some(({ id }) => {
      const matched = documentRow(id)?.linked_transfer_id;
      return matched && matched !== String(payment.id);
    });
  const mayHave = (payment: CompanyTransaction, bill: MarkedBill) => {
    const owner = tied.get(txnKey(payment.bankMc, payment.id));
    if ((owner?.tiedTo ?? null) === bill.tiedTo || isNamedBy(payment, bill)) return true;
    if (!owner || bill.tiedTo) return false;
    return owner.isProforma ? owner.amount < bill.amount : hasAnother(owner.bill, payment);
  };
  return (bill: MarkedBill) =>
    (payment: CompanyTransaction): boolean => {
      const { bankMc, id, date, ...txn } = payment;
      if (!mayHave(payment, bill) || !isLikelyFor(payment, bill)) return false;
      const isLater = text(date) > lastDayOf(bill.markedOn) && !isNamedBy(payment, bill);
      if (isLater && wasLikelyPaid(primary, bill)) return false;
      // Whoever marked the bill knew what had come back by then.
      const back = returnOf({ ...txn, mcId: bankMc, key: String(id), day: date, txn });
      return back === null || back.backOn > bill.markedOn;
    };
}

/** People mark most bills within days of paying them. What is paid later, when the bill is due, may be next month's. */
function madeWhenMarked(bill: MarkedBill) {
  const { markedOn, invoiceNumber } = bill;
  const [first, last] = [addDays(markedOn, -SAME_MONTH_WITHIN), lastDayOf(markedOn)];
  return (txn: CompanyTransaction): boolean => {
    const date = text(txn.date);
    return isNamedBy(txn, bill) || (first <= date && date <= last && !quotesAnother(txn, invoiceNumber));
  };
}

/** Grows with each payment that the banks show, or that gets its slip. */
function shownPayments(primary: number): unknown {
  const scope = scopeSql(primary);
  const shown = sql(`SELECT count(*), max(first_seen_at) FROM bank_transactions WHERE ${scope.sql}`);
  return [shown.get(...scope.args), loadHalves(primary).size];
}

/**
 * What was paid anew in the bank's own app, after the first payment of a bill had come back: it is of what is owed again, went to the
 * very account and names the invoice. Of several bills that bear one number, such as a contract's, only a person can tell which it paid.
 */
export function matchPaidAnew(primary: number): void {
  const givenBack = documentsGivenBack(primary);
  const bills = givenBack.size > 0 ? askedByBills(primary) : [];
  for (const [documentId, { bill, amount, currency, day }] of givenBack) {
    const asked = bills.find((each) => each.bill === bill);
    if (!asked || bills.some((other) => other !== asked && isOfOneNumber(asked, other))) continue;
    const owed = { ...asked, amount, currency, paperType: 'invoice' };
    const isForIt = ({ says, left }: ReturnType<typeof sentTo>[number]) =>
      isSameSum(owed, { ...says, amount: left }) &&
      isSameInvoice(owed, says) &&
      tellsInvoice(says.reference, asked.invoiceNumber);
    const anew = sentTo(primary, owed, text(day)).find(isForIt);
    if (anew) linkDocument(documentId, anew.key, { by: 'auto', txnMc: anew.mcId });
  }
}

/**
 * The slip of what the crew have bought mostly comes before the shop's invoice, and keeps the payment from that. For some days, the
 * invoice may be for a like purchase that isn't listed yet.
 */
function boughtWithSlip<Bought extends ReturnType<typeof sentTo>[number]>(
  owed: Paying & { issued: string },
  bought: readonly (Bought & { isAtTill: boolean })[],
  halves: ReturnType<typeof loadHalves>,
): Bought[] {
  const latest = lastDayOf(owed.issued);
  if (utcDay() <= latest) return [];
  const alike = bought.filter(
    (payment) =>
      payment.isAtTill &&
      halves.get(txnKey(payment.mcId, payment.key)) === 'receipt' &&
      text(payment.day) <= latest &&
      isSameSum(owed, { ...payment.says, amount: payment.left }) &&
      wentTo(owed, payment),
  );
  return alike.length === 1 ? alike : [];
}

/** A bill for what was bought by card before has no payment of its sum, so each purchase is matched to it. */
function* matchBoughtByCard(primary: number, marked: ReadonlyMap<number, MarkedBill>): Steps {
  const [halves, tied] = [loadHalves(primary), tiedPayments(primary)];
  for (const [documentId, bill] of marked) {
    if (!bill.issueDate || bill.isProforma || bill.tiedTo || !isStillOpen(documentId)) continue;
    const owed = { ...bill, paperType: 'invoice', issued: bill.issueDate };
    const bought = sentTo(primary, owed, addDays(bill.issueDate, -LOOKED_FOR))
      .filter(({ mcId, key, day }) => text(day) <= lastDayOf(bill.markedOn) && !tied.has(txnKey(mcId, key)))
      .map((payment) => ({ ...payment, isAtTill: Boolean(payment.txn.cardLast4) }));
    const together = billedTogether(owed, bill.issueDate, bought);
    const purchases = together.length > 0 ? together : boughtWithSlip(owed, bought, halves);
    for (const { mcId, key, left, currency } of purchases) {
      const part = { allocatedAmount: left, allocatedCurrency: currency };
      linkDocument(documentId, key, { by: 'auto', force: true, txnMc: mcId, ...part });
      halves.delete(txnKey(mcId, key));
    }
    yield;
  }
}

/** Somebody has said that these were paid, so what else is open in Records is left to whoever has all of it matched. */
export async function matchMarkedBills(primary: number): Promise<void> {
  if (!hasRole(primary, 'docs.add')) return;
  matchPaidAnew(primary);
  const marked = openMarkedBills(primary);
  if (marked.size === 0) return;
  // Most readings bring nothing new, and looking through a large ledger takes seconds.
  const found = JSON.stringify([...marked, shownPayments(primary)]);
  if (lookedAt().get(primary) === found) return;
  lookedAt().set(primary, found);
  const mayHavePaid = paymentTest(primary);
  const only = new Map(
    [...marked].map(([id, bill]) => {
      const isPossible = mayHavePaid(bill);
      const alike = [...marked.values()].filter((other) => other !== bill && isLike(bill, other));
      const isRivals = (txn: CompanyTransaction) =>
        !isNamedBy(txn, bill) && [...alike, ...bill.waiting].some((other) => isNamedBy(txn, other));
      const mayBePaidBy = (txn: CompanyTransaction) => isPossible(txn) && !isRivals(txn);
      return [id, { mayBePaidBy, isOfThen: madeWhenMarked(bill) }];
    }),
  );
  await autoReconcile(primary, { only });
  await promptly(matchBoughtByCard(primary, marked));
}

/** The payment is mostly there before somebody marks its bill. */
export async function matchMarkedNow(primary: number): Promise<void> {
  await signals().syncWanted(primary);
  await bringPaidBillsFor(primary);
  lookedAt().delete(primary);
  await matchMarkedBills(primary);
}

/** What a pass has matched of purchases by card. Beside other payments they are parts, which stay. */
function boughtByCard(documentId: number): LinkRow[] {
  const links = sql<LinkRow & { isGuess: number }>(`
    SELECT link.*, created_by = 'auto' AND allocated_amount NOTNULL
      AND iif(json_valid(data), data ->> 'cardLast4', NULL) NOTNULL AS isGuess
    FROM document_links AS link LEFT JOIN bank_transactions AS txn USING (managed_client_id, transfer_id)
    WHERE invoice_id = ? AND status = 'active'
  `).all(documentId);
  return links.every(({ isGuess }) => isGuess) ? links : [];
}

/** For a bill that somebody has opened again: it was not paid after all, and what a pass has found may be for something else. */
export function dropGuesses(primary: number, bill: string): void {
  const ids = [...billsOfDocuments(primary)].flatMap(([id, own]) => (own === bill ? id : []));
  const guessed = ids.flatMap((id) => [...guessedLinks(id), ...boughtByCard(id)]);
  for (const link of guessed) unlinkDocument(link.id, 'auto');
}
