/** The balance from day to day, and the top-ups that keep it at the floor. */
import type { BreakdownRow, CashTopUp, Confidence, NextYearBasis } from '#shared/cash/forecast';
import { groupsOf, maxBy, minBy, sumBy, unique } from '#shared/collections';
import type { CashRules } from '#shared/company/rules';
import { addDays, dayParts, dayRange, monthOf } from '#shared/days';
import { type Inflow, notBefore, type Outflow } from './flows';

/**
 * Computes daily balances from a flow of dated money and proposes top-ups where they would fall
 * below the floor. topUpsOf walks the weeks in order, and each top-up it adds raises the balance
 * for the weeks after it. The size comes from the lowest day in the stretch the top-up covers,
 * rounded up to a whole step. The same arithmetic runs on a dearer copy of the flow for the
 * cautious amount.
 */
const STEP_MINOR = 1_000_000;
const WEEKS_WHEN_NEEDED = 4;
/** In the cautious case the plan costs this much more, and no option becomes a charter. */
const CAUTIOUS_SHARE = 1.1;
const NAMES_SHOWN = 3;
const LOWER: Record<Confidence, Confidence> = { high: 'medium', medium: 'low', low: 'low' };

export interface Span {
  starts: string;
  ends: string;
}

export interface Cashflow {
  today: string;
  openingMinor: number;
  isStale: boolean;
  weeks: Span[];
  outflows: Outflow[];
  inflows: Inflow[];
}

type Dated = { on: string; minor: number };

export function total(items: readonly Dated[]): number {
  return sumBy(items, ({ minor }) => minor);
}

/**
 * Both ends count. Days are compared as text, which works because they are written year first.
 */
export function within<Item extends Dated>(items: readonly Item[], { starts, ends }: Span): Item[] {
  return items.filter(({ on }) => on >= starts && on <= ends);
}

/** At the end of the day, without any top-up. */
export function balanceOn({ today, openingMinor, outflows, inflows }: Cashflow, day: string): number {
  // Counting starts today because the opening balance already holds what came before. A day before
  // today therefore gives the opening balance itself.
  const soFar = { starts: today, ends: day };
  return openingMinor + total(within(inflows, soFar)) - total(within(outflows, soFar));
}

/**
 * Firm money out is left as it is. The given flow isn't changed, so both cases can be worked out
 * side by side.
 */
export function cautiously(flow: Cashflow): Cashflow {
  const dearer = (item: Outflow) => ({ ...item, minor: Math.round(item.minor * CAUTIOUS_SHARE) });
  return {
    ...flow,
    outflows: flow.outflows.map((item) => (item.class === 'plan' ? dearer(item) : item)),
    inflows: flow.inflows.filter(({ isFirm }) => isFirm),
  };
}

function lowestIn(flow: Cashflow, { starts, ends }: Span): Dated {
  const days = dayRange(starts, ends).map((on) => ({ on, minor: balanceOn(flow, on) }));
  return minBy(days, ({ minor }) => minor) ?? { on: starts, minor: flow.openingMinor };
}

/**
 * An exact multiple stays as it is, and 1,000,001 becomes 2,000,000.
 */
function roundedUp(minor: number): number {
  return Math.ceil(minor / STEP_MINOR) * STEP_MINOR;
}

/** The index of the last week that a top-up due in the week `first` pays for. A week belongs to its Thursday's month. */
function lastCovered(weeks: readonly Span[], first: number, cadence: CashRules['cadence']): number {
  // From index 2 this gives 5, which is four weeks with the first included. Near the end it stops
  // at the last week: from index 10 of 13 it gives 12.
  if (cadence === 'when_needed') return Math.min(first + WEEKS_WHEN_NEEDED, weeks.length) - 1;
  // Adding three days to the Monday gives the Thursday. A week that starts on 30 March has its
  // Thursday on 2 April, so it belongs to April and to the second quarter.
  const turns = weeks.map(({ starts }) => {
    const { month } = dayParts(addDays(starts, 3));
    return cadence === 'monthly' ? month : Math.ceil(month / 3);
  });
  return turns.lastIndexOf(turns[first] ?? 0);
}

/**
 * Firm pay that rests on another year's budget keeps its own group, and planned money of that sort
 * becomes 'next_year'.
 */
function kindOf({ basis, group, class: sureness }: Outflow): string {
  return basis && sureness === 'plan' ? 'next_year' : group;
}

function largestNames(items: readonly Outflow[]): string[] {
  const byName = groupsOf(items, ({ what }) => [what]).sort((one, other) => total(other) - total(one));
  return byName.slice(0, NAMES_SHOWN).map(([{ what }]) => what);
}

function breakdownOf(outflows: readonly Outflow[]): BreakdownRow[] {
  return groupsOf(outflows, (item) => [kindOf(item)]).map((items) => {
    const [first] = items;
    // The first item can speak for the class of its group, because firm and planned money never
    // share a kind. The day is given when all the items leave on it.
    return {
      what: kindOf(first),
      minor: total(items),
      class: first.class === 'firm' ? 'firm' : 'plan',
      on: items.every(({ on }) => on === first.on) ? first.on : null,
      names: ['payroll', 'reserve'].includes(first.group) ? [] : largestNames(items),
    };
  });
}

function nextYearOf(outflows: readonly Outflow[]): NextYearBasis | null {
  const borrowed = outflows.filter(({ basis }) => basis);
  // The largest single item decides which year and status are shown, while the months come from
  // all such items.
  const basis = maxBy(borrowed, ({ minor }) => minor)?.basis;
  return basis ? { ...basis, months: unique(borrowed.map(({ on }) => monthOf(on))).sort() } : null;
}

/** The more of the money out is firm, the surer the amount. An old balance or an unapproved budget lowers it. */
function surenessOf(outflows: readonly Outflow[], stale: boolean) {
  const firm = total(outflows.filter((item) => item.class === 'firm'));
  // The floor of 1 avoids dividing by zero when nothing goes out, and the share is then 0.
  const firm_bp = Math.round((10_000 * firm) / Math.max(1, total(outflows)));
  const atLeastMedium: Confidence = firm_bp >= 5_000 ? 'high' : 'medium';
  const confidence_base: Confidence = firm_bp >= 2_500 ? atLeastMedium : 'low';
  const next_year = nextYearOf(outflows);
  const why = [...(stale ? ['stale'] : []), ...(next_year && next_year.status !== 'approved' ? ['next_year'] : [])];
  // Two reasons still lower it by one step. With 300,000 firm of 1,000,000 the share is 3,000,
  // which is medium, and an old balance makes it low.
  const confidence = why.length > 0 ? LOWER[confidence_base] : confidence_base;
  return { firm_bp, confidence_base, confidence, why, stale, next_year };
}

/** Each is due on the Monday of the week that would dip, or today, and lasts to the end of the cadence's turn. */
export function topUpsOf(flow: Cashflow, { floor_minor: floor, cadence, lead_days }: CashRules): CashTopUp[] {
  // Without a floor there is nothing to keep to, so no top-up is proposed.
  if (floor === null) return [];
  const { today, weeks } = flow;
  const topups: CashTopUp[] = [];
  for (const [index, week] of weeks.entries()) {
    const earlier = sumBy(topups, ({ amount_minor }) => amount_minor);
    // What this week's earlier days lacked may have been asked for since.
    const starts = notBefore(today, week.starts);
    // Weeks that an earlier top-up covers pass here, since its amount was at least what their
    // lowest day lacked.
    if (lowestIn(flow, { starts, ends: week.ends }).minor + earlier >= floor) continue;
    const last = lastCovered(weeks, index, cadence);
    const span = { starts, ends: weeks[last]?.ends ?? week.ends };
    const lowest = lowestIn(flow, span);
    // With a floor of 5,000,000, a lowest day of 1,200,000 and nothing earlier, 3,800,000 is
    // needed and 4,000,000 is asked. It is above zero because the span includes the week that
    // failed the test.
    const needed = floor - lowest.minor - earlier;
    const cautious = roundedUp(floor - lowestIn(cautiously(flow), span).minor - earlier);
    const outflows = within(flow.outflows, span);
    // When the lead time reaches back past today, the asking day becomes today and ask_today is
    // set.
    const ask_by = notBefore(today, addDays(span.starts, -lead_days));
    topups.push({
      ...surenessOf(outflows, flow.isStale),
      period: index + 1,
      due_on: span.starts,
      ask_by,
      ask_today: ask_by === today,
      amount_minor: roundedUp(needed),
      cautious_amount_minor: cautious,
      covers: { unit: 'week', first: index + 1, last: last + 1, from: span.starts, to: span.ends },
      breakdown: breakdownOf(outflows),
      as_of: today,
      working: {
        before_on: span.starts,
        balance_before_minor: balanceOn(flow, addDays(span.starts, -1)) + earlier,
        money_out_minor: total(outflows),
        money_in_minor: total(within(flow.inflows, span)),
        lowest_minor: lowest.minor + earlier,
        lowest_on: lowest.on,
        needed_minor: needed,
        floor_minor: floor,
        opening_minor: flow.openingMinor,
        cautious_minor: cautious,
        as_of: today,
      },
    });
  }
  return topups;
}
