/**
 * Payments whose amount is no single document's: one for several invoices, several for one invoice, one with a tip, one in
 * another currency. A link is made only where the supplier's open documents and payments allow one reading.
 */
import type { Steps } from '#core/base/steps';
import { isRateInto, isReceivedAs, totalAsPaid } from '#core/documents/as-paid';
import { normVendor } from '#core/documents/consolidate/keys';
import { tellsInvoice } from '#core/documents/invoice-numbers';
import { NUMBERED_WITHIN } from '#core/documents/likely-copies';
import { linkDocument } from '#core/documents/links';
import { unlinkedPayments } from '#core/documents/links/decisions';
import { otherPrimaryOn } from '#core/documents/links/lists';
import { type CompanyTransaction, partyName } from '#shared/bank-records';
import { range, sum, sumBy, unique } from '#shared/collections';
import { addDays, daysBetween, hasDayShape } from '#shared/days';
import { NEVER_PAID } from '#shared/document-kinds';
import { smallestUnit, toCents } from '#shared/money';
import { joinPresent } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { isOneOf } from '#shared/values';
import { scoreCurrency, scoreDirection } from './candidates';
import { type DocumentToMatch, isStillOpen } from './documents';
import { isOfAnyMonth, isPossibleDay, quotesAnother, RECURS_WITHIN } from './timing';

/** Among more, a sum comes about by chance. */
const MOST_OPEN = 10;
/** How often the sum of another paper, which is not here, may come about. */
const MOST_CHANCE = 1 / 1000;
/** In the smallest units that people write. */
const ROUND_UNITS = [1000, 100, 10, 1];
const LARGEST_TIP = 0.25;
/** What a payment may come to beside its document after a discount or a fee. */
export const LEAST_PAID_SHARE = 0.95;
/** Some banks tell their rate to a few digits only. */
const ROUNDED_RATE = 0.005;
/** A slip's own payment has its day. A later one may be of the next visit. */
const TIPPED_WITHIN = 3;
/** What the right payment of a slip or an exchanged invoice takes to be shown. Until then a near one proves nothing. */
const SHOWN_WITHIN = 12;
/** Later, one part may be of the next invoice. */
const PAID_WITHIN = 30;
/** Of what somebody has said to be paid: a month's account is paid once its last invoice is due. */
const MARKED_WITHIN = 60;
const NOT_COMBINED = ['proforma', 'credit_note', 'payslip', ...NEVER_PAID] as const;

type Payment = CompanyTransaction;

/** What a run may link. */
export interface Bounds {
  isWanted(document: Pick<DocumentToMatch, 'id'>): boolean;
  /** Whether nothing else is known that keeps the payment from the document. */
  mayBePaidBy(document: Pick<DocumentToMatch, 'id'>, txn: Payment): boolean;
  /** Whether somebody has said that it was paid. */
  wasPaid(document: Pick<DocumentToMatch, 'id'>): boolean;
}

/** Which documents which payments would settle. One of the two lists has a single member. */
interface Reading {
  documents: DocumentToMatch[];
  payments: Payment[];
  /** Otherwise it only speaks against other readings. */
  isCertain: boolean;
  /** Whether something else may have paid the rest. */
  isPart?: boolean;
}

interface Party extends Pick<Bounds, 'wasPaid'> {
  documents: DocumentToMatch[];
  /** Those that no document holds yet. */
  payments: Payment[];
  /** Every payment to the supplier. */
  paid: Payment[];
  /** Whether the money went the document's way, and no person has kept them apart. */
  mayBelong(document: DocumentToMatch, txn: Payment): boolean;
  /** Whether the payment's day and currency suit the document, too. */
  mayPay(document: DocumentToMatch, txn: Payment): boolean;
  /** The last day that the bank has shown. */
  shownTo: string;
}

/** A name in letters that nobody spells out, such as Thai ones, stands for itself. */
const partyNamed = (name: string | null | undefined) => normVendor(name) || (name ?? '').trim();

const centsOf = (amount: number | null) => toCents(Math.abs(amount ?? 0));

/** Every choice of items that makes exactly the sum. */
function choicesOf<Item>(items: readonly Item[], cents: (item: Item) => number, sum: number): Item[][] {
  if (items.length > MOST_OPEN) return [];
  return range(2 ** items.length)
    .map((choice) => items.filter((_item, place) => choice & (1 << place)))
    .filter((chosen) => chosen.length > 0 && sumBy(chosen, cents) === sum);
}

/**
 * Whether the parts of a sum must be its own. Round amounts also make another's sum by chance, and so do equal ones, such as
 * two months' fees.
 */
function isTelling(parts: readonly number[], choices: number, currency: string | null): boolean {
  if (unique(parts).length < parts.length) return false;
  const units = ROUND_UNITS.map((unit) => unit * smallestUnit(currency));
  const roundedTo = units.find((unit) => parts.every((part) => part % unit === 0)) ?? 1;
  return (choices * roundedTo) / sum(parts) <= MOST_CHANCE;
}

/** Infinite for a payment before the document, or without a day. */
function daysAfter({ issueDate }: DocumentToMatch, { date }: Payment): number {
  const days = hasDayShape(issueDate) ? daysBetween(issueDate, date ?? '') : Number.NaN;
  return days >= 0 ? days : Number.POSITIVE_INFINITY;
}

/** Whether a card paid it just before it was written, as what is bought online often is. A transfer was for the last month's. */
function isPaidAhead({ issueDate }: DocumentToMatch, { date, cardLast4 }: Payment): boolean {
  const days = hasDayShape(issueDate) ? daysBetween(date ?? '', issueDate) : Number.NaN;
  return Boolean(cardLast4) && days > 0 && days <= SHOWN_WITHIN;
}

/** Whether the payment's own words are of that document, which was there before. */
function isNamed(document: DocumentToMatch, txn: Payment): boolean {
  const words = joinPresent([txn.narrative, txn.reference]);
  return daysAfter(document, txn) <= NUMBERED_WITHIN && tellsInvoice(words, document.invoiceNumber);
}

/** Whether the bank exchanged the payment into just what the document asks, which hardly happens by chance. */
function isOfVerySum({ total, currency }: DocumentToMatch, txn: Payment): boolean {
  const isExact = txn.currency !== currency && isReceivedAs(txn, { amount: total ?? 0, currency });
  return isExact && isTelling([centsOf(total)], 1, currency);
}

/**
 * Whether an exchanged payment comes to the document: by the bank's own rate or, where it tells none, by that of the day, but for what
 * the bank takes. Of a payment that names the document, as much may also be a discount.
 */
function isExchanged(document: DocumentToMatch, txn: Payment): boolean {
  const { currency } = document;
  const [total, paid] = [Math.abs(document.total ?? 0), Math.abs(txn.amount)];
  if (scoreCurrency(document, txn) !== 0) return false;
  if (isReceivedAs(txn, { amount: total, currency })) return true;
  if (isRateInto(currency, txn) && !isNamed(document, txn))
    return Math.abs(paid * (txn.rate ?? 0) - total) <= total * ROUNDED_RATE;
  return totalAsPaid({ total, currency, paid, paid_in: txn.currency, paid_on: txn.date }) === paid;
}

/** Whether the payment is near the document for a reason, and names it or the bank has since shown all that could be nearer. */
function isNear(document: DocumentToMatch, txn: Payment, shownTo: string): boolean {
  const { total, issueDate, documentType } = document;
  if (!total || !hasDayShape(issueDate)) return false;
  const isShown = isOfVerySum(document, txn) || shownTo >= addDays(issueDate, SHOWN_WITHIN);
  const isTimely = daysAfter(document, txn) <= SHOWN_WITHIN && isShown;
  if (!isTimely && !isNamed(document, txn)) return false;
  if (scoreCurrency(document, txn) === 0) return isExchanged(document, txn);
  const share = Math.abs(txn.amount) / Math.abs(total);
  if (share < 1) return share >= LEAST_PAID_SHARE && isNamed(document, txn);
  return documentType === 'receipt' && share > 1 && share <= 1 + LARGEST_TIP;
}

/** Whether the supplier's bills and payments before these two have found each other, so that only these can be for one another. */
function isNextInTurn(document: DocumentToMatch, txn: Payment, { documents, payments, paid }: Party): boolean {
  const isBefore = (day: string | null, other: string | null) => Boolean(day && other) && (day ?? '') < (other ?? '');
  const earlier = paid.filter((other) => isBefore(other.date, txn.date));
  return (
    earlier.length > 0 &&
    !earlier.some((other) => payments.includes(other)) &&
    !documents.some((other) => isBefore(other.issueDate, document.issueDate))
  );
}

/** Whether the amount shows that it was exchanged. A whole one, such as 150 dollars or 15,000 yen, was mostly asked for as it is. */
function isPlainlyExchanged(document: DocumentToMatch, txn: Payment): boolean {
  const isWhole = centsOf(txn.amount) % (100 * smallestUnit(txn.currency)) === 0;
  return !isWhole || isOfVerySum(document, txn);
}

/**
 * Of monthly payments that were exchanged, the day or the months before must tell. A tip is told from the next visit by its day, and
 * by being alone.
 */
function isOwn(document: DocumentToMatch, txn: Payment, party: Party): boolean {
  const others = (within: number) =>
    party.paid.filter((other) => other !== txn && Math.abs(daysBetween(other.date ?? '', txn.date ?? '')) <= within);
  if (isNamed(document, txn)) return true;
  if (scoreCurrency(document, txn) === 0) {
    const recurs = others(RECURS_WITHIN).some(
      (other) => scoreDirection(document, other) === 1 && isExchanged(document, other),
    );
    const isOfItsMonth = !recurs || !isOfAnyMonth(document, txn) || isNextInTurn(document, txn, party);
    return isOfItsMonth && isPlainlyExchanged(document, txn);
  }
  return daysAfter(document, txn) <= TIPPED_WITHIN && others(SHOWN_WITHIN).length === 0;
}

/** Whether an exchanged payment may be the document's though it isn't near: many invoices are paid only when they are due. */
function isPossible(document: DocumentToMatch, txn: Payment): boolean {
  const isOfItsTime = Number.isFinite(daysAfter(document, txn))
    ? isPossibleDay(document, txn)
    : isPaidAhead(document, txn);
  return isOfItsTime && !quotesAnother(txn, document.invoiceNumber) && isExchanged(document, txn);
}

/** The bank may know the payee by a trading name or in another script. Then the invoice's number tells, or its very sum. */
function exchangedFor(document: DocumentToMatch, payments: readonly Payment[]): Payment[] {
  if (!hasDayShape(document.issueDate)) return [];
  // Of a large ledger, most is too old or wasn't exchanged, which takes the least to see.
  const since = addDays(document.issueDate, -SHOWN_WITHIN);
  return payments.filter(
    (txn) =>
      (txn.date ?? '') >= since &&
      scoreCurrency(document, txn) === 0 &&
      (isOfVerySum(document, txn) || isNamed(document, txn)) &&
      isPossible(document, txn),
  );
}

/**
 * Once somebody has said that an invoice was paid, a late payment is its own, too, if nothing else is possible for either. It may be
 * of any month, so it doesn't speak against the near ones.
 */
function lateReadings({ documents, payments, mayBelong, wasPaid }: Party, near: readonly Reading[]): Reading[] {
  if (!documents.some(wasPaid)) return [];
  const possible = documents.flatMap((document) =>
    payments
      .filter((txn) => mayBelong(document, txn) && isPossible(document, txn))
      .map((txn) => {
        const isLate = daysAfter(document, txn) > SHOWN_WITHIN;
        const isCertain = isLate && wasPaid(document) && isPlainlyExchanged(document, txn);
        return { documents: [document], payments: [txn], isCertain };
      }),
  );
  return undisputed([...near, ...possible]).filter((reading) => reading.isCertain && !near.includes(reading));
}

/**
 * Once somebody has said that an invoice was paid, what names it is its own, however late it came. It may be only a part: the rest was
 * paid ahead, as on a pro forma.
 */
function partReadings({ documents, payments, mayBelong, wasPaid }: Party): Reading[] {
  return documents.filter(wasPaid).flatMap((document) => {
    const named = payments.filter((txn) => mayBelong(document, txn) && isNamed(document, txn));
    const [first] = named;
    if (!first) return [];
    const own = named.filter(({ currency }) => currency === first.currency);
    // Wise adds its fee to each.
    const paid = sumBy(own, ({ amount, fee }) => centsOf(amount) - centsOf(fee?.amount ?? 0)) / 100;
    const asked = totalAsPaid({ ...document, paid, paid_in: first.currency, paid_on: first.date });
    const isPossible = paid > 0 && asked !== null && paid <= Math.abs(asked);
    return isPossible ? { documents: [document], payments: own, isCertain: true, isPart: true } : [];
  });
}

function readingsOf(party: Party): Reading[] {
  const { documents, payments, mayBelong, mayPay, shownTo } = party;
  const byPayment = payments.flatMap((txn) => {
    const possible = documents.filter((document) => mayPay(document, txn));
    const choices = choicesOf(possible, ({ total }) => centsOf(total), centsOf(txn.amount));
    return choices.map((chosen) => {
      const parts = chosen.map(({ total }) => centsOf(total));
      const isCertain =
        isTelling(parts, 2 ** possible.length, txn.currency) || chosen.every((document) => isNamed(document, txn));
      return { documents: chosen, payments: [txn], isCertain };
    });
  });
  const inParts = documents.flatMap((document) => {
    const possible = payments.filter((txn) => mayPay(document, txn));
    const choices = choicesOf(possible, ({ amount }) => centsOf(amount), centsOf(document.total));
    return choices.flatMap((chosen) => {
      const parts = chosen.map(({ amount }) => centsOf(amount));
      const isCertain =
        isTelling(parts, 2 ** possible.length, document.currency) || chosen.every((txn) => isNamed(document, txn));
      return parts.length > 1 ? { documents: [document], payments: chosen, isCertain } : [];
    });
  });
  const near = documents.flatMap((document) =>
    payments
      .filter((txn) => mayBelong(document, txn) && isNear(document, txn, shownTo))
      .map((txn) => ({ documents: [document], payments: [txn], isCertain: isOwn(document, txn, party) })),
  );
  const readings = [...byPayment, ...inParts, ...near, ...lateReadings(party, near)];
  return [...readings, ...undisputed(partReadings(party), readings)];
}

/** Those that share no document and no payment with another. */
function undisputed(readings: readonly Reading[], others = readings): Reading[] {
  const isShared = (one: Reading, other: Reading) =>
    one.documents.some((document) => other.documents.includes(document)) ||
    one.payments.some((txn) => other.payments.includes(txn));
  return readings.filter((reading) => others.every((other) => other === reading || !isShared(reading, other)));
}

/** Links a part for each, so that no pass takes one of them for a copy of the other. Answers how many documents it linked. */
function settle({ documents, payments, isPart }: Reading): number {
  const [first] = documents;
  const [txn] = payments;
  if (!first || !txn) return 0;
  const isSplit = documents.length + payments.length > 2;
  // One document for one payment is what the other passes judge, unless the amounts differ for a reason.
  if (!isSplit && centsOf(first.total) === centsOf(txn.amount)) return 0;
  const isFree = ({ bankMc, id }: Payment) => otherPrimaryOn(bankMc, String(id), first.id) === null;
  if (!documents.every(({ id }) => isStillOpen(id)) || !payments.every(isFree)) return 0;
  const linked = documents.filter((document) => {
    const links = payments.map(({ id, bankMc, amount, currency }) => {
      const part = documents.length > 1 ? document.total : Math.abs(amount);
      const allocated = (isSplit || isPart) && { allocatedAmount: part, allocatedCurrency: currency };
      return linkDocument(document.id, String(id), { by: 'auto', force: true, txnMc: bankMc, ...allocated });
    });
    return links.every(({ ok }) => ok);
  });
  return linked.length;
}

export function* linkCombined(
  mcId: number,
  documents: readonly DocumentToMatch[],
  transactions: readonly CompanyTransaction[],
  { claims, isWanted, mayBePaidBy, wasPaid }: Bounds & { claims: ReadonlyMap<string, number> },
): Steps<number> {
  const open = documents.filter(({ total, documentType }) => total && !isOneOf(documentType, NOT_COMBINED));
  const byParty = Map.groupBy(open, ({ vendor }) => partyNamed(vendor.name));
  byParty.delete('');
  const names = new Map<string, string>();
  const partyOf = (txn: Payment) => {
    const name = partyName(txn);
    const party = names.get(name) ?? partyNamed(name);
    names.set(name, party);
    return party;
  };
  const isFree = (txn: Payment) => txn.id !== null && !claims.has(txnKey(txn.bankMc, txn.id));
  const payments = Map.groupBy(transactions, partyOf);
  const isOfOthers = (txn: Payment) => isFree(txn) && !byParty.has(partyOf(txn));
  const others = open.some(wasPaid) ? transactions.filter(isOfOthers) : [];
  const shownTo = transactions.reduce((latest, { date }) => (date && date > latest ? date : latest), '');
  const unlinked = unlinkedPayments(mcId);
  const mayBelong = (document: DocumentToMatch, txn: Payment) =>
    scoreDirection(document, txn) === 1 &&
    mayBePaidBy(document, txn) &&
    !unlinked.get(document.id)?.has(txnKey(txn.bankMc, txn.id));
  const mayPay = (document: DocumentToMatch, txn: Payment) =>
    scoreCurrency(document, txn) === 1 &&
    daysAfter(document, txn) <= (wasPaid(document) ? MARKED_WITHIN : PAID_WITHIN) &&
    mayBelong(document, txn);
  let linked = 0;
  for (const [party, own] of byParty) {
    const elsewhere = own.filter(wasPaid).flatMap((document) => exchangedFor(document, others));
    const paid = unique([...(payments.get(party) ?? []), ...elsewhere]);
    const free = paid.filter(isFree);
    const readings = readingsOf({ documents: own, payments: free, paid, mayBelong, mayPay, shownTo, wasPaid });
    const certain = undisputed(readings).filter((reading) => reading.isCertain && reading.documents.every(isWanted));
    linked += sumBy(certain, settle);
    yield;
  }
  return linked;
}
