/** Gathers all that a year's report is built from. */
import { accessOf } from '#core/identity/access';
import { queuedApprovedOrders } from '#core/provisioning/store/records';
import { listRecords } from '#core/sharing/records/local';
import { primaryOf } from '#core/store/companies';
import { exchange } from '#core/store/exchange-rates';
import type { FiscalYear } from '#shared/budget/engine/calendar';
import { usualBasis } from '#shared/budget/engine/figures';
import type { ApaBody, PeriodRow, PlanBody } from '#shared/budget/plan/records';
import { sinceItBegan } from '#shared/budget/report/build';
import { spendBaseOf, useDoneOf } from '#shared/budget/report/projection';
import type { Basis, ChangesBase, ReportInput } from '#shared/budget/report/records';
import { nowIso } from '#shared/clock';
import { localDay } from '#shared/days';
import { integerOrNull, record, text, textOrNull } from '#shared/values';
import { spanOf } from '../by-category/calendar';
import { MARKET } from '../market/table';
import { knownCommentCounts, timeZoneOf } from '../network/client';
import { firstRates } from '../network/rates';
import {
  allocsOf,
  apaOf,
  kindOf,
  linesEverOf,
  logSeq,
  type PlanView,
  pendingEntries,
  periodsOf,
  planForView,
  planOf,
  reserveOf,
  versionsOf,
  yearsOf,
} from '../store';
import { dayOfCompany, moneyOf } from './money';
import { storedOrders } from './orders';
import { payrollYear } from './payroll';

export { moneyOf } from './money';
export { payrollYear } from './payroll';

export interface ReportOptions {
  asOf?: string | null;
  basis?: Basis | null;
  /** "all", "season", "off", or "season:" and a season's key. */
  season?: string | null;
}

/** The first and the last day of the plan's year. */
export function windowOf({ fiscal_year, start_month }: FiscalYear): { from: string; to: string } {
  return spanOf({ fiscalYear: fiscal_year, startMonth: start_month });
}

/** How much of each quantity of the year's use has been done by that day. */
export function useDone(periods: readonly PeriodRow[], plan: PlanBody, asOf: string): Record<string, number> {
  const { from, to } = windowOf(plan);
  const inYear = periods.filter(({ body }) => body.starts_on <= to && body.ends_on >= from);
  return Object.fromEntries(Object.entries(useDoneOf(inYear, asOf, plan)).map(([key, [done]]) => [key, done]));
}

export function maintJobs(mcId: number) {
  return listRecords(primaryOf(mcId), 'maint').map(({ body }) => ({
    line: textOrNull(body.line),
    head: text(body.head) || 'P09',
    status: text(body.status) || 'planned',
    planned_on: textOrNull(body.planned_on),
    est_current_minor: integerOrNull(record(body.estimate).current_minor) ?? 0,
  }));
}

/** The version that a stored plan names as approved, if this Mac has it. */
export function approvedVersionOf(mcId: number, { plan, carried }: PlanView) {
  if (carried) return null;
  return versionsOf(mcId, plan.qzid).find(({ body }) => body.version === plan.body.approved_version)?.body ?? null;
}

/** A plan that waits for a decision is compared with what the owner last approved: of this year, or else of the last. */
function changesBaseOf(mcId: number, { plan, carried }: PlanView): ChangesBase | null {
  const { status, approved_version, fiscal_year, currency } = plan.body;
  if (carried || status === 'approved') return null;
  const wasApproved = status === 'revising' || (approved_version ?? 0) > 0;
  const own =
    wasApproved && versionsOf(mcId, plan.qzid).findLast(({ body }) => (body.kind ?? 'approved') === 'approved');
  if (own) {
    const { version, lines } = own.body;
    return { kind: 'version', fiscal_year, version, lines, bodies: linesEverOf(mcId, plan.qzid) };
  }
  const last = planForView(mcId, fiscal_year - 1);
  // What a year in another currency came to says nothing about this one.
  const isComparable = last?.plan.body.status === 'approved' && last.plan.body.currency === currency;
  const approved = isComparable && approvedVersionOf(mcId, last);
  if (!approved) return null;
  const { version } = approved;
  return { kind: 'previous_year', fiscal_year: fiscal_year - 1, version, lines: approved.lines, bodies: last.lines };
}

/** What the charterer has paid in, at the rates of those days; null while one of them has none. */
export function advanceInPlan(advance: ApaBody, planCurrency: string): ApaBody | null {
  const { currency, received, topups } = advance;
  if (!currency || currency.toUpperCase() === planCurrency.toUpperCase()) return advance;
  const converted = [received ?? [], topups ?? []].map((payments) =>
    payments.flatMap((payment) => {
      const minor = exchange(payment.minor, currency, planCurrency, payment.on ?? localDay());
      return minor === null ? [] : { ...payment, minor };
    }),
  );
  const isWhole = converted.flat().length === (received?.length ?? 0) + (topups?.length ?? 0);
  return isWhole ? { ...advance, currency: planCurrency, received: converted[0], topups: converted[1] } : null;
}

/** Null when the year has no plan. Its `money` is shared with other readers: do not change it. */
export async function inputOf(
  mcId: number,
  fiscalYear: number,
  options: ReportOptions = {},
): Promise<ReportInput | null> {
  const primary = primaryOf(mcId);
  // First, so that the money has nothing to wait for once the rest has been read.
  await Promise.all([firstRates(primary), storedOrders(primary)]);
  const view = planForView(primary, fiscalYear);
  if (!view) return null;
  const { plan, lines, carried } = view;
  const isVessel = kindOf(primary) === 'vessel';
  // The first budget had no reserve.
  const firstYear = yearsOf(primary).find((year) => planOf(primary, year));
  const reserve = sinceItBegan(reserveOf(primary), firstYear);
  const versions = carried ? [] : versionsOf(primary, plan.qzid).map(({ body }) => body);
  return {
    plan,
    lines,
    carried,
    periods: periodsOf(primary),
    apa: apaOf(primary).flatMap((row) => {
      const body = advanceInPlan(row.body, plan.body.currency);
      return body ? { ...row, body } : [];
    }),
    reserve,
    allocs: allocsOf(primary),
    as_of: options.asOf ?? dayOfCompany(primary)[1],
    basis: options.basis ?? usualBasis(accessOf(primary)?.role),
    season: options.season ?? 'all',
    base: carried ? null : spendBaseOf(plan.body, versions),
    unit_rates: isVessel ? MARKET.unit_rates : null,
    comments: Object.fromEntries(knownCommentCounts(primary)),
    pending_entries: pendingEntries(primary),
    pending_orders: queuedApprovedOrders(primary),
    as_of_seq: logSeq(primary),
    as_of_at: `${nowIso().slice(0, 19)}Z`,
    time_zone: timeZoneOf(primary),
    against: changesBaseOf(primary, view),
    roster_year_minor: isVessel ? payrollYear(primary, plan.body.currency) : null,
    // Last, so that all of the above is of the same moment as the money's snapshot.
    money: await moneyOf(primary, { ...windowOf(plan.body), currency: plan.body.currency, reserve, lines }),
  };
}
