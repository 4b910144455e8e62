/** The nine sections of the report to a yacht's owner, each worked out from what the service holds. */
import { HTTPException } from 'hono/http-exception';
import { inTotal } from '#shared/budget/plan/bodies';
import type { MoveBody } from '#shared/budget/plan/records';
import type { BudgetReport } from '#shared/budget/report/records';
import { notesNeededWords, type OwnerReport } from '#shared/budget/service-reports/owner-report';
import { fill0250 } from '#shared/budget/words/screen-formats';
import { isOpenCall } from '#shared/cash/forecast';
import { range, sumBy } from '#shared/collections';
import { cashOf, withDefaults } from '#shared/company/rules';
import { addDays, makeDay, monthOf } from '#shared/days';
import { toCents } from '#shared/money';
import type { ApaPayment } from '#shared/provisioning/charter';
import { APPROVED_STATES } from '#shared/provisioning/order/states';
import { compareText } from '#shared/text';
import { isOneOf, numberOr, record, text, textOrNull } from '#shared/values';
import type { Year } from '../budget/budgets';
import { chartersOf } from '../budget/calendar';
import { reportOf } from '../budget/report';
import type { cashForecastRoutes } from '../cash-forecast/routes';
import { Books, type Office } from '../provisioning/books';

/**
 * Counted from the day of the forecast, with the last day included. It limits the top-ups; the
 * weeks of the forecast are passed on in full.
 */
const CASH_AHEAD_DAYS = 60;
/**
 * How long a settled advance is still marked as recent in the section on APAs.
 */
const RECENT_DAYS = 45;

/** The families whose figures the reports draw together. */
export interface Desk extends Office {
  cash: ReturnType<typeof cashForecastRoutes>;
}

/** The forecast needs an operating account, which a new company has not told of yet. */
export function forecastOf({ cash }: Desk, companyUid: string) {
  // The forecast is worked out at once and not awaited, so its refusal is caught here and becomes
  // null. Any other error goes on to the caller, since it does not mean a missing account.
  try {
    return cash.forecast(companyUid);
  } catch (error) {
    if (error instanceof HTTPException) return null;
    throw error;
  }
}

export function percentOf(part: number, whole: number): number {
  // A whole of zero or less gives 0 instead of a division by zero. The result is not capped: 1200
  // of 1000 gives 120.
  return whole > 0 ? Math.round((part * 100) / whole) : 0;
}

/** What the whole of the budget is made of: neither the reserve's lines nor the charterers'. */
function ownLines({ lines }: BudgetReport) {
  return lines.filter(inTotal);
}

/** What is owed is committed here on either basis: the basis only decides from when a line is over. */
function yearSection({ totals }: BudgetReport): OwnerReport['sections']['year'] {
  const { budget_minor, projected_minor, paid_minor, plan_to_date_minor } = totals;
  // With 400 paid, 100 incurred, 50 ordered and a plan to date of 500, 150 is committed and 550 is
  // paid or committed. That stands 50 against the plan, where a plus means ahead of it.
  const committed_minor = totals.incurred_minor + totals.ordered_minor;
  const paid_committed_minor = paid_minor + committed_minor;
  return {
    budget_minor,
    projected_minor,
    projected_pct: percentOf(projected_minor, budget_minor),
    delta_minor: totals.delta_minor,
    paid_minor,
    paid_pct: percentOf(paid_minor, budget_minor),
    committed_minor,
    paid_committed_minor,
    plan_to_date_minor,
    against_plan_minor: paid_committed_minor - plan_to_date_minor,
    left_minor: totals.left_minor,
    needs_minor: totals.needs_minor,
  };
}

function overSection({ network }: Desk, report: BudgetReport): OwnerReport['sections']['over'] {
  // Notes keep their writer with a prefix, while the directory is keyed by the bare id. Someone
  // who is not in the directory gives null, and the note is still shown.
  const nameOf = (uid: string) => network.directory.people.get(uid.replace('qz:person:', ''))?.name ?? null;
  const rows = ownLines(report).flatMap((line) => {
    const { qzid, name, head, budget_minor, projected_minor, delta_minor, needs_note, how, variance_note: said } = line;
    const note = said && { text: said.text, by_name: nameOf(said.by) };
    // A line is left out only when it is exactly on budget and needs no note. Lines that are
    // expected to end under their budget are therefore listed too, with a negative difference.
    return delta_minor === 0 && !needs_note
      ? []
      : { line: qzid, name, head, budget_minor, projected_minor, delta_minor, note, needs_note, how };
  });
  return { rows };
}

function chartersSection({ budget }: Desk, year: Year, report: BudgetReport): OwnerReport['sections']['charters'] {
  const { charters, year: sums } = chartersOf(budget, year);
  // A year without charters has no such section at all, rather than one full of zeros.
  if (charters.length === 0) return null;
  const { currency } = report.plan;
  // This reads all lines of the report and not ownLines, since the lines that charterers pay for
  // stand outside the budget's total and would be lost.
  const byLine = report.lines.filter(({ apa_minor }) => apa_minor > 0);
  const parts = byLine.map(({ name, apa_minor }) =>
    fill0250('{name} {minor:money0}', { name, minor: apa_minor }, currency),
  );
  // The sum is taken over the same lines as the words, so that the parts written out add up to it.
  // Where it is 0 there are no words either.
  const minor = sumBy(byLine, ({ apa_minor }) => apa_minor);
  return {
    weeks: charters.length,
    closed: sums.closed,
    fees_minor: sums.fees_minor,
    net_income_minor: sums.net_income_minor,
    apa_costs:
      minor > 0
        ? { minor, words: `Charter costs from the APAs ${report.plan.fiscal_year} = ${parts.join(' + ')}` }
        : null,
    net_cost_minor: sums.net_cost_minor,
  };
}

function cashSection(desk: Desk, companyUid: string): OwnerReport['sections']['cash'] {
  const forecast = forecastOf(desk, companyUid);
  if (!forecast) return null;
  const { topups, periods, requests, opening, floor_minor, as_of } = forecast;
  // The horizon starts from the forecast's own day and not from the clock, so that it fits the
  // figures beside it.
  const last = addDays(as_of, CASH_AHEAD_DAYS);
  // With no open call the section gives null and not an empty list.
  const waiting = requests.filter(isOpenCall).map(({ id }) => id);
  return {
    topups: topups
      .filter(({ due_on }) => due_on <= last)
      .map(({ amount_minor, due_on, ask_by, ask_today, covers, confidence, breakdown }) => {
        return { amount_minor, due_on, ask_by, ask_today, covers, confidence, breakdown };
      }),
    weeks: periods.map(({ starts, balance_minor }) => ({ starts, without_minor: balance_minor })),
    requests: waiting.length > 0 ? waiting : null,
    opening,
    floor_minor,
  };
}

function apaSection(books: Books, year: Year): OwnerReport['sections']['apa'] {
  // Seen from 16 March 2024, this is 31 January. A settlement on that very day still counts as
  // recent.
  const recentFrom = addDays(books.today(), -RECENT_DAYS);
  const { charters, year: sums } = chartersOf(books.office.budget, year);
  // An advance may lack either list, and a missing one adds 0. What was received is both lists
  // together.
  const paidIn = (receipts: readonly ApaPayment[] = []) => sumBy(receipts, ({ minor }) => minor);
  const rows = charters.flatMap(({ period: { qzid, body } }) => {
    // A charter is matched to its advance by the period's id. One without an advance gives no row,
    // although it still counts in the charters section.
    const advance = books.all('apa.charter').find((each) => each.body.period === qzid)?.body;
    if (!advance) return [];
    const { refund, received, topups, state, currency } = advance;
    // The day on which the refund was matched goes before the day stated on it. Without either the
    // row is never recent.
    const on = refund?.matched_on ?? refund?.on ?? null;
    return {
      name: body.name ?? 'Charter',
      currency,
      starts_on: body.starts_on,
      ends_on: body.ends_on,
      received_minor: paidIn(received) + paidIn(topups),
      settlement: refund ? { kind: refund.kind, minor: refund.minor, state: refund.state, on } : null,
      recent: on !== null && on >= recentFrom,
      open: state === 'open',
      state,
      opened_on: received?.[0]?.on ?? body.starts_on,
      words: null,
    };
  });
  // The refunds and top-ups are the year's sums from chartersOf and are not added up from the
  // rows.
  return rows.length > 0 ? { rows, refunds_minor: sums.refunds_minor, topups_minor: sums.topups_minor } : null;
}

function reconciliationSection(desk: Desk, companyUid: string, report: BudgetReport) {
  const { network, budget } = desk;
  const { reserve, totals } = report;
  // Null means that the plan has no reserve and leaves its row out. A reserve with a balance of 0
  // is still shown.
  const setAside = reserve?.balance_minor ?? null;
  const zone = budget.timeZoneOf(companyUid);
  // Times are written in the company's own zone. An account whose time is not known gets a dash.
  const timed = (at: string | null) => (at ? fill0250('{at:day_long} {at:time}', { at }, 'EUR', zone) : '—');
  const states = network.log.states(companyUid, 'account');
  // The company's rules name which accounts hold advances. One that the log has no state for is
  // dropped, rather than shown with a balance of 0.
  const advances = cashOf(network.directory.company(companyUid).rules ?? {}).apa_accounts.flatMap((ref) => {
    const state = states.get(ref);
    // The bank states whole units, while the report counts in hundredths.
    const balance_minor = toCents(numberOr(record(state?.account).amount, 0));
    return state
      ? { role: 'apa', balance_minor, currency: textOrNull(state.currency), at_words: timed(text(state.as_of)) }
      : [];
  });
  // These are the accounts that the forecast opens with. Where there is no forecast the section
  // still shows the advances and the reserve.
  const operating = forecastOf(desk, companyUid)?.opening.accounts ?? [];
  return {
    accounts: [
      ...operating.map(({ role, minor, at }) => ({ role, balance_minor: minor, at_words: timed(at) })),
      ...advances,
      ...(setAside === null ? [] : [{ role: 'reserve', balance_minor: setAside, at_words: '' }]),
    ],
    atm_cash: { minor: totals.unaccounted_minor },
  };
}

function movesSection(books: Books, { companyUid, plan, lines }: Year): OwnerReport['sections']['moves'] {
  const { budget } = books.office;
  // A move keeps only the ids of its lines. A line may have left the plan since, and the move must
  // still be readable.
  const nameOf = (id: string) => ({ name: lines.find(({ qzid }) => qzid === id)?.body.name ?? 'A former line' });
  const moves = budget.rows<MoveBody>(companyUid, 'rec.budget_move').filter(({ body }) => body.plan === plan.qzid);
  const inState = (state: MoveBody['state']) => moves.filter(({ body }) => body.state === state);
  // An order is listed when it was approved although its check against a line found it over.
  // Orders checked in another way, or within the line, are left out.
  const overPlan = books.all('prov.order').filter(({ body: { state, check } }) => {
    return isOneOf(state, APPROVED_STATES) && check?.kind === 'line' && check.over_by_minor > 0;
  });
  // Moves applied and orders approved are given as ids. Only moves that wait for a decision are
  // written out in full.
  return {
    applied: inState('applied').map(({ qzid }) => qzid),
    approved: overPlan.map(({ qzid }) => qzid),
    open: inState('asked').map(({ body: { from, to, reason, amount_minor, asked, rule } }) => ({
      from: nameOf(from),
      to: nameOf(to),
      reason,
      amount_minor,
      asked_at: asked.at,
      asked_by_name: asked.by_label ?? null,
      decides: `The ${rule}`,
    })),
  };
}

function marketSection(report: BudgetReport): OwnerReport['sections']['market'] {
  const { band, use, programme } = report.plan.profile ?? {};
  const rows = ownLines(report).flatMap(({ name, head, budget_minor, projected_minor, market }) =>
    market
      ? { name, head, budget_minor, projected_minor, min_minor: market.min_minor, max_minor: market.max_minor }
      : [],
  );
  // The set is that of the first line with a market range. Without it, or without one of the three
  // facts of the profile, there is nothing to compare with and the section is null.
  const set = report.lines.find(({ market }) => market)?.market?.set;
  return set && band && use && programme ? { rows, band, use, programme, set } : null;
}

function monthsSection(report: BudgetReport): OwnerReport['sections']['by_month'] {
  const { fiscal_year, start_month } = report.plan;
  // The monthly list of a line, the keys and the totals share one index, where 0 is the first
  // month of the fiscal year and not January. A month that a line lacks adds 0.
  const lines = ownLines(report).map(({ qzid, name, head, monthly_minor, budget_minor }) => {
    return { line: qzid, name, head, monthly_minor, budget_minor };
  });
  return {
    keys: range(12).map((index) => monthOf(makeDay(fiscal_year, start_month + index, 1))),
    lines,
    totals_minor: range(12).map((index) => sumBy(lines, ({ monthly_minor }) => monthly_minor[index] ?? 0)),
    total_minor: sumBy(lines, ({ budget_minor }) => budget_minor),
  };
}

function sendOf(report: BudgetReport, sent: { at: string } | null): OwnerReport['send'] {
  // Lines furthest over come first, and equal ones go by name: 900, then 300 for Deck before 300
  // for Engine. The sort works on a new list and leaves the report's order alone.
  const needs_note = ownLines(report)
    .filter((line) => line.needs_note)
    .map(({ qzid, name, head, state, delta_minor }) => ({ line: qzid, name, head, state, delta_minor }))
    .sort((one, other) => other.delta_minor - one.delta_minor || compareText(one.name, other.name));
  const words = needs_note.length > 0 ? notesNeededWords(needs_note.map(({ name }) => name)) : null;
  // One line without its note is enough to hold the report back. An earlier sending is only passed
  // on and does not change this.
  return { sent, needs_note, words, can_send: needs_note.length === 0 };
}

export function ownerReportOf(desk: Desk, year: Year, sent: { at: string } | null): OwnerReport {
  const { companyUid } = year;
  const { budget } = desk;
  const { name, rules } = desk.network.directory.company(companyUid);
  // Only the exact word paid chooses that basis. Any other value counts as incurred.
  const basis = withDefaults(record(rules?.budget)).basis.report === 'paid' ? 'paid' : 'incurred';
  // One report feeds all the sections that need its figures, so that they agree on the basis and
  // on the moment.
  const report = reportOf(budget, year, { basis });
  const { plan } = report;
  const { approved } = year.plan.body;
  const books = new Books(desk, companyUid);
  // The same moment goes into the answer and into its words, so the two cannot name different
  // days.
  const at = report.plan.as_of_at ?? budget.network.nowIso();
  return {
    title: `Owner report ${plan.fiscal_year}`,
    currency: plan.currency,
    fiscal_year: plan.fiscal_year,
    yacht: name,
    basis,
    as_of_at: at,
    as_of_day_words: fill0250('{at:date_long}', { at }, 'EUR', budget.timeZoneOf(companyUid)),
    plan: {
      // The owner was only told of a later version, which has no approval of its own.
      approved: approved?.version === plan.approved_version ? approved : null,
      approved_version: plan.approved_version,
      version: plan.version,
    },
    send: sendOf(report, sent),
    sections: {
      year: yearSection(report),
      over: overSection(desk, report),
      charters: chartersSection(desk, year, report),
      cash: cashSection(desk, companyUid),
      apa: apaSection(books, year),
      reconciliation: reconciliationSection(desk, companyUid, report),
      moves: movesSection(books, year),
      market: marketSection(report),
      by_month: monthsSection(report),
    },
  };
}
