/**
 * `AS_OF=03-31` runs the demo, the journeys and the tour as of the next 31 March. It is always a day ahead, because
 * the browser goes by the real time and would drop a cookie that ends in the past.
 */
import { setClock, systemClock } from '#shared/clock';
import { range } from '#shared/collections';
import { DAY_MS, localDay } from '#shared/days';

function leadTo(monthAndDay: string): number {
  const days = range(366).find((ahead) => localDay(Date.now() + ahead * DAY_MS).slice(5) === monthAndDay);
  if (days === undefined) throw new Error(`AS_OF takes a month and day of the coming year, such as 03-31.`);
  return days * DAY_MS;
}

/** How far ahead of the real time this run is. Its processes inherit the figure, so midnight cannot part them. */
export function leadMs(): number {
  const { env } = process;
  if (!env.AS_OF) return 0;
  env.AS_OF_LEAD_MS ??= String(leadTo(env.AS_OF));
  return Number(env.AS_OF_LEAD_MS);
}

/** Moves this process, and so its sandbox, to the run's day. A build is moved by `bundle`'s option `leadMs`. */
export function keepRunsTime(): void {
  const lead = leadMs();
  if (lead > 0) setClock({ ...systemClock, now: () => systemClock.now() + lead });
}
