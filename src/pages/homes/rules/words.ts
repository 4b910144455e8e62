/** The words that every home speaks with. */

import type { OwnerSaid } from '#core/homes/records';
import { wholeMoney } from '#pages/charts/words';
import { firstNameOf } from '#pages/kit/format';
import { payeeWords } from '#pages/payments/approval-cards/words';
import { type Balances, byLargest } from '#shared/balances';
import { sumBy } from '#shared/collections';
import { daysBetween, localDay, localTime } from '#shared/days';
import { parseStamp } from '#shared/stamps';
import { joinPresent } from '#shared/text';
import { nearDayText, weekdayName } from '#shared/written-days';

type Stamp = string | null | undefined;

const COUNT_WORDS = ['None', 'One', 'Two', 'Three', 'Four', 'Five', 'Six', 'Seven', 'Eight', 'Nine', 'Ten'];

/** The local day of a stored time; null when it cannot be read. */
export function dayOf(stamp: Stamp): string | null {
  const time = parseStamp(stamp);
  return Number.isNaN(time) ? null : localDay(time);
}

/** Whether a stored time lies on today's calendar day. */
export function isToday(stamp: Stamp, now: number): boolean {
  return dayOf(stamp) === localDay(now);
}

/** "HH:MM" of a stored time; null when it cannot be read. */
export function clockOf(stamp: Stamp): string | null {
  const time = parseStamp(stamp);
  return Number.isNaN(time) ? null : localTime(time);
}

/** "today", "yesterday", "on Monday" within the week, else "on 5 Mar". With the year when it is not this one. */
export function relativeDay(stamp: string, now: number): string {
  const day = dayOf(stamp);
  if (day === null) return 'at an unknown time';
  const days = daysBetween(day, localDay(now));
  if (days === 0) return 'today';
  if (days === 1) return 'yesterday';
  return days > 1 && days < 7 ? `on ${weekdayName(day)}` : `on ${nearDayText(day, localDay(now))}`;
}

/** "today", "yesterday", "Monday" within the week, else "5 Mar". With the year when it is not this one. */
export function shortWhen(stamp: string, now: number): string {
  return relativeDay(stamp, now).replace(/^on /, '');
}

/** "Two", for the start of a sentence. From eleven on in digits. */
export function spelled(count: number): string {
  return COUNT_WORDS[count] ?? String(count);
}

/** "morning", "afternoon" or "evening". */
export function partOfDay(now: number): string {
  const hour = new Date(now).getHours();
  if (hour >= 4 && hour < 12) return 'morning';
  return hour >= 12 && hour < 18 ? 'afternoon' : 'evening';
}

/** "Good morning, Anna". */
export function greeting(now: number, name: string | null): string {
  const person = firstNameOf(name);
  return `Good ${partOfDay(now)}${person ? `, ${person}` : ''}`;
}

/** A category within a sentence: "fuel & bunkering", but "FX". */
export function categoryWords(category: string): string {
  return /^\p{Lu}\p{Ll}/u.test(category) ? category.charAt(0).toLowerCase() + category.slice(1) : category;
}

/** "€1,200 + US$10", the largest first; empty for none. */
export function wholeSums(totals: Readonly<Balances>): string {
  return byLargest(totals)
    .map(([currency, amount]) => wholeMoney(amount, currency))
    .join(' + ');
}

/** Sums by currency, in the order in which the currencies are met. */
export function sumByCurrency<Item extends { currency: string }>(
  items: Iterable<Item>,
  amountOf: (item: Item) => number,
): Record<string, number> {
  const groups = Map.groupBy(items, ({ currency }) => currency);
  return Object.fromEntries([...groups].map(([currency, group]) => [currency, sumBy(group, amountOf)]));
}

const SAID: Record<OwnerSaid['said'], (sum: string) => string> = {
  approved: (sum) => `${sum} is approved and not sent yet`,
  declined: (sum) => `The owner declined ${sum}`,
  question: (sum) => `The owner asks about ${sum}`,
  unfinished: (sum) => `A payment of ${sum} was begun and is not finished`,
};

/** The owner waits for the answer, an approved payment for whoever sends it, and a declined one for whoever cancels it. */
export function saidWords({ said, words, amount, currency, ...payee }: OwnerSaid): { title: string; sub: string } {
  return {
    title: SAID[said](wholeMoney(amount, currency)),
    sub: joinPresent([payeeWords(payee), words && `“${words}”`]),
  };
}
