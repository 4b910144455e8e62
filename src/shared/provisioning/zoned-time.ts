/** Every day in provisioning is a day on board: that of the yacht's time zone, wherever the reader is. */
import { dayOf, type TimeZone } from '#shared/budget/words/formats';
import { nowIso } from '#shared/clock';

/** A bare day is itself. What is no time gives its first ten characters. */
export function localDay(time: string, zone?: TimeZone): string {
  return Number.isNaN(Date.parse(time)) ? time.slice(0, 10) : dayOf(time, zone);
}

/** Now, as records are stamped: to the whole second. */
export function nowSeconds(): string {
  return `${nowIso().slice(0, 19)}Z`;
}
