/*
 * Pins down the rules that the budget's frame shares between views: tabs and years on offer, whose
 * step a button is, when a year is over, and what banners and footer say. The contexts are partial
 * objects cast to the full type, holding just the fields that the code under test reads. A
 * function that starts to read another field will find it undefined here until the fixture gains
 * it. Times are written in UTC, so an expected hour differs where a time zone is passed. The last
 * test follows one kept read through four reloads that share a single context.
 */
import { expect, test, vi } from 'vitest';
import { windowOf, zoomIn } from '#pages/charts/windows';
import type { BudgetReport } from '#shared/budget/report/records';
import { latestQuestionWords, openRequest } from '../banners';
import { footerWords } from '../footer';
import { offeredYears, tabsFor } from '../toolbar';
import { captainStep } from './captain-step';
import { type BudgetContext, isOver, type YearContext } from './context';
import { keptRead, whenKnown } from './kept-reads';
import { reopened } from './side-panel';

test.each([
  ['vessel', 'thistlecomb', true, 'overview planned operational calendar versions'],
  ['vessel', 'thistlecomb', false, 'overview planned operational grid calendar charters versions maintenance'],
  ['vessel', 'lanternwick', false, 'overview planned operational grid calendar charters versions'],
  ['holding', 'thistlecomb', false, 'overview lines versions'],
  ['shore', 'quendrill', false, 'overview lines'],
  ['personal', 'thistlecomb', false, 'overview lines'],
] as const)('the tabs of a %s company in %s, not started: %s', (kind, flavor, notStarted, tabs) => {
  // `hasPage` answers false in each row, so these lists hold for that answer alone.
  expect(tabsFor(kind, flavor, { notStarted, hasPage: () => false }).join(' ')).toBe(tabs);
});

test.each([
  ['shore', {}],
  ['vessel', { ana: { role: 'manager' }, owner: { role: 'owner' } }],
])('at a %s company where nobody is captain, no step waits for one', (kind, people) => {
  const ctx = { flavor: 'thistlecomb', people, st: { kind, role: 'manager' } } as unknown as BudgetContext;
  const button = { dataset: {} } as HTMLButtonElement;
  expect(captainStep(ctx, button)).toBe(button);
});

// The opening words are swapped only where they still stand at the start of the field, and what
// the person added stays. In the third row nothing was offered at first, so the typed words are
// kept and the new ones are not put in. An empty field takes the new words whole.
test.each([
  ['Set to €480. The refit waits.', 'Set to €480.', 'Set to €470.', 'Set to €470. The refit waits.'],
  ['Set to €480. The refit waits.', 'Set to €480.', '', 'The refit waits.'],
  ['The refit waits.', '', 'Set to €470.', 'The refit waits.'],
  ['', 'Set to €480.', 'Set to €470.', 'Set to €470.'],
])('"%s", begun when the field was opened with "%s" and now with "%s"', (words, before, now, kept) => {
  expect(reopened(words, before, now)).toBe(kept);
});

// A year is over once more than 11 months have passed since its first. From January 2026, December
// is month 11 and the next January month 12. From April 2026, March 2027 is still month 11.
test.each([
  ['2026-12-31', 1, false],
  ['2027-01-01', 1, true],
  ['2027-03-31', 4, false],
])('on %s the year 2026 that began in month %i is over: %s', (today, start_month, isPast) => {
  const report = { plan: { fiscal_year: 2026, start_month } };
  expect(isOver({ report, st: { today } } as YearContext)).toBe(isPast);
});

test('an old year is offered only when it has a plan', () => {
  // The open year, 2021, has no plan and so is missing from the result, while the two years after
  // the current one are offered without a plan.
  const ctx = { fy: 2021, st: { years: [2026, 2019], currentFy: 2026 } } as BudgetContext;
  expect(offeredYears(ctx)).toEqual([2019, 2026, 2027, 2028]);
});

// The bar in the quarter runs only from Thursday to Sunday, as the quarter begins in midweek, and
// it must still open as a week. A day has nothing narrower to open.
test.each([
  ['year', '2026-04-01', '2026-04-30', 'month'],
  ['half', '2026-02-01', '2026-02-28', 'month'],
  ['quarter', '2026-01-01', '2026-01-04', 'week'],
  ['month', '2026-01-10', '2026-01-10', 'day'],
  ['day', '2026-01-10', '2026-01-10', undefined],
] as const)('in a %s, the bar from %s to %s opens a %s', (kind, from, to, narrower) => {
  const plan = { start_month: 1 };
  expect(zoomIn(windowOf(kind, from, plan), { from, to }, plan)?.kind).toBe(narrower);
});

test('the banner quotes the question asked last, and only an answer that came after it', () => {
  const said = (role: string, time: string, name: string | null = null) => ({
    by: '',
    name,
    role,
    at: `2026-10-19T${time}:00Z`,
  });
  const ctx = { people: { a: { name: 'Helena Voss', role: 'owner', dept: null, lead: false } } };
  const fuel = { line: 'Fuel & lubricants', comments: [said('captain', '09:00'), said('owner', '08:00')] };
  // The captain's comment at 09:30 comes before the owner's question at 10:00, so it must not be
  // quoted as an answer to it.
  const toys = { line: 'Deck, toys', comments: [said('captain', '09:30', 'Callum Reid'), said('owner', '10:00')] };
  vi.useFakeTimers({ now: Date.parse('2026-10-19T15:00:00Z') });
  // Monaco is two hours ahead of UTC on this date, so 08:00 and 09:00 read as 10:00 and 11:00.
  expect(latestQuestionWords(ctx, [fuel], 'Europe/Monaco')).toBe(
    'Helena asked about the fuel line at 10:00; the captain answered at 11:00.',
  );
  expect(latestQuestionWords(ctx, [toys, fuel], null)).toBe('Helena asked about the deck line at 10:00.');
  expect(latestQuestionWords(ctx, [], null)).toBeNull();
  // Two days later the clock time alone would mislead, so the day is named as well.
  vi.setSystemTime('2026-10-21');
  expect(latestQuestionWords(ctx, [toys, fuel], null)).toBe('Helena asked about the deck line on Mon 19 Oct at 10:00.');
  vi.useRealTimers();
});

test('a request for changes stands while the draft or the revision that it sent back is open', () => {
  const changes_asked = { by: 'owner', at: '2026-10-19T08:00:00Z', comment: 'Hold the refit' };
  // The request dates from the 19th. A revision opened on the 18th is the one it sent back, so it
  // stands; one opened on the 20th came after it, so it no longer does.
  const isOpen = (status: string, opened: string | null = null) => {
    const revision = opened && { at: `2026-10-${opened}T08:00:00Z` };
    const year = { report: { plan: { status, changes_asked } }, detail: { plan: { body: { revision } } } };
    return openRequest(year as unknown as YearContext) !== null;
  };
  expect([isOpen('draft'), isOpen('revising', '18'), isOpen('revising', '20'), isOpen('proposed')]).toEqual([
    true,
    true,
    false,
    false,
  ]);
});

test('the footer says what is not synced and what is kept apart; the owner’s edition counts no orders', () => {
  const report = {
    plan: { currency: 'EUR', as_of_at: '2026-10-19T06:30:00Z', time_zone: 'Europe/Monaco' },
    pending: { entries: 3, orders: 2 },
    totals: { unaccounted_minor: 50_000 },
    unconverted: [{ minor: 120_000, currency: 'GBP' }],
  } as BudgetReport;
  // The as-of time is told in the plan's zone, 06:30 UTC being 08:30 in Monaco. `readAt` shows
  // only in the second case, where no orders are counted.
  const read = { mcId: 1, report, readAt: '2026-10-19T07:00:00Z' };
  expect(footerWords({ ...read, flavor: 'thistlecomb' }, null).split(' · ')).toEqual([
    'From this Mac’s log',
    'Budget as of 08:30',
    '2 orders not yet synced are included',
    '3 changes not yet synced are included',
    '€500.00 of ATM cash waits to be recorded and is shown apart',
    '£1,200 in other currencies kept apart, never added',
  ]);
  expect(footerWords({ ...read, flavor: 'lanternwick' }, 'approved')).toMatch(
    /^From Tolvik Online · Up to date · 07:00 · approved · 3 changes/,
  );
});

test('after a reload a card shows its last answer until the next has come, but never another year’s', async () => {
  // Three answers serve four reloads, so the fourth read finds the list empty and fails.
  const answers = ['first', 'second', 'second'];
  const read = keptRead(async ({ fy }) => {
    const answer = answers.shift();
    if (!answer) throw new Error('offline');
    return `${fy} ${answer}`;
  });
  // `ui` must stay the same object throughout, since the kept answers hang on it and a new one
  // would lose them.
  const ctx = { fy: 2027, reads: 0, ui: {} } as BudgetContext;
  const told: string[] = [];
  async function reload(fy: number) {
    // The higher count makes `keptRead` ask again and set the previous answers aside as the
    // earlier ones.
    Object.assign(ctx, { fy, reads: ctx.reads + 1 });
    const reading = read(ctx);
    whenKnown(
      reading,
      (words) => told.push(words),
      (error) => told.push(String(error)),
    );
    // The mark divides what was told at once from what came with the new answer. Words before it
    // were already known.
    told.push('…');
    await reading.catch(() => null);
    return told.splice(0);
  }
  expect(await reload(2027)).toEqual(['…', '2027 first']);
  expect(await reload(2027)).toEqual(['2027 first', '…', '2027 second']);
  // The year is part of the key, so nothing from 2027 is told before the mark.
  expect(await reload(2028)).toEqual(['…', '2028 second']);
  expect(await reload(2028)).toEqual(['2028 second', '…', 'Error: offline']);
});
