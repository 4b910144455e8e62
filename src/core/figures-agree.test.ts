/** One company with money of every kind. Whatever tells of her tells the same. */
import { expect, test } from 'vitest';
import { contextOf, rowsFor } from '#core/ask/records';
import { OWN } from '#core/ask/records/filter';
import type { AskRow } from '#core/ask/records/row';
import { runTool } from '#core/ask/tools';
import { atOnce } from '#core/base/steps';
import { aggregateSpend } from '#core/budget/by-category/spend';
import { yearAsItStands } from '#core/budget/service/report';
import { chartFactsOf } from '#core/company/overview/chart-facts';
import { flowSince } from '#core/ledger/figures';
import { companyStatementRequest } from '#core/statements/company-statement';
import { renderStatementHtml } from '#core/statements/export';
import { buildDocument } from '#core/statements/export/steps';
import { scopeIds } from '#core/store/companies';
import { sql } from '#core/store/db';
import { glanceVatRun } from '#core/vat/runs';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import type { ReportTotals } from '#shared/budget/report/records';
import { cashSeries } from '#shared/chart-series/cash';
import { sum, sumBy } from '#shared/collections';
import { DAY_MS } from '#shared/days';
import { isOwnMove, MARKED_OWN } from '#shared/spending';
import { txnKey } from '#shared/txn-key';
import { type JsonRecord, record, records } from '#shared/values';
import { addLineOfEachKind } from '#testing/fixtures/bank-lines';
import { startWithBudget } from '#testing/fixtures/budget';
import { wordsOf } from '#testing/fixtures/statements';
import { netDueByPlace } from '#testing/fixtures/vat-places';
import { type WholeCompany as Company, DECEMBERS_PAY, startWholeCompany } from '#testing/fixtures/whole-company';
import { AURELIA } from '#testing/sync-log';

/**
 * The version and the approved version are equal, so the budget stands as approved with no later
 * draft.
 */
const APPROVED = { status: 'approved', version: 1, approved_version: 1 } as const;
/**
 * The year of most of the money with a year on either side, so that an amount placed in the wrong
 * year shows up in a neighbour's total.
 */
const YEARS = [2025, 2026, 2027];

/**
 * Keeps the four totals that two reports are compared by, under short names, so that other fields
 * may differ.
 */
const brief = ({ budget_minor, spent_minor, committed_minor, projected_minor }: ReportTotals) => ({
  budget: budget_minor,
  spent: spent_minor,
  committed: committed_minor,
  projected: projected_minor,
});

/** Whatever tells of a budget's year tells the same. */
async function expectOneStory({ bridge, mcId, sandbox }: Company, year: number): Promise<ReportTotals> {
  // The basis is named here and again for the series, the department and the service, since
  // figures on different bases could not be expected to match.
  const report = await bridge.budget2Report(mcId, year, { basis: 'paid' });
  if (!report) throw new Error('no report');
  const { totals, lines } = report;

  // The lines add up to the year, and the movements to their line.
  expect(sumBy(lines, (line) => line.paid_minor)).toBe(totals.paid_minor);
  // A movement that is still awaited counts for nothing. Of the rest, the owner's must come to
  // what is paid and owed together, and the `apa` ones to their own total.
  for (const { qzid, paid_minor, committed_minor, apa_minor } of lines) {
    const { movements } = await bridge.budget2Movements(mcId, year, qzid);
    const counting = movements.filter(({ counts }) => counts !== 'awaiting');
    const of = (fund: string) => sumBy(counting, (row) => (row.funding === fund ? row.amount_minor : 0));
    expect([of('owner'), of('apa')]).toEqual([paid_minor + committed_minor, apa_minor]);
  }

  // Months without a figure count as 0. If the series could not be had, `false` is compared with
  // the total and the test fails.
  const series = await bridge.b0250Series(mcId, year, { by: 'total', unit: 'month', basis: 'paid' });
  const whole = await bridge.b0250Dept(mcId, year, null, { basis: 'paid' });
  expect(series.ok && sumBy(series.view.total.paid_minor ?? [], (minor) => minor ?? 0)).toBe(totals.paid_minor);
  expect(whole.ok && brief(whole.report.totals)).toEqual(brief(totals));

  // The tool answers in JSON text and in whole units, while the report holds minor ones, hence the
  // division by 100. Only the three named totals are compared.
  const asked = record(JSON.parse((await runTool(await contextOf(mcId), 'budget_report', { year })).content));
  expect(record(asked.totals)).toMatchObject({
    budget: totals.budget_minor / 100,
    spent: totals.spent_minor / 100,
    committed: totals.committed_minor / 100,
  });

  // No payslip has been shared, so for wages the service knows only the bank's lines.
  const served = sandbox.network.budget.reportOf(AURELIA, year, { basis: 'paid' });
  // The paper's yearly total includes wages as the service knows them, so the service's figure for
  // `P01` is taken off before it is compared with the local lines without `P01`.
  const paper = await bridge.p3Report(mcId, year);
  const withoutCrew = (of: typeof lines = []) => sumBy(of, (line) => (line.head === 'P01' ? 0 : line.paid_minor));
  const crewPaid = served?.lines.find(({ head }) => head === 'P01')?.paid_minor ?? 0;
  expect(paper.ok && paper.data.sections.year.paid_minor - crewPaid).toBe(withoutCrew(lines));
  // Each line becomes its head, what is paid and what is owed. An empty array drops the wages from
  // the list. The order of the lines counts too, as the lists are compared as they stand.
  const money = (of: typeof lines = []) =>
    of.flatMap(({ head, paid_minor, committed_minor }) =>
      head === 'P01' ? [] : [[head, paid_minor, committed_minor]],
    );
  // If the service has no report, its list is empty, and this fails as soon as there is a local
  // line besides wages.
  expect(money(served?.lines)).toEqual(money(lines));
  // Handed back so that a test can also check the amounts themselves, and not only that the places
  // agree.
  return totals;
}

/**
 * Ends before June, so the figures of spring leave out the payments of the month in which the
 * first test starts.
 */
const SPRING = { from: '2026-01-01', to: '2026-05-31' };
const SECOND_QUARTER = { label: 'Q2 2026', from: '2026-04-01', to: '2026-06-30' };
const REPAIRS = 'Maintenance & repairs';

/**
 * What each place says of one figure, by the name of the place.
 */
type Told = Record<string, unknown>;

/**
 * Asks as the assistant would, through the tool, and parses the text that it answers with.
 */
async function ask({ mcId }: Company, tool: string, input: JsonRecord = {}): Promise<JsonRecord> {
  return record(JSON.parse((await runTool(await contextOf(mcId), tool, input)).content));
}

/** What the company's statement says of a period, on one line. */
async function statement({ mcId }: Company, { from, to }: typeof SPRING): Promise<string> {
  const accountHolder = { name: DEMO_COMPANIES.aurelia.name };
  const period = { from, to, rangeLabel: `${from} to ${to}` };
  const request = companyStatementRequest({ managedClientId: mcId, format: 'pdf', accountHolder, ...period });
  return wordsOf(await renderStatementHtml(request));
}

/** The first amount after these words. */
function amountAfter(words: string, label: RegExp): number {
  // Skips a sign and drops the commas, so "−4,300.00" is read as 4300. Where the label is not
  // found the answer is 0, which none of the expected figures is.
  const [, written = ''] = new RegExp(`${label.source}\\s+[−+]?([\\d,.]+)`).exec(words) ?? [];
  return Number(written.replaceAll(',', ''));
}

/**
 * Fails at once when there are no facts, so that the figures below need not allow for it.
 */
const chartsOf = ({ mcId }: Pick<Company, 'mcId'>) => {
  const facts = atOnce(chartFactsOf(mcId));
  if (!facts) throw new Error('no charts');
  return facts;
};

/** On 15 June, in euros: every place that tells the figure. */
const FIGURES: [figure: string, expected: number, places: (company: Company) => Promise<Told>][] = [
  [
    'paid of the year’s budget',
    5597.27,
    async (company) => {
      // The report gives minor units and the summary cents, so both are divided by 100. The tool
      // already answers in whole units.
      const { bridge, mcId } = company;
      const { companies } = await bridge.roleHomeFacts('fleet', { mcIds: [mcId] });
      // The home's sum is 17_267.27 here, and without the 11_670 still owed it is the 5597.27 of
      // the other places.
      return {
        report: ((await bridge.budget2Report(mcId, 2026))?.totals.spent_minor ?? 0) / 100,
        overview: ((await bridge.dashboardSummary(mcId)).budget?.spentCents ?? 0) / 100,
        // The home adds what is owed, and says so.
        home: sumBy(companies[0]?.budgets ?? [], ({ actualCents }) => actualCents) / 100 - 11_670,
        ask: record((await ask(company, 'budget_report')).totals).spent,
      };
    },
  ],
  [
    'still owed of it',
    11_670,
    async (company) => {
      const { bridge, mcId } = company;
      return {
        report: ((await bridge.budget2Report(mcId, 2026))?.totals.committed_minor ?? 0) / 100,
        overview: ((await bridge.dashboardSummary(mcId)).budget?.v2?.committedCents ?? 0) / 100,
        ask: record((await ask(company, 'budget_report')).totals).committed,
      };
    },
  ],
  [
    'paid for repairs until May',
    4300,
    async (company) => {
      // The tool and the charts know the category by its plain name, but the statement is HTML,
      // where its ampersand is written `&amp;`. The label for the statement therefore differs from
      // `REPAIRS`.
      const { from: date_from, to: date_to } = SPRING;
      const asked = await ask(company, 'aggregate', { group_by: ['category'], date_from, date_to });
      const spent = chartsOf(company).spend.filter(({ k, d }) => k === REPAIRS && d <= date_to);
      return {
        charts: sumBy(spent, ({ a }) => a),
        ask: records(asked.groups).find(({ category }) => category === REPAIRS)?.out,
        statement: amountAfter(await statement(company, SPRING), /Maintenance &amp; repairs/),
      };
    },
  ],
  [
    'paid in June',
    1420.5,
    async (company) => {
      const { bridge, mcId } = company;
      const june = { from: '2026-06-01', to: '2026-06-15' };
      // Gives no end date, since the clock stands at 15 June and nothing later is to be left out.
      const asked = await ask(company, 'aggregate', { group_by: ['category'], date_from: june.from });
      // Moves between her own accounts are no spending, and other currencies have sums of their
      // own. The home's rows are filtered by the same two rules below.
      const paid = records(asked.groups).filter((row) => row.currency === 'EUR' && row.category !== OWN);
      const { companies } = await bridge.roleHomeFacts('owner', { mcIds: [mcId], ranges: [june] });
      const moves = companies[0]?.txns.filter(({ dir, c, own, cat }) => {
        return dir === 'out' && c === 'EUR' && !isOwnMove({ category: cat, sameProfile: own });
      });
      // This summary covers all the companies, so hers is picked out by id.
      const all = (await bridge.overviewSummary()).clients.find(({ id }) => id === mcId);
      return {
        overview: (await bridge.dashboardSummary(mcId)).month?.outByCurrency.EUR,
        companies: all?.outByCcy.EUR,
        charts: sumBy(chartsOf(company).days, ({ d, c, out }) => (d >= june.from && c === 'EUR' ? out : 0)),
        home: sumBy(moves ?? [], ({ a }) => a),
        ask: sumBy(paid, (row) => Number(row.out)),
      };
    },
  ],
  [
    'held at the end of May',
    50_420.5,
    async (company) => {
      const { bridge, mcId, bank } = company;
      const { to } = SPRING;
      const { companies } = await bridge.roleHomeFacts('owner', { mcIds: [mcId] });
      // The days and the balances run in parallel, so the place of 31 May in one is its place in
      // the other. A missing day gives undefined, which does not pass for the figure.
      const { days = [], balance = {} } = companies[0]?.extra?.series ?? {};
      const words = await statement(company, SPRING);
      const accounts = await bridge.bankStoredAccounts(bank);
      const stats = await bridge.bankWalletStats(bank, { accounts: accounts.map(({ number }) => number) });
      // The tiles know only today's balance, so the net movements after May are taken off again.
      // For instance, 49_000 now with a net of −1420.50 since then means 50_420.50 at the end of
      // May.
      const since = stats.accounts.flatMap(({ daily }) => daily.filter(({ date }) => date > to));
      // The charts' series is asked for a single day and so has one value. The statement gives
      // each account its own amount, and the two are added.
      return {
        charts: cashSeries(chartsOf(company), 'EUR', to, to).values[0],
        home: balance.EUR?.[days.indexOf(to)],
        tiles: sumBy(accounts, ({ amount }) => amount ?? 0) - sumBy(since, ({ net }) => net),
        statement: amountAfter(words, /4001 2345 EUR/) + amountAfter(words, /4006 7890 EUR/),
      };
    },
  ],
  [
    'gross pay of May',
    9000,
    async (company) => {
      const { bridge, mcId } = company;
      // The first run is taken here, and also from the tool's answer, so May's must come first in
      // both lists. The payslips must add up to the total of their run.
      const [run] = await bridge.payrollRunsList(mcId);
      return {
        run: run?.totals.EUR?.gross,
        payslips: sumBy(run?.payslips ?? [], ({ gross }) => gross),
        ask: records((await ask(company, 'payroll_summary')).runs)[0]?.gross,
      };
    },
  ],
];

/** In July, when the homes and the Overview tell of the quarter that has ended. */
const VAT_FIGURES: typeof FIGURES = [
  [
    'comes back from Croatia',
    250,
    async (company) => {
      const { bridge, mcId } = company;
      // The home is given no dates and picks the quarter itself. The other places are asked for
      // the same one, apart from the overview, which also chooses for itself.
      const { from, to } = SECOND_QUARTER;
      const { companies } = await bridge.roleHomeFacts('owner', { mcIds: [mcId] });
      const asked = await ask(company, 'vat_summary', { date_from: from, date_to: to });
      const report = await bridge.invoiceVatSummary(mcId, from, to);
      return {
        run: (await glanceVatRun(mcId, from, to)).refunds[0]?.vat,
        report: report.filings.refunds[0]?.vat,
        overview: (await bridge.dashboardSummary(mcId)).vat?.refunds[0]?.vat,
        home: companies[0]?.vat?.refunds[0]?.vat,
        ask: records(asked.refunds)[0]?.vat,
      };
    },
  ],
  [
    'due on what was sold',
    140.2,
    async ({ bridge, mcId }) => {
      const { from, to } = SECOND_QUARTER;
      const answer = await bridge.invRead(mcId);
      // When the invoices cannot be read this is `false` or undefined, which then stands as the
      // invoice's answer and fails the comparison.
      const sold = answer.ok && answer.list?.items[0];
      const { rows } = await bridge.invoiceVatSummary(mcId, from, to);
      const [french] = (await glanceVatRun(mcId, from, to)).returns;
      // The tax is what the total has above the subtotal: a difference of 14_020 minor units gives
      // 140.2.
      return {
        invoice: sold && (sold.total_minor - sold.sub_total_minor) / 100,
        run: french?.lines.find(({ code }) => code === 'OUT_SALES')?.vat,
        report: sumBy(rows, ({ bucket, filed }) => (bucket === 'output' ? (filed?.due ?? 0) : 0)),
      };
    },
  ],
];

/**
 * Collects all the answers before it compares, so that one failure shows each figure and place
 * that is off, and not just the first.
 */
async function expectOneFigure(company: Company, figures: typeof FIGURES): Promise<void> {
  const told: Told = {};
  for (const [figure, , places] of figures) told[figure] = await places(company);
  // The expected side takes its places from the answers. A place that answers undefined still has
  // its key, so it is held to the figure and fails.
  expect(told).toEqual(
    Object.fromEntries(figures.map(([figure, amount]) => [figure, everywhere(told[figure], amount)])),
  );
}

/**
 * Gives the same places with one figure for all: `{ report: 1, ask: 2 }` with 5 becomes `{ report:
 * 5, ask: 5 }`.
 */
const everywhere = (places: unknown, figure: unknown) =>
  Object.fromEntries(Object.keys(record(places)).map((place) => [place, figure]));

// Checks first that the places agree year by year, then the amounts on 15 June, and last the VAT
// once its quarter is over.
test('every screen, paper and answer tells the same of one company', async () => {
  const company = await startWholeCompany({});
  const { bridge, mcId, clock } = company;
  for (const year of YEARS) await expectOneStory(company, year);
  const paidIn = await Promise.all(YEARS.map(async (year) => (await bridge.budget2Report(mcId, year))?.totals));
  // Pairs of paid and owed, in the order of `YEARS`. The paid sum of 2026 is 559_727, the 5597.27
  // of `FIGURES`, and what is owed comes to its 11_670.
  expect(paidIn.map((totals) => [totals?.paid_minor, totals?.committed_minor])).toEqual([
    [DECEMBERS_PAY, 0],
    // The yard less what it gave back, half a bill, the bunker in euros, the agent, and two markets.
    [350_000 + 30_000 + 63_177 + 100_000 + 12_050 + 4500, DECEMBERS_PAY + 120_000 + 60_000 + 2000],
    [0, 2000],
  ]);
  // Has to run before the clock moves, as these figures hold for 15 June only.
  await expectOneFigure(company, FIGURES);

  await bridge.invRead(mcId);
  // From 15 June to 5 July, by when the second quarter has ended.
  await clock.jump(20 * DAY_MS);
  const due = await netDueByPlace(mcId, SECOND_QUARTER, ['FR']);
  // Each place must give France alone, with the net figure, which is lower than the 140.2 due on
  // sales.
  expect(due).toEqual(everywhere(due, { FR: 20.2 }));
  await expectOneFigure(company, VAT_FIGURES);
});

// The same company with another start of the year and another currency, so that neither January
// nor the euro can be taken for granted.
test('so they do of a year from April in pounds, whose crew is paid in euros', async () => {
  const core = await startWholeCompany({ start_month: 4, currency: 'GBP' });
  const paid: number[] = [];
  // The years run one after another, which keeps `paid` in the order of `YEARS`.
  for (const year of YEARS) paid.push((await expectOneStory(core, year)).paid_minor);
  // December’s wages and March’s yard lie in the year from April 2025.
  expect(paid).toEqual([824_741 + 338_000, 136_379, 0]);
  // In February her year still runs, wherever it is told.
  await core.clock.jump(240 * DAY_MS);
  // The clock now stands at 10 February 2027. A calendar year would be 2027, but the budget year
  // that began in April 2026 lasts until 31 March.
  const { bridge, mcId } = core;
  const { companies } = await bridge.roleHomeFacts('fleet', { mcIds: [mcId] });
  expect((await bridge.dashboardSummary(mcId)).budget).toMatchObject({ fiscalYear: 2026, spentCents: 136_379 });
  expect(await ask(core, 'budget_report')).toMatchObject({
    year: 2026,
    period: ['2026-04-01', '2027-03-31'],
    totals: { spent: 1363.79 },
  });
  // The home adds what is owed to what is paid, so its sum must lie above the 136_379 paid.
  expect(sumBy(companies[0]?.budgets ?? [], ({ actualCents }) => actualCents)).toBeGreaterThan(136_379);
  expect(await bridge.budget2State(mcId)).toMatchObject({ currentFy: 2026 });
  const wages = (await core.bridge.budget2Report(core.mcId, 2026))?.lines.find(({ head }) => head === 'P01');
  // The wages still owed are told in pence, as the budget is in pounds although the crew is paid
  // in euros.
  expect(wages?.committed_minor).toBe(845_820);
});

/**
 * Turns a direction into the word used for comparison. A line that a place does not show is looked
 * up as `neutral` and so becomes "nothing".
 */
const WAYS = { in: 'received', out: 'spent', neutral: 'nothing' };

test('each kind of bank line is the same thing everywhere', async () => {
  // Only `P09` has a budget, of 10_000 in whole units, so spending of other kinds has no line of
  // its own to land on.
  const core = await startWithBudget({ P09: { annual_minor: 1_000_000 } }, APPROVED);
  const { bridge, mcId, sandbox } = core;
  const lines = await addLineOfEachKind(core);
  const period = { from: '2026-01-01', to: '2026-06-15' };

  const charts = chartsOf(core);
  const { companies } = await bridge.roleHomeFacts('owner', { mcIds: [mcId], ranges: [period] });
  const asked = new Map<string, AskRow>();
  // Own moves are asked for expressly, because a line must be found here before it can be told as
  // "own". The key joins bank and transfer, as `txnKey` does below.
  await rowsFor(await contextOf(mcId), { ownFunds: 'include' }, (row) => asked.set(row.key, row));
  const placements = (await yearAsItStands(mcId, 2026))?.placements ?? [];
  const accountHolder = { name: DEMO_COMPANIES.aurelia.name };
  // The CSV is used because it has one row for each bank line, which the check below can find by
  // the transfer's id.
  const paper = { managedClientId: mcId, format: 'csv', accountHolder, ...period, rangeLabel: 'spring' } as const;
  const { artifact } = await core.clock.run(buildDocument(companyStatementRequest(paper)));
  const written = artifact.kind === 'csv' ? artifact.text : '';

  const told = lines.map(({ kind, counts, mcId: bank, txn }) => {
    const [id, size] = [String(txn.id), Math.abs(txn.amount)];
    // The charts hold sums by day, bank and currency and no single lines, so a line can only be
    // judged by its day. Two kinds on the same day in the same account would be told as one.
    const day = charts.days.find(({ d, b, c }) => d === txn.date && b === String(bank) && c === txn.currency);
    // The home's rows are matched by date, size and direction, and the size has no sign, hence the
    // absolute amount.
    const home = companies[0]?.txns.find(({ d, a, dir }) => d === txn.date && a === size && dir === txn.direction);
    const row = asked.get(txnKey(bank, id));
    // Looks for the id in the last column but one, with "Yes" or nothing after it. A row without
    // "Yes" matches but leaves `own` undefined. No match at all means that the statement leaves
    // the line out.
    const [isWritten, own] = new RegExp(`,${id},(Yes)?\\r?\\n`).exec(written) ?? [];
    const placed = placements.find(({ m }) => m.open?.transferId === id);
    // Money received has no place in this budget unless it is a refund, so other incoming lines
    // get no `budget` key at all.
    const isBudgeted = txn.direction === 'out' || counts === 'given back';
    // A day that the charts have with neither income nor spending is told as "own", and a day that
    // they lack as "nothing".
    return {
      kind,
      charts: day ? (day.in > 0 ? 'received' : day.out > 0 ? 'spent' : 'own') : 'nothing',
      home: isOwnMove({ category: home?.cat, sameProfile: home?.own }) ? 'own' : WAYS[home?.dir ?? 'neutral'],
      ask: row && isOwnMove(row) ? 'own' : WAYS[row?.direction ?? 'neutral'],
      statement: own ? 'own' : WAYS[isWritten ? txn.direction : 'neutral'],
      ...(isBudgeted && {
        budget: placed ? (placed.global === 'excluded' ? 'own' : (placed.m.move ?? 'spent')) : 'nothing',
      }),
    };
  });
  const expected = lines.map(({ kind, counts }, index) => {
    const isBack = counts === 'given back';
    // This overwrites `kind` as well, as it is a key like the others, so the real one must be put
    // back after the spread.
    const places = everywhere(told[index], isBack ? 'received' : counts);
    // Money given back is income to all the places but the budget, which files it as a refund
    // against what was spent.
    return { ...places, kind, ...(isBack && { budget: 'refund_in' }) };
  });
  expect(told).toEqual(expected);

  const sumOf = (wanted: string) => sumBy(lines, ({ counts, txn }) => (counts === wanted ? Math.abs(txn.amount) : 0));
  // The flow and the budget treat refunds differently. With 500 spent and 50 given back, the flow
  // has 500 going out and the 50 among what came in, while the budget has 450 spent.
  const [spent, back] = [sumOf('spent'), sumOf('given back')];
  const flow = atOnce(flowSince(scopeIds(mcId), period.from));
  expect(flow).toEqual({ inByCcy: { EUR: sumOf('received') + back }, outByCcy: { EUR: spent } });
  const { byCat } = await aggregateSpend(mcId, { fiscalYear: 2026, startMonth: 1 }, 'EUR');
  // The monthly sums are in minor units and are not lowered by refunds, so they match `spent`
  // alone.
  expect(sumBy([...byCat.values()], ({ monthly }) => sum(monthly)) / 100).toBe(spent);
  expect(sumBy(charts.spend, ({ a }) => a)).toBe(spent);
  const served = sandbox.network.budget.reportOf(AURELIA, 2026, { basis: 'paid' });
  const report = await bridge.budget2Report(mcId, 2026, { basis: 'paid' });
  // Three totals are added because spending without a budget line stands outside `paid_minor`. A
  // missing report gives null, which cannot match.
  const paid = [served?.totals, report?.totals].map((totals) =>
    totals ? totals.paid_minor + totals.unbudgeted_minor + totals.unaccounted_minor : null,
  );
  expect(paid).toEqual([(spent - back) * 100, (spent - back) * 100]);
  // The rule for own moves exists twice, as SQL and as a function, and a change to one must be
  // made to the other. All stored transactions are put to both.
  const marked = sql<{ data: string; isOwn: number | null }>(
    `SELECT data, ${MARKED_OWN} AS isOwn FROM bank_transactions`,
  );
  // The SQL may answer null or 0 for "no", and `Boolean` makes both false. The row's data is the
  // message, so a failure shows which transaction the two rules disagree on.
  for (const { data, isOwn } of marked.all()) expect(Boolean(isOwn), data).toBe(isOwnMove(JSON.parse(data)));
});
