/**
 * `AS_OF=03-31` runs the demo, the journeys and the tour as of the next 31 March, and `AS_OF=2028-02-29` as of that day,
 * from ten in the morning UTC, when nearly every time zone has the same date. An empty AS_OF is the real time.
 */
import { setClock, systemClock } from '#shared/clock';
import { range } from '#shared/collections';
import { dayParts, dayStart, HOUR_MS, isDay, utcDay } from '#shared/days';

/** A run of the checks says the same whenever it takes place, and no midnight falls into it. */
const DAY_OF_THE_CHECKS = '2027-10-15';
const STARTS_AT_MS = 10 * HOUR_MS;
/** Two leap years can lie eight years apart. */
const YEARS_AHEAD = 9;

function dayOf(asOf: string): string {
  const today = utcDay();
  const years = range(YEARS_AHEAD).map((ahead) => dayParts(today).year + ahead);
  const day = [asOf, ...years.map((year) => `${year}-${asOf}`).filter((next) => next >= today)].find(isDay);
  if (!day) throw new Error('AS_OF takes a day, such as 03-31 or 2028-02-29.');
  return day;
}

/** In whole hours, so that runs within one hour share their lead, and with it the prepared demo. */
function leadTo(day: string): number {
  const thisHour = Math.floor(Date.now() / HOUR_MS) * HOUR_MS;
  return dayStart(day) + STARTS_AT_MS - thisHour;
}

/** How far ahead of the real time this run is, or behind it. Its processes inherit the figure, so no hour parts them. */
export function leadMs(): number {
  const { env } = process;
  if (!env.AS_OF) return 0;
  env.AS_OF_LEAD_MS ??= String(leadTo(dayOf(env.AS_OF)));
  return Number(env.AS_OF_LEAD_MS);
}

/** Has this process, and those that it starts, keep the day of the checks unless AS_OF says otherwise. */
export function keepDayOfTheChecks(): void {
  process.env.AS_OF ??= DAY_OF_THE_CHECKS;
  leadMs();
}

/** Moves this process, and so its sandbox, to the run's day. A build is moved by `bundle`'s option `leadMs`. */
export function keepRunsTime(): void {
  const lead = leadMs();
  if (lead !== 0) setClock({ ...systemClock, now: () => systemClock.now() + lead });
}
