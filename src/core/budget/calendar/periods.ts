/** The yacht's calendar: charters, trips, crossings and yard stays. A cancelled period stays in it. */
import { mintQzid } from '#core/sharing/program-ids';
import { primaryOf } from '#core/store/companies';
import { sql } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { no, nonneg } from '#shared/budget/engine/checks';
import { PERIOD_KINDS, PERIOD_STATES } from '#shared/budget/plan/bodies';
import type { PeriodRow } from '#shared/budget/plan/records';
import { WORDS_0250 } from '#shared/budget/words/screen-table';
import { indexBy } from '#shared/collections';
import { isDay } from '#shared/days';
import { parseStamp } from '#shared/stamps';
import { isOneOf, isPresent, type JsonRecord, oneOf, trimmedOrNull } from '#shared/values';
import { attempt } from '../edits/gates';
import { periodsOf } from '../store';
import { writePeriod } from '../store/writers';

/**
 * `object` is the period's qzid; both times are stamps as the entries carry them.
 */
interface WrittenTimes {
  object: string;
  first: string;
  last: string;
}

export interface CalendarChange {
  period: string;
  kind: string;
  starts_on: string;
  ends_on: string;
  status: string;
  name: string | null;
  fee_minor: number | null;
  currency: string | null;
  at: string;
}

/**
 * A period is in one list at most, even when it was both added and cancelled since the moment
 * asked about.
 */
export type CalendarChanges = Record<'added' | 'moved' | 'cancelled', CalendarChange[]>;

/** The periods that touch those days, by their first day. */
export function periods(mcId: number, from: string, to: string): PeriodRow[] {
  // Both ends count, and days compare as text because they are written year first: a period from
  // 2026-04-28 to 2026-05-01 touches a May that begins on 2026-05-01.
  return periodsOf(mcId).filter(({ body }) => body.starts_on <= to && body.ends_on >= from);
}

function storedPeriod(mcId: number, qzid: string): PeriodRow {
  return periodsOf(mcId).find((period) => period.qzid === qzid) ?? no('That period is not in the calendar', 2878);
}

/** Without a qzid the period is new. A change keeps the fields that it does not name. */
export function savePeriod(mcId: number, periodQzid: string | null, given: JsonRecord) {
  return attempt(() => {
    // Kind and both days must be sent on every call, also for a change to a stored period; they
    // are checked before anything is read or written.
    const { kind, starts_on, ends_on } = given;
    if (!isOneOf(kind, PERIOD_KINDS)) no('Choose what she is doing first');
    if (!isDay(starts_on) || !isDay(ends_on)) no('Choose the days first');
    if (ends_on < starts_on) no('It ends before it starts');
    // An empty status counts as not given, so the stored one stays, or 'planned' for a new period.
    // An unknown one is refused.
    const givenStatus = given.status ? (oneOf(given.status, PERIOD_STATES) ?? no('Not a state of a period')) : null;
    // Reports count with these on every device.
    for (const field of ['guests', 'crew', 'fee_minor']) {
      if (isPresent(given[field])) nonneg(given[field], field);
    }

    const stored = periodQzid ? storedPeriod(mcId, periodQzid).body : null;
    const qzid = periodQzid ?? mintQzid('rec');
    // A blank name leaves a stored period's name as it is, while a new period takes the word for
    // its kind.
    const name = trimmedOrNull(given.name) ?? (stored ? (stored.name ?? null) : WORDS_0250.seasons.kinds[kind]);
    const status = givenStatus ?? stored?.status ?? 'planned';
    // The order of the spreads matters: sent fields replace stored ones, and the values settled
    // above replace both, so a raw name or status from `given` cannot get through.
    writePeriod(mcId, qzid, { ...stored, ...given, kind, starts_on, ends_on, name, v: 1, status });
    return { ok: true as const, qzid };
  });
}

export function cancelPeriod(mcId: number, qzid: string) {
  // Sends the whole stored body back, since savePeriod insists on kind and days. The lookup runs
  // before savePeriod starts its own attempt, so the outer one is there to take a refusal for an
  // unknown period.
  return attempt(() => savePeriod(mcId, qzid, { ...storedPeriod(mcId, qzid).body, status: 'cancelled' }));
}

/** When each period was first and last written, on any device. A change made here counts as soon as it is queued. */
function writtenTimes(mcId: number, qzids: readonly string[]): Map<string, WrittenTimes> {
  // The ids travel as one JSON array that json_each unpacks, so the statement stays the same
  // however many periods are asked for.
  const asked = { uid: companyUidOf(primaryOf(mcId)), qzids: JSON.stringify(qzids) };
  const ofThePeriods = "company_uid = @uid AND type = 'rec.period' AND object IN (SELECT value FROM json_each(@qzids))";
  const logged = sql<WrittenTimes>(
    `SELECT object, min(at) AS first, max(at) AS last FROM sync_entries WHERE ${ofThePeriods} GROUP BY object`,
  );
  const queued = sql<{ object: string; at: string }>(
    `SELECT object, max(at) AS at FROM entries_outbox WHERE ${ofThePeriods} AND status = 'queued' GROUP BY object`,
  );
  const times = indexBy(logged.all(asked), ({ object }) => object);
  for (const { object, at } of queued.all(asked)) {
    // A queued time becomes the last one, but the first stays the logged one if there is any.
    // Logged on 1 March and queued on 9 March gives exactly those two; a period that is only
    // queued has the same time for both.
    times.set(object, { object, first: times.get(object)?.first ?? at, last: at });
  }
  return times;
}

/** Those of the periods that were written after the moment, each in the list that tells what became of it. */
export function calendarChanges(mcId: number, rows: readonly PeriodRow[], since: string): CalendarChanges {
  const qzids = rows.map((row) => row.qzid);
  const times = writtenTimes(mcId, qzids);
  // Strictly later: a write at the very moment of `since` is not a change.
  const isLater = (at: string) => parseStamp(at) > parseStamp(since);
  const changes: CalendarChanges = { added: [], moved: [], cancelled: [] };
  for (const { qzid, body } of rows) {
    const written = times.get(qzid);
    // A period with no logged or queued entry has no times and is left out.
    if (!written || !isLater(written.last)) continue;
    const status = body.status ?? 'planned';
    // Judged by the first writing: with `since` at 5 March, a period first written on 1 March and
    // again on 9 March is moved, whichever field changed; one first written on 7 March is added.
    const unlessCancelled = isLater(written.first) ? changes.added : changes.moved;
    // Cancelled wins over both other lists. Fee and currency each fall back to the charter's own
    // on their own, so one may come from the period and the other from its charter.
    (status === 'cancelled' ? changes.cancelled : unlessCancelled).push({
      period: qzid,
      kind: body.kind,
      starts_on: body.starts_on,
      ends_on: body.ends_on,
      status,
      name: body.name ?? null,
      fee_minor: body.fee_minor ?? body.charter?.fee_minor ?? null,
      currency: body.currency ?? body.charter?.currency ?? null,
      at: written.last,
    });
  }
  return changes;
}
