/** What a company's past says about its next year: the plan before, and twelve months of spending by head. */
import { inTurns } from '#core/base/steps';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { CASH_TRANSFERS } from '#shared/budget/engine/figures';
import { HEAD_CODES, headOfCategory } from '#shared/budget/heads';
import { lineBody } from '#shared/budget/plan/bodies';
import type { LineBody, LineRow, PlanRow } from '#shared/budget/plan/records';
import { netParts, settledOf } from '#shared/budget/report/counting';
import { type Placement, placementSteps } from '#shared/budget/report/placement';
import type { MoneyItem } from '#shared/budget/report/records';
import { getOrCreate, indexBy, range, sum, sumBy } from '#shared/collections';
import { addDays, addMonths, dayParts, localDay, monthOf, startOfMonth } from '#shared/days';
import { isOneOf, isPresent } from '#shared/values';
import { moneyOf } from '../inputs';
import { allocsOf, linesOf, periodsOf, planOf, yearsOf } from '../store';
import { inKeyOrder } from './amounts';
import type { Payments } from './calendar-rules';
import { isSeededHead, type SpendingHistory } from './last-year';

export interface StoredYear {
  plan: PlanRow;
  lines: LineRow[];
}

/** The latest stored plan of an earlier year. */
export function previousPlan(mcId: number, fiscalYear: number): StoredYear | null {
  for (const year of yearsOf(mcId).toReversed()) {
    const plan = year < fiscalYear ? planOf(mcId, year) : null;
    if (plan) return { plan, lines: linesOf(mcId, plan.qzid) };
  }
  return null;
}

/** Euros that left in the twelve whole months before this one. A paid bill counts only where its payment is not seen. */
async function spendingOf(mcId: number): Promise<MoneyItem[]> {
  const thisMonth = startOfMonth(localDay());
  const [from, to] = [addMonths(thisMonth, -12), addDays(thisMonth, -1)];
  const money = await moneyOf(mcId, { from, to, currency: 'EUR' });
  const paid = settledOf(money);
  const spent = money.filter((item) => {
    const day = item.for_date || item.date;
    if (item.unconverted || item.own_transfer || day < from || day > to) return false;
    if (item.kind === 'cash_move') return !CASH_TRANSFERS.has(item.move);
    if (item.kind !== 'bill') return item.kind === 'txn';
    return isOneOf(item.state, ['paid', 'filed']) && (paid.get(item.target) ?? 0) < item.amount_minor;
  });
  // A bill of the last month may have been paid in this one.
  return spent.map((item) =>
    item.date < from || item.date > to ? { ...item, date: item.for_date ?? item.date } : item,
  );
}

/** The earlier plan's lines, for their match rules, and a bare line for every head that they lack. */
function linesToPlaceOn(earlier: readonly LineRow[], fiscal_year: number): LineRow[] {
  const lacking = HEAD_CODES.filter((head) => isSeededHead(head) && !earlier.some(({ body }) => body.head === head));
  const bare = lacking.map((head) => {
    const body = lineBody({ plan: '', fiscal_year, head, kind: 'vessel', extra: { match: {} } });
    return { qzid: `head:${head}`, rev: 0, body };
  });
  return [...earlier, ...bare];
}

/** The lines of a company that is no yacht have no head, so what they match counts under their category's. */
function headOf(line: LineBody | undefined, item: MoneyItem): string | null {
  return line ? (line.head ?? headOfCategory(line.category) ?? headOfCategory(item.category)) : null;
}

function byHeadAndMonth(placements: readonly Placement[], lines: readonly LineRow[]) {
  const linesById = indexBy(lines, (line) => line.qzid);
  const spent = new Map<string, Payments>();
  const settled = settledOf(placements.map(({ m: item }) => item));
  for (const placement of placements) {
    const item = placement.m;
    for (const part of netParts(placement, settled)) {
      const head = part.line && part.funding === 'owner' ? headOf(linesById.get(part.line)?.body, item) : null;
      if (!isSeededHead(head)) continue;
      const months = getOrCreate(spent, head, (): Payments => ({}));
      const month = monthOf(item.date);
      const [before, day] = months[month] ?? [0, 0];
      // Small fees and credits fall on other days than the premium.
      months[month] = [before + part.amount, part.amount > before ? dayParts(item.date).date : day];
    }
  }
  return inKeyOrder(spent).filter(([, months]) => spentIn(months) > 0);
}

function spentIn(months: Payments): number {
  return sumBy(Object.values(months), ([minor]) => minor);
}

/** How many of the twelve months have passed since the company first spent anything. In some of them it may have been idle. */
function monthsKnown(mcId: number, money: readonly MoneyItem[]): number {
  const thisMonth = startOfMonth(localDay());
  const months = range(12).map((ago) => monthOf(addMonths(thisMonth, -1 - ago)));
  const scope = scopeSql(mcId);
  const first = sql<string | null>(`SELECT min(date) FROM bank_transactions WHERE ${scope.sql} AND direction = 'out'`);
  const since = [first.pluck().get(...scope.args), ...money.map(({ date }) => date)].filter(isPresent).sort()[0];
  return months.filter((month) => month >= monthOf(since ?? thisMonth)).length;
}

/** Null when nothing was spent. The year only chooses the plan whose lines place the money. */
export async function history(
  mcId: number,
  fiscalYear: number,
): Promise<(SpendingHistory & { spent_minor: number; payments: Record<string, Payments> }) | null> {
  const money = await spendingOf(mcId);
  if (!money.length) return null;
  const lines = linesToPlaceOn(previousPlan(mcId, fiscalYear)?.lines ?? [], fiscalYear);
  const placements = await inTurns(placementSteps({ lines, money, periods: periodsOf(mcId), allocs: allocsOf(mcId) }));
  const heads = byHeadAndMonth(placements, lines);
  const by_head = Object.fromEntries(heads.map(([head, months]) => [head, spentIn(months)]));
  const minorOf = (months: Payments) =>
    Object.fromEntries(Object.entries(months).map(([key, [minor]]) => [key, minor]));
  return {
    months: new Set(money.map((item) => monthOf(item.date))).size,
    known: monthsKnown(mcId, money),
    by_head,
    by_month: Object.fromEntries(heads.map(([head, months]) => [head, minorOf(months)])),
    payments: Object.fromEntries(heads),
    spent_minor: sum(Object.values(by_head)),
  };
}
