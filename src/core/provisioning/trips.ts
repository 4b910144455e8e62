/** The charters and the owner's trips that orders are for. */
import type { PeriodBody, PeriodRow } from '#shared/budget/plan/records';
import { dayParts } from '#shared/days';
import { joinPresent } from '#shared/text';
import { isOneOf, text } from '#shared/values';
import { dayAndMonth } from '#shared/written-days';

/** Those under way or to come, by their first day. */
export function tripsAhead({ periods, today }: { periods: readonly PeriodRow[]; today: string }) {
  // Days are cut to their first ten characters, so that a full timestamp and a plain day compare
  // alike as text. A trip that ends today is still kept.
  return periods
    .filter(({ body }) => isOneOf(body.kind, ['charter', 'owner_trip']) && body.status !== 'cancelled')
    .map(({ qzid, body }) => ({
      ...body,
      qzid,
      starts_on: text(body.starts_on).slice(0, 10),
      ends_on: text(body.ends_on).slice(0, 10),
    }))
    .filter((trip) => trip.ends_on >= today);
}

/** "3–9 Jun" or "28 Jun – 4 Jul". */
function spanWords({ starts_on, ends_on }: PeriodBody): string {
  const [from, until] = [dayParts(starts_on), dayParts(ends_on)];
  const end = dayAndMonth(ends_on);
  return from.month === until.month ? `${from.date}–${end}` : `${dayAndMonth(starts_on)} – ${end}`;
}

/**
 * An owner's trip whose name already says "owner trip" in any case keeps that name; otherwise the
 * label is built from its days and the name is dropped. A charter shows its days first, then its
 * name. Other kinds show their days only when they have no name.
 */
export function periodLabel(period: PeriodBody): string {
  const name = text(period.name);
  if (period.kind === 'owner_trip') return /owner trip/i.test(name) ? name : `Owner trip ${spanWords(period)}`;
  if (period.kind === 'charter') return joinPresent([`Charter ${spanWords(period)}`, name]);
  return name || spanWords(period);
}
