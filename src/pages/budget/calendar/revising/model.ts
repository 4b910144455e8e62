/** What a revision after a change of the calendar moves, and the words that tell it. */

import type { CalendarChange, CalendarChanges } from '#core/budget/calendar/periods';
import type { ShapeAnswer, ShapeRow } from '#core/budget/calendar/shape';
import type { RevisionMonths } from '#core/budget/views/facts';
import { twelve } from '#shared/budget/engine/spreads';
import type { PlanTotals, Season, VersionBody } from '#shared/budget/plan/records';
import { linesInForce, planTotals } from '#shared/budget/plan/versions';
import type { ReportLine } from '#shared/budget/report/records';
import { getOrCreate, indexBy, sum, unique } from '#shared/collections';
import { monthOf } from '#shared/days';
import { joinPresent } from '#shared/text';
import { monthName } from '#shared/written-days';
import type { PlanDetail } from '../../frame/context';
import { fiscalMonthName, nightsOf, spanOf } from '../../words/days';
import { screenMoney0, screenMoney2, sgn } from '../../words/money';
import { kindInSentence } from '../periods';

/**
 * The two lists of amounts run in the plan's own order of months, and months_moved holds positions
 * in them, not calendar months.
 */
export type MovedRow = Pick<ShapeRow, 'line' | 'head' | 'name' | 'before_minor' | 'after_minor' | 'months_moved'>;

export interface RevisionView {
  rows: MovedRow[];
  revision: ShapeAnswer['revision'] | null;
  /** The service told which months have moved already; a dry run tells which would. */
  isServed: boolean;
}

/**
 * The fate is the name of the list that a change came from. It has to be kept on the change
 * itself, because changesOf puts the three lists into one.
 */
export type Change = CalendarChange & { fate: keyof CalendarChanges };

/** By how much a revision changes the years of the version in force. */
export type YearChanges = PlanTotals & { keepsEveryYear: boolean };

export function changesOf(changed: CalendarChanges | null | undefined): Change[] {
  // The order is fixed as added, moved, cancelled, whatever the dates are. With nothing to read
  // the optional chain stops early and each fate adds an empty list, so the result is an empty
  // array and not null.
  return (['added', 'moved', 'cancelled'] as const).flatMap(
    (fate) => changed?.[fate].map((change) => ({ ...change, fate })) ?? [],
  );
}

export function servedRevision(
  { moved, calendar_changed: changed, found_at }: RevisionMonths,
  lines: readonly Pick<ReportLine, 'qzid' | 'monthly_minor'>[],
  startMonth: number,
): RevisionView {
  const rows = new Map<string, MovedRow>();
  // The service sends one entry for a line and month, and a line may occur several times. The map
  // gathers these into one row and keeps the lines in the order of their first entry.
  for (const { line, month, head, name, was_minor, now_minor } of moved) {
    const row = getOrCreate(rows, line, () => {
      // Months that did not move keep the report's figure on both sides. The amounts are copied
      // twice because the loop writes into them: one shared array would make before and after
      // equal, and no copy at all would alter the report. A line that is not found starts from
      // zeros.
      const months = lines.find(({ qzid }) => qzid === line)?.monthly_minor ?? twelve(0);
      return { line, head, name, before_minor: [...months], after_minor: [...months], months_moved: [] };
    });
    // Turns a calendar month into a position in the plan's year. With a start in October, March is
    // (3 - 10 + 12) % 12 = 5 and October is 0. Without the added 12 March would give -7, since the
    // remainder keeps its sign in JavaScript.
    const index = (Number(month.slice(5, 7)) - startMonth + 12) % 12;
    row.before_minor[index] = was_minor;
    row.after_minor[index] = now_minor;
    row.months_moved?.push(index);
  }
  const kinds = unique(changesOf(changed).map(({ kind }) => kind));
  // Without a calendar change the revision stays empty even if months have moved. The day is cut
  // from the front of the found_at stamp.
  const revision = changed && { since: changed.since, as_of: found_at?.slice(0, 10) ?? '', kinds, changed };
  return { rows: [...rows.values()], revision, isServed: true };
}

export function movedRows({ rows }: RevisionView): MovedRow[] {
  return rows.filter(({ months_moved }) => months_moved?.length);
}

/** The rows' figures in every month that any of them moved. */
export function movesTable(rows: readonly MovedRow[], startMonth: number, ccy: string) {
  // All rows share one set of columns: the months that at least one row moved. A row therefore
  // also shows figures for months that it did not move itself. The comparison by number is needed
  // because the default sort would put 10 before 9.
  const months = unique(rows.flatMap(({ months_moved }) => months_moved ?? [])).sort((one, other) => one - other);
  const figures = (amounts: readonly number[]) =>
    months.map((index) => screenMoney2(amounts[index] ?? 0, ccy)).join(' · ');
  return {
    label: months.map((index) => fiscalMonthName(startMonth, index).slice(0, 3)).join(' · '),
    rows: rows.map(({ name, head, before_minor, after_minor }) => ({
      name,
      head,
      year: screenMoney2(sum(after_minor), ccy),
      before: figures(before_minor),
      after: figures(after_minor),
    })),
  };
}

/** Money that was moved between lines since the version was frozen is no part of the revision. */
export function yearChanges({ lines, moves }: Pick<PlanDetail, 'lines' | 'moves'>, inForce: VersionBody): YearChanges {
  // The applied moves are laid over the frozen version first, so that both sides of the
  // subtraction contain them and they cancel out.
  const before = linesInForce(inForce, moves);
  const [was, now] = [planTotals(before), planTotals(lines.map(({ body }) => body))];
  const yearBefore = indexBy(before, ({ line }) => line);
  const change = (figure: keyof PlanTotals) => now[figure] - was[figure];
  // The total is checked along with the lines because the loop sees present lines only: one of 500
  // that was dropped would go unnoticed there, but takes 500 off the total. A line that the
  // version did not have counts as 0 before.
  return {
    total_minor: change('total_minor'),
    planned_minor: change('planned_minor'),
    operational_minor: change('operational_minor'),
    reserve_minor: change('reserve_minor'),
    keepsEveryYear:
      change('total_minor') === 0 &&
      lines.every(({ qzid, body }) => body.annual_minor === (yearBefore.get(qzid)?.annual_minor ?? 0)),
  };
}

/** Why the owner need not decide. */
export function belowThresholdWords(changes: YearChanges | null, ccy: string): string {
  // Without changes all figures count as zero, which leads to the sentence that nothing moves.
  const { total_minor = 0, planned_minor = 0, operational_minor = 0, reserve_minor = 0 } = changes ?? {};
  const buckets = Object.entries({ Planned: planned_minor, Operational: operational_minor, 'Set aside': reserve_minor })
    .filter(([, change]) => change !== 0)
    .map(([bucket, change]) => `${bucket} ${sgn(change, ccy)}`);
  if (buckets.length === 0) return 'The total does not move and no bucket moves.';
  // Buckets can move while the total stands still: +30000 planned and -30000 operational are both
  // listed after "The total does not move".
  const total = total_minor === 0 ? 'The total does not move' : `The total moves by ${sgn(total_minor, ccy)}`;
  return `${total} (${buckets.join(', ')}).`;
}

export function sourceWords({ kind }: Change): string {
  return kind === 'charter' ? 'From the Charter module' : 'From her calendar';
}

/** "Marlowe 3–10 Jul" */
export function namedSpan(change: Change): string {
  return joinPresent([change.name, spanOf(change)], ' ');
}

export function feeWords({ fee_minor, currency }: Change, ccy: string): string | null {
  // A fee of zero is left out just like a missing one. The fee's own currency goes before that of
  // the budget.
  return fee_minor ? `fee ${screenMoney0(fee_minor, currency ?? ccy)}` : null;
}

/** "charter “Marlowe 3–10 Jul” added, fee €180,000" */
export function changeWords(change: Change, ccy: string): string {
  const what = `${kindInSentence(change.kind)} “${namedSpan(change)}” ${change.fate}`;
  return joinPresent([what, feeWords(change, ccy)], ', ');
}

export function isWeek(change: Change | undefined): boolean {
  // A week is seven nights, as from 9 to 16 January; a missing change is no week.
  return change !== undefined && nightsOf(change) === 7;
}

function seasonPlace({ starts_on, ends_on }: Change, stretches: readonly Season[]): string | null {
  // This has to come first: every() is true for an empty list, so a calendar without seasons would
  // read as "before the season".
  if (stretches.length === 0) return null;
  // Days are compared as ISO text, and both ends count. A period that only partly reaches into a
  // stretch is already in the season. One that misses them all but lies neither before nor after
  // all of them, such as July between two winter stretches, is in the off-season.
  if (stretches.some(({ from, to }) => starts_on <= to && ends_on >= from)) return 'in the season';
  if (stretches.every(({ from }) => ends_on < from)) return 'before the season';
  return stretches.every(({ to }) => starts_on > to) ? 'after the season' : 'in the off-season';
}

/** Where a new period lies among the year's dated stretches of season. Only months after that of `asOf` still follow it. */
export function placeWords(change: Change, stretches: readonly Season[], asOf: string): string {
  const what = joinPresent([change.name, isWeek(change) ? 'week' : kindInSentence(change.kind)], ' ');
  const month = monthName(change.starts_on);
  const where = joinPresent([month, seasonPlace(change, stretches)], ', ');
  // The comparison is strict: a period that starts in the month of asOf comes too late for it, so
  // just the later months are promised.
  const taken =
    monthOf(change.starts_on) > monthOf(asOf)
      ? `The lines that follow use take their ${month} months from it`
      : `Only months after ${monthName(asOf)} can still follow it`;
  return `The new ${what} sits in ${where}. ${taken}; the year of every line stays as approved.`;
}
