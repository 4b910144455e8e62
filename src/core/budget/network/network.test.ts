/*
 * Checks the budget network code end to end: a signed-in core talks to a sandboxed service, and
 * each test compares what the core returns with the requests that service received. A test can
 * replace the next answer of a route, cut the connection or move the clock, so staleness and
 * retries are exact to the millisecond. Replaced answers are queued before the call that is to
 * meet them, and requests are counted after it. An empty request list is what proves that a
 * refusal was made on this Mac.
 */
import { expect, test } from 'vitest';
import { exchange, latestDay, toPlan } from '#core/store/exchange-rates';
import { DAY_MS, HOUR_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import { logForAurelia, logPlan, startWithBudget } from '#testing/fixtures/budget';
import { type SignedInCore, signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { pendingEntries } from '../store';
import { approve, knownTimeZone, moveKey, propose, rates, revise, serverReport } from './client';
import { askPilot, pilotOn, pilotStale } from './pilot';
import { refresh, refreshAfterSync } from './rates';
import { getEtag } from './transport';

const MOVE = { from: 'a', to: 'b', amount_minor: 5000, reason: 'Engine' };

/**
 * `failNext` replaces the next answer whatever its status, so a success goes through it too. The
 * payload sits under `data`; null stands for a success that carries nothing, as in the move test.
 */
function answerNext({ sandbox }: SignedInCore, route: string, data: unknown): void {
  sandbox.failNext(route, { status: 200, body: { data } });
}

/**
 * `code` goes in after the spread, so an `innererror` in `error` cannot displace it. Null stands
 * for a failure that names no code of the service, such as a plain 502.
 */
function refuseNext({ sandbox }: SignedInCore, route: string, status: number, code: number | null, error = {}): void {
  sandbox.failNext(route, { status, body: { error: { ...error, innererror: { code } } } });
}

test('without the switch nothing is asked, and nothing can be changed', async () => {
  const { bridge, mcId, sandbox } = await startSignedIn({ companies: ['aurelia'] });
  expect(await bridge.budget2State(mcId)).toMatchObject({
    ...{ on: false, kind: 'vessel', years: [], currentFy: 2026 },
    withoutBank: true,
  });
  expect(await serverReport(mcId, 2026)).toMatchObject({ ok: false, code: 2870 });
  expect(await bridge.budget2AddLine(mcId, 2026, 'P01')).toMatchObject({ ok: false, code: 2870 });
  expect(sandbox.requests('/budget/')).toEqual([]);
});

test('the pilot answer is shared, outlives an offline restart, and ends when the service says so', async () => {
  const core = await startWithBudget({});
  const { mcId, sandbox, clock } = core;
  sandbox.network.budget.timeZones.set(AURELIA, 'Pacific/Auckland');
  expect((await core.bridge.seatsState()).companies[mcId]?.budgetV2).toBe(true);
  // Counted first, since the set-up may have asked already. Both calls below then share one
  // request through `ask`, so the count grows by one and not two.
  const asked = sandbox.requests('/budget/2026').length;
  expect(await Promise.all([askPilot(mcId, 2026), askPilot(mcId, 2026)])).toEqual([true, true]);
  expect(sandbox.requests('/budget/2026')).toHaveLength(asked + 1);
  // An answer of "on" lasts six hours, and the limit itself still counts as fresh because
  // `isStale` compares with `>`. One millisecond more makes it stale.
  await clock.jump(6 * HOUR_MS);
  expect(pilotStale(mcId)).toBe(false);
  await clock.jump(1);
  expect(pilotStale(mcId)).toBe(true);

  // The restart drops what is held in memory, so the answer must come from the setting. It is
  // stale by now, but `pilotOn` does not look at age, and a question asked offline gives null,
  // which changes nothing.
  sandbox.setOffline(true);
  await core.restart();
  expect(await core.bridge.budget2State(mcId)).toMatchObject({ on: true, years: [2026] });
  expect(knownTimeZone(mcId)).toBe('Pacific/Auckland');
  sandbox.setOffline(false);
  // A single change refused with the "off" code leaves the pilot on here, because the company is
  // still on the service's list. It ends below, once the list has lost the company and the report
  // is read.
  refuseNext(core, '/revise', 403, 2870);
  await revise(mcId, 2026, 'Refit');
  expect(pilotOn(mcId)).toBe(true);
  sandbox.network.budgetPilot.companies.delete(AURELIA);
  await serverReport(mcId, 2026);
  expect(pilotOn(mcId)).toBe(false);
});

test('a refusal is one sentence', async () => {
  const core = await startWithBudget({});
  // A read passes on the service's own message. The same status and code on `revise`, among the
  // cases below, give a general sentence with the code instead.
  refuseNext(core, '/series', 422, 2889, { message: 'Own words' });
  expect(await getEtag(core.mcId, 'budget/2026/series', null)).toMatchObject({ error: 'Own words' });
  // Each case holds the status, the code, further error fields and the expected sentence.
  // `manager+second` must be spelled out as two people, and without a code the sentence falls back
  // to the HTTP status.
  const cases: [number, number | null, object, string][] = [
    [403, 2875, { details: { needs: 'captain' } }, 'Not yours to decide: it needs the captain'],
    [
      403,
      2875,
      { details: { needs: 'manager+second' } },
      'Not yours to decide: it needs the manager and a second approver',
    ],
    [422, 2889, { message: 'Own words' }, 'Tolvik Online refused it (2889)'],
    [403, 2930, {}, 'Confirm it with your payment key — Face ID, Touch ID or your passkey'],
    [502, null, {}, 'Tolvik Online answered 502'],
    [401, 2090, {}, 'Your sign-in has expired — sign in to Tolvik again.'],
  ];
  for (const [status, code, error, sentence] of cases) {
    refuseNext(core, '/revise', status, code, error);
    expect(await revise(core.mcId, 2026, 'Refit')).toMatchObject({ ok: false, code, error: sentence });
  }
});

test('only the lines that were seen are approved', async () => {
  const core = await startWithBudget({});
  // `approve` reads the plan before it sends anything and compares `lines_sha` with the
  // fingerprint the person saw. Another fingerprint ends in 2877 with no request to `/approve`.
  const plan = { lines_sha: 'a'.repeat(64), pending_version: '3' };
  answerNext(core, '/budget/2026', { plan });
  expect(await approve(core.mcId, 2026, 1, 'b'.repeat(64))).toMatchObject({ ok: false, code: 2877 });
  expect(core.sandbox.requests('/approve')).toEqual([]);
  answerNext(core, '/budget/2026', { plan });
  answerNext(core, '/approve', {});
  // The fingerprint matches regardless of case. What is sent comes from the plan just read: its
  // own lower-case `lines_sha`, and `pending_version` turned from the text '3' into the number 3.
  expect(await approve(core.mcId, 2026, 1, 'A'.repeat(64))).toEqual({ ok: true, status: 'approved', version: null });
  expect(core.sandbox.requests('/approve')[0]?.json).toEqual({ version: 3, fingerprint: plan.lines_sha });
});

test('the last edit reaches the service before the plan is proposed, or it is not proposed', async () => {
  const core = await startWithBudget({ P01: {} });
  const { bridge, mcId, ids, sandbox } = core;
  sandbox.setOffline(true);
  await bridge.budget2SaveLine(mcId, 2026, ids.P01, { annual_minor: 120_000 });
  expect(await propose(mcId, 2026, '')).toMatchObject({ ok: false, offline: true });
  sandbox.setOffline(false);
  // Holding the request freezes the moment at which the proposal arrives. `propose` cannot finish
  // until then, so it is not awaited; by that moment no entry may be pending and the service must
  // have revision 2 of the line.
  const proposal = sandbox.hold('/propose');
  void propose(mcId, 2026, '');
  await proposal.arrived;
  expect([pendingEntries(mcId), sandbox.network.log.current(AURELIA, ids.P01)?.rev]).toEqual([0, 2]);
});

test('nobody proposes a colleague’s draft in place of the one they saw', async () => {
  const { bridge, mcId, sandbox } = await startWithBudget({}, { fiscal_year: 2024, profile: { loa_cm: 4500 } });
  const { profile } = await bridge.budget2SeedStart(mcId, 2027);
  sandbox.setOffline(true);
  await bridge.budget2Seed(mcId, 2027, { from: 'market', profile });
  // Written at the service while this Mac is offline, so the draft seeded here does not know of
  // it. After the sync the colleague's line is the only one in the report.
  const { P01 } = logPlan(sandbox, { P01: { annual_minor: 120_000 } }, { fiscal_year: 2027 });
  sandbox.setOffline(false);
  expect(await bridge.budget2Propose(mcId, 2027)).toMatchObject({
    code: 2877,
    error: expect.stringMatching(/^A coll/),
  });
  expect(sandbox.requests('/propose')).toEqual([]);
  await bridge.syncLogNow(null);
  expect((await bridge.budget2Report(mcId, 2027))?.lines.map(({ qzid }) => qzid)).toEqual([P01]);
});

test('a move keeps its key for a second press and for the repeat after a lost connection', async () => {
  const core = await startWithBudget({});
  const { mcId, sandbox, clock } = core;
  sandbox.failNext('/moves', { status: 0 });
  answerNext(core, '/moves', null);
  const answer = await core.bridge.budget2Move(mcId, 2026, { ...MOVE, move: 'qz:rec:1234567' });
  // Spaces around the reason must not make a new key, or a second press would count as another
  // move. The lost request and its repeat carry this same key.
  const move = moveKey(mcId, 2026, { ...MOVE, reason: ' Engine ' });
  expect(answer).toMatchObject({ ok: true, state: 'asked', move });
  expect(sandbox.requests('/moves').map(({ json }) => json)).toEqual([1, 2].map(() => ({ ...MOVE, move })));
  // After 30 seconds the same details get a new key, so an equal move made later on purpose is a
  // move of its own.
  await clock.jump(30 * SECOND_MS);
  expect(moveKey(mcId, 2026, MOVE)).not.toBe(move);
});

test('the first figures of a new Mac wait for the rates', async () => {
  const { bridge, clock, mcId, sandbox } = await startSignedIn({
    companies: ['aurelia'],
    prepare: ({ network }) => network.budgetPilot.turnOn(AURELIA),
  });
  logPlan(sandbox, {});
  await clock.run(bridge.syncLogNow(null));
  await askPilot(mcId, 2026);
  // The sync has brought no rates. The report below has to wait for them, which `firstRates`
  // allows for up to ten seconds.
  expect(latestDay()).toBeNull();
  expect(await bridge.budget2Report(mcId, 2026)).not.toBeNull();
  expect(latestDay()).toBe('2026-06-15');
});

test('rates are fetched from the last kept day, at most hourly, and only sound ones are taken', async () => {
  const core = await startWithBudget({});
  const { mcId, sandbox, clock } = core;
  const asked = () => sandbox.requests('/budget/rates').map(({ query }) => [query.from, query.to]);
  // The first window is 400 days with today included: 2026-06-15 less 399 days is 2025-05-12.
  expect([asked(), latestDay()]).toEqual([[['2025-05-12', '2026-06-15']], '2026-06-15']);
  // 2026-06-14 is a Sunday, so Friday's table applies. Currency codes in lower case are accepted.
  expect(toPlan(10_000, 'usd', 'eur', '2026-06-14T09:00')?.[1]).toBe('2026-06-12');
  expect(exchange(10_000, 'USD', 'EUR', '2024-01-10')).toBeNull();
  expect(await refreshAfterSync()).toBe(false);
  await clock.jump(48 * HOUR_MS);
  expect(await refreshAfterSync()).toBe(true);
  expect(asked().at(-1)).toEqual(['2026-06-15', '2026-06-17']);
  // The last kept day is already past the given one, so nothing is asked. The call still sets
  // `lastTry`, which is why the clock has to move before the next fetch.
  expect(await refresh(mcId, '2026-06-16')).toBe(false);

  // A year that was planned long ago keeps its payments in other currencies.
  logPlan(sandbox, {}, { fiscal_year: 2024 });
  await core.sync();
  await clock.jump(MINUTE_MS);
  // One minute is enough here instead of an hour, since the 2024 plan needs days before the first
  // kept one. They are read backwards in windows of at most 400 days, and the last one is cut at
  // 2023-12-25, the first day needed.
  expect(await refreshAfterSync()).toBe(true);
  expect(asked().slice(-2)).toEqual([
    ['2024-04-07', '2025-05-11'],
    ['2023-12-25', '2024-04-06'],
  ]);
  expect(exchange(10_000, 'USD', 'EUR', '2024-01-10')).not.toBeNull();

  // The Mac lay in a drawer until the sign-in had expired, and for longer than one answer reaches back.
  await clock.jump(500 * DAY_MS);
  expect(await refreshAfterSync()).toBe(false);
  await signIn(core, sandbox);
  await clock.jump(MINUTE_MS);
  await clock.run(refreshAfterSync());
  // This day lies in the gap between the last table kept before the absence and the new 400-day
  // window. It is there only because `fetchMissing` starts `since` afresh and `fetchEarlier` then
  // reads back across the gap.
  expect(exchange(10_000, 'USD', 'EUR', '2026-08-10')).not.toBeNull();

  // The service may have no newer ones itself.
  await clock.jump(9 * DAY_MS);
  // An empty answer still counts as a fetch and renews its time. Otherwise the rates would go on
  // looking too old and be asked for every minute.
  answerNext(core, '/budget/rates', { tables: {} });
  expect(await refreshAfterSync()).toBe(true);
  await clock.jump(MINUTE_MS);
  expect(await refreshAfterSync()).toBe(false);

  // Only USD survives: zero, a decimal comma, a negative rate and a lower-case code are dropped
  // one by one. A table that is a list, or whose key is not a day, is dropped whole.
  const row = { USD: '1.10', GBP: '0.000', CHF: '1,1', NOK: '-11', sek: '11' };
  answerNext(core, '/budget/rates', { tables: { '2026-06-01': row, '2026-06-02': ['1.1'], June: row } });
  expect(await rates(mcId, '2026-06-01', '2026-06-02')).toEqual({
    ok: true,
    latest: null,
    tables: { '2026-06-01': { USD: '1.10' } },
  });
});

test('charter weeks show from the kept copy while the service is away, but not once the pilot is off', async () => {
  const core = await startWithBudget({});
  const weeks = () => core.bridge.budget2Charters(core.mcId, 2026);
  core.sandbox.failNext('/charters', { status: 0 });
  expect((await weeks()).error).toContain('they show once this Mac reaches it');
  // The service nests the period's fields in `body` and calls amounts `minor`; the result has them
  // flat and as `amount_minor`. The commission it leaves out comes back as 1500.
  const period = { qzid: 'week', body: { kind: 'charter' } };
  answerNext(core, '/charters', { charters: [{ period, week: { costs: [{ minor: 900 }] } }] });
  const { charters } = await weeks();
  expect(charters).toMatchObject([
    { period: { qzid: 'week', kind: 'charter' }, week: { commission_bp: 1500, costs: [{ amount_minor: 900 }] } },
  ]);
  core.sandbox.failNext('/charters', { status: 0 });
  expect(await weeks()).toMatchObject({ charters, from: { offline: true } });
  // A refusal is an answer, not a lost connection, so the copy that served a moment ago must not
  // show.
  refuseNext(core, '/charters', 404, 2870);
  expect(await weeks()).toMatchObject({ charters: [], error: 'Budget v2 is not switched on for this company yet' });
});

test('a charter booked for a year without a budget shows with its advance', async () => {
  const core = await startWithBudget({});
  const { bridge, mcId, sandbox } = core;
  const week = { kind: 'charter', starts_on: '2027-01-03', ends_on: '2027-01-10' };
  logForAurelia(sandbox, 'rec.period', 'qz:rec:january', week);
  logForAurelia(sandbox, 'rec.period', 'qz:rec:cancelled', { ...week, status: 'cancelled' });
  logForAurelia(sandbox, 'apa.charter', 'qz:apa:january', {
    period: 'qz:rec:january',
    state: 'open',
    received: [{ minor: 1_000_000 }],
  });
  await core.sync();
  // `toMatchObject` also compares the length of a list, so this single entry proves that the
  // cancelled week of the same dates is left out.
  const january = [{ period: { qzid: 'qz:rec:january' }, apa: { state: 'open', received_minor: 1_000_000 } }];
  expect((await bridge.budget2Charters(mcId, 2027)).charters).toMatchObject(january);
  sandbox.setOffline(true);
  expect((await bridge.budget2Charters(mcId, 2027)).charters).toMatchObject(january);
  expect((await bridge.budget2Charters(mcId, 2028)).charters).toEqual([]);
});
