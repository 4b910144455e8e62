/** The money that will leave and reach the operating account, day by day. */
import { WAITING_BILLS } from '#shared/budget/engine/figures';
import { spreadBy } from '#shared/budget/engine/spreads';
import type { LineRow, PlanBody, ReserveBody } from '#shared/budget/plan/records';
import { netParts, settledOf } from '#shared/budget/report/counting';
import { belongsToYear } from '#shared/budget/report/days';
import { placeMoney } from '#shared/budget/report/placement';
import type { MoneyItem, MoneyKind } from '#shared/budget/report/records';
import type { CashItem, NextYearBasis } from '#shared/cash/forecast';
import { groupsOf, sumBy, unique } from '#shared/collections';
import type { CashRules } from '#shared/company/rules';
import { addDays, addMonths, dayParts, dayRange, endOfMonth, monthOf, pad2, startOfMonth } from '#shared/days';
import { compareText } from '#shared/text';
import { isOneOf } from '#shared/values';
import { type Budgets, daysOf, type Year } from '../budget/budgets';
import { inCurrency } from '../budget/money';
import { inputOf } from '../budget/report';

const PAY_DAY = 25;
/** A charter's fee is paid this long before it begins. */
const FEE_AHEAD_DAYS = 30;

/** One company's days from today to the end of its forecast. */
export interface Horizon {
  budgets: Budgets;
  companyUid: string;
  years: Year[];
  rules: CashRules;
  currency: string;
  today: string;
  to: string;
}

export interface Outflow extends CashItem {
  /** Which of the running year's planned money it is, or takes the place of. */
  planned?: string;
  /** Set on planned money that the running year's budget does not hold. */
  basis?: Omit<NextYearBasis, 'months'>;
}

export interface Inflow {
  on: string;
  minor: number;
  isFirm: boolean;
}

const NOWHERE = { line: null, head: null, target: null };

export function yearOn(years: readonly Year[], day: string): Year | undefined {
  return years.find(({ plan }) => daysOf(plan.body).from <= day && day <= daysOf(plan.body).to);
}

export function notBefore(today: string, day: string): string {
  return compareText(day, today) < 0 ? today : day;
}

function monthsOf({ today, to }: Horizon): string[] {
  return unique(dayRange(today, to).map(monthOf));
}

function isInside({ today, to }: Horizon, { on, minor }: { on: string; minor: number }): boolean {
  return on >= today && on <= to && minor > 0;
}

function isOwed({ kind, state, unconverted }: MoneyItem): boolean {
  const isUnpaidBill = kind === 'bill' && (WAITING_BILLS.has(state) || isOneOf(state, ['approved', 'paying']));
  return !unconverted && (isUnpaidBill || kind === 'order' || kind === 'payroll_run');
}

/** Each item less what covers it already, the first items first. */
function uncovered<Key>(
  items: readonly Outflow[],
  covers: ReadonlyMap<Key, number>,
  keyOf: (item: Outflow) => Key,
): Outflow[] {
  const toCover = new Map(covers);
  return items.map((item) => {
    const left = toCover.get(keyOf(item)) ?? 0;
    const covered = Math.min(item.minor, Math.max(0, left));
    toCover.set(keyOf(item), left - covered);
    return { ...item, minor: item.minor - covered };
  });
}

function orderOf({ target }: Outflow): string {
  return String(target).replace(/#\d+$/, '');
}

/** What the bills that wait for a decision ask for each order's goods. The order stands beside them until then. */
function billedOf(money: readonly MoneyItem[]): Map<string | null, number> {
  const waiting = money.filter((item) => item.order && !item.landed && WAITING_BILLS.has(item.state));
  const byOrder = Map.groupBy(waiting, ({ order }) => order ?? null);
  return new Map([...byOrder].map(([order, bills]) => [order, sumBy(bills, (bill) => bill.amount_minor)]));
}

/** A month's pay is planned for that month alone. Other money of a line may go at any time of its year. */
function plannedFor({ qzid, body }: LineRow, month: string): string {
  return body.head === 'P01' ? `${qzid} ${month}` : qzid;
}

function leavesOn({ kind, due, date }: MoneyItem, { terms_days }: CashRules): string {
  if (kind === 'payroll_run') return dayOfMonth(monthOf(date), PAY_DAY);
  return due ?? addDays(date, terms_days);
}

const GROUPS: Partial<Record<MoneyKind, string>> = { bill: 'bills', payroll_run: 'payroll' };

/** Bills, wages and orders as far as the owner's money pays them, one piece for each line. What is overdue leaves today. */
function owed({ budgets, years, rules, today }: Horizon): Outflow[] {
  const year = yearOn(years, today) ?? years.at(-1);
  if (!year) return [];
  const input = inputOf(budgets, year);
  const settled = settledOf(input.money);
  const debts = placeMoney(input)
    .filter(({ m: item }) => isOwed(item))
    .flatMap((placement) => {
      const { kind, for_date, date, what, target } = placement.m;
      const on = notBefore(today, leavesOn(placement.m, rules));
      const item = { on, class: 'firm', group: GROUPS[kind] ?? 'ordered', what, head: null, target };
      return netParts(placement, settled)
        .filter(({ funding }) => funding === 'owner')
        .map(({ line, amount }) => {
          const own = belongsToYear(year.plan.body, placement.m) && year.lines.find(({ qzid }) => qzid === line);
          return {
            ...item,
            minor: amount,
            line,
            planned: own ? plannedFor(own, monthOf(for_date ?? date)) : undefined,
          };
        });
    });
  return uncovered(debts, billedOf(input.money), orderOf);
}

function dayOfMonth(month: string, date: number | null | undefined): string {
  return `${month}-${pad2(Math.min(date ?? 1, dayParts(endOfMonth(month)).date))}`;
}

/** `planMonth` is the month of the plan that stands for `month`. A line without days of its own is spent evenly. */
function lineInMonth(line: LineRow, plan: PlanBody, planMonth: string, month: string): Outflow[] {
  const { qzid, body } = line;
  const minor = body.monthly_minor[(dayParts(planMonth).month - plan.start_month + 12) % 12] ?? 0;
  const planned = plannedFor(line, month);
  const item = { class: 'plan', group: 'planned', what: body.name, line: qzid, head: body.head, target: null, planned };
  if (minor <= 0) return [];
  if (body.head === 'P01') return [{ ...item, class: 'firm', group: 'payroll', on: dayOfMonth(month, PAY_DAY), minor }];
  if (body.method === 'dated') {
    return (body.dated ?? [])
      .filter((dated) => dated.month === planMonth)
      .map(({ day, amount_minor }) => ({ ...item, on: dayOfMonth(month, day), minor: amount_minor }));
  }
  const days = dayRange(startOfMonth(month), endOfMonth(month));
  const shares = spreadBy(minor, Array(days.length).fill(1));
  return days.map((on, index) => ({ ...item, on, minor: shares[index] ?? 0 }));
}

/** A month that has no budget repeats the year before. */
function planOfMonth({ years, today }: Horizon, month: string): Outflow[] {
  const own = yearOn(years, startOfMonth(month));
  const planDay = addMonths(startOfMonth(month), own ? 0 : -12);
  const year = yearOn(years, planDay);
  if (!year) return [];
  const plan = year.plan.body;
  const items = year.lines.flatMap((line) => lineInMonth(line, plan, monthOf(planDay), month));
  if (own && own === yearOn(years, today)) return items;
  const basis: Outflow['basis'] = own
    ? { fiscal_year: plan.fiscal_year, status: plan.approved_version ? 'approved' : 'proposed' }
    : { fiscal_year: plan.fiscal_year + 1, status: 'previous' };
  return items.map((item) => ({ ...item, basis, planned: undefined }));
}

/** What a line already owes is part of its plan, so it uses up the line's next money. */
function lessOwed(plan: readonly Outflow[], debts: readonly Outflow[]): Outflow[] {
  const ofPlan = Map.groupBy(
    debts.filter(({ planned }) => planned),
    ({ planned }) => planned,
  );
  const owedOn = new Map([...ofPlan].map(([planned, items]) => [planned, sumBy(items, ({ minor }) => minor)]));
  return uncovered(plan, owedOn, ({ planned }) => planned);
}

/** One item for each debt again. */
function rejoined(debts: readonly Outflow[]): Outflow[] {
  return groupsOf(debts, (piece) => [orderOf(piece)]).map((pieces) => ({
    ...pieces[0],
    minor: sumBy(pieces, ({ minor }) => minor),
  }));
}

export function reserveOf({ budgets, companyUid }: Horizon): ReserveBody | undefined {
  return budgets.rows<ReserveBody>(companyUid, 'rec.reserve')[0]?.body;
}

function reserveTransfers(horizon: Horizon): Outflow[] {
  const minor = reserveOf(horizon)?.monthly_minor ?? 0;
  const transfer = { ...NOWHERE, minor, class: 'firm', group: 'reserve', what: 'The reserve transfer' };
  return monthsOf(horizon).map((month) => ({ ...transfer, on: endOfMonth(month) }));
}

export function outflowsOf(horizon: Horizon): Outflow[] {
  const debts = owed(horizon);
  const planned = monthsOf(horizon)
    .flatMap((month) => planOfMonth(horizon, month))
    .filter((item) => isInside(horizon, item));
  return [...rejoined(debts), ...reserveTransfers(horizon), ...lessOwed(planned, debts)].filter((item) =>
    isInside(horizon, item),
  );
}

/** Net of the broker's commission. */
export function charterFees(horizon: Horizon): Inflow[] {
  const { budgets, companyUid, rules, currency, today } = horizon;
  if (rules.charter_income !== 'operating') return [];
  return budgets
    .periodsOf(companyUid)
    .filter(({ body }) => body.kind === 'charter' && body.status !== 'cancelled')
    .map(({ body: { charter, starts_on, status, ...period } }) => {
      const fee = charter?.fee_minor ?? period.fee_minor ?? 0;
      const net = fee - Math.round((fee * (charter?.commission_bp ?? 0)) / 10_000);
      const minor = inCurrency(net, charter?.currency ?? period.currency ?? currency, currency, today) ?? 0;
      return { on: addDays(starts_on, -FEE_AHEAD_DAYS), minor, isFirm: status !== 'option' };
    })
    .filter((fee) => isInside(horizon, fee));
}
