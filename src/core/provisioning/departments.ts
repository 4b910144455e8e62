/** How each department's lines of the budget stand. */
import { DEPARTMENTS } from '#shared/budget/heads';
import type { ReportLine } from '#shared/budget/report/records';
import { sumBy } from '#shared/collections';
import { joinWords, pw } from '#shared/provisioning/words/fill';
import { isOneOf } from '#shared/values';
import type { OrderData } from './data-set';
import { type HeardLine, heardLines } from './heard';

/** By line, the estimates of the maintenance that is planned for the rest of the year. */
function bookedForJobs({ lines, jobs, today, year_ends_on }: OrderData): Map<string, number> {
  // Keyed by the line's id, in minor units. Without a report or an end of the year nothing can be
  // booked, and the map stays empty.
  const booked = new Map<string, number>();
  if (!lines || !year_ends_on) return booked;
  for (const { line, head, status, planned_on, est_current_minor } of jobs) {
    const day = planned_on?.slice(0, 10);
    // Days compare as text. With today 2025-06-10 and a year that ends on 2025-12-31, jobs on
    // either of those days count, while 2025-06-09 and 2026-01-01 fall out.
    if (!isOneOf(status, ['planned', 'scheduled']) || !day || day < today || day > year_ends_on) continue;
    // The job's own line goes first, then the first line with the same head. A job that matches
    // neither is left out.
    const on = lines.find(({ qzid }) => qzid === line) ?? lines.find((planned) => planned.head === head);
    if (on) booked.set(on.qzid, (booked.get(on.qzid) ?? 0) + est_current_minor);
  }
  return booked;
}

/**
 * Null spreads to nothing, so the field is absent, not zero, where no job is booked.
 */
function bookedFact(minor = 0) {
  return minor > 0 ? { booked_for_jobs_minor: minor } : null;
}

/**
 * The department is judged by its sum, not line by line. Lines with 300 and -500 left give -200:
 * `over_minor` is 200 and the state is 'over'. With 600 and -500 left it is 'ok', though one line
 * is overspent.
 */
function figuresOf(dept: string, lines: (ReportLine | HeardLine)[], booked: Map<string, number>, currency: string) {
  const left = sumBy(lines, (line) => line.left_minor);
  const sums = {
    budget_minor: sumBy(lines, (line) => line.budget_minor),
    left_minor: left,
    over_minor: Math.max(0, -left),
  };
  // Stated beside what is left, and not taken off it.
  const forJobs = sumBy(lines, ({ qzid }) => booked.get(qzid) ?? 0);
  return {
    dept,
    lines: lines.map(({ qzid, head, name, budget_minor, paid_minor, committed_minor, left_minor, state }) => ({
      line: qzid,
      head,
      name,
      budget_minor,
      paid_minor,
      committed_minor,
      left_minor,
      state,
      ...bookedFact(booked.get(qzid)),
    })),
    ...sums,
    state: left < 0 ? ('over' as const) : ('ok' as const),
    ...bookedFact(forJobs),
    words: joinWords([
      pw(left < 0 ? 'home.dept_over' : 'home.dept_left', sums, currency),
      forJobs > 0 && pw('home.booked_for_jobs', { booked_minor: forJobs }, currency),
    ]),
  };
}

/** Those that have lines; `only` narrows them to one. */
export function departments(data: OrderData, only: string | null) {
  // Jobs are matched against all the lines, before the buckets are narrowed. A job on a line of
  // another bucket is thus booked there, and is not moved to a line shown here.
  const booked = bookedForJobs(data);
  const spending = (data.lines ?? []).filter(({ bucket }) => isOneOf(bucket, ['planned', 'operational', 'single']));
  return DEPARTMENTS.filter((dept) => !only || dept === only).flatMap((dept) => {
    const lines = spending.filter((line) => line.dept === dept);
    return lines.length > 0 ? [figuresOf(dept, lines, booked, data.currency)] : [];
  });
}

/** A Mac that is not sent the budget learns from the service alone how the person's own department stands. */
export function ownDepartment(data: OrderData, own: string) {
  // The service's lines are used only where the report here gives none for the department. They
  // come without jobs, hence the empty map. If neither source has lines, the result is an empty
  // list.
  const known = departments(data, own);
  const lines = known.length > 0 ? [] : heardLines(data.mcId, own, data.currency);
  return lines.length > 0 ? [figuresOf(own, lines, new Map(), data.currency)] : known;
}
