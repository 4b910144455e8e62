/** What is left to pay of a sum. */
import { totalAsPaid } from '#core/documents/as-paid';
import { beginningsOf, sumBy } from '#shared/collections';
import { addDays } from '#shared/days';
import { HALF_CENT, roundMoney } from '#shared/money';
import { compareText } from '#shared/text';
import { numberOr, text } from '#shared/values';
import type { EarlierPayment } from './payment';

const NEGLIGIBLE_REST = 0.03;

/** Days. Banks list some payments only after people have marked the bills as paid. */
export const LISTED_WITHIN = 3;

/**
 * What is left of a sum. Only the payee knows how much a payment in another currency came to. If it was less by the rate of the day, "some"
 * is left. If there is no rate of that day, it is "unknown" whether anything is.
 */
type Rest = number | 'some' | 'unknown';

type Paid = Pick<EarlierPayment, 'amount' | 'currency' | 'isCredit' | 'begunAt'> & { day?: string | null };

/** Whether no more is left than a cash discount or a bank's fee, however that was rounded. */
export function isNegligible(rest: number, total: number, currency: string): boolean {
  return rest <= roundMoney(total * NEGLIGIBLE_REST + HALF_CENT, currency);
}

/** What the payments in the sum's own currency have left of it. */
function restAtMost(total: number, currency: string, paid: readonly Paid[]): number {
  const own = paid.filter((each) => each.currency === currency);
  const rest = roundMoney(total - sumBy(own, ({ amount }) => amount), currency);
  return isNegligible(rest, total, currency) ? 0 : rest;
}

/** Payments in one other currency, and what the sum comes to in that by the rate of their first day. Null without a rate. */
function besideMoney(sum: number, currency: string, abroad: readonly Paid[]): { asked: number; paid: number } | null {
  const [first] = abroad;
  if (!first?.day || abroad.some((each) => each.currency !== first.currency)) return null;
  const paid = sumBy(abroad, ({ amount }) => amount);
  const asked = totalAsPaid({ total: sum, currency, paid, paid_in: first.currency, paid_on: first.day });
  return asked === null ? null : { asked, paid };
}

export function restOf(total: number, currency: string, paid: readonly Paid[]): Rest {
  const rest = restAtMost(total, currency, paid);
  const abroad = paid.filter((each) => each.currency !== currency);
  if (rest === 0 || abroad.length === 0) return rest;
  const sums = besideMoney(rest, currency, abroad);
  if (!sums) return 'unknown';
  return sums.asked <= sums.paid ? 0 : 'some';
}

/**
 * What somebody still has to pay beside these payments. Where no rate tells, that counts as nothing: otherwise the rest could never be
 * shown to be paid.
 */
export function restToPay(total: number, currency: string, paid: readonly Paid[]): number {
  const rest = restOf(total, currency, paid);
  return rest === 'some' ? restAtMost(total, currency, paid) : numberOr(rest, 0);
}

/** Whether payments come to just that sum, as far as the rates tell. */
export function comeTo(sum: number, currency: string, paid: readonly Paid[]): boolean {
  const abroad = paid.filter((each) => each.currency !== currency);
  const own = sumBy(paid, (each) => (each.currency === currency ? each.amount : 0));
  const open = roundMoney(sum - own, currency);
  const sums = open > 0 && abroad.length > 0 ? besideMoney(open, currency, abroad) : null;
  return sums ? sums.asked === sums.paid : open === 0;
}

/** What a bill asks for and what was read on its paper, as people may have corrected the bill since. */
export interface BillSum extends Pick<Paid, 'amount' | 'currency'> {
  /** In the bill's currency. */
  printed?: number | null;
  /** When somebody approved the bill as it is now, in ISO form. */
  approvedAt?: string | null;
  /** The bill's day, where it may have asked for less than its paper from the start. */
  askedSince?: string | null;
}

/**
 * Whether a payment surely paid some of what the bill asks now, because it was made after the bill was approved so. This app pays only what
 * was approved. Payments by hand count from a few days later, as banks list them late.
 */
function isOwn({ approvedAt }: BillSum, { isCredit, begunAt, day }: Paid): boolean {
  if (!approvedAt || isCredit) return false;
  return begunAt ? begunAt >= approvedAt : text(day) > addDays(approvedAt.slice(0, 10), LISTED_WITHIN);
}

/** Whether a payment by hand may have paid some of that, because the bill asked for it on that day already. */
function mayBeOwn({ approvedAt, askedSince }: BillSum, { begunAt, day }: Paid): boolean {
  const since = askedSince ?? approvedAt;
  return Boolean(since) && !begunAt && text(day) >= text(since);
}

/** The order in which people may have taken payments and credits off the bill: by day, and all credits after the payments. */
function byMoment({ approvedAt }: BillSum, payments: readonly Paid[]): Paid[] {
  const placeOf = ({ isCredit, day, begunAt }: Paid) =>
    `${isCredit ? 1 : 0} ${text(day)} ${text(begunAt ?? approvedAt)}`;
  return payments.toSorted((one, other) => compareText(placeOf(one), placeOf(other)));
}

/**
 * What a bill comes to, with what was paid of it. It may ask for less than its paper by just what its first payments or credits come to.
 * Then somebody has taken these off, and the bill comes to what its paper says. But if all payments together make just what it asks,
 * nothing was taken off for those that may have paid that.
 */
export function wholeOfBill(bill: BillSum, payments: readonly Paid[]): number {
  const { amount: asked, currency, printed } = bill;
  const onPaper = numberOr(printed, 0);
  if (onPaper <= asked) return asked;
  const before = byMoment(
    bill,
    payments.filter((each) => !isOwn(bill, each)),
  );
  const credits = before.filter(({ isCredit }) => isCredit);
  const isPaid = comeTo(asked, currency, payments);
  const wasTakenOff = (first: readonly Paid[]) =>
    comeTo(onPaper - asked, currency, first) && !(isPaid && first.some((each) => mayBeOwn(bill, each)));
  return [...beginningsOf(before), ...beginningsOf(credits)].some(wasTakenOff) ? onPaper : asked;
}

/** What is owed beside the payments that were surely made. One that waits, is on its way or is in doubt has paid nothing yet. */
export function stillOwed(total: number, currency: string, payments: readonly EarlierPayment[]): number {
  const paid = payments.filter(({ standing }) => standing === 'paid');
  return numberOr(restOf(total, currency, paid), restAtMost(total, currency, paid));
}
