/*
 * Runs the budget views end to end through the bridge: a small plan and a year of entries go into
 * the sandbox's log, a sync brings them to this Mac, and the answers are compared with figures
 * that can be added up by hand. Tests built on start() hold the plan, so their views are worked
 * out here. Two others sign in with fewer rights and look at what the service gives, online and
 * then from the kept copy.
 */
import { expect, test } from 'vitest';
import { sql } from '#core/store/db';
import { DEMO_PEOPLE } from '#sandbox/demo/people';
import type { Sandbox } from '#sandbox/sandbox';
import type { LineBody } from '#shared/budget/plan/records';
import type { SeriesQuery } from '#shared/budget/series/view';
import { sum } from '#shared/collections';
import { HOUR_MS } from '#shared/days';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { logForAurelia, logPlan, startWithBudget } from '#testing/fixtures/budget';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';

/**
 * In minor units the year comes to 1,000,000 + 1,200,000 + 240,000 = 2,440,000. P09 and O01 belong
 * to engineering and O06 to interior, and the budgets expected further down are sums over these
 * lines.
 */
const LINES = {
  P09: { method: 'dated', dated: [{ month: '2026-06', day: 20, amount_minor: 1_000_000 }] },
  O01: { annual_minor: 1_200_000 },
  O06: { annual_minor: 240_000, match: { keywords: ['flowers'] } },
} satisfies Record<string, Partial<LineBody>>;

const REPAIRS = 'Maintenance & repairs';

/**
 * Takes the amount as a positive number and logs it as money going out. The id is also the text of
 * the move, which is how 'flowers' meets the keyword of O06.
 */
function spend(sandbox: Sandbox, id: string, date: string, minor: number, more: object): void {
  logForAurelia(sandbox, 'cash.move', `qz:cash:${id}`, {
    kind: 'expense',
    amount_minor: -minor,
    date,
    what: id,
    ...more,
  });
}

/**
 * The amount is in minor units although it is written as a string. The bills share one issue date,
 * so they fall on the same day.
 */
function bill(sandbox: Sandbox, id: string, state: string, minor: number, category: string | null): void {
  const money = { amount: String(minor), currency: 'EUR', issue_date: '2026-06-10', invoice_number: `INV-${id}` };
  logForAurelia(sandbox, 'bill', `qz:bill:${id}`, { state, money, payee: { name: 'Yard' }, budget: { category } });
}

function fillYear(sandbox: Sandbox): void {
  const charter = { kind: 'charter', starts_on: '2026-05-01', ends_on: '2026-05-08', guests: 8 };
  logForAurelia(sandbox, 'rec.period', 'qz:rec:may', charter);
  spend(sandbox, 'winter diesel', '2026-02-03', 30_000, { category: 'Fuel & bunkering' });
  // A box of the guests' money. Diesel paid from it has the same category as the winter diesel,
  // but it is counted apart, under apa, and takes nothing from the budget.
  logForAurelia(sandbox, 'cash.box', 'qz:box:guests', { name: 'APA', kind: 'charter_apa' });
  const fromGuests = { category: 'Fuel & bunkering', box: 'qz:box:guests' };
  spend(sandbox, 'charter diesel', '2026-05-02', 70_000, fromGuests);
  spend(sandbox, 'flowers', '2026-06-11', 4_000, {});
  // Of the approved 100,000 the deposit pays 40,000, so 60,000 stays committed. Bill 2 is still to
  // be reviewed, so its 25,000 is awaiting and not committed.
  bill(sandbox, '1', 'approved', 100_000, REPAIRS);
  spend(sandbox, 'deposit', '2026-06-12', 40_000, { bill: '1' });
  bill(sandbox, '2', 'to_review', 25_000, REPAIRS);
  // Without a category the bill names no line, so the payment that settles it lands in unbudgeted.
  bill(sandbox, '3', 'paid', 100_000, null);
  spend(sandbox, 'unplaced', '2026-06-12', 100_000, { bill: '3' });
}

function answered<Answer extends { ok: boolean }>(answer: Answer): Extract<Answer, { ok: true }> {
  // The matcher comes first, so that a refusal is printed when a test fails; the cast then tells
  // the type checker what was proved.
  expect(answer).toMatchObject({ ok: true });
  return answer as Extract<Answer, { ok: true }>;
}

/**
 * The entries are in the sandbox's log before the sync, so the Mac has them when a test begins.
 * The added series() expects success; a test of a refusal must call the bridge itself.
 */
async function start() {
  const core = await startWithBudget(LINES);
  fillYear(core.sandbox);
  await core.sync();
  const series = async (query: SeriesQuery) => answered(await core.bridge.b0250Series(core.mcId, 2026, query));
  return Object.assign(core, { series });
}

const totalOf = (column: (number | null)[]) => sum(column.map((figure) => figure ?? 0));

test('a series adds up to the report, on either basis and in a season, and keeps other money apart', async () => {
  const { bridge, mcId, series } = await start();
  for (const options of [{}, { basis: 'incurred' }, { season: 'off' }] as const) {
    const { total } = (await series(options)).view;
    expect((await bridge.budget2Report(mcId, 2026, options))?.totals).toMatchObject({
      budget_minor: totalOf(total.plan_minor),
      spent_minor: totalOf(total.paid_minor),
      committed_minor: totalOf(total.committed_minor),
    });
  }
  const { view, days, source } = await series({ season: 'season:Med' });
  expect([view.plan.season, view.window.unit, days, source]).toEqual(['all', 'month', null, 'mac']);
  // Months count from 0: index 4 is May with the charter diesel, and index 5 is June with the
  // payment of bill 3.
  expect([view.apart.apa.paid_minor[4], view.apart.unbudgeted.paid_minor[5]]).toEqual([70_000, 100_000]);
  expect(view.bands).toMatchObject([{ kind: 'charter', status: 'planned', guests: 8, name: null }]);
  const interior = (await series({ dept: 'interior', by: 'head' })).view;
  expect([interior.series.map(({ key }) => key), totalOf(interior.apart.unbudgeted.paid_minor)]).toEqual([['O06'], 0]);
});

test('the days of a window list what was paid, committed and waiting, and a dated item keeps its day', async () => {
  const { series } = await start();
  const { view, days } = await series({
    from: '2026-06-10',
    to: '2026-06-20',
    days: true,
    dept: 'engineering',
    by: 'head',
  });
  // Bill 1 shows on its issue date what the deposit left open, 100,000 - 40,000, while the deposit
  // stands on its own day. The flowers of 11 June are interior's and stay out.
  expect(days?.map((row) => [row.on, row.what, row.paid_minor, row.committed_minor, row.awaiting_minor])).toEqual([
    ['2026-06-10', 'Yard · INV-1', 0, 60_000, 0],
    ['2026-06-10', 'Yard · INV-2', 0, 0, 25_000],
    ['2026-06-12', 'deposit', 40_000, 0, 0],
  ]);
  // The window ends on 20 June, so the dated item falls whole into the last bucket. The running
  // total starts at 30,000, the winter diesel, since the 70,000 of charter diesel was guests'
  // money.
  expect([view.series[0]?.plan_minor.at(-1), view.cumulative.start_paid_minor]).toEqual([1_000_000, 30_000]);
});

test('a window runs on into next year’s plan, shows the approval, and is refused when it cannot be drawn', async () => {
  const { bridge, mcId, sandbox, sync, series } = await start();
  logPlan(sandbox, { O01: { annual_minor: 2_400_000 } }, { fiscal_year: 2027 });
  sandbox.network.budget.as(AURELIA, 2026, DEMO_PEOPLE.captain.uid).propose();
  sandbox.network.budget.ownersPhone(AURELIA, 2026).approve();
  await sync();
  const { total, buckets, markers } = (await series({ from: '2026-06-01', to: '2027-01-31' })).view;
  // January 2027 gets a twelfth of the later plan, 2,400,000 / 12 = 200,000. Its committed figure
  // is null, which is not the same as 0.
  expect([total.plan_minor.at(-1), total.committed_minor.at(-1), buckets.at(-1)?.plan_state]).toEqual([
    200_000,
    null,
    'proposed',
  ]);
  expect(markers).toMatchObject([{ kind: 'approved', on: '2026-06-15', version: 1 }]);
  // A window may not start before the fiscal year, not even by a day. Day bars without dates would
  // span the whole year, far over 92 days. An unknown grouping is refused with the name of its
  // field.
  for (const [query, error] of [
    [{ from: '2025-12-31' }, 'window'],
    [{ unit: 'day' }, 'day bars need a window of 92 days or less'],
    [{ by: 'colour' }, 'by'],
  ] as const) {
    expect(await bridge.b0250Series(mcId, 2026, query)).toEqual({ ok: false, code: 2889, error });
  }
});

test('next year’s plan is in no figure while it is in another currency', async () => {
  const { sandbox, sync, series } = await start();
  logPlan(sandbox, { O01: { annual_minor: 2_400_000 } }, { fiscal_year: 2027, currency: 'USD' });
  await sync();
  const { total, words } = (await series({ from: '2026-12-01', to: '2027-01-31' })).view;
  // In the currency of this year's plan, January would show 200,000. Nothing is converted: the
  // figure is null and the words say why.
  expect([total.plan_minor.at(-1), words.no_plan]).toEqual([null, 'Plan in USD']);
});

test('the departments have cards with their booked jobs, and their lines the latest movements', async () => {
  const { bridge, mcId, ids, sandbox, sync } = await start();
  const job = { head: 'P09', status: 'scheduled', estimate: { current_minor: 90_000 } };
  logForAurelia(sandbox, 'rec.maint', 'qz:rec:0b1f6a52-3c0e-4d5a-9a51-6f2f0c1d7e33', { body: job });
  await sync();
  // 'bosun' is not taken as a department, so the cards are answered. Engineering has 2,200,000
  // less 30,000 diesel, 40,000 deposit and 60,000 committed, which leaves 2,070,000. The booked
  // 90,000 stands beside that and is not taken off.
  expect(answered(await bridge.b0250Dept(mcId, 2026, 'bosun')).departments).toEqual([
    {
      dept: 'engineering',
      heads: ['P09', 'O01'],
      budget_minor: 2_200_000,
      left_minor: 2_070_000,
      booked_minor: 90_000,
    },
    { dept: 'interior', heads: ['O06'], budget_minor: 240_000, left_minor: 236_000, booked_minor: 0 },
  ]);
  expect(await bridge.b0250Dept(mcId, 2026, 'interior')).toMatchObject({
    report: { totals: { budget_minor: 240_000, paid_minor: 4_000, unbudgeted_minor: 0 } },
    movements: [{ what: 'flowers', head: 'O06' }],
    departments: null,
  });
  const latest = answered(await bridge.b0250MovementsOf(mcId, 2026, [ids.O01, ids.P09], 3));
  // The total counts all five movements though 3 rows are asked for. The newest come first: the
  // deposit of 12 June, then the two bills of 10 June.
  expect([latest.total, latest.rows.map((row) => row.amount_minor)]).toEqual([5, [40_000, 60_000, 25_000]]);
  // A negative limit still gives one row, here the newest of O01, the charter diesel.
  expect(answered(await bridge.b0250MovementsOf(mcId, 2026, [ids.O01], -5)).rows).toMatchObject([{ funding: 'apa' }]);
  expect(await bridge.b0250Dept(mcId, 2030, null)).toMatchObject({ code: 2878 });
});

test('Sofia reads Interior from the service, and offline from the kept copy, but nothing else', async () => {
  const core = await startSignedIn({
    as: 'crew',
    companies: ['aurelia'],
    prepare(world) {
      world.network.budgetPilot.turnOn(AURELIA);
      logPlan(world, LINES);
      fillYear(world);
    },
  });
  const { bridge, mcId, sandbox, clock } = core;
  await clock.run(bridge.syncLogNow(null));
  expect(await bridge.budget2State(mcId)).toMatchObject({ on: true, years: [] });
  const first = answered(await bridge.b0250Dept(mcId, 2026, 'interior'));
  // Nothing of other departments shows through: one line, an awaiting sum of 0 although bill 2
  // waits with 25,000, and no unbudgeted rows although bill 3 has no line.
  expect(first).toMatchObject({
    source: 'server',
    report: { lines: [{ head: 'O06' }], totals: { budget_minor: 240_000, awaiting_approval_minor: 0 }, unbudgeted: [] },
    movements_total: 1,
  });
  expect(await bridge.b0250Series(mcId, 2026, { dept: 'interior', days: true })).toMatchObject({
    source: 'server',
    days: null,
  });
  expect(await bridge.b0250Dept(mcId, 2026, 'engineering')).toMatchObject({ code: 2179 });
  expect(await bridge.b0250Dept(mcId, 2026, null)).toMatchObject({ code: 2095 });
  expect(await bridge.b0250Dept(mcId, 2031, 'interior')).toMatchObject({
    error: 'There is no budget for 2031 yet. The captain or the manager starts it.',
  });
  await expect(bridge.budget2Report(mcId, 2026)).rejects.toThrow();

  // An unchanged answer is not sent again, so the report keeps the time at which it was built.
  await clock.advance(HOUR_MS);
  const confirmed = answered(await bridge.b0250Dept(mcId, 2026, 'interior'));
  expect([confirmed.report, confirmed.at === first.at]).toEqual([first.report, false]);
  await clock.advance(HOUR_MS);
  sandbox.setOffline(true);
  expect(await bridge.b0250Dept(mcId, 2026, 'interior')).toEqual({ ...confirmed, offline: true });
  // This season was not asked for while online, so there is no kept answer to fall back on.
  expect(await bridge.b0250Dept(mcId, 2026, 'interior', { season: 'off' })).toMatchObject({ ok: false, code: null });

  // The same computer, where a colleague of another department has signed in.
  sandbox.setOffline(false);
  await signIn(core, sandbox, 'chef');
  sandbox.setOffline(true);
  // What was kept for the first person must not be shown to the second. Offline, the kept copy is
  // the one possible source, so a refusal proves that it was withheld.
  expect(await bridge.b0250Dept(mcId, 2026, 'interior')).toMatchObject({ ok: false, code: null });
});

test('whoever sees the budget but no payments reads what was spent as the others do, also offline', async () => {
  let flowers = '';
  const core = await startSignedIn({
    as: 'captain',
    companies: ['aurelia'],
    prepare(world) {
      world.network.budgetPilot.turnOn(AURELIA);
      flowers = logPlan(world, LINES).O06;
      fillYear(world);
      for (const [payee, category] of Object.entries({ yard: REPAIRS, surgeon: null })) {
        const data = bankTransaction({ id: payee, amount: -500, partnerName: payee });
        logForAurelia(world, 'txn', `qz:txn:${payee}`, { transfer_id: data.id, data, category });
      }
      const captain = world.network.directory.membership(DEMO_PEOPLE.captain, AURELIA);
      // Without this ability the Mac cannot count the payments itself, so what was spent has to
      // come from the service.
      captain.abilities = captain.abilities.filter((ability) => ability !== 'txn.read');
    },
  });
  const { bridge, mcId, sandbox, clock } = core;
  await clock.run(bridge.syncLogNow(null));
  const spent = sandbox.network.budget.reportOf(AURELIA, 2026, {})?.totals.spent_minor;
  expect(spent).toBe(224_000);
  // The online round runs first, since the offline one relies on the answers it leaves behind. In
  // both, the report, the dashboard, the department view and the series must give the service's
  // own sum.
  for (const isOffline of [false, true]) {
    sandbox.setOffline(isOffline);
    expect({
      report: (await bridge.budget2Report(mcId, 2026))?.totals.spent_minor,
      overview: (await bridge.dashboardSummary(mcId)).budget?.spentCents,
      whole: answered(await bridge.b0250Dept(mcId, 2026, null)).report.totals.spent_minor,
      series: totalOf(answered(await bridge.b0250Series(mcId, 2026, {})).view.total.paid_minor),
    }).toEqual({ report: spent, overview: spent, whole: spent, series: spent });
  }

  // What is budgeted is this Mac's own.
  await bridge.budget2SaveLine(mcId, 2026, flowers, { annual_minor: 300_000 }, null);
  // Still offline, O06 goes from 240,000 to 300,000, which makes the budget 2,500,000, while what
  // was spent stays the service's figure.
  expect(await bridge.budget2Report(mcId, 2026)).toMatchObject({
    totals: { budget_minor: 2_500_000, spent_minor: spent },
    unbudgeted: [{ what: 'A payment' }],
  });
});

test('the facts suggest last year’s outturn, outlive a failed read of the versions, and show offline', async () => {
  const { bridge, mcId, sandbox } = await start();
  const next = logPlan(sandbox, { O06: {}, P04: { source: 'contract', annual_minor: 5 } }, { fiscal_year: 2027 });
  // O06 is the last line of the report. What it is projected to reach in 2026 becomes the
  // suggestion for the same line in 2027.
  const outturn = (await bridge.budget2Report(mcId, 2026))?.lines.at(-1)?.projected_minor;
  sandbox.failNext('GET /versions', { status: 500 });
  expect(answered(await bridge.b0250Facts(mcId, 2027)).facts).toMatchObject({
    suggest: { [next.O06]: { from: 'last_year', suggested_minor: outturn, outturn: { fiscal_year: 2026 } } },
    locked_why: { [next.P04]: 'contract' },
    next_year: { fiscal_year: 2028, opens_on: '2026-01-01' },
    proposals: null,
    version_stamps: null,
  });
  const { facts } = answered(await bridge.b0250Facts(mcId, 2027));
  sandbox.setOffline(true);
  expect(await bridge.b0250Facts(mcId, 2027)).toEqual({ ok: true, facts: { ...facts, proposals: [], offline: true } });
});

test('owner trips are copied into a later draft once', async () => {
  const { bridge, mcId, sandbox, sync } = await start();
  logForAurelia(sandbox, 'rec.period', 'qz:rec:july', {
    kind: 'owner_trip',
    starts_on: '2026-07-04',
    ends_on: '2026-07-11',
  });
  logPlan(sandbox, {}, { fiscal_year: 2027 });
  // The second run finds the trip already copied and adds none.
  for (const copied of [1, 0]) expect(await bridge.b0250CopyCalendar(mcId, 2027, 2026)).toEqual({ ok: true, copied });
  await sync();
  // 4 July 2026 becomes 3 July 2027, which is 364 days or 52 whole weeks later, so the trip keeps
  // its weekday. The charter in May is not copied.
  expect(await bridge.b0250Periods(mcId, '2027-01-01', '2027-12-31')).toMatchObject([
    { body: { starts_on: '2027-07-03' } },
  ]);
});

test('the people are the company’s members, with the service’s or those last heard of where the owner is missing', async () => {
  const { bridge, mcId, sandbox } = await start();
  const { crew, owner } = DEMO_PEOPLE;
  expect((await bridge.b0250People(mcId))[owner.uid]?.name).toBe(owner.name);
  // Takes the owner out of this Mac's own records, so the name has to come from elsewhere. The
  // online round runs first and leaves what the offline round falls back on.
  sql("DELETE FROM records WHERE kind = 'membership' AND body LIKE ?").run(`%${owner.uid}%`);
  for (const isOffline of [false, true]) {
    sandbox.setOffline(isOffline);
    expect(await bridge.b0250People(mcId)).toMatchObject({
      [owner.uid]: { name: owner.name, role: 'owner' },
      [crew.uid]: { name: crew.name, role: 'crew', dept: 'interior', lead: true },
    });
  }
  expect(await bridge.b0250People(0)).toEqual({});
});
