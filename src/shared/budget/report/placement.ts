/** Where each payment, bill and order lands. Every screen places money through here, so that they all agree. */
import { indexBy, sum } from '#shared/collections';
import { atOnce, eachInSteps, type Steps } from '#shared/steps';
import type { FiscalYear } from '../engine/calendar';
import {
  CASH_TRANSFERS,
  COUNTED_BILLS,
  isPayment,
  type MoneyObject,
  ORDERED_STATES,
  signedAmount,
} from '../engine/figures';
import { spreadBy } from '../engine/spreads';
import { sortLines } from '../plan/bodies';
import type { AllocBody, Funding, Keyed, LineBody, PeriodBody } from '../plan/records';
import { isInYear, monthIndex } from '../plan/seasons';
import { type DefaultPlacement, defaultPlacer, fundingOf, type Movement } from '../rules/default-placement';
import type { MoneyItem, ReportInput } from './records';

export type PlacedPart = {
  line: string | null;
  funding: Funding;
  period: string | null;
  amount: number;
  why: string;
  by: 'person' | 'rule';
};

export type Placement = {
  m: MoneyItem;
  /** Why the whole item is no spending on any line; it then has no parts. */
  global: 'excluded' | 'reserve_moved' | 'not_spend' | 'unaccounted' | null;
  parts: PlacedPart[];
};

export type PlacementInput = {
  lines: readonly Keyed<LineBody>[];
  periods: readonly Keyed<PeriodBody>[];
  allocs: Readonly<Record<string, AllocBody>>;
  money: readonly MoneyItem[];
};

/** What has been paid, by the `target` that it pays. */
export type Settled = ReadonlyMap<string, number>;
export type Counts = 'apa' | 'reserve' | 'paid' | 'incurred' | 'awaiting' | 'ordered';

type Placing = {
  allocs: PlacementInput['allocs'];
  lines: ReadonlySet<string | null>;
  periodKinds: ReadonlyMap<string, string>;
  byDefault: (movement: Movement) => DefaultPlacement;
};

export const ITEMS_PER_STEP = 400;

export function placeMoney(input: PlacementInput): Placement[] {
  return atOnce(placementSteps(input));
}

/** Payments come last, because they follow what they pay. Money without a rate is not placed at all. */
export function* placementSteps(input: PlacementInput): Steps<Placement[]> {
  const placing = placingOf(input);
  const converted = input.money.filter((item) => !item.unconverted);
  const { costs = [], settling = [] } = Object.groupBy(converted, (item) => (isSettling(item) ? 'settling' : 'costs'));

  const placed: Placement[] = [];
  yield* eachInSteps(costs, ITEMS_PER_STEP, (item) => placed.push(byPerson(item, placing) ?? byRule(item, placing)));
  const byTarget = indexBy(placed, (placement) => placement.m.target);
  yield* eachInSteps(settling, ITEMS_PER_STEP, (item) => {
    const placement =
      byPerson(item, placing) ?? following(item, byTarget.get(item.settles ?? '')) ?? byRule(item, placing);
    placed.push(placement);
    byTarget.set(item.target, placement);
  });
  return placed;
}

function placingOf({ lines, periods, allocs }: PlacementInput): Placing {
  const candidates = sortLines(lines)
    .filter(({ body }) => body.bucket !== 'reserve' || body.head === 'P11')
    .map(({ qzid, body }) => ({ id: qzid, head: body.head, match: body.match }));
  return {
    allocs,
    lines: new Set(lines.map((line) => line.qzid)),
    periodKinds: new Map(periods.map(({ qzid, body }) => [qzid, body.kind])),
    byDefault: defaultPlacer(
      candidates,
      periods.map(({ qzid, body }) => ({ ...body, id: qzid })),
    ),
  };
}

function isSettling(money: { kind: string; settles?: string | null }): boolean {
  return isPayment(money) && Boolean(money.settles);
}

function globalOf(item: MoneyItem): Placement['global'] {
  if (item.kind === 'txn' && (item.own_transfer || item.cash_topup)) return 'excluded';
  if (item.kind === 'txn' && item.reserve_in) return 'reserve_moved';
  return item.kind === 'cash_move' && CASH_TRANSFERS.has(item.move) ? 'excluded' : null;
}

function onLine(line: string | null, why: string, placing: Placing): Pick<PlacedPart, 'line' | 'why'> {
  return placing.lines.has(line) ? { line, why } : { line: null, why: 'unbudgeted' };
}

/** Null when no weight is above 0. */
function splitByPositive(amount: number, weights: readonly number[]): number[] | null {
  const positive = weights.map((weight) => Math.max(0, weight));
  return sum(positive) > 0 ? spreadBy(amount, positive) : null;
}

/** When the item's amount has changed since, its parts keep their proportions. */
function byPerson(item: MoneyItem, placing: Placing): Placement | null {
  const chosen = placing.allocs[item.target]?.parts;
  if (!chosen?.length) return null;
  const own = chosen.map((part) => part.amount_minor);
  const amounts = sum(own) === item.amount_minor || sum(own) === 0 ? own : splitByPositive(item.amount_minor, own);
  if (!amounts) return null;
  const parts = chosen.map(
    (part, index): PlacedPart => ({
      ...onLine(part.line, 'person', placing),
      funding: part.funding,
      period: part.period ?? null,
      amount: amounts[index] ?? 0,
      by: 'person',
    }),
  );
  return { m: item, global: null, parts };
}

function following(payment: MoneyItem, paid: Placement | undefined): Placement | null {
  if (!paid?.parts.length || globalOf(payment)) return null;
  const amounts = splitLike(payment.amount_minor, paid.parts);
  return {
    m: payment,
    global: null,
    parts: paid.parts.map((part, index) => ({ ...part, amount: amounts[index] ?? 0 })),
  };
}

function splitLike(amount: number, parts: readonly PlacedPart[]): number[] {
  if (parts.length === 1) return [amount];
  return spreadBy(
    amount,
    parts.map((part) => Math.max(1, Math.abs(part.amount))),
  );
}

function byRule(item: MoneyItem, placing: Placing): Placement {
  const global = globalOf(item);
  if (global) return { m: item, global, parts: [] };
  const ofOrder = orderParts(item, placing);
  if (ofOrder) return { m: item, global: null, parts: ofOrder };

  const answer = placing.byDefault(item);
  if (answer.funding === 'none') return { m: item, global: 'not_spend', parts: [] };
  if (answer.why !== 'cash_not_accounted') {
    return { m: item, global: null, parts: [defaultPart(item, answer, answer.funding, placing)] };
  }
  if (item.kind === 'txn') return { m: item, global: 'unaccounted', parts: [] };
  const amount = item.amount_minor;
  return {
    m: item,
    global: null,
    parts: [{ line: null, funding: 'owner', period: null, amount, why: 'unbudgeted', by: 'rule' }],
  };
}

/** An order's bill or payment lies where the order did. */
function orderParts(item: MoneyItem, placing: Placing): PlacedPart[] | null {
  if (!item.order_parts?.length || item.link || !(item.kind === 'bill' || isPayment(item))) return null;
  const weights = item.order_parts.map((part) => part.weight);
  const amounts = splitByPositive(item.amount_minor, weights) ?? [item.amount_minor];
  return item.order_parts.map((part, index) => ({
    ...onLine(part.line, 'order', placing),
    funding: part.funding,
    period: item.period || (part.period ?? null),
    amount: amounts[index] ?? 0,
    by: 'rule',
  }));
}

/** A period that the item names holds over the one in which its date falls, also for who pays. */
function defaultPart(item: MoneyItem, answer: DefaultPlacement, funding: Funding, placing: Placing): PlacedPart {
  const isOrder = item.kind === 'order';
  const namedKind = item.period && !isOrder ? placing.periodKinds.get(item.period) : undefined;
  const followsNamed = namedKind !== undefined && answer.line !== null && !item.link?.funding;
  return {
    line: answer.line,
    funding: followsNamed ? fundingOf(answer.head, namedKind) : funding,
    period: isOrder && item.period !== undefined ? item.period : item.period || answer.period,
    amount: item.amount_minor,
    why: answer.why,
    by: answer.why === 'person' ? 'person' : 'rule',
  };
}

/**
 * One part as `figures` takes it. What marks a transfer or a cash withdrawal is left out: such an item has parts only
 * because somebody put it on a line, and there it must count.
 */
export function unionOf(item: MoneyItem, part: Pick<PlacedPart, 'amount' | 'funding'>): MoneyObject {
  return {
    id: item.target,
    kind: item.kind,
    amount: part.amount,
    funding: part.funding,
    settles: item.settles,
    for_date: item.for_date,
    state: item.state,
    bill: item.bill,
    est: item.est,
    est_open: item.est_open,
    received_value: item.received_value,
    total: item.kind === 'payroll_run' ? part.amount : item.total,
    move: CASH_TRANSFERS.has(item.move) ? null : item.move,
    repaid: item.repaid,
  };
}

export function settledOf(money: readonly MoneyItem[]): Settled {
  const settled = new Map<string, number>();
  for (const item of money) {
    if (!isPayment(item) || !item.settles || item.unconverted) continue;
    settled.set(item.settles, (settled.get(item.settles) ?? 0) + item.amount_minor);
  }
  return settled;
}

function isDebt(item: MoneyItem): boolean {
  return item.kind === 'bill' || item.kind === 'payroll_run' || item.kind === 'own_money';
}

/** Whether the item is paid in full, so that its payments stand for it. */
export function zeroPart(item: MoneyItem, settled: Settled): boolean {
  return isDebt(item) && (settled.get(item.target) ?? 0) >= item.amount_minor;
}

/**
 * The parts with amounts that can simply be added up: a bill less what its payments already carry, a refund negative.
 * For money that `figures` never sees, such as what lands on no line.
 */
export function netParts({ m: item, parts }: Placement, settled: Settled): PlacedPart[] {
  const paid = settled.get(item.target);
  if (isPayment(item)) return parts.map((part) => ({ ...part, amount: signedAmount(item, part.amount) }));
  if (paid === undefined) return parts;
  if (item.kind === 'order' || zeroPart(item, settled)) return [];
  const amounts = splitLike(item.amount_minor - paid, parts);
  return parts.map((part, index) => ({ ...part, amount: amounts[index] ?? 0 }));
}

export function settlersOf<Money extends { kind: string; settles?: string | null }>(
  objects: readonly Money[],
  target: string,
): Money[] {
  return objects.filter((object) => isPayment(object) && object.settles === target);
}

export function countsOf(item: Pick<MoneyItem, 'kind' | 'state'>, funding: Funding): Counts {
  if (funding === 'apa' || funding === 'reserve') return funding;
  if (isPayment(item)) return 'paid';
  if (item.kind === 'bill') return COUNTED_BILLS.has(item.state) ? 'incurred' : 'awaiting';
  return item.kind === 'order' && ORDERED_STATES.has(item.state) ? 'ordered' : 'incurred';
}

/** The whole year keeps all that belongs to it, also what was ordered before it began. A season goes by the item's day. */
export function isInSeason({ plan, season }: ReportInput, mask: readonly boolean[], item: MoneyItem): boolean {
  return (season ?? 'all') === 'all' || mask[monthIndex(plan.body, item.date)] === true;
}

/** A payment belongs to the year in which it was made, anything else to the year that it is for. */
export function belongsToYear(plan: FiscalYear, item: MoneyItem): boolean {
  return isInYear(plan, isPayment(item) ? item.date : item.for_date || item.date);
}
