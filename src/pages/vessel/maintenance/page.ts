/** The maintenance page as blocks: the jobs due, the meters, the budget, the jobs done and the chosen job. */
import type { Viewer } from '#pages/budget/report/frame';
import { m0, m2, note } from '#pages/budget/report/words';
import type { CellDecl, ScreenBlock, ScreenRecord } from '#pages/kit/screens/blocks';
import { say0250 } from '#shared/budget/words/screen-formats';
import { sum } from '#shared/collections';
import { stateWords } from '#shared/provisioning/order/states';
import { capitalize, joinPresent } from '#shared/text';
import { isPresent } from '#shared/values';
import type { EquipmentUnit, JobsAnswer, MaintenanceAnswer, MaintJob } from '#shared/vessel/maintenance';
import { dateLong, dayLong } from '#shared/written-days';
import { jobSheet, partsLink } from './job-sheet';
import {
  bookedWords,
  deferredWords,
  doneChip,
  dueChip,
  everyWords,
  hoursLeft,
  hoursWords,
  jobsSoon,
  lastDone,
  lineWords,
  nextDue,
  openJobs,
  paceWords,
  ranIn,
  readingsByDay,
  unitOf,
} from './words';

/**
 * The keys must match the system of a unit. Units of other systems add no hours run, yet can still
 * have a row for their next service.
 */
const METERED_SYSTEMS = { power: 'Generators', propulsion: 'Main engines' };

/**
 * A deferred job is handled first and shows its estimate at once; for others the estimate appears
 * just in the booked words.
 */
function nextDueCell(job: MaintJob, currency: string): CellDecl {
  const estimate = job.estimate.current_minor;
  if (job.status === 'deferred') {
    // Four digits alone mean a year: "2027" gives "in the 2027 proposal". A full date or no value
    // gives false, which adds no words.
    const proposal = /^\d{4}$/.test(job.deferred_to ?? '') && `in the ${job.deferred_to} proposal`;
    return { text: deferredWords(job), sub: joinPresent([m0(estimate, currency), proposal]), strong: true };
  }
  // Needs both a scheduled status and a place in the plan; otherwise it is a falsy value that
  // joinPresent leaves out.
  const booked = job.status === 'scheduled' && job.in_plan && `booked ${m2(estimate, currency)}`;
  // The running pace and the last service come first. The booked amount and the place appear just
  // when both of those are empty, so a scheduled job with a known last service does not show its
  // booking.
  const sub =
    joinPresent([...paceWords(job), lastDone(job) && `last done ${lastDone(job)}`]) || joinPresent([booked, job.where]);
  // An empty line below is passed as undefined, so the cell has none.
  return { text: nextDue(job) ?? 'date to confirm', sub: sub || undefined, strong: true };
}

/**
 * The first order stands for the job, as it does in the job sheet.
 */
function partsCell({ orders: [order] }: MaintJob, viewer: Viewer): CellDecl {
  if (!order) return { text: '—' };
  // Said to those who can't act on a submitted order: the captain and the people who keep the jobs
  // don't see it.
  const waits = order.state === 'submitted' && !viewer.keepsJobs && viewer.role !== 'captain';
  const sub = joinPresent([stateWords(order.state), order.eta && `ETA ${dayLong(order.eta)}`]);
  return { link: partsLink(order, waits ? ' · waiting for the captain' : ''), sub };
}

function jobsDue({ jobs, currency }: MaintenanceAnswer, viewer: Viewer, chosen: MaintJob | undefined): ScreenBlock {
  // The row is marked by comparing objects, so the chosen job must come from the same answer as
  // the rows.
  const rows = openJobs(jobs).map((job) => ({
    act: `job:${job.job}`,
    on: job === chosen,
    cells: [
      { text: job.short, strong: true },
      { text: unitOf(job) },
      { text: everyWords(job) },
      nextDueCell(job, currency),
      partsCell(job, viewer),
      { text: lineWords(job) },
    ],
  }));
  const body: ScreenBlock[] = [
    rows.length > 0
      ? { k: 'table', head: ['Job', 'Unit', 'Every', 'Next due', 'Parts', 'Line'], rows }
      : note('No job to do yet: import the maintenance plan or confirm the template’s jobs.'),
    note(
      'Due by hours or by date, whichever comes first. A reminder goes 7 days before, and when the parts are not ready for the due date.',
    ),
  ];
  return { k: 'card', title: 'Jobs due', chip: dueChip(jobs), wide: true, body };
}

/** Null for units that could not be read. */
type Units = readonly EquipmentUnit[] | null;

/**
 * Shows the hours run this year for each metered system, then the hours that each unit has left to
 * its service.
 */
function hourMeters(read: Units, fiscal_year: number): ScreenBlock {
  // From here on, unread units look like an empty list. The argument itself is kept to choose
  // between the two notes below.
  const units = read ?? [];
  const run = Object.entries(METERED_SYSTEMS).flatMap(([system, label]) => {
    // Units without a figure are dropped, but one that ran 0 hours stays. Figures of 120, none and
    // 80 add up to 200.
    const hours = units.map((unit) => (unit.system === system ? ranIn(unit, fiscal_year) : null)).filter(isPresent);
    const row = {
      k: say0250('phase3.maint.run_in', { label, fiscal_year }),
      v: say0250('phase3.maint.hours', { hours: sum(hours) }),
    };
    // Tests the number of figures and not their sum, so a system that stood still shows 0 hours
    // and one without figures has no row.
    return hours.length > 0 ? row : [];
  });
  const toService = units.flatMap(({ name, next_job }) => {
    // Exactly 0 hours left is present and gets a row; only a unit without a figure is skipped.
    const left = next_job?.hours_left;
    if (!isPresent(left)) return [];
    // Hours below zero are worded by hoursLeft, as in the job sheet, because the service is then
    // overdue.
    return { k: `${name} · to its service`, v: left < 0 ? hoursLeft(left) : hoursWords(left) };
  });
  const rows = [...run, ...toService];
  const body: ScreenBlock[] = [
    rows.length > 0
      ? { k: 'kv', rows }
      : note(read ? 'No hour meter read yet.' : 'The hour meters could not be read just now.'),
    note(
      'Hour readings come from the iPhone (works offline), an engine-log import or marking a job done. A reading below the last one is refused.',
    ),
  ];
  return { k: 'card', title: 'Hour meters', body };
}

function equipmentCard(units: Units, plan: JobsAnswer): ScreenBlock {
  // A unit counts as due when one of these jobs names it. The match is by equipment name, so two
  // units of one name would both be marked.
  const soon = jobsSoon(plan);
  const rows = (units ?? []).map((unit) => {
    const { name, system, next_job, confirmed } = unit;
    // After its service a unit's next job is the one after that.
    const isDue = soon.some(({ job }) => job.equipment?.name === name);
    // The last reading stands for the meter. A unit without readings gives undefined, and the line
    // below its name is then the system alone.
    const meter = readingsByDay(unit).at(-1);
    // A chip for units that nobody has confirmed; a service that is due takes its place.
    const unconfirmed = confirmed ? undefined : { text: 'to confirm', tone: 'mute' };
    const sub = joinPresent([capitalize(system), meter && hoursWords(meter.hours)]);
    return { title: name, sub, chip: next_job && isDue ? { text: `${next_job.name} due`, tone: 'warn' } : unconfirmed };
  });
  const body: ScreenBlock[] = [
    rows.length > 0
      ? { k: 'rows', rows }
      : note(units ? 'No equipment yet.' : 'The equipment could not be read just now.'),
    note(
      'Equipment starts from the 40–50 m template as unconfirmed units until someone confirms each one; its jobs come in as dashed ghosts until their dates are confirmed.',
    ),
  ];
  return { k: 'card', title: 'Equipment', body };
}

/**
 * Gives a list so that the page can spread it: one card, or none when the departments are absent
 * or have no engineering among them.
 */
function engineeringCard(answer: MaintenanceAnswer): ScreenBlock[] {
  const engineering = answer.departments?.find(({ dept }) => dept === 'engineering');
  if (!engineering) return [];
  const figures = {
    'Engineering budget': engineering.budget_minor,
    Left: engineering.left_minor,
    'Booked for jobs': answer.jobs.booked.minor,
  };
  // The rows follow the order of the keys above, and all three amounts are in the currency of the
  // answer.
  const rows = Object.entries(figures).map(([k, minor]) => ({ k, v: m0(minor, answer.currency), strong: true }));
  return [{ k: 'card', title: 'Engineering', body: [{ k: 'kv', rows }, note(bookedWords(answer))] }];
}

function doneCard({ jobs, currency }: MaintenanceAnswer, year: number): ScreenBlock {
  // Compares the start of the date as text, so "2025-03-04" belongs to 2025. A job without a done
  // record is left out.
  const doneJobs = jobs.jobs.filter(({ done }) => done?.on.startsWith(`${year}`));
  // The short names of the jobs done outside the plan. With none, the string is empty and the card
  // has no chip.
  const added = doneJobs.flatMap(({ in_plan, short }) => (in_plan ? [] : short)).join(', ');
  const rows = doneJobs.map((job) => {
    // The job's own actual cost wins over the one in its done record. With neither, the row shows
    // an amount of zero.
    const actual = m2(job.actual_minor ?? job.done?.actual_minor ?? 0, currency);
    const sub = joinPresent([job.group_label, job.done && `done ${dateLong(job.done.on)}`, actual]);
    return { title: job.name, sub, chip: doneChip(job, currency) };
  });
  return {
    k: 'card',
    title: `Done in ${year}`,
    chip: added ? { text: `${added} added`, tone: 'mute' } : undefined,
    body: [rows.length > 0 ? { k: 'rows', rows } : note(`No job done in ${year} yet.`)],
  };
}

/**
 * Builds the whole page from its arguments and keeps no state, so drawing again with another
 * chosen id is enough to change the job sheet.
 */
export function maintScreen(
  answer: MaintenanceAnswer,
  viewer: Viewer,
  year: number,
  chosenId: string | null,
): ScreenRecord {
  const open = openJobs(answer.jobs);
  // The picked job comes first, then the first that is not deferred, then the first of all. With
  // nothing picked and a deferred job ahead of a scheduled one, the scheduled one is shown. A
  // picked job that is no longer open falls through in the same way.
  const chosen =
    open.find(({ job }) => job === chosenId) ?? open.find(({ status }) => status !== 'deferred') ?? open[0];
  // Null and an empty list must stay apart: the cards say "could not be read" for the one and
  // "none yet" for the other.
  const units = answer.equipment?.equipment ?? null;
  const left: ScreenBlock[] = [
    { k: 'cols', cols: [[hourMeters(units, year)], [equipmentCard(units, answer.jobs)]] },
    ...engineeringCard(answer),
    doneCard(answer, year),
  ];
  // With no open job there is nothing chosen, and the right column stays empty beside the other
  // cards.
  return {
    title: 'Maintenance',
    crumbs: ['The yacht', 'Maintenance'],
    chips: [{ text: 'Jobs due · Equipment · Hour meters' }, { text: 'Phase 3' }],
    blocks: [
      jobsDue(answer, viewer, chosen),
      { k: 'cols', widths: '1.6fr 1fr', cols: [left, chosen ? [jobSheet(answer, chosen, viewer)] : []] },
    ],
  };
}
