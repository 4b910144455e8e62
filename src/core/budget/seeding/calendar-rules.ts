/** Lays out the months of freshly seeded lines: last year's instalments, then the calendar's shapes. No year changes. */

import { fiscalMonths, monthKey } from '#shared/budget/engine/calendar';
import type { PhasingPlan } from '#shared/budget/engine/phasing';
import { phase } from '#shared/budget/engine/phasing';
import { spreadBy, spreadEven, spreadWeights } from '#shared/budget/engine/spreads';
import { headShapeOf } from '#shared/budget/plan/patterns';
import type { LineBody, LineRow } from '#shared/budget/plan/records';
import { sumBy } from '#shared/collections';
import { daysInMonth } from '#shared/days';
import { isOneOf } from '#shared/values';
import { SHORT_MONTH_NAMES } from '#shared/written-days';
import { bodiesBesides, type Calendar, curveByRule, inShapingOrder } from '../calendar/curves';
import { CURVE_METHODS, FIXED_METHODS } from '../edits/line-figures';
import { inKeyOrder } from './amounts';
import { type EarlierPlan, isApprovedYearBefore } from './last-year';

/** By "YYYY-MM": what was paid, and on which day of the month. */
export type Payments = Record<string, [minor: number, day: number]>;

/** Without the calendar's periods no season is shaped: somebody does that once the draft is made. */
export interface CalendarRules extends Partial<Pick<Calendar, 'periods' | 'at'>> {
  /** By head. */
  history: Record<string, Payments>;
  /**
   * In minor units. A head that is missing here counts as null, and then whatever payments are
   * found are taken to cover the year.
   */
  last_year_by_head: Record<string, number>;
}

/**
 * Counts months with a payment, not single payments. Six or more make the line monthly, one to
 * four make instalments, and five leave it as it came.
 */
const PAID_MONTHLY_FROM = 6;
const MOST_INSTALMENTS = 4;

/** A line that is paid on its days copies last year's way of paying, where the payments found tell it. */
export function seedInstalments(
  line: LineBody,
  history: Payments,
  lastYearMinor: number | null,
  plan: PhasingPlan,
): LineBody {
  // A line that does not qualify comes back as the same object, as it does from the later exits
  // that change nothing.
  const isPaidOnDays = headShapeOf(line.head)?.class === 'D' && line.bucket === 'planned';
  if (!isPaidOnDays || !isOneOf(line.method, FIXED_METHODS) || line.annual_minor <= 0) return line;
  // Keys are "YYYY-MM", so plain key order is date order. Months at zero or below, such as
  // refunds, go before the count.
  const paid = inKeyOrder(Object.entries(history))
    .map(([key, [minor, day]]) => ({ month: Number(key.slice(5, 7)), minor, day }))
    .filter(({ minor }) => minor > 0);
  if (paid.length >= PAID_MONTHLY_FROM) {
    return { ...line, method: 'monthly_fixed', monthly_minor: spreadEven(line.annual_minor), dated: null };
  }
  // The payments must make up at least half of last year: 1,000,000 found covers 2,000,000 but not
  // 2,500,000.
  const coversTheYear = sumBy(paid, ({ minor }) => minor) * 2 >= (lastYearMinor ?? 0);
  if (!paid.length || paid.length > MOST_INSTALMENTS || !coversTheYear) return line;

  // This year's amount is divided in last year's proportions: 1,200,000 over payments of 600,000
  // and 400,000 gives 720,000 and 480,000.
  const amounts = spreadBy(
    line.annual_minor,
    paid.map(({ minor }) => minor),
  );
  // Walking the fiscal months gives each payment its calendar year and puts them in plan order:
  // from an April start, September 2026 precedes March 2027. The amount is matched by index, so
  // that must happen before the filter. A 31st becomes the 30th in September.
  const instalments = fiscalMonths(plan.fiscal_year, plan.start_month).flatMap(([year, month]) =>
    paid
      .map((payment, index) => ({ ...payment, year, amount_minor: amounts[index] ?? 0 }))
      .filter((payment) => payment.month === month)
      .map((payment) => ({ ...payment, day: Math.min(payment.day, daysInMonth(year, month)) })),
  );
  const days = instalments.map(({ day, month }) => `${day} ${SHORT_MONTH_NAMES[month - 1]}`);
  const what = `As in ${plan.fiscal_year - 1}: ${days.join(' · ')}`;
  const dated = instalments.map(({ year, month, amount_minor, day }) => ({
    month: monthKey(year, month),
    amount_minor,
    what,
    day,
  }));
  // The months are computed from the dated items, so the two cannot disagree.
  return { ...line, method: 'dated', dated, monthly_minor: phase({ method: 'dated', dated }, plan).monthly_minor };
}

/**
 * Rows are copied and bodies replaced, so the caller's lines stay untouched. The shaping order
 * counts, because a curve may be drawn from the other lines as they stand at that moment.
 */
function seedShape(rows: readonly LineRow[], calendar: Calendar): LineRow[] {
  const lines = rows.map((row) => ({ ...row }));
  for (const [line, rule] of inShapingOrder(lines)) {
    const { method, annual_minor } = line.body;
    if (!isOneOf(method, CURVE_METHODS) || (method === 'pct_of_lines' && rule.class !== 'follows')) continue;
    const curve = curveByRule(rule, calendar, bodiesBesides(lines, line));
    // The annual amount is spread again by the new weights and is itself left alone.
    if (curve) line.body = { ...line.body, ...curve, monthly_minor: spreadWeights(annual_minor, curve.phasing_bp) };
  }
  return lines;
}

/**
 * Instalments come first, so that shaping already sees them. They need an approved plan for the
 * year before; shaping needs the calendar's periods, and an empty list of periods is enough.
 */
export function applySeedRules0250(
  lines: readonly LineRow[],
  rules: CalendarRules & Pick<Calendar, 'plan' | 'pattern'> & { previous: Omit<EarlierPlan, 'lines'> | null },
): LineRow[] {
  const { plan, pattern, previous, history, last_year_by_head, periods, at = '' } = rules;
  const withInstalments = (line: LineRow): LineRow => {
    const { head } = line.body;
    if (!head) return line;
    return { ...line, body: seedInstalments(line.body, history[head] ?? {}, last_year_by_head[head] ?? null, plan) };
  };
  const dated = isApprovedYearBefore(previous, plan.fiscal_year) ? lines.map(withInstalments) : [...lines];
  return periods ? seedShape(dated, { plan, pattern, periods, at }) : dated;
}
