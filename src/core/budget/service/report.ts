/** A year's report, built from this Mac's own tables. */
import { promptly, type Steps } from '#core/base/steps';
import { accessOf } from '#core/identity/access';
import { primaryOf } from '#core/store/companies';
import { usualBasis } from '#shared/budget/engine/figures';
import { inputInForce } from '#shared/budget/report/in-force';
import type { Placement } from '#shared/budget/report/placement';
import type { BudgetReport, ReportInput } from '#shared/budget/report/records';
import { dayParts, localDay } from '#shared/days';
import { mayReadBudget } from '../access';
import { inputOf, type ReportOptions } from '../inputs';
import { dayOfCompany } from '../inputs/money';
import { placementsOf, reportOf } from '../inputs/placements';
import { untilDataChanges } from '../inputs/shared-reads';
import { pilotOn } from '../network/pilot';
import { withPayments } from '../network/served-report';
import { kindOf, movesOf, versionsOf } from '../store';

/** Null when the year has no plan. */
export async function report(
  mcId: number,
  fiscalYear: number,
  options: ReportOptions = {},
): Promise<BudgetReport | null> {
  const input = await inputOf(mcId, fiscalYear, options);
  return input && (await promptly(yearOf(await withPayments(mcId, input)))).report;
}

/** A year's report with all that it was built from. */
interface Year {
  input: ReportInput;
  placements: readonly Placement[];
  report: BudgetReport;
}

function* yearOf(input: ReportInput): Steps<Year> {
  const placements = yield* placementsOf(input);
  return { input, placements, report: yield* reportOf(input) };
}

/** Today's report, for those who only look figures up in it. They share it: do not change it. */
export async function yearAsItStands(mcId: number, fiscalYear: number): Promise<Year | null> {
  const primary = primaryOf(mcId);
  // Whoever signs in next may be used to the other basis.
  const basis = usualBasis(accessOf(primary)?.role);
  // The service tells these two with other answers, which change no data.
  const told = [kindOf(primary), dayOfCompany(primary)];
  const year = await untilDataChanges(['year', primary, fiscalYear, localDay(), basis, told], async () => {
    const input = await inputOf(primary, fiscalYear, { basis });
    return input && promptly(yearOf(input));
  });
  const input = year && (await withPayments(primary, year.input));
  return input && input !== year.input ? promptly(yearOf(input)) : year;
}

/** The year's report by the budget that the owner approved. */
export async function yearInForce(mcId: number, { input, report }: Year): Promise<BudgetReport> {
  const [primary, { qzid }] = [primaryOf(mcId), input.plan];
  const inForce = inputInForce(
    input,
    () => versionsOf(primary, qzid),
    () => movesOf(primary, qzid),
  );
  return inForce === input ? report : promptly(reportOf(inForce));
}

export async function readYearAhead(mcId: number): Promise<void> {
  if (!pilotOn(mcId) || !mayReadBudget(mcId)) return;
  const { year } = dayParts(localDay());
  await yearAsItStands(mcId, year);
  // The budget's own tab sets it against the last one.
  await yearAsItStands(mcId, year - 1);
}
