/*
 * Exercises budget edits from the bridge down to the stored records. Each test starts a budget of
 * its own, makes its edits through the bridge or placeAt, and then checks the answers, the store
 * or what the bridge reads back. Where someone else's change matters, it is either logged with
 * logForAurelia and brought in by a sync, or played by a second save that carries an outdated
 * opened form. Amounts are in minor units, so 1,200,000 reads as €12,000 in a message.
 */
import { expect, test } from 'vitest';
import { mintQzid } from '#core/sharing/program-ids';
import type { LineBody } from '#shared/budget/plan/records';
import { range } from '#shared/collections';
import { logForAurelia, logPlan, startWithBudget } from '#testing/fixtures/budget';
import { allocsOf, lineOf, pendingEntries, planOf } from '../store';
import { placeAt } from './save';

/**
 * The three lines depend on different things: P09 has its own amount, O08 is 1000 basis points of
 * P09, so 90,000, and P03 is 100 crew days at 3,000, so 300,000. Later expectations follow from
 * these figures.
 */
const LINES = {
  P09: { annual_minor: 900_000 },
  O08: { method: 'pct_of_lines', pct: { heads: ['P09'], bp: 1000, inclusive: false } },
  P03: { method: 'driver', driver: { components: [{ key: 'crew_days', qty: 100, rate_minor: 3000 }] } },
} satisfies Record<string, Partial<LineBody>>;

/**
 * Spread over a copy of O08's body, so pct has to be set to null here or the copied percentage
 * would stay on a fixed line.
 */
const RIVAL = { head: 'P09', name: 'Refit', method: 'monthly_fixed', pct: null, annual_minor: 600_000 };
const APPROVED = { status: 'approved', version: 1, approved_version: 1 } as const;
/**
 * Day 31 lies within the general range of 1 to 31, but April has only 30 days, so refusing it
 * takes a look at the calendar.
 */
const APRIL_31 = [{ month: '2027-04', day: 31, amount_minor: 500 }];

test('on a draft a share follows its base, and the use and the phasing rework the lines', async () => {
  const { bridge, mcId, ids } = await startWithBudget(LINES);
  const body = (qzid: string) => lineOf(mcId, qzid)?.body;
  expect(await bridge.budget2SaveLine(mcId, 2026, ids.P09, { annual_minor: 1_200_000 })).toEqual({
    ok: true,
    qzid: ids.P09,
  });
  // 1,200,000 over twelve months is 100,000 each, and a tenth of it is 120,000. Two entries are
  // pending because the share was written along with its base.
  expect([body(ids.P09)?.monthly_minor[0], body(ids.O08)?.annual_minor, pendingEntries(mcId)]).toEqual([
    100_000, 120_000, 2,
  ]);

  await bridge.budget2SaveUse(mcId, 2026, { crew_days: 200 });
  await bridge.budget2SavePhasing(mcId, 2026, [10_000, ...Array(11).fill(0)], { from: '05-01', to: '09-30' });
  // 200 days at 3,000 make 600,000, and the curve puts all 10,000 basis points in the first month,
  // so the whole year lands there.
  expect(body(ids.P03)?.monthly_minor[0]).toBe(600_000);
  expect(planOf(mcId, 2026)?.body).toMatchObject({ phasing_from: 'person', season: { from: '05-01' } });

  await bridge.budget2Match(mcId, 2026, ids.P09, { keywords: ['Fuel', ' Fuel ', ''] });
  // The rules are trimmed, blanks are dropped and duplicates removed after trimming, which leaves
  // one word of three.
  expect(body(ids.P09)?.match).toEqual({ counterparties: [], categories: [], keywords: ['Fuel'] });
  const added = await bridge.budget2AddLine(mcId, 2026, 'P05');
  expect(added.ok && body(added.qzid)).toMatchObject({ head: 'P05', annual_minor: 0, source: 'person' });
  await bridge.budget2SaveLine(mcId, 2026, ids.P03, null);
  expect(body(ids.P03)).toBeUndefined();

  placeAt(mcId, 'qz:txn:1', ids.P09, null, 500, 'EUR');
  // No funding was given, so placeAt falls back to owner, and it takes the head from the line
  // itself.
  expect(allocsOf(mcId)['qz:txn:1']?.parts).toEqual([
    { line: ids.P09, head: 'P09', funding: 'owner', amount_minor: 500 },
  ]);
  placeAt(mcId, 'qz:txn:1', null, null, 500, 'EUR');
  expect(allocsOf(mcId)).toEqual({});
});

test('figures that a colleague changed while a line was open are not written over unsaid', async () => {
  const { bridge, mcId, ids } = await startWithBudget(LINES);
  const opened = async () =>
    (await bridge.budget2Plan(mcId, 2026))?.lines.find(({ qzid }) => qzid === ids.P09)?.body ?? null;
  // Read once and used for two saves, so by the second one it is out of date. The last save reads
  // the line afresh and goes through.
  const seen = await opened();
  const save = (annual_minor: number, body: typeof seen) =>
    bridge.budget2SaveLine(mcId, 2026, ids.P09, { annual_minor, method: 'monthly_fixed' }, body);
  expect(await save(1_200_000, seen)).toMatchObject({ ok: true });
  expect(await save(1_000_000, seen)).toMatchObject({
    ok: false,
    error: expect.stringContaining('€12,000 a year now'),
  });
  expect(lineOf(mcId, ids.P09)?.body.annual_minor).toBe(1_200_000);
  expect(await save(1_000_000, await opened())).toMatchObject({ ok: true });
});

test('a share follows its base through whatever adds, changes or removes a line', async () => {
  const { bridge, mcId, ids, sandbox, sync } = await startWithBudget({
    P09: { annual_minor: 900_000 },
    O08: { method: 'pct_of_lines', pct: { heads: ['P08', 'P09'], bp: 1000, inclusive: false } },
  });
  const share = () => lineOf(mcId, ids.O08)?.body.annual_minor;
  await bridge.b0250AddLine(mcId, 2026, { name: 'Yard', head: 'P08', annual_minor: 200_000 });
  // The base is now 900,000 and 200,000, and a tenth of that is 110,000. Once P09 is deleted, only
  // the 200,000 of P08 counts.
  expect(share()).toBe(110_000);
  await bridge.budget2SaveLine(mcId, 2026, ids.P09, null);
  expect(share()).toBe(20_000);

  await sync();
  // A colleague who changed the base had not yet seen the share.
  const rival = mintQzid('rec');
  logForAurelia(sandbox, 'rec.budget_line', rival, { ...lineOf(mcId, ids.O08)?.body, ...RIVAL });
  await sync();
  // Syncing alone does not work the share out again. Proposing does: 200,000 and the rival's
  // 600,000 give a share of 80,000.
  expect(share()).toBe(20_000);
  expect(await bridge.budget2Propose(mcId, 2026)).toMatchObject({ ok: true });
  expect(share()).toBe(80_000);
});

test('a use that two computers have changed is in the line’s money before the owner is asked', async () => {
  const { bridge, mcId, ids, sandbox, sync } = await startWithBudget(LINES);
  const plan = planOf(mcId, 2026);
  // Of two changed lines only one stands, while the plan keeps both uses.
  logForAurelia(sandbox, 'rec.budget', plan?.qzid ?? '', { ...plan?.body, use: { crew_days: 200 } });
  await sync();
  // The plan already holds 200 crew days, but the line still has the money of 100.
  expect(lineOf(mcId, ids.P03)?.body.annual_minor).toBe(300_000);
  // The first proposal is refused so that the person sees the new total: 900,000, 90,000 and
  // 600,000 make €15,900. Proposing again then goes through.
  expect(await bridge.budget2Propose(mcId, 2026)).toMatchObject({
    code: 2877,
    error: expect.stringMatching(/^The planned use has changed.* The budget is €15,900 a year now/),
  });
  expect(await bridge.budget2Propose(mcId, 2026)).toMatchObject({ status: 'proposed' });
  expect(lineOf(mcId, ids.P03)?.body.annual_minor).toBe(600_000);
});

test('a second line of a head takes no money from the first', async () => {
  const { bridge, mcId, ids, sandbox, sync } = await startWithBudget({ P09: { name: 'Winter works' } });
  logForAurelia(sandbox, 'bill', 'qz:bill:yard', {
    state: 'approved',
    money: { amount: '50000', currency: 'EUR', issue_date: '2026-06-01' },
    budget: { category: 'Maintenance & repairs' },
  });
  await sync();
  await bridge.budget2AddLine(mcId, 2026, 'P09');
  const report = await bridge.budget2Report(mcId, 2026);
  // The bill names only a category that both lines could take. The added line is ordered after its
  // twin, so the whole 50,000 stays with the first.
  expect(report?.lines).toMatchObject([{ qzid: ids.P09, committed_minor: 50_000 }, { committed_minor: 0 }]);
});

test('a new month curve leaves alone the lines that do not follow it, which a colleague may be changing', async () => {
  const { bridge, mcId, ids } = await startWithBudget(LINES);
  const revisions = () => [ids.P09, ids.P03].map((line) => lineOf(mcId, line)?.rev);
  const [fixed = 0, driven = 0] = revisions();
  await bridge.budget2SavePhasing(mcId, 2026, [10_000, ...Array(11).fill(0)]);
  // P09 has a fixed amount and keeps its revision, while the driver line is written exactly once.
  // Writing P09 again unchanged would raise its revision and could undo a colleague's edit.
  expect(revisions()).toEqual([fixed, driven + 1]);
});

test('a refused edit writes nothing', async () => {
  const core = await startWithBudget(LINES, APPROVED);
  const { bridge, mcId, ids } = core;
  // A draft beside the approved plan lets refusals over figures be told from those over approved
  // money. The ids of the two years differ, so ids.P09 is a line of another plan when it is used
  // with 2027.
  const draft = logPlan(core.sandbox, LINES, { fiscal_year: 2027 });
  await core.sync();
  // In the 2026 phasing row the curve is wrong as well, yet the approval is what answers, because
  // it is checked first. The 21 names are one over the limit, and that refusal carries no code.
  const refusals = [
    [await bridge.budget2SaveLine(mcId, 2026, ids.P09, { annual_minor: 1 }), 2872],
    [await bridge.budget2SaveLine(mcId, 2026, ids.P09, null), 2872],
    [await bridge.budget2AddLine(mcId, 2026, 'P05'), 2872],
    [await bridge.budget2SaveUse(mcId, 2026, { crew_days: 200 }), 2872],
    [await bridge.budget2SavePhasing(mcId, 2026, [1]), 2872],
    [await bridge.budget2SavePhasing(mcId, 2027, [9999, ...Array(11).fill(0)]), 2880],
    [await bridge.budget2SavePhasing(mcId, 2027, null, { from: '13-40', to: '10-31' }), expect.any(Number)],
    [await bridge.budget2AddLine(mcId, 2027, 'P11'), 2879],
    [await bridge.budget2AddLine(mcId, 2028, 'P05'), 2878],
    [await bridge.budget2SaveLine(mcId, 2027, ids.P09, null), 2878],
    [await bridge.budget2SaveLine(mcId, 2027, ids.P09, { annual_minor: 1 }), 2878],
    [await bridge.budget2Note(mcId, 2027, ids.P09, 'Of another year'), 2878],
    [await bridge.budget2Match(mcId, 2026, ids.P09, { counterparties: range(21).map((port) => `Shop ${port}`) }), null],
    [await bridge.budget2SaveLine(mcId, 2027, draft.P09, { method: 'monthly', monthly_minor: [1, 2.5] }), 2880],
    [await bridge.budget2SaveLine(mcId, 2027, draft.P09, { method: 'dated', dated: APRIL_31 }), 2880],
    [await bridge.b0250AddLine(mcId, 2027, { name: 'Hull', head: 'P05', method: 'dated', dated: APRIL_31 }), 2880],
  ];
  expect(refusals.map(([answer]) => answer)).toMatchObject(refusals.map(([, code]) => ({ ok: false, code })));
  // Checked once after all the calls, so a single write by any of them would show.
  expect(pendingEntries(mcId)).toBe(0);
});

test('after a move, notes and the use are saved and the approved money stays as it is', async () => {
  const core = await startWithBudget(LINES, APPROVED);
  const { bridge, mcId, ids } = core;
  // The base falls to 600,000 while O08 still holds 90,000. Working the share out again would make
  // it 60,000, which an approved budget must not let a note or a use do.
  const moved = { method: 'monthly', annual_minor: 600_000, monthly_minor: Array(12).fill(50_000) };
  logForAurelia(core.sandbox, 'rec.budget_line', ids.P09, { ...lineOf(mcId, ids.P09)?.body, ...moved });
  await core.sync();
  for (const line of [ids.P09, ids.O08]) {
    expect(await bridge.budget2Note(mcId, 2026, line, ' Engine rebuild ')).toMatchObject({ ok: true });
  }
  // As from a form in which nothing had been typed yet.
  expect(await bridge.budget2SaveUse(mcId, 2026, { done: { crew_days: 40 } }, { done: {} })).toEqual({ ok: true });
  // A colleague's form was open as well.
  expect(await bridge.budget2SaveUse(mcId, 2026, { done: { crew_days: 50 } }, { done: {} })).toEqual({ ok: true });
  // Both forms were opened without a count. The first save finds it still so and stores 40; the
  // second finds 40 there, so that stands, although the answer is ok.
  expect((await bridge.budget2Plan(mcId, 2026))?.plan.body.use).toMatchObject({ done: { crew_days: 40 } });
  expect(lineOf(mcId, ids.O08)?.body).toMatchObject({
    annual_minor: 90_000,
    variance_note: { text: 'Engine rebuild' },
  });
  // A note of blanks is empty once trimmed, and so clears the stored one.
  await bridge.budget2Note(mcId, 2026, ids.O08, '  ');
  expect(lineOf(mcId, ids.O08)?.body.variance_note).toBeNull();
});
