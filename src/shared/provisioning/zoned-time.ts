/** Every day in provisioning is a day on board: that of the yacht's time zone, wherever the reader is. */

import { now } from '#shared/clock';
import { dayOf, type TimeZone } from '#shared/zones';

/** A bare day is itself. What is no time gives its first ten characters. */
export function localDay(time: string, zone?: TimeZone): string {
  return Number.isNaN(Date.parse(time)) ? time.slice(0, 10) : dayOf(time, zone);
}

/** A time as records are stamped: to the whole second. */
export function stampOf(ms: number): string {
  return `${new Date(ms).toISOString().slice(0, 19)}Z`;
}

export function nowSeconds(): string {
  return stampOf(now());
}
