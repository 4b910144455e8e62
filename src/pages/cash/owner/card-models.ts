/** What the owner's edition adds to the cash page: where the forecast starts, and what has moved since. */

import type { CashAnswer, OperatingNow } from '#shared/cash/forecast';
import { hasDayShape } from '#shared/days';
import { joinPresent } from '#shared/text';
import { dateLong, dayLong } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import { dayOf, timeIn } from '#shared/zones';
import type { CashChip, KeyValue } from '../records';
import { when } from '../words';

type Movement = OperatingNow['movements'][number];

interface Reading {
  tz: string;
  now: string;
  ccy: string;
  floor_minor: number | null;
  read_on: string | null;
}

/**
 * Older movements are not listed one by one: `operatingNowView` folds them into the balance of its
 * first row.
 */
const LISTED_MOVEMENTS = 4;

function signed(minor: number, ccy: string): string {
  // Only a plus has to be added here. Zero gets no sign.
  return `${minor > 0 ? '+' : ''}${money2(minor, ccy)}`;
}

/** A time in a zone that this Mac does not know would be shown hours off. */
function isKnownZone(timeZone: string): boolean {
  try {
    // The constructor throws a RangeError for an unknown zone, so the answer comes from whether it
    // throws, not from the value that is tested.
    return Boolean(new Intl.DateTimeFormat('en-GB', { timeZone }));
  } catch {
    return false;
  }
}

export function lwCashOpening(
  answer: Pick<CashAnswer, 'opening' | 'as_of_at' | 'time_zone' | 'currency' | 'rules'>,
): string {
  const { opening, time_zone: tz, currency, rules } = answer;
  const at = opening.at ?? answer.as_of_at;
  // Without a time, or in an unknown zone, the sentence goes on without the moment instead of
  // naming a wrong one.
  const time = at && isKnownZone(tz) ? `${dayLong(at, tz)}, ${timeIn(at, tz)}` : null;
  const amount = money2(opening.minor, currency);
  const since = `with ${signed(opening.since_read_minor, currency)} recorded since`;
  const start =
    opening.since_read_minor === 0
      ? [`opening ${amount} in the operating account`, time && `(${time})`]
      : [`opening ${amount}: the operating account as read`, time, since];
  return joinPresent([
    joinPresent(start, ' '),
    rules.floor_minor !== null && `floor ${money0(rules.floor_minor, currency)}`,
    !rules.apa_in_operating && 'charter APA money is kept apart',
  ]);
}

/** What was due before counts in the balance by now, or is late. */
export function dueDaysLine(rows: readonly { amount: string; due: string }[], today: string): string | null {
  // Days written as year, month and day sort as text, so `>=` compares them properly, but only
  // after `hasDayShape` has let them through. A top-up due today is still listed.
  const items = rows
    .filter(({ due }) => hasDayShape(due) && due >= today)
    .map(({ amount, due }) => `+${amount} on ${dayLong(due)}`);
  return items.length > 0 ? `Each top-up counts on its due date: ${items.join(', ')}.` : null;
}

export function operatingNowView({ name, read, movements, balance_minor }: OperatingNow, reading: Reading) {
  const { tz, now, ccy, floor_minor, read_on } = reading;
  // The movement just before the listed ones, which relies on the list running from oldest to
  // newest. With six movements this is the second: its balance opens the table and the last four
  // follow. With four or fewer it is undefined, and the table opens with the balance as read.
  const earlier = movements.at(-LISTED_MOVEMENTS - 1);
  const since = earlier?.at ?? read.at;
  // The day is for the note under the table only. `read_on` stands in when the read has no time of
  // its own.
  const readDay = read.at ?? read_on;
  const start: KeyValue = earlier
    ? { k: `${when(earlier.at, tz)} · after ${pastWords(earlier)}`, v: money2(earlier.balance_after_minor, ccy) }
    : { k: read.at ? `${when(read.at, tz)} · as read` : 'As read', v: money2(read.minor, ccy) };
  const listed = movements
    .slice(-LISTED_MOVEMENTS)
    .map((movement) => ({ k: movementWords(movement, reading), v: signed(movement.amount_minor, ccy) }));
  const balance = money2(balance_minor, ccy);
  const on = readDay ? ` on ${dayLong(readDay, tz)}` : '';
  return {
    title: 'Operating balance',
    chip: floorChip(balance_minor, floor_minor),
    balance,
    sub: `${name} · ${dateLong(now, tz)}, ${timeIn(now, tz)}`,
    head: [since ? `Since ${when(since, tz)}` : 'Since the read', 'Amount'],
    rows: [start, ...listed],
    total: { k: 'Balance now', v: balance },
    note: `The balance as read${on}, plus the top-ups received, less the payments on their days.`,
  };
}

function floorChip(balance: number, floor: number | null): CashChip | null {
  if (floor === null) return null;
  // A balance exactly at the floor counts as above it.
  return balance >= floor ? { text: 'Above the floor', tone: 'ok' } : { text: 'Below the floor', tone: 'bad' };
}

/** A bill's words name its payee and its number: the number is the last word that holds a digit. */
function billNumber(what: string): string {
  // "Fuel A-17 deposit" gives "A-17". Words without a digit come back whole.
  return what.split(' ').findLast((word) => /\d/.test(word)) ?? what;
}

function pastWords({ kind, what, ref, amount_minor }: Movement): string {
  if (kind === 'bill') return `${billNumber(what)} was paid`;
  // Money that came in is named by its reference where it has one; other movements keep their own
  // words.
  return amount_minor > 0 ? `${ref ?? what} came in` : what;
}

function movementWords({ at, kind, what, ref, amount_minor }: Movement, { tz, now, ccy }: Reading): string {
  // The hour is added only for a movement of today, with both days taken in the yacht's zone.
  const day = joinPresent([dayLong(at, tz), dayOf(at, tz) === dayOf(now, tz) && timeIn(at, tz)], ' ');
  if (kind === 'bill') return `${what} · paid ${day}`;
  if (amount_minor > 0 && ref) return `${ref} · ${money2(amount_minor, ccy)} received ${day}`;
  // Reached by money going out that is not a bill, and by money in without a reference. A
  // reference already in the words is not repeated.
  return joinPresent([what, ref && !what.includes(ref) && ref, day]);
}
