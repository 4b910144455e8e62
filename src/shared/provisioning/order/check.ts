/** Whether an order fits the budget, or the charterer's advance. */

import type { PlanBody } from '#shared/budget/plan/records';
import { monthIndex } from '#shared/budget/plan/seasons';
import type { BudgetReport, ReportLine } from '#shared/budget/report/records';
import { budgetCheck } from '#shared/budget/rules/approvals';
import { checkWords, word } from '#shared/budget/words/fill';
import { isOneOf } from '#shared/values';
import type { ApaFigures } from '../apa-figures';
import type { ApaCheck, CheckLevel, GroupCheck, LineCheck, OrderBody, OrderCheck } from '../records';
import { joinWords, pw } from '../words/fill';
import type { PROV_WORDS } from '../words/table';
import { localDay } from '../zoned-time';
import { type OrderGroup, orderDay, orderForDate, orderGroups, planLookups } from './budget-money';
import { currencyOf } from './rules';
import { APPROVED_STATES } from './states';

export interface YachtTime {
  /** The day on board. */
  today: string;
  tz: string;
}

export interface CheckData extends YachtTime {
  now: string;
  /** The plan's. */
  currency: string;
  /** This year's report, and next year's once its plan has been approved; null without a plan. */
  reports: readonly (Pick<BudgetReport, 'lines' | 'plan'> | null)[];
  itemHead(item: string): string | null;
  /** Of a budget line of whichever year. */
  lineHead(line: string): string | null;
  periodStart(period: string | null | undefined): string | null;
  /** A charter's advance without the order `except`; null for an unknown period. */
  apa(period: string, except: string | null): ApaFigures | null;
  apaQzid(period: string): string;
  /** The amount in the plan's currency and the day of the rate; null without one. */
  toPlan(minor: number, currency: string, day: string): [number, string | null] | null;
}

const WORST_FIRST: readonly CheckLevel[] = ['over', 'unbudgeted', 'amber', 'ok'];

export function orderDayOnBoard({ today, tz }: YachtTime, body: OrderBody): string {
  return orderDay(body, (time) => localDay(time, tz), today);
}

/** The year in which the order will count. One that waits is judged as if it were approved now. */
export function reportFor(data: CheckData, body: OrderBody) {
  const decided = isOneOf(body.state, APPROVED_STATES) ? body : { ...body, submitted: null };
  const dayOf = (time: string) => localDay(time, data.tz);
  const day = orderForDate(decided, dayOf, data.today, data.periodStart(body.for?.period));
  const [current, next] = data.reports;
  // What should have come in an earlier year is judged by this one.
  const report = current && monthIndex(current.plan, day) <= 11 ? current : next;
  return report?.plan.currency === data.currency ? report : null;
}

export function linesFor(data: CheckData, body: OrderBody): readonly ReportLine[] | null {
  return reportFor(data, body)?.lines ?? null;
}

/** Whether there is anything in next year's plan to hold an order against. */
export function isInForce({ approved_version }: Pick<PlanBody, 'approved_version'>): boolean {
  return Boolean(approved_version);
}

export function isOverPlan(check: OrderCheck | null | undefined): boolean {
  return check?.kind === 'line' && check.level === 'over';
}

/** An order that the figures count already adds nothing to them. Null where there is nothing to check against. */
export function check(data: CheckData, body: OrderBody, qzid: string | null = null): OrderCheck | null {
  // Once it is closed, what was paid for it counts in its place.
  const isCounted = isOneOf(body.state, APPROVED_STATES);
  return body.funding === 'apa' ? checkAdvance(data, body, qzid, isCounted) : checkLines(data, body, isCounted);
}

/** The order's amount at its day's rate. Null without one. */
export function inPlanCurrency(data: YachtTime & Pick<CheckData, 'currency' | 'toPlan'>, body: OrderBody) {
  if (currencyOf(body) === data.currency.toUpperCase()) return body.est_minor;
  return data.toPlan(body.est_minor, currencyOf(body), orderDayOnBoard(data, body))?.[0] ?? null;
}

function checkAdvance(data: CheckData, body: OrderBody, qzid: string | null, isCounted: boolean): ApaCheck | null {
  const period = body.for?.period;
  const advance = period && data.apa(period, isCounted ? null : qzid);
  const amount = inPlanCurrency(data, body);
  if (!advance || amount === null) return null;
  const added = isCounted ? 0 : amount;
  const left = advance.balance_minor - added;
  const used = advance.allowance_used_minor + added;
  const { allowance_minor } = advance;
  const withinAdvance = used > allowance_minor ? 'amber' : 'ok';
  const level = left < 0 ? 'over' : withinAdvance;
  const facts = { short_minor: -left, left_minor: left, used_minor: used, allowance_minor };
  const say = (key: keyof typeof PROV_WORDS.check) => pw(`check.${key}`, facts, data.currency);
  return {
    kind: 'apa',
    apa: data.apaQzid(period),
    period,
    apa_left_after_minor: left,
    allowance_minor,
    allowance_used_after_minor: used,
    level,
    label: word(`check.level.${level}`),
    note: joinWords([say(left < 0 ? 'apa_over' : 'apa_left'), used <= allowance_minor && say('apa_allowance')]),
    at: data.now,
  };
}

function checkGroup(group: OrderGroup, line: ReportLine | undefined, amount: number, added: number): GroupCheck {
  if (!line) {
    const unplaced = { line: null, head: group.head, line_name: null, amount_minor: amount };
    return { ...unplaced, level: 'unbudgeted', pct_after: null, over_by_minor: added };
  }
  const { qzid, head, name, budget_minor, spent_minor, committed_minor } = line;
  const after = budgetCheck({ budget_minor, spent_minor, committed_minor, amount_minor: added });
  const { level, pct_after, over_by_minor } = after;
  return { line: qzid, head, line_name: name, amount_minor: amount, level, pct_after, over_by_minor };
}

function checkLines(data: CheckData, body: OrderBody, isCounted: boolean): LineCheck | null {
  const { currency } = data;
  const lines = linesFor(data, body);
  if (!lines) return null;
  const isForeign = currencyOf(body) !== currency.toUpperCase();
  const convert = (minor: number) => data.toPlan(minor, currencyOf(body), orderDayOnBoard(data, body));
  const whole = isForeign ? convert(Math.max(1, body.est_minor)) : null;
  if (isForeign && !whole) return null;

  const groups = orderGroups(body, planLookups(lines, data)).map((group) => {
    const amount = isForeign ? (convert(group.est_minor)?.[0] ?? 0) : group.est_minor;
    const line = lines.find(({ qzid }) => qzid === group.line);
    return checkGroup(group, line, amount, isCounted ? 0 : amount);
  });
  groups.sort((a, b) => WORST_FIRST.indexOf(a.level) - WORST_FIRST.indexOf(b.level) || b.amount_minor - a.amount_minor);
  if (!groups[0]) return null;
  const { amount_minor: _amount, ...worst } = groups[0];
  return {
    kind: 'line',
    ...worst,
    label: word(`check.level.${worst.level}`),
    note: checkWords(worst, worst.line_name, currency, 'order'),
    at: data.now,
    lines: groups,
    ...(whole && { currency, rate_date: whole[1] }),
  };
}
