/**
 * All that the dashboard of one company draws, read afresh in one answer. A piece that cannot be read is null, but for
 * the company's kind, name, particulars and assets: without those there is no dashboard.
 */
import { promptly, type Steps } from '#core/base/steps';
import { accountProfile, withChangeRights } from '#core/company/account-profile';
import { sharedChartFacts } from '#core/company/overview/chart-facts';
import type { ComingItem } from '#core/company/overview/coming';
import { type OverviewExtras, overviewExtras } from '#core/company/overview/extras';
import { quarterOf } from '#core/company/overview/needs';
import { overviewRow } from '#core/company/overview/summary';
import { endingPapers } from '#core/company/papers/ending';
import { editableParticulars } from '#core/company/papers/vessel';
import { storedProfile } from '#core/company/profile/facts';
import { countJudged, countUndocumented } from '#core/documents/compliance/reports';
import { mayRead, mayStillRead } from '#core/identity/access';
import { payrollDueOn } from '#core/payroll/pay-day';
import { listRecords } from '#core/sharing/records/local';
import { companyNameOf, primaryOf, scopeIds, scopeSql } from '#core/store/companies';
import { fromSnapshot, sql } from '#core/store/db';
import { guarded, guardedAnswer, guardedSteps } from '#core/store/guarded';
import { get } from '#core/store/managed-clients';
import type { Ability } from '#shared/abilities';
import type { ChartFacts } from '#shared/chart-facts';
import { nowIso } from '#shared/clock';
import { sumBy } from '#shared/collections';
import { addDays, localDay, startOfMonth } from '#shared/days';
import { companyUidOf } from '#shared/managed-client';
import { isPeriod } from '#shared/payroll/periods';
import { arrivalOf, bankAtOf } from '../reads/companies';
import { payslipsToPay } from '../reads/payroll';
import { budgetWidget } from './budget';
import type { DashboardSummary, RegisteredFacts } from './records';
import { structureOf } from './structure';
import { worstSyncStatus } from './sync';

/**
 * Papers that end within this many days from today are listed, and no more of them than the number
 * below.
 */
const EXPIRING_DAYS = 180;
const MAX_EXPIRING = 8;

/**
 * Spread into the figures when the extras could not be read, so that each key is still there: null
 * for a missing piece, empty lists and zero for the rest.
 */
const NO_EXTRAS: OverviewExtras = {
  needs: null,
  flow: null,
  spend: null,
  coming: [],
  balance: null,
  vat: null,
  today: null,
  documentsTotal: 0,
  banks: [],
  charts: null,
};

function registeredFacts(mcId: number): RegisteredFacts {
  const client = get(mcId);
  const profile = guarded('the company’s profile', () => storedProfile(mcId));
  const tolvikUid = companyUidOf(client);
  // Without a readable profile the company's own row has to do. It has no address or date of
  // incorporation to offer here, and an empty string in it becomes null.
  if (!profile) {
    return {
      legalName: client?.legal_name || null,
      registrationNumber: client?.registration_number || null,
      vatNumber: client?.vat_number || null,
      country: client?.vat_country || null,
      address: null,
      incorporationDate: null,
      tolvikUid,
      sources: {},
    };
  }
  // Columns whose origin names no source are dropped below, so a key in sources always has
  // something to show.
  const sources = Object.entries(profile.sources).map(([column, origin]) => [column, origin.source] as const);
  return {
    legalName: profile.legalName,
    registrationNumber: profile.registrationNumber,
    vatNumber: profile.vatNumber,
    country: profile.taxCountry || client?.vat_country || null,
    address: profile.registeredAddress,
    incorporationDate: profile.incorporationDate,
    tolvikUid,
    sources: Object.fromEntries(sources.filter(([, source]) => source)),
  };
}

/** The currency that costs the most first. */
function lastPayroll(mcId: number): DashboardSummary['payroll'] {
  // The latest period wins, and within one period the run with the highest id, so a second run for
  // 2026-05 takes the place of the first.
  const run = sql<{ id: number; period: string; status: string }>(
    'SELECT id, period, status FROM payroll_runs WHERE managed_client_id = ? ORDER BY period DESC, id DESC LIMIT 1',
  ).get(mcId);
  if (!run) return null;
  // A slip without a currency counts as EUR. Equal costs are ordered by currency code, which keeps
  // the main currency the same from one reading to the next.
  const costs = sql<{ currency: string; payslips: number; cents: number }>(`
    SELECT coalesce(nullif(currency, ''), 'EUR') AS currency, count(*) AS payslips,
      coalesce(sum(employer_cost_cents), 0) AS cents
    FROM payroll_payslips WHERE run_id = ? GROUP BY 1 ORDER BY cents DESC, currency
  `).all(run.id);
  // A run without payslips has no main currency: the cost is then 0, the currency null and the
  // others empty.
  const [main, ...others] = costs;
  // Both the due date and the count of unpaid slips need a well-formed period. A run that is not
  // yet approved has nothing to pay, whatever its slips say.
  return {
    period: run.period,
    status: run.status,
    dueOn: isPeriod(run.period) ? payrollDueOn([mcId], run.period) : null,
    payslips: sumBy(costs, ({ payslips }) => payslips),
    toPay: run.status === 'approved' && isPeriod(run.period) ? payslipsToPay([mcId], run.period) : 0,
    employerCostCents: main?.cents ?? 0,
    currency: main?.currency ?? null,
    otherCurrencies: Object.fromEntries(others.map(({ currency, cents }) => [currency, cents])),
  };
}

/** A file that was stored twice is one invoice. */
function invoicesWithoutVatId(mcId: number, from: string): number {
  const scope = scopeSql(mcId);
  // An invoice without a file hash is counted by its id, or all such invoices would fall together
  // into one. IS NOT also keeps rows whose source is null, which a plain <> would drop. Those
  // without an issue date are left out by the comparison.
  const query = `
    SELECT count(DISTINCT coalesce(nullif(file_hash, ''), id)) FROM parsed_invoices
    WHERE ${scope.sql} AND issue_date >= ? AND source IS NOT 'network_invoice' AND trim(coalesce(supplier_vat_id, '')) = ''`;
  return (
    sql<number>(query)
      .pluck()
      .get(...scope.args, from) ?? 0
  );
}

function taxGapsOf(mcId: number, today: string): DashboardSummary['taxGaps'] {
  // Both counts start from the quarter's first day, so a gap from an earlier quarter is in
  // neither. Any day of June 2026 gives 'Q2 2026'.
  const { label, from } = quarterOf(today);
  return {
    period: label,
    from,
    undocumented: countUndocumented(scopeIds(mcId), from),
    invoicesWithoutVatId: invoicesWithoutVatId(mcId, from),
    homeCountry: get(mcId)?.vat_country || null,
  };
}

type Figures = OverviewExtras & Pick<DashboardSummary, 'cash' | 'month' | 'documentation' | 'taxGaps'>;

/** Each piece in a step of its own, since each reads much. */
function* figuresOf(mcId: number, today: string, charts: ChartFacts | null): Steps<Figures> {
  const from = startOfMonth(today);
  // Each bare yield hands control back to whoever drives the steps, so the reading can pause
  // between two heavy pieces. The results are kept in local variables until the last step puts
  // them together.
  yield;
  const extras = yield* guardedSteps('the extras', () => overviewExtras(mcId, charts));
  yield;
  // Cash, month and documentation all rest on this one row. If it cannot be read they are null
  // together, while the extras and the tax gaps still stand.
  const row = yield* guardedSteps('the overview', () => overviewRow(mcId, from));
  yield;
  // When only the count of judged documents fails, the total is 0 and the undocumented number is
  // still given.
  const documentation = row && {
    undocumented: row.undocumented,
    total: guarded('the documentation', () => countJudged(scopeIds(mcId))) ?? 0,
  };
  yield;
  const taxGaps = guarded('the tax gaps', () => taxGapsOf(mcId, today));
  yield;
  return {
    ...(extras ?? NO_EXTRAS),
    cash: row && {
      byCurrency: row.balances,
      accounts: row.accountCount,
      cards: row.cardCount,
      asOf: bankAtOf(scopeIds(mcId)),
    },
    month: row && { from, inByCurrency: row.inByCcy, outByCurrency: row.outByCcy },
    documentation,
    taxGaps,
  };
}

/**
 * What a person must be allowed to read to see a coming item. A kind that is not named here is
 * shown to everyone, so a new kind with private content needs an entry.
 */
const SEEN_WITH: Partial<Record<ComingItem['kind'], Ability>> = {
  payroll: 'payroll.read',
  refund: 'txn.read',
  vat: 'txn.read',
};

function comingTo(mcId: number, coming: readonly ComingItem[]): ComingItem[] {
  return coming.filter(({ kind }) => {
    const needed = SEEN_WITH[kind];
    return !needed || mayStillRead(mcId, needed);
  });
}

/** What was spent and earned, without what the banks hold. */
function movesOnly(charts: ChartFacts): ChartFacts {
  // Balances become empty and each day's net 0, but the shape stays as the charts expect it. New
  // objects are built because the charts passed in must not change for others who hold them.
  return {
    ...charts,
    banks: charts.banks.map((bank) => ({ ...bank, balances: {} })),
    days: charts.days.map((day) => ({ ...day, net: 0 })),
  };
}

/** The pieces of which the person's role sees nothing, as if they could not be read. */
function withheld(mcId: number, charts: ChartFacts | null): Partial<DashboardSummary> {
  const moves = { month: null, flow: null, spend: null, vat: null, needs: null, documentation: null, taxGaps: null };
  // Spreading false adds nothing, so only missing rights leave keys here. The order matters for
  // charts: without 'bank.read' they are cut down to the moves, and if 'txn.read' is missing too,
  // the next line replaces them with null.
  return {
    ...(!mayStillRead(mcId, 'bank.read') && { charts: charts && movesOnly(charts), balance: null, cash: null }),
    ...(!mayStillRead(mcId, 'txn.read') && { ...moves, charts: null, balance: null }),
    ...(!mayStillRead(mcId, 'docs.read') && { today: null, documentsTotal: 0 }),
    ...(!mayStillRead(mcId, 'budget.read') && { budget: null }),
    ...(!mayRead(mcId, 'payroll.read') && { payroll: null }),
  };
}

export async function dashboardSummary(anyMcId: number): Promise<DashboardSummary> {
  // Any account of a company leads to its primary one, and all that follows is read for that one.
  const mcId = primaryOf(anyMcId);
  const today = localDay();
  const papers = { to: addDays(today, EXPIRING_DAYS), atMost: MAX_EXPIRING };
  const budget = await budgetWidget(mcId);
  const charts = await guardedAnswer('the chart facts', () => sharedChartFacts(mcId));
  // The budget and the charts are awaited beforehand, because the steps in the snapshot take the
  // charts as a finished value and await nothing themselves.
  const figures = await promptly(fromSnapshot(figuresOf(mcId, today, charts)));
  // Later keys replace earlier ones. The filtered coming list must therefore follow the figures,
  // and withheld must stay last: a piece placed after it would reach a person whose role may not
  // see it.
  return {
    ...figures,
    coming: comingTo(mcId, figures.coming),
    budget,
    sync: await worstSyncStatus(mcId),
    ...(await structureOf(mcId)),
    managedClientId: mcId,
    label: companyNameOf(mcId),
    profile: withChangeRights(accountProfile(mcId)),
    generatedAt: nowIso(),
    ...arrivalOf(mcId),
    payroll: guarded('the last payroll', () => lastPayroll(mcId)),
    expiring: guarded('the papers that end', () => endingPapers([mcId], papers)) ?? [],
    company: registeredFacts(mcId),
    vessel: editableParticulars(mcId),
    assets: listRecords(mcId, 'asset').map(({ recordId, body }) => ({ ...body, recordId })),
    ...withheld(mcId, charts),
  };
}
