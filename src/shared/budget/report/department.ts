/** A department's share of a report. */
import { sumBy } from '#shared/collections';
import { deptOfLine } from '../heads';
import { paidByOwner } from '../plan/bodies';
import type { BudgetReport, ReportLine } from './records';

export type DepartmentCard = {
  dept: string;
  /** A line without a head goes by its name. */
  heads: string[];
  budget_minor: number;
  /**
   * May be negative. Booked jobs are not taken off it.
   */
  left_minor: number;
  /** For maintenance jobs that are yet to be done. */
  booked_minor: number;
};

type Summed =
  'budget_minor' | 'paid_minor' | 'spent_minor' | 'committed_minor' | 'plan_to_date_minor' | 'projected_minor';

/**
 * Gives a test that narrow can take as its second argument.
 */
export function inDepartment(dept: string): (line: Parameters<typeof deptOfLine>[0]) => boolean {
  return (line) => deptOfLine(line) === dept;
}

/** Only the lines and their totals are narrowed; the rest of the report stays the whole company's. */
export function narrow(report: BudgetReport, test: (line: ReportLine) => boolean): BudgetReport {
  // What paidByOwner rejects is dropped whatever the test says, so each sum and count below leaves
  // it out.
  const lines = report.lines.filter((line) => paidByOwner(line) && test(line));
  const total = (field: Summed) => sumBy(lines, (line) => line[field]);
  const inState = (state: ReportLine['state']) => lines.filter((line) => line.state === state).length;
  const [budget, projected] = [total('budget_minor'), total('projected_minor')];
  const [spent, committed] = [total('spent_minor'), total('committed_minor')];
  // The totals of the report are spread first and then overridden, so one that is not listed here
  // keeps its value for the whole report. With a budget of 1,000, 300 spent, 200 committed and
  // 1,100 projected, left is 500, needs is 600 and delta is 100.
  const totals = {
    ...report.totals,
    budget_minor: budget,
    paid_minor: total('paid_minor'),
    spent_minor: spent,
    committed_minor: committed,
    plan_to_date_minor: total('plan_to_date_minor'),
    projected_minor: projected,
    left_minor: budget - spent - committed,
    needs_minor: projected - spent - committed,
    delta_minor: projected - budget,
    lines_over: inState('over'),
    over_once_paid: inState('over_once_paid'),
    will_be_over: inState('will_be_over'),
    needs_note: lines.filter((line) => line.needs_note).length,
    unbudgeted_minor: 0,
    unaccounted_minor: 0,
  };
  return { ...report, lines, totals };
}

/**
 * The department is only copied to the card and selects nothing, so the caller must pass lines
 * that are already its own.
 */
export function departmentCard(
  dept: string,
  lines: readonly ReportLine[],
  bookedFor: (heads: readonly string[]) => number,
): DepartmentCard {
  const own = lines.filter(paidByOwner);
  // These labels are also what bookedFor gets, so it has to understand names of lines as well as
  // heads.
  const heads = own.map((line) => line.head ?? line.name);
  const budget = sumBy(own, (line) => line.budget_minor);
  const used = sumBy(own, (line) => line.spent_minor + line.committed_minor);
  return { dept, heads, budget_minor: budget, left_minor: budget - used, booked_minor: bookedFor(heads) };
}
