/** The figures that a company's dashboard draws. Each is worked out on its own, and is null when it cannot be. */
import type { Steps } from '#core/base/steps';
import { companyBanks, scopeIds } from '#core/store/companies';
import { guarded, guardedSteps } from '#core/store/guarded';
import { keptFilings } from '#core/vat/frozen-runs';
import { glanceFilings } from '#core/vat/runs';
import type { FiledFigures } from '#core/vat/runs/record';
import { bankName } from '#shared/bank-kinds';
import type { ChartFacts } from '#shared/chart-facts';
import { cashSeries } from '#shared/chart-series/cash';
import { now } from '#shared/clock';
import { range, sumBy } from '#shared/collections';
import { addDays, localDay, mondayOf } from '#shared/days';
import { exactCents } from '#shared/money';
import { accountBalances, mainCurrency } from './chart-facts';
import { type ComingItem, comingItems } from './coming';
import { countRows, lastQuarter, type OverviewNeeds, overviewNeeds, quarterOf } from './needs';

/**
 * The current week is one of these, which is why the start lies only twelve weeks back.
 */
const FLOW_WEEKS = 13;
const BALANCE_DAYS = 90;

interface WeeklyFlow {
  currency: string;
  /** `from` is the week's Monday. */
  weeks: { from: string; inCents: number; outCents: number }[];
}

interface QuarterSpend {
  currency: string;
  period: string;
  rows: { category: string; cents: number }[];
}

interface BalanceLine {
  currency: string;
  /** Daily, in cents; null where the history does not reach. */
  points: (number | null)[];
  accounts: { bank: string; label: string; currency: string; amount: number }[];
}

interface VatGlance extends FiledFigures {
  period: string;
  kept: boolean;
}

/** What the app did by itself today, and how many documents it has yet to read. */
interface TodaysWork {
  read: number;
  matched: number;
  typed: number;
  waiting: number;
}

/**
 * Null marks a figure that could not be worked out. The lists and `documentsTotal` fall back to
 * empty and 0 instead, so a 0 there can also stand for a failed read.
 */
export interface OverviewExtras {
  needs: OverviewNeeds | null;
  flow: WeeklyFlow | null;
  spend: QuarterSpend | null;
  coming: ComingItem[];
  balance: BalanceLine | null;
  vat: VatGlance | null;
  today: TodaysWork | null;
  documentsTotal: number;
  banks: { mcId: number; kind: string; name: string }[];
  charts: ChartFacts | null;
}

function weeklyFlow({ days, today }: ChartFacts, currency: string): WeeklyFlow {
  // For Monday 2026-06-15 this is 2026-03-23, twelve weeks before, and the last of the thirteen
  // weeks is the one that holds today.
  const firstMonday = addDays(mondayOf(today), -7 * (FLOW_WEEKS - 1));
  const byWeek = Map.groupBy(
    days.filter(({ c, d }) => c === currency && d >= firstMonday),
    ({ d }) => mondayOf(d),
  );
  // Built from the calendar and not from the rows, so a week without payments is still there, with
  // zeros.
  const weeks = range(FLOW_WEEKS).map((week) => {
    const from = addDays(firstMonday, 7 * week);
    const rows = byWeek.get(from) ?? [];
    // Each day is turned into cents before it is added up, so the sum does not gather the rounding
    // errors of decimal fractions.
    return {
      from,
      inCents: sumBy(rows, (row) => exactCents(row.in)),
      outCents: sumBy(rows, (row) => exactCents(row.out)),
    };
  });
  return { currency, weeks };
}

function quarterSpend({ spend, today }: ChartFacts, currency: string): QuarterSpend {
  // The current quarter up to now: on 2026-06-15 it counts from 2026-04-01.
  const { label, from } = quarterOf(today);
  const byCategory = Map.groupBy(
    spend.filter(({ c, d }) => c === currency && d >= from),
    ({ k }) => k,
  );
  // The largest spending comes first, and equal sums go by category name, so the order does not
  // change from one reading to the next.
  const rows = [...byCategory]
    .map(([category, spent]) => ({ category, cents: sumBy(spent, ({ a }) => exactCents(a)) }))
    .sort((a, b) => b.cents - a.cents || a.category.localeCompare(b.category));
  return { currency, period: label, rows };
}

function balanceLine(facts: ChartFacts, currency: string): BalanceLine {
  // The full account number is taken out before the spread, and only its last four digits go into
  // the label. Accounts in the main currency come first, then the larger amounts.
  const accounts = facts.banks
    .flatMap(({ key, name }) =>
      accountBalances(Number(key)).map(({ number, ...held }) => ({
        bank: name,
        label: `${held.currency} ···· ${number.slice(-4)}`,
        ...held,
      })),
    )
    .sort((a, b) => Number(b.currency === currency) - Number(a.currency === currency) || b.amount - a.amount);
  // Both ends are included, hence the 1: for 2026-06-15 the series starts on 2026-03-18 and has 90
  // points.
  const { values } = cashSeries(facts, currency, addDays(facts.today, 1 - BALANCE_DAYS), facts.today);
  // A null must stay null, as a 0 would draw an empty account for days that nobody knows about.
  return { currency, points: values.map((value) => (value === null ? null : exactCents(value))), accounts };
}

/** Of a run that was kept, what it files: a document that came since is in the next one, or corrects it. */
function* vatGlance(mcId: number, time: number): Steps<VatGlance | null> {
  const quarter = lastQuarter(time);
  const { label, from, to } = quarter;
  const kept = keptFilings(scopeIds(mcId), quarter);
  // The figures are worked out only when no kept run answers, and `kept` below tells the two cases
  // apart.
  const filings = kept ?? (yield* glanceFilings(mcId, from, to));
  if (!filings) return null;
  const { returns, refunds } = filings;
  return { period: label, returns, refunds, kept: kept !== null };
}

/**
 * The bounds are the local midnights of today and tomorrow. Two hours ahead of UTC, 2026-06-15
 * begins at 2026-06-14T22:00Z, so the index condition starts from 2026-06-14 and the exact times
 * after it narrow that down. The start is bound twice for this reason. Each yield lets the runner
 * pause between two counts.
 */
function* todaysWork(mcId: number, today: string, waiting: number): Steps<TodaysWork> {
  // The times are stored in UTC, and the day is the person's own.
  const bounds = [today, addDays(today, 1)].map((day) => new Date(`${day}T00:00`).toISOString());
  // The times are written in two ways, which begin alike: the first condition finds the day in an index.
  const countToday = (table: string, time: string, condition = 'TRUE') =>
    countRows(
      mcId,
      table,
      `${time} >= date(?) AND datetime(${time}) >= datetime(?) AND datetime(${time}) < datetime(?) AND ${condition}`,
      bounds[0] ?? '',
      ...bounds,
    );
  // One row counts once, by its vision time where it has one and by `parsed_at` otherwise.
  const read = countToday('parsed_invoices', 'coalesce(vision_parsed_at, parsed_at)');
  yield;
  const matched = countToday('document_links', 'created_at', `created_by IN ('auto', 'tolvik')`);
  yield;
  return { read, matched, typed: countToday('vat_determinations', 'computed_at'), waiting };
}

function banksById(mcId: number): OverviewExtras['banks'] {
  return companyBanks(mcId)
    .map(({ id, bank_kind }) => ({ mcId: id, kind: bank_kind, name: bankName(bank_kind) }))
    .sort((a, b) => a.mcId - b.mcId);
}

/** Run it `fromSnapshot`. */
export function* overviewExtras(mcId: number, charts: ChartFacts | null): Steps<OverviewExtras> {
  // Read once and handed on, so that the day and the quarter agree even when midnight passes
  // between the steps.
  const time = now();
  const today = localDay(time);
  const needs = overviewNeeds(mcId, time);
  const vat = yield* guardedSteps('the VAT glance', () => vatGlance(mcId, time));
  const currency = guarded('the main currency', () => mainCurrency(scopeIds(mcId)));
  // Without charts or a main currency the figure is null and `build` is not called; otherwise a
  // failure in one figure leaves the others standing.
  function inMainCurrency<Figure>(what: string, build: (facts: ChartFacts, currency: string) => Figure): Figure | null {
    return charts && currency ? guarded(what, () => build(charts, currency)) : null;
  }
  const [flow, spend] = [inMainCurrency('the weekly flow', weeklyFlow), inMainCurrency('the spending', quarterSpend)];
  yield;
  const balance = inMainCurrency('the balance line', balanceLine);
  yield;
  // When the needs could not be read, the VAT run is unknown and simply gives no item.
  const coming = comingItems(mcId, today, needs?.vatRun ?? null);
  yield;
  const work = yield* guardedSteps('today’s work', () => todaysWork(mcId, today, needs?.documentsNotRead ?? 0));
  yield;
  return {
    needs,
    flow,
    spend,
    coming,
    balance,
    vat,
    today: work,
    documentsTotal: guarded('the documents', () => countRows(mcId, 'vat_determinations')) ?? 0,
    banks: guarded('the banks', () => banksById(mcId)) ?? [],
    charts,
  };
}
