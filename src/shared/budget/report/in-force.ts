/** The budget that spending is held against: what the owner approved, also while a revision of it is open. */
import { indexBy } from '#shared/collections';
import type { MoveBody, Row, VersionBody } from '../plan/records';
import { linesInForce } from '../plan/versions';
import type { BudgetReport } from './records';

/** Only the lines' budgets, and what is left of them, are those in force. Their states and the totals are the draft's. */
export function reportInForce<Report extends Pick<BudgetReport, 'plan' | 'lines'>>(
  report: Report,
  versions: () => readonly Row<VersionBody>[],
  moves: () => readonly Row<MoveBody>[],
): Report {
  const { status, approved_version } = report.plan;
  if (status === 'approved' || !approved_version) return report;
  const version = versions().find(({ body }) => body.version === approved_version)?.body;
  if (!version) return report;

  const moved = moves().map(({ body }) => body);
  const inForce = indexBy(linesInForce(version, moved), ({ line }) => line);
  const lines = report.lines.map((line) => {
    const budget_minor = inForce.get(line.qzid)?.annual_minor ?? 0;
    return { ...line, budget_minor, left_minor: line.left_minor + budget_minor - line.budget_minor };
  });
  return { ...report, lines };
}
