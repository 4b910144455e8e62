/** Whether two payments are for one invoice, although no document or bill of theirs says so. */
import { normInvoiceNo } from '#core/documents/consolidate/keys';
import { compactIban } from '#shared/iban';
import { toCents } from '#shared/money';
import { joinPresent } from '#shared/text';
import { text } from '#shared/values';

/** What a payment says of what it pays. */
export interface Paying {
  amount: number;
  currency: string;
  beneficiaryIban?: string | null;
  /** Of a payee at the same bank, who has no IBAN there. */
  toAccount?: string | null;
  reference?: string | null;
  /** Its document's own. */
  invoiceNumber?: string | null;
}

const TELLING_NUMBER = 4;
const LETTERS = '\\p{L}\\p{N}';

/** Banks drop and replace the marks between a number's parts, so "2026/17" also stands in "Invoice 2026 17, fuel". */
export function namesNumber(words: string, number: string | null | undefined): boolean {
  const parts = text(number)
    .toUpperCase()
    .split(new RegExp(`[^${LETTERS}]+`, 'u'))
    .filter(Boolean);
  if (!parts.some((part) => /\d/.test(part))) return false;
  const pattern = `(?<![${LETTERS}])${parts.join(`[^${LETTERS}]*`)}(?![${LETTERS}])`;
  return new RegExp(pattern, 'u').test(words.toUpperCase());
}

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

/** One of them names the other's invoice. A short number may stand in any words, so it needs the same sum as well. */
function namesInvoice(one: Paying, other: Paying): boolean {
  const number = normInvoiceNo(other.invoiceNumber);
  return number.length >= TELLING_NUMBER && !one.invoiceNumber && namesNumber(text(one.reference), other.invoiceNumber);
}

export function isSameInvoice(one: Paying, other: Paying): boolean {
  if (!isSamePayee(one, other)) return false;
  return (isSameSum(one, other) && sharesNumber(one, other)) || namesInvoice(one, other) || namesInvoice(other, one);
}

/** What may be an invoice's number or a date. */
function numbersIn({ reference, invoiceNumber }: Paying): Set<string> {
  const words = joinPresent([reference, invoiceNumber]).toUpperCase();
  return new Set(words.split(new RegExp(`[^${LETTERS}]+`, 'u')).filter((word) => /\d/.test(word)));
}

/**
 * Enough of a likeness only between payments of a few days: a rent is paid under the same words each month. Two people may give
 * one refund other words, but payments that each name a number of their own are for two things. Beside a paper's number, one in
 * mere words tells nothing: it may be a date, or the bank's own.
 */
export function isAlike(one: Paying, other: Paying): boolean {
  const [numbers, others] = [numbersIn(one), numbersIn(other)];
  const areComparable = Boolean(one.invoiceNumber) === Boolean(other.invoiceNumber);
  const areApart = areComparable && !numbers.isSubsetOf(others) && !others.isSubsetOf(numbers);
  return isSamePayee(one, other) && isSameSum(one, other) && !areApart;
}
