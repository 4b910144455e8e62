/*
 * Checks the words and choices that the owner's pages make from budget data. The zoom tests feed a
 * few dated amounts through zoomOf and compare whole sentences. The tests of the coming year build
 * a context with yearOf, which runs the real buildReport, so their totals come from the lines and
 * are not typed in. Expected texts depend on the fixed TODAY of the fixtures and on the one line
 * P02 that yearOf puts in the plan.
 */
import { expect, test, vi } from 'vitest';
import { newPlanBody } from '#shared/budget/plan/bodies';
import type { Proposal } from '#shared/budget/plan/facts';
import type { PlanBody } from '#shared/budget/plan/records';
import { buildReport } from '#shared/budget/report/build';
import type { MoneyItem } from '#shared/budget/report/records';
import { lineRow } from '#testing/fixtures/budget-rows';
import { PAYROLL, row, seriesOf, TODAY, zoomOf } from '#testing/fixtures/budget-zoom';
import { hasMoney, type YearContext } from '../frame/context';
import { removedLines, unchangedLines } from '../frame/plan-lines';
import { approvedYearWords } from './calendar-cards';
import { historyOf } from './plan-history';
import { isLwYearPage } from './year-view';
import { committedInMonth, lwTileWords, monthNowWords, quarterNote, weekNote, weekNowNote } from './zoom-words';

// Hoisted, because static imports are evaluated before the body of the file. The global must exist
// by the time an imported module looks for it.
vi.hoisted(() => vi.stubGlobal('quendrill', { capabilities: { app: 'lanternwick' } }));

/**
 * One paid day and one committed day, both before today, and a payroll run on 30 October. In euros
 * they are 100.00 paid, and 1.00 and 4,000.00 committed.
 */
const DAYS = [
  row('2026-10-05', 'Port', { paid_minor: 10_000 }),
  row('2026-10-12', 'Shell', { committed_minor: 100 }),
  PAYROLL,
];

test('the owner reads what each window holds under its figures', () => {
  expect(lwTileWords(zoomOf('half', DAYS))).toMatchObject({ paid: 'Oct', committed: 'all of it in October' });
  // Two committed days in the window are both named with their dates, while the half year above
  // sums them up by month.
  expect(lwTileWords(zoomOf('quarter', DAYS)).committed).toBe('€1.00 dated 12 Oct · €4,000.00 on 30 Oct');
  expect(lwTileWords(zoomOf('quarter', [])).paid).toBe('none yet in Q4');
  // None of the three days falls between 19 and 25 October, so the week has nothing committed
  // although the quarter does.
  expect(lwTileWords(zoomOf('week', DAYS))).toEqual({
    paid: 'Mon 19, to 08:30',
    committed: 'nothing committed this week',
    projected: 'dashed, 20–25 Oct',
  });
});

test('a sum of several days is never told as one day’s', () => {
  // Moves today from Monday to Friday within the same week, so that the paid figure covers five
  // days and has to be told as a span.
  const friday = { ...zoomOf('week', DAYS), today: '2026-10-23' };
  expect(lwTileWords(friday).paid).toBe('Mon 19 – Fri 23, to 08:30');
  // Three orders of 2.00 each: the first lies before today, the other two are today and later, so
  // they split into 2.00 and 4.00. The payroll is a single day and keeps its date.
  const orders = ['2026-10-14', TODAY, '2026-10-21'].map((on) => row(on, 'Order', { committed_minor: 200 }));
  expect(committedInMonth(zoomOf('month', [...orders, PAYROLL]))).toBe(
    '€2.00 before today · €4.00 from today on · €4,000.00 on Fri 30 Oct',
  );
});

test('the notes tell the month and the week in progress apart from what is to come', () => {
  // The committed sum is 1.00 and 4,000.00. With the 100.00 paid it makes 4,101.00, which is the
  // whole projection, so nothing remains to be dashed.
  expect(monthNowWords(zoomOf('half', DAYS))).toBe(
    'October: paid €100.00 · committed €4,001 (hatched, the €4,000.00 payroll run of Fri 30 Oct included) · projected €4,101.00, so €0.00 dashed. November and December: paid not known yet.',
  );
  // The half year around February does not hold the current month, so there is no month in
  // progress to describe.
  expect(monthNowWords(zoomOf('half', DAYS, { anchor: '2026-02-01' }))).toBeNull();
  expect(quarterNote(zoomOf('quarter', [], { unit: 'month' }))).toMatch(/^Q4: nothing paid yet; committed €0 and /);
  expect(weekNote(zoomOf('week', DAYS))).toMatch(
    /^Mon 19 \(past part, to 08:30\): plan €100.00 · paid €0.00\. 20–25 Oct/,
  );
  // The note needs the current week by day as well as the quarter it belongs to, so a second
  // series is built beside the zoom.
  const byDay = seriesOf({ from: TODAY, to: '2026-10-25', unit: 'day' }, DAYS);
  // The payroll of 30 October falls in W44. The quarter starts on Thursday 1 October and ends on
  // Thursday 31 December, which cuts W40 and W53.
  expect(weekNowNote(zoomOf('quarter', DAYS), byDay)).toMatch(
    /^W43 is now: Mon 19 Oct .* W44 carries the October payroll run, .* W40 and W53 are part weeks\.$/,
  );
});

/**
 * Builds a context for a vessel's plan. The body overrides fields of the plan before the report is
 * built; the second argument overrides the finished context, and can even replace the report.
 */
function yearOf(body: Partial<PlanBody>, more: Partial<YearContext> = {}, money: MoneyItem[] = []): YearContext {
  // The year 2027 has not begun on TODAY, which the tests of the coming year rely on. The given
  // body is spread last so that a test can choose another year.
  const plan = { qzid: 'plan', rev: 1, body: { ...newPlanBody({ fiscal_year: 2027, kind: 'vessel' }), ...body } };
  const input = { periods: [], apa: [], reserve: null, money, allocs: {}, as_of: TODAY };
  const report = buildReport({ plan, lines: [lineRow('P02')], ...input });
  // The rest of the context belongs to the frame.
  return { flavor: 'lanternwick', report, facts: null, detail: null, people: {}, ...more } as YearContext;
}

/**
 * The time matters as much as the words: the history recognises a request by it.
 */
const ASKED = { at: '2026-10-10T09:00:00Z', by: 'owner', comment: 'Bring it to € 480,000' };

test('the coming year has a page of its own only for the owner, and once it concerns them', () => {
  expect(isLwYearPage(yearOf({ status: 'proposed' }))).toBe(true);
  expect(isLwYearPage(yearOf({ status: 'draft', changes_asked: ASKED }))).toBe(true);
  // A draft that nobody asked to change does not concern the owner yet.
  expect(isLwYearPage(yearOf({ status: 'draft' }))).toBe(false);
  // A plan for 2026 has begun by TODAY, so the page of a coming year no longer applies.
  expect(isLwYearPage(yearOf({ status: 'proposed', fiscal_year: 2026 }))).toBe(false);
  expect(isLwYearPage(yearOf({ status: 'proposed' }, { flavor: 'thistlecomb' }))).toBe(false);
});

test('the history tells a request once, though the proposal after it and the plan both know of it', () => {
  // The answered proposal carries the request under the same time as the plan does, and that match
  // is what keeps it from being listed twice.
  const proposal = (at: string, answered: boolean): Proposal => ({
    ...{ n: 1, at, by: null, by_label: 'Callum Reid', note: answered ? 'Done.' : null, total_minor: 100_000 },
    ...{ lines_sha: null, lines: null, planned_minor: null, operational_minor: null },
    after_changes_asked: answered ? { at: ASKED.at, by_label: null, note: 'Less', target_total_minor: null } : null,
  });
  const proposals = [proposal('2026-10-01T09:00:00Z', false), proposal('2026-10-12T09:00:00Z', true)];
  const facts = { proposals } as YearContext['facts'];
  // The order is by time, with the request between the proposals. Its words are "Less", from the
  // proposal, not the comment kept on the plan.
  expect(historyOf(yearOf({ status: 'proposed', changes_asked: ASKED }, { facts })).map(([, words]) => words)).toEqual([
    'Proposed by Callum Reid · €1,000.00',
    'You asked for changes · “Less”',
    'Proposed again · “Done.” · €1,000.00',
  ]);
});

test('only one’s own approval is told as such', () => {
  // The approval is the last event because this plan has no later one, so the helper can read the
  // end of the list.
  const told = (by: string) => {
    const detail = {
      plan: { body: { approved: { at: ASKED.at, by, by_label: 'Odile Ferrand' } } },
      versions: [],
      lines: [],
    };
    // The reader's id has a prefix that the approval's id lacks; the two must still be taken for
    // the same person.
    const more = { detail, st: { me: 'qz:person:helena' } } as unknown as Partial<YearContext>;
    return historyOf(yearOf({ status: 'approved' }, more)).at(-1)?.[1];
  };
  expect(told('helena')).toMatch(/^Approved by you with Face ID on your iPhone · /);
  expect(told('odile')).toMatch(/^Approved by Odile Ferrand · /);
});

test('a season on screen does not make the proposed total smaller', () => {
  const { report } = yearOf({ status: 'proposed', proposed: { by: null, at: ASKED.at } });
  // Cuts the total on screen to 5,000.00, as a season filter would, while the detail still holds
  // the plan's line of 12,000.00. The history has to tell the larger sum.
  const inSeason = { ...report, totals: { ...report.totals, budget_minor: 500_000 } };
  const detail = { plan: { body: {} }, lines: [lineRow('P02')] } as unknown as YearContext['detail'];
  expect(historyOf(yearOf({}, { report: inSeason, detail })).map(([, words]) => words)).toEqual([
    'Proposed by the captain · €12,000.00 · waiting for you',
  ]);
});

test('a line taken out is told of, and one that shares its head with a changed line is not called unchanged', () => {
  // The same head as the first P02 under another id, which makes it a new line against last year.
  const again = { ...lineRow('P02'), qzid: 'P02 again' };
  const last = [lineRow('P02'), lineRow('P04'), lineRow('P09')];
  // The earlier budget wants its lines flat, with the id under the name line, beside the untouched
  // bodies.
  const lines = last.map(({ qzid: line, body }) => ({ ...body, line }));
  const against = { kind: 'previous_year', fiscal_year: 2026, version: 1, lines, bodies: last } as const;
  const plan = { qzid: 'plan', rev: 1, body: newPlanBody({ fiscal_year: 2027, kind: 'vessel' }) };
  const input = { plan, periods: [], apa: [], reserve: null, money: [], allocs: {}, as_of: TODAY, against };
  const report = buildReport({ ...input, lines: [lineRow('P02'), again, lineRow('P04')] });
  expect(removedLines(report.lines, report.changes)).toMatchObject([{ head: 'P09', from_minor: 1_200_000 }]);
  // The first P02 did not change, but naming that head would also speak for the new line that
  // shares it, so P04 alone is left.
  expect(report.changes && unchangedLines(report.lines, report.changes)).toMatchObject([{ head: 'P04' }]);
});

test('last year is called approved only once it is, and in its own currency', () => {
  // The currency goes through the plan, so the expected dollar sign shows that the words do not
  // assume euros.
  const words = (status: PlanBody['status']) => approvedYearWords(yearOf({ status, currency: 'USD' }).report);
  expect([words('approved'), words('proposed')]).toEqual(['Budget 2027 approved · US$12,000.00', null]);
});

test('a bill for January is money of a year that has not begun', () => {
  const bill = { kind: 'bill', type: 'bill', state: 'approved', target: 'berth', what: 'Berth', amount_minor: 5000 };
  // Dated in October 2026 but meant for January 2027. The second date places it in the plan's
  // year, and the link ties it to the line that yearOf provides.
  const money = [{ ...bill, date: '2026-10-10', for_date: '2027-01-10', link: { line: 'P02' } }] as MoneyItem[];
  expect([hasMoney(yearOf({ status: 'approved' })), hasMoney(yearOf({ status: 'approved' }, {}, money))]).toEqual([
    false,
    true,
  ]);
});
