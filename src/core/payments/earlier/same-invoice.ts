/** Whether two payments are for one invoice, although no document or bill of theirs says so. */
import { parseCardNarrative } from '#core/bank/portal/card-narrative';
import type { Parties } from '#core/reconcile/candidates';
import { compactIban } from '#shared/iban';
import { toCents } from '#shared/money';
import { namesNumber, normInvoiceNo, TELLING_NUMBER } from '#shared/papers/invoice-numbers';
import { mayBeOneSupplier, namesSupplier } from '#shared/supplier-names';
import { joinPresent } from '#shared/text';
import { text } from '#shared/values';

/** What a payment says of what it pays. */
export interface Paying {
  amount: number;
  currency: string;
  beneficiaryName?: string | null;
  beneficiaryIban?: string | null;
  /** The account of a payee who is at the same bank, where accounts have no IBAN. */
  toAccount?: string | null;
  reference?: string | null;
  /** The number on its document. */
  invoiceNumber?: string | null;
}

const LETTERS = '\\p{L}\\p{N}';

export function isSameSum(one: Paying, other: Paying): boolean {
  return toCents(one.amount) === toCents(other.amount) && one.currency === other.currency;
}

/** Whether both are for one number. Where a payment has no document, its reference has to tell the number. */
function sharesNumber(one: Paying, other: Paying): boolean {
  if (one.invoiceNumber && other.invoiceNumber)
    return normInvoiceNo(one.invoiceNumber) === normInvoiceNo(other.invoiceNumber);
  const wordsOf = ({ reference, invoiceNumber }: Paying) => joinPresent([reference, invoiceNumber]);
  const numberOf = ({ reference, invoiceNumber }: Paying) => invoiceNumber || reference;
  return namesNumber(wordsOf(one), numberOf(other)) || namesNumber(wordsOf(other), numberOf(one));
}

export function payeeAccountOf({ beneficiaryIban, toAccount }: Pick<Paying, 'beneficiaryIban' | 'toAccount'>): string {
  return compactIban(beneficiaryIban || toAccount);
}

function isSamePayee(one: Paying, other: Paying): boolean {
  const account = payeeAccountOf(one);
  return account !== '' && account === payeeAccountOf(other);
}

/**
 * The shop on a card's purchase that is written all in capitals, where nothing parts the shop from the city. The last word belongs to the
 * city. Of what is before it, a single word tells nothing: it may be the city's, too, as in "PALMA MALLORCA", or stand in many names, as
 * "MARINA" does.
 */
function shopInCapitals(narrative: string | null | undefined): string | null {
  const { merchant, city } = parseCardNarrative(text(narrative));
  const words = merchant ? [] : text(city).split(' ').slice(0, -1);
  return words.length > 1 ? words.join(' ') : null;
}

/** Whether a payment may have gone to the payee. One account or one name is enough, as payees change their accounts. */
export function isLikelyPayee(
  payee: Paying,
  other: Paying,
  { partnerName, merchant, narrative }: Parties = { partnerName: other.beneficiaryName ?? null },
): boolean {
  const { beneficiaryName } = payee;
  const names = [partnerName, merchant || (partnerName ? null : shopInCapitals(narrative))];
  return (
    isSamePayee(payee, other) ||
    names.some((name) => mayBeOneSupplier(beneficiaryName, name)) ||
    namesSupplier(narrative, beneficiaryName)
  );
}

/** Whether the words of one name the other's invoice. A short number doesn't tell, as it may stand in any words. */
function namesInvoice(one: Paying, other: Paying): boolean {
  const number = normInvoiceNo(other.invoiceNumber);
  return number.length >= TELLING_NUMBER && !one.invoiceNumber && namesNumber(text(one.reference), other.invoiceNumber);
}

export function isOfOneNumber(one: Paying, other: Paying): boolean {
  return (isSameSum(one, other) && sharesNumber(one, other)) || namesInvoice(one, other) || namesInvoice(other, one);
}

export function isSameInvoice(one: Paying, other: Paying): boolean {
  return isSamePayee(one, other) && isOfOneNumber(one, other);
}

/** The words with a digit: the numbers of invoices and tickets, but also dates. */
function numbersIn({ reference, invoiceNumber }: Paying): Set<string> {
  const words = joinPresent([reference, invoiceNumber]).toUpperCase();
  return new Set(words.split(new RegExp(`[^${LETTERS}]+`, 'u')).filter((word) => /\d/.test(word)));
}

/** Whether the words bear a number that is no date. A date is a year with something short beside it, as in "Invoices 05/2026". */
export function isNumbered(paying: Paying): boolean {
  const numbers = [...numbersIn(paying)];
  const others = numbers.filter((number) => !/^20\d\d$/.test(number));
  return others.some((number) => number.length > 2 || others.length === numbers.length);
}

/** Whether each names a number of its own, as the payments of two tickets do. */
export function areApart(one: Paying, other: Paying): boolean {
  const [numbers, others] = [numbersIn(one), numbersIn(other)];
  const areComparable = Boolean(one.invoiceNumber) === Boolean(other.invoiceNumber);
  return areComparable && !numbers.isSubsetOf(others) && !others.isSubsetOf(numbers);
}
