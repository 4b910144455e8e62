/*
 * Checks the dashboard's answer against companies written straight into an offline store. Before
 * each test a fresh core gets a holding and a yacht company with one wallet account, and the clock
 * is set to June 2026. The tests then add relations, plans, documents or payslips and read the
 * result through the bridge, mostly by dashboardSummary. The expected quarter, month and fiscal
 * year follow from that clock, and the expected amounts from the rows each test inserts.
 */
import { beforeEach, expect, test } from 'vitest';
import { savePlan } from '#core/budget/by-category/plans';
import { rememberPilot } from '#core/budget/network/pilot';
import { runningYear } from '#core/budget/running-year';
import { upsertLine, upsertPlan } from '#core/budget/store/tables';
import { applyFacts } from '#core/company/profile/facts';
import { rememberFeatures } from '#core/identity/features';
import { upsertTransactions } from '#core/ledger/transactions';
import { saveWalletAccounts } from '#core/ledger/wallets';
import { saveRecord } from '#core/sharing/records/local';
import { sql } from '#core/store/db';
import { withFigures } from '#shared/budget/engine/phasing';
import { lineBody, newPlanBody } from '#shared/budget/plan/bodies';
import { makeDay } from '#shared/days';
import { type OfflineCore, startOfflineCore } from '#testing/core';
import { bankTransaction, walletAccount } from '#testing/fixtures/bank-records';
import { addDocument } from '#testing/fixtures/documents';
import { addBank, insertRow } from '#testing/fixtures/store';

const YACHT_UID = '11111111-3e4d-4f60-8a71-92b3c4d5e6f7';
const ELSEWHERE_UID = '22222222-3e4d-4f60-8a71-92b3c4d5e6f7';

let core: OfflineCore;
let holding: number;
let yacht: number;

// The core starts before the companies are added, since they are written to its store. Noon on 15
// June 2026 is what makes the later expectations 'Q2 2026', a month from 2026-06-01 and a running
// year of 2026.
beforeEach(async () => {
  core = await startOfflineCore({ now: new Date(2026, 5, 15, 12).toISOString() });
  holding = addBank('Halcyon Holdings');
  yacht = addBank('Aurelia Ltd', { tolvik_uid: YACHT_UID, vat_country: 'MT' });
  saveWalletAccounts(yacht, [walletAccount()]);
});

test('a holding sees what it owns: here, elsewhere, and how each company stands', async () => {
  const own = (body: object) => saveRecord(holding, 'relation', { body: { kind: 'owns', ...body } });
  // The upper-case id must still find the yacht, whose own id is stored in lower case where it has
  // letters. The second relation to the same company adds no second child: it is listed once, with
  // 6000 and not 1000 or 7000.
  own({ toUid: YACHT_UID.toUpperCase(), shareBp: 6000 });
  own({ toUid: YACHT_UID, shareBp: 1000 });
  // The id and the local number disagree here. The id decides, so this one counts as external
  // although toMc points to the yacht.
  own({ toUid: ELSEWHERE_UID, toMc: yacht, toLabel: 'Boreas Ltd', shareBp: 10_000 });
  // A company that owns itself must turn up neither among the children nor among the external
  // ones.
  own({ toMc: holding, toLabel: 'Itself' });
  // The length is only a space, which has to read as null, just like the name that was never
  // given.
  saveRecord(yacht, 'vessel_particulars', { body: { flag: 'Malta', loa: ' ' } });
  // With 40,000 for the year, the expected budgetUsed of 0.25 means that 10,000 was spent by the
  // payment below.
  savePlan(yacht, { fiscalYear: 2026, currency: 'EUR', lines: [{ category: 'Other', annualCents: 40_000 }] });
  upsertTransactions(yacht, [bankTransaction()]);
  sql(`UPDATE bank_transactions SET category = 'Other', compliance_status = 'missing'`).run();

  const summary = await core.bridge.dashboardSummary(holding);
  expect(summary.children).toMatchObject([
    {
      mcId: yacht,
      label: 'Aurelia Ltd',
      relation: 'owns',
      shareBp: 6000,
      cashByCurrency: { EUR: 25_000 },
      budgetUsed: 0.25,
      budgetCurrency: 'EUR',
      undocumented: 1,
      documentedTotal: 1,
      vessel: { name: null, loa: null, flag: 'Malta' },
    },
  ]);
  expect(summary.external).toMatchObject([{ toLabel: 'Boreas Ltd', toUid: ELSEWHERE_UID }]);
  expect(summary.budget).toMatchObject({ hasPlan: false, budgetCents: 0 });
  // Seen from the owned side, both relations are listed, though the holding's view joined them
  // into one child.
  expect((await core.bridge.dashboardSummary(yacht)).parents).toMatchObject([
    { mcId: holding, label: 'Halcyon Holdings', shareBp: 6000 },
    { mcId: holding, shareBp: 1000 },
  ]);
});

test('the company’s facts carry their sources, and the quarter its gaps', async () => {
  // Sharing the id with the yacht makes this a second account of one company, so asking for either
  // account gives the yacht's dashboard.
  const second = addBank('Aurelia Ltd · Wise', { tolvik_uid: YACHT_UID, bank_kind: 'wise' });
  // No facts were applied yet: the country comes from the company's own row, and there are no
  // sources to name.
  expect((await core.bridge.dashboardSummary(second)).company).toMatchObject({ country: 'MT', sources: {} });
  applyFacts(yacht, { legal_name: 'Aurelia Yachting Ltd' }, { source: 'registry', at: '2026-06-01T00:00:00Z' });
  // Four documents leave one gap. The same file on both accounts counts once, the next one has a
  // VAT id, and the one of 31 March falls before the second quarter.
  for (const mcId of [yacht, second]) addDocument(mcId, { file_hash: 'same' });
  addDocument(yacht, { supplier_vat_id: 'MT12345678' });
  addDocument(yacht, { issue_date: '2026-03-31' });
  saveRecord(yacht, 'asset', { body: { name: 'Tender' } });

  expect(await core.bridge.dashboardSummary(second)).toMatchObject({
    managedClientId: yacht,
    label: 'Aurelia Ltd',
    company: { legalName: 'Aurelia Yachting Ltd', country: 'MT', sources: { legal_name: 'registry' } },
    taxGaps: { period: 'Q2 2026', invoicesWithoutVatId: 1, homeCountry: 'MT' },
    assets: [{ name: 'Tender' }],
    month: { from: '2026-06-01', inByCurrency: {} },
    sync: { managedClientId: yacht, label: 'Aurelia Ltd' },
  });
});

test('a fiscal year that begins in April runs into the next', () => {
  savePlan(yacht, { fiscalYear: 2024, startMonth: 4, currency: 'EUR', lines: [] });
  // The plan is for 2024 alone, yet its start month also decides where 2025 begins: 31 March 2025
  // is still in 2024, and 1 April opens 2025.
  const yearOn = (month: number, day: number) => runningYear(yacht, makeDay(2025, month, day));
  expect([yearOn(2, 10), yearOn(3, 31), yearOn(4, 1)]).toEqual([2024, 2024, 2025]);
});

test('what a payroll costs is never added across currencies', async () => {
  const slips = { managed_client_id: yacht, period: '2026-05' };
  const run_id = insertRow('payroll_runs', { ...slips, status: 'approved' });
  // Three slips of 100,000 each: the two in EUR make 200,000 and lead, while the one in USD stays
  // apart. USD is inserted first, so the order of insertion cannot be what puts EUR in front.
  for (const [index, currency] of ['USD', 'EUR', 'EUR'].entries()) {
    insertRow('payroll_payslips', { ...slips, run_id, contract_id: index, currency, employer_cost_cents: 100_000 });
  }
  expect((await core.bridge.dashboardSummary(yacht)).payroll).toEqual({
    period: '2026-05',
    status: 'approved',
    dueOn: '2026-05-28',
    payslips: 3,
    toPay: 0,
    employerCostCents: 200_000,
    currency: 'EUR',
    otherCurrencies: { USD: 100_000 },
  });
  // Only once somebody was paid from here does "not paid" say anything.
  sql("UPDATE payroll_payslips SET status = 'paid', transfer_id = 'salary' WHERE contract_id = 1").run();
  insertRow('payroll_contracts', { managed_client_id: yacht, employee_name: 'Ana', pay_day: 15 });
  // One of the three slips is now paid, which leaves two. The contract's pay day moves the due
  // date from the 28th to the 15th.
  expect((await core.bridge.dashboardSummary(yacht)).payroll).toMatchObject({ toPay: 2, dueOn: '2026-05-15' });
});

test('a budget by lines is the company’s budget, and its owner sees the same', async () => {
  rememberFeatures({ features: { budget_v2: true } });
  rememberPilot(yacht, true);
  const plan = newPlanBody({ fiscal_year: 2026, kind: 'vessel' });
  const extra = { annual_minor: 1_200_000, match: { counterparties: ['Riviera Bunkers'] } };
  const body = lineBody({
    plan: 'plan',
    fiscal_year: 2026,
    kind: 'vessel',
    head: 'fuel',
    method: 'annual_spread',
    extra,
  });
  upsertPlan(yacht, 'plan', 1, plan);
  // The plan is stored before its lines, and withFigures works out each line's figures from that
  // plan before it is saved.
  for (const line of withFigures([{ qzid: 'line', body }], plan)) upsertLine(yacht, line.qzid, 1, line.body);
  saveRecord(holding, 'relation', { body: { kind: 'owns', toMc: yacht } });

  const { budget } = await core.bridge.dashboardSummary(yacht);
  expect(budget).toMatchObject({ budgetCents: 1_200_000, spentCents: 0, v2: { status: 'draft', movesWaiting: 0 } });
  expect(budget?.monthLabels.slice(0, 2)).toEqual(['Jan 2026', 'Feb 2026']);
  // The holding reads the yacht's share from the same budget: nothing spent of 1,200,000 gives 0.
  const { children } = await core.bridge.dashboardSummary(holding);
  expect(children).toMatchObject([{ budgetCurrency: 'EUR', budgetUsed: 0 }]);

  // The amount is in whole euros while the line counts cents: 12,600 is 1,260,000 cents, and over
  // 1,200,000 that is 1.05. The beneficiary's name matches the line's counterparties, which ties
  // the payment to the fuel line.
  insertRow('outgoing_payments', {
    managed_client_id: yacht,
    amount: 12_600,
    currency: 'EUR',
    status: 'awaiting_owner',
    approval_request_json: '{}',
    beneficiary_name: 'Riviera Bunkers',
  });
  const { decide } = await core.bridge.roleHomeFacts('owner');
  expect(Object.values(decide)).toMatchObject([{ budget: { category: body.name, used: 1.05 } }]);
});
