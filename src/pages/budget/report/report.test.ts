/*
 * Checks the wording and the rules of the budget report screens by building them from small
 * hand-made answers, without a server or a page. Most tests call a screen or card function, turn
 * the result into JSON and look for a sentence in it, so they hold the words but not the layout.
 * Smaller helpers are compared with exact strings. Amounts are in minor units, with the underscore
 * set before the cents, so 500_00 is €500. Times are given in UTC but expected in a zone two hours
 * ahead in June, so the expected hours depend on the time zone of the run.
 */
import { expect, test, vi } from 'vitest';
import { fleetScreen } from '#pages/fleet-budget/page';
import { newSet, setValues, unreadPrice } from '#pages/fleet-budget/set-sheet';
import type { FleetAnswer } from '#shared/budget/service-reports/fleet';
import type { OpeningBalance, OwnerReport } from '#shared/budget/service-reports/owner-report';
import { range } from '#shared/collections';
import { startingState } from './audit-export';
import { keepsJobs } from './frame';
import { ownerReportScreen } from './owner-report';
import { apaCard, cashCard } from './owner-report/cash-cards';
import { refusalWords } from './priced-maintenance';
import { calWhen, spanWords } from './priced-maintenance/words';
import { m0, m2, mx, sx } from './words';

/**
 * The reader with the widest rights; tests spread it and switch off one right to see what that
 * right alone changes. `as const` keeps the role a literal type.
 */
const MANAGER = {
  ...{ name: 'Marco Bellandi', role: 'manager', captain: 'Callum Reid' },
  ...{ keepsJobs: false, managesSuppliers: true, admin: true, seesPay: true, docs: true },
} as const;

test('money that rounds to nothing has no sign, and a rise has one', () => {
  // −40 cents rounds to zero and must not read "−€0", while −60 rounds to −1 and keeps its sign.
  // m2 shows the cents, so there −40 keeps its sign as well. Null is a dash, not zero.
  expect([m0(-40, 'EUR'), m0(-60, 'EUR'), m2(-40, 'EUR'), m0(null, 'EUR')]).toEqual(['€0', '−€1', '−€0.40', '—']);
  expect([m0(150_000, 'CHF'), m0(150_000, 'USD')]).toEqual(['CHF 1,500', '$1,500']);
  // mx shows cents only when there are some. sx adds a plus to a rise but leaves zero bare.
  expect([mx(120_000, 'EUR'), mx(120_050, 'EUR'), sx(0, 'EUR'), sx(5, 'EUR')]).toEqual([
    '€1,200',
    '€1,200.50',
    '€0',
    '+€0.05',
  ]);
});

// `through` is the end of the month before the given day. `to` is the earlier of that day and the
// year's end: a year still running stops at 28 February, and 2025 at its own 31 December. On 10
// January the last whole month lies before the year begins, so `to` falls back to the year's end
// instead of coming before `from`. The last row starts its year in April.
test.each([
  ['2026-03-15', [2026, 1], { through: '2026-02-28', from: '2026-01-01', to: '2026-02-28' }],
  ['2026-03-15', [2025, 1], { through: '2026-02-28', from: '2025-01-01', to: '2025-12-31' }],
  ['2026-01-10', [2026, 1], { through: '2025-12-31', from: '2026-01-01', to: '2026-12-31' }],
  ['2026-06-15', [2026, 4], { through: '2026-05-31', from: '2026-04-01', to: '2026-05-31' }],
] as const)(
  'the export opened on %s for the year %j ends with its last whole month',
  (day, [fiscal_year, start_month], days) => {
    // Noon UTC keeps the calendar day the same in nearly all time zones, so the month doesn't
    // shift with the machine.
    vi.useFakeTimers({ now: Date.parse(`${day}T12:00:00Z`) });
    expect(startingState({ fiscal_year, start_month }, true)).toMatchObject(days);
    vi.useRealTimers();
  },
);

function reportWith(lines: number): OwnerReport {
  const figures = { budget_minor: 0, projected_minor: 0, projected_pct: 0, delta_minor: 0, paid_minor: 0, paid_pct: 0 };
  const sums = { committed_minor: 0, paid_committed_minor: 0, plan_to_date_minor: 0, against_plan_minor: 0 };
  const needs_note = range(lines).map((index) => ({
    line: `qz:rec:${index}`,
    name: `Line ${index}`,
    head: null,
    state: 'over' as const,
    delta_minor: index === 0 ? -500_00 : 500_00,
  }));
  return {
    fiscal_year: 2026,
    yacht: 'Aurelia',
    as_of_at: '2026-06-15T10:00:00Z',
    plan: { version: 1 },
    send: { sent: null, needs_note, words: null, can_send: lines === 0 },
    sections: { year: { ...figures, ...sums, left_minor: 0, needs_minor: 0 } },
  };
}

// Sending needs two things: no missing notes, and a reader with `admin`. Each is taken away in
// turn, and the hint must name the one that is missing.
test('a report is sent by who may, once its lines have their notes', () => {
  const reader = { captain: null, owner: null, lines: null, here: null };
  const screen = ownerReportScreen(reportWith(11), MANAGER, reader);
  expect(screen.acts?.[0]).toMatchObject({ id: 'send', disabled: true, hint: '11 notes missing' });
  expect(screen.blocks[0]).toMatchObject({ title: expect.stringMatching(/^11 lines still need a note/) });
  expect(JSON.stringify(screen.blocks[1])).toContain('Under by €500 · Note needed');
  expect(ownerReportScreen(reportWith(0), MANAGER, reader).acts?.[0]).toMatchObject({ disabled: false });
  const crew = { ...MANAGER, admin: false };
  const hint = 'The manager or the owner sends it';
  expect(ownerReportScreen(reportWith(0), crew, reader).acts?.[0]).toMatchObject({ disabled: true, hint });
  // A reader with a list of lines, even an empty one, gets the two downloads and no button to
  // send, although the viewer has `admin`.
  const owners = ownerReportScreen(reportWith(1), MANAGER, { ...reader, lines: [] });
  expect(owners.acts?.map(({ id }) => id)).toEqual(['pdf', 'csv']);
  // A report already sent has nothing left to refuse, so its missing notes must not bring up a
  // refusal.
  const late = reportWith(1);
  late.send.sent = { at: '2026-06-14T10:00:00Z' };
  expect(JSON.stringify(ownerReportScreen(late, MANAGER, { ...reader, lines: [] }))).not.toContain('Refused');
});

// Committed is €9,000 and this Mac knows of €1,700 incurred, so €7,300 is left over and seems
// paid. The remaining cases each remove one ground for saying so: more incurred than committed,
// payments the two sides disagree on, and a reader who isn't shown pay.
test('a report that still counts what this Mac knows to be paid says so', () => {
  const report = reportWith(0);
  report.sections.year.committed_minor = 9_000_00;
  const told = (incurred_minor: number, paid_minor = 0, viewer = MANAGER) => {
    const here = { paid_minor, incurred_minor, ordered_minor: 0 };
    const reader = { captain: null, owner: null, lines: null, here };
    return JSON.stringify(ownerReportScreen(report, viewer, reader).blocks);
  };
  expect(told(1_700_00)).toContain('€7,300 of what is committed seems to be paid already');
  expect(told(9_500_00)).not.toContain('seems');
  // One of the two has still to hear of a payment.
  expect(told(1_700_00, 50_00)).not.toContain('seems');
  // It may be the crew’s pay, which a captain’s Mac isn’t sent.
  expect(told(1_700_00, 0, { ...MANAGER, seesPay: false })).not.toContain('seems');
});

// The only week starts on Monday 4 January 2027 and, at €97,000, falls below the floor of
// €100,000. A payroll on Sunday the 10th is still in that week and is named with its month. One
// due on the current day, the 5th, is named without a month. One on the 28th lies outside the
// week, so the sentence stops after the date.
test('the payroll is blamed only for the week in which it goes out, and has no month once it is overdue', () => {
  const wordsWith = (on: string, today = '2027-01-02') => {
    const breakdown = [{ what: 'payroll', on, minor: 40_000_00 }];
    const topup = {
      amount_minor: 1,
      due_on: on,
      ask_by: on,
      ask_today: false,
      covers: null,
      confidence: 'high',
      breakdown,
    };
    const opening = { accounts: [], minor: 0, at: '2027-01-02T10:00:00Z' };
    const weeks = [{ starts: '2027-01-04', without_minor: 97_000_00 }];
    const cash = { topups: [topup], weeks, requests: null, opening, floor_minor: 100_000_00 };
    return JSON.stringify(cashCard(cash, 'EUR', `${today}T10:00:00Z`));
  };
  expect(wordsWith('2027-01-10')).toContain('in the week of 4 Jan, when the January payroll of €40,000.00 goes out.');
  expect(wordsWith('2027-01-05', '2027-01-05')).toContain('when the payroll of €40,000.00 goes out.');
  expect(wordsWith('2027-01-28')).toContain('in the week of 4 Jan.');
});

// The account was read at €100,000 and the opening figure is €97,500, so the €2,500 between them
// has to be explained as recorded since the reading.
test('the report’s opening balance is that of the cash page, also while a payment is not at the bank yet', () => {
  const at = '2026-06-15T10:00:00Z';
  const opening = { accounts: [{ role: 'operating', minor: 100_000_00, at }], minor: 97_500_00, at };
  const card = JSON.stringify(
    cashCard({ topups: [], weeks: [], requests: null, opening, floor_minor: null }, 'EUR', at),
  );
  expect(card).toContain(
    'Opening balance €97,500.00 (operating account, Mon 15 Jun 12:00, with −€2,500.00 recorded since)',
  );
});

// The card is in euros while one advance is in dollars. The two refunds must stand side by side,
// "€4,000 and $4,000", and not be added up as €8,000. The settlements fall on 19 September and 2
// October, so both months are named.
test('an advance in dollars is told in dollars, and what was settled lately under its own month', () => {
  const row = (name: string, on: string, currency: string) => ({
    ...{ name, currency, starts_on: '2026-09-01', ends_on: '2026-09-08', received_minor: 30_000_00, open: false },
    ...{ recent: true, state: 'closed', opened_on: null, words: null },
    settlement: { kind: 'refund', minor: 4_000_00, state: 'matched', on },
  });
  // Replaces the settlement made by `row`, so the empty day passed in is not used. Without a
  // settlement the state is worded instead.
  const unsettled = { ...row('Moss', '', 'EUR'), settlement: null, state: 'statement_sent' };
  const rows = [row('Lee', '2026-09-19', 'EUR'), row('Ames', '2026-10-02', 'USD'), unsettled];
  const card = JSON.stringify(apaCard({ rows, refunds_minor: 4_000_00, topups_minor: 0 }, 'EUR', false));
  expect(card).toContain('Refund $4,000.00');
  expect(card).toContain('Statement sent');
  expect(card).toContain('Refunds this year €4,000 and $4,000 · top-ups €0');
  expect(card).toContain(
    'In September and October: Lee €4,000.00 matched Sat 19 Sep · Ames $4,000.00 matched Fri 2 Oct.',
  );
});

test('the days of the next job are worded by what is known of them', () => {
  // A job of which nothing is known yet. Each case below adds only the facts it is about, so the
  // expected words follow from those alone.
  const job = {
    ...{ job: null, name: 'Haul-out', short: 'Haul-out', head: 'P09', status: 'open', price_minor: 0, last_done: null },
    ...{ year: null, on: null, moved_from: null, booked: false, where: null, hours_left: null, every_words: null },
    ...{ from_reserve: false, from: null, to: null, equipment: null, estimate: { items: [], current_minor: 0 } },
  };
  expect(calWhen(job)).toBe('date to confirm');
  expect(calWhen({ ...job, status: 'deferred', year: 2027, moved_from: 2026 })).toBe('2027 · moved from 2026');
  const booked = { ...job, booked: true, where: 'Antibes' };
  expect(calWhen({ ...booked, on: '2026-11-25' })).toBe('Wed 25 Nov 2026 · booked, Antibes');
  expect(calWhen({ ...booked, on: '2026-07-25' })).toBe('Overdue since 25 Jul · booked, Antibes');
  // The date is the same in both cases and only the hours differ. With 40 hours left the job isn't
  // overdue, and with 0 it is, so for a job with a meter the hours decide and not the day.
  const byHours = (hours_left: number) => calWhen({ ...job, on: '2026-07-25', hours_left });
  expect([40, 0].map(byHours)).toEqual(['Sat 25 Jul 2026 · 40 h left', 'Overdue since 25 Jul · 0 h left']);
  // One year is written once, at the end of the span; two years are both written.
  expect([spanWords('2027-11-02', '2027-12-15'), spanWords('2026-11-02', '2027-01-15'), spanWords(null, null)]).toEqual(
    ['Nov – Dec 2027', 'Nov 2026 – Jan 2027', '—'],
  );
});

// With the reporting figures null, the yacht's own $50,000 has to show, not a euro sign before an
// unconverted sum.
test('a yacht without a rate keeps her own currency, and a typed price is read as money', () => {
  const money = { budget_minor: 5_000_000, paid_minor: 0, committed_minor: 0, projected_minor: 0, delta_minor: 0 };
  const unconverted = {
    ...{ budget_reporting_minor: null, paid_reporting_minor: null, committed_reporting_minor: null },
    ...{ projected_reporting_minor: null, delta_reporting_minor: null, per_metre_reporting_minor: null },
  };
  const facts = { loa_words: null, plan: { words: 'Draft' }, paid_pct: 0, projected_pct: 0, lines_words: null };
  const yacht = { uid: 'u', name: 'Boreas', budget_on: true as const, currency: 'USD', next_cash: null };
  const fleet = {
    ...{ fiscal_year: 2026, reporting_currency: 'EUR', count: 1, title: null, managed_by: null, words: null },
    ...{ holdings: [], holding_words: null, rows: [{ ...yacht, ...money, ...unconverted, ...facts }] },
  };
  const answer: FleetAnswer = { fleet, approvals: null, cash: null, assumptions: null };
  expect(JSON.stringify(fleetScreen(answer))).toContain('$50,000');
  // One comma is a decimal sign in "1,45" and a thousands sign in "1,200.00". The crew price of
  // "0" is left out of the values to save, yet it isn't reported as unreadable.
  const typed = { ...newSet(answer), fuel: '1,45', berth: '1,200.00', crew: '0' };
  expect(setValues(typed, 'EUR')).toEqual({ fuel_l_minor: 145, berth_night_minor: 120_000 });
  expect(unreadPrice(typed, 'EUR')).toBeNull();
  // Three decimals can't be held in cents, so the price is refused with a message that starts with
  // the name of its field.
  expect(unreadPrice({ ...typed, fuel: '1.455' }, 'EUR')).toMatch(/^Fuel price a litre: /);
});

// The holdings and rows are empty on purpose: the balance comes from the cash part of the answer,
// which has to show without them. An unknown opening gives a dash and no day, so it can't be taken
// for a balance of zero.
test('the fleet shows on which day a balance was read, and none that is not known', () => {
  const forecast = { budget_on: true, error: null, words: null, currency: 'EUR', floor_minor: null };
  const company = { uid: 'u', name: 'Boreas', ...forecast, next_words: null, then_words: null, first_below: null };
  const shownWith = (opening: OpeningBalance | null) => {
    const fleet = {
      fiscal_year: 2026,
      reporting_currency: 'EUR',
      count: 0,
      title: null,
      managed_by: null,
      words: null,
    };
    const cash = { companies: [{ ...company, opening }] };
    const answer = { fleet: { ...fleet, holdings: [], holding_words: null, rows: [] }, approvals: null, cash };
    return JSON.stringify(fleetScreen({ ...answer, assumptions: null }));
  };
  const read = { accounts: [], minor: 5_000_00, at: '2026-06-14T10:00:00Z' };
  expect(shownWith(read)).toContain('"k":"Boreas · balance on Sun 14 Jun at 12:00","v":"€5,000.00"');
  expect(shownWith(null)).toContain('"k":"Boreas · balance","v":"—"');
});

// The manager keeps the jobs only when the people are known, none of them is a captain, and the
// manager has `maint.edit`. An empty list gives false because a captain may still turn up in it.
// The first value of each row only fills in the test's title.
test.each([
  ['with a captain', ['manager', 'captain'], false],
  ['whose people are not known yet', [], false],
  ['without a captain', ['manager', 'crew'], true],
])('the manager of a yacht %s', (_yacht, roles, keeps) => {
  const people = roles.map((role) => ({ role }));
  expect(keepsJobs('manager', ['maint.edit'], people)).toBe(keeps);
  // Without `maint.edit` the answer is false in all three rows, also for the yacht without a
  // captain.
  expect(keepsJobs('manager', [], people)).toBe(false);
});

// The code 404 and a null code stand for failures that say nothing about the reader, and 2878 for
// a year without a budget. Only 2095 may blame the role; the other titles are checked not to
// contain those words.
test('only a role that may not read the budget is told that the priced view is closed to it', () => {
  const titles = [2095, 2878, 404, null].map(
    (code) => refusalWords({ code, error: 'Not now.' }, { fy: 2027, line: null }).title,
  );
  expect(titles.map((title) => title.includes('not open to you'))).toEqual([true, false, false, false]);
  expect(titles[1]).toBe('2027 has no budget yet');
});
