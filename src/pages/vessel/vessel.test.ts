/*
 * Checks the words and numbers that the vessel pages make out of typed text and stored facts. The
 * functions under test are called directly, with no page mounted, and get small objects cast to
 * the full types, so a field left out here reads as undefined if the code starts to use it. Typed
 * input comes first, along with the days of the voyage, then the wording of due work, equipment
 * and added papers. Where a test needs a present day it passes a fixed one, so those answers do
 * not move with the calendar.
 */
import { expect, test } from 'vitest';
import type { JobsAnswer, MaintenanceAnswer, MaintJob } from '#shared/vessel/maintenance';
import { check } from './details-sheet/check';
import { VESSEL_FIELDS } from './details-sheet/fields';
import { maintScreen } from './maintenance/page';
import { doneInput, doubtOfReading } from './maintenance/sheets';
import { dueChip, nextDue, paceWords } from './maintenance/words';
import { chosenDays, openingDays, withMode } from './voyage/model';
import { addedPaperWords } from './yacht/model';

const TODAY = '2026-03-15';

// A comma before one digit is a decimal mark and a comma before three is a thousands mark, so
// "52,6 m" gives 52.6 and "1,250 GT" gives 1250. A blank is a valid answer and not an error.
test.each([
  ['loa', '52,6 m', { value: '52.6' }],
  ['gt', '1,250 GT', { value: '1250' }],
  ['beam', 'wide', { error: 'Beam: a number, e.g. 52.6.' }],
  ['imo', 'IMO 998 7421', { value: '9987421' }],
  ['imo', 'IMO No. 9987421', { error: 'The IMO number has 7 digits.' }],
  ['crew', '008', { value: '8' }],
  ['yearBuilt', '1849', { error: expect.stringMatching(/^Year built: a year between 1850/) }],
  ['mmsi', '  ', { value: '' }],
])('%s typed as "%s"', (key, typed, answer) => {
  // Filtering instead of finding makes a key that is absent from VESSEL_FIELDS, or there twice,
  // fail the comparison with a list of one.
  expect(VESSEL_FIELDS.filter((field) => field.key === key).map((field) => check(field, typed))).toEqual([answer]);
});

test('the days that the voyage shows', () => {
  const old = openingDays('2026-02-03', TODAY);
  expect(old).toEqual({ mode: 'dates', range: { from: '2026-01-31', to: '2026-02-06' }, picked: '2026-02-03' });
  // 9 March is six days before TODAY and so the first day of the week, which still counts as
  // inside it.
  expect(openingDays('2026-03-09', TODAY)).toMatchObject({ mode: 'week', picked: '2026-03-09' });
  expect(withMode(old, 'week', TODAY).picked).toBe(TODAY);
  // March lies before April, so the season began in the year before.
  expect(withMode(old, 'season', TODAY).range.from).toBe('2025-04-01');
  // The dates come in the wrong order and one is in the future. The end is cut to TODAY, and the
  // start then moves up to 199 days before it.
  expect(chosenDays('2026-12-01', '2025-01-01', TODAY).range).toEqual({ from: '2025-08-28', to: TODAY });
});

test.each([
  [{ actual: '1250,50 €' }, { actual_minor: 125_050, hours: null }],
  [
    { actual: '0', hours: '11,430' },
    { actual_minor: 0, hours: 11_430 },
  ],
  [{ actual: '0', hours: '11.420' }, 'Type whole hours, like 11420'],
  [{ actual: '' }, 'Enter the actual cost first'],
])('a job without an interval, done with %j typed', (typed, input) => {
  // A job without an interval may leave the hours out, which gives null, but a cost is needed, and
  // "0" counts as one.
  const job = { every: {}, orders: [] } as Partial<MaintJob> as MaintJob;
  const sent = doneInput(job, 'EUR', { on: TODAY, ...typed });
  // A string is the complaint shown to the person and must match exactly. An object only has to
  // contain the listed fields.
  expect(sent).toEqual(typeof input === 'string' ? input : expect.objectContaining(input));
});

// From 11,420 the first reading is 72 hours more and passes, the second is 73 more and is doubted.
// No reading means no doubt.
test.each([
  [11_492, null],
  [11_493, /^The meter read 11,420 h on Fri 13 Mar, and you typed 11,493 h for /],
  [null, null],
])('a reading of %s hours, two days after 11,420', (hours, doubt) => {
  const job = { equipment: { name: 'Generator', meter: { last: 11_420, read_on: '2026-03-13' } } } as MaintJob;
  const said = doubtOfReading(job, { on: TODAY, hours });
  expect(said).toEqual(doubt && expect.stringMatching(doubt));
});

test('a service says how many hours are left, or how many it is over', () => {
  // Only the first of the words is compared, at both sides of zero and at zero itself.
  const paceOf = (hours_left: number) => paceWords({ next_due: { hours_left } } as MaintJob)[0];
  expect([-65, 0, 1200].map(paceOf)).toEqual(['65 h over', '0 h left', '1,200 h left']);
});

// Hours still left keep a past day from being called overdue, but zero hours do not. A due_by_date
// that has passed counts even with 40 hours left, and is then the day that is named.
test.each([
  ['Tue 3 Nov 2099', '1 due before 3 Nov', { on: '2099-11-03', due_by_date: '2099-11-03' }],
  ['Overdue since 3 Nov 2025', '1 overdue', { on: '2025-11-03' }],
  // Its day is when the hours should have run out, and they have not.
  ['Mon 3 Nov 2025', '1 due before 3 Dec', { on: '2025-11-03', hours_left: 40 }],
  ['Overdue since 3 Nov 2025', '1 overdue', { on: '2025-11-03', hours_left: 0 }],
  ['Overdue since 5 Nov 2025', '1 overdue', { on: '2025-11-03', hours_left: 40, due_by_date: '2025-11-05' }],
])('"%s" stands under "%s" for %j', (words, chip, next_due) => {
  const job = { status: 'scheduled', next_due } as MaintJob;
  const plan = { jobs: [job], due: { count: 1 }, as_of: next_due.on } as JobsAnswer;
  expect([nextDue(job), dueChip(plan).text]).toEqual([words, chip]);
});

// Null stands for a failed read and an empty list for a vessel with no equipment, so the two must
// never share a sentence.
test('equipment that could not be read is not said to be missing', () => {
  const jobs = { jobs: [], due: { count: 0 }, booked: { minor: 0, jobs: [] } };
  const viewer = { keepsJobs: false } as Parameters<typeof maintScreen>[1];
  const wordsOf = (equipment: MaintenanceAnswer['equipment']) =>
    JSON.stringify(
      maintScreen({ jobs, equipment, currency: 'EUR' } as unknown as MaintenanceAnswer, viewer, 2026, null),
    );
  expect(wordsOf({ equipment: [] })).toContain('No equipment yet.');
  expect(wordsOf(null)).toContain('The equipment could not be read just now.');
  expect(wordsOf(null)).not.toMatch(/No (?:equipment|hour meter)/);
});

// Only the date of the planned job changes between the two calls. The 250 hours left stay the
// same, so it is the date, 25 days or almost six months ahead, that decides the words.
test('a unit’s next job is called due only in the month before it', () => {
  const unit = { name: 'Generator 1', system: 'power', confirmed: true, run: null, readings: [] };
  const equipment = { equipment: [{ ...unit, next_job: { name: 'Service', hours_left: 250 } }] };
  const wordsOn = (on: string) => {
    const job = { job: 'j', status: 'scheduled', equipment: { name: unit.name }, next_due: { on } };
    const jobs = {
      jobs: [{ ...job, every: {}, estimate: { items: [] }, orders: [], quotes: [] }],
      as_of: '2026-06-15',
    };
    const plan = { ...jobs, due: { count: 0 }, booked: { minor: 0, jobs: [] } };
    const answer = { jobs: plan, equipment, currency: 'EUR' } as unknown as MaintenanceAnswer;
    return JSON.stringify(maintScreen(answer, { keepsJobs: false } as Parameters<typeof maintScreen>[1], 2026, null));
  };
  expect(wordsOn('2026-07-10')).toContain('Service due');
  expect(wordsOn('2026-12-10')).not.toContain('Service due');
});

// Nothing changed in either case, so awaitsManager alone picks the ending.
test('a paper whose facts somebody else has to add is not said to hold nothing new', () => {
  const paper = { title: 'Ship Radio Licence', changed: [], flagged: 0, parseError: null };
  expect(addedPaperWords({ ...paper, awaitsManager: true })).toMatch(/manager’s Mac adds its facts$/);
  expect(addedPaperWords({ ...paper, awaitsManager: false })).toMatch(/nothing new in it$/);
});
