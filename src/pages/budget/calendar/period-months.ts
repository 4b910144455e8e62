/** One period of a year that has not begun: what it is, and what the plan puts into the months that it touches. */
import { button, linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import type { Content } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { table } from '#pages/kit/table';
import type { PeriodBody } from '#shared/budget/plan/records';
import type { ReportLine, ReportPlan } from '#shared/budget/report/records';
import { span0250 } from '#shared/budget/words/screen-formats';
import { range, sumBy } from '#shared/collections';
import { daysBetween, makeDay, monthOf } from '#shared/days';
import { joinPresent, plural } from '#shared/text';
import { numberOr } from '#shared/values';
import { dayTime, longMonthText, monthName } from '#shared/written-days';
import { lifeOf } from '../approval/story';
import { lead } from '../draft/parts';
import { draftLines, lastShaped, planTime } from '../draft/words';
import type { Head, ViewMemory, YearContext } from '../frame/context';
import { bodyOf, wholeYear } from '../frame/plan-lines';
import { lineName } from '../parts/line-table';
import { note } from '../parts/text';
import { screenMoney2 } from '../words/money';
import { personName } from '../words/people';
import { periodsOf } from './periods';

/**
 * The choice is remembered by its two days and a name, not by a record's key, so the stored period
 * has to be found again from those days.
 */
type Chosen = NonNullable<ViewMemory['y.period']>;

/** The period stays chosen when another year is picked, whose months it may not touch. */
export function notStartedPeriod({
  report: { plan },
  ui,
  preview,
}: Pick<YearContext, 'report' | 'ui' | 'preview'>): boolean {
  // A preview, a plan that is not a vessel's, or a year with any elapsed share is refused here.
  // The last check drops a choice left over from another year, because none of this plan's months
  // would be touched by it.
  const chosen = ui['y.period'];
  if (!chosen || preview || plan.kind !== 'vessel' || plan.elapsed_bp !== 0) return false;
  return touchedMonths(plan, chosen.from, chosen.to).length > 0;
}

export function periodHead({ ui }: YearContext): Head | null {
  const chosen = ui['y.period'];
  if (!chosen) return null;
  const name = chosen.name || 'Period';
  const span = span0250(chosen.from, chosen.to, { year: true });
  return { title: `${name} · ${span}`, crumbs: ['Calendar', `${name} ${span}`] };
}

export function periodMonthsView(ctx: YearContext): Content {
  const { fy } = ctx;
  const chosen = ctx.ui['y.period'];
  if (!chosen) return null;
  // Both days must match exactly, and the first match wins. The result is undefined while the
  // periods are still being read, when the read failed, or when the dates have changed since; the
  // view then goes on with the remembered days and name.
  const period = periodsOf(ctx, fy)?.find(
    ({ body }) => body.starts_on === chosen.from && body.ends_on === chosen.to,
  )?.body;
  const monthsOnly = `${fy} period boards show months only`;
  return [
    periodCard(ctx, chosen, period),
    row(
      { gap: 3 },
      button('Days', { disabled: true, title: monthsOnly }),
      note(`${monthsOnly}: no day-by-day split is worked out for ${fy}.`),
    ),
    note(stateWords(ctx, chosen, period)),
    monthsCard(ctx, chosen),
  ];
}

function periodCard(ctx: YearContext, { from, to, name }: Chosen, period: PeriodBody | undefined): HTMLElement {
  // The detail may not be there yet. Guests and crew then count as 0, and the note below leaves
  // them out instead of writing a zero.
  const { use, profile } = ctx.detail?.plan.body ?? {};
  const guests = numberOr(use?.owner_guests, 0);
  const crew = profile?.crew_on_paper ?? 0;
  const planWord = ctx.report.plan.status === 'draft' ? 'draft' : 'budget';
  return card(
    { title: 'The period', chips: chip(period?.name || name || 'Period') },
    stack(
      { gap: 2 },
      lead(span0250(from, to, { weekdays: true, year: true })),
      note(
        joinPresent([
          plural(daysBetween(from, to), 'night'),
          guests > 0 && plural(guests, 'guest'),
          crew > 0 && `${crew} crew`,
        ]),
      ),
      period && copyNote(ctx, period),
      row(
        { gap: 4 },
        linkButton(`Open the ${ctx.fy} ${planWord}`, () => ctx.goTo('planned', { win: null })),
        linkButton('Calendar', () => ctx.goTo('calendar', { win: null })),
      ),
    ),
  );
}

function copyNote(ctx: YearContext, { copied, copied_from, starts_on }: PeriodBody): Content {
  if (!copied) return null;
  // The shift is the distance between the two first days: a period copied from 2026-07-03 to
  // 2027-07-02 reads "+364 days". Without a known source period the bracket is dropped.
  const shift = copied_from ? ` (+${daysBetween(copied_from.starts_on, starts_on)} days)` : '';
  const when = dayTime(copied.at, ctx.report.plan.time_zone);
  return note(`Copied from ${copied.from_fy}${shift} by ${personName(ctx, copied.by) ?? 'the captain'}, ${when}.`);
}

function stateWords(ctx: YearContext, { from }: Chosen, period: PeriodBody | undefined): string {
  // Just the states that need their own words are listed. Any other status falls through to
  // "approved, not started", which fits because notStartedPeriod lets in a plan with nothing
  // elapsed.
  const states: Partial<Record<ReportPlan['status'], string>> = {
    draft: lifeOf(ctx).asked ? 'a draft with changes asked' : 'a draft',
    proposed: 'proposed',
  };
  const shapedAt = lastShaped(ctx);
  // Names the month of the first day alone, even when the period runs on into the next one;
  // monthsCard shows the full set of months.
  const whose = (period?.name || 'period').toLowerCase();
  const shape = shapedAt
    ? `; the calendar shape (${planTime(ctx, shapedAt)}) put the ${whose}’s use into ${monthName(from)}`
    : '';
  return `Plan ${ctx.fy} is ${states[ctx.report.plan.status] ?? 'approved, not started'}${shape}.`;
}

/** Those of the plan's own months that the period touches. */
export function touchedMonths(plan: Pick<ReportPlan, 'fiscal_year' | 'start_month'>, from: string, to: string) {
  // The index counts from the plan's first month and is the position in monthly_minor, so callers
  // can use it directly on a line.
  return range(12).flatMap((index) => {
    // In a year that does not start in January the month number runs past 12, and makeDay has to
    // carry it into the next calendar year: start month 4 with index 9 asks for month 13, the
    // January after.
    const first = makeDay(plan.fiscal_year, plan.start_month + index, 1);
    // A month is touched when it is not before the month of the first day and has begun by the
    // last day. From 28 June to 4 July that holds for June and July; comparing 1 June with 28 June
    // directly would lose June.
    const isTouched = monthOf(from) <= monthOf(first) && first <= to;
    return isTouched ? [{ index, name: longMonthText(first) }] : [];
  });
}

function monthsCard(ctx: YearContext, { from, to }: Chosen): HTMLElement {
  const report = wholeYear(ctx);
  const { plan } = report;
  const months = touchedMonths(plan, from, to);
  const names = months.map(({ name }) => name).join(' + ');
  // A line counts as following the calendar when its shape both comes from the calendar and has
  // class S; either one alone is not enough. The same test drives the sort and the chip.
  const follows = ({ qzid }: ReportLine) => {
    const shape = bodyOf(ctx, qzid)?.shape;
    return shape?.from === 'calendar' && shape.class === 'S';
  };
  const sumOf = (line: ReportLine) => sumBy(months, ({ index }) => line.monthly_minor[index] ?? 0);
  // Lines that follow the calendar come first, and within both groups the larger amount in the
  // touched months leads. The subtraction of the flags gives 0 for two lines of the same group,
  // which lets the sums decide.
  const lines = draftLines(report).sort(
    (one, other) => Number(follows(other)) - Number(follows(one)) || sumOf(other) - sumOf(one),
  );
  const monthColumn = ({ index, name }: (typeof months)[number]) => {
    const amountOf = (line: ReportLine) => line.monthly_minor[index] ?? 0;
    const cell = (line: ReportLine) => screenMoney2(amountOf(line), ctx.ccy());
    // The total adds up the same lines that are drawn as rows, so the foot of the column agrees
    // with what stands above it.
    return { title: name, numeric: true, cell, total: screenMoney2(sumBy(lines, amountOf), ctx.ccy()) };
  };
  const nameCell = (line: ReportLine) =>
    [lineName(line.name, line.head), follows(line) && [' ', chip('follows the calendar')]].flat();
  const shapedAt = lastShaped(ctx);
  const title = joinPresent([
    `${names} in the ${plan.status === 'draft' ? 'draft' : 'plan'}`,
    shapedAt && `the calendar shape from ${planTime(ctx, shapedAt)}`,
  ]);
  const total = `${names} · ${plural(lines.length, 'line')}`;
  // There is one money column for a touched month, so a period across a month's end gets two.
  const columns = [{ title: 'Line', cell: nameCell, wrap: true, total }, ...months.map(monthColumn)];
  return card(
    { title, flush: true, class: 'b2-draft-lines' },
    table({ label: title, dense: true, rows: lines, columns }),
  );
}
