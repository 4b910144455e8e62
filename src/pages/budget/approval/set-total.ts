/** What Set the total did to a plan: which lines it moved, from what, and at whose wish. */

import { lineLocked } from '#shared/budget/plan/bodies';
import type { PlanBody } from '#shared/budget/plan/records';
import type { ReportLine } from '#shared/budget/report/records';
import { say0250 } from '#shared/budget/words/screen-formats';
import type { WORDS_0250 } from '#shared/budget/words/screen-table';
import { sumBy } from '#shared/collections';
import { isRecord, list, record, text, textOrNull } from '#shared/values';
import type { YearContext } from '../frame/context';
import { bodyOf, bucketLines, versionChanges } from '../frame/plan-lines';
import { norm, ownerName, personName } from '../words/people';

/**
 * Functions on Planned work from the stored plan bodies in detail, those on Served from reasons
 * already worded in the report and the facts. setTotalHow needs both, because it prefers the
 * served words.
 */
type Planned = Pick<YearContext, 'report' | 'detail'>;
type Served = Pick<YearContext, 'report' | 'facts'>;

/** The plan's note of its latest Set the total. Other programs list its lines as records. */
export function markerOf(raw: unknown) {
  // The input is unchecked. Without a numeric target the whole marker is void, while most other
  // fields merely become null when missing.
  if (!isRecord(raw) || typeof raw.target_minor !== 'number') return null;
  // Each entry may be a plain id or a record, and the first string among the entry, line, id and
  // qzid counts. An entry with none gives an empty array, which flatMap drops: "a", { id: "b" }
  // and { id: 7 } become "a" and "b".
  const lines = list(raw.lines).flatMap((entry) => {
    const { line, id, qzid } = record(entry);
    return [entry, line, id, qzid].find((each) => typeof each === 'string') ?? [];
  });
  return {
    at: text(raw.at),
    by: textOrNull(raw.by),
    target_minor: raw.target_minor,
    from_minor: typeof raw.from_minor === 'number' ? raw.from_minor : null,
    scope: textOrNull(raw.scope),
    asked_by: textOrNull(raw.asked_by),
    by_label: textOrNull(raw.by_label),
    asked_by_label: textOrNull(raw.asked_by_label),
    lines,
  };
}

function setMarker({ detail }: Pick<YearContext, 'detail'>) {
  return markerOf(detail?.plan.body.set_total);
}

/** The lines that the latest Set the total moved. */
export function setLines(ctx: Planned): ReportLine[] {
  const marker = setMarker(ctx);
  // A line needs its own set_total and, if the plan has a marker, a place in the marker's list,
  // which keeps out lines moved only by an earlier run. Without a marker the line's own record is
  // enough; a marker with an empty list matches no line.
  return ctx.report.lines.filter(({ qzid }) => bodyOf(ctx, qzid)?.set_total && (marker?.lines.includes(qzid) ?? true));
}

/** A line's year before Set the total moved it. */
export function beforeSet(ctx: Planned, line: ReportLine): number {
  // Falls back to the present amount, so a line without a record adds a difference of 0 to the
  // sums built on this.
  return bodyOf(ctx, line.qzid)?.set_total?.before_minor ?? line.budget_minor;
}

export function setTotalBefore(ctx: Planned): number {
  const marked = setMarker(ctx)?.from_minor;
  if (typeof marked === 'number') return marked;
  // Rebuilt when the marker holds no earlier total, by undoing each move: a total of 48,000 with
  // one line taken from 10,000 to 8,000 gives 48,000 + 2,000 = 50,000.
  return ctx.report.totals.budget_minor + sumBy(setLines(ctx), (line) => beforeSet(ctx, line) - line.budget_minor);
}

/** How many locked lines Set the total left as they were. The shares of a line that it moved have moved too. */
export function lockedCount(ctx: Planned): number {
  const moved = setLines(ctx);
  // A percentage line follows when one of the heads it is reckoned from belongs to a moved line.
  // Moved lines without a head are passed over, as they cannot be a base.
  const follows = ({ qzid, method }: ReportLine) => {
    const heads = method === 'pct_of_lines' ? bodyOf(ctx, qzid)?.pct?.heads : null;
    return moved.some(({ head }) => head !== null && heads?.includes(head));
  };
  const isLocked = ({ qzid }: ReportLine) => {
    const body = bodyOf(ctx, qzid);
    return body !== null && lineLocked(body);
  };
  // The includes test compares objects, not ids. It works because setLines returns the report's
  // own line objects, so bucketLines must hand on those same objects and not copies.
  return bucketLines(ctx.report.lines).filter((line) => !moved.includes(line) && isLocked(line) && !follows(line))
    .length;
}

export function servedSetTotalWords(ctx: Served, line: string): string | null {
  // The report's own changes come before those between versions, so their wording wins when both
  // explain the line.
  const rows = [ctx.report.changes, versionChanges(ctx)].flatMap((changes) => changes?.lines ?? []);
  return (
    rows.find((row) => row.line === line && row.reason.from === 'set_total' && row.reason.text)?.reason.text ?? null
  );
}

function askerOf(asked: PlanBody['changes_asked'], target: number): string | null {
  // A request counts as the cause only if it asked for exactly this total; otherwise nobody is
  // named.
  return asked?.target_total_minor === target ? asked.by : null;
}

/** "Set lower for €480,000, as Helena Voss asked" */
export function setTotalHow(ctx: Planned & Served & Pick<YearContext, 'people'>, line: ReportLine): string | null {
  const served = servedSetTotalWords(ctx, line.qzid);
  const set = bodyOf(ctx, line.qzid)?.set_total;
  // Served words win over anything worked out here. With neither those nor a numeric target on the
  // line, the result is null.
  if (served || typeof set?.target_minor !== 'number') return served;

  const { plan, changes } = ctx.report;
  const { target_minor, before_minor } = set;
  const latest = setMarker(ctx);
  // The latest marker speaks for this line only when the targets agree. If they differ, the line's
  // move belongs to another run, and the marker's earlier total and asker must not be used.
  const marker = latest?.target_minor === target_minor ? latest : null;
  const total = marker?.from_minor;
  // The whole plan's move decides when it is known: from 500,000 to 480,000 reads "lower" even on
  // a line that itself rose. Otherwise the line's own amount is compared, and no change reads
  // "higher".
  const isHigher = typeof total === 'number' ? target_minor > total : line.budget_minor >= before_minor;
  const direction = isHigher ? 'higher' : 'lower';
  const say = (key: keyof typeof WORDS_0250.set_total, facts = {}) =>
    say0250(`set_total.${key}`, { target_minor, ...facts }, plan.currency);

  const compared = changes?.lines.find((row) => row.line === line.qzid);
  // The comparison starts from another figure than the one Set the total began with, so the words
  // name that source: for fiscal year 2026, "The 2025 outturn". This returns before any asker is
  // considered.
  if (compared && compared.from_minor !== before_minor && set.before_source === 'last_year') {
    return say(`after_${direction}`, { source: `The ${plan.fiscal_year - 1} outturn` });
  }
  const asker = marker ? marker.asked_by : askerOf(ctx.detail?.plan.body.changes_asked, target_minor);
  // Normalized ids are compared, so two spellings of one person count as the same. With no asker,
  // or when the asker also set the total, the wording names nobody.
  if (!asker || norm(asker) === norm(latest?.by)) return say(`${direction}_own`);
  // The label stored in the marker comes first, then the known person's name, and last the owner's
  // full name, so the sentence is never left without one.
  return say(direction, { name: marker?.asked_by_label ?? personName(ctx, asker) ?? ownerName(ctx, true) });
}
