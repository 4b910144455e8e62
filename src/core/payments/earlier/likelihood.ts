/**
 * Which of the payments to a payee may have been for what is to be paid now, although nothing ties them to it. Only a person can
 * tell, so they are asked about.
 */
import { unique, uniqueBy } from '#shared/collections';
import { daysBetween, utcDay } from '#shared/days';
import { namesNumber, namesSibling } from '#shared/papers/invoice-numbers';
import { joinPresent } from '#shared/text';
import { isOneOf, text } from '#shared/values';
import { billedTogether } from './bought-by-card';
import { isOfOtherInvoice, namesWholeOthers } from './other-papers/invoices';
import type { Wanted } from './owed';
import { comeTo, restToPay } from './rest';
import { areApart, isNumbered, isOfOneNumber, isSameSum } from './same-invoice';
import { isSurelyFor, type Sent, toldSince } from './sent';

/** Of the time that usually passes between two payments. What comes sooner is not the next one. */
const PUNCTUAL = 0.75;
/** Days. What no paper tells of may be a fee or a rent. */
const MONTH = 30;
/** Days. What is paid again sooner is no regular payment. */
const WEEK = 7;
/** Days. An invoice has hardly waited longer for a transfer that paid it with others. */
const PAID_TOGETHER_WITHIN = 92;

/** A payment beside what is to be paid now. */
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
  // From here on, it could only be a part, or have paid more than this.
  ['pass', isNeverInParts],
  ['pass', isOfOthersSum],
  ['perhaps', mayBeOfSeveral],
  ['pass', isForOther],
  ['pass', wasAskedAbout],
];

/** A paper under the same number or, without one, the same sum. */
function isOfItsKind({ whole, currency }: Wanted, sent: Sent): boolean {
  return sent.copy ? !sent.copy.isProforma : comeTo(whole, currency, [sent]);
}

/** The day of its paper, however late that was paid, or else of the payment. */
function dayOfThing({ copy, day }: Sent): string {
  return text(copy?.issued ?? day);
}

/** The days of such things that were paid. One in several parts counts once. */
function daysOfItsKind({ wanted, sent, paid }: Beside): string[] {
  // What names the invoice or paid a copy is regular only if others under its number are, however often the payee is paid.
  const isNamed = sent.copy !== undefined || isSurelyFor(wanted, sent);
  const alike = paid.filter(
    (other) => isOfItsKind(wanted, other) && (!isNamed || other.copy || isSurelyFor(wanted, other)),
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

/** A rent or a policy is paid again once it is due. */
function isDueAgain(beside: Beside): boolean {
  const { wanted, sent } = beside;
  const { standing, day, isElsewhere, isSamePay } = sent;
  const isUnderWay = isOneOf(standing, ['open', 'asked']);
  if (!day || isUnderWay || isElsewhere || isSamePay || !isOfItsKind(wanted, sent)) return false;
  if (wanted.issued !== null && dayOfThing(sent) >= wanted.issued) return false;
  const firstGap = wanted.issued === null && !isSurelyFor(wanted, sent) ? MONTH : Number.POSITIVE_INFINITY;
  const gap = usualGap(daysOfItsKind(beside)) ?? firstGap;
  return daysBetween(dayOfThing(sent), dueOn(beside)) >= Math.max(gap, WEEK) * PUNCTUAL;
}

/** How many days usually pass between two payments; null for what was not paid twice. */
function usualGap(days: readonly string[]): number | null {
  const inOrder = unique(days).sort();
  const gaps = inOrder.slice(1).map((day, index) => daysBetween(inOrder[index] ?? day, day));
  return gaps.sort((one, other) => one - other)[Math.floor(gaps.length / 2)] ?? null;
}

/** It was paid on a pro forma. */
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

/** Words alone say what each is for. */
function isOtherWithoutPaper({ wanted, sent: { says } }: Beside): boolean {
  return wanted.issued === null && (!isSameSum(wanted, says) || areApart(wanted, says));
}

/** Another paper may account for all of it, and still leave its words true. */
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

/** Salaries have a rule of their own for what is of another sum. What was called off paid no part, nor did a card at the till. */
function isNeverInParts({ wanted, sent }: Beside): boolean {
  return wanted.isPay || sent.isAtTill === true || isOneOf(sent.standing, ['unsure', 'declined']);
}

/** It is just what another invoice asks for. What was credited may have been paid before. */
function isOfOthersSum({ wanted, sent, paid }: Beside): boolean {
  const { left, amount, isCredit } = sent;
  return !isCredit && left === amount && isOfOtherInvoice(wanted, sent, paid);
}

/** One transfer may have paid several papers that were there, and name or be matched to only some of them. */
function mayBeOfSeveral({ wanted, sent }: Beside): boolean {
  const { day, left, amount } = sent;
  const isEnough = left > 0 && restToPay(wanted.whole, wanted.currency, [{ ...sent, amount: left }]) === 0;
  const hadWaited = wanted.issued && day ? daysBetween(wanted.issued, day) : -1;
  // A month looks like the number of another invoice.
  const isForOne = left === amount && isNumbered(sent.says) && namesWholeOthers(wanted, sent);
  return hadWaited >= 0 && hadWaited <= PAID_TOGETHER_WITHIN && isEnough && !isForOne;
}

function isForOther({ wanted, sent: { says, left, amount } }: Beside): boolean {
  return left < amount || namesSibling(text(says.reference), wanted.invoiceNumber);
}

/** What bears no number may be for any papers that were there before it, or a part of one. */
function mayBeOfAnyBefore({ wanted, sent: { day, says } }: Beside): boolean {
  return wanted.issued !== null && wanted.issued <= text(day) && !isNumbered(says);
}

/**
 * Being asked once is enough, unless it may be of any paper before it. Where nothing else tells, that was on the next day on
 * which the payee was paid for a paper of which it might have been a part.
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

/** Those of them that may have been for it. */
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
