/** The budget that spending is held against: what the owner approved, also while a revision of it is open. */
import { indexBy, sum } from '#shared/collections';
import { spreadBy, spreadEven, twelve } from '../engine/spreads';
import type { MoveBody, Row, VersionBody } from '../plan/records';
import { linesInForce } from '../plan/versions';
import { spendBaseOf } from './projection';
import type { ReportInput } from './records';

/** The same input where that is the plan itself. */
export function inputInForce(
  input: ReportInput,
  versions: () => readonly Row<VersionBody>[],
  moves: () => readonly Row<MoveBody>[],
): ReportInput {
  const { status, approved_version } = input.plan.body;
  if (status === 'approved' || !approved_version) return input;
  const version = versions().find(({ body }) => body.version === approved_version)?.body;
  if (!version) return input;

  const moved = moves().map(({ body }) => body);
  const inForce = indexBy(linesInForce(version, moved), ({ line }) => line);
  const lines = input.lines.map((row) => {
    const { annual_minor, monthly_minor } = inForce.get(row.qzid) ?? { annual_minor: 0, monthly_minor: twelve(0) };
    const months = sum(monthly_minor) > 0 ? spreadBy(annual_minor, monthly_minor) : spreadEven(annual_minor);
    return { ...row, body: { ...row.body, annual_minor, monthly_minor: months } };
  });
  return { ...input, lines, base: spendBaseOf({ status: 'approved', approved_version }, [version]) };
}
