/** What the pages of the owner's own edition share. */
import type { BudgetReport, Changes, ReportPlan } from '#shared/budget/report/records';
import { dateLong, shortDayText } from '#shared/written-days';
import { type TimeZone, timeIn } from '#shared/zones';
import type { BudgetContext, YearContext } from '../frame/context';
import { yearWindow } from '../frame/windows';
import { versionInForce } from '../words/approvals';
import { asOfWords } from '../words/days';

/** "Mon 19 Oct 2026, 14:05" */
export function whenWithYear(at: string, timeZone: TimeZone): string {
  return `${dateLong(at, timeZone)}, ${timeIn(at, timeZone)}`;
}

/** What the plan changes or, once it is approved, what its version changed. */
export function changesOf({ report, facts }: Pick<YearContext, 'report' | 'facts'>): Changes | null {
  return report.changes ?? facts?.version_changes?.[versionInForce(report.plan)] ?? null;
}

/** "1 Jan 2026 – 31 Dec 2026" */
export function yearSpan(plan: Pick<ReportPlan, 'fiscal_year' | 'start_month'>): string {
  const { from, to } = yearWindow(plan);
  return `${shortDayText(from)} – ${shortDayText(to)}`;
}

/** "as of Mon 19 Oct 2026, 14:05 Monaco", and what follows it but for the basis. */
export function asOfParts(ctx: { report: NonNullable<BudgetContext['report']> }): string[] {
  const words = asOfWords(ctx, { bars: null }).replace('As of', 'as of');
  return words.split(' · ').filter((part) => !part.startsWith('basis '));
}

export type Standing = 'proposed' | 'asked' | 'approved';

/** Null for a plan that the owner does not read on this page. */
export function standingOf({ plan }: BudgetReport): Standing | null {
  if (plan.status === 'proposed' || plan.status === 'approved') return plan.status;
  return plan.status === 'draft' && plan.changes_asked ? 'asked' : null;
}
