/** A company's cash forecast. Every zoom cuts the same dated money into its own periods, so they all agree. */

import { type CashCall, type CashTopUp, type CashZoom, type ExcludedItem, isOpenCall } from '#shared/cash/forecast';
import { FUNDING_CATEGORIES } from '#shared/categories';
import { groupsOf, range, sumBy } from '#shared/collections';
import { type CashRules, cashOf } from '#shared/company/rules';
import { addDays, dayParts, dayRange, isoWeek, mondayOf, monthOf, pad2 } from '#shared/days';
import { toCents } from '#shared/money';
import { isOneOf, numberOr, record, text } from '#shared/values';
import { MONTH_NAMES } from '#shared/written-days';
import { type Budgets, daysOf, type Year } from '../budget/budgets';
import { chartersOf } from '../budget/calendar';
import { reportOf } from '../budget/report';
import { hashHex } from '../crypto';
import { charterFees, type Horizon, notBefore, type Outflow, outflowsOf, reserveOf, yearOn } from './flows';
import { openingOf } from './opening';
import { balanceOn, type Cashflow, cautiously, type Span, topUpsOf, total, within } from './top-ups';

/**
 * Works out the whole forecast answer for one company, from the horizon and opening balance to the
 * totals. forecastOf gathers dated money in and out into one flow, and the top-ups, periods and
 * weekly sums are then read from that flow. The zoom changes how periods are cut, while top-ups
 * are reckoned by week whichever zoom is asked. Funding requests come in as an argument: what is
 * still open on them joins the flow as money in, and what was sent or received feeds the year's
 * funding figures.
 */
const WEEKS = 13;

/**
 * Both fields may be null or absent: the zoom then falls back to the week, and the cadence to the
 * one in the company's rules.
 */
export interface ForecastQuery {
  by?: CashZoom | null;
  cadence?: CashRules['cadence'] | null;
}

export function horizonOf(budgets: Budgets, companyUid: string): Horizon {
  const today = budgets.today();
  const years = budgets.years(companyUid);
  const rules = cashOf(budgets.network.directory.company(companyUid).rules ?? {});
  // Without a plan for today the last year in the list gives the currency, and without any year it
  // is EUR.
  const currency = (yearOn(years, today) ?? years.at(-1))?.plan.body.currency ?? 'EUR';
  // 13 * 7 - 1 is 90 days after the Monday, so the horizon ends on the Sunday of week 13. Money
  // counts from today, which may be later than that Monday.
  return { budgets, companyUid, years, rules, currency, today, to: addDays(mondayOf(today), WEEKS * 7 - 1) };
}

function spansOf(by: CashZoom, { today, to }: Horizon): (Span & { label: string })[] {
  const monday = mondayOf(today);
  // The day zoom covers the current week from its Monday, so it can hold days that are already
  // past.
  if (by === 'day') return dayRange(monday, addDays(monday, 6)).map((day) => ({ starts: day, ends: day, label: day }));
  if (by === 'week') {
    return range(WEEKS).map((index) => {
      const starts = addDays(monday, 7 * index);
      return { starts, ends: addDays(starts, 6), label: `W${pad2(isoWeek(starts).week)}` };
    });
  }
  // Months are cut from today to the horizon's end, so the first and last can be partial: with
  // today on 10 March, the first span runs from 10 to 31 March.
  return groupsOf(dayRange(today, to), (day) => [monthOf(day)]).map(([starts, ...later]) => {
    const { year, month } = dayParts(starts);
    return { starts, ends: later.at(-1) ?? starts, label: `${MONTH_NAMES[month - 1]} ${year}` };
  });
}

/**
 * The optional and planned parts are what remains of each total after the firm part, so firm and
 * other money add up to the whole.
 */
function flowsIn({ inflows, outflows }: Cashflow, span: Span) {
  const [coming, going] = [within(inflows, span), within(outflows, span)];
  const in_firm_minor = total(coming.filter(({ isFirm }) => isFirm));
  const out_firm_minor = total(going.filter((item) => item.class === 'firm'));
  return {
    starts: span.starts,
    ends: span.ends,
    in_firm_minor,
    in_option_minor: total(coming) - in_firm_minor,
    out_firm_minor,
    out_plan_minor: total(going) - out_firm_minor,
  };
}

/** A line's planned days in one period are one item. */
function itemsOf(outflows: readonly Outflow[]) {
  // Planned money is keyed by its line alone, so a month of daily shares becomes one item that
  // keeps the date of its first piece. Firm money is keyed by day, name and target, so two reserve
  // transfers stay apart.
  return groupsOf(outflows, (item) =>
    item.class === 'plan' ? [String(item.line)] : [item.on, item.what, String(item.target)],
  ).map((pieces) => {
    // These two fields serve the matching of debts with the plan and the next-year basis, and the
    // listed items go out without them.
    const [{ basis: _basis, planned: _planned, ...first }] = pieces;
    return { ...first, minor: total(pieces) };
  });
}

function periodsOf(flow: Cashflow, topups: readonly CashTopUp[], by: CashZoom, horizon: Horizon) {
  const { today, rules } = horizon;
  const due = topups.map(({ due_on, amount_minor }) => ({ on: due_on, minor: amount_minor }));
  const cautious = cautiously(flow);
  return spansOf(by, horizon).map((span, index) => {
    // A span that ended before today has no flows to count, so it shows the opening balance.
    const balance = balanceOn(flow, span.ends);
    const { year, week } = isoWeek(span.starts);
    return {
      ...flowsIn(flow, span),
      label: span.label,
      week: by === 'week' ? index + 1 : null,
      iso_week: by === 'month' ? null : `${year}-W${pad2(week)}`,
      today: span.starts <= today && today <= span.ends,
      balance_minor: balance,
      balance_cautious_minor: balanceOn(cautious, span.ends),
      topup_in_minor: total(within(due, span)),
      balance_with_topups_minor: balance + total(within(due, { starts: today, ends: span.ends })),
      below_floor: rules.floor_minor !== null && balance < rules.floor_minor,
      items: itemsOf(within(flow.outflows, span)),
    };
  });
}

/** What the projection still expects of a line whose every day has passed. */
function excludedOf({ budgets, today }: Horizon, year: Year): ExcludedItem[] {
  const toCome = new Map(reportOf(budgets, year).lines.map((line) => [line.qzid, line.to_come_minor]));
  return year.lines.flatMap(({ qzid, body: { method, dated, head, name } }) => {
    const minor = toCome.get(qzid) ?? 0;
    const days = (dated ?? []).map(({ month, day }) => `${month}-${pad2(day ?? 1)}`);
    // A date that falls today still counts as to come, so one such date keeps the line out of this
    // list.
    if (method !== 'dated' || minor <= 0 || days.some((day) => day >= today)) return [];
    return { minor, head, name, words: name, why: days.length === 1 ? 'renewed' : 'paid_on', days };
  });
}

/** What the ledger has as the owner's money. The receipts of funding requests are among its lines once those have come. */
function receivedOf({ budgets, companyUid, currency }: Horizon, calls: readonly CashCall[], year: Span): number {
  const lines = [...budgets.network.log.states(companyUid, 'txn').values()]
    .filter(({ category }) => isOneOf(category, FUNDING_CATEGORIES))
    .map(({ data }) => record(data))
    .filter((line) => line.direction === 'in' && line.currency === currency)
    .map((line) => ({ on: text(line.date), minor: toCents(numberOr(line.amount, 0)) }));
  const receipts = calls.flatMap(({ received }) => received);
  // Adding the two would count a receipt twice once its ledger line has come, so the larger one
  // stands: 500 in the ledger and 300 in receipts give 500.
  return Math.max(total(within(lines, year)), total(within(receipts, year)));
}

function fundedOf(horizon: Horizon, year: Year | undefined, calls: readonly CashCall[]) {
  // A company without a budget for today is measured over the calendar year.
  const { from, to } = daysOf(year?.plan.body ?? { fiscal_year: dayParts(horizon.today).year, start_month: 1 });
  const totals = year && chartersOf(horizon.budgets, year).year;
  const projected_minor = totals?.projected_minor ?? 0;
  const charter_net_minor = totals?.net_income_minor ?? 0;
  const reserve_minor = reserveOf(horizon)?.target_annual_minor ?? 0;
  // sent.at carries a time after its day, so it is cut to ten characters for the upper bound.
  // Uncut, a request sent on the year's last day would sort after that day and drop out.
  const asked = calls.filter(({ sent }) => sent?.at && sent.at >= from && sent.at.slice(0, 10) <= to);
  // A request counts as asked for what has come plus what is still left. The need is the
  // projection plus the reserve target less net charter income: 900 + 100 - 250 gives 750.
  return {
    received_minor: receivedOf(horizon, calls, { starts: from, ends: to }),
    asked_minor: sumBy(asked, (call) => call.received_minor + call.left_minor),
    needed_minor: projected_minor + reserve_minor - charter_net_minor,
    projected_minor,
    reserve_minor,
    charter_net_minor,
  };
}

export function forecastOf(
  budgets: Budgets,
  companyUid: string,
  calls: readonly CashCall[],
  query: ForecastQuery = {},
) {
  const horizon = horizonOf(budgets, companyUid);
  const { today, to, rules, currency } = horizon;
  const { opening, operating_now } = openingOf(budgets.network, companyUid, currency, rules);
  // An overdue request is expected today, since money dated before today would fall outside the
  // balance. Being firm, it also stays in the cautious case.
  const awaited = calls
    .filter(isOpenCall)
    .map(({ due_on, left_minor }) => ({ on: notBefore(today, due_on), minor: left_minor, isFirm: true }));
  const flow: Cashflow = {
    today,
    openingMinor: opening.minor,
    isStale: opening.stale,
    weeks: spansOf('week', horizon),
    outflows: outflowsOf(horizon),
    inflows: [...charterFees(horizon), ...awaited],
  };
  const by = query.by ?? 'week';
  // The asked cadence reaches the top-ups and the hash, while the answer's rules field keeps the
  // company's own rules.
  const asked = { ...rules, cadence: query.cadence ?? rules.cadence };
  const { floor_minor } = rules;
  const topups = topUpsOf(flow, asked);
  const periods = periodsOf(flow, topups, by, horizon);
  // These are balances at the close of each week, so low_minor can be higher than the lowest day
  // that a top-up is worked out from.
  const weekEnds = flow.weeks.map(({ ends }) => balanceOn(flow, ends));
  const year = yearOn(horizon.years, today);
  const excluded = year ? excludedOf(horizon, year) : [];
  // inputs_sha covers the flow and the rules but not the zoom, so changing the zoom alone leaves
  // it the same. first_below counts weeks from one: index 2 becomes 3, and a search that finds
  // nothing gives -1 + 1 = 0, which turns into null.
  return {
    as_of: today,
    as_of_at: budgets.network.nowIso(),
    time_zone: budgets.timeZoneOf(companyUid),
    currency,
    fiscal_year: year?.plan.body.fiscal_year ?? dayParts(today).year,
    by,
    cadence: asked.cadence,
    rules,
    inputs_sha: hashHex(JSON.stringify([flow, asked])),
    opening,
    operating_now,
    floor_minor,
    needs_floor: floor_minor === null,
    window: { from: mondayOf(today), to, weeks_from: mondayOf(today), horizon_to: to },
    periods,
    topups,
    topups_unit: 'week',
    series: {
      labels: periods.map(({ label }) => label),
      starts: periods.map(({ starts }) => starts),
      without_minor: periods.map((period) => period.balance_minor),
      with_minor: periods.map((period) => period.balance_with_topups_minor),
      floor_minor,
    },
    cautious_topups: topUpsOf(cautiously(flow), asked).map(({ due_on, period, ask_by, amount_minor }) => ({
      due_on,
      period,
      ask_by,
      amount_minor,
    })),
    low_minor: Math.min(...weekEnds),
    first_below: weekEnds.findIndex((balance) => floor_minor !== null && balance < floor_minor) + 1 || null,
    total_minor: sumBy(topups, ({ amount_minor }) => amount_minor),
    basis_periods: flow.weeks.map((week) => flowsIn(flow, week)),
    excluded,
    excluded_minor: sumBy(excluded, ({ minor }) => minor),
    funded: fundedOf(horizon, year, calls),
    requests: calls,
    next_year: flow.outflows.find(({ basis }) => basis)?.basis ?? null,
  };
}
