/** The service prices the jobs and words their states. These put the rest of its facts into sentences. */

import type { ScreenBlock } from '#pages/kit/screens/blocks';
import type {
  Deferral,
  NextJob,
  PricedMaintenance,
  ReserveTransfer,
  SystemEntry,
} from '#shared/budget/service-reports/priced-maintenance';
import { say0250 } from '#shared/budget/words/screen-formats';
import { mondayOf } from '#shared/days';
import { STATE_WORDS } from '#shared/provisioning/order/states';
import { capitalize, joinPresent, joinWords, uncapitalize } from '#shared/text';
import { isKeyOf, isPresent } from '#shared/values';
import { overdueWords } from '#shared/vessel/maintenance';
import { dateLong, dayAndMonth, monthName, shortDayText, shortMonthName, shortMonthText } from '#shared/written-days';
import { formatCount } from '#shared/written-money';
import { m0, m2, momentWords } from '../words';

/**
 * Stands in for the head of a job paid from the reserve when the job names none.
 */
const RESERVE_HEAD = 'P11';

/**
 * Anything after "Haul-out" is cut, so "Haul-out 2026" becomes "haul-out"; other names only lose
 * their first capital, to fit inside a sentence.
 */
export function shortName(name: string): string {
  return name.startsWith('Haul-out') ? 'haul-out' : uncapitalize(name);
}

/** What was said of a deferral when the year that takes it was proposed. */
export function proposedWords({ proposed, next_plan, to }: Deferral, captain: string | null): string | null {
  if (!proposed?.note) return null;
  const { by_label, at, note } = proposed;
  // A remark without an author is put down to the captain, and so is one whose author is the
  // current captain.
  const who = !by_label || by_label === captain ? 'The captain’s' : `${by_label}’s`;
  // The plan that takes the job decides the year; the deferral's own target is the fallback. If
  // neither is known, the year is left out and the phrase starts at "proposal".
  const year = next_plan?.fiscal_year ?? to;
  const proposal = joinPresent([year ? `${year}` : null, 'proposal', at && `(${momentWords(at).day})`], ' ');
  return `${who} words on the ${proposal}: “${note}”`;
}

/**
 * Ready words win over a sentence made from the note. With neither, null lets the caller leave the
 * part out.
 */
export function nextPlanWords({ next_plan }: Deferral): string | null {
  if (!next_plan) return null;
  const { words, note, fiscal_year } = next_plan;
  return words || (note ? say0250('phase3.maint.in_next_plan', { fiscal_year, note }) : null);
}

/**
 * Day and month both come from the Monday of the week. A transfer on Wednesday 1 July 2026 reads
 * "week of 29 June, with the June payroll".
 */
export function transferWords({ on, week }: ReserveTransfer): string {
  const monday = mondayOf(on);
  const month = monthName(monday);
  return `week of ${dayAndMonth(monday)}, with the ${month} payroll${week ? ` (Cash, week ${week})` : ''}`;
}

/** "Nov – Dec 2027", "Nov 2026 – Jan 2027". */
export function spanWords(from: string | null, to: string | null): string {
  // With a start but no end, the start day alone is shown. Without a start the result is "—", even
  // if an end is known.
  if (!from || !to) return from ? shortDayText(from) : '—';
  const sharesYear = from.slice(0, 4) === to.slice(0, 4);
  return `${sharesYear ? shortMonthName(from) : shortMonthText(from)} – ${shortMonthText(to)}`;
}

function hours(count: number): string {
  return `${formatCount(count)} h`;
}

/**
 * A job without equipment or without an interval keeps its plain name. Otherwise a generator's
 * number is set apart, so "Gen 1 500 h service" starts "Gen 1 · 500 h service". isPresent, not
 * truthiness, lets a meter at 0 still show.
 */
export function calJob({ name, every_words, last_done, equipment }: NextJob): string {
  if (!equipment || !every_words) return name;
  const last = last_done?.on && `last done ${dateLong(last_done.on)}`;
  const meter = equipment.meter?.last;
  return joinPresent([
    name.replace(/^Gen (\d+) /, 'Gen $1 · '),
    `every ${every_words}`,
    last && joinPresent([last, isPresent(last_done?.hours) && `at ${hours(last_done.hours)}`], ' '),
    isPresent(meter) && `meter ${hours(meter)}`,
  ]);
}

/**
 * The cases run from the least exact date to the most: a span for reserve work, a year for a
 * deferred or undated job, then a day. Overdue words replace the date when there are any. If
 * running hours are known the result ends with them, and booking and place are not told.
 */
export function calWhen(next: NextJob): string {
  const { from_reserve, from, to, status, year, on, moved_from, hours_left, equipment, booked, where } = next;
  if (from_reserve) return `${spanWords(from, to)} · from the reserve`;
  if (status === 'deferred' || (year && !on))
    return joinPresent([year ? `${year}` : 'later', isPresent(moved_from) && `moved from ${moved_from}`]);
  const day = overdueWords(next) ?? (on ? dateLong(on) : 'date to confirm');
  if (isPresent(hours_left)) {
    const pace = equipment?.hours_per_day ? `at about ${equipment.hours_per_day} h a day` : null;
    // −12 hours reads "12 h over", and 0 still reads "0 h left".
    return `${day} · ${joinPresent([hours_left < 0 ? `${hours(-hours_left)} over` : `${hours(hours_left)} left`, pace], ' ')}`;
  }
  // Turns "booked · Antibes" into "booked, Antibes", so the place belongs to the booking. Without
  // a place the pattern isn't found and nothing changes.
  return joinPresent([day, booked && 'booked', where]).replace(' · booked · ', ' · booked, ');
}

/**
 * With fiscal year 2026, a job for 2027 on P09 gives "P09 2027", and its booking is not told. In
 * the same year, or with no year, a booked one gives "P09 · booked".
 */
export function calLine({ from_reserve, head, year, booked }: NextJob, fiscalYear: number): string {
  if (from_reserve) return `${head ?? RESERVE_HEAD} reserve`;
  if (year && year !== fiscalYear) return joinPresent([head, `${year}`], ' ');
  return joinPresent([head, booked && 'booked']);
}

/** What the first itemised estimate is made of. */
export function gen1Note(calendar: readonly SystemEntry[], ccy: string): ScreenBlock[] {
  // Takes the first system in calendar order whose next job has an itemised estimate, whichever
  // system that is; the others are passed over.
  const next = calendar.find((entry) => entry.next && entry.next.estimate.items.length > 0)?.next;
  if (!next) return [];
  const items = next.estimate.items.map(({ what, minor }) => {
    // The separator is chosen before the capital is lowered, since the test looks for "Parts kit".
    // "Parts kit · filters" becomes "parts kit filters", while other items get a comma.
    const words = what.replaceAll(' · ', what.startsWith('Parts kit') ? ' ' : ', ');
    return `${uncapitalize(words)} ${m2(minor, ccy)}`;
  });
  const estimate = `${next.short.replace(/ service$/, '')} estimate ${m2(next.estimate.current_minor, ccy)}`;
  return [{ k: 'note', text: `${estimate} = ${items.join(' + ')}.` }];
}

/**
 * A state with no wording falls back to "ordered", so a raw key doesn't reach the page.
 */
function orderWords(state: string): string {
  return isKeyOf(state, STATE_WORDS) ? uncapitalize(STATE_WORDS[state]) : 'ordered';
}

/**
 * An order without a number gives no note, as the number is the text of the link. pricedInto turns
 * the `order:` act into the order's page.
 */
export function partsOrderNote({ parts_order: order, calendar }: PricedMaintenance): ScreenBlock[] {
  if (!order?.number) return [];
  const short = calendar.find(({ next }) => next && next.job === order.job)?.next?.short ?? 'The next job';
  const waiting = joinWords(order.waiting_for.map(({ name }) => name));
  const text = joinPresent([order.number, orderWords(order.state), waiting && `waiting for ${waiting}`]);
  return [{ k: 'note', text: `${short} · parts kit`, links: [{ text, act: `order:${order.order}` }] }];
}

export function bookedNote({ booked, calendar, currency }: PricedMaintenance): ScreenBlock {
  // The calendar's name for a job is preferred, so the note and the table above it agree; a booked
  // job that is not next in its system keeps the name from the booking.
  const jobs = booked.jobs.map(({ job, name, estimate_minor }) => {
    const known = calendar.find(({ next }) => next && next.job === job)?.next;
    return `${known?.name ?? name} ${m2(estimate_minor, currency)}`;
  });
  const total = `Engineering has ${m0(booked.minor, currency)} booked for jobs`;
  const undated = calendar.flatMap(({ label, next }) => (next ? [] : `${label}: no priced job dated yet.`));
  // With no booked jobs the colon drops out along with the empty list, and the sentence about the
  // total stands alone.
  return { k: 'note', text: [`${joinPresent([total, jobs.join(' + ')], ': ')}.`, ...undated].join(' ') };
}

export function capitalizedList(words: readonly string[]): string {
  return capitalize(words.join(', '));
}
