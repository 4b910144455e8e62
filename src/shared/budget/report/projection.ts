/**
 * What a line will have cost by the end of its year. It is worked out on the months of the approved version, so moving
 * budget between months or lines changes no projection.
 */
import { sum, sumBy } from '#shared/collections';
import { clamp, isOneOf, isPositiveInteger, numberOr, record } from '#shared/values';
import { dayOf, type FiscalYear, yearBounds } from '../engine/calendar';
import { isWhole } from '../engine/checks';
import { big, rhu } from '../engine/exact';
import { componentToCome, type EngineComponent, type Figures, type Projection, project } from '../engine/figures';
import { useKeyOf } from '../engine/phasing';
import { headShapeOf } from '../plan/patterns';
import type { Keyed, LineBody, PeriodBody, PlanBody, VersionBody } from '../plan/records';
import type { ProjectionWorking, SpendBase, WorkedComponent } from './records';

/** How much of each use has happened, how that is known, and the most that the rest of the year has room for. */
export type UseDone = Record<string, [count: number, from: 'periods' | 'logs', room?: number]>;

type ProjectedLine = Pick<LineBody, 'head' | 'bucket' | 'method' | 'driver'>;
type PlanWithUse = Pick<PlanBody, 'use'>;

/** Their spending follows the calendar, not the use. */
const FIXED_METHODS = ['monthly', 'monthly_fixed', 'annual_spread', 'dated'] as const;
/** As many as a yacht may carry that is no passenger ship. */
const MOST_GUESTS = 12;
const ROUNDING_ALLOWANCE_MINOR = 10_000;

export function spendBaseOf(
  plan: Pick<PlanBody, 'status' | 'approved_version'>,
  versions: readonly Pick<VersionBody, 'version' | 'lines'>[],
): SpendBase | null {
  if (plan.status !== 'approved' || !isWhole(plan.approved_version)) return null;
  const lines = versions.find(({ version }) => version === plan.approved_version)?.lines;
  if (!Array.isArray(lines)) return null;
  return Object.fromEntries(
    lines
      .filter((entry) => typeof entry.line === 'string' && entry.monthly_minor?.length === 12)
      .map((entry) => [entry.line, entry.monthly_minor.map((figure) => Math.trunc(numberOr(figure, 0)))]),
  );
}

/** The calendar's counts hold over those that somebody typed. */
export function useDoneOf(
  periods: readonly Pick<Keyed<PeriodBody>, 'body'>[],
  asOf: string,
  plan: PlanWithUse & FiscalYear,
): UseDone {
  const today = dayOf(asOf);
  const daysLeft = Math.max(0, yearBounds(plan.fiscal_year, plan.start_month).end - today);
  const begun = periods
    .map(({ body }) => body)
    .filter((body) => body.status !== 'cancelled' && dayOf(body.starts_on) <= today);
  const daysOf = (period: PeriodBody) => Math.min(dayOf(period.ends_on), today) - dayOf(period.starts_on) + 1;
  const trips = begun.filter((period) => period.kind === 'owner_trip');
  const charters = begun.filter((period) => period.kind === 'charter');

  const guests = periods.map(({ body }) => (body.kind === 'owner_trip' ? (body.guests ?? 0) : 0));
  const party = Math.max(0, ...guests) || numberOr(plan.use?.owner_guests, 0) || MOST_GUESTS;

  const done: UseDone = {
    owner_guest_days: [sumBy(trips, (trip) => daysOf(trip) * (trip.guests ?? 0)), 'periods', daysLeft * party],
    owner_days: [sumBy(trips, daysOf), 'periods', daysLeft],
    charter_weeks: [
      Math.floor(sumBy(charters, (charter) => daysOf(charter) - 1) / 7),
      'periods',
      Math.ceil(daysLeft / 7),
    ],
  };
  for (const [key, count] of Object.entries(record(plan.use?.done))) {
    if (isWhole(count) && count >= 0 && !(key in done)) done[key] = [count, 'logs'];
  }
  return done;
}

/** A use that nobody counts is taken to have kept pace with the plan. */
export function driverToCome(
  line: Pick<LineBody, 'driver'>,
  baseBudget: number,
  basePlanToDate: number,
  paid: number,
  useDone: UseDone,
  plan: PlanWithUse,
): { to_come: number; components: EngineComponent[]; work: WorkedComponent[] } {
  const planned = line.driver?.components ?? [];
  const fuelPrice = plan.use?.fuel_minor_per_l;
  const byPhasing = (qty: number) =>
    baseBudget > 0 ? rhu(big(qty) * big(clamp(basePlanToDate, 0, baseBudget)), baseBudget) : 0;

  const worked = planned.map((stored) => {
    const key = stored.key ?? '';
    const useKey = useKeyOf(stored);
    const counted = Object.hasOwn(useDone, useKey) ? useDone[useKey] : undefined;
    const [done, doneFrom, room] = counted ?? [byPhasing(stored.qty), 'phasing' as const];
    const component: EngineComponent = { ...stored, qty_done: done, qty_room: room, paid_minor: paid };
    if (stored.rate_rule === 'latest' && isPositiveInteger(fuelPrice)) component.latest_rate_minor = fuelPrice;

    // Where nobody has counted the use, what was paid tells no price: in a winter without trips it would be nothing. The crew’s
    // days pass by themselves.
    const isKnown = doneFrom !== 'phasing' || key === 'crew_days';
    const rest = componentToCome(component, planned.length === 1 && isKnown);
    const work: WorkedComponent = {
      key,
      sub: stored.sub ?? null,
      unit: stored.unit ?? null,
      qty: stored.qty,
      qty_done: done,
      done_from: doneFrom,
      qty_left: rest.qty_left,
      factor_milli: stored.factor_milli ?? 1000,
      rate_rule: stored.rate_rule ?? 'plan',
      plan_rate_minor: stored.rate_minor,
      rate_minor: rest.rate_minor,
      rate_from: rest.rate_from,
      amount_minor: rest.amount_minor,
    };
    return { component, work };
  });
  return {
    to_come: sumBy(worked, ({ work }) => work.amount_minor),
    components: worked.map(({ component }) => component),
    work: worked.map(({ work }) => work),
  };
}

export type ProjectionFacts = {
  line: ProjectedLine;
  budget: number;
  /** The line in the approved version: its year, the parts behind and ahead of the day, and the running month. */
  base: { budget: number; toDate: number; rest: number; monthNow: number };
  figures: Figures;
  /** How many months the report shows, and what was paid in each. */
  monthsShown: number;
  monthlyPaid: readonly number[];
  useDone: UseDone;
  plan: PlanWithUse;
  /** Use is counted for the whole year, so it says nothing about one season. */
  useView: boolean;
  inBudget: boolean;
};

export function projectionOf(facts: ProjectionFacts): {
  projection: Projection;
  working: ProjectionWorking;
  components: EngineComponent[];
} {
  const { line, base, figures } = facts;
  const byUse =
    line.method === 'driver' && facts.useView && line.driver?.components?.length
      ? driverToCome(line, base.budget, base.toDate, figures.paid, facts.useDone, facts.plan)
      : null;
  const onPlan = facts.inBudget && isOneOf(line.method, FIXED_METHODS) ? toComeOnPlan(facts) : null;
  const toCome = byUse?.to_come ?? onPlan ?? restOfPlan(facts);

  const working: ProjectionWorking = {
    rule: onPlan === null ? 'months' : 'on_plan',
    plan_rest_minor: base.rest,
    still_to_come_minor: toCome,
    committed_future_minor: figures.committed_future,
    committed_covers: figures.committed_future > toCome,
  };
  return {
    projection: projectWith(facts, toCome),
    working: byUse ? { ...working, rule: 'use', components: byUse.work } : working,
    components: byUse?.components ?? [],
  };
}

function projectWith({ budget, figures }: ProjectionFacts, toCome: number): Projection {
  return project(budget, figures.paid, figures.committed_past, figures.committed_future, toCome);
}

/** What the plan still expects. What was paid ahead of it isn’t expected again. */
function restOfPlan(facts: ProjectionFacts): number {
  const { base, figures } = facts;
  if (!isPaidAhead(facts)) return base.rest;
  return clamp(base.budget - figures.paid - figures.committed_past, 0, base.rest);
}

/**
 * Whether what was paid was due later by the plan: a deposit on a dated amount, or a cost that is paid for several months at a time,
 * such as a premium, a berth or a quarter’s fees. Dearer months leave the rest still to come. So do a lawyer’s bill beside monthly
 * fees, and whatever running the yacht takes.
 */
function isPaidAhead({ line, base, figures, monthsShown, monthlyPaid }: ProjectionFacts): boolean {
  const taken = figures.paid + figures.committed_past;
  if (line.method === 'dated') return base.toDate === 0 && taken <= base.budget / 2;
  if (line.bucket === 'operational') return false;
  const twoMonths = (2 * base.budget) / monthsShown;
  const isLarge = (minor: number) => minor > twoMonths;
  const isLargeEachMonth = monthlyPaid.some((_, at) => monthlyPaid.slice(at, at + 3).filter(isLarge).length === 3);
  // Monthly costs that were planned too low go on. A yard may be paid in as many stages.
  if (isLargeEachMonth && headShapeOf(line.head)?.class !== 'D') return false;
  return sum([...monthlyPaid, figures.committed_past].filter(isLarge)) * 4 >= taken * 3;
}

/**
 * A fixed cost that is within a month of its plan, or would end on it but for a trifle, is expected to end on it.
 * Null for one that has left its plan.
 */
function toComeOnPlan(facts: ProjectionFacts): number | null {
  const { base, figures } = facts;
  const drift = Math.abs(figures.spent + figures.committed - base.toDate);
  if (drift <= Math.max(base.monthNow, ROUNDING_ALLOWANCE_MINOR)) {
    return Math.max(0, base.budget - figures.paid - figures.committed_past);
  }
  const rest = restOfPlan(facts);
  const shortfall = base.budget - projectWith(facts, rest).projected_minor;
  return shortfall >= 0 && shortfall < ROUNDING_ALLOWANCE_MINOR ? rest + shortfall : null;
}
