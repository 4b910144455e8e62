/**
 * What went to a payee, or is on its way there, and no other paper accounts for. Any of it may have been for what is to be paid
 * now, and only a person can tell.
 */
import { NUMBERED_WITHIN } from '#core/documents/repeats';
import { unique, uniqueBy } from '#shared/collections';
import { addDays, daysBetween, utcDay } from '#shared/days';
import { toCents } from '#shared/money';
import { isOneOf, text } from '#shared/values';
import type { EarlierPayment } from './find';
import {
  areApart,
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

/** Another paper that may be a copy of the one that is paid now, or the pro forma before it. */
export interface Copy {
  id: number;
  isProforma: boolean;
}

export interface Sent extends EarlierPayment {
  /** What it says of what it pays. */
  says: Paying;
  /** What its own papers leave of it. */
  left: number;
  /** Whether the invoice's number alone does not show that it is for this one. */
  isDoubtful?: boolean;
  /** Another than the payee got it. */
  isElsewhere?: boolean;
  /** Its paper, where that is one. */
  copy?: Copy;
  /** It names the salary that is paid now. */
  isSamePay?: boolean;
  /** A card paid it at the till, where it is for what was bought there. */
  isPurchase?: boolean;
}

export interface Wanted extends Paying {
  /** What its paper comes to, of which it may be a part. */
  whole: number;
  /** The day of its paper; null without one. */
  issued: string | null;
  /** Salaries have a rule of their own for what is of another sum. */
  isPay: boolean;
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
export function mayBePaidElsewhere(wanted: Wanted, { says, left, day }: Pick<Sent, 'says' | 'left' | 'day'>): boolean {
  const { invoiceNumber, issued, isPay, amount } = wanted;
  if (issued === null || isPay || left === 0 || !isSameSum(wanted, says)) return false;
  return tellsInvoice(says.reference, invoiceNumber) || (text(day) >= issued && toCents(amount) % ROUND !== 0);
}

/** How many days usually pass between two payments; null for what was not paid twice. */
function usualGap(days: readonly string[]): number | null {
  const inOrder = unique(days).sort();
  const gaps = inOrder.slice(1).map((day, index) => daysBetween(inOrder[index] ?? day, day));
  return gaps.sort((one, other) => one - other)[Math.floor(gaps.length / 2)] ?? null;
}

/**
 * What may be for it, without what is paid regularly and is due again, as a rent is. A payment of another sum that doesn't name
 * the invoice is told once: on the next day on which the payee is paid for a paper, of which it may be a part.
 */
export function unexplained(wanted: Wanted, sent: readonly Sent[]): Sent[] {
  const { invoiceNumber, issued, whole, isPay } = wanted;
  const paid = sent.filter(({ standing, day, isElsewhere }) => standing === 'paid' && day && !isElsewhere);
  const explained = paid.filter(({ left, day }) => left === 0 && text(day) < utcDay());
  const wasTold = ({ amount, day }: Sent) =>
    explained.some((other) => text(other.day) > text(day) && (amount > whole || amount <= other.amount));

  const mayBeForIt = (each: Sent) => {
    const { says, left, copy, amount, isSamePay, day, standing, isElsewhere, isPurchase } = each;
    if (copy || isSamePay || isSurelyFor(wanted, each)) return true;
    if (day && day < toldSince()) return false;
    if (isElsewhere) return true;
    // Without a paper of its own, it may be for that of the other.
    if (issued === null) return isSameSum(wanted, says) && !areApart(wanted, says);
    if (isOfOneNumber(wanted, says) && left > 0) return true;
    if (isSameSum(wanted, says) && namesNumber(text(says.reference), invoiceNumber)) return true;
    if (isSameSum(wanted, { ...says, amount: left })) return true;
    if (isPay || isPurchase || standing === 'unsure' || namesSibling(text(says.reference), invoiceNumber)) return false;
    return left === amount && !wasTold(each);
  };

  const isAlike = ({ copy, says }: Sent) => (copy ? !copy.isProforma : isSameSum({ ...wanted, amount: whole }, says));
  // What names the invoice is regular only if others under its number are, however often the payee is paid.
  const timesLike = (each: Sent) => {
    const isSure = isSurelyFor(wanted, each);
    const alike = paid.filter((other) => isAlike(other) && (!isSure || other.copy || isSurelyFor(wanted, other)));
    return uniqueBy(alike, ({ copy, day }) => copy?.id ?? day).map(({ day }) => text(day));
  };
  const isDueAgain = (each: Sent) => {
    const gap = usualGap(timesLike(each)) ?? (issued === null && !isSurelyFor(wanted, each) ? MONTH : null);
    const isUnderWay = isOneOf(each.standing, ['open', 'asked']);
    if (gap === null || !each.day || isUnderWay || each.isElsewhere || each.isSamePay || !isAlike(each)) return false;
    const isLate = daysBetween(each.day, utcDay()) >= Math.max(gap, WEEK) * PUNCTUAL;
    return isLate && (each.copy !== undefined || issued === null || each.day < issued);
  };
  return sent
    .filter((each) => mayBeForIt(each) && !isDueAgain(each))
    .map((each) => ({ ...each, words: each.says.reference, isMerelyAlike: !isSurelyFor(wanted, each) }));
}
