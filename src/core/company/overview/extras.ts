/** The figures that a company's dashboard draws. Each is worked out on its own, and is null when it cannot be. */
import { companyBanks, scopeIds } from '#core/store/companies';
import { glanceVatRun } from '#core/vat/runs';
import { bankName } from '#shared/bank-kinds';
import type { ChartFacts } from '#shared/chart-facts';
import { cashSeries } from '#shared/chart-series/cash';
import { now } from '#shared/clock';
import { range, sumBy } from '#shared/collections';
import { addDays, localDay, mondayOf } from '#shared/days';
import { toCents } from '#shared/money';
import { accountBalances, chartFactsOf, mainCurrency } from './chart-facts';
import { type ComingItem, comingItems } from './coming';
import { guarded } from './guarded';
import { countRows, lastQuarter, type OverviewNeeds, overviewNeeds, quarterOf } from './needs';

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

interface VatGlance {
  period: string;
  returns: { country: string; currency: string; netDue: number }[];
  refunds: { country: string; currency: string; vat: number }[];
  kept: boolean;
}

/** What the app did by itself today, and how many documents it has yet to read. */
interface TodaysWork {
  read: number;
  matched: number;
  typed: number;
  waiting: number;
}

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
  const firstMonday = addDays(mondayOf(today), -7 * (FLOW_WEEKS - 1));
  const byWeek = Map.groupBy(
    days.filter(({ c, d }) => c === currency && d >= firstMonday),
    ({ d }) => mondayOf(d),
  );
  const weeks = range(FLOW_WEEKS).map((week) => {
    const from = addDays(firstMonday, 7 * week);
    const rows = byWeek.get(from) ?? [];
    return { from, inCents: sumBy(rows, (row) => toCents(row.in)), outCents: sumBy(rows, (row) => toCents(row.out)) };
  });
  return { currency, weeks };
}

function quarterSpend({ spend, today }: ChartFacts, currency: string): QuarterSpend {
  const { label, from } = quarterOf(today);
  const byCategory = Map.groupBy(
    spend.filter(({ c, d }) => c === currency && d >= from),
    ({ k }) => k,
  );
  const rows = [...byCategory]
    .map(([category, spent]) => ({ category, cents: sumBy(spent, ({ a }) => toCents(a)) }))
    .sort((a, b) => b.cents - a.cents || a.category.localeCompare(b.category));
  return { currency, period: label, rows };
}

function balanceLine(facts: ChartFacts, currency: string): BalanceLine {
  const accounts = facts.banks
    .flatMap(({ key, name }) =>
      accountBalances(Number(key)).map(({ number, ...held }) => ({
        bank: name,
        label: `${held.currency} ···· ${number.slice(-4)}`,
        ...held,
      })),
    )
    .sort((a, b) => Number(b.currency === currency) - Number(a.currency === currency) || b.amount - a.amount);
  const { values } = cashSeries(facts, currency, addDays(facts.today, 1 - BALANCE_DAYS), facts.today);
  return { currency, points: values.map((value) => (value === null ? null : toCents(value))), accounts };
}

function vatGlance(mcId: number, time: number, kept: boolean): VatGlance {
  const { label, from, to } = lastQuarter(time);
  const { returns, refunds } = glanceVatRun(mcId, from, to);
  return {
    period: label,
    returns: returns.map(({ country, currency, netDue }) => ({ country, currency, netDue })),
    refunds: refunds.map(({ country, currency, vat }) => ({ country, currency, vat })),
    kept,
  };
}

function todaysWork(mcId: number, today: string, waiting: number): TodaysWork {
  // The times are stored in UTC, and the day is the person's own.
  const bounds = [today, addDays(today, 1)].map((day) => new Date(`${day}T00:00`).toISOString());
  const isToday = (time: string): string => `datetime(${time}) >= datetime(?) AND datetime(${time}) < datetime(?)`;
  return {
    read: countRows(mcId, 'parsed_invoices', isToday('coalesce(vision_parsed_at, parsed_at)'), ...bounds),
    matched: countRows(
      mcId,
      'document_links',
      `created_by IN ('auto', 'tolvik') AND ${isToday('created_at')}`,
      ...bounds,
    ),
    typed: countRows(mcId, 'vat_determinations', isToday('computed_at'), ...bounds),
    waiting,
  };
}

function banksById(mcId: number): OverviewExtras['banks'] {
  return companyBanks(mcId)
    .map(({ id, bank_kind }) => ({ mcId: id, kind: bank_kind, name: bankName(bank_kind) }))
    .sort((a, b) => a.mcId - b.mcId);
}

/** @public For the dashboard. */
export function overviewExtras(mcId: number): OverviewExtras {
  const time = now();
  const today = localDay(time);
  const needs = overviewNeeds(mcId, time);
  const charts = guarded('the chart facts', () => chartFactsOf(mcId, time));
  const currency = guarded('the main currency', () => mainCurrency(scopeIds(mcId)));
  function inMainCurrency<Figure>(what: string, build: (facts: ChartFacts, currency: string) => Figure): Figure | null {
    return charts && currency ? guarded(what, () => build(charts, currency)) : null;
  }
  return {
    needs,
    flow: inMainCurrency('the weekly flow', weeklyFlow),
    spend: inMainCurrency('the spending', quarterSpend),
    coming: comingItems(mcId, today, needs?.vatRun ?? null),
    balance: inMainCurrency('the balance line', balanceLine),
    vat: guarded('the VAT glance', () => vatGlance(mcId, time, needs?.vatRun?.kept ?? false)),
    today: guarded('today’s work', () => todaysWork(mcId, today, needs?.documentsNotRead ?? 0)),
    documentsTotal: guarded('the documents', () => countRows(mcId, 'vat_determinations')) ?? 0,
    banks: guarded('the banks', () => banksById(mcId)) ?? [],
    charts,
  };
}
