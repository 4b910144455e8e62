/** What a company's past says about its next year: the plan before, and twelve months of spending by head. */
import { bankAnsweredAt } from '#core/bank/entity/answered';
import { inTurns } from '#core/base/steps';
import { scopeIds, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { HEAD_CODES, headOfCategory } from '#shared/budget/heads';
import { lineBody } from '#shared/budget/plan/bodies';
import type { LineBody, LineRow, PlanRow } from '#shared/budget/plan/records';
import { netParts, settledOf } from '#shared/budget/report/counting';
import { type Placement, placementSteps } from '#shared/budget/report/placement';
import type { MoneyItem } from '#shared/budget/report/records';
import { isCashTransfer } from '#shared/cash/move-kinds';
import { getOrCreate, indexBy, range, sum, sumBy } from '#shared/collections';
import { addDays, addMonths, dayParts, localDay, monthOf, startOfMonth } from '#shared/days';
import { bankDay, maxIso } from '#shared/stamps';
import { supplierKey } from '#shared/supplier-names';
import { isOneOf, isPresent } from '#shared/values';
import { moneyOf } from '../inputs';
import { allocsOf, kindOf, linesOf, periodsOf, planOf, yearsOf } from '../store';
import { inKeyOrder } from './amounts';
import type { Payments } from './calendar-rules';
import { isNearly, isOfContracts, isSeededHead, monthNumber, type SpendingHistory, YEAR } from './last-year';

/** In months. */
const LONGEST_SILENCE = 3;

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

/**
 * What was `spent` in the twelve months before `end`, the first day of one. A paid bill counts only where its payment is not seen,
 * but tells where that belongs, so it is in `money`.
 */
async function spendingOf(
  mcId: number,
  end: string,
  currency: string,
): Promise<{ money: MoneyItem[]; spent: MoneyItem[] }> {
  const [from, to] = [addMonths(end, -12), addDays(end, -1)];
  // A bill of the last month may have been paid in this one.
  const money = (await moneyOf(mcId, { from, to, currency })).map((item) =>
    item.date < from || item.date > to ? { ...item, date: item.for_date ?? item.date } : item,
  );
  const paid = settledOf(money);
  const spent = money.filter((item) => {
    const day = item.for_date || item.date;
    if (item.unconverted || item.own_transfer || day < from || day > to) return false;
    if (item.kind === 'cash_move') return !isCashTransfer(item.move);
    if (item.kind !== 'bill') return item.kind === 'txn';
    return isOneOf(item.state, ['paid', 'filed']) && (paid.get(item.target) ?? 0) < item.amount_minor;
  });
  return { money, spent };
}

/**
 * The earlier plan's lines, for their match rules, and a bare line for every head that they lack. The twelve months may reach
 * into the year before that plan, of whose lines only what people have put there counts.
 */
function linesToPlaceOn(mcId: number, fiscal_year: number): LineRow[] {
  const previous = previousPlan(mcId, fiscal_year);
  const earlier = previous?.lines ?? [];
  const older = previous ? (previousPlan(mcId, previous.plan.body.fiscal_year)?.lines ?? []) : [];
  const byHand = older.map(({ body, ...row }) => ({ ...row, body: { ...body, match: null } }));
  const lacking = HEAD_CODES.filter((head) => isSeededHead(head) && !earlier.some(({ body }) => body.head === head));
  const bare = lacking.map((head) => {
    const body = lineBody({ plan: '', fiscal_year, head, kind: 'vessel', extra: { match: {} } });
    return { qzid: `head:${head}`, rev: 0, body };
  });
  return [...earlier, ...byHand, ...bare];
}

/** What next year has a line for: a yacht's head or, since other companies' lines have none, their category. */
function keyOf(line: LineBody, item: MoneyItem, isYacht: boolean): string | null {
  const head = line.head ?? headOfCategory(line.category) ?? headOfCategory(item.category);
  const key = isYacht ? head : (line.category ?? item.category);
  return (isSeededHead(head) && key) || null;
}

/** As a yacht's head, and as another company's category. */
const INSURANCE = ['P03', 'Insurance'];

/** What the owner pays, by what next year has a line for. */
function partsByKey(placements: readonly Placement[], lines: readonly LineRow[], isYacht: boolean) {
  const linesById = indexBy(lines, (line) => line.qzid);
  const settled = settledOf(placements.map(({ m: item }) => item));
  const costs = new Map(placements.map(({ m: item }) => [item.target, item.amount_minor]));
  /** An insurer pays for damage, and its next premium is due all the same. What it gives back whole was none. */
  const isPayout = (key: string, { move, refunds, amount_minor }: MoneyItem) =>
    isOneOf(key, INSURANCE) && move === 'refund_in' && costs.get(refunds ?? '') !== amount_minor;
  return placements.flatMap((placement) => {
    const item = placement.m;
    return netParts(placement, settled).flatMap(({ funding, line: id, amount }) => {
      const line = funding === 'owner' ? linesById.get(id ?? '') : undefined;
      const key = line && keyOf(line.body, item, isYacht);
      return key && !isPayout(key, item) ? [{ key, item, amount }] : [];
    });
  });
}

/** A bank's first reading takes a while to be filed. */
function unfiledIn(placements: readonly Placement[]): number {
  const settled = settledOf(placements.map(({ m: item }) => item));
  const unfiled = placements.filter(({ m: item }) => item.kind === 'txn' && !item.category);
  return sumBy(unfiled, (placement) => sumBy(netParts(placement, settled), ({ line, amount }) => (line ? 0 : amount)));
}

type KeyedPart = ReturnType<typeof partsByKey>[number];

function byKeyAndMonth(parts: readonly KeyedPart[], dayOf = ({ date }: MoneyItem) => date) {
  const spent = new Map<string, Payments>();
  for (const { key, item, amount } of parts) {
    const months = getOrCreate(spent, key, (): Payments => ({}));
    const on = dayOf(item);
    const month = monthOf(on);
    const [before, day] = months[month] ?? [0, 0];
    // Small fees and credits fall on other days than the premium.
    months[month] = [before + amount, amount > before ? dayParts(on).date : day];
  }
  return inKeyOrder(spent).filter(([, months]) => spentIn(months) > 0);
}

/** Of what was paid in January and, to the same payee, anew in December: the earlier payment, by key. */
function renewedOf(parts: readonly KeyedPart[]): Record<string, number> {
  const yearly = parts.filter(({ key, item }) => item.counterparty && isOfContracts(headOfCategory(key) ?? key));
  const byPayee = Map.groupBy(yearly, ({ key, item }) => `${key} ${supplierKey(item.counterparty)}`);
  const renewed: Record<string, number> = {};
  for (const payments of byPayee.values()) {
    // A marina's smaller bills are for visits or electricity, and two that lie closer may be a winter's instalments.
    const largest = Math.max(...payments.map(({ amount }) => amount));
    const alike = payments.filter(({ amount }) => isNearly(amount, largest));
    for (const { key, item, amount } of alike) {
      const months = alike.map((other) => monthNumber(monthOf(other.item.date)) - monthNumber(monthOf(item.date)));
      const isRenewed = alike.length === 2 && Math.max(...months) === YEAR - 1;
      if (isRenewed) renewed[key] = (renewed[key] ?? 0) + amount;
    }
  }
  return renewed;
}

function spentIn(months: Payments): number {
  return sumBy(Object.values(months), ([minor]) => minor);
}

function firstPaymentOut(mcId: number): string | null {
  const scope = scopeSql(mcId);
  const first = sql<string | null>(`SELECT min(date) FROM bank_transactions WHERE ${scope.sql} AND direction = 'out'`);
  return first.pluck().get(...scope.args) ?? null;
}

/** The first day on which the company is known to have spent anything. */
function spendingSince(mcId: number, money: readonly MoneyItem[]): string {
  const days = [firstPaymentOut(mcId), ...money.map(({ date }) => date)].filter(isPresent).sort();
  return days[0] ?? localDay();
}

/**
 * The first day of which a bank tells what was spent: bills alone tell little of what a year cost. Null where none does, or none has
 * answered for months, as after a move to one that Tolvik cannot read.
 */
export function toldSince(mcId: number): string | null {
  const answered = bankDay(maxIso(...scopeIds(mcId).map(bankAnsweredAt)));
  const isSilent = answered !== null && answered < addMonths(localDay(), -LONGEST_SILENCE);
  return isSilent ? null : firstPaymentOut(mcId);
}

/** How many of the twelve months from `start` on have come since that day. In some of them the company may have been idle. */
export function monthsSince(day: string, start: string): number {
  return range(12).filter((month) => monthOf(addMonths(start, month)) >= monthOf(day)).length;
}

/** A draft has the currency of the plan before it, and without one is in euros, as the market's figures are. */
export function currencyAfter(earlier: StoredYear | null): string {
  return earlier?.plan.body.currency || 'EUR';
}

/** Null when nothing was spent before `end`. The year only chooses the plan whose currency and lines place the money. */
export async function history(
  mcId: number,
  fiscalYear: number,
  end = startOfMonth(localDay()),
): Promise<(SpendingHistory & { spent_minor: number; payments: Record<string, Payments> }) | null> {
  const { money, spent } = await spendingOf(mcId, end, currencyAfter(previousPlan(mcId, fiscalYear)));
  if (!spent.length) return null;
  const lines = linesToPlaceOn(mcId, fiscalYear);
  const placed = await inTurns(placementSteps({ lines, money, periods: periodsOf(mcId), allocs: allocsOf(mcId) }));
  const counted = new Set(spent);
  const placements = placed.filter(({ m: item }) => counted.has(item));
  const isYacht = kindOf(mcId) === 'vessel';
  const parts = partsByKey(placements, lines, isYacht);
  const heads = byKeyAndMonth(parts);
  // A premium that January pays may be of December’s bill, and then lies in the budget of the year before.
  const billed = byKeyAndMonth(parts, ({ for_date, date }) => for_date || date);
  const by_head = Object.fromEntries(heads.map(([head, months]) => [head, spentIn(months)]));
  const minorOf = (months: Payments) =>
    Object.fromEntries(Object.entries(months).map(([key, [minor]]) => [key, minor]));
  return {
    months: new Set(spent.map((item) => monthOf(item.date))).size,
    known: monthsSince(spendingSince(mcId, spent), addMonths(end, -12)),
    by_head,
    by_month: Object.fromEntries(heads.map(([head, months]) => [head, minorOf(months)])),
    renewed: renewedOf(parts),
    unfiled_minor: unfiledIn(placements),
    payments: Object.fromEntries(billed),
    spent_minor: sum(Object.values(by_head)),
  };
}
