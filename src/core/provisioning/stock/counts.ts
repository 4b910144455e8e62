/** The counts of the places on board, and when each place is counted next. */
import type { Row } from '#shared/budget/plan/records';
import { valueMilli } from '#shared/budget/rules/advance-and-stock';
import { getOrCreate, sumBy } from '#shared/collections';
import { addDays, dayParts, isDay, makeDay } from '#shared/days';
import { countNeedsApproval, differingLines } from '#shared/provisioning/counts';
import type { CountBody, PlaceBody } from '#shared/provisioning/records';
import { localDay } from '#shared/provisioning/zoned-time';
import { compareText } from '#shared/text';
import { isOneOf } from '#shared/values';
import type { RecordData, StockData } from '../data-set';
import { tripsAhead } from '../trips';
import type { StockQuery } from './levels';

/**
 * Turns the recorded counts into views, newest first, and gives every place its last count and
 * next due day. Counts are sorted before anything else, because both the search for overtaken
 * counts and the lookup of a place's last count rely on the newest coming first. A count is
 * settled once a stock move names it or later counts cover its differences, and a settled count
 * asks for no approval.
 */
const NEWEST_COUNTS = 200;

/** Null for a place that is not counted by the calendar. */
export function nextCount(data: RecordData, place: PlaceBody, lastDay: string | null): string | null {
  const every = place.count?.every;
  if (every === 'charter_start_end') {
    const charters = tripsAhead(data).filter(({ kind }) => kind === 'charter');
    const days = charters.flatMap(({ starts_on, ends_on }) => [starts_on, ends_on]);
    // The day of the last count is skipped, so a place counted this morning on a charter's first
    // day is not due again today but waits for the next start or end.
    return days.find((day) => day >= data.today && day !== lastDay) ?? null;
  }
  if (!isOneOf(every, ['weekly', 'fortnightly', 'monthly'])) return null;
  const first = place.count?.first_on;
  // A place that was counted before may begin anew.
  if (isDay(first) && (!lastDay || first > lastDay)) return first;
  // Never counted and without a first day means due at once.
  if (!lastDay) return data.today;
  // The step runs from the last count, not from first_on, so a late count shifts the rhythm:
  // weekly, last counted on the 10th instead of the 8th, gives the 17th.
  if (every !== 'monthly') return addDays(lastDay, every === 'weekly' ? 7 : 14);
  // A date that the next month lacks runs on into the month after.
  const { year, month, date } = dayParts(lastDay);
  return makeDay(year, month + 1, date);
}

/**
 * Those whose every difference was counted again since, the newest coming first. The later count has found the same
 * difference, so that approving both would move the stock twice.
 */
function countedAgain(newest: readonly Row<CountBody>[]): Set<string> {
  const since = new Map<string, Set<string>>();
  const overtaken = newest.filter(({ body }) => {
    const later = getOrCreate(since, body.location, () => new Set<string>());
    // The check must come before this count's own lines are added, or each count would overtake
    // itself. If later counts cover items A and B, a count differing in A and B is overtaken,
    // while one differing in A and C is not. A count without differences passes too.
    const isOvertaken = differingLines(body).every(({ item }) => later.has(item));
    for (const { item } of body.lines) later.add(item);
    return isOvertaken;
  });
  return new Set(overtaken.map(({ qzid }) => qzid));
}

function countView(data: RecordData, { qzid, body }: Row<CountBody>, isSettled: boolean) {
  const differing = differingLines(body);
  const isWeighty = countNeedsApproval(body, data.item);
  return {
    count: qzid,
    location: body.location,
    kind: body.kind ?? null,
    blind: body.blind ?? null,
    at: body.at ?? null,
    by: body.by ?? null,
    variance_minor:
      body.variance?.total_minor ??
      sumBy(differing, (line) => valueMilli(line.counted_milli - line.expected_milli, line.cost_minor)),
    variance: body.variance ?? null,
    needs_approval: isWeighty && !body.approved && !isSettled,
    approved_by: body.approved?.by ?? null,
    lines: body.lines.length,
  };
}

export function counts(data: StockData, { location }: StockQuery = {}) {
  const moved = new Set(data.moves.map((move) => move.count));
  const rows = data.counts
    .filter(({ body }) => !location || body.location === location)
    .reverse()
    .sort((a, b) => compareText(b.body.at ?? '', a.body.at ?? ''))
    .slice(0, NEWEST_COUNTS);
  const again = countedAgain(rows);
  const newest = rows.map((count) => countView(data, count, moved.has(count.qzid) || again.has(count.qzid)));
  const places = data.locations
    .filter(({ qzid }) => !location || qzid === location)
    .map(({ qzid, body }) => {
      const last = newest.find((count) => count.location === qzid);
      // The moment becomes a day in the data's time zone, since nextCount compares days. A last
      // count without a time leaves the schedule as if the place was never counted.
      const next = nextCount(data, body, last?.at ? localDay(last.at, data.tz) : null);
      return {
        location: qzid,
        name: body.name,
        dept: body.dept ?? null,
        every: body.count?.every ?? 'none',
        counter: body.count?.counter ?? null,
        blind: body.count?.blind ?? true,
        last: last ? { count: last.count, at: last.at, kind: last.kind } : null,
        next_on: next,
        due: next !== null && next <= data.today,
      };
    });
  return { places, counts: newest };
}
