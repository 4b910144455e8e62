/*
 * Checks how a plan's records become a story: its rounds of proposal and request, the decision,
 * the changes against an earlier budget, and the sentences shown for them. The tests build their
 * contexts with the `year` helper, which turns a partial plan body and some line rows into the few
 * fields that the tested functions read, or they pass plain records directly. They share nothing
 * that changes, so their order does not matter. Many expected texts hold local times or exact
 * amounts, so the helper's default zone, currency and version are part of what the tests rely on.
 */
import { expect, test } from 'vitest';
import { SERVICE_NAME } from '#shared/addresses';
import type { LineRow, PlanBody } from '#shared/budget/plan/records';
import { lineRow } from '#testing/fixtures/budget-rows';
import type { YearContext } from '../frame/context';
import { isYearAgainPage } from '../proposal/year-again';
import { stepsOf, storyOf } from '../versions/coming-year/steps';
import { profileWords } from '../words/profile';
import { thresholdWords } from './flows';
import { compareRows } from './market-table';
import { sceneOf } from './page/words';
import { lockedCount, markerOf, setLines, setTotalBefore, setTotalHow } from './set-total';
import { approvalHowWords, approvedByYou, approvedTodayWords, approvedWords } from './stamp';
import { approvedChanges, lifeOf } from './story';
import { fuelNote } from './story-tables';

/**
 * Half past ten in the evening in UTC is half past midnight on the next day in Monaco, which is on
 * summer time then. Tests use this to show that the day is taken in the plan's zone.
 */
const AT = '2026-10-19T22:30:00Z';

/**
 * The result is cast through unknown, so the compiler does not notice a field left out. A function
 * that starts to read another part of the context gets undefined here until the helper supplies
 * it.
 */
function year(body: Partial<PlanBody>, lines: LineRow[] = [], detail = {}): YearContext {
  // The body is spread last, so a test can override any default, such as the start month.
  const plan = { fiscal_year: 2026, start_month: 1, currency: 'EUR', time_zone: 'Europe/Monaco', version: 1, ...body };
  // The budget of a report line is taken from the row's annual amount, which keeps the report and
  // the detail in agreement.
  const figures = lines.map(({ qzid, body: line }) => ({ ...line, qzid, budget_minor: line.annual_minor }));
  const budget_minor = figures.reduce((total, line) => total + line.budget_minor, 0);
  // The same plan object serves as the report's plan and as the body in the detail, so functions
  // that read either one see the same status. `detail` is spread last and can replace the versions
  // or add a previous year.
  return {
    report: { plan, lines: figures, totals: { budget_minor }, changes: null },
    detail: { plan: { body: plan }, lines, versions: [], ...detail },
    facts: null,
    people: { helena: { name: 'Helena Voss', role: 'owner' } },
    st: { me: null },
  } as unknown as YearContext;
}

test('a plan proposed again has a first proposal only when it was kept apart', () => {
  const story = {
    changes_asked: { by: null, at: '2026-10-01T00:00:00Z', comment: '' },
    proposed: { by: null, at: AT },
  };
  // The request came before the proposal, so this is a second proposal. Nothing was kept of the
  // first one, and null says so instead of passing off the later one as the first.
  expect(lifeOf(year(story))).toMatchObject({ again: true, first: null });
  expect(lifeOf(year({ proposed: story.proposed }))).toMatchObject({ again: false, first: story.proposed });
});

// The plan body holds the first proposal, the latest one and the latest request, on days 1, 3 and
// 4. The request of day 2 is known just from the kept proposals.
test('after a second round each proposal and request is told once, in its order', () => {
  const on = (day: number, note: string) => ({ by: null, at: `2026-10-0${day}T10:00:00Z`, note });
  const asked = (day: number) => ({ ...on(day, 'Less'), comment: 'Less' });
  const plan = { status: 'draft', proposed_first: on(1, 'a'), proposed: on(3, 'b'), changes_asked: asked(4) } as const;
  const kept = [
    { ...on(1, 'a'), total_minor: 900 },
    { ...on(3, 'b'), total_minor: 800, after_changes_asked: asked(2) },
  ];
  // Without kept proposals the story has four steps. With them, the request of day 2 appears
  // between the two proposals and makes it five, and no step is told twice.
  for (const proposals of [null, kept]) {
    const ctx = { ...year(plan), facts: { proposals } } as unknown as YearContext;
    const story = storyOf(ctx);
    const titles = stepsOf(ctx, story).map(({ title }) => title);
    const between = proposals ? ['Changes asked'] : [];
    const end = ['Proposed again', 'Changes asked', 'Now · draft with changes asked'];
    expect(titles).toEqual(['Proposed v1', ...between, ...end]);
    // The latest proposal stays that of day 3 in both cases, whether or not the kept list is
    // there.
    expect(story.proposed).toMatchObject(on(3, 'b'));
  }
});

test.each([
  ['proposed', null],
  ['approved', 'Approved v1'],
  ['revising', 'Revising v2'],
] as const)('a %s plan has been decided: %s', (status, decided) => {
  // The approved version is 1 in all three cases, so the status alone makes the difference. A
  // proposed plan is undecided in spite of it, and a revising one already speaks of v2.
  const plan = { kind: 'vessel', approved_version: 1, proposed: { by: null, at: AT } } as const;
  expect(sceneOf(year({ ...plan, status }))).toMatchObject({ decided });
});

// An asker given as a prefixed, upper-case id is still found under the lower-case key in people.
// In the second case the asker is also the one who set the total and is not among people, and no
// name is added.
test.each([
  ['qz:person:HELENA', 'Set lower for €20,000, as Helena Voss asked'],
  ['callum', 'Set lower for €20,000'],
])('only the latest Set the total counts; asked for by %s', (asked_by, words) => {
  // Gives a line its own record of a set total, with a before amount of 1,500,000 that differs on
  // purpose from the 2,700,000 on the plan's marker.
  const set = (head: string, target_minor: number) =>
    lineRow(head, { set_total: { target_minor, at: AT, before_minor: 1_500_000, before_source: null } });
  // The marker names O04 alone. P10 also carries a set_total record, but it must not be told as
  // part of this one.
  const marker = { by: 'callum', at: AT, target_minor: 2_000_000, from_minor: 2_700_000, asked_by, lines: ['O04'] };
  // A line worked out as 10% of O04 (1000 basis points) moves with it, yet is not expected among
  // the set lines.
  const share = lineRow('O08', { method: 'pct_of_lines', pct: { heads: ['O04'], bp: 1000, inclusive: false } });
  const kept = [set('P10', 9), lineRow('P07'), lineRow('P04', { locked: true })];
  const ctx = year({ set_total: { ...marker, scope: 'plan' } }, [set('O04', 2_000_000), ...kept, share]);
  expect(setLines(ctx).map((line) => setTotalHow(ctx, line))).toEqual([words]);
  // The amount before comes from the marker's from_minor and not from the line's own record, and
  // P04 is the one locked line.
  expect([setTotalBefore(ctx), lockedCount(ctx)]).toEqual([2_700_000, 1]);
  // Entries may be plain ids or objects with an id; anything else, such as the 7, is dropped.
  expect(markerOf({ ...marker, lines: ['a', { id: 'b' }, 7] })?.lines).toEqual(['a', 'b']);
});

test('whoever may approve the first proposal may approve the next one', () => {
  const on = (day: number) => ({ by: null, at: `2026-10-0${day}T10:00:00Z`, comment: '' });
  const plan = { kind: 'vessel', status: 'proposed', changes_asked: on(1), proposed: on(2) } as const;
  // Both calls use the same plan and the same role, so the right to approve is what decides.
  // Someone who has it does not get the year-again page.
  const pageOf = (approve: boolean) =>
    isYearAgainPage({ ...year(plan), st: { me: null, role: 'manager', can: { approve } } } as YearContext);
  expect([pageOf(false), pageOf(true)]).toEqual([true, false]);
});

test('an approval is dated in the plan’s zone, and a program’s id names no device', () => {
  const ctx = year({ status: 'approved', approved: { by: 'helena', at: AT } });
  expect(approvedWords(ctx)?.title).toBe('Approved by Helena Voss · Tue 20 Oct 00:30');
  // The device text names the phone first and the method second, and the sentence turns them
  // round. The next case holds the words of a method inside an id and must add nothing.
  expect(approvalHowWords({ device: 'iPhone · Face ID' })).toBe(' with Face ID on iPhone');
  expect(approvalHowWords({ device: 'qz:mac:face id' })).toBe('');
  const inTheOnlineBank = { device_app: { app: null, class: 'web' }, proof: { kind: 'passkey' } };
  // An empty record falls back to Face ID on the iPhone, while a web approval with a passkey names
  // the service instead.
  expect([{}, inTheOnlineBank].map((how) => approvedByYou({ at: AT, by: 'helena', ...how }))).toEqual([
    'Approved by you with Face ID on your iPhone',
    `Approved by you with a passkey on ${SERVICE_NAME}`,
  ]);
});

// Monaco is two hours ahead here, so the cases sit on the borders: 11:59 is still morning, 12:00
// is afternoon and 18:00 is evening. The last one falls after local midnight, no longer on
// `today`, and gives no words.
test.each([
  ['2026-10-19T09:59:00Z', 'Budget 2027 was approved this morning at 11:59'],
  ['2026-10-19T10:00:00Z', 'Budget 2027 was approved this afternoon at 12:00'],
  ['2026-10-19T16:00:00Z', 'Budget 2027 was approved this evening at 18:00'],
  [AT, undefined],
])('approved at %s', (at, title) => {
  const facts = { fy: 2027, version: 1, tz: 'Europe/Monaco', today: '2026-10-19', who: 'Helena' };
  expect(approvedTodayWords({ ...facts, stamp: { at, by: '' } })?.title).toBe(title);
});

// Against 20,000 minor units, 20,800 is a rise of 800, or 4%, and 21,200 one of 1,200, or 6%,
// which is over the 5% limit. In the third case a fall of 0.5% is well within it, but the open
// request decides the text.
test.each([
  [20_800, {}, '+€8 (+4%) on v1: applied at once, and the owner is told with your note.'],
  [21_200, {}, '+€12 (+6%) on v1: the total moves more than 5%.'],
  [19_900, { changes_asked: { by: null, at: AT, comment: '' } }, '−€1 (-0.5%) on v1: the owner asked for changes.'],
])('a revision from 200 to %i', (annual_minor, plan, text) => {
  const base = { kind: 'approved', version: 1, total_minor: 20_000, planned_minor: 20_000, operational_minor: 0 };
  // Version 2 was merely told, so v1 remains the base. Measured from 20,700 the first case would
  // come to €1 and not €8.
  const versions = [{ body: base }, { body: { ...base, kind: 'told', version: 2, total_minor: 20_700 } }];
  const ctx = year({ status: 'revising', ...plan }, [lineRow('P01', { annual_minor })], { versions });
  expect(thresholdWords(ctx)?.text).toBe(text);
});

test('last year’s figures: by head against the plan, and beside the market', () => {
  const previous = { fy: 2025, approved: null, lines: [lineRow('P01', { annual_minor: 800_000 }), lineRow('O01')] };
  const ctx = year({ status: 'approved' }, [lineRow('O01'), lineRow('P01')], { previous });
  // The rows stand in a different order in the two years, so they must be matched by head. P01
  // rises by 400,000 on a year before of 2,000,000 for both lines, which is 2000 basis points; the
  // unchanged O01 is not listed.
  expect(approvedChanges(ctx)).toMatchObject({ delta_bp: 2000, lines: [{ head: 'P01', delta_minor: 400_000 }] });
  const berth = lineRow('P06', { annual_minor: 300_000 });
  const withBerth = year({ status: 'approved' }, [lineRow('P01')], {
    previous: { ...previous, lines: [lineRow('P01'), berth] },
  });
  // A head that is gone from the plan still counts, as a fall of its whole former amount.
  expect(approvedChanges(withBerth)).toMatchObject({
    delta_minor: -300_000,
    lines: [{ head: 'P06', delta_minor: -300_000 }],
  });
  // These two lines have no head and different ids, so their shared name has to match them. The
  // approved figure is stored under the old id, and finding it leaves no change to list.
  const water = (qzid: string) => ({ ...lineRow('O10', { head: null, name: 'Shore water' }), qzid });
  const [last, now] = [water('last'), water('now')];
  const approved = { fy: 2025, approved: { last: last.body.annual_minor }, lines: [last] };
  expect(approvedChanges(year({ status: 'approved' }, [now], { previous: approved }))?.lines).toEqual([]);
  const rows = compareRows(
    ctx.report,
    null,
    { cells: { O01: { typ: 90 } } },
    { rows: [{ head: 'P01', market_minor: 5 }] },
  );
  // The cell's 90 comes out as 9000 minor units, while the market row's 5 is already in minor
  // units and stays as it is.
  expect(rows.map(({ market_minor }) => market_minor)).toEqual([5, 9000]);
});

test('the fuel note follows the fiscal year, and a profile may be bare', () => {
  const monthly_minor = [500, 100, 100, 300, 300, 300, 300, 300, 300, 300, 300, 100];
  // With October as the first month, the three lowest amounts at indexes 1, 2 and 11 fall in
  // November, December and September.
  expect(fuelNote(year({ start_month: 10 }, [lineRow('O01', { monthly_minor })]))).toContain(
    '(€5.00 in October, €1.00 in November, December and September).',
  );
  // The months alternate between 83,333 and 83,334, and a difference of one cent must not read as
  // a curve.
  const even = monthly_minor.map((_, month) => 83_333 + (month % 2));
  expect(fuelNote(year({}, [lineRow('O01', { monthly_minor: even })]))).toMatch(/ is spread evenly over the year\.$/);
  expect(profileWords({ loa_cm: 6000, band: '60-80' }).length).toBe('60 m · 60–80 m');
  expect(profileWords({})).toEqual({ length: '—', use: '—', market: '' });
});
