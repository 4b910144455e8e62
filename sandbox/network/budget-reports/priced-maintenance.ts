/** What the jobs of a maintenance line cost against its plan: overruns, jobs that nobody planned, and jobs put off. */
import { isPayment, WAITING_BILLS } from '#shared/budget/engine/figures';
import { HEADS } from '#shared/budget/heads';
import { netParts, settledOf } from '#shared/budget/report/counting';
import { belongsToYear } from '#shared/budget/report/days';
import { placeMoney } from '#shared/budget/report/placement';
import type { BudgetReport, MoneyItem } from '#shared/budget/report/records';
import type {
  Deferral,
  NextJob,
  OutsideJob,
  PricedMaintenance,
  ReserveTransfer,
} from '#shared/budget/service-reports/priced-maintenance';
import { groupsOf, sum, sumBy } from '#shared/collections';
import { isOneOf } from '#shared/values';
import type { MaintJob } from '#shared/vessel/maintenance';
import { MINUS, money0 } from '#shared/written-money';
import { daysOf, type Year } from '../budget/budgets';
import { inputOf, reportOf } from '../budget/report';
import { jobsOf } from '../maintenance/plan';
import type { CompanyCall } from '../network';
import { Books } from '../provisioning/books';
import { refuse } from '../refusals';
import { type Desk, forecastOf } from './owner-report';

export const ROUTINE = 'P09';
const RESERVE = 'P11';
/**
 * The set only decides what belongs to maintenance. The order in which heads are answered is that
 * of HEADS.
 */
const MAINTENANCE_HEADS = [ROUTINE, 'P10', 'O07', 'O08'] as const;

/**
 * A job in any other state gets null for its words.
 */
const STATE_WORDS: Record<string, string> = { done: 'Done', deferred: 'Deferred' };

/** The department whose lines alone the caller reads; null for one who reads the whole budget. */
export function departmentOf({ can, membership }: CompanyCall): string | null {
  // The right to the whole budget is tried first, so that someone who has it is not narrowed to a
  // department they also belong to.
  if (can('budget.read') || can('budget.edit')) return null;
  const dept = membership?.department?.dept;
  // Belonging to a department is not enough without the right to edit maintenance. The refusal
  // ends the call, so a department returned from here may be relied on.
  return dept && can('maint.edit') ? dept : refuse(403, 2095, 'Your role does not read the budget.');
}

function headsOf({ lines }: Year, dept: string | null): string[] {
  const own = HEADS.filter(({ head }) => isOneOf(head, MAINTENANCE_HEADS)).filter(
    (head) => !dept || head.dept === dept,
  );
  // A head is offered only if this year's plan has a line for it, and once even if several lines
  // share it.
  return own.flatMap(({ head }) => (lines.some(({ body }) => body.head === head) ? head : []));
}

function isOfYear({ status, done }: MaintJob, { from, to }: ReturnType<typeof daysOf>): boolean {
  // Work that is done belongs to the year of its day, with both ends included. Work that is open
  // or deferred has no such day and is kept for whichever year is asked for.
  return status === 'done' ? Boolean(done && done.on >= from && done.on <= to) : true;
}

/**
 * Take a plan of 100000, planned jobs done at 8000 over and 3000 under, an unplanned one of 4000
 * and 12000 deferred. Like for like is 5000 and the forecast is 100000 + 5000 + 4000 − 12000 =
 * 97000. That is under the plan only because of the deferral.
 */
function bridgeOf(planMinor: number, jobs: readonly MaintJob[], currency: string): PricedMaintenance['bridge'] {
  const done = jobs.filter(({ status }) => status === 'done');
  // Only planned jobs have something to differ from. An unplanned one counts with its full cost in
  // added_minor, so no job is counted in both.
  const differences = done.flatMap(({ in_plan, difference_minor }) => (in_plan ? (difference_minor ?? 0) : []));
  const overruns_minor = sum(differences.filter((minor) => minor > 0));
  // The sign is turned, so that both sums are positive and the underruns are subtracted below.
  const underruns_minor = -sum(differences.filter((minor) => minor < 0));
  const added_minor = sumBy(done, ({ in_plan, actual_minor }) => (in_plan ? 0 : (actual_minor ?? 0)));
  const deferred_minor = sumBy(jobs, ({ status, estimate }) => (status === 'deferred' ? estimate.current_minor : 0));
  const like_for_like_minor = overruns_minor - underruns_minor;
  const forecast_minor = planMinor + like_for_like_minor + added_minor - deferred_minor;
  const money = (minor: number) => money0(Math.abs(minor), currency);
  // Steps of 0 are left out of the equation. The signs are kept here, because the money is written
  // without them and the sign is put in front.
  const steps = [like_for_like_minor, added_minor, -deferred_minor].filter((minor) => minor !== 0);
  // Both halves are needed: the forecast is within the plan, and the work that was done cost more
  // than planned. Deferring a job while the rest is on plan or cheaper does not count.
  const on_plan_by_deferral = forecast_minor <= planMinor && like_for_like_minor + added_minor > 0;
  const difference = forecast_minor - planMinor;
  // A forecast below the plan is also called on plan.
  const standing = difference > 0 ? `${money(difference)} over the plan` : 'On plan';
  // The rate is in hundredths of a percent, measured against the plan without the deferred work:
  // 5000 on 88000 gives 568. The base is held to at least 1, so a plan that was wholly deferred
  // does not divide by zero.
  return {
    words: on_plan_by_deferral ? 'On plan only because work was deferred' : standing,
    overruns_minor,
    underruns_minor,
    added_minor,
    deferred_minor,
    forecast_minor,
    like_for_like_minor,
    like_for_like_bp: Math.round((like_for_like_minor * 10_000) / Math.max(1, planMinor - deferred_minor)),
    on_plan_by_deferral,
    equation: [
      money(planMinor),
      ...steps.map((minor) => `${minor < 0 ? MINUS : '+'} ${money(minor)}`),
      `= ${money(forecast_minor)}`,
    ].join(' '),
  };
}

function deferralsOf(desk: Desk, { companyUid, plan }: Year, jobs: readonly MaintJob[]): Deferral[] {
  return jobs
    .filter(({ status }) => status === 'deferred')
    .map(({ name, estimate, deferred_to = null, head }) => {
      // A job put off without a year asks for year 0, since Number turns null into that. Where no
      // budget is found, both the next plan and its proposal are null.
      const next = desk.budget.findYear(companyUid, Number(deferred_to));
      // The note is that of the first line in the later plan with the same head, so it speaks of
      // the whole line and not of this job.
      const note = next?.lines.find(({ body }) => body.head === head)?.body.note;
      const { proposed } = next?.plan.body ?? {};
      return {
        name,
        head,
        estimate_minor: estimate.current_minor,
        from: plan.body.fiscal_year,
        to: deferred_to,
        next_plan: next ? { fiscal_year: next.plan.body.fiscal_year, note: note ?? null } : null,
        proposed: proposed
          ? { note: proposed.note ?? null, by_label: proposed.by_label ?? null, at: proposed.at }
          : null,
      };
    });
}

function nextTransfer(desk: Desk, companyUid: string): ReserveTransfer | null {
  const transfers = forecastOf(desk, companyUid)?.periods.flatMap(({ week, items }) =>
    items.filter(({ group }) => group === 'reserve').map(({ on, minor }) => ({ on, minor, week })),
  );
  // The first one found is taken, so this rests on the forecast giving its weeks, and the items in
  // them, in order of time. Without a forecast or a transfer it is null.
  return transfers?.[0] ?? null;
}

function reserveOf(desk: Desk, companyUid: string, { reserve }: BudgetReport): PricedMaintenance['reserve'] {
  if (!reserve) return null;
  const { target_annual_minor, moved_minor, balance_minor, spent_minor, monthly_minor, next_call } = reserve;
  // A reserve that has received more than its target has nothing left to move, not a negative sum:
  // 50000 less 20000 leaves 30000, and less 60000 leaves 0.
  const still_to_move_minor = Math.max(0, target_annual_minor - moved_minor);
  return {
    ...{ target_annual_minor, moved_minor, still_to_move_minor, balance_minor, spent_minor, monthly_minor, next_call },
    next_transfer: nextTransfer(desk, companyUid),
  };
}

function nextOf(job: MaintJob, fiscalYear: number): NextJob {
  const { name, short, head, status, where = null, next_due, every_words, last_done = null, equipment, estimate } = job;
  // A deferred job is placed by its new year and gives no day, since its old due date no longer
  // holds. Any other job gives its day and no year.
  const isDeferred = status === 'deferred';
  return {
    job: job.job,
    ...{ name, short, head, status, where, every_words, last_done, estimate },
    year: isDeferred ? Number(job.deferred_to) || null : null,
    on: isDeferred ? null : next_due.on,
    moved_from: isDeferred ? fiscalYear : null,
    booked: status === 'scheduled',
    price_minor: estimate.current_minor,
    hours_left: next_due.hours_left,
    from_reserve: false,
    from: null,
    to: null,
    equipment: equipment ? { meter: equipment.meter, hours_per_day: next_due.hours_a_day } : null,
  };
}

/** The jobs come with the soonest first. */
function calendarOf(
  jobs: readonly MaintJob[],
  fiscalYear: number,
  report: BudgetReport,
): PricedMaintenance['calendar'] {
  const systems = groupsOf(jobs, ({ group_label }) => [group_label]).map((own) => {
    // The first match is the soonest one only because the jobs come in that order. Finished jobs
    // and those without a price are passed over, and a system with none left stays listed with
    // null.
    const next = own.find(({ status, estimate }) => status !== 'done' && estimate.current_minor > 0);
    return { label: own[0].group_label, next: next ? nextOf(next, fiscalYear) : null };
  });
  const call = report.reserve?.next_call;
  if (!call) return systems;
  const { what, from, to, estimate_minor } = call;
  // The reserve's next call is put in the shape of a job, so that one list can hold both. It has
  // no job behind it, and it gives a span from and to instead of a day.
  const next: NextJob = {
    ...{ job: null, name: what, short: what, head: RESERVE, status: 'planned', from_reserve: true, from, to },
    ...{ year: null, on: null, moved_from: null, booked: false, where: null, price_minor: estimate_minor },
    ...{ hours_left: null, every_words: null, last_done: null, equipment: null },
    estimate: { items: [], current_minor: estimate_minor },
  };
  return [...systems, { label: 'Refit & survey', next }];
}

function partsOrderOf(jobs: readonly MaintJob[]): PricedMaintenance['parts_order'] {
  // Only one order is shown: the first not yet received, in the order of the jobs. Orders of
  // finished jobs are passed over.
  const [waiting] = jobs.flatMap((job) =>
    job.status === 'done' ? [] : job.orders.filter(({ received }) => !received).map((order) => ({ job, order })),
  );
  if (!waiting) return null;
  const { number, order, state, lines } = waiting.order;
  return { number, order, job: waiting.job.job, state, waiting_for: lines.map(({ text: name }) => ({ name })) };
}

function stateOf(item: MoneyItem): string {
  // Payments are tried first. After that only a bill in a waiting state is awaiting; other bills
  // and all orders count as committed.
  if (isPayment(item)) return 'paid';
  return item.kind === 'bill' && WAITING_BILLS.has(item.state) ? 'awaiting' : 'committed';
}

function outsideJobs(desk: Desk, year: Year, heads: readonly string[], jobs: readonly MaintJob[]): OutsideJob[] {
  const input = inputOf(desk.budget, year);
  // This reads all the money of the input, before anything is filtered out, so that netParts knows
  // of settlements by items that the list itself leaves out.
  const settled = settledOf(input.money);
  // Money under a job's order is already told by that job, so it is left out below. An item is
  // compared by the order it belongs to, or by its own id when it names none.
  const orders = jobs.flatMap((job) => job.orders.map(({ order }) => order));
  return placeMoney(input)
    .filter(({ m: item }) => belongsToYear(year.plan.body, item) && !orders.includes(item.order ?? item.target))
    .flatMap((placement) =>
      netParts(placement, settled).flatMap(({ line, amount }) => {
        // A part is kept only if its line has one of the heads asked for. Parts that net to 0 are
        // dropped, so one item may give several rows or none.
        const body = year.lines.find(({ qzid }) => qzid === line)?.body;
        const { date: on, what } = placement.m;
        if (!body?.head || !heads.includes(body.head) || amount === 0) return [];
        return { on, what, head: body.head, line_name: body.name, state: stateOf(placement.m), amount_minor: amount };
      }),
    );
}

export function pricedMaintenanceOf(desk: Desk, year: Year, call: CompanyCall): PricedMaintenance {
  const { companyUid, plan } = year;
  const dept = departmentOf(call);
  const heads = headsOf(year, dept);
  // The caller's choice goes first, then the routine line if the plan has it, then the first
  // maintenance line. A plan with none of them still falls back to the routine head, and the line
  // is then null.
  const asked = call.query.line ?? (heads.includes(ROUTINE) ? ROUTINE : heads[0]) ?? ROUTINE;
  // The check is on the head's department and not on the plan, so an unknown head is refused too.
  // Someone who reads the whole budget passes without it.
  if (dept && HEADS.find(({ head }) => head === asked)?.dept !== dept)
    refuse(403, 2179, 'You read your own department’s lines only.');

  const { fiscal_year, currency, status, version, approved_version = null } = plan.body;
  const report = reportOf(desk.budget, year);
  const line = report.lines.find(({ head }) => head === asked) ?? null;
  const answer = jobsOf(new Books(desk, companyUid, call.person.uid));
  // Two lists are kept. This one covers every line the caller may see and feeds the calendar, the
  // parts order and the search for outside jobs. The next is cut to the asked line and year, for
  // the bridge, the jobs and the deferrals.
  const visible = answer.jobs.filter(({ head }) => !dept || heads.includes(head));
  const own = visible.filter((job) => job.head === asked && isOfYear(job, daysOf(plan.body)));
  // A department gets no reserve, either by itself or in the calendar, which is handed a copy of
  // the report without it. A deferred job shows its estimate as a minus: 12000 put off gives
  // −12000.
  return {
    currency,
    fiscal_year,
    plan: { status, version, approved_version, dept, heads },
    line: line && {
      name: line.name,
      head: asked,
      budget_minor: line.budget_minor,
      paid_minor: line.paid_minor,
      committed_minor: line.committed_minor,
      left_minor: line.left_minor,
    },
    bridge: bridgeOf(line?.budget_minor ?? 0, own, currency),
    jobs: own.map((job) => ({
      status: job.status,
      in_plan: job.in_plan,
      name: job.name,
      group_label: job.group_label,
      state_words: STATE_WORDS[job.status] ?? null,
      estimate: { original_minor: job.estimate.current_minor },
      actual_minor: job.actual_minor ?? null,
      difference_minor: job.status === 'deferred' ? -job.estimate.current_minor : (job.difference_minor ?? null),
      done: job.done ? { on: job.done.on } : null,
    })),
    deferrals: deferralsOf(desk, year, own),
    reserve: dept ? null : reserveOf(desk, companyUid, report),
    calendar: calendarOf(visible, fiscal_year, dept ? { ...report, reserve: null } : report),
    parts_order: partsOrderOf(visible),
    booked: answer.booked,
    outside_jobs: outsideJobs(desk, year, [asked], visible),
  };
}
