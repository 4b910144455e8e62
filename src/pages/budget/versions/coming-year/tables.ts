/** A coming year's plan against what it came from: last year's budget, and its own first proposal. */
import { card } from '#pages/kit/card';
import { headInfo } from '#shared/budget/heads';
import type { BudgetReport, Changes } from '#shared/budget/report/records';
import { pctSigned } from '#shared/budget/words/formats';
import { sumBy, uniqueBy } from '#shared/collections';
import { plural } from '#shared/text';
import { setTotalHow } from '../../approval/set-total';
import { signed2 } from '../../approval/story-tables';
import type { YearContext } from '../../frame/context';
import { amountBefore, bucketLines, removedLines } from '../../frame/plan-lines';
import { lineName, lineTable } from '../../parts/line-table';
import { note } from '../../parts/text';
import { shownVersion, versionInForce } from '../../words/approvals';
import { ownLines } from '../../words/lines';
import { mx, screenMoney2, screenSigned0, sgn } from '../../words/money';
import { proposalOf, versionsOf } from '../history';

/** Each line beside what it had, the largest rise first, and the lines that were taken out. */
export function againstRows({ lines }: Pick<BudgetReport, 'lines'>, changes: Changes) {
  // Gives a function that finds the earlier amount for one line, so kept lines are paired through
  // it and not by their position in the two budgets.
  const before = amountBefore(changes);
  const kept = ownLines(lines).map((line) => ({ ...line, from: before(line), to: line.budget_minor }));
  // A removed line ends at zero, so its whole earlier amount counts as a fall. Without these rows
  // the differences would not add up to the report's change.
  const removed = removedLines(lines, changes).map((line) => ({ ...line, from: line.from_minor, to: 0 }));
  // Trims both kinds of line to the same four fields, then sorts by the size of the change. A new
  // line of 1,200,000 comes first, an unchanged one in the middle, and a removed one of 1,100,000
  // last with a change of −1,100,000.
  return [...kept, ...removed]
    .map(({ name, head, from, to }) => ({ name, head, from, to }))
    .sort((one, other) => other.to - other.from - (one.to - one.from));
}

export function againstTable({ report }: YearContext, changes: Changes): HTMLElement {
  const { fiscal_year, currency: ccy } = report.plan;
  const against = `${changes.against.fiscal_year} budget`;
  // Also used for the totals row, so rows and total are formatted alike. An unchanged amount uses
  // the plain money format, which keeps a sign off a zero difference.
  const figures = (from: number, to: number) => [
    mx(from, ccy),
    mx(to, ccy),
    (to === from ? screenMoney2 : signed2)(to - from, ccy),
  ];
  const rows = againstRows(report, changes).map(({ name, head, from, to }) => [
    lineName(name, head),
    ...figures(from, to),
  ]);
  // The percentage is left out when the report gives no relative change; the amount in the footer
  // stays.
  const share = changes.delta_bp === null ? '' : ` (${pctSigned(changes.delta_bp)})`;
  return card(
    {
      title: `Proposed v${shownVersion(report.plan)} against the ${against}`,
      flush: true,
      footer: note(`What changed against the ${against} · ${screenSigned0(changes.delta_minor, ccy)}${share}`),
    },
    lineTable(
      ['Line', against, `Proposed ${fiscal_year}`, 'Δ'],
      [...rows, { total: [plural(rows.length, 'line'), ...figures(changes.from_minor, changes.to_minor)] }],
    ),
  );
}

/** The proposal that led to the version in force, beside what was approved. */
export function proposalAgainst(ctx: Pick<YearContext, 'report' | 'detail' | 'facts'>) {
  const { plan, lines } = ctx.report;
  const version = versionInForce(plan);
  // A draft or a waiting plan has no approval to compare with, so the proposal is looked up only
  // for an approved plan, and null ends the comparison below.
  const proposal = plan.status === 'approved' ? proposalOf(ctx, version) : null;
  const body = versionsOf(ctx).find((each) => each.version === version);
  // Recasts the report's lines in the shape of a stored version, with `qzid` as `line` and the
  // budget as `annual_minor`, so either source can serve as the approved side.
  const live = lines.map(({ qzid, head, bucket, budget_minor }) => ({
    line: qzid,
    head,
    bucket,
    annual_minor: budget_minor,
  }));
  // The stored version's lines come first. When it has none, the report's lines stand in, but only
  // if the plan's own version is the one in force; otherwise they could belong to a different
  // version and the result is false.
  const approved = body?.lines.length ? body.lines : plan.version === version && live;
  // Both sides need lines. A proposal kept without its lines, or with an empty list, would make
  // each approved line look added.
  if (!proposal?.lines?.length || !approved) return null;
  // The stored total is preferred to a sum, so the table agrees with what was approved. Without a
  // stored version the total is summed from the report's lines.
  const total = body?.total_minor ?? sumBy(bucketLines(live), (line) => line.annual_minor);
  return { proposal, proposed: proposal.lines, version, approved, total };
}

/** The lines that changed between the proposal and the approval. */
export function proposalTable(ctx: YearContext): HTMLElement | null {
  const against = proposalAgainst(ctx);
  if (!against) return null;
  const { proposal, proposed, version, approved, total } = against;
  const ccy = ctx.report.plan.currency;
  const figures = (from: number, to: number) => [mx(from, ccy), mx(to, ccy), sgn(to - from, ccy)];
  // Takes the lines of both sides, each id once, so that lines added or removed between proposal
  // and approval are found as well as changed ones.
  const ids = uniqueBy(bucketLines([...proposed, ...approved]), ({ line }) => line);
  const rows = ids.flatMap(({ line: id, head }) => {
    // An absent line stays undefined here and is not turned into 0 yet, because `fate` must tell a
    // missing line from one budgeted at zero.
    const [from, to] = [proposed, approved].map((side) => side.find(({ line }) => line === id)?.annual_minor);
    // Absence and zero are equal in money, so a line proposed at 0 and then dropped gives no row
    // and is counted among the others as proposed.
    if ((from ?? 0) === (to ?? 0)) return [];
    const line = ctx.report.lines.find(({ qzid }) => qzid === id);
    // With 500,000 proposed and 600,000 approved the word is "Changed"; with nothing proposed it
    // is "Added", and with nothing approved "Removed".
    const fate = from === undefined ? 'Added' : to === undefined ? 'Removed' : 'Changed';
    // How the total was set explains the change best when that is known for the line. A line gone
    // from the report cannot be asked, so it gets the general words.
    const why = (line && setTotalHow(ctx, line)) ?? `${fate} in the draft`;
    // The report names current lines; a removed one falls back to the name of its head, then to "A
    // line".
    return [[lineName(line?.name ?? headInfo(head)?.name ?? 'A line', head), ...figures(from ?? 0, to ?? 0), why]];
  });
  if (rows.length === 0) return null;
  // With 12 distinct lines and 3 rows shown, the total row speaks of 9 other lines, so the reader
  // knows the table is not the full budget.
  const others = `${plural(ids.length - rows.length, 'other line')} as proposed`;
  return card(
    { title: `The proposal against Approved v${version}`, flush: true },
    lineTable(
      ['Line', 'Proposed', 'Approved', 'Δ', 'Why'],
      [...rows, { total: ['The whole budget', ...figures(proposal.total_minor, total), others] }],
      { words: true },
    ),
  );
}
