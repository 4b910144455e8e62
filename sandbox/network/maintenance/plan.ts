/** Works out when each job is due, from its interval, its last service and its unit's meter. */
import type { Row } from '#shared/budget/plan/records';
import { sumBy } from '#shared/collections';
import { addDays, addMonths, daysBetween } from '#shared/days';
import { capitalize, compareText, joinPresent, plural } from '#shared/text';
import { isOneOf, isPresent } from '#shared/values';
import type { EquipmentUnit, JobOrder, JobsAnswer, MaintJob } from '#shared/vessel/maintenance';
import type { Books } from '../provisioning/books';
import { etaOf } from '../provisioning/reads';
import type { JobBody, MeterBody } from './records';

/**
 * Counted from today with the last day included. There is no lower bound, so overdue jobs count as
 * due too.
 */
const DUE_WITHIN_DAYS = 30;

/** The oldest first. */
export function readingsOf(books: Books, equipment: string | null | undefined): MeterBody[] {
  // `flatMap` filters and unwraps in one pass. A job with no equipment matches no reading and gets
  // an empty list.
  const readings = books.all('rec.meter').flatMap(({ body }) => (body.equipment === equipment ? body : []));
  // Callers take the last element as the current meter, so this order matters. Two readings of one
  // day fall back to hours, which leaves the higher one last.
  return readings.sort((a, b) => compareText(a.on, b.on) || a.hours - b.hours);
}

/**
 * Averages over the whole span between the first and last reading: 100 h on 1 March and 160 h on
 * 31 March give 60 / 30 = 2. It is null for a single reading, for readings of one day and for a
 * meter that has not risen, so a pace that exists is above zero and can be divided by.
 */
function hoursADay(readings: readonly MeterBody[]): number | null {
  const [first, last] = [readings[0], readings.at(-1)];
  const days = first && last ? daysBetween(first.on, last.on) : 0;
  return first && last && days > 0 && last.hours > first.hours ? (last.hours - first.hours) / days : null;
}

/**
 * Works out one date from the calendar and one from the meter, each null when its inputs are
 * missing, and lets the earlier one win.
 */
function nextDue({ every, last_done, planned_on }: JobBody, readings: readonly MeterBody[]): MaintJob['next_due'] {
  const meter = readings.at(-1);
  const pace = hoursADay(readings);
  // Serviced at 400 h, due every 250 h and now at 600 h leaves 50. It goes negative once the
  // service is overdue. `isPresent` lets a service at 0 h count, which a plain truth test would
  // drop.
  const hours_left =
    every.hours && meter && isPresent(last_done?.hours) ? last_done.hours + every.hours - meter.hours : null;
  // The planned day counts only when the months and the last service cannot give a date.
  const due_by_date = every.months && last_done?.on ? addMonths(last_done.on, every.months) : (planned_on ?? null);
  // Counts from the day of the last reading, since `hours_left` was true then and not today.
  // Rounding down picks the earlier day: 50 h at 3 a day is 16 days. Overdue hours give a day
  // before the reading.
  const byHours = meter && pace && hours_left !== null ? addDays(meter.on, Math.floor(hours_left / pace)) : null;
  // Days are text that sorts in calendar order, so the plain sort puts the earliest first. With
  // neither date, the default makes it null.
  const [on = null] = [due_by_date, byHours].filter(isPresent).sort();
  // Only the answer's pace is rounded; the date above used the exact one. A pace of 0.4 therefore
  // shows as 0.
  return { on, hours_left, due_by_date, hours_a_day: hours_left !== null && pace ? Math.round(pace) : null };
}

/**
 * An order and a job can be tied from either side: the order names the job, or the job lists the
 * order. One tied both ways still appears once, because the orders are filtered and not joined.
 */
function ordersFor(books: Books, { qzid, body: job }: Row<JobBody>): JobOrder[] {
  return books
    .all('prov.order')
    .filter((order) => order.body.for?.maint === qzid || job.orders?.includes(order.qzid))
    .filter(({ body }) => !isOneOf(body.state, ['rejected', 'cancelled']))
    .map(({ qzid: order, body }) => ({
      order,
      number: body.number ?? null,
      state: body.state,
      eta: etaOf(books, body),
      received: isOneOf(body.state, ['received', 'billed', 'closed']),
      amount_minor: body.est_minor,
      lines: body.lines.map(({ item = null, text, qty_milli, unit = null, price_minor = null, est_minor }) => {
        return { item, text, qty_milli, unit, price_minor, amount_minor: est_minor };
      }),
    }));
}

export function jobOf(books: Books, row: Row<JobBody>): MaintJob {
  const { name, short = name, every, done, estimate, group, head, equipment, ...kept } = row.body;
  const unit = books.find('rec.equipment', equipment)?.body;
  const readings = readingsOf(books, equipment);
  const meter = readings.at(-1);
  // A year without a budget gives no lines, and the job's `line` is then null.
  const lines = books.office.budget.findYear(books.company.uid, books.year())?.lines ?? [];
  const intervals = [
    Boolean(every.hours) && `${every.hours} h`,
    Boolean(every.months) && plural(every.months ?? 0, 'month'),
  ];
  // `kept` is spread first because it still holds the body's bare order ids, which `orders` below
  // must replace.
  return {
    ...kept,
    job: row.qzid,
    name,
    short,
    group,
    group_label: capitalize(group),
    head,
    line: lines.find(({ body }) => body.head === head)?.qzid ?? null,
    every,
    every_words: joinPresent(intervals, ' or ') || null,
    next_due: nextDue(row.body, readings),
    equipment: unit && { name: unit.name, meter: meter ? { last: meter.hours, read_on: meter.on } : null },
    estimate,
    orders: ordersFor(books, row),
    ...(done && {
      done,
      actual_minor: done.actual_minor,
      difference_minor: done.actual_minor - estimate.current_minor,
    }),
  };
}

function isToDo({ status }: Pick<MaintJob, 'status'>): boolean {
  return status !== 'done' && status !== 'deferred';
}

function soonestFirst(a: MaintJob, b: MaintJob): number {
  return Number(isToDo(b)) - Number(isToDo(a)) || compareText(a.next_due.on ?? '9', b.next_due.on ?? '9');
}

export function jobsOf(books: Books): JobsAnswer {
  const jobs = books
    .all('rec.maint')
    .map((row) => jobOf(books, row))
    .sort(soonestFirst);
  const limit = addDays(books.today(), DUE_WITHIN_DAYS);
  const due = jobs.filter((job) => isToDo(job) && job.next_due.on !== null && job.next_due.on <= limit);
  // Every scheduled job counts as booked, however far off its date, and with its estimate.
  const booked = jobs
    .filter(({ status }) => status === 'scheduled')
    .map(({ job, short, next_due, estimate }) => ({
      job,
      name: short,
      on: next_due.on,
      estimate_minor: estimate.current_minor,
    }));
  return {
    jobs,
    due: { count: due.length, within_days: DUE_WITHIN_DAYS },
    as_of: books.today(),
    booked: { minor: sumBy(booked, (job) => job.estimate_minor), jobs: booked },
  };
}

export function equipmentOf(books: Books): EquipmentUnit[] {
  // Filtered on the stored bodies, so that `jobOf` runs only for jobs that can be a unit's next
  // one.
  const toDo = books.all('rec.maint').filter(({ body }) => isToDo(body));
  const fiscal_year = books.year();
  return books.all('rec.equipment').map(({ qzid, body }) => {
    const readings = readingsOf(books, qzid).map(({ on, hours }) => ({ on, hours }));
    // The year's hours start from the last reading before it: '2024-12-30' is less than '2025',
    // while '2025-01-01' is greater. From 300 h then to 420 h now, the run is 120. A unit first
    // read within the year starts from that first reading.
    const start = readings.findLast(({ on }) => on < `${fiscal_year}`) ?? readings[0];
    const latest = readings.at(-1);
    const [next] = toDo.flatMap((job) => (job.body.equipment === qzid ? jobOf(books, job) : [])).sort(soonestFirst);
    return {
      ...body,
      run: start && latest ? { fiscal_year, hours: latest.hours - start.hours } : null,
      readings,
      next_job: next ? { name: next.short, hours_left: next.next_due.hours_left } : null,
    };
  });
}
