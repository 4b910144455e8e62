/**
 * What went to a payee, or is on its way there, and no other paper accounts for. Any of it may have been for what is to be paid
 * now, and only a person can tell.
 */
import { NUMBERED_WITHIN } from '#core/documents/likely-copies';
import { unique, uniqueBy } from '#shared/collections';
import { addDays, daysBetween, utcDay } from '#shared/days';
import { toCents } from '#shared/money';
import { joinPresent } from '#shared/text';
import { isOneOf, text } from '#shared/values';
import { markedAsPaid } from './marked';
import type { Copy, Wanted } from './owed';
import type { EarlierPayment } from './payment';
import {
  areApart,
  isLikelyPayee,
  isOfOneNumber,
  isSameInvoice,
  isSameSum,
  namesNumber,
  namesSibling,
  type Paying,
  tellsInvoice,
} from './same-invoice';

/** Of the time that usually passes between two payments. What comes sooner is not the next one. */
const PUNCTUAL = 0.75;
/** Days. What no paper tells of may be a fee or a rent. */
const MONTH = 30;
/** Days. What is paid again sooner is no regular payment. */
const WEEK = 7;
/** Cents. Of one round sum there may be two things on any day. */
const ROUND = 1000;

export interface Sent extends EarlierPayment {
  /** What it says of what it pays. */
  says: Paying;
  /** What its own papers leave of it. */
  left: number;
  /** Whether it may be a part of what another paper asks for, where more is known than the days on which the payee was paid. */
  mayBePart?: boolean;
  /** Whether the invoice's number alone does not show that it is for this one. */
  isDoubtful?: boolean;
  /** Another than the payee got it. */
  isElsewhere?: boolean;
  /** Its paper, where that is one. */
  copy?: Copy;
  /** It names the salary that is paid now. */
  isSamePay?: boolean;
}

/** Later, a number may be the next year's. */
export function toldSince(): string {
  return addDays(utcDay(), -NUMBERED_WITHIN);
}

export function isSurelyFor(wanted: Paying, { says, isDoubtful }: Sent): boolean {
  return !isDoubtful && isSameInvoice(wanted, says);
}

/**
 * Whether it may be for it although another got it, such as an agent, a card terminal or the person behind the firm: it is of the
 * very sum, and names the invoice or was paid since its day.
 */
function mayBePaidElsewhere(wanted: Wanted, { says, day }: Pick<Sent, 'says' | 'day'>): boolean {
  const { invoiceNumber, issued, isPay, amount } = wanted;
  if (issued === null || isPay || !isSameSum(wanted, says)) return false;
  return tellsInvoice(says.reference, invoiceNumber) || (text(day) >= issued && toCents(amount) % ROUND !== 0);
}

/** What was sent, as far as it may be for what is wanted. */
export function sentFor(
  wanted: Wanted,
  sent: Omit<Sent, 'isElsewhere' | 'to'>,
  isTheirs = isLikelyPayee(wanted, sent.says),
): Sent[] {
  if (isTheirs) return [sent];
  const mayBe = sent.copy || mayBePaidElsewhere(wanted, sent);
  return mayBe ? [{ ...sent, isElsewhere: true, to: sent.says.beneficiaryName }] : [];
}

/** How many days usually pass between two payments; null for what was not paid twice. */
function usualGap(days: readonly string[]): number | null {
  const inOrder = unique(days).sort();
  const gaps = inOrder.slice(1).map((day, index) => daysBetween(inOrder[index] ?? day, day));
  return gaps.sort((one, other) => one - other)[Math.floor(gaps.length / 2)] ?? null;
}

/**
 * What is of another sum and doesn't name the invoice is told once: on the next day on which the payee is paid for a paper, of
 * which it may be a part.
 */
function mayBePart({ whole, isPay, invoiceNumber }: Wanted, each: Sent, paid: readonly Sent[]): boolean {
  const { standing, left, amount, day, says } = each;
  if (
    isPay ||
    isOneOf(standing, ['unsure', 'declined']) ||
    left < amount ||
    namesSibling(text(says.reference), invoiceNumber)
  )
    return false;
  const wasTold = (other: Sent) =>
    other.left === 0 &&
    text(other.day) > text(day) &&
    text(other.day) < utcDay() &&
    (amount > whole || amount <= other.amount);
  return each.mayBePart ?? !paid.some(wasTold);
}

function mayBeFor(wanted: Wanted, each: Sent, paid: readonly Sent[], isDeposit: boolean, isMarked: boolean): boolean {
  const { says, left, copy, isSamePay, day, isElsewhere } = each;
  // People mark the invoice of a pro forma as paid, and what they paid by hand.
  if (isDeposit ? !isMarked : copy) return true;
  if (isSamePay || isSurelyFor(wanted, each)) return true;
  if (day && day < toldSince()) return false;
  if (isElsewhere) return left > 0;
  // Without a paper of its own, it may be for that of the other.
  if (wanted.issued === null) return isSameSum(wanted, says) && !areApart(wanted, says);
  const isNamed =
    (left > 0 && isOfOneNumber(wanted, says)) ||
    (isSameSum(wanted, says) && namesNumber(text(says.reference), wanted.invoiceNumber));
  return isNamed || isSameSum(wanted, { ...says, amount: left }) || (!isMarked && mayBePart(wanted, each, paid));
}

/** Whether it is one of those that are paid regularly, as a rent is, and the next one is due. */
function isDueAgain(wanted: Wanted, each: Sent, paid: readonly Sent[]): boolean {
  const { issued, whole } = wanted;
  const { copy, standing, day, isElsewhere, isSamePay } = each;
  const isAlike = (one: Sent) => (one.copy ? !one.copy.isProforma : isSameSum({ ...wanted, amount: whole }, one.says));
  if (!day || isOneOf(standing, ['open', 'asked']) || isElsewhere || isSamePay || !isAlike(each)) return false;
  // What names the invoice is regular only if others under its number are, however often the payee is paid.
  const isSure = isSurelyFor(wanted, each);
  const alike = paid.filter((other) => isAlike(other) && (!isSure || other.copy || isSurelyFor(wanted, other)));
  const days = uniqueBy(alike, (other) => other.copy?.id ?? other.day).map((other) => text(other.day));
  const gap = usualGap(days) ?? (issued === null && !isSure ? MONTH : null);
  if (gap === null || daysBetween(day, utcDay()) < Math.max(gap, WEEK) * PUNCTUAL) return false;
  return copy !== undefined || issued === null || day < issued;
}

export function unexplained(wanted: Wanted, sent: readonly Sent[]): Sent[] {
  const paid = sent.filter(({ standing, day, isElsewhere }) => standing === 'paid' && day && !isElsewhere);
  const marked = markedAsPaid(
    wanted,
    paid.filter(({ left, day }) => left > 0 && text(day) >= toldSince()),
  );
  return sent.flatMap((each) => {
    const isDeposit = each.copy?.isProforma || marked.get(each) === true;
    const isMarked = marked.get(each) === false;
    if (!mayBeFor(wanted, each, paid, isDeposit, isMarked) || isDueAgain(wanted, each, paid)) return [];
    const how = joinPresent([each.how, isDeposit && 'on a pro forma'], ' ');
    return [{ ...each, how, words: each.says.reference, isMerelyAlike: !isSurelyFor(wanted, each), isDeposit }];
  });
}
