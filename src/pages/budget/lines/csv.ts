/** Lines as comma-separated text, for pasting into a spreadsheet. */

import { copyAndSay } from '#pages/kit/copy-button';
import type { BudgetReport, ReportLine } from '#shared/budget/report/records';
import { quotedCell } from '#shared/csv';
import { plainHundredths } from '#shared/written-money';
import type { YearContext } from '../frame/context';
import { remainingOf, spentTitle } from './rows';

/**
 * The order here must match the titles in linesCsv position by position: four words, seven
 * figures, the state, then one figure for each month. A field added or moved in one place needs
 * the same change in the other, or the figures stand under the wrong heading.
 */
function fieldsOf(line: ReportLine): string[] {
  const figures = [
    line.budget_minor,
    line.spent_minor,
    line.committed_minor,
    remainingOf(line),
    line.plan_to_date_minor,
    line.projected_minor,
    line.delta_minor,
  ];
  // Only the words go through quotedCell; the figures are written by plainHundredths and joined as
  // they are.
  return [
    ...[line.head, line.name, line.bucket, line.how].map(quotedCell),
    ...figures.map(plainHundredths),
    quotedCell(line.state),
    ...line.monthly_minor.map(plainHundredths),
  ];
}

export function linesCsv({ plan, months }: BudgetReport, lines: readonly ReportLine[]): string {
  const titles = [
    'Head',
    'Line',
    'Bucket',
    'How it is budgeted',
    `Budget ${plan.fiscal_year} (${plan.currency})`,
    spentTitle(plan.basis),
    'Committed',
    'Remaining',
    'Plan to date',
    'Projected',
    'Difference',
    'State',
    ...months.map(({ month }) => `${month} budget`),
  ];
  return [titles, ...lines.map(fieldsOf)].map((fields) => fields.join(',')).join('\n');
}

/**
 * The titles come from the report in ctx but the rows from the caller, so a shortened or sorted
 * list is copied as given.
 */
export function copyCsv(ctx: YearContext, lines: readonly ReportLine[]): Promise<void> {
  return copyAndSay(linesCsv(ctx.report, lines), 'The lines copied as CSV');
}
