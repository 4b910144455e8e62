/** A plan's lines: as they are written, and beside those of the budget that the plan would replace. */
import type { LineBody, PlanTotals } from '#shared/budget/plan/records';
import { planTotals } from '#shared/budget/plan/versions';
import type { BudgetReport, ChangeRow, Changes, ReportLine } from '#shared/budget/report/records';
import { indexBy, sumBy } from '#shared/collections';
import { versionInForce } from '../words/approvals';
import { ownLines } from '../words/lines';
import type { YearContext } from './context';

export function bodyOf({ detail }: Pick<YearContext, 'detail'>, line: string): LineBody | null {
  return detail?.lines.find(({ qzid }) => qzid === line)?.body ?? null;
}

/** The report with the whole year's budgets. A season's view holds only its share, which nobody proposes or approves. */
export function wholeYear({ report, detail }: Pick<YearContext, 'report' | 'detail'>): BudgetReport {
  if (!detail) return report;
  const bodies = detail.lines.map(({ body }) => body);
  const buckets = report.buckets.map((each) => ({
    ...each,
    budget_minor: sumBy(bodies, (line) => (line.bucket === each.bucket ? line.annual_minor : 0)),
  }));
  const lines = report.lines.map((line) => {
    const body = bodyOf({ detail }, line.qzid);
    return body ? { ...line, budget_minor: body.annual_minor, monthly_minor: body.monthly_minor } : line;
  });
  return { ...report, lines, buckets, totals: { ...report.totals, budget_minor: planTotals(bodies).total_minor } };
}

/** The planned and operational lines. */
export function bucketLines<Line extends { bucket: string }>(lines: readonly Line[]): Line[] {
  return lines.filter(({ bucket }) => bucket === 'planned' || bucket === 'operational');
}

/** What the plan, or a version of it, sets aside. A reserve is usually a record of its own, and no line of the plan. */
export function setAsideIn({ report }: Pick<YearContext, 'report'>, { reserve_minor }: PlanTotals): number {
  return reserve_minor || (report.reserve?.target_annual_minor ?? 0);
}

/** What the service says that the version in force changed. */
export function versionChanges({ report: { plan }, facts }: Pick<YearContext, 'report' | 'facts'>): Changes | null {
  return (plan.status === 'approved' && facts?.version_changes?.[versionInForce(plan)]) || null;
}

/**
 * What each line had in the budget that the plan would replace. Years are compared by head: of several lines under one
 * head, the one that changed stands for all that the head had.
 */
export function amountBefore(changes: Changes | null) {
  const rows = changes?.lines ?? [];
  const changed = indexBy(rows, ({ line }) => line);
  const keyOf = ({ head, name }: Pick<ReportLine, 'head' | 'name'>) => head ?? name;
  const spokenFor = new Set(changes?.against.kind === 'previous_year' ? rows.map(keyOf) : []);
  return (line: Pick<ReportLine, 'qzid' | 'head' | 'name' | 'budget_minor'>): number =>
    changed.get(line.qzid)?.from_minor ?? (spokenFor.has(keyOf(line)) ? 0 : line.budget_minor);
}

/** The earlier budget's lines that the plan no longer has. */
export function removedLines(lines: readonly ReportLine[], changes: Changes | null): ChangeRow[] {
  const kept = new Set(ownLines(lines).map(({ qzid }) => qzid));
  return (changes?.lines ?? []).filter(({ line }) => !kept.has(line));
}

/** The owner's lines that are as they were, by themselves and with the others of their head. */
export function unchangedLines(lines: readonly ReportLine[], changes: Changes): ReportLine[] {
  const before = amountBefore(changes);
  const changed = new Set(changes.lines.map(({ line }) => line));
  return ownLines(lines).filter((line) => !changed.has(line.qzid) && before(line) === line.budget_minor);
}
