/**
 * Which of the payments to a payee may have been for what is to be paid now, although nothing ties them to it. Only a person can
 * tell, so they are asked about.
 */
import { unique, uniqueBy } from '#shared/collections';
import { daysBetween, utcDay } from '#shared/days';
import { differByAddition, namesNumber, namesSibling } from '#shared/papers/invoice-numbers';
import { joinPresent } from '#shared/text';
import { isOneOf, text } from '#shared/values';
import { billedTogether } from './bought-by-card';
import { daysBilled, isOfOtherInvoice, namesWholeOthers } from './other-papers/invoices';
import type { Wanted } from './owed';
import { comeTo, restToPay } from './rest';
import { areApart, isNumbered, isOfOneNumber, isSameSum } from './same-invoice';
import { isRound, isSurelyFor, type Sent, toldSince } from './sent';

/** The next regular payment or invoice comes after at least this part of the time between others. What comes sooner repeats the last. */
const PUNCTUAL = 0.75;
/** Days. What was typed without a paper may be a rent, of which the next is due after a month. */
const MONTH = 30;
/** Days. What is paid again sooner is no regular payment. */
const WEEK = 7;
/** Days. What is billed again later may be the next month's fee. */
const REPLACED_WITHIN = 21;
/** Days. An invoice has hardly waited longer for a transfer that paid it with others. */
const PAID_TOGETHER_WITHIN = 92;

/** One payment, looked at beside what is to be paid now. */
interface Beside {
  wanted: Wanted;
  sent: Sent;
  /** All that the payee was paid. */
  paid: readonly Sent[];
}

type Rule = (beside: Beside) => boolean;

/** "perhaps" asks only whoever pays, since nothing but the payee speaks for it. */
type Verdict = 'ask' | 'pass' | 'perhaps';

/** The first rule that holds for a payment decides, else it is "perhaps". docs/one-purchase.md has the same list, with the reasons. */
const RULES: readonly [verdict: Verdict, holds: Rule][] = [
  ['pass', isDueAgain],
  ['ask', isDeposit],
  ['ask', isOnCopy],
  ['ask', isForIt],
  ['pass', isOld],
  ['pass', isElsewhereForOther],
  ['ask', isElsewhere],
  ['pass', isOtherWithoutPaper],
  ['ask', isWithoutPaper],
  ['ask', namesIt],
  ['ask', isOfItsSum],
  ['ask', isBilledWithOthers],
  ['ask', isBilledTooSoon],
  // From here on, it could only be a part, or have paid more than this.
  ['pass', isNeverInParts],
  ['pass', isOfOthersSum],
  ['perhaps', mayBeOfSeveral],
  ['pass', isForOther],
  ['pass', wasAskedAbout],
];

/** Whether several papers bear its number, as that of a customer or a contract. One alone may be the invoice itself, or its reminder. */
function isOfSeveral({ copies }: Wanted): boolean {
  return copies.length > 1;
}

/**
 * Whether it may be an earlier one of a row of regular payments: it paid a paper under the same number, names a number that several papers
 * bear, or is of the same sum. What has a mere addition, as "896/26-1" has, comes only once.
 */
function isOfItsKind(wanted: Wanted, sent: Sent): boolean {
  const { copy } = sent;
  if (copy) return !copy.isProforma && !differByAddition(copy.number, wanted.invoiceNumber);
  return (isOfSeveral(wanted) && isSurelyFor(wanted, sent)) || comeTo(wanted.whole, wanted.currency, [sent]);
}

/** Regular bills keep their distance however late each is paid, so the day of the paper counts before that of the payment. */
function dayOfThing({ copy, day }: Sent): string {
  return text(copy?.issued ?? day);
}

/** Whether the payment names the invoice's number, or has paid another paper that bears it. */
function isNamed(wanted: Wanted, sent: Sent): boolean {
  return sent.copy !== undefined || isSurelyFor(wanted, sent);
}

/** The days of all payments in that row. What was paid in several parts counts once. */
function daysOfItsKind({ wanted, sent, paid }: Beside): string[] {
  // A payee who is paid every week may still get one invoice twice. So what bears the invoice's number is compared only with others that
  // do.
  const alike = paid.filter(
    (other) => isOfItsKind(wanted, other) && (!isNamed(wanted, sent) || isNamed(wanted, other)),
  );
  return uniqueBy(alike, ({ copy, day }) => copy?.id ?? day).map(dayOfThing);
}

/**
 * What a standing order paid just before the invoice came was for that, however long the invoice has waited since. Its words are the
 * same each time, so what names another invoice is somebody's payment of that.
 */
function dueOn({ wanted, sent: { copy, says } }: Beside): string {
  const isByInvoice = !copy && namesSibling(text(says.reference), wanted.invoiceNumber);
  return isByInvoice ? utcDay() : (wanted.issued ?? utcDay());
}

/** A rent or an insurance premium is paid again each time, so the last payment of it is no reason to ask once the next is due. */
function isDueAgain(beside: Beside): boolean {
  const { wanted, sent } = beside;
  const { standing, day, isElsewhere, isSamePay } = sent;
  const isUnderWay = isOneOf(standing, ['open', 'asked']);
  // Whoever types the number of a paper that was paid means that one, unless several bear it, such as the customer's.
  const isPaidPaper = wanted.issued === null && sent.copy !== undefined && !isOfSeveral(wanted);
  if (!day || isUnderWay || isElsewhere || isSamePay || isPaidPaper || !isOfItsKind(wanted, sent)) return false;
  // Whoever types the very sum again may mean the last bill, however old that was when it was paid.
  const last = wanted.issued === null && isSameSum(wanted, sent.says) ? day : dayOfThing(sent);
  if (wanted.issued !== null && last >= wanted.issued) return false;
  const firstGap = wanted.issued === null && !isSurelyFor(wanted, sent) ? MONTH : Number.POSITIVE_INFINITY;
  const gap = usualGap(daysOfItsKind(beside)) ?? firstGap;
  return daysBetween(last, dueOn(beside)) >= Math.max(gap, WEEK) * PUNCTUAL;
}

/** How many days passed from each of these days to the next, the fewest first. */
function gapsOf(days: readonly string[]): number[] {
  const inOrder = unique(days).sort();
  const gaps = inOrder.slice(1).map((day, index) => daysBetween(inOrder[index] ?? day, day));
  return gaps.sort((one, other) => one - other);
}

/** How many days usually pass from one of these days to the next; null for fewer than two days. */
function usualGap(days: readonly string[]): number | null {
  const gaps = gapsOf(days);
  return gaps[Math.floor(gaps.length / 2)] ?? null;
}

/** What was paid on a pro forma is a deposit, even if it was the whole sum, until the invoice is matched to it, too. */
function isDeposit({ sent }: Beside): boolean {
  return sent.copy?.isProforma === true;
}

function isOnCopy({ sent }: Beside): boolean {
  return sent.copy?.isProforma === false;
}

function isForIt({ wanted, sent }: Beside): boolean {
  return sent.isSamePay === true || isSurelyFor(wanted, sent);
}

function isOld({ wanted, sent: { day } }: Beside): boolean {
  return day !== null && day < toldSince(wanted.issued);
}

function isElsewhere({ sent }: Beside): boolean {
  return sent.isElsewhere === true;
}

function isElsewhereForOther({ sent }: Beside): boolean {
  return sent.isElsewhere === true && sent.left <= 0;
}

function isWithoutPaper({ wanted }: Beside): boolean {
  return wanted.issued === null;
}

/** Without a paper, only the sums and the words can tell that two payments are for two things. */
function isOtherWithoutPaper({ wanted, sent: { says } }: Beside): boolean {
  return wanted.issued === null && (!isSameSum(wanted, says) || areApart(wanted, says));
}

/** A payment that names the invoice and is of its very sum was for it, even if somebody has matched it to another paper. */
function namesIt({ wanted, sent: { says, left } }: Beside): boolean {
  const isNamedWhole = isSameSum(wanted, says) && namesNumber(text(says.reference), wanted.invoiceNumber);
  return isNamedWhole || (left > 0 && isOfOneNumber(wanted, says));
}

function isOfItsSum({ wanted, sent }: Beside): boolean {
  return comeTo(wanted.amount, wanted.currency, [{ ...sent, amount: sent.left }]);
}

function isBilledWithOthers({ wanted, sent, paid }: Beside): boolean {
  return sent.isAtTill === true && wanted.issued !== null && billedTogether(wanted, wanted.issued, paid).includes(sent);
}

/**
 * Suppliers also replace an invoice by one under the next number, and a statement of account may be read as an invoice. What they bill
 * regularly, such as a fee or the stages of a refit, is of one sum as well, but comes in its time. A fixed price, as for a port clearance,
 * is billed at odd times. So only what comes sooner than ever before is asked about.
 */
function isBilledTooSoon({ wanted, sent: { says } }: Beside): boolean {
  const { issued, paperType, whole } = wanted;
  // What is left to pay of an invoice may come to another's sum.
  const billed = { ...wanted, amount: whole };
  if (issued === null || paperType !== 'invoice' || !isSameSum(billed, says)) return false;
  const days = daysBilled(billed);
  const [shortest] = gapsOf(days);
  const isByChance = shortest === undefined && isRound(billed);
  const soon = shortest === undefined ? REPLACED_WITHIN : shortest * PUNCTUAL;
  return !isByChance && days.some((day) => Math.abs(daysBetween(day, issued)) < soon);
}

/**
 * Nobody pays a till's slip or a purchase by card in parts, and what was called off has paid no part of anything. Salaries have a rule of
 * their own for parts. Slips are mostly expenses, which the crew get back beside their pay.
 */
function isNeverInParts({ wanted, sent }: Beside): boolean {
  return (
    wanted.isPay ||
    wanted.paperType === 'receipt' ||
    sent.isAtTill === true ||
    isOneOf(sent.standing, ['unsure', 'declined'])
  );
}

/** Another invoice over its very sum explains a payment. It doesn't explain a credit note, which may lower any invoice. */
function isOfOthersSum({ wanted, sent, paid }: Beside): boolean {
  const { left, amount, isCredit } = sent;
  return !isCredit && left === amount && isOfOtherInvoice(wanted, sent, paid);
}

/** One transfer may have paid several papers that were there, and name or be matched to only some of them. */
function mayBeOfSeveral({ wanted, sent }: Beside): boolean {
  const { day, left, amount } = sent;
  const isEnough = left > 0 && restToPay(wanted.whole, wanted.currency, [{ ...sent, amount: left }]) === 0;
  const hadWaited = wanted.issued && day ? daysBetween(wanted.issued, day) : -1;
  // The month in “Invoices 05/2026” looks like the number of another invoice.
  const isForOne = left === amount && isNumbered(sent.says) && namesWholeOthers(wanted, sent);
  return hadWaited >= 0 && hadWaited <= PAID_TOGETHER_WITHIN && isEnough && !isForOne;
}

function isForOther({ wanted, sent: { says, left, amount } }: Beside): boolean {
  return left < amount || namesSibling(text(says.reference), wanted.invoiceNumber);
}

/** A payment without a number may have been for any of the papers that had come before it, or for a part of one. */
function mayBeOfAnyBefore({ wanted, sent: { day, says } }: Beside): boolean {
  return wanted.issued !== null && wanted.issued <= text(day) && !isNumbered(says);
}

/**
 * People are asked about such a payment only once, unless it may have been for any paper before it. Where no record tells whether they
 * were asked, they were when the payee was next paid for a paper of which this payment might have been a part.
 */
function wasAskedAbout(beside: Beside): boolean {
  const { wanted, sent, paid } = beside;
  const { amount, day, wasTold } = sent;
  if (mayBeOfAnyBefore(beside)) return false;
  const wasAskedWith = (other: Sent) =>
    other.left === 0 &&
    text(other.day) > text(day) &&
    text(other.day) < utcDay() &&
    (amount > wanted.whole || amount <= other.amount);
  return wasTold ?? paid.some(wasAskedWith);
}

/** The payments that may have been for what is wanted, each with what speaks against that. */
export function likelyFor(wanted: Wanted, payments: readonly Sent[]): Sent[] {
  const paid = payments.filter((sent) => sent.standing === 'paid' && sent.day && !sent.isElsewhere);
  return payments.flatMap((sent) => {
    const beside = { wanted, sent, paid };
    const [verdict] = RULES.find(([, holds]) => holds(beside)) ?? ['perhaps'];
    if (verdict === 'pass') return [];
    const how = joinPresent([sent.how, isDeposit(beside) && 'on a pro forma'], ' ');
    const isMerelyAlike = !isSurelyFor(wanted, sent);
    const doubts = { isMerelyAlike, isDeposit: isDeposit(beside), sharesOnlyPayee: verdict === 'perhaps' };
    return [{ ...sent, ...doubts, how, words: sent.says.reference }];
  });
}
