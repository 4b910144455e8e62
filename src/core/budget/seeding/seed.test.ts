/*
 * Checks how a budget year is begun from the market, from last year or from the spending history,
 * by calls over the bridge against a sandboxed service. Many tests log an earlier plan with
 * `startWithBudget`, book spending with `pay`, move the clock where the time of year matters, and
 * then compare the figures of a draft, which is often `dry` so that nothing is stored. The tests
 * with two Macs share `beginTwice`, in which the order of syncing decides whose draft stands. Some
 * tests call `history` directly, to see what counts as spent before a draft is made from it.
 * Payments are given in whole units and drafts in minor ones, so 1000 paid shows up as 100_000.
 */
import { expect, test } from 'vitest';
import { setCategory, upsertTransactions } from '#core/ledger/transactions';
import { sql } from '#core/store/db';
import { exchange } from '#core/store/exchange-rates';
import { push } from '#core/sync/push';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { MED_SINGLE_BP } from '#shared/budget/engine/phasing';
import { rotate } from '#shared/budget/plan/patterns';
import type { Category } from '#shared/categories';
import { range } from '#shared/collections';
import { addMonths, localDay } from '#shared/days';
import { startDevice } from '#testing/device';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { logForAurelia, logPlan, startWithBudget } from '#testing/fixtures/budget';
import { insertRow } from '#testing/fixtures/store';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { moneyOf } from '../inputs';
import { reserveOf } from '../store';
import { placeByHand } from '../store/writers';
import { history } from './history';

/**
 * The amount is negated, so a positive one is money spent and a negative one is money that came
 * in. Calling it again with an id that was used before rewrites that transaction and adds no
 * second one, which some tests below rely on.
 */
function pay(mcId: number, id: string, date: string, amount: number, category: Category, partnerName = ''): void {
  upsertTransactions(mcId, [bankTransaction({ id, date, amount: -amount, partnerName })]);
  setCategory(mcId, id, category, 'manual');
}

test('a yacht’s draft is previewed, made once and reaches a second device', async () => {
  const core = await startWithBudget(
    {},
    { fiscal_year: 2024, profile: { loa_cm: 4500 }, use: { owner_days: 9, crew_days: 1, done: {} } },
  );
  const { bridge, mcId, clock } = core;
  const start = await bridge.budget2SeedStart(mcId, 2026);
  // The owner's days are taken over from the plan of 2024, but its single crew day is not.
  expect(start).toMatchObject({
    profile: { band: '40-50', hull: 'motor' },
    use: { owner_days: 9, crew_days: 4015 },
    hasPlan: false,
  });
  // The three parts make up the typical total: 2_000_000 + 604_000 + 196_000 = 2_800_000.
  expect((await bridge.budget2Market(start.profile, 2026)).preview).toMatchObject({
    total: { typ: 2_800_000 },
    owner_paid: 2_000_000,
    apa: 604_000,
    reserve: 196_000,
    cells: { P01: { tag: expect.any(String) } },
  });

  const ask = { profile: { ...start.profile, hull_value_minor: 500_000_000 }, from: 'market' };
  const dry = await bridge.budget2Seed(mcId, 2026, { ...ask, dry: true });
  // A dry run answers with a whole draft and yet leaves the year without a plan, so the real
  // requests below still find it free.
  expect([dry.ok, await bridge.budget2Plan(mcId, 2026)]).toEqual([true, null]);
  // Both requests are under way at once, and the year must still be begun just once: the second
  // gets a refusal and no second set of lines.
  const twice = await Promise.all([bridge.budget2Seed(mcId, 2026, ask), bridge.budget2Seed(mcId, 2026, ask)]);
  expect(twice).toMatchObject([{ ok: true }, { code: 2886 }]);
  // The reserve is asked for by company and not by year. A later draft with a hull value of 100
  // must leave the target as the first one set it, at 3_750_000, which is 0.75% of 500_000_000.
  await bridge.budget2Seed(mcId, 2027, { ...ask, profile: { ...ask.profile, hull_value_minor: 100 } });
  expect(reserveOf(mcId)?.body.target_annual_minor).toBe(3_750_000);

  await core.sync();
  const device = await startDevice(core);
  const { mcIdOf } = await signIn(device, core.sandbox);
  await clock.run(device.bridge.syncLogNow(null));
  const report = await device.bridge.budget2Report(mcIdOf('aurelia'), 2026);
  // The dry run's total is the yardstick, so this shows at once that the real draft equals its
  // preview and that the second device got all of it. Had the dry run failed, the expected value
  // would be `false`, which no total equals.
  expect(report?.totals.budget_minor).toBe(dry.ok && dry.result.totals.total_minor);

  await device.bridge.budget2State(mcIdOf('aurelia'));
  await bridge.budget2Seed(mcId, 2028, ask);
  await core.sync();
  // The other device has not read of that year yet.
  expect(await device.bridge.budget2Seed(mcIdOf('aurelia'), 2028, ask)).toMatchObject({ code: 2886 });
});

/** Two people begin 2027, the second of them offline, and then both Macs hear of each other. */
async function beginTwice(asks: (profile: object) => [first: object, second: object], whileOffline?: SecondMac) {
  const core = await startWithBudget({}, { fiscal_year: 2024, profile: { loa_cm: 4500 } });
  const device = await startDevice(core);
  const { mcIdOf } = await signIn(device, core.sandbox);
  const second = { bridge: device.bridge, mcId: mcIdOf('aurelia') };
  // The second Mac has to read the log and the budget's state while it is still online. After that
  // it begins 2027 without having heard of the first Mac's draft.
  await core.clock.run(device.bridge.syncLogNow(null));
  await device.bridge.budget2State(second.mcId);
  const { profile } = await core.bridge.budget2SeedStart(core.mcId, 2027);
  const [first, other] = asks(profile);
  await device.setConnection('offline');
  const made = await core.bridge.budget2Seed(core.mcId, 2027, first);
  const given = await device.bridge.budget2Seed(second.mcId, 2027, other);
  // A refused draft would make the tests that follow meaningless, so it ends them here. It also
  // narrows both answers to those that have a `result`.
  if (!made.ok || !given.ok) throw new Error('not begun');
  await whileOffline?.(second);
  // It takes three steps for both Macs to know the same: the first one sends and reads, the second
  // does so, and the first reads once more what the second has just sent.
  async function share(): Promise<void> {
    await core.sync();
    await core.clock.run(device.bridge.syncLogNow(null));
    await core.sync();
  }
  // The first Mac's draft has to be in the log before the second is back online. This order is
  // what makes `made` the draft that stands and `given` the one that gives way.
  await core.sync();
  await device.setConnection('online');
  await share();
  return { made: made.result, given: given.result, macs: [core, second], second, share };
}

type SecondMac = (mac: Pick<Awaited<ReturnType<typeof startWithBudget>>, 'bridge' | 'mcId'>) => Promise<unknown>;

test('a year that two people begin, one of them offline, has the lines of one draft', async () => {
  const { made, macs } = await beginTwice((profile) => [
    { from: 'market', profile: { ...profile, hull: 'sail' } },
    { from: 'market', profile: { ...profile, hull: 'sail', loa_cm: 3500, band: '30-40' } },
  ]);
  for (const { bridge, mcId } of macs) {
    const report = await bridge.budget2Report(mcId, 2027);
    // The two drafts are for yachts of different length, so lines mixed from both would show in
    // the sum even where their number happened to be right.
    expect(report?.totals.budget_minor).toBe(made.totals.total_minor);
    expect(report?.lines).toHaveLength(made.lines.length);
  }
});

test('a draft that came second gives way whole, and its person can send each of its lines again', async () => {
  const { given, macs, second, share } = await beginTwice((profile) => [
    { from: 'market', empty: true, profile },
    { from: 'market', profile },
  ]);
  const budgets = async () =>
    Promise.all(macs.map(async ({ bridge, mcId }) => (await bridge.budget2Report(mcId, 2027))?.totals.budget_minor));
  // The draft that stands is the empty one, so a budget of zero on both Macs means that not one
  // line of the second draft got in.
  expect(await budgets()).toEqual([0, 0]);
  const { lostEntries, pending } = await second.bridge.syncLogStatus();
  // One entry is for the plan itself and one for each of its lines. Nothing is left pending, so
  // the lines don't go out again by themselves: it is up to the person to send them.
  expect([lostEntries.length, pending]).toEqual([1 + given.lines.length, 0]);
  expect(lostEntries[0]).toMatchObject({ type: 'rec.budget', name: '2027', fields: [{ path: ['begun'] }] });
  const insurance = given.lines.find(({ body }) => body.head === 'P03')?.body;
  const lost = lostEntries.find(({ name }) => name === insurance?.name);
  // `stands` is null because the draft that won is empty and has no figure to set against this
  // one.
  expect(lost?.fields).toEqual([{ path: ['annual_minor'], yours: insurance?.annual_minor, stands: null }]);
  await second.bridge.syncLostAgain(lost?.id ?? 0);
  await share();
  // Just the one line was sent again, so the whole budget of the year is now that line's amount,
  // on both Macs.
  expect(await budgets()).toEqual([insurance?.annual_minor, insurance?.annual_minor]);
});

test('the lines of a draft wait until the service has taken its plan', async () => {
  const { bridge, mcId, sandbox } = await startWithBudget({}, { fiscal_year: 2024, profile: { loa_cm: 4500 } });
  const { profile } = await bridge.budget2SeedStart(mcId, 2027);
  // This plan for 2027 is put into the service's log without a sync, so the Mac begins the same
  // year unaware of it. The length of the log is taken afterwards, so that only what the Mac
  // itself sends could change it.
  logPlan(sandbox, {}, { fiscal_year: 2027 });
  const { length } = sandbox.network.log.entries(AURELIA);
  sandbox.failNext('/budget/2027', { status: 0 });
  expect(await bridge.budget2Seed(mcId, 2027, { from: 'market', profile })).toMatchObject({ ok: true });
  await push('a change');
  // The draft was accepted on the Mac, but its plan didn't get through. Had its lines gone out on
  // their own, they would appear here under the other plan for 2027, and the log would have grown.
  expect(await bridge.budget2Report(mcId, 2027)).toMatchObject({ lines: [] });
  expect(sandbox.network.log.entries(AURELIA)).toHaveLength(length);
});

test('a draft whose plan arrived without an answer is still its own after signing in again', async () => {
  const core = await startWithBudget({}, { fiscal_year: 2024, profile: { loa_cm: 4500 } });
  const { bridge, mcId, sandbox, clock } = core;
  const { profile } = await bridge.budget2SeedStart(mcId, 2027);
  const given = await bridge.budget2Seed(mcId, 2027, { from: 'market', profile });
  // The plan gets into the log, but the Mac never hears so. Signing out while offline then leaves
  // it no chance to find out before the next sign-in.
  sandbox.dropNext('/entries');
  await clock.run(push('a change'));
  sandbox.setOffline(true);
  await clock.run(bridge.sessionSignOut());
  sandbox.setOffline(false);
  await clock.run(signIn(core, sandbox));
  await core.sync();
  const report = await bridge.budget2Report(mcId, 2027);
  expect(report?.totals.budget_minor).toBe(given.ok && given.result.totals.total_minor);
  // If the Mac took its own plan in the log for somebody else's, the draft would give way and be
  // listed here, as happens to the second draft in the test of two Macs above.
  expect((await bridge.syncLogStatus()).lostEntries).toEqual([]);
});

test('a yacht’s lines can be typed into an empty draft, for which the market is not asked', async () => {
  const { bridge, mcId } = await startWithBudget({}, { fiscal_year: 2024 });
  const ask = { from: 'market', dry: true };
  // Without a length in the profile the market has nothing to go by and the draft is refused. The
  // same request with `empty` passes, as it needs no figures.
  expect(await bridge.budget2Seed(mcId, 2027, ask)).toMatchObject({ ok: false, code: 2881 });
  expect(await bridge.budget2Seed(mcId, 2027, { ...ask, empty: true })).toMatchObject({ result: { lines: [] } });
  await bridge.budget2Seed(mcId, 2027, { from: 'market', empty: true });
  expect(await bridge.budget2Propose(mcId, 2027)).toMatchObject({
    error: expect.stringMatching(/^This budget is empty/),
  });
});

test('a year follows the last one in its months, lines and currency, into which the market’s euros are converted', async () => {
  const lines = { P01: {}, P03: { annual_minor: 1_200_000, name: 'Hull policy' }, O01: {}, O02: {} };
  const approved = { start_month: 4, status: 'approved', approved_version: 1, profile: { loa_cm: 4500 } } as const;
  const { bridge, mcId, sandbox, sync } = await startWithBudget(lines, approved);
  async function nextYear() {
    const { profile, use, currency, history: spent } = await bridge.budget2SeedStart(mcId, 2027);
    const draft = await bridge.budget2Seed(mcId, 2027, { profile, use, from: 'blend', dry: true });
    if (!draft.ok) throw new Error(draft.error);
    const { plan, previous, rows } = draft.result;
    const of = (head: string) => rows.find((row) => row.head === head);
    return { currency, spent: spent?.spent_minor, plan, previous, of };
  }
  const euros = await nextYear();
  logPlan(sandbox, {}, { ...approved, currency: 'USD' });
  await sync();
  upsertTransactions(mcId, [bankTransaction({ id: 'policy', date: '2026-04-12', amount: -11_500, currency: 'USD' })]);
  setCategory(mcId, 'policy', 'Insurance', 'manual');
  const dollars = await nextYear();
  // The new year begins in April like the one before it, so the phasing is turned to start from
  // there as well.
  const fromApril = { start_month: 4, phasing_bp: rotate(MED_SINGLE_BP, 4) };
  expect([euros, dollars]).toMatchObject([
    { currency: 'EUR', plan: { body: { currency: 'EUR', ...fromApril } } },
    {
      currency: 'USD',
      spent: 1_150_000,
      plan: { body: { currency: 'USD', ...fromApril } },
      previous: { budget_minor: 1_200_000 },
    },
  ]);
  // This figure comes from last year's plan, which is in dollars already, so it stays at
  // 1_200_000. Converting it like the market's figures would change it.
  expect(dollars.of('P03')).toMatchObject({ name: 'Hull policy', from: 'last_year', draft_minor: 1_200_000 });
  const rate = exchange(1_000_000, 'EUR', 'USD', localDay()) ?? 0;
  for (const head of ['P01', 'O01', 'O02']) {
    // A head that is missing counts as 0, and the quotient is then NaN, zero or infinite, so the
    // comparison fails and doesn't pass unnoticed.
    const [before = 0, now = 0] = [euros, dollars].map(({ of }) => of(head)?.draft_minor);
    expect(now / before, head).toBeCloseTo(rate / 1_000_000, 2);
  }
});

test('the next year’s insurance is due on the days on which it was paid', async () => {
  const match = { categories: ['Maintenance & repairs'] };
  const { bridge, mcId, clock } = await startWithBudget(
    { P03: { annual_minor: 1_200_000 }, P10: { annual_minor: 6_000_000, match } },
    { status: 'approved', approved_version: 1, profile: { loa_cm: 4500 } },
  );
  const days = ['2025-07-12', '2025-10-12', '2026-01-12', '2026-04-12'];
  for (const [index, day] of days.entries()) pay(mcId, `premium ${index}`, day, 3000, 'Insurance');
  const ask = { profile: (await bridge.budget2SeedStart(mcId, 2027)).profile, from: 'blend' };
  const daysOf = async (dry: boolean) => {
    const given = await bridge.budget2Seed(mcId, 2027, { ...ask, dry });
    const lines = given.ok ? given.result.lines : [];
    // Lines without days get `undefined`, which `toEqual` passes over, so the expectations name
    // just the lines that have days.
    return Object.fromEntries(lines.map(({ body }) => [body.head, body.dated?.map(({ day }) => day)]));
  };
  // Of a company's first months nobody can tell on which days the rest of the year is paid.
  expect(await daysOf(true)).toEqual({});
  // The premiums alone reach back to July 2025. This payment in June makes the history a whole
  // year long, and from then on its days can be taken for those of the next year.
  pay(mcId, 'berth', '2025-06-02', 900, 'Berthing & port');
  // A fee beside the premium doesn't tell when that is due.
  pay(mcId, 'premium 3', '2026-04-12', 2980, 'Insurance');
  // The last premium was lowered to 2980 under its old id, so with this fee April still comes to
  // 3000 and the year to 12_000. Only the days are put to the test, not the amount.
  pay(mcId, 'fee', '2026-04-28', 20, 'Insurance');
  // The next yard period may lie in other months, by which “Shape” lays it.
  pay(mcId, 'yard', '2026-02-10', 60_000, 'Maintenance & repairs');
  expect(await daysOf(false)).toEqual({ P03: [12, 12, 12, 12] });
  const insurance = async () => {
    const report = await bridge.budget2Report(mcId, 2027);
    return report?.lines.find(({ head }) => head === 'P03');
  };
  const draft = await insurance();
  const quarter = (draft?.budget_minor ?? 0) / 4;
  // July, October, January and April of the history become months 0, 3, 6 and 9 of the calendar
  // year, each with a quarter of the budget.
  expect(draft?.monthly_minor).toEqual(range(12).map((month) => (month % 3 === 0 ? quarter : 0)));
  await clock.jump(Date.parse('2027-01-20T10:00:00Z') - clock.now());
  // The budget is in minor units and `pay` takes whole ones, hence the division by 100. Paid in
  // full in its month, the instalment must leave no difference to the plan.
  pay(mcId, 'premium 4', '2027-01-12', quarter / 100, 'Insurance');
  expect(await insurance()).toMatchObject({ paid_minor: quarter, delta_minor: 0 });
});

test.each([4000, 20_000])('an insurer’s payout of %d for damage lowers no premium of next year', async (payout) => {
  const approved = { status: 'approved', approved_version: 1 } as const;
  const line = { annual_minor: 1_200_000, method: 'annual_spread' } as const;
  const { bridge, mcId, clock } = await startWithBudget({ P03: line }, approved);
  await clock.jump(Date.parse('2026-12-14T10:00:00Z') - clock.now());
  // The premium is paid twice by mistake and one payment comes back, so 9000 is what the year
  // cost. The refund has to count, or the draft would be 18_000. The payout must not: 4000 would
  // lower the draft to 5000, and 20_000 would leave less than nothing.
  for (const id of ['premium', 'again']) pay(mcId, id, '2026-01-12', 9000, 'Insurance', 'Harbour Mutual');
  pay(mcId, 'given back', '2026-01-20', -9000, 'Refunds', 'Harbour Mutual');
  pay(mcId, 'payout', '2026-10-20', -payout, 'Refunds', 'Harbour Mutual');
  const draft = await bridge.budget2Seed(mcId, 2027, { from: 'last12', dry: true });
  expect(draft).toMatchObject({ result: { lines: [{ body: { head: 'P03', annual_minor: 900_000 } }] } });
});

test('a first budget begun in January plans once what was paid last January and anew in December', async () => {
  const { bridge, mcId, clock } = await startWithBudget({}, { fiscal_year: 2024 });
  await clock.jump(Date.parse('2027-01-15T10:00:00Z') - clock.now());
  for (const month of range(12)) pay(mcId, `wages ${month}`, addMonths('2026-01-28', month), 900, 'Payroll & crew');
  const yearly = [
    ['Porto Berth', 'Berthing & port', 9200, 9400],
    ['Hull Mutual', 'Insurance', 6200, 6450],
    ['Two Yards', 'Maintenance & repairs', 5000, 5000],
  ] as const;
  for (const [payee, category, before, anew] of yearly) {
    pay(mcId, `${payee} 2026`, '2026-01-05', before, category, payee);
    pay(mcId, `${payee} 2027`, '2026-12-29', anew, category, payee);
  }
  // Another's premium, a quarterly one and a visit in summer are the year's own.
  pay(mcId, 'club', '2026-12-20', 6000, 'Insurance', 'P&I Club');
  // Counted from 20 December 2025, these months are January, April, July and October of 2026, so
  // all four payments lie within the year.
  for (const month of [1, 4, 7, 10])
    pay(mcId, `crew ${month}`, addMonths('2025-12-20', month), 300, 'Insurance', 'Health');
  pay(mcId, 'visit', '2026-07-20', 1700, 'Berthing & port', 'Porto Visita');
  // So are like visits in winter to where the summer cost more, and a winter's two instalments.
  for (const [day, amount] of [
    ['2026-01-20', 800],
    ['2026-08-10', 3000],
    ['2026-12-10', 800],
  ] as const)
    pay(mcId, `stay ${day}`, day, amount, 'Berthing & port', 'Marina Verde');
  for (const day of ['2026-01-10', '2026-11-10'])
    pay(mcId, `winter ${day}`, day, 2000, 'Berthing & port', 'Winter Quay');
  const draft = await bridge.budget2Seed(mcId, 2027, { from: 'last12', dry: true });
  const planned = draft.ok && draft.result.rows.map(({ head, draft_minor }) => [head, draft_minor / 100]);
  // O02 is the new berth 9400, the visit 1700, the stays 4600 and the winter's 4000, together
  // 19_700. P03 is the new policy 6450, the club 6000 and the quarterly 1200, which makes 13_650
  // and is rounded up to 13_700. The yard's two bills of 5000 both stay, although they are just as
  // far apart as the berth's, since a repair is no contract that is renewed.
  expect(planned).toEqual([
    ['O02', 19_700],
    ['P01', 10_800],
    ['P03', 13_700],
    ['P09', 10_000],
  ]);
});

test('a berth that was paid in January and anew in December is planned once, whenever the draft is begun', async () => {
  const approved = { status: 'approved', approved_version: 1 } as const;
  const line = { annual_minor: 1_100_000, method: 'annual_spread' } as const;
  const { bridge, mcId, clock } = await startWithBudget({ O02: line }, approved);
  pay(mcId, 'berth', '2026-01-05', 9200, 'Berthing & port');
  // These small fees keep spending in each month up to November. On 30 December the new berth
  // isn't in a whole month yet, and `billedTwice` places it in the month after the last one that
  // had spending. Without the fees that would be August, seven months after January and too soon
  // for a renewal.
  for (const month of range(11)) pay(mcId, `fee ${month}`, addMonths('2026-01-28', month), 9, 'Banking fees');
  const drafts: unknown[] = [];
  for (const day of ['2026-12-30', '2027-01-02', '2027-02-10', '2027-04-10']) {
    await clock.jump(Date.parse(`${day}T10:00:00Z`) - clock.now());
    pay(mcId, 'visit', '2026-07-20', 1700, 'Berthing & port');
    // Both payments are booked again on each round under the same ids, which changes nothing after
    // the first. The year then has 9200 + 1700 + 9400 = 20_300 against a plan of 11_000. That is
    // more than a fifth over, so the earlier 9200 is taken off and 11_100 remains.
    pay(mcId, 'next berth', '2026-12-28', 9400, 'Berthing & port');
    const draft = await bridge.budget2Seed(mcId, 2027, { from: 'last12', dry: true });
    drafts.push(draft.ok && draft.result.totals.total_minor);
  }
  expect(drafts).toEqual(drafts.map(() => 1_110_000));
});

test('like visits in January and December are both planned where the summer cost more', async () => {
  const approved = { status: 'approved', approved_version: 1 } as const;
  const line = { annual_minor: 1_000_000, method: 'annual_spread' } as const;
  const { bridge, mcId, clock } = await startWithBudget({ O02: line }, approved);
  await clock.jump(Date.parse('2027-01-15T10:00:00Z') - clock.now());
  for (const [day, amount] of Object.entries({ '2026-01-05': 2000, '2026-07-05': 9000, '2026-12-05': 2000 }))
    pay(mcId, day, day, amount, 'Berthing & port');
  const draft = await bridge.budget2Seed(mcId, 2027, { from: 'last12', dry: true });
  // The year came to 13_000, more than a fifth over the plan of 10_000, and January and December
  // are alike and eleven months apart. Only the 9000 in July, clearly more than 2000, tells that
  // these are visits. Otherwise 2000 would be taken off and 11_000 planned.
  expect(draft).toMatchObject({ result: { totals: { total_minor: 1_300_000 } } });
});

test('a draft tells whether only a part of last year is known', async () => {
  const { bridge, mcId } = await startWithBudget({ P03: {} }, { status: 'approved', approved_version: 1 });
  const isPart = async () => {
    const draft = await bridge.budget2Seed(mcId, 2027, { profile: { loa_cm: 4500 }, from: 'blend', dry: true });
    return draft.ok && draft.result.previous?.is_part;
  };
  // The order matters: with March as the first known payment, January and February are blank. The
  // payment in January then closes that gap.
  pay(mcId, 'since March', '2026-03-12', 3000, 'Insurance');
  expect(await isPart()).toBe(true);
  pay(mcId, 'since January', '2026-01-12', 3000, 'Insurance');
  expect(await isPart()).toBe(false);
});

test('what neither a bank nor a bill tells of keeps its budget', async () => {
  const approved = { status: 'approved', approved_version: 1 } as const;
  const lines = { P01: { annual_minor: 30_000_000 }, P09: { annual_minor: 900_000 } };
  const { bridge, mcId, clock, sandbox, sync } = await startWithBudget(lines, approved);
  const bill = { state: 'paid', payee: { name: 'Yard' }, budget: { category: 'Maintenance & repairs' } };
  const money = { amount: '800000', currency: 'EUR', issue_date: '2026-01-08' };
  logForAurelia(sandbox, 'bill', 'qz:bill:yard', { ...bill, money });
  await sync();
  await clock.jump(Date.parse('2026-11-10T10:00:00Z') - clock.now());
  const keepsIt = async () => {
    const draft = await bridge.budget2Seed(mcId, 2027, { from: 'last12', dry: true });
    // The total is the two budgets, 30_000_000 + 900_000. The yard's bill of 8000 is less than its
    // line's 9000, and the wages paid are far below theirs, so in a year known in part the budget
    // is taken for both.
    expect(draft).toMatchObject({ result: { totals: { total_minor: 30_900_000 }, previous: { is_part: true } } });
  };
  await keepsIt();
  pay(mcId, 'from a bank that was opened in October', '2026-10-12', 20_000, 'Payroll & crew');
  await keepsIt();
  pay(mcId, 'from a bank that last answered in May', '2026-01-12', 20_000, 'Payroll & crew');
  // With a payment in January the history seems to reach back far enough. What still makes the
  // year a partial one is that the bank has told nothing since 2 May.
  insertRow('bank_sync_state', { managed_client_id: mcId, synced_at: '2026-05-02 10:00:00' });
  await keepsIt();
});

test('a draft that its owner may still approve is followed by none, also where this Mac has no record of them', async () => {
  const { bridge, mcId } = await startWithBudget({ P01: { annual_minor: 60_000_000 } });
  // Only this Mac's record of the owner is removed. The owner is still a member and may yet
  // approve the plan for 2026, so that plan must not count as the previous one.
  sql("DELETE FROM records WHERE kind = 'membership' AND body LIKE ?").run(`%${DEMO_PEOPLE.owner.uid}%`);
  expect(await bridge.budget2SeedStart(mcId, 2027)).toMatchObject({ previous: null });
});

test('where nobody can approve a budget, the next one follows it all the same', async () => {
  const core = await startSignedIn({
    companies: ['aurelia'],
    prepare({ network: { budgetPilot, directory, members } }) {
      budgetPilot.turnOn(AURELIA);
      // Here the owner is taken out of the company itself, before anybody signs in. Nobody is left
      // to approve the plan for 2026, and waiting for that would leave the next year with nothing
      // to follow.
      members.remove(directory.membership(DEMO_PEOPLE.owner, DEMO_COMPANIES.aurelia));
    },
  });
  const { bridge, mcId, clock, sandbox } = core;
  logPlan(sandbox, { P01: { annual_minor: 60_000_000 } });
  await clock.run(bridge.syncLogNow(null));
  await bridge.budget2State(mcId);
  expect(await bridge.budget2SeedStart(mcId, 2027)).toMatchObject({ previous: { fiscal_year: 2026 } });
  const draft = await bridge.budget2Seed(mcId, 2027, { from: 'last12', dry: true });
  expect(draft).toMatchObject({ result: { totals: { total_minor: 60_000_000 } } });
});

test('a year is compared with the approved one before it, unless that is in another currency', async () => {
  const { bridge, mcId, sandbox, sync } = await startWithBudget({ P03: { annual_minor: 1_200_000 } });
  sandbox.network.budget.as(AURELIA, 2026, DEMO_PEOPLE.captain.uid).propose();
  sandbox.network.budget.ownersPhone(AURELIA, 2026).approve();
  const comparedWith = async (currency: string) => {
    logPlan(sandbox, { P03: { annual_minor: 1_300_000 } }, { fiscal_year: 2027, currency });
    await sync();
    const { previous } = (await bridge.budget2Plan(mcId, 2027)) ?? {};
    return [previous?.budget_minor, (await bridge.budget2Report(mcId, 2027))?.changes?.delta_minor];
  };
  expect(await comparedWith('EUR')).toEqual([1_200_000, 100_000]);
  // The plan for 2027 is logged again in dollars. Subtracting euros from dollars would give a
  // figure without meaning, so both the previous plan and the change are left out.
  expect(await comparedWith('USD')).toEqual([undefined, undefined]);
});

test('the history is twelve whole months, in which a paid bill counts once and with the month that it is of', async () => {
  const core = await startWithBudget({});
  const { mcId, sandbox } = core;
  expect(await history(mcId, 2027)).toBeNull();
  const issued = {
    whole: '2026-05-02',
    short: '2026-05-02',
    unseen: '2026-05-02',
    ofMay: '2026-05-20',
    older: '2025-05-20',
    ofDecember: '2025-12-10',
  };
  // Each bill is of 1000 and names the transaction that paid it. No transaction called `unseen` is
  // ever booked, so that bill has to count by itself.
  for (const [txn, issue_date] of Object.entries(issued)) {
    logForAurelia(sandbox, 'bill', `qz:bill:${txn}`, {
      state: 'paid',
      money: { amount: '100000', currency: 'EUR', issue_date },
      payment: { txn },
      budget: { category: 'Insurance' },
    });
  }
  await core.sync();
  pay(mcId, 'whole', '2026-05-31', 1000, 'Insurance');
  pay(mcId, 'short', '2026-05-31', 990, 'Insurance');
  pay(mcId, 'ofMay', '2026-06-03', 1000, 'Insurance');
  // It was paid within the twelve months, but its bill is of May 2025, before they begin, so it is
  // left out. `ofMay` is the reverse: paid in June 2026, after they end, it counts with its bill
  // of May.
  pay(mcId, 'older', '2025-06-03', 1000, 'Insurance');
  pay(mcId, 'ofDecember', '2026-01-05', 1000, 'Insurance');
  pay(mcId, 'first', '2025-06-01', 70, 'Fuel & bunkering');
  pay(mcId, 'early', '2025-05-31', 1, 'Fuel & bunkering');
  pay(mcId, 'late', '2026-06-01', 1, 'Fuel & bunkering');
  pay(mcId, 'atm', '2026-05-01', 1, 'Cash & ATM');
  // P03 is 1000 each for `whole`, `unseen`, `ofMay` and `ofDecember`, and 990 for `short`, the
  // amount paid and not the one billed: 499_000. O01 is just the 70 of 1 June 2025, since the
  // payments a day before and a day after the window fall out. Cash withdrawn isn't in the sum.
  // The three months are June, December and May, and the December payment has its bill's day, the
  // 10th.
  expect(await history(mcId, 2027)).toMatchObject({
    months: 3,
    by_head: { O01: 7000, P03: 499_000 },
    payments: { P03: { '2025-12': [100_000, 10] } },
    spent_minor: 506_000,
  });
});

test('a month in which nothing was spent is no reason to plan for more than the year has cost', async () => {
  const { bridge, mcId } = await startWithBudget({}, { fiscal_year: 2024 });
  // She lay idle in June 2025.
  for (const month of ['2025-05-01', ...range(11).map((each) => addMonths('2025-07-01', each))]) {
    // The payments of May 2025 lie before the twelve months and add nothing to them, but show that
    // spending was known by then. So the 11_000 of the other eleven months is a whole year's cost
    // and isn't stretched to 12_000.
    pay(mcId, `insurance ${month}`, month, 1000, 'Insurance');
    pay(mcId, `travel ${month}`, month, 1000, 'Travel & transport');
  }
  const draft = await bridge.budget2Seed(mcId, 2027, { from: 'last12', dry: true });
  const year = { annual_minor: 1_100_000 };
  expect(draft).toMatchObject({ result: { lines: [{ body: year }, { body: year }] } });
});

test('a draft tells what it lacks while payments have no category yet', async () => {
  const { bridge, mcId } = await startWithBudget({}, { fiscal_year: 2024 });
  pay(mcId, 'filed', '2026-05-01', 1000, 'Insurance');
  const unfiled = bankTransaction({ id: 'unfiled', date: '2026-05-01', amount: -500, partnerName: 'Nautika' });
  upsertTransactions(mcId, [unfiled, bankTransaction({ id: 'in', date: '2026-05-01', amount: 70, direction: 'in' })]);
  const start = async (from: string) => bridge.budget2Seed(mcId, 2027, { from, profile: { loa_cm: 4500 }, dry: true });
  // Only the 500 that went out without a category is lacking, not the 70 that came in. A draft
  // from the market alone isn't built on spending, so it reports 0.
  expect(await start('blend')).toMatchObject({ result: { unfiled_minor: 50_000 } });
  expect(await start('market')).toMatchObject({ result: { unfiled_minor: 0 } });
});

test('of two years’ plans, what people put on the lines of either is history', async () => {
  const { mcId, ids, sandbox, sync } = await startWithBudget({ P03: {} }, { fiscal_year: 2025 });
  const lines: Record<string, string> = { 2025: ids.P03, 2026: logPlan(sandbox, { P03: {} }).P03 };
  await sync();
  for (const day of ['2025-07-01', '2026-02-01']) pay(mcId, day, day, 100, 'Other');
  const money = await moneyOf(mcId, { from: '2025-06-01', to: '2026-05-31', currency: 'EUR' });
  for (const { target, date, amount_minor } of money) {
    // Each payment goes on the line of the plan for its own year. The twelve months span both
    // plans, so 100 on either line must add up to 20_000 under the same head.
    const part = {
      line: lines[date.slice(0, 4)] ?? '',
      head: 'P03',
      funding: 'owner',
      period: null,
      amount_minor,
    } as const;
    placeByHand(mcId, { target, currency: 'EUR', amount_minor }, [part]);
  }
  expect((await history(mcId, 2027))?.by_head).toEqual({ P03: 20_000 });
});

test('what paid a bill is history on the line on which somebody has put the bill', async () => {
  const { mcId, ids, sandbox, sync } = await startWithBudget({ P10: {} });
  const money = { amount: '100000', currency: 'EUR', issue_date: '2026-05-02' };
  logForAurelia(sandbox, 'bill', 'qz:bill:yard', {
    state: 'paid',
    money,
    payment: { txn: 'yard' },
    budget: { line: ids.P10 },
  });
  await sync();
  pay(mcId, 'yard', '2026-05-12', 1000, 'Maintenance & repairs');
  // The bill and its payment are the same 1000 and count once. The payment's category by itself
  // would lead to P09, but the line chosen for the bill goes first.
  expect((await history(mcId, 2027))?.by_head).toEqual({ P10: 100_000 });
});

test('a shore company starts empty or from its spending, year after year', async () => {
  const { bridge, mcId, clock } = await startSignedIn({
    companies: ['management'],
    prepare: ({ network }) => network.budgetPilot.turnOn(DEMO_COMPANIES.management.uid),
  });
  await bridge.budget2State(mcId);
  await clock.settle();
  expect(await bridge.budget2Seed(mcId, 2025, { from: 'market' })).toMatchObject({
    result: { lines: [], reserve: null },
  });
  // On a yacht both are of one head.
  const costs = ['Subscriptions & software', 'Utilities & telecom'] as const;
  for (const month of range(9)) {
    for (const category of costs) pay(mcId, `${category} ${month}`, addMonths('2025-09-01', month), 100, category);
  }
  for (const year of [2026, 2027]) {
    // Nine months of 100 make 900, and 900 × 12 / 9 is 1200 for a year. The draft for 2026 is
    // stored, not dry, so the second round shows that an existing plan doesn't alter what 2027
    // takes from the spending.
    const line = { head: null, bucket: 'single', annual_minor: 120_000 };
    expect(await bridge.budget2Seed(mcId, year, { from: 'last12' })).toMatchObject({
      result: { lines: costs.map((name) => ({ body: { ...line, name, match: { categories: [name] } } })) },
    });
  }
});
