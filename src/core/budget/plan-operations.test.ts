import { expect, test } from 'vitest';
import type { LineBody } from '#shared/budget/plan/records';
import { sum } from '#shared/collections';
import { HOUR_MS } from '#shared/days';
import { logForAurelia, logPlan, startWithBudget } from '#testing/fixtures/budget';
import { succeeded } from '#testing/fixtures/provisioning';
import { startSignedIn } from '#testing/sign-in';
import { readable } from './edits/gates';
import { lineOf, pendingEntries, planOf } from './store';

const LINES = {
  P09: { method: 'annual_spread', annual_minor: 8_500_000 },
  O08: { method: 'pct_of_lines', pct: { heads: ['P09'], bp: 1500, inclusive: true } },
  O03: { method: 'driver', driver: { components: [{ key: 'owner_guest_days', qty: 100, rate_minor: 40_000 }] } },
  P02: { method: 'annual_spread', annual_minor: 1_200_000, locked: true },
} satisfies Record<string, Partial<LineBody>>;

const APPROVED = { status: 'approved', version: 1, approved_version: 1 } as const;
const JULY_TRIP = { kind: 'owner_trip', starts_on: '2026-07-04', ends_on: '2026-07-11' };

async function start<Head extends string>(...budget: Parameters<typeof startWithBudget<Head>>) {
  const core = await startWithBudget(...budget);
  return Object.assign(core, { body: (head: Head) => lineOf(core.mcId, core.ids[head])?.body });
}

test('a set month survives setting the year, its share follows, and a dry run writes nothing', async () => {
  const { bridge, mcId, ids, body } = await start(LINES);
  const dry = await bridge.b0250SetYear(mcId, 2026, ids.P09, 17_000_000, true);
  expect(dry).toMatchObject({
    edit: { follows: [{ line: ids.O08, before_minor: 1_500_000, annual_minor: 3_000_000 }] },
  });
  await bridge.b0250SetMonth(mcId, 2026, ids.P09, 0, 1, true);
  await bridge.b0250SetTotal(mcId, 2026, 20_000_000, 'plan', true);
  expect(pendingEntries(mcId)).toBe(0);
  expect(await bridge.b0250SetYear(mcId, 2026, ids.P09, 17_000_000)).toEqual(dry);

  await bridge.b0250SetMonth(mcId, 2026, ids.P09, 2, 5_000_000);
  await bridge.b0250SetYear(mcId, 2026, ids.P09, 8_500_000);
  expect(body('P09')).toMatchObject({ method: 'monthly', annual_minor: 8_500_000, pinned_months: [2] });
  expect([body('P09')?.monthly_minor[2], body('O08')?.annual_minor]).toEqual([5_000_000, 1_500_000]);
  expect(await bridge.b0250SetYear(mcId, 2026, ids.P09, 100)).toMatchObject({ code: 2880 });
  expect(await bridge.b0250SetYear(mcId, 2026, ids.O08, 100)).toMatchObject({
    error: 'It follows Routine maintenance',
  });
});

test('a year, a month or a total that was typed over older figures asks to look again', async () => {
  const { bridge, mcId, ids, body } = await start(LINES);
  const [opened, years] = [body('P09'), await yearsShown()];
  async function yearsShown() {
    const tried = succeeded(await bridge.b0250SetTotal(mcId, 2026, 20_000_000, 'plan', true));
    return Object.fromEntries(Object.entries(tried.answer.names).map(([id, line]) => [id, line.before_minor]));
  }
  const edits = [
    (line = opened) => bridge.b0250SetYear(mcId, 2026, ids.P09, 17_000_000, false, line),
    (line = opened) => bridge.b0250SetMonth(mcId, 2026, ids.P09, 0, 1_000_000, false, line),
    (_line = opened, shown = years) => bridge.b0250SetTotal(mcId, 2026, 20_000_000, 'plan', false, shown),
  ];
  await bridge.b0250SetYear(mcId, 2026, ids.P09, 10_000_000);
  for (const edit of edits) {
    expect(await edit()).toMatchObject({ code: 2877, error: expect.stringMatching(/^A colleague has changed/) });
  }
  expect(body('P09')?.annual_minor).toBe(10_000_000);
  for (const edit of edits) expect(await edit(body('P09'), await yearsShown())).toMatchObject({ ok: true });
});

test('a total comes within a hundred of its target with the shares that follow, and tells who asked for it', async () => {
  const changes_asked = { by: 'owner', at: '2026-06-01T00:00:00Z', comment: 'More', target_total_minor: 16_050_000 };
  const { bridge, mcId, ids, body } = await start(LINES, { changes_asked });
  expect(await bridge.b0250SetTotal(mcId, 2026, 16_050_000, 'plan')).toMatchObject({
    answer: { total_minor: 16_047_059, delta_minor: 847_059, lines: [{ id: ids.P09 }], follows: [{ line: ids.O08 }] },
  });
  expect(planOf(mcId, 2026)?.body).toMatchObject({
    total_set: { target_minor: 16_050_000, total_minor: 16_047_059 },
    set_total: { from_minor: 15_200_000, asked_by: 'owner', lines: [ids.P09] },
  });
  expect(body('P09')).toMatchObject({ annual_minor: 9_220_000, set_total: { before_minor: 8_500_000 } });
  expect(await bridge.b0250SetTotal(mcId, 2026, 0, 'planned')).toMatchObject({
    code: 2884,
    error: 'Only €92,200 can move without unlocking a line.',
  });
  expect(await bridge.b0250SetTotal(mcId, 2026, 15_000_099, 'plan')).toMatchObject({
    answer: { total_minor: 15_000_000 },
  });
  expect(await bridge.b0250SetTotal(mcId, 2026, 15_011_000, 'plan')).toMatchObject({ answer: { lines: [] } });
  await bridge.b0250SetTotal(mcId, 2026, 10_500_000, 'planned');
  expect(planOf(mcId, 2026)?.body).toMatchObject({
    total_set: { target_minor: 16_141_176, total_minor: 16_141_176 },
    set_total: { from_minor: 15_000_000, target_minor: 16_141_176, scope: 'planned' },
  });
});

test('a cut of 50.00 takes 100.00 off a dated line and its items', async () => {
  const dated = [
    { month: '2026-03', day: 15, amount_minor: 60_000 },
    { month: '2026-09', amount_minor: 40_000 },
  ];
  const { bridge, mcId, body } = await start({ P03: { method: 'dated', dated } });
  await bridge.b0250SetTotal(mcId, 2026, 95_000, 'plan');
  expect(body('P03')).toMatchObject({
    annual_minor: 90_000,
    dated: [{ day: 15, amount_minor: 54_000 }, { amount_minor: 36_000 }],
  });
});

test('a new line keeps the amount that it was given, and a line that cannot be is refused', async () => {
  const { bridge, mcId } = await start(LINES);
  const add = (asked: Parameters<typeof bridge.b0250AddLine>[2]) => bridge.b0250AddLine(mcId, 2026, asked);
  for (const asked of [{ head: 'P03' }, { head: 'P04', method: 'monthly' }, { bucket: 'operational' }] as const) {
    const added = await add({ name: 'New', annual_minor: 120_000, ...asked });
    expect(added.ok && sum(lineOf(mcId, added.qzid)?.body.monthly_minor ?? [])).toBe(120_000);
  }
  const dated = [{ month: '2027-01', amount_minor: 5 }];
  const refused = [
    { name: ' ' },
    { head: 'P11' },
    { head: 'P09' },
    {},
    { head: 'P05', method: 'dated' as const, dated },
  ];
  const answers = await Promise.all(refused.map((asked) => add({ name: 'New', ...asked })));
  expect(answers.map((answer) => !answer.ok && answer.code)).toEqual([2889, 2879, 2889, 2879, 2880]);
  expect(pendingEntries(mcId)).toBe(3);
});

test('an approved plan takes locks, pins, seasons and a pattern, but no money', async () => {
  const { bridge, mcId, ids, body } = await start(LINES, APPROVED);
  for (const answer of [
    await bridge.b0250SetYear(mcId, 2026, ids.P09, 1),
    await bridge.b0250SetTotal(mcId, 2026, 1, 'plan', true),
    await bridge.b0250AddLine(mcId, 2026, { name: 'New' }),
    await bridge.b0250Shape(mcId, 2026),
  ]) {
    expect(answer).toMatchObject({ code: 2872 });
  }
  await bridge.b0250SetLock(mcId, 2026, ids.P09, true);
  await bridge.b0250SetPins(mcId, 2026, ids.P09, [3, 3.7, 1]);
  expect(body('P09')).toMatchObject({ locked: true, pinned_months: [1, 3] });
  expect(await bridge.b0250SetPins(mcId, 2026, ids.P09, [12])).toMatchObject({ error: 'A month of the plan is 0–11' });
  expect(await bridge.b0250SetLock(mcId, 2027, ids.P09, true)).toMatchObject({ code: 2878 });

  const winter = { key: 'winter', label: 'Winter', from: '12-01', to: '04-30' };
  for (const [seasons, error] of [
    [Array(5).fill(winter), 'Four seasons at most'],
    [[winter, { ...winter, key: 'spring', from: '04-30', to: '06-01' }], 'Two seasons cover the same day'],
    [[{ ...winter, label: ' ' }], 'Each season needs a name and its days'],
  ] as const) {
    expect(await bridge.b0250Seasons(mcId, 2026, [...seasons])).toEqual({ ok: false, code: 2928, error });
  }
  await bridge.b0250Seasons(mcId, 2026, [winter]);
  await bridge.b0250Pattern(mcId, 2026, 'caribbean');
  expect(planOf(mcId, 2026)?.body).toMatchObject({ season: { from: '12-01' }, profile: { pattern: 'caribbean' } });
});

test('a period is checked, named, changed and cancelled', async () => {
  const { bridge, mcId } = await start({});
  for (const [fields, error] of [
    [{ kind: 'refit' }, 'Choose what she is doing first'],
    [{ starts_on: '2026-06-31' }, 'Choose the days first'],
    [{ ends_on: '2026-07-03' }, 'It ends before it starts'],
    [{ guests: 1.5 }, 'guests: a non-negative integer'],
    [{ status: 'booked' }, 'Not a state of a period'],
  ] as const) {
    expect(await bridge.b0250SavePeriod(mcId, null, { ...JULY_TRIP, ...fields })).toEqual({
      ok: false,
      code: 2889,
      error,
    });
  }
  const saved = await bridge.b0250SavePeriod(mcId, null, { ...JULY_TRIP, guests: 6 });
  const qzid = saved.ok ? saved.qzid : '';
  await bridge.b0250SavePeriod(mcId, qzid, { ...JULY_TRIP, name: ' ' });
  await bridge.b0250CancelPeriod(mcId, qzid);
  expect(await bridge.b0250Periods(mcId, '2026-07-11', '2026-12-31')).toMatchObject([
    { qzid, rev: 1, body: { name: 'Owner trip', guests: 6, status: 'cancelled' } },
  ]);
  expect(await bridge.b0250Periods(mcId, '2026-07-12', '2026-12-31')).toEqual([]);
  expect(await bridge.b0250CancelPeriod(mcId, 'qz:rec:none')).toMatchObject({ code: 2878 });
});

test('one July trip shapes all guest provisions into July, and repairs follow maintenance', async () => {
  // Another program's plan may come without a month curve.
  const { bridge, mcId, ids, body } = await start(LINES, { phasing_bp: null });
  expect(await bridge.b0250Shape(mcId, 2026, true)).toMatchObject({
    rows: [
      { head: 'P09', from: 'pattern' },
      { head: 'O03', from: 'pattern' },
      { head: 'O08', from: 'lines' },
    ],
  });
  expect(pendingEntries(mcId)).toBe(0);
  await bridge.b0250SavePeriod(mcId, null, JULY_TRIP);
  await bridge.b0250Shape(mcId, 2026);
  expect(body('O03')).toMatchObject({ method: 'driver', shape: { from: 'calendar', at: '2026-06-15T10:00:00Z' } });
  expect(body('O03')?.monthly_minor[6]).toBe(4_000_000);
  expect(body('O08')?.phasing_bp).toEqual(body('P09')?.phasing_bp);
  expect(lineOf(mcId, ids.P02)?.rev).toBe(1);
});

test('a revision moves only the later months of the lines whose periods changed, and only once', async () => {
  const approved = { by: 'owner', at: '2026-06-15T11:00:00Z' };
  const core = await start(LINES, { ...APPROVED, status: 'revising', approved });
  const { bridge, mcId, clock, body } = core;
  const yard = { kind: 'yard', starts_on: '2026-11-01', ends_on: '2026-11-20' };
  logForAurelia(core.sandbox, 'rec.period', 'qz:rec:yard', yard);
  await core.sync();
  await clock.jump(2 * HOUR_MS);
  await bridge.b0250SavePeriod(mcId, null, JULY_TRIP);
  const gone = body('O03')?.monthly_minor.slice(0, 6) ?? [];
  expect(await bridge.b0250Shape(mcId, 2026)).toMatchObject({
    rows: [{ head: 'O03', months_moved: [6, 7, 8, 9, 10, 11] }],
    revision: { since: approved.at, kinds: ['owner_trip'], changed: { added: [{ name: 'Owner trip' }], moved: [] } },
  });
  expect(body('O03')?.monthly_minor).toEqual([...gone, 4_000_000 - sum(gone), 0, 0, 0, 0, 0]);
  expect(await bridge.b0250Shape(mcId, 2026, true)).toMatchObject({ rows: [] });

  await clock.jump(HOUR_MS);
  await bridge.b0250SavePeriod(mcId, 'qz:rec:yard', { ...yard, ends_on: '2026-12-10' });
  expect(await bridge.b0250Shape(mcId, 2026, true)).toMatchObject({
    rows: [{ head: 'P09' }, { head: 'O08' }],
    revision: { changed: { added: [], moved: [{ period: 'qz:rec:yard' }] } },
  });
});

test('the guards answer in their order: the company and year, the role, the switch', async () => {
  const { bridge, mcId } = await startSignedIn({ companies: ['aurelia'] });
  expect(await bridge.b0250Shape(mcId, 1999)).toMatchObject({ code: 2095, error: 'Not a company or a year' });
  expect(await bridge.b0250SavePeriod(2.5, null, JULY_TRIP)).toMatchObject({ error: 'Not a company' });
  expect(await bridge.b0250SavePeriod(mcId, null, JULY_TRIP)).toMatchObject({ code: 2870 });
});

test('a head of department reads only a department, and edits nothing', async () => {
  const { bridge, mcId, sandbox } = await startSignedIn({ as: 'chef', companies: ['aurelia'] });
  const ids = logPlan(sandbox, LINES);
  expect([readable(mcId, 'galley'), readable(mcId, 'bosun'), readable(mcId)]).toEqual([true, false, false]);
  expect(await bridge.b0250SetYear(mcId, 2026, ids.P09, 1)).toMatchObject({ code: 2095 });
  expect(await bridge.b0250CancelPeriod(mcId, 'qz:rec:none')).toMatchObject({ code: 2095 });
});
