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
  /** Of a payee at the same bank, who has no IBAN there. */
  toAccount?: string | null;
  reference?: string | null;
  /** Its document's own. */
  invoiceNumber?: string | null;
}

const LETTERS = '\\p{L}\\p{N}';

export function isSameSum(one: Paying, other: Paying): boolean {
  return toCents(one.amount) === toCents(other.amount) && one.currency === other.currency;
}

/** Its document says for which invoice a payment is. Without one, the reference has to. */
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
 * Some tills print all in capitals, as their bank does the city. Then the last word at least is the city. A single word before it may
 * be one of the city's, as in "PALMA MALLORCA", or stand in many names, as "MARINA" does.
 */
function shopInCapitals(narrative: string | null | undefined): string | null {
  const { merchant, city } = parseCardNarrative(text(narrative));
  const words = merchant ? [] : text(city).split(' ').slice(0, -1);
  return words.length > 1 ? words.join(' ') : null;
}

/** Accounts change, so it is enough that a name may be the payee's. */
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

/** One of them names the other's invoice. A short number may stand in any words, so it needs the same sum as well. */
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

/** What may be an invoice's number or a date. */
function numbersIn({ reference, invoiceNumber }: Paying): Set<string> {
  const words = joinPresent([reference, invoiceNumber]).toUpperCase();
  return new Set(words.split(new RegExp(`[^${LETTERS}]+`, 'u')).filter((word) => /\d/.test(word)));
}

/** Not by a date, which is a year and what is short beside it, as in "Invoices 05/2026". */
export function isNumbered(paying: Paying): boolean {
  const numbers = [...numbersIn(paying)];
  const others = numbers.filter((number) => !/^20\d\d$/.test(number));
  return others.some((number) => number.length > 2 || others.length === numbers.length);
}

/** Payments in mere words that each name a number of their own are for two things, such as two tickets. */
export function areApart(one: Paying, other: Paying): boolean {
  const [numbers, others] = [numbersIn(one), numbersIn(other)];
  const areComparable = Boolean(one.invoiceNumber) === Boolean(other.invoiceNumber);
  return areComparable && !numbers.isSubsetOf(others) && !others.isSubsetOf(numbers);
}
