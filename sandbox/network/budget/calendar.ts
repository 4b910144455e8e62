/** What the service does with a yacht's calendar: it copies the owner's trips, and works out the charter weeks. */
import { bpOf, rhu } from '#shared/budget/engine/exact';
import type { PeriodRow } from '#shared/budget/plan/records';
import { isInYear } from '#shared/budget/plan/seasons';
import { buildReport } from '#shared/budget/report/build';
import { netParts, settledOf } from '#shared/budget/report/counting';
import { foodTier } from '#shared/budget/report/market-rates';
import type { ReportInput } from '#shared/budget/report/records';
import { usualSide, usualWords } from '#shared/budget/words/states';
import { sumBy } from '#shared/collections';
import { addDays, daysBetween } from '#shared/days';
import { isOneOf, numberOr, record, recordOrNull, records } from '#shared/values';
import { invoicedPeriods } from '../invoicing/store';
import { refuse } from '../refusals';
import { type Actor, type Budgets, CODES, derivedId, requireStatus, type Year } from './budgets';
import { inCurrency } from './money';
import { inputOf, placementsOf } from './report';

/**
 * Rates ending in _bp are basis points, 10,000 to the whole, so 1500 is 15 percent. weekOf falls
 * back on it when a charter states no commission of its own.
 */
const USUAL_COMMISSION_BP = 1500;
/** Commission and the week's own costs, as a share of the fee. */
const USUAL_OWNER_COST = { min_bp: 2000, max_bp: 2800 };
/** The market's food and bar for one guest and one day. */
const GUEST_DAY_MINOR = { standard: 18_000, premium: 40_000, uhnw: 70_000 };
const FOOD_AND_BAR = ['O03', 'O04'];
/** What a charter adds to the owner's own costs: the crew's food on the trip, and day-workers. */
const WEEK_HEADS = ['O05', 'O09'];
/** Fifty-two weeks, so that a copied trip keeps its weekdays. */
const COPY_SHIFT_DAYS = 364;

/** Trips that were copied before are not copied again. */
export function copyCalendar(budgets: Budgets, year: Year, by: Actor, fromYear: unknown) {
  // The checks come before any write, so a refused copy leaves nothing behind. A year that is not
  // before the plan's own is refused too, which keeps the shift below positive.
  requireStatus(year, 'draft', 'revising');
  const { companyUid, plan } = year;
  const { fiscal_year, start_month } = plan.body;
  if (typeof fromYear !== 'number' || !Number.isInteger(fromYear) || fromYear >= fiscal_year) {
    refuse(422, CODES.invalid, 'Name an earlier year to copy from.');
  }
  // The shift grows with the gap between the years: a copy from 2024 into 2026 moves each day by
  // 364 × 2 = 728 days, which is 104 whole weeks.
  const later = (day: string) => addDays(day, COPY_SHIFT_DAYS * (fiscal_year - fromYear));
  const copied = { ...budgets.stamp(by), from_fy: fromYear };
  // The copy's id is derived from the company, the source trip and the target year. A second run
  // therefore arrives at the same ids, and the last filter drops those that the log already holds.
  // Changing what goes into the id would make earlier copies appear again as new trips.
  const copies = budgets
    .periodsOf(companyUid)
    .filter(({ body }) => body.kind === 'owner_trip' && body.status !== 'cancelled')
    .filter(({ body }) => isInYear({ fiscal_year: fromYear, start_month }, body.starts_on))
    .map(({ qzid, body }) => ({
      qzid: derivedId('period_copy', companyUid, qzid, fiscal_year),
      body: {
        ...body,
        status: 'planned',
        starts_on: later(body.starts_on),
        ends_on: later(body.ends_on),
        copied,
        copied_from: { starts_on: body.starts_on },
      },
    }))
    .filter(({ qzid }) => !budgets.network.log.current(companyUid, qzid));
  for (const { qzid, body } of copies) budgets.write(companyUid, 'rec.period', qzid, body, by);
  const calendar_copied = { ...copied, periods: copies.length };
  // The plan is marked only when something was copied, so a run that finds nothing new leaves it
  // as it was. The mark holds the same stamp as the copied trips, with their number.
  if (copies.length > 0) budgets.changePlan(year, { calendar_copied }, by);
  return { periods: copies };
}

/** Every amount that lies in a period, each counted once. */
function costsOf(input: ReportInput) {
  // An amount is split by netParts against what is already settled, so a bill and the payment for
  // it do not both add their full cost. One placement can yield several costs, or none.
  const settled = settledOf(input.money);
  return placementsOf(input).flatMap((placement) =>
    netParts(placement, settled).flatMap(({ line, period, funding, amount, by }) => {
      const { what, date, target, period: named } = placement.m;
      const { head = null, name = null } = input.lines.find(({ qzid }) => qzid === line)?.body ?? {};
      // A cost is tagged when a person placed it or when its money item names a period itself.
      // Otherwise it merely lies in the period, and weekOf then takes it only under certain heads.
      // Parts without a period are left out of the list.
      const how = by === 'person' || named ? 'tagged' : 'in_period';
      return period
        ? { period, funding, line, head, line_name: name, amount_minor: amount, what, on: date, target, how }
        : [];
    }),
  );
}

type Cost = ReturnType<typeof costsOf>[number];

/**
 * Works out what one charter leaves the owner: the fee less commission and the week's own costs,
 * all in the plan's currency. cardOf passes in only the costs of this period.
 */
function weekOf({ body }: PeriodRow, input: ReportInput, inPeriod: readonly Cost[]) {
  const { currency } = input.plan.body;
  const quoted = body.charter?.fee_minor ?? body.fee_minor;
  const hasBegun = body.starts_on < input.as_of;
  // A charter that has begun is converted at the rate of its first day, so its fee stays put as
  // the report day moves on. One still to come uses the report's day, because its own day has no
  // rate yet.
  const rateDay = hasBegun ? body.starts_on : input.as_of;
  const fee = quoted && inCurrency(quoted, body.charter?.currency ?? body.currency ?? currency, currency, rateDay);
  // No fee, a fee of zero and a fee that could not be converted all end here. Returning null also
  // keeps the fee from being a zero divisor in the share below.
  if (!fee) return null;
  const commission_bp = body.charter?.commission_bp || USUAL_COMMISSION_BP;
  const commission = bpOf(fee, commission_bp);
  // Only the owner's money counts here, as costs paid from the advance are not his. Untagged costs
  // count only under the week heads, since other costs that happen to fall in those days would
  // have come without the charter.
  const costs = inPeriod.filter(
    (cost) => cost.funding === 'owner' && (cost.how === 'tagged' || isOneOf(cost.head, WEEK_HEADS)),
  );
  const own = sumBy(costs, (cost) => cost.amount_minor);
  // With a fee of 10,000,000, commission of 1,500,000 and own costs of 700,000, the share is
  // 2,200,000 × 10,000 / 10,000,000 = 2200, between the usual 2000 and 2800.
  const owner_cost_bp = rhu((commission + own) * 10_000, fee);
  const side = usualSide(owner_cost_bp, USUAL_OWNER_COST);
  return {
    fee_minor: fee,
    commission_bp,
    commission_minor: commission,
    costs_minor: own,
    result_minor: fee - commission - own,
    owner_cost_bp,
    in_usual: side === 'inside',
    usual: USUAL_OWNER_COST,
    usual_side: side,
    usual_words: usualWords(side, USUAL_OWNER_COST),
    costs,
  };
}

/**
 * Compares the food and bar paid from the advance with the market rate for the yacht's tier. Eight
 * guests over seven counted days make 56 guest days; food of 1,120,000 is then 20,000 each, above
 * the standard 18,000.
 */
function guestDayOf({ body }: PeriodRow, input: ReportInput, inPeriod: readonly Cost[], advance: number) {
  const guest_days = (body.guests ?? 0) * daysBetween(body.starts_on, body.ends_on);
  const fromAdvance = inPeriod.filter(({ funding }) => funding === 'apa');
  const food = sumBy(fromAdvance, (cost) => (isOneOf(cost.head, FOOD_AND_BAR) ? cost.amount_minor : 0));
  // Without guests, days or food there is nothing to compare, and the division below would have no
  // divisor.
  if (guest_days <= 0 || food <= 0) return null;
  const minor = rhu(food, guest_days);
  const rate_minor = GUEST_DAY_MINOR[foodTier(input.plan.body.profile?.band)];
  // All spending from the advance is tested here, not just food. An advance of zero means that
  // none was recorded, so it cannot be exceeded. Being over the advance takes precedence over
  // being above the rate.
  const isOverAdvance = advance > 0 && sumBy(fromAdvance, (cost) => cost.amount_minor) > advance;
  const withinAdvance = minor > rate_minor ? 'above_rate' : 'ok';
  return { minor, guest_days, rate_minor, state: isOverAdvance ? 'over_apa' : withinAdvance };
}

function cardOf(period: PeriodRow, input: ReportInput, costs: readonly Cost[]) {
  const inPeriod = costs.filter((cost) => cost.period === period.qzid);
  const apa = input.apa.find(({ body }) => body.period === period.qzid) ?? null;
  // The advance is everything the charterer put in, first payments and top-ups together. Without
  // an advance record both lists are empty and the sum is zero.
  const received = sumBy([...(apa?.body.received ?? []), ...(apa?.body.topups ?? [])], ({ minor }) => minor);
  return {
    period,
    apa,
    week: weekOf(period, input, inPeriod),
    guest_day: guestDayOf(period, input, inPeriod, received),
    refund: recordOrNull(record(apa?.body).refund),
  };
}

type Card = ReturnType<typeof cardOf>;

/**
 * Charters whose week is null add nothing to either sum. chartersOf calls this twice, for all
 * charters and for the closed ones alone.
 */
function incomeOf(cards: readonly Card[]) {
  const fees_minor = sumBy(cards, ({ week }) => week?.fee_minor ?? 0);
  const commission_minor = sumBy(cards, ({ week }) => week?.commission_minor ?? 0);
  return { fees_minor, commission_minor, net_income_minor: fees_minor - commission_minor };
}

/** The owner's weeks aboard that the company invoices to him. */
function ownerChartersOf({ network }: Budgets, { companyUid, plan }: Year, { periods }: ReportInput) {
  const invoiced = invoicedPeriods(network, companyUid);
  return periods
    .filter(({ body }) => body.owner_charter === true && body.status !== 'cancelled')
    .filter(({ body }) => isInYear(plan.body, body.starts_on))
    .map(({ qzid, body: { name, starts_on, ends_on } }) => {
      return { qzid, name, starts_on, ends_on, invoiced: invoiced.has(qzid) };
    });
}

/** What went back to the charterer, by the second statement too. */
function refundedOf({ apa, refund }: Card): number {
  const { state, true_ups } = record(apa?.body);
  // The first refund counts only once it is matched, and not when its kind is a top-up, which is
  // money coming in rather than going back.
  const first = refund?.kind !== 'top_up' && refund?.state === 'matched' ? numberOr(refund.minor, 0) : 0;
  // Later statements are added only after the advance is closed. A matched refund of 50,000 and
  // one later refund of 8,000 give 58,000 when closed, and 50,000 before that.
  const second = state === 'closed' ? sumBy(records(true_ups), ({ refund_minor }) => numberOr(refund_minor, 0)) : 0;
  return first + second;
}

/**
 * Costs are worked out once for the whole year and then shared out to the cards by period.
 * Cancelled charters, and those that start outside the plan's year, get no card and so no part in
 * the totals.
 */
export function chartersOf(budgets: Budgets, year: Year) {
  const input = inputOf(budgets, year);
  const costs = costsOf(input);
  const charters = input.periods
    .filter(({ body }) => body.kind === 'charter' && body.status !== 'cancelled')
    .filter(({ body }) => isInYear(year.plan.body, body.starts_on))
    .map((period) => cardOf(period, input, costs));
  const closed = charters.filter(({ period }) => period.body.status === 'closed');
  // What was paid in other money is told with its charter.
  const inPlan = charters.filter(({ apa }) => (apa?.body.currency ?? 'EUR') === year.plan.body.currency);
  const income = incomeOf(charters);
  // The projected cost comes from the full report, not from the cards. The net cost takes the
  // charter income off it: 50,000,000 projected with 8,500,000 net income leaves 41,500,000.
  const { projected_minor } = buildReport(input, placementsOf(input)).totals;
  return {
    charters,
    owner_charters: ownerChartersOf(budgets, year, input),
    year: {
      ...income,
      closed: { count: closed.length, ...incomeOf(closed) },
      refunds_minor: sumBy(inPlan, refundedOf),
      topups_minor: sumBy(inPlan, ({ apa }) => sumBy(apa?.body.topups ?? [], ({ minor }) => minor)),
      projected_minor,
      net_cost_minor: projected_minor - income.net_income_minor,
    },
  };
}
