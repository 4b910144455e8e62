/** What a line of the bank may have paid, and what makes that likely. */
import { isToPerson } from '#core/ledger/categorize/rules';
import type { LedgerPayment } from '#core/payments/earlier/ledger';
import { dayOf } from '#shared/budget/engine/calendar';
import { sumBy } from '#shared/collections';
import { endOfMonth } from '#shared/days';
import { personKey } from '#shared/person-names';
import { text } from '#shared/values';
import { askedOf, hasAccount, isOfSum, lineCents } from './money';
import type { SentPay } from './pay';
import { isFiledOtherwise } from './wages';

/**
 * How many sums are tried to find who shared a transfer. Each further person can double their number, so trying them all would take
 * too long.
 */
const MOST_SUMS = 2_000;

const MOST_DAYS_AWAY = 20;

/**
 * By which part a line may differ from the pay it was sent for. Whoever pays by hand may round, or send somebody's expenses along.
 */
export const DIFFERS = 0.1;

export function isAbout(cents: number, asked: number): boolean {
  return Math.abs(cents - asked) < asked * DIFFERS;
}

export interface Choice {
  lines: readonly LedgerPayment[];
  /** The pay for which the lines were sent. */
  owed: readonly SentPay[];
}

/** The lines that have paid nothing yet. */
export interface Lines {
  near(period: string): readonly LedgerPayment[];
  /** Those that went to whoever gets this pay, and are near its month. */
  to(each: SentPay): readonly LedgerPayment[];
}

export function awayFrom({ lines, owed }: Choice): number {
  const due = dayOf(endOfMonth(owed[0]?.period ?? ''));
  return sumBy(lines, ({ day }) => Math.abs(dayOf(text(day)) - due));
}

export const owedBy = (pay: readonly SentPay[]) => sumBy(pay, ({ owed }) => owed);

/**
 * Those who most likely had a share in a transfer to several people come first. Whoever was sent money of their own, or is owed
 * nothing more as somebody has said, comes last.
 */
export function likeliestFirst(owed: readonly SentPay[], lines: Lines): SentPay[] {
  const sentTo = (each: SentPay) => sumBy(lines.to(each), lineCents);
  return owed.toSorted((one, other) => one.isRestDropped - other.isRestDropped || sentTo(one) - sentTo(other));
}

/** Each sum to which the pay of some of these people adds up, and who they are. */
export function sumsOf(owed: readonly SentPay[]): Map<number, readonly SentPay[]> {
  const sums = new Map<number, readonly SentPay[]>([[0, []]]);
  for (const each of owed) {
    if (sums.size > MOST_SUMS) break;
    for (const [sum, some] of [...sums]) if (!sums.has(sum + each.owed)) sums.set(sum + each.owed, [...some, each]);
  }
  return sums;
}

/**
 * Each line with the people who may share it. A transfer to several people names no account. So one that does has to come to the
 * pay of all of them, which hardly happens by chance.
 */
function sharedBy(owed: readonly SentPay[], lines: readonly LedgerPayment[]): Choice[] {
  const sums = lines.length > 0 && owed.length > 1 ? sumsOf(owed) : null;
  // The pay of some people makes up almost any round sum by chance. So only a line near the month's end may be for just some.
  const isOfMonth = (line: LedgerPayment) => awayFrom({ lines: [line], owed }) <= MOST_DAYS_AWAY;
  const someOf = (line: LedgerPayment) => (hasAccount(line) || !isOfMonth(line) ? null : sums?.get(lineCents(line)));
  return lines.map((line) => ({ lines: [line], owed: someOf(line) ?? owed })).filter((each) => each.owed.length > 1);
}

/** Lines that may have paid several people for one month. */
export function forSeveral(owed: readonly SentPay[], lines: Lines): Choice[] {
  const everybody = likeliestFirst(owed, lines);
  // Those of whom somebody has said that nothing more is owed may have had no share, so the others are also tried alone.
  return [everybody, everybody.filter(({ isRestDropped }) => !isRestDropped)]
    .flatMap((some) => [...Map.groupBy(some, ({ period, currency }) => `${period} ${currency}`).values()])
    .flatMap((ofMonth) => sharedBy(ofMonth, lines.near(ofMonth[0]?.period ?? '')));
}

export function forOne(owed: readonly SentPay[], lines: Lines): Choice[] {
  return owed.flatMap((each) => lines.to(each).map((line) => ({ lines: [line], owed: [each] })));
}

/** Lines that may have paid somebody for two months in a row. */
export function forTwoMonths(owed: readonly SentPay[], lines: Lines): Choice[] {
  return [...Map.groupBy(owed, ({ name }) => personKey(name)).values()].flatMap((months) =>
    months
      .slice(1)
      .flatMap((next, index) =>
        lines.to(next).map((line) => ({ lines: [line], owed: months.slice(index, index + 2) })),
      ),
  );
}

export function inTwoParts(owed: readonly SentPay[], lines: Lines): Choice[] {
  return owed.flatMap((each) =>
    lines.to(each).flatMap((line, index) =>
      lines
        .to(each)
        .slice(index + 1)
        .map((other) => ({ lines: [line, other], owed: [each] })),
    ),
  );
}

/**
 * Lines to people whom payroll doesn't know, alone or beside somebody's own line. A bank may have another name for one of the crew,
 * and many have a part of their pay sent to their family.
 */
export function toStrangers(owed: readonly SentPay[], lines: Lines): Choice[] {
  return [...Map.groupBy(owed, ({ period }) => period)].flatMap(([period, ofMonth]) => {
    const sent = lines.near(period).filter(({ txn }) => isToPerson(txn));
    const withOwn = (each: SentPay, line: LedgerPayment) =>
      lines.to(each).flatMap((own) => (own === line ? [] : [[own, line]]));
    return ofMonth.flatMap((each) =>
      sent.flatMap((line) => [[line], ...withOwn(each, line)].map((some) => ({ lines: some, owed: [each] }))),
    );
  });
}

export function isSumOf({ lines, owed }: Choice): boolean {
  const [{ currency } = { currency: '' }] = owed;
  const isAlike = [...lines, ...owed].every((each) => each.currency === currency);
  return isAlike && sumBy(lines, lineCents) === owedBy(owed);
}

/** Whether the line comes to what is owed, be it with the bank's fee or in another currency. */
export function isOfItsSum({ lines: [line], owed: [each] }: Choice): boolean {
  return line !== undefined && each !== undefined && isOfSum(each, line);
}

/**
 * Whether the line is more than half of somebody's pay. It may be more than is owed, with their expenses, or less, after an advance
 * that nobody has typed.
 */
export function isMostOf({ lines: [line], owed: [each] }: Choice): boolean {
  if (!line || !each) return false;
  const whole = askedOf({ ...each, owed: each.cents }, line, lineCents(line));
  return whole !== null && lineCents(line) > whole / 2 && !isFiledOtherwise(line);
}
