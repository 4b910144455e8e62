/**
 * Payments whose amount is no single document's: one for several invoices, several for one invoice, one with a tip, one in
 * another currency. A link is made only where the supplier's open documents and payments allow one reading.
 */
import type { Steps } from '#core/base/steps';
import { totalAsPaid } from '#core/documents/as-paid';
import { linkDocument } from '#core/documents/links';
import { unlinkedPayments } from '#core/documents/links/decisions';
import { otherPrimaryOn } from '#core/documents/links/lists';
import { comeTo } from '#core/payments/earlier/rest';
import { type CompanyTransaction, partyName } from '#shared/bank-records';
import { range, sumBy, unique } from '#shared/collections';
import { daysBetween } from '#shared/days';
import { NEVER_PAID } from '#shared/document-kinds';
import { roundMoney } from '#shared/money';
import { normVendor } from '#shared/supplier-names';
import { txnKey } from '#shared/txn-key';
import { isOneOf } from '#shared/values';
import { scoreCurrency, scoreDirection } from './candidates';
import { type DocumentToMatch, isStillOpen } from './documents';
import {
  centsOf,
  type Dealings,
  daysAfter,
  exchangedFor,
  isNamed,
  isNear,
  isOwn,
  isPlainlyExchanged,
  isTelling,
  mayBeExchangedFor,
  SHOWN_WITHIN,
  wentToItsAccount,
} from './near-sums';
import { loadDeposits } from './strict/payments';

/** Among more, a sum comes about by chance. */
const MOST_OPEN = 10;
/** Later, one part may be of the next invoice. */
const PAID_WITHIN = 30;
/** Of what somebody has said to be paid: a month's account is paid once its last invoice is due. */
const MARKED_WITHIN = 60;
/** A yard asks for its deposit long before the work. */
const AHEAD_WITHIN = 300;
const NOT_COMBINED = ['credit_note', 'payslip', ...NEVER_PAID] as const;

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

interface Party extends Dealings, Pick<Bounds, 'wasPaid'> {
  /** Whether the money went the document's way, and no person has kept them apart. */
  mayBelong(document: DocumentToMatch, txn: Payment): boolean;
  /** Whether the payment's day and currency suit the document, too. */
  mayPay(document: DocumentToMatch, txn: Payment): boolean;
  /** Whether it was made before the document came, on a pro forma. */
  mayBeDeposit(document: DocumentToMatch, txn: Payment): boolean;
  /** The last day that the bank has shown. */
  shownTo: string;
}

/** A name in letters that nobody spells out, such as Thai ones, stands for itself. */
const partyNamed = (name: string | null | undefined) => normVendor(name) || (name ?? '').trim();

/** Every choice of items that makes exactly the sum. */
function choicesOf<Item>(items: readonly Item[], cents: (item: Item) => number, sum: number): Item[][] {
  if (items.length > MOST_OPEN) return [];
  return range(2 ** items.length)
    .map((choice) => items.filter((_item, place) => choice & (1 << place)))
    .filter((chosen) => chosen.length > 0 && sumBy(chosen, cents) === sum);
}

/**
 * Once somebody has said that an invoice was paid, a late payment is its own, too, if nothing else is possible for either. It may be
 * of any month, so it doesn't speak against the near ones.
 */
function lateReadings({ documents, payments, mayBelong, wasPaid }: Party, near: readonly Reading[]): Reading[] {
  if (!documents.some(wasPaid)) return [];
  const possible = documents.flatMap((document) =>
    payments
      .filter((txn) => mayBelong(document, txn) && mayBeExchangedFor(document, txn))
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

const isProforma = ({ documentType }: DocumentToMatch) => documentType === 'proforma';
const isExchanged = (document: DocumentToMatch, txn: Payment) => scoreCurrency(document, txn) === 0;

/** Whether these are all that the supplier got since the invoice. */
function areAllSince(document: DocumentToMatch, chosen: readonly Payment[], { paid }: Party): boolean {
  return chosen.length === paid.filter((txn) => Number.isFinite(daysAfter(document, txn))).length;
}

/** Whether payments come to a sum in another currency, but for what the bank takes. */
function comeToAbroad(total: number, currency: string | null, payments: readonly Payment[]): boolean {
  const paid = payments.map(({ amount, currency, date }) => ({ amount: Math.abs(amount), currency, day: date }));
  return currency !== null && comeTo(total, currency, paid);
}

/**
 * Of payments from another currency: those that make up a marked invoice, as a deposit with the rest or all that its supplier got since,
 * and one for several invoices, which it names or which are all that somebody has marked.
 */
function exchangedReadings(party: Party): Reading[] {
  const { documents, payments, mayBelong, mayBeDeposit, wasPaid } = party;
  const isTimely = (document: DocumentToMatch, txn: Payment) =>
    daysAfter(document, txn) <= MARKED_WITHIN && mayBelong(document, txn);
  const inParts = documents.filter(wasPaid).flatMap((document) => {
    const parts = payments.filter((txn) => isTimely(document, txn));
    const deposits = payments.filter((txn) => mayBeDeposit(document, txn));
    const choices = deposits.flatMap((deposit) => [[deposit], ...parts.map((rest) => [deposit, rest])]);
    if (parts.length > 1 && areAllSince(document, parts, party)) choices.push(parts);
    return choices
      .filter((chosen) => chosen.some((txn) => isExchanged(document, txn)))
      .filter((chosen) => comeToAbroad(centsOf(document.total) / 100, document.currency, chosen))
      .map((chosen) => ({ documents: [document], payments: chosen, isCertain: true }));
  });
  const atOnce = payments.flatMap((txn) => {
    const possible = documents.filter((document) => isExchanged(document, txn) && isTimely(document, txn));
    const named = possible.filter((document) => isNamed(document, txn));
    const chosen = named.length > 1 ? named : possible.filter(wasPaid);
    const [currency = null, ...others] = unique(chosen.map((document) => document.currency));
    const total = sumBy(chosen, (document) => centsOf(document.total)) / 100;
    const isSum = chosen.length > 1 && others.length === 0 && comeToAbroad(total, currency, [txn]);
    return isSum ? { documents: chosen, payments: [txn], isCertain: true } : [];
  });
  return [...inParts, ...atOnce];
}

/** One payment for several invoices, or several for one, that come to the very sum. */
function exactReadings(party: Party): Reading[] {
  const { documents, payments, mayPay, mayBeDeposit, wasPaid } = party;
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
    const isDeposit = (txn: Payment) => !isExchanged(document, txn) && mayBeDeposit(document, txn);
    const possible = payments.filter((txn) => mayPay(document, txn) || isDeposit(txn));
    const choices = choicesOf(possible, ({ amount }) => centsOf(amount), centsOf(document.total));
    return choices.flatMap((chosen) => {
      const parts = chosen.map(({ amount }) => centsOf(amount));
      const isCertain =
        isTelling(parts, 2 ** possible.length, document.currency) ||
        chosen.every((txn) => isNamed(document, txn)) ||
        // Instalments are mostly equal, so then they have to be all that the supplier got.
        (wasPaid(document) && (areAllSince(document, chosen, party) || chosen.some(isDeposit)));
      return parts.length > 1 ? { documents: [document], payments: chosen, isCertain } : [];
    });
  });
  return [...byPayment, ...inParts];
}

/** One payment for one document, though it is of another sum. */
function nearReadings(party: Party): Reading[] {
  const { documents, payments, mayBelong, shownTo } = party;
  const near = documents.flatMap((document) =>
    payments
      .filter((txn) => mayBelong(document, txn) && isNear(document, txn, shownTo))
      .map((txn) => ({ documents: [document], payments: [txn], isCertain: isOwn(document, txn, party) })),
  );
  return [...near, ...lateReadings(party, near)];
}

function readingsOf(party: Party): Reading[] {
  const proformas = { ...party, documents: party.documents.filter(isProforma) };
  const invoices = { ...party, documents: party.documents.filter((document) => !isProforma(document)) };
  const readings = [...exactReadings(invoices), ...nearReadings(invoices)];
  const lessSure = [exchangedReadings(invoices), partReadings(invoices), nearReadings(proformas)];
  for (const others of lessSure) readings.push(...undisputed(others, readings));
  return readings;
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
  const whole = sumBy(documents, ({ total }) => centsOf(total));
  const linked = documents.filter((document) => {
    const links = payments.map(({ id, bankMc, amount, currency }) => {
      // Several invoices also share what the bank has taken for an exchange.
      const part = roundMoney((Math.abs(amount) * centsOf(document.total)) / whole, currency);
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
  // Nobody has to pay a pro forma.
  const open = documents.filter(
    (document) =>
      document.total && !isOneOf(document.documentType, NOT_COMBINED) && (!isProforma(document) || wasPaid(document)),
  );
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
  const deposits = loadDeposits(mcId);
  const mayBeDeposit = (document: DocumentToMatch, txn: Payment) => {
    const ahead = deposits.has(txnKey(txn.bankMc, txn.id)) ? daysBetween(txn.date ?? '', document.issueDate ?? '') : 0;
    return ahead > 0 && ahead <= AHEAD_WITHIN && mayBelong(document, txn);
  };
  let linked = 0;
  for (const [name, own] of byParty) {
    const elsewhere = own
      .filter(wasPaid)
      .flatMap((document) => [
        ...exchangedFor(document, others),
        ...others.filter((txn) => wentToItsAccount(document, txn)),
      ]);
    const paid = unique([...(payments.get(name) ?? []), ...elsewhere]);
    const free = paid.filter(isFree);
    const party = { documents: own, payments: free, paid, mayBelong, mayPay, mayBeDeposit, shownTo, wasPaid };
    const readings = readingsOf(party);
    const certain = undisputed(readings).filter((reading) => reading.isCertain && reading.documents.every(isWanted));
    linked += sumBy(certain, settle);
    yield;
  }
  return linked;
}
