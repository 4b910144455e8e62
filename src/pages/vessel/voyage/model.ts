/** Which days the voyage shows, and its words. */
import type { DayRange, VoyageTrack } from '#core/vessel/voyage';
import type { VoyageDay } from '#core/vessel/voyage/days';
import type { VoyagePort } from '#core/vessel/voyage/stops';
import { unique } from '#shared/collections';
import { addDays, dayParts, daysBetween, isDay, makeDay } from '#shared/days';
import { joinPresent } from '#shared/text';
import { clamp } from '#shared/values';
import { isLive, MAX_VOYAGE_DAYS } from '#shared/vessel/track';
import { longWeekdayText } from '#shared/written-days';
import { clockOf, lastWeek, shortDayOf } from '../track';

/**
 * The order here is the order of the pills. Mode is derived from the first items, so a new entry
 * also needs a title in portsOf, and withMode treats it as a week unless it gets a case of its
 * own.
 */
export const MODES = [
  ['now', 'Now'],
  ['week', 'This week'],
  ['season', 'Season'],
  ['dates', 'Choose dates'],
] as const;

const APRIL = 4;
const DAYS_AROUND = 3;
const PORTS_SHOWN = 8;

export type Mode = (typeof MODES)[number][0];

/**
 * Both ends of the range belong to it. The picked day may lie outside, for instance after a switch
 * to the season, until the screen has loaded the track and settles on a day that is there.
 */
export interface Shown {
  mode: Mode;
  range: DayRange;
  picked: string;
}

/**
 * Days are written year first with fixed widths, so comparing them as text puts them in calendar
 * order.
 */
function notAfter(day: string, last: string): string {
  return day < last ? day : last;
}

/**
 * On 2026-04-01 this gives that same day, and on 2026-03-31 it gives 2025-04-01.
 */
function seasonStart(today: string): string {
  const { year, month } = dayParts(today);
  return makeDay(month >= APRIL ? year : year - 1, APRIL, 1);
}

/**
 * A missing or malformed day opens this week on today. A day before the week opens a window of
 * seven days with that day in the middle: 2026-02-10 gives 7 to 13 February.
 */
export function openingDays(day: string | undefined, today: string): Shown {
  const week = lastWeek(today);
  const picked = isDay(day) ? day : today;
  if (picked >= week.from) return { mode: 'week', range: week, picked };
  const range = { from: addDays(picked, -DAYS_AROUND), to: notAfter(addDays(picked, DAYS_AROUND), today) };
  return { mode: 'dates', range, picked };
}

/**
 * Moving to chosen dates keeps the range, so the picker starts from what was on show. "Now" goes
 * back to today, while "week" keeps a picked day that falls inside it.
 */
export function withMode({ range, picked }: Shown, mode: Mode, today: string): Shown {
  if (mode === 'dates') return { mode, range, picked };
  if (mode === 'season') return { mode, range: { from: seasonStart(today), to: today }, picked };
  const week = lastWeek(today);
  return { mode, range: week, picked: mode === 'now' || picked < week.from ? today : picked };
}

/**
 * The end is cut first and the start is measured back from it, so a span that is too long loses
 * its earliest days. If both days are after today, the lower bound of 0 leaves today alone.
 */
export function chosenDays(one: string, other: string, today: string): Shown {
  const [first = one, last = other] = [one, other].sort();
  const to = notAfter(last, today);
  // Both ends count as shown days, hence one less than the maximum.
  const span = clamp(daysBetween(first, to), 0, MAX_VOYAGE_DAYS - 1);
  return { mode: 'dates', range: { from: addDays(to, -span), to }, picked: to };
}

/**
 * Undefined comes back only when the voyage has no days at all.
 */
export function dayOfPick({ days }: VoyageTrack, picked: string): VoyageDay | undefined {
  return days.find(({ date }) => date === picked) ?? days.at(-1);
}

/** The picked day when it places her, or else the last that does. */
export function lastPlacedDay(voyage: VoyageTrack, picked: string): string {
  if (dayOfPick(voyage, picked)?.source !== 'none') return picked;
  const lastFrom = (source: VoyageDay['source']) => voyage.days.findLast((day) => day.source === source)?.date;
  // AIS goes first even if an approx day is later, because an estimate is used only when no day
  // has a real position.
  return lastFrom('ais') ?? lastFrom('approx') ?? picked;
}

/**
 * A known state takes the place of the words about recording. The AIS time is added for today
 * alone, and only while her position is live.
 */
export function dayLine({ date, source, state, lastFix }: VoyageDay, { head }: VoyageTrack, today: string): string {
  const isEarly = source === 'approx' || date < (head.recordingSince ?? '').slice(0, 10);
  return joinPresent([
    longWeekdayText(date),
    state ?? (isEarly && 'before recording began'),
    date === today && lastFix && isLive(head) && `AIS ${clockOf(lastFix)}`,
  ]);
}

/**
 * The empty case has to come first, since the other sentences all speak of payments that exist.
 */
export function paidNote({ date, source, place, state, txns }: VoyageDay, today: string): string {
  if (txns.length === 0) return date === today ? 'Nothing paid today yet.' : 'Nothing paid that day.';
  if (source === 'approx') return 'Where she was comes from these card payments — an estimate, not AIS.';
  if (source === 'ais') return `${joinPresent([place, state], ', ')} — from her AIS that day.`;
  return 'No AIS that day — the payments are from the ledger.';
}

function stayWords({ days, from, to }: VoyagePort, mode: Mode): string {
  // Over a short range the port's own wording is enough. Elsewhere a stay within one day becomes a
  // single date such as "5 Mar", and a longer one "5 Mar – 9 Mar".
  if (mode === 'now' || mode === 'week') return days;
  // A stay of just a week begins and ends on one weekday, so the dates decide.
  return unique([shortDayOf(from), shortDayOf(to)]).join(' – ');
}

/**
 * Keeps the last eight ports of the list. When there is none, the reason depends on whether there
 * are positions: with some she was seen but made no stop, without any the track itself is lacking.
 * A distance of zero or null is left out of the note.
 */
export function portsOf({ ports, positions, head, nm, charter }: VoyageTrack, mode: Mode) {
  const titles = {
    now: 'Ports this week',
    week: 'Ports this week',
    season: 'Ports this season',
    dates: 'Ports in these days',
  };
  return {
    title: titles[mode],
    lines: ports.slice(-PORTS_SHOWN).map((port) => ({ name: port.name, when: stayWords(port, mode) })),
    whyNone:
      positions.length > 0
        ? 'She did not lie still anywhere for long.'
        : (head.note ?? 'No AIS track for these days yet.'),
    note: joinPresent([nm ? `${nm} nm sailed` : null, charter?.text]),
  };
}
