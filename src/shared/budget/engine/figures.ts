/** Where a line stands on a day: what it has cost, what is still to come, and how its year will end. */
import { UNDECIDED_BILLS } from '#shared/bills/vocabulary';
import { isCashRefund } from '#shared/cash/move-kinds';
import { sumBy } from '#shared/collections';
import { clamp } from '#shared/values';
import type { DriverComponent, Funding, RateRule } from '../plan/records';
import { dayOf, type FiscalYear, monthsInto, ymd } from './calendar';
import { no } from './checks';
import { big, exceedsBp, floorDiv, q, safe, sumExact } from './exact';
import { driverValue } from './phasing';
import { spreadEven } from './spreads';

/** Whether a cost counts as spent once it is paid, or as soon as it is owed. */
export type Basis = 'paid' | 'incurred';

/** The accountant's books hold what is owed. */
export function usualBasis(role: string | null | undefined): Basis {
  return role === 'accountant' ? 'incurred' : 'paid';
}

type States = ReadonlySet<string | null | undefined>;

export const COUNTED_BILLS: States = new Set(['approved', 'paying', 'paid', 'filed']);
export const WAITING_BILLS: States = new Set(UNDECIDED_BILLS);
export const ORDERED_STATES: States = new Set(['approved', 'sent', 'confirmed']);
export const CASH_CATEGORY = 'Cash & ATM';

/** What one line holds of some money, in the plan's currency, once `placeMoney` and `owedParts` have settled the rest. */
export type MoneyObject = {
  id: string;
  kind: string;
  amount?: number | null;
  funding?: Funding | 'none' | null;
  for_date?: string | null;
  state?: string | null;
  bill?: string | null;
  est?: number | null;
  est_open?: number | null;
  received_value?: number | null;
  total?: number | null;
  move?: string | null;
  repaid?: boolean;
};

const NO_MONEY = {
  paid: 0,
  incurred: 0,
  ordered: 0,
  /** Received, not invoiced. */
  rni: 0,
  committed_future: 0,
  apa: 0,
  reserve_spent: 0,
  awaiting_approval: 0,
};

type Sums = typeof NO_MONEY;
export type Figures = Sums & { spent: number; committed: number; committed_past: number };

type Tally = { sums: Sums; asOf: number; countedBills: Set<string> };

export function isPayment(money: { kind: string }): boolean {
  return money.kind === 'txn' || money.kind === 'cash_move';
}

/** What a payment cost: money that came back counts against it. */
export function signedAmount(money: { move?: string | null }, amount: number): number {
  return isCashRefund(money.move) ? 0 - amount : amount;
}

export function figures(objects: readonly MoneyObject[], basis: Basis, asOf: string): Figures {
  const counted = objects.filter(({ kind, state }) => kind === 'bill' && COUNTED_BILLS.has(state));
  const countedBills = new Set(counted.map(({ id }) => id));
  const tally: Tally = { sums: { ...NO_MONEY }, asOf: dayOf(asOf), countedBills };
  for (const object of objects) addObject(tally, object);

  const { sums } = tally;
  const owed = sums.incurred + sums.ordered;
  // Plain addition is exact within the safe range, so it is enough to see that no sum has left it.
  for (const figure of [...Object.values(sums), sums.paid + owed]) safe(big(figure));
  return {
    ...sums,
    spent: basis === 'paid' ? sums.paid : sums.paid + sums.incurred,
    committed: basis === 'paid' ? owed : sums.ordered,
    committed_past: owed - sums.committed_future,
  };
}

function addObject(tally: Tally, object: MoneyObject): void {
  const { sums } = tally;
  const amount = object.amount ?? 0;
  switch (object.kind) {
    case 'txn':
    case 'cash_move':
      count(tally, object, 'paid', signedAmount(object, amount));
      break;
    case 'bill':
      if (COUNTED_BILLS.has(object.state)) count(tally, object, 'incurred', amount);
      else if (WAITING_BILLS.has(object.state)) sums.awaiting_approval += amount;
      break;
    case 'order':
      addOrder(tally, object);
      break;
    case 'payroll_run':
      count(tally, object, 'incurred', object.total ?? 0);
      break;
    case 'own_money':
      if (!object.repaid) count(tally, object, 'incurred', amount);
      break;
    default:
      no(`unknown money object ${object.kind}`);
  }
}

/** An order stops counting once its approved bill carries the money. */
function addOrder(tally: Tally, order: MoneyObject): void {
  if (order.bill && tally.countedBills.has(order.bill)) return;
  if (ORDERED_STATES.has(order.state)) count(tally, order, 'ordered', order.est ?? 0);
  if (order.state === 'part_received') count(tally, order, 'ordered', order.est_open ?? 0);
  if (order.state === 'part_received' || order.state === 'received' || order.state === 'billed') {
    count(tally, order, 'incurred', order.received_value ?? 0);
    if ((order.funding ?? 'owner') === 'owner') tally.sums.rni += order.received_value ?? 0;
  }
}

function count({ sums, asOf }: Tally, object: MoneyObject, as: 'paid' | 'incurred' | 'ordered', amount: number): void {
  if (amount === 0) return;
  if (object.funding === 'apa') sums.apa += amount;
  else if (object.funding === 'reserve') sums.reserve_spent += amount;
  else {
    sums[as] += amount;
    if (as !== 'paid' && object.for_date && dayOf(object.for_date) > asOf) sums.committed_future += amount;
  }
}

export type EngineComponent = DriverComponent & {
  qty_done?: number | null;
  /** The most that can still be done in the year. */
  qty_room?: number | null;
  /** What the quantity done has cost. */
  paid_minor?: number | null;
  latest_rate_minor?: number | null;
};

/** The price paid so far wholly replaces the planned one once this share of the quantity is used. */
const BLEND_FULL_AT = '3/10';

/** What is left of one component, and at which rate. Only a component that is `alone` on its line knows what it cost. */
export function componentToCome(
  component: EngineComponent,
  alone: boolean,
): { qty_left: number; rate_minor: number; rate_from: RateRule; amount_minor: number } {
  const left = clamp(component.qty - (component.qty_done ?? 0), 0, component.qty_room ?? Number.POSITIVE_INFINITY);
  const [rate, from] = rateOf(component, alone);
  const amount = driverValue({ qty: left, factor_milli: component.factor_milli, rate_minor: rate });
  return { qty_left: left, rate_minor: rate, rate_from: from, amount_minor: amount };
}

function rateOf(component: EngineComponent, alone: boolean): [rate: number, from: RateRule] {
  const { qty, rate_minor: planRate, rate_rule: rule } = component;
  if (rule === 'latest' && component.latest_rate_minor != null) return [component.latest_rate_minor, 'latest'];

  const done = component.qty_done ?? 0;
  const factor = component.factor_milli ?? 1000;
  if (rule !== 'blend' || !alone || done <= 0 || qty === 0 || factor === 0) return [planRate, 'plan'];
  const progress = q(done).div(q(BLEND_FULL_AT).mul(qty));
  const weight = progress.cmp(1) > 0 ? q(1) : progress;
  const realised = q(big(component.paid_minor ?? 0) * 1000n).div(big(done) * big(factor));
  return [weight.mul(realised).add(q(1).sub(weight).mul(planRate)).rhu(), 'blend'];
}

export function toCome(
  line: { method: string; components?: readonly EngineComponent[] | null },
  planRest: number,
): number {
  if (line.method !== 'driver') return planRest;
  const components = line.components ?? [];
  return sumExact(components.map((component) => componentToCome(component, components.length === 1).amount_minor));
}

export type Projection = {
  to_come_minor: number;
  projected_minor: number;
  needs_minor: number;
  left_minor: number;
  delta_minor: number;
};

/** Commitments for later days and what is still to come cover the same ground, so only the larger counts. */
export function project(
  budget: number,
  paid: number,
  committedPast: number,
  committedFuture: number,
  stillToCome: number,
): Projection {
  const projected = sumExact([paid, committedPast, Math.max(committedFuture, stillToCome)]);
  const taken = paid + committedPast + committedFuture;
  return {
    to_come_minor: stillToCome,
    projected_minor: projected,
    needs_minor: projected - taken,
    left_minor: budget - taken,
    delta_minor: projected - budget,
  };
}

export type LineState =
  'none' | 'unbudgeted' | 'over' | 'over_once_paid' | 'will_be_over' | 'watch' | 'under' | 'on_track';

const WILL_BE_OVER_BP = 10_500;
const WATCH_ABOVE_BP = 11_500;
const UNDER_BELOW_BP = 8_500;
const NOTE_WHEN_OFF_BP = 1_000;

export function lineState(
  budget: number,
  spent: number,
  committed: number,
  projected: number,
  planToDate: number,
  noted = false,
): { state: LineState; needs_note: boolean; noted: boolean } {
  const isOff = budget > 0 && exceedsBp(Math.abs(projected - budget), budget, NOTE_WHEN_OFF_BP);
  const state = stateOf(budget, spent, spent + committed, projected, planToDate);
  return { state, needs_note: isOff && !noted, noted: isOff && noted };
}

function stateOf(budget: number, spent: number, taken: number, projected: number, planToDate: number): LineState {
  if (budget === 0) return taken > 0 ? 'unbudgeted' : 'none';
  if (spent > budget) return 'over';
  if (taken > budget) return 'over_once_paid';
  if (exceedsBp(projected, budget, WILL_BE_OVER_BP)) return 'will_be_over';
  if (planToDate === 0) return taken > 0 ? 'watch' : 'on_track';
  const paceBp = floorDiv(big(taken) * 10_000n, big(planToDate));
  if (paceBp > WATCH_ABOVE_BP) return 'watch';
  return paceBp < UNDER_BELOW_BP ? 'under' : 'on_track';
}

export type Runway = {
  budget_minor: number;
  left_minor: number;
  needs_minor: number;
  gap_minor: number;
  projected_minor: number;
  delta_minor: number;
  will_not_last: boolean;
};

/** Whether what the lines have left covers what they still need. On either basis what is owed has been taken. */
export function runway(
  lines: readonly { budget_minor: number; spent_minor: number; committed_minor: number; projected_minor: number }[],
): Runway {
  const budget = sumExact(lines.map((line) => line.budget_minor));
  const projected = sumExact(lines.map((line) => line.projected_minor));
  const taken = sumBy(lines, (line) => line.spent_minor + line.committed_minor);
  return {
    budget_minor: budget,
    left_minor: budget - taken,
    needs_minor: projected - taken,
    gap_minor: budget - projected,
    projected_minor: projected,
    delta_minor: projected - budget,
    will_not_last: projected > budget,
  };
}

type ReserveInput = FiscalYear & {
  target_annual_minor: number;
  as_of: string;
  opening_minor: number;
  moved_minor: readonly number[];
  spent_minor: readonly number[];
};

export function reserveFigures(input: ReserveInput) {
  const shares = spreadEven(input.target_annual_minor);
  const [year, month] = ymd(input.as_of);
  const expected = sumExact(shares.slice(0, clamp(monthsInto(input, year, month) + 1, 0, 12)));
  const moved = sumExact(input.moved_minor);
  const spent = sumExact(input.spent_minor);
  return {
    monthly_minor: shares[0] ?? 0,
    expected_moved_minor: expected,
    moved_minor: moved,
    behind_minor: Math.max(0, expected - moved),
    balance_minor: input.opening_minor + moved - spent,
    spent_from_reserve_minor: spent,
  };
}
