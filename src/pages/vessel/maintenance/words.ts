/** The service works out every due day and figure. These only put them into words. */

import { m2 } from '#pages/budget/report/words';
import type { ChipDecl } from '#pages/kit/screens/blocks';
import { HEADS } from '#shared/budget/heads';
import { say0250, word0250 } from '#shared/budget/words/screen-formats';
import { sumBy } from '#shared/collections';
import { addDays, localDay } from '#shared/days';
import { joinPresent, uncapitalize } from '#shared/text';
import { isOneOf, isPresent } from '#shared/values';
import {
  type EquipmentUnit,
  type JobsAnswer,
  type MaintenanceAnswer,
  type MaintJob,
  type MaintSupplier,
  overdueWords,
} from '#shared/vessel/maintenance';
import { dateLong, dayAndMonth, dayLong, dueSince, shortDayText } from '#shared/written-days';
import { formatCount, trimmedNumber } from '#shared/written-money';

/**
 * Used only when the plan does not bring its own `within_days`.
 */
const DUE_WITHIN_DAYS = 30;
/**
 * Matches an order number at the very end, in capitals and with a hyphen: "Parts kit · PO-1042"
 * loses " · PO-1042", while "Parts kit · filters" stays whole.
 */
const ORDER_NUMBER = / · [A-Z]+-[A-Z0-9-]+$/;
/**
 * Only the kinds that plain replacement of underscores would not word well; `supplierWords`
 * handles the others.
 */
const SUPPLIER_KINDS: Partial<Record<string, string>> = { oem: 'OEM' };

/**
 * Deferred jobs count as open here; `jobsSoon` leaves them out for itself.
 */
export function openJobs({ jobs }: JobsAnswer): MaintJob[] {
  return jobs.filter(({ status }) => status !== 'done');
}

/**
 * Quantities are kept in thousandths: 2500 is 2.5.
 */
export function qty(milli: number): string {
  return trimmedNumber(milli / 1000);
}

export function hoursWords(hours: number): string {
  return `${formatCount(Math.round(hours))} h`;
}

export function unitOf({ equipment }: MaintJob): string {
  return equipment?.name ?? '—';
}

/**
 * The longer form adds its words only where both intervals are set, as with a single one nothing
 * can come first.
 */
export function everyWords({ every, every_words }: MaintJob, long = false): string {
  if (!every_words) return 'Once';
  return long && every.hours && every.months ? `${every_words}, whichever comes first` : every_words;
}

/**
 * A head that is not in the list is shown by its own code.
 */
export function lineWords({ head }: MaintJob): string {
  return HEADS.find((known) => known.head === head)?.name ?? head;
}

export function lastDone({ last_done }: MaintJob): string {
  const { on, hours } = last_done ?? {};
  return joinPresent([on && shortDayText(on), isPresent(hours) && `at ${hoursWords(hours)}`], ' ');
}

/** "Sun 24 Oct", with the year when it is not this one: many jobs come round only every few years. */
export function dueDay(day: string): string {
  // Days are text that starts with the year, so the first four characters are enough to compare.
  return day.slice(0, 4) === localDay().slice(0, 4) ? dayLong(day) : dateLong(day);
}

/** A job that is due by its date alone may come without the other day. */
export function dueOn({ next_due: { on, due_by_date } }: MaintJob): string | null {
  return on ?? due_by_date ?? null;
}

/** That day, or since when the job has been overdue. */
export function nextDue(job: MaintJob): string | null {
  const on = dueOn(job);
  // The overdue words win over the day. Null is left when the job is not overdue and has no day.
  return overdueWords(job.next_due) ?? (on && dueDay(on));
}

/** "120 h left" or, once it is overdue, "65 h over". */
export function hoursLeft(hours: number): string {
  // Exactly zero is not over yet and reads "0 h left". The sign is dropped for the words, so -65
  // gives "65 h over".
  return hours < 0 ? `${hoursWords(-hours)} over` : `${hoursWords(hours)} left`;
}

/** That and "~8 h a day", as far as they are known. */
export function paceWords({ next_due: { hours_left, hours_a_day } }: MaintJob): (string | false)[] {
  // Presence is tested, because 0 hours left is worth telling. A figure that is not known leaves
  // false in the list, for `joinPresent` to drop.
  return [isPresent(hours_left) && hoursLeft(hours_left), isPresent(hours_a_day) && `~${hours_a_day} h a day`];
}

export function deferredWords({ deferred_to }: MaintJob): string {
  return say0250('phase3.maint.deferred_to', { year: deferred_to ?? 'later' });
}

/**
 * Counted from the plan's own day where it has one, so the limit fits the plan even if it is read
 * later. From 2025-06-01, 30 days reach 2025-07-01.
 */
function dueLimit(plan: JobsAnswer): string {
  return addDays(plan.as_of ?? localDay(), plan.due.within_days ?? DUE_WITHIN_DAYS);
}

/** The jobs to do in the next 30 days, each with its day. */
export function jobsSoon(plan: JobsAnswer): { job: MaintJob; on: string }[] {
  return openJobs(plan).flatMap((job) => {
    const on = dueOn(job);
    // Days compare as text because the year comes first. The limit itself is included and there is
    // no lower bound, so overdue jobs are in the list too. A job without a day is left out.
    return job.status !== 'deferred' && on && on <= dueLimit(plan) ? { job, on } : [];
  });
}

export function dueChip(plan: JobsAnswer): ChipDecl {
  // The number in the chip is the service's own count. The jobs found here only decide between the
  // wordings and give the day.
  const { count } = plan.due;
  if (!count) return { text: 'Nothing due in the next 30 days', tone: 'good' };
  const limit = dueLimit(plan);
  const soon = jobsSoon(plan);
  // `every` is true for an empty list, so without the length check a count with no dated job would
  // be called overdue.
  if (soon.length > 0 && soon.every(({ job }) => overdueWords(job.next_due)))
    return { text: `${count} overdue`, tone: 'warn' };
  // A job that is due by its hours may have a date far beyond the window, which says nothing of this chip.
  const days = soon.map(({ job: { next_due }, on }) =>
    next_due.due_by_date && next_due.due_by_date <= limit ? next_due.due_by_date : on,
  );
  // The latest of these days: 2025-06-12 and 2025-06-20 give the 20th. With no dated job the limit
  // stands in. `days` is a new array, so sorting it in place changes nothing else.
  const last = days.sort().at(-1) ?? limit;
  // Hours may be left after the day on which they should have run out.
  return { text: `${count} due before ${dayAndMonth(dueSince(last) ? limit : last)}`, tone: 'warn' };
}

export function estimateSentence({ estimate }: MaintJob, currency: string): string {
  const items = estimate.items.map(({ what, minor }) => {
    // "Parts kit · filters · PO-1042" becomes "Parts kit, filters". The number must go first,
    // because its pattern needs the separator that is then replaced.
    const words = what.replace(ORDER_NUMBER, '').replaceAll(' · ', ', ');
    return `${uncapitalize(words)} ${m2(minor, currency)}`;
  });
  return joinPresent([m2(estimate.current_minor, currency), items.join(' + ')], ' = ');
}

export function lineUse({ departments }: MaintenanceAnswer, job: MaintJob): string {
  // The first budget line that fits wins, by the job's own line or by its head.
  const line = departments
    ?.flatMap(({ lines }) => lines)
    .find(({ line, head }) => line === job.line || head === job.head);
  // A missing or zero budget allows no percentage and would mean a division by zero, so only the
  // name is given.
  if (!line?.budget_minor) return lineWords(job);
  // Orders in draft or submitted are added on top of what the line has already used; orders in
  // other states add nothing here.
  const pending = sumBy(job.orders, (order) => (isOneOf(order.state, ['submitted', 'draft']) ? order.amount_minor : 0));
  // With a budget of 1,000,000, 400,000 left and 50,000 pending, 650,000 is in use, which is 65%.
  // The result may pass 100.
  const percent = Math.round(((line.budget_minor - line.left_minor + pending) * 100) / line.budget_minor);
  return `${lineWords(job)} · ${percent}%${pending > 0 ? ' after the parts order' : ''}`;
}

export function bookedWords({ jobs: plan, currency }: MaintenanceAnswer): string {
  const booked = plan.booked.jobs.map(({ job: id, name, on, estimate_minor }) => {
    // The booked entry has no hours or place, so both are looked up in the plan. If the job is not
    // found there, the text falls back to "booked" and the day.
    const job = plan.jobs.find((each) => each.job === id);
    const day = on ? dueDay(on) : 'date to confirm';
    const why = isPresent(job?.next_due.hours_left) ? `due ${day}` : joinPresent([`booked ${day}`, job?.where], ', ');
    return `${name} ${m2(estimate_minor, currency)} (${why})`;
  });
  const hasSafety = openJobs(plan).some(({ group }) => group === 'safety');
  const sentence = booked.length > 0 ? `${booked.join(' + ')}.` : 'No job booked yet.';
  return joinPresent([sentence, !hasSafety && 'Safety: no priced job dated yet.'], ' ');
}

export function doneChip({ in_plan, difference_minor }: MaintJob, currency: string): ChipDecl {
  // This goes first: a job that was not in the plan is marked as added, whatever its difference.
  if (!in_plan) return { text: word0250('phase3.maint.added'), tone: 'warn' };
  if (!difference_minor) return { text: 'on estimate', tone: 'good' };
  // The words "over" and "under" carry the sign, so the amount is shown without it.
  const amount = m2(Math.abs(difference_minor), currency);
  return difference_minor > 0 ? { text: `${amount} over`, tone: 'warn' } : { text: `${amount} under`, tone: 'good' };
}

/** Oldest first. */
export function readingsByDay({ readings }: EquipmentUnit): EquipmentUnit['readings'] {
  // `toSorted` makes a copy, so the unit's own list keeps its order. `ranIn` relies on the sorting
  // to find the latest reading on each side of the new year.
  return readings.toSorted((a, b) => a.on.localeCompare(b.on));
}

export function ranIn(unit: EquipmentUnit, year: number): number | null {
  // The service's figure is taken when it is for the year asked; otherwise the readings have to
  // do.
  if (unit.run?.fiscal_year === year) return unit.run.hours;
  const byDay = readingsByDay(unit);
  // The last reading before 1 January is the start: 11,000 on 2024-12-28 and 11,430 on 2025-06-03
  // make 430 hours for 2025. Without a reading on both sides the answer is null, and a meter that
  // went down gives 0.
  const before = byDay.findLast(({ on }) => on < `${year}-01-01`);
  const latest = byDay.findLast(({ on }) => on.startsWith(`${year}`));
  return before && latest ? Math.max(0, latest.hours - before.hours) : null;
}

/**
 * The boxes on the quotes sheet and the reading of their ticks both come from this list. `filter`
 * makes a new array, so the sort leaves the answer as it was. A supplier without types is left
 * out.
 */
export function serviceSuppliers({ suppliers }: MaintenanceAnswer): MaintSupplier[] {
  return (suppliers ?? [])
    .filter(({ types }) => types?.some((kind) => isOneOf(kind, ['service', 'parts_house', 'oem', 'yard'])))
    .sort((a, b) => a.name.localeCompare(b.name));
}

/**
 * Kinds come first, then ports, then the email: `oem` reads "OEM" and `parts_house` reads "parts
 * house".
 */
export function supplierWords({ types = [], ports = [], email }: MaintSupplier): string {
  return joinPresent([...types.map((kind) => SUPPLIER_KINDS[kind] ?? kind.replaceAll('_', ' ')), ...ports, email]);
}
