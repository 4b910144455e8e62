/** A department's budget, or the whole budget with a card for each department, and the latest movements of lines. */
import { refusal } from '#core/base/refusal';
import { promptly, type Steps } from '#core/base/steps';
import { serverHome } from '#core/provisioning/client/routes';
import type { Department } from '#shared/budget/heads';
import { type DepartmentCard, departmentCard, inDepartment, narrow } from '#shared/budget/report/department';
import { type LatestMovement, latestMovements } from '#shared/budget/report/movements';
import type { BudgetReport, ReportInput } from '#shared/budget/report/records';
import { sumBy } from '#shared/collections';
import { record, records } from '#shared/values';
import { inputOf, maintJobs, type ReportOptions } from '../inputs';
import { placementsOf, reportOf } from '../inputs/placements';
import { answeredNothing, readKept, withParameters } from '../network/kept-answers';
import { BUDGET_CODES } from '../network/refusals';
import { isReport, withPayments } from '../network/served-report';
import type { CallResult } from '../network/transport';
import { localInput, type ViewSource } from './source';

/**
 * The limit for the department's view on this Mac, and the default for movementsOfLines.
 */
export const USUAL_MOVEMENTS = 6;
/**
 * Sets the order of the cards and also which departments can have one: a department not listed
 * here gets none.
 */
const CARD_ORDER: Department[] = ['engineering', 'galley', 'interior', 'deck', 'bridge'];

export type DepartmentOptions = Pick<ReportOptions, 'season' | 'basis'>;

export interface DepartmentAnswer extends ViewSource {
  report: BudgetReport;
  movements: LatestMovement[];
  movements_total: number;
  departments: DepartmentCard[] | null;
}

/** A department without lines has no card. */
function cardsOf(mcId: number, { lines }: BudgetReport): DepartmentCard[] {
  // Only jobs still ahead count as booked; a job with any other status adds nothing.
  const jobs = maintJobs(mcId).filter(({ status }) => status === 'scheduled' || status === 'planned');
  // departmentCard calls this with the heads it wants summed. Jobs of 300 and 200 under those
  // heads and one of 900 under another give 500.
  const bookedFor = (heads: readonly string[]) =>
    sumBy(jobs, (job) => (heads.includes(job.head) ? job.est_current_minor : 0));
  return CARD_ORDER.map((name) => departmentCard(name, lines.filter(inDepartment(name)), bookedFor)).filter(
    ({ heads }) => heads.length > 0,
  );
}

/**
 * A generator does nothing until it is driven, here by promptly in dept. Each yield* passes on the
 * inner steps and takes their result.
 */
function* viewOnMac(mcId: number, input: ReportInput, department: Department | null): Steps<DepartmentAnswer> {
  const placements = yield* placementsOf(input);
  const whole = yield* reportOf(input);
  // Movements follow the narrowed lines, while the cards below are made from the whole report, and
  // only when no department was chosen.
  const report = department ? narrow(whole, inDepartment(department)) : whole;
  const lines = report.lines.map(({ qzid }) => qzid);
  const { rows, total } = yield* latestMovements(input, lines, USUAL_MOVEMENTS, placements);
  const departments = department ? null : cardsOf(mcId, whole);
  const source = { source: 'mac', at: whole.plan.as_of_at, offline: false } as const;
  return { report, movements: rows, movements_total: total, departments, ...source };
}

/** 0 when provisioning's home cannot be read. */
async function bookedAtService(mcId: number, department: Department): Promise<number> {
  const answer = await serverHome(mcId, department);
  // An answer that is not ok becomes an empty list, so the search below finds no card and the
  // result is 0.
  const cards = answer.ok ? records(record(answer.home).departments) : [];
  const booked = cards.find((card) => card.dept === department)?.booked_for_jobs_minor;
  return typeof booked === 'number' ? booked : 0;
}

async function servedView(
  mcId: number,
  fy: number,
  department: Department,
  { season, basis }: DepartmentOptions,
): Promise<CallResult<DepartmentAnswer>> {
  // Neither request needs the other's result, so they run side by side. A home that answers with a
  // failure counts as 0 and does not spoil a budget that was read.
  const [served, booked] = await Promise.all([
    readKept(mcId, withParameters(`budget/${fy}`, { dept: department, season, basis })),
    bookedAtService(mcId, department),
  ]);
  if (!served.ok) {
    // Only this code gets a message that names the year, and it keeps its code for the caller.
    // Other failures pass through unchanged.
    const hasNone = served.code === BUDGET_CODES.notInBudget;
    return hasNone
      ? refusal(`There is no budget for ${fy} yet. The captain or the manager starts it.`, served.code)
      : served;
  }
  const { data: report, at, offline } = served;
  if (!isReport(report)) return answeredNothing();
  const movements = Array.isArray(report.movements) ? report.movements : [];
  // Without a total from the service, the rows at hand are counted: four movements and no total
  // give 4.
  const total = typeof report.movements_total === 'number' ? report.movements_total : movements.length;
  // The service's figure is already for this one department, so the callback ignores the heads it
  // is given. With nothing booked there is no card.
  const departments = booked > 0 ? [departmentCard(department, report.lines, () => booked)] : null;
  return { ok: true, report, movements, movements_total: total, departments, source: 'server', at, offline };
}

/**
 * This Mac's own rows come first, and the service is asked only when there are none. It is asked
 * for one department at a time, so the whole budget without local rows is refused.
 */
export async function dept(
  mcId: number,
  fy: number,
  department: Department | null,
  options: DepartmentOptions,
): Promise<CallResult<DepartmentAnswer>> {
  const input = await localInput(mcId, fy, options);
  // The payments are awaited before the steps begin, because a plain generator cannot await.
  if (input) return { ok: true, ...(await promptly(viewOnMac(mcId, await withPayments(mcId, input), department))) };
  if (!department) return refusal('This Mac keeps no budget for this company yet', BUDGET_CODES.notInBudget);
  return servedView(mcId, fy, department, options);
}

export async function movementsOfLines(
  mcId: number,
  fy: number,
  lines: readonly string[],
  limit = USUAL_MOVEMENTS,
): Promise<{ rows: LatestMovement[]; total: number }> {
  const input = await inputOf(mcId, fy);
  // There is no fallback to the service here: a year without local input has no movements.
  if (!input) return { rows: [], total: 0 };
  // The placements are worked out to the end before latestMovements is called, as it takes the
  // finished result.
  return promptly(latestMovements(input, lines, limit, await promptly(placementsOf(input))));
}
