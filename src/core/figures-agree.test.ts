/** One company with money of every kind. Whatever tells of her year tells the same. */
import { expect, test } from 'vitest';
import { contextOf } from '#core/ask/records';
import { runTool } from '#core/ask/tools';
import { aggregate } from '#core/ask/tools/ledger';
import { atOnce } from '#core/base/steps';
import { chartFactsOf } from '#core/company/overview/chart-facts';
import { txnQzidOf } from '#core/ledger/bank-ids';
import { allStoredCompany, setCategory, upsertTransactions } from '#core/ledger/transactions';
import { renderStatementHtml } from '#core/statements/export';
import { addBankConnection, networkTransferId } from '#core/store/companies/connections';
import { sql } from '#core/store/db';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import type { BankTransaction } from '#shared/bank-records';
import type { LineBody, PlanBody } from '#shared/budget/plan/records';
import type { ReportTotals } from '#shared/budget/report/records';
import type { Category } from '#shared/categories';
import { sumBy } from '#shared/collections';
import { DAY_MS } from '#shared/days';
import { record, records } from '#shared/values';
import { logForAurelia, logPlan, startWithBudget } from '#testing/fixtures/budget';
import { CREW_AGENCY, MATE } from '#testing/fixtures/payroll';
import { succeeded } from '#testing/fixtures/provisioning';
import { wordsOf } from '#testing/fixtures/statements';
import { addReadInvoice, LEGAL_FEES, MALTESE_CHARTER } from '#testing/fixtures/vat';
import { netDueByPlace } from '#testing/fixtures/vat-places';
import { bankTransaction } from '#testing/ledger';
import { orderBody } from '#testing/order-rows';
import { AURELIA } from '#testing/sync-log';

const APPROVED = { status: 'approved', version: 1, approved_version: 1 } as const;
const LINES = {
  P01: { annual_minor: 9_000_000 },
  P09: { annual_minor: 2_000_000 },
  O01: { annual_minor: 3_000_000 },
  O03: { annual_minor: 1_000_000 },
  O08: { method: 'pct_of_lines', pct: { heads: ['P09'], bp: 1500, inclusive: false } },
} satisfies Record<string, Partial<LineBody>>;
/** The mate's, and the agency's with its fees. */
const DECEMBERS_PAY = 450_000 + 535_000;
const YEARS = [2025, 2026, 2027];

type Company = Awaited<ReturnType<typeof startWithBudget<keyof typeof LINES>>>;

async function payCrew({ bridge, mcId }: Company): Promise<void> {
  const providerId = (await bridge.payrollProviderSave(mcId, CREW_AGENCY))?.id;
  await bridge.payrollContractSave(mcId, { ...MATE, startDate: '2025-01-01' });
  await bridge.payrollContractSave(mcId, { ...MATE, employeeName: 'Bo', startDate: '2025-01-01', providerId });
  for (const period of ['2025-12', '2026-05']) {
    await bridge.payrollRunApprove(mcId, (await bridge.payrollRunCompute(mcId, period)).id);
  }
  for (const table of ['payroll_payslips', 'payroll_settlements']) {
    sql(`UPDATE ${table} SET status = 'paid', transfer_id = 'december' WHERE period = '2025-12'`).run();
  }
}

/** The bank's lines, which the log has too. */
function payFromBank(core: Company): void {
  const { id: mcId } = addBankConnection(core.mcId, 'wise');
  const payments: [string, Category, Partial<BankTransaction>][] = [
    ['december', 'Payroll & crew', { date: '2026-01-03', amount: -9850 }],
    ['yard', 'Maintenance & repairs', { date: '2026-03-03', amount: -4000, partnerName: 'Yard' }],
    ['credit', 'Refunds', { date: '2026-04-03', amount: 500, direction: 'in', partnerName: 'Yard' }],
    ['bunker', 'Fuel & bunkering', { date: '2026-06-03', amount: -700, currency: 'USD' }],
    ['atm', 'Cash & ATM', { date: '2026-06-04', amount: -300 }],
    ['own', 'Internal transfer', { date: '2026-06-05', amount: -9000 }],
  ];
  for (const [id, category, fields] of payments) {
    const data = bankTransaction({ id, ...fields });
    upsertTransactions(mcId, [data]);
    setCategory(mcId, id, category, 'manual');
    const state = { transfer_id: networkTransferId(mcId, id), data, category, category_source: 'manual' };
    logForAurelia(core.sandbox, 'txn', txnQzidOf(mcId, id) ?? '', state);
  }
}

/** Bills of each state, cash, a charter that a person has charged, and an order for January's delivery. */
function logTheRest({ sandbox, ids }: Company): void {
  const bill = (id: string, state: string, amount: number, budget: object) =>
    logForAurelia(sandbox, 'bill', `qz:bill:${id}`, {
      state,
      money: { amount: String(amount), currency: 'EUR', issue_date: '2026-06-02' },
      payee: { name: 'Chandler' },
      budget,
    });
  bill('owed', 'approved', 120_000, { category: 'Maintenance & repairs' });
  bill('waits', 'to_review', 50_000, { category: 'Provisions & supplies' });
  const charter = { kind: 'charter', status: 'confirmed', starts_on: '2026-06-01', ends_on: '2026-06-08' };
  logForAurelia(sandbox, 'rec.period', 'qz:rec:june', charter);
  bill('guests', 'approved', 80_000, { line: ids.O03, funding: 'apa', period: 'qz:rec:june' });
  const cash = { kind: 'expense', amount_minor: -4500, currency: 'EUR', state: 'posted', date: '2026-05-02' };
  logForAurelia(sandbox, 'cash.move', 'qz:cash:market', { ...cash, category: 'Provisions & supplies' });
  const ordered = { state: 'sent', approvals: [{ at: '2026-06-10T10:00:00Z' }] };
  logForAurelia(sandbox, 'prov.order', 'qz:prov:now', orderBody([{ line: ids.O03 }], ordered));
  const deliver = { from: '2027-01-08T10:00:00Z' };
  logForAurelia(sandbox, 'prov.order', 'qz:prov:next', orderBody([{ line: ids.O03 }], { ...ordered, deliver }));
}

/** The quarter’s documents: a purchase, reverse charge, a taxi that gives no deduction, and an invoice issued here. */
async function fileVat({ bridge, mcId, sandbox }: Company): Promise<void> {
  const { name } = DEMO_COMPANIES.aurelia;
  const account = { iban: 'MT14TLVK22010000000000041172093', label: null, bic: null, bank_name: 'Tolvik' };
  sandbox.network.payDirectory.put(AURELIA, name, [{ ...account, currency: 'EUR' }]);
  const { id } = sandbox.network.invoicing.addClient(AURELIA, 'Azure Coast Charters', { email: 'ap@azure.example' });
  const registrations = [{ country: 'FR', vatNumber: 'FR83404833048' }];
  await bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, establishment: 'FR', registrations });
  const received = { buyer: { name, countryCode: 'FR' }, issueDate: '2026-05-10' };
  const vendor = { name: 'Quai Sud', countryCode: 'FR', vatId: 'FR44732829320' };
  addReadInvoice(mcId, { ...received, vendor, line: 'Antifouling', net: 500, rate: 20 });
  addReadInvoice(mcId, { ...received, vendor, line: 'Taxi', net: 80, rate: 10, invoiceNumber: 'taxi' });
  addReadInvoice(mcId, { ...received, ...LEGAL_FEES });
  const draft = await bridge.invCreate(mcId, 'new:manual', {
    ...{ currency: 'EUR', issue_date: '2026-06-15', due: '2026-07-15', client: { id }, source: { type: 'manual' } },
    lines: [{ name: 'Deck hours', amount_minor: 70_100, tax_id: 1 }],
  });
  succeeded(await bridge.invSend(mcId, succeeded(draft).invoice.id));
}

const brief = ({ budget_minor, spent_minor, committed_minor, projected_minor }: ReportTotals) => ({
  budget: budget_minor,
  spent: spent_minor,
  committed: committed_minor,
  projected: projected_minor,
});

/** Whatever tells of a budget's year tells the same. */
async function expectOneStory({ bridge, mcId, sandbox }: Company, year: number): Promise<ReportTotals> {
  const report = await bridge.budget2Report(mcId, year, { basis: 'paid' });
  if (!report) throw new Error('no report');
  const { totals, lines } = report;

  // The lines add up to the year, and the movements to their line.
  expect(sumBy(lines, (line) => line.paid_minor)).toBe(totals.paid_minor);
  for (const { qzid, paid_minor, committed_minor, apa_minor } of lines) {
    const { movements } = await bridge.budget2Movements(mcId, year, qzid);
    const counting = movements.filter(({ counts }) => counts !== 'awaiting');
    const of = (fund: string) => sumBy(counting, (row) => (row.funding === fund ? row.amount_minor : 0));
    expect([of('owner'), of('apa')]).toEqual([paid_minor + committed_minor, apa_minor]);
  }

  const series = await bridge.b0250Series(mcId, year, { by: 'total', unit: 'month', basis: 'paid' });
  const whole = await bridge.b0250Dept(mcId, year, null, { basis: 'paid' });
  expect(series.ok && sumBy(series.view.total.paid_minor ?? [], (minor) => minor ?? 0)).toBe(totals.paid_minor);
  expect(whole.ok && brief(whole.report.totals)).toEqual(brief(totals));

  const asked = record(JSON.parse((await runTool(await contextOf(mcId), 'budget_report', { year })).content));
  expect(record(asked.totals)).toMatchObject({
    budget: totals.budget_minor / 100,
    spent: totals.spent_minor / 100,
    committed: totals.committed_minor / 100,
  });

  // The log has no payslips, so for wages the service knows only the bank's lines.
  const served = sandbox.network.budget.reportOf(AURELIA, year, { basis: 'paid' });
  const paper = await bridge.p3Report(mcId, year);
  const withoutCrew = (of: typeof lines = []) => sumBy(of, (line) => (line.head === 'P01' ? 0 : line.paid_minor));
  const crewPaid = served?.lines.find(({ head }) => head === 'P01')?.paid_minor ?? 0;
  expect(paper.ok && paper.data.sections.year.paid_minor - crewPaid).toBe(withoutCrew(lines));
  const money = (of: typeof lines = []) =>
    of.flatMap(({ head, paid_minor, committed_minor }) =>
      head === 'P01' ? [] : [[head, paid_minor, committed_minor]],
    );
  expect(money(served?.lines)).toEqual(money(lines));
  return totals;
}

async function startCompany(plan: Partial<PlanBody>): Promise<Company> {
  const core = await startWithBudget(LINES, { ...APPROVED, ...plan });
  for (const fiscal_year of [2025, 2027]) logPlan(core.sandbox, LINES, { ...APPROVED, ...plan, fiscal_year });
  await payCrew(core);
  payFromBank(core);
  logTheRest(core);
  await fileVat(core);
  await core.sync();
  return core;
}

test('the report, its lines, movements and charts, the Overview, Ask, the papers and the service tell of one year', async () => {
  const core = await startCompany({});
  const { bridge, mcId } = core;
  for (const year of YEARS) await expectOneStory(core, year);

  const { budget } = await bridge.dashboardSummary(mcId);
  const report = await bridge.budget2Report(mcId, 2026);
  expect([budget?.spentCents, budget?.v2?.committedCents]).toEqual([
    report?.totals.spent_minor,
    report?.totals.committed_minor,
  ]);
  const paidIn = await Promise.all(YEARS.map(async (year) => (await bridge.budget2Report(mcId, year))?.totals));
  expect(paidIn.map((totals) => [totals?.paid_minor, totals?.committed_minor])).toEqual([
    [DECEMBERS_PAY, 0],
    // The yard less what it gave back, the bunker in euros, and the market.
    [350_000 + 63_177 + 4500, DECEMBERS_PAY + 120_000 + 2000],
    [0, 2000],
  ]);

  const year = { from: '2026-01-01', to: '2026-06-15' };
  const asked = await aggregate(await contextOf(mcId), {
    group_by: ['category'],
    date_from: year.from,
    date_to: year.to,
  });
  const paper = wordsOf(
    await renderStatementHtml({
      ...{ managedClientId: mcId, format: 'pdf', accountHolder: { name: DEMO_COMPANIES.aurelia.name } },
      ...{
        transactions: allStoredCompany(mcId, { dateFrom: year.from, dateTo: year.to }),
        ...year,
        rangeLabel: '2026',
      },
    }),
  );
  const charted = atOnce(chartFactsOf(mcId))?.spend.filter(({ k }) => k === 'Maintenance & repairs') ?? [];
  expect(sumBy(charted, ({ a }) => a)).toBe(4000);
  expect(asked).toMatchObject({
    groups: expect.arrayContaining([expect.objectContaining({ category: 'Maintenance & repairs', out: 4000 })]),
  });
  expect(paper).toContain('Maintenance &amp; repairs 4,000.00');

  const [last] = await bridge.payrollRunsList(mcId);
  const told = record(JSON.parse((await runTool(await contextOf(mcId), 'payroll_summary', {})).content));
  expect(records(told.runs)[0]).toMatchObject({ period: last?.period, gross: last?.totals.EUR?.gross });

  // The homes and the Overview tell of a quarter once it has ended.
  await bridge.invRead(mcId);
  await core.clock.jump(20 * DAY_MS);
  const quarter = { label: 'Q2 2026', from: '2026-04-01', to: '2026-06-30' };
  const places = await netDueByPlace(mcId, quarter, ['FR']);
  expect(places).toEqual(Object.fromEntries(Object.keys(places).map((place) => [place, { FR: 40.2 }])));
});

test('so they do of a year from April in pounds, whose crew is paid in euros', async () => {
  const core = await startCompany({ start_month: 4, currency: 'GBP' });
  const paid: number[] = [];
  for (const year of YEARS) paid.push((await expectOneStory(core, year)).paid_minor);
  // December’s wages and March’s yard lie in the year from April 2025.
  expect(paid).toEqual([824_741 + 338_000, 14_923, 0]);
  const wages = (await core.bridge.budget2Report(core.mcId, 2026))?.lines.find(({ head }) => head === 'P01');
  expect(wages?.committed_minor).toBe(845_820);
});
