/** The service's facts about a year. They are kept, so that they also show offline. */
import type { ApprovalStamp, Proposal, Suggestion } from '#shared/budget/plan/facts';
import type { Changes } from '#shared/budget/report/records';
import { isDay } from '#shared/days';
import { compareText } from '#shared/text';
import { isRecord, type JsonRecord, record, recordOrNull, records, text, textOrNull } from '#shared/values';
import type { CalendarChange, CalendarChanges } from '../calendar/periods';
import { readKept } from '../network/kept-answers';
import type { CallResult } from '../network/transport';

/** The months that an open revision has moved so far, and the changes of the calendar behind it. */
export interface RevisionMonths {
  moved: { line: string; month: string; head: string | null; name: string; was_minor: number; now_minor: number }[];
  calendar_changed: (CalendarChanges & { since: string }) | null;
  found_at: string | null;
}

export interface BudgetFacts {
  /** By line. */
  suggest: Record<string, Suggestion>;
  /**
   * Also by line. A line without a reason has no key here, rather than a null.
   */
  locked_why: Record<string, string>;
  calendar_changed: (JsonRecord & { words?: string | null }) | null;
  revision_months: RevisionMonths | null;
  next_year: { fiscal_year: number; opens_on: string } | null;
  /** The oldest first. Null, like the two records by version, when the versions could not be read. */
  proposals: Proposal[] | null;
  /**
   * By version number. A null means that changes were sent but could not be read; a missing key
   * means that none were sent.
   */
  version_changes: Record<number, Changes | null> | null;
  /**
   * A version without a usable stamp has no key.
   */
  version_stamps: Record<number, ApprovalStamp> | null;
  at: string;
  offline: boolean;
}

/**
 * The || turns an empty text into null as well, which ?? would let through.
 */
const wordOf = (value: unknown) => textOrNull(value) || null;
/**
 * Tests the type and not the truth of the value, so 0 stays 0, while a number sent as text becomes
 * null.
 */
const figureOf = (value: unknown) => (typeof value === 'number' ? value : null);

/** The items' values by one of their fields. An item without that field, or without a value, is left out. */
function keyed<Value>(
  items: JsonRecord[],
  keyOf: (item: JsonRecord) => string | number | null,
  read: (item: JsonRecord) => Value | undefined,
): Record<string, Value> {
  // Only undefined drops an item; a null value is kept under its key. If two items share a key,
  // the later one wins.
  const entries = items.flatMap((item) => {
    const [key, value] = [keyOf(item), read(item)];
    return key === null || value === undefined ? [] : [[key, value] as const];
  });
  return Object.fromEntries(entries);
}

function requestOf({ at, by_label, note, target_total_minor }: JsonRecord): Proposal['after_changes_asked'] {
  // A request without a time counts as no request, whatever else it holds.
  if (typeof at !== 'string') return null;
  return { at, by_label: wordOf(by_label), note: wordOf(note), target_total_minor: figureOf(target_total_minor) };
}

function proposedLinesOf(items: unknown): Proposal['lines'] {
  // Null says that no list of lines was sent, which differs from an empty list, a proposal with no
  // lines.
  if (!Array.isArray(items)) return null;
  return records(items).flatMap(({ line, head, bucket, annual_minor }) =>
    typeof line === 'string' && typeof annual_minor === 'number'
      ? [{ line, head: wordOf(head), bucket: textOrNull(bucket) ?? '', annual_minor }]
      : [],
  );
}

function proposalsOf(items: unknown[]): Proposal[] {
  const proposals = records(items).flatMap(({ at, total_minor, ...item }) => {
    // A proposal without a time or a total is dropped whole. The other fields fall back to null,
    // and a missing number to 0.
    if (typeof at !== 'string' || typeof total_minor !== 'number') return [];
    return {
      n: figureOf(item.n) ?? 0,
      at,
      by: wordOf(item.by),
      by_label: wordOf(item.by_label),
      note: wordOf(item.note),
      total_minor,
      lines_sha: wordOf(item.lines_sha),
      after_changes_asked: requestOf(record(item.after_changes_asked)),
      lines: proposedLinesOf(item.lines),
      planned_minor: figureOf(item.planned_minor),
      operational_minor: figureOf(item.operational_minor),
    };
  });
  // The times are compared as text, so the oldest comes first only while they share one format and
  // time zone. The list sorted is the new one from flatMap, not the answer's own.
  return proposals.sort((one, other) => compareText(one.at, other.at));
}

/**
 * Checks no more than that there is a list of lines. The rows in it are checked one by one with
 * isExplained.
 */
function isChanges(value: unknown): value is Changes {
  return isRecord(value) && Array.isArray(value.lines);
}

function isExplained(row: unknown): boolean {
  const { line, reason } = record(row);
  return typeof line === 'string' && typeof record(reason).text === 'string';
}

const versionOf = ({ version }: JsonRecord) => figureOf(version);

function versionChangesOf(items: unknown[]): Record<number, Changes | null> {
  return keyed(records(items), versionOf, ({ changes }) => {
    // Undefined makes keyed leave the version out, while the null below keeps it with unreadable
    // changes. The filter works on a copy, so the answer that was read is not altered.
    if (changes === undefined) return undefined;
    return isChanges(changes) ? { ...changes, lines: changes.lines.filter(isExplained) } : null;
  });
}

function stampOf({ at, by, version, ...item }: JsonRecord): ApprovalStamp | undefined {
  // A stamp must say when and by whom. Undefined, not null, is what makes keyed skip the version.
  if (typeof at !== 'string' || typeof by !== 'string') return undefined;
  const device = record(item.device_app);
  // The names on the left and the values on the right must stay in the same order, as they are
  // matched by position.
  const [label, deviceClass, proof] = [item.by_label, device.class, record(item.proof).kind].map(wordOf);
  // Version and label are left out altogether when missing, because spreading false or null adds
  // no key. The other fields are present with null. A device without a class gives null even if
  // its app is known.
  return {
    at,
    by,
    ...(typeof version === 'number' && { version }),
    ...(label && { by_label: label }),
    received_at: wordOf(item.received_at),
    device_app: deviceClass ? { app: wordOf(device.app), class: deviceClass } : null,
    proof: proof ? { kind: proof } : null,
  };
}

/** Nobody stamps a version of which the owner was only told. */
function versionStampsOf(items: unknown[]): Record<number, ApprovalStamp> {
  return keyed(records(items), versionOf, (item) => (item.kind === 'told' ? undefined : stampOf(item)));
}

function nextYearOf({ fiscal_year, opens_on }: JsonRecord): BudgetFacts['next_year'] {
  // Both parts are needed; with one missing there is no next year to show.
  return typeof fiscal_year === 'number' && typeof opens_on === 'string' ? { fiscal_year, opens_on } : null;
}

function calendarChangesOf(items: unknown): CalendarChange[] {
  return records(items).flatMap(({ starts_on, ends_on, at, ...item }) => {
    // Both ends must be real days. A change that fails is left out without affecting its
    // neighbours.
    if (!isDay(starts_on) || !isDay(ends_on) || typeof at !== 'string') return [];
    const words = {
      period: text(item.period),
      kind: text(item.kind),
      status: text(item.status),
      name: wordOf(item.name),
    };
    return { ...words, starts_on, ends_on, at, fee_minor: figureOf(item.fee_minor), currency: wordOf(item.currency) };
  });
}

function revisionMonthsOf({ moved, calendar_changed, found_at }: JsonRecord): RevisionMonths | null {
  // Without a list of moved months there is no open revision to show, so the calendar's changes
  // are not reported either.
  if (!Array.isArray(moved)) return null;
  const changed = recordOrNull(calendar_changed);
  return {
    moved: records(moved).flatMap(({ line, month, head, name, was_minor, now_minor }) => {
      // The first day is added so that the day check can judge a month: '2026-02' becomes
      // '2026-02-01' and passes, '2026-13' becomes '2026-13-01' and fails.
      if (!isDay(`${month}-01`) || typeof was_minor !== 'number' || typeof now_minor !== 'number') return [];
      return { line: text(line), month: text(month), head: wordOf(head), name: text(name), was_minor, now_minor };
    }),
    calendar_changed: changed && {
      since: text(changed.since),
      added: calendarChangesOf(changed.added),
      moved: calendarChangesOf(changed.moved),
      cancelled: calendarChangesOf(changed.cancelled),
    },
    found_at: wordOf(found_at),
  };
}

/**
 * The report is required and its failure is returned as it is. The versions are asked for only
 * after it succeeds, and losing them costs only the three fields built from them. The time and the
 * offline mark are the report's, not those of the versions.
 */
export async function facts(mcId: number, fy: number): Promise<CallResult<{ facts: BudgetFacts }>> {
  const report = await readKept(mcId, `budget/${fy}`);
  if (!report.ok) return report;
  const history = await readKept(mcId, `budget/${fy}/versions`);
  // A failed history gives false here, so neither name is a list and the proposals, changes and
  // stamps all become null.
  const { proposals, versions } = record(history.ok && history.data);
  const lines = records(report.data.lines);
  const lineOf = ({ qzid }: JsonRecord) => textOrNull(qzid);
  return {
    ok: true,
    facts: {
      suggest: keyed(lines, lineOf, ({ suggest }) => recordOrNull(suggest) ?? undefined),
      locked_why: keyed(lines, lineOf, ({ locked_why }) => textOrNull(locked_why) ?? undefined),
      calendar_changed: recordOrNull(report.data.calendar_changed),
      revision_months: revisionMonthsOf(record(report.data.revision_months)),
      next_year: nextYearOf(record(report.data.next_year)),
      proposals: Array.isArray(proposals) ? proposalsOf(proposals) : null,
      version_changes: Array.isArray(versions) ? versionChangesOf(versions) : null,
      version_stamps: Array.isArray(versions) ? versionStampsOf(versions) : null,
      at: report.at,
      offline: report.offline,
    },
  };
}
