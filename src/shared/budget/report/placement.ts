/** Where each payment, bill and order lands. Every screen places money through here, so that they all agree. */
import { sum } from '#shared/collections';
import { atOnce, eachInSteps, type Steps } from '#shared/steps';
import { clamp, isOneOf } from '#shared/values';
import type { FiscalYear } from '../engine/calendar';
import {
  CASH_TRANSFERS,
  COUNTED_BILLS,
  isPayment,
  type MoneyObject,
  ORDERED_STATES,
  signedAmount,
  WAITING_BILLS,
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
  allocs: ReadonlyMap<string, AllocBody>;
  lines: ReadonlySet<string | null>;
  periodKinds: ReadonlyMap<string, string>;
  byDefault: (movement: Movement) => DefaultPlacement;
};

export const ITEMS_PER_STEP = 400;

export function placeMoney(input: PlacementInput): Placement[] {
  return atOnce(placementSteps(input));
}

/** Payments come last, because they follow what they pay, and refunds what they give back. Money without a rate is not placed at all. */
export function* placementSteps(input: PlacementInput): Steps<Placement[]> {
  // The end of gathering the money has just taken this turn, and sorting it takes as long again.
  yield;
  const placing = placingOf(input);
  const converted = input.money.filter((item) => !item.unconverted);
  const costs = converted.filter((item) => !followedBy(item));
  const settling = converted.filter(followedBy);
  const causes = new Set(settling.map(followedBy));

  const placed: Placement[] = [];
  const byTarget = new Map<string, Placement>();
  function keep(placement: Placement): void {
    placed.push(placement);
    if (causes.has(placement.m.target)) byTarget.set(placement.m.target, placement);
  }
  yield* eachInSteps(costs, ITEMS_PER_STEP, (item) => keep(byPerson(item, placing) ?? byRule(item, placing)));
  yield* eachInSteps(settling, ITEMS_PER_STEP, (item) => {
    const cause = byTarget.get(followedBy(item) ?? '');
    const followed = item.refunds && cause?.parts.every(isUnplaced) ? null : following(item, cause);
    const chosen = followed && isOnOtherPlan(item, placing) ? null : byPerson(item, placing);
    keep(chosen ?? followed ?? byRule(item, placing));
  });
  return placed;
}

function placingOf({ lines, periods, allocs }: PlacementInput): Placing {
  const candidates = sortLines(lines)
    .filter(({ body }) => body.bucket !== 'reserve' || body.head === 'P11')
    .map(({ qzid, body }) => ({ id: qzid, head: body.head, match: body.match }));
  return {
    allocs: new Map(Object.entries(allocs)),
    lines: new Set(lines.map((line) => line.qzid)),
    periodKinds: new Map(periods.map(({ qzid, body }) => [qzid, body.kind])),
    byDefault: defaultPlacer(
      candidates,
      periods.map(({ qzid, body }) => ({ ...body, id: qzid })),
    ),
  };
}

/** What the item lies with, unless a person has said otherwise. */
function followedBy(item: MoneyItem): string | null {
  return (isPayment(item) && (item.settles || item.refunds)) || null;
}

/** Why the item is no spending, whatever it was for. */
export function globalOf(item: MoneyItem): Placement['global'] {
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

/**
 * When the item's amount has changed since, its parts keep their proportions. Cash that went into a box counts when it is
 * spent from there, even if somebody has also recorded it on a line.
 */
function byPerson(item: MoneyItem, placing: Placing): Placement | null {
  if (item.cash_topup) return null;
  const chosen = placing.allocs.get(item.target)?.parts;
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

/** A person may have put a payment on the plan of the year in which it was made, and its bill is of another. */
function isOnOtherPlan({ target }: MoneyItem, { allocs, lines }: Placing): boolean {
  return allocs.get(target)?.parts?.every(({ line }) => line && !lines.has(line)) ?? false;
}

/** The owner's, and on no line, as a purchase is whose line was the year before's. */
function isUnplaced({ line, funding }: PlacedPart): boolean {
  return line === null && funding === 'owner';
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
  const chosen = followsNamed ? fundingOf(answer.head, namedKind) : funding;
  return {
    line: answer.line,
    // What comes out of the charterer's cash box is the charterer's, and so is a bill on their advance, whatever its line.
    funding: item.apa_box || item.link?.funding === 'apa' ? 'apa' : chosen,
    period: isOrder && item.period !== undefined ? item.period : item.period || answer.period,
    amount: item.amount_minor,
    why: answer.why,
    by: answer.why === 'person' ? 'person' : 'rule',
  };
}

/**
 * One of the `owedParts` as `figures` takes it. What marks a transfer or a cash withdrawal is left out: such an item has
 * parts only because somebody put it on a line, and there it must count.
 */
export function unionOf(item: MoneyItem, part: Pick<PlacedPart, 'amount' | 'funding'>): MoneyObject {
  return {
    id: item.target,
    kind: item.kind,
    amount: part.amount,
    funding: part.funding,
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

/**
 * A paid bill cost what its payment took, and nothing more is owed of it: the rest was a discount, a credit note or, in
 * another currency, a guess by the rate of its day. Changes the bills.
 */
export function costAsPaid(money: readonly MoneyItem[]): void {
  const paid = settledOf(money);
  for (const item of money) {
    const isPaid = item.kind === 'bill' && isOneOf(item.state, ['paid', 'filed']);
    const cost = isPaid ? paid.get(item.target) : undefined;
    if (cost !== undefined) Object.assign(item, { amount_minor: cost, unconverted: false });
  }
}

/** `settledOf` the payments that are spending: a transfer between own accounts stands for no bill. */
export function settledBySpending(placements: readonly Placement[]): Settled {
  return settledOf(placements.filter(({ m: item, global }) => item.settles && !global).map(({ m: item }) => item));
}

function isDebt(item: MoneyItem): boolean {
  return item.kind === 'bill' || item.kind === 'payroll_run' || item.kind === 'own_money';
}

/** Whether the item has nothing to show: it is paid in full, or the payment counts with another of its bills. */
export function zeroPart(item: MoneyItem, settled: Settled): boolean {
  if (isPayment(item)) return item.amount_minor === 0;
  return isDebt(item) && (settled.get(item.target) ?? 0) >= item.amount_minor;
}

function openParts({ m: item, parts }: Placement, settled: Settled): PlacedPart[] {
  const paid = settled.get(item.target);
  if (paid === undefined) return parts;
  if (item.kind === 'order') return [];
  const amounts = splitLike(Math.max(0, item.amount_minor - paid), parts);
  return parts.map((part, index) => ({ ...part, amount: amounts[index] ?? 0 }));
}

/**
 * The parts as the lines count them: a debt less what has been paid of it, even where the payment lies on another line or
 * in another season. A bill that waits for its approval does so whole.
 */
export function owedParts(placement: Placement, settled: Settled): PlacedPart[] {
  const { m: item, parts } = placement;
  return isPayment(item) || WAITING_BILLS.has(item.state) ? parts : openParts(placement, settled);
}

/**
 * The parts with amounts that can simply be added up: a bill less what its payments already carry, a refund negative.
 * For money that `figures` never sees, such as what lands on no line.
 */
export function netParts(placement: Placement, settled: Settled): PlacedPart[] {
  const { m: item, parts } = placement;
  if (isPayment(item)) return parts.map((part) => ({ ...part, amount: signedAmount(item, part.amount) }));
  return zeroPart(item, settled) ? [] : openParts(placement, settled);
}

export function countsOf(item: Pick<MoneyItem, 'kind' | 'state'>, funding: Funding): Counts {
  if (funding === 'apa' || funding === 'reserve') return funding;
  if (isPayment(item)) return 'paid';
  if (item.kind === 'bill') return COUNTED_BILLS.has(item.state) ? 'incurred' : 'awaiting';
  return item.kind === 'order' && ORDERED_STATES.has(item.state) ? 'ordered' : 'incurred';
}

/**
 * The whole year keeps all that belongs to it, also what was ordered before it began. A season goes by the item's day. A
 * payment from outside the year counts in the first or the last month.
 */
export function isInSeason({ plan, season }: ReportInput, mask: readonly boolean[], item: MoneyItem): boolean {
  if ((season ?? 'all') === 'all') return true;
  const month = monthIndex(plan.body, item.date);
  return mask[isPayment(item) ? clamp(month, 0, 11) : month] === true;
}

/** What is paid, owed or ordered belongs to the year that it is for, whenever that happened. */
export function belongsToYear(plan: FiscalYear, item: MoneyItem): boolean {
  return isInYear(plan, item.for_date || item.date);
}

/** The day that a bill is for: the start of its trip, or the day of the goods that came before it. */
export function billForDate(issued: string, periodStart?: string | null, orderDay?: string | null): string {
  return periodStart ?? (orderDay && orderDay < issued ? orderDay : issued);
}

/** The day that decides a payment's year: that of the counted bill which it settles. A transfer settles none. */
export function billDayOf(payment: MoneyItem, billDays: ReadonlyMap<string, string>): string | null {
  return (!globalOf(payment) && billDays.get(payment.settles ?? '')) || null;
}

/** Whether a span of days needs the item: for what happened in it, or for what is of it. */
export function concerns(
  { from, to }: { from: string; to: string },
  { date, for_date }: Pick<MoneyItem, 'date' | 'for_date'>,
): boolean {
  return (from <= date && date <= to) || Boolean(for_date && from <= for_date && for_date <= to);
}
