/** On which line each payment, bill and order lands, and who pays for it. Every screen places money through here, so that they all agree. */
import { isCashTransfer } from '#shared/cash/move-kinds';
import type { Category } from '#shared/categories';
import { range, sum } from '#shared/collections';
import { addDays } from '#shared/days';
import { atOnce, eachInSteps, type Steps } from '#shared/steps';
import { supplierKey } from '#shared/supplier-names';
import { isOneOf } from '#shared/values';
import { isPayment } from '../engine/figures';
import { spreadBy } from '../engine/spreads';
import { sortLines } from '../plan/bodies';
import type { AllocBody, Funding, Keyed, LineBody, PeriodBody } from '../plan/records';
import {
  type DefaultPlacement,
  defaultPlacer,
  fundingOf,
  type Movement,
  periodFinder,
} from '../rules/default-placement';
import type { MoneyItem } from './records';

/** So people file what the guests get back in cash. */
const GIVEN_BACK: readonly Category[] = ['Charter & revenue', 'Refunds'];
const WRITTEN_DOWN_WITHIN_DAYS = 7;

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

type Placing = {
  allocs: ReadonlyMap<string, AllocBody>;
  lines: ReadonlySet<string | null>;
  periodKinds: ReadonlyMap<string, string>;
  charterOn: ReturnType<typeof periodFinder>;
  byDefault: (movement: Movement) => DefaultPlacement;
};

/** Each pause costs as much as a hundred items. */
export const ITEMS_PER_STEP = 2000;
export const LINES_PER_STEP = 10;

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
  // First of all, as a bill takes along all that pays it.
  yield* eachInSteps(settling, ITEMS_PER_STEP, (item) =>
    chargeWithPayment(byTarget.get(item.settles ?? ''), item, placing),
  );
  yield* eachInSteps(settling, ITEMS_PER_STEP, (item) => {
    const cause = byTarget.get(followedBy(item) ?? '');
    const followed = cause?.parts.every(isUnplaced) && isBetterAlone(item, placing) ? null : following(item, cause);
    const chosen = followed && isOnOtherPlan(item, placing) ? null : byPerson(item, placing);
    keep(chosen ?? followed ?? byRule(item, placing));
  });
  yield* placeBySupplier(placed);
  return placed;
}

function supplierOf({ m }: Placement): string {
  return supplierKey(m.counterparty);
}

/** Whether nothing but its supplier can tell its line. */
function isUnknown({ m, parts }: Placement): boolean {
  if (m.link || m.order_parts?.length || parts.length === 0) return false;
  return parts.every((part) => isUnplaced(part) && part.by === 'rule');
}

/** The payment that was last made from a line, by what it pays and by supplier. */
function* lastPaid(placed: readonly Placement[], wanted: ReadonlySet<string>): Steps<Map<string, Placement>> {
  const last = new Map<string, Placement>();
  yield* eachInSteps(placed, ITEMS_PER_STEP, (payment) => {
    const { m, parts } = payment;
    if (m.kind !== 'txn' || m.refunds || !parts[0]?.line || parts[0].funding !== 'owner') return;
    // What somebody of the crew has bought is no wages.
    const supplier = m.category === 'Payroll & crew' ? '' : supplierOf(payment);
    for (const key of [m.settles ?? '', supplier]) {
      const before = last.get(key);
      if (wanted.has(key) && (!before || orderOf(before) < orderOf(payment))) last.set(key, payment);
    }
  });
  return last;
}

/**
 * A bill on no line goes to the one from which it was paid, or else its supplier last. It takes along what pays it and knows no line.
 * Changes the placements.
 */
function* placeBySupplier(placed: readonly Placement[]): Steps<void> {
  const bills = placed.filter((each) => each.m.kind === 'bill' && isUnknown(each) && supplierOf(each));
  if (bills.length === 0) return;
  const last = yield* lastPaid(placed, new Set(bills.flatMap((bill) => [bill.m.target, supplierOf(bill)])));
  if (last.size === 0) return;
  const lineOf = new Map<string | null, string | null | undefined>(
    bills.map((bill) => [bill.m.target, (last.get(bill.m.target) ?? last.get(supplierOf(bill)))?.parts[0]?.line]),
  );
  // Bills come before what pays them, and that before what gives it back.
  yield* eachInSteps(placed, ITEMS_PER_STEP, (each) => {
    const line = lineOf.get(each.m.kind === 'bill' ? each.m.target : followedBy(each.m));
    if (!line || !isUnknown(each)) return;
    each.parts = each.parts.map((part) => ({ ...part, line, why: 'supplier' }));
    lineOf.set(each.m.target, line);
  });
}

/** Payments of one day are in the same order on every computer. */
function orderOf({ m }: Placement): string {
  return `${m.date} ${m.target}`;
}

function placingOf({ lines, periods, allocs }: PlacementInput): Placing {
  const candidates = sortLines(lines)
    .filter(({ body }) => body.bucket !== 'reserve' || body.head === 'P11')
    .map(({ qzid, body }) => ({ id: qzid, head: body.head, match: body.match }));
  const spans = periods.map(({ qzid, body }) => ({ ...body, id: qzid }));
  return {
    allocs: new Map(Object.entries(allocs)),
    lines: new Set(lines.map((line) => line.qzid)),
    periodKinds: new Map(spans.map(({ id, kind }) => [id, kind])),
    charterOn: periodFinder(spans.filter(({ kind }) => kind === 'charter')),
    byDefault: defaultPlacer(candidates, spans),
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
  return item.kind === 'cash_move' && isCashTransfer(item.move) ? 'excluded' : null;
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

/** What paid a bill on no line may find one by its category, which banks tell and bills mostly don't. */
function isBetterAlone(item: MoneyItem, placing: Placing): boolean {
  return Boolean(item.refunds) || byRule(item, placing).parts.some(({ line }) => line !== null);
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

/** What a charterer's advance has paid is theirs, also once its bill comes, unless somebody has placed that. Changes the bill. */
function chargeWithPayment(bill: Placement | undefined, payment: MoneyItem, placing: Placing): void {
  // An order says itself who pays for it.
  if (bill?.m.kind !== 'bill' || bill.m.order || placing.allocs.has(bill.m.target)) return;
  const line = bill.parts[0]?.line;
  // The charter is the one that the bill names, or else that of the day on which the cash was spent.
  const fromBox = () => byRule({ ...payment, period: bill.m.period, link: line ? { line } : null }, placing);
  const own = byPerson(payment, placing) ?? (payment.apa_box ? fromBox() : null);
  const paid = own?.parts[0];
  if (paid?.funding !== 'apa' || !paid.period) return;
  const { period } = paid;
  bill.parts = bill.parts.map((part) => {
    const { line, why, by } = part.line ? part : paid;
    return { ...part, line, why, by, funding: 'apa', period };
  });
}

/** In the proportions of the parts. */
export function splitLike(amount: number, parts: readonly PlacedPart[]): number[] {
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

  const isOffAdvance = isGivenBack(item) && charterOfCash(item, placing) !== null;
  const answer = placing.byDefault(isOffAdvance ? { ...item, category: null } : item);
  if (answer.funding === 'none') return { m: item, global: 'not_spend', parts: [] };
  if (answer.why !== 'cash_not_accounted') {
    return { m: item, global: null, parts: [defaultPart(item, answer, answer.funding, placing)] };
  }
  if (item.kind === 'txn') return { m: item, global: 'unaccounted', parts: [] };
  return { m: item, global: null, parts: [onNoLine(item)] };
}

export function onNoLine({ amount_minor }: MoneyItem): PlacedPart {
  return { line: null, funding: 'owner', period: null, amount: amount_minor, why: 'unbudgeted', by: 'rule' };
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

function isGivenBack({ category }: MoneyItem): boolean {
  return isOneOf(category, GIVEN_BACK);
}

/** The charter whose guests had left last by that day. */
function charterBefore(date: string, { charterOn }: Placing) {
  const charters = range(WRITTEN_DOWN_WITHIN_DAYS + 1).map((days) => charterOn(addDays(date, -days)));
  return charters.find((charter) => charter && charter.ends_on <= date);
}

/** What comes out of the charterers' cash box during a charter is theirs, but for what a count found missing. */
function charterOfCash(item: MoneyItem, placing: Placing): string | null {
  const { apa_box, move, period, date } = item;
  if (!apa_box || move === 'adjust') return null;
  if (period) return placing.periodKinds.get(period) === 'charter' ? period : null;
  // Guests get their cash back as they leave, which may be written down only when the next ones are on board.
  const left = isGivenBack(item) ? charterBefore(date, placing) : undefined;
  return (left ?? placing.charterOn(date))?.id ?? null;
}

/** A period that the item names holds over the one in which its date falls, also for who pays. */
function defaultPart(item: MoneyItem, answer: DefaultPlacement, funding: Funding, placing: Placing): PlacedPart {
  const isOrder = item.kind === 'order';
  const namedKind = item.period && !isOrder ? placing.periodKinds.get(item.period) : undefined;
  const followsNamed = namedKind !== undefined && answer.line !== null && !item.link?.funding;
  const chosen = followsNamed ? fundingOf(answer.head, namedKind) : funding;
  const charter = charterOfCash(item, placing);
  return {
    line: answer.line,
    // A bill on a charterer's advance is theirs, whatever its line.
    funding: charter || item.link?.funding === 'apa' ? 'apa' : chosen,
    period: charter ?? (isOrder && item.period !== undefined ? item.period : item.period || answer.period),
    amount: item.amount_minor,
    why: answer.why,
    by: answer.why === 'person' ? 'person' : 'rule',
  };
}
