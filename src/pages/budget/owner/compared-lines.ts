/** The lines of a coming year beside those of the year before. */
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import type { Content } from '#pages/kit/el';
import { table } from '#pages/kit/table';
import type { ChangeRow, ReportLine } from '#shared/budget/report/records';
import { say } from '#shared/budget/words/fill';
import { indexBy, sumBy } from '#shared/collections';
import { joinPresent, plural } from '#shared/text';
import type { commentCounts } from '../approval/comments';
import type { YearContext } from '../frame/context';
import { amountBefore, removedLines, wholeYear } from '../frame/plan-lines';
import { openAside } from '../frame/side-panel';
import { howCell, sideways } from '../lines/rows';
import { note } from '../parts/text';
import { BUCKET_WORDS } from '../words/lines';
import { mx, screenMoney0, sgn } from '../words/money';
import { changesOf, standingOf } from './words';

/**
 * The head may be missing, and joinPresent then leaves no stray space before the name.
 */
export function headed({ head, name }: Pick<ReportLine, 'head' | 'name'>): string {
  return joinPresent([head, name], ' ');
}

/**
 * Opens the side panel on the changes of this one line, found by its qzid. It does not test the
 * count, so callers check that it is above zero before they show the link.
 */
export function threadLink(ctx: YearContext, { qzid }: ReportLine, count: number): HTMLElement {
  return linkButton(plural(count, 'comment'), () => openAside(ctx, { kind: 'changes', line: true, qzid }));
}

/**
 * Taken from commentCounts itself so that the two cannot drift apart. It is read by qzid, and a
 * line without an entry needs a fallback from the caller.
 */
export type Counts = ReturnType<typeof commentCounts>;

/**
 * Cells hold finished words, so that current lines, removed lines and the reserve can share one
 * table although they come from different records.
 */
interface ComparedRow {
  name: Content;
  how: string;
  from: string;
  to: string;
  delta: string;
  why: string;
}

function comparedRow(ctx: YearContext, line: ReportLine, before: number, why: string, count: number): ComparedRow {
  const ccy = ctx.ccy();
  // With 1,200,000 now and 1,000,000 before, the delta is 200,000 minor units. An equal amount
  // shows a dash instead of a signed zero.
  const delta = line.budget_minor - before;
  return {
    name: [headed(line), count > 0 && [' ', threadLink(ctx, line, count)]].flat(),
    how: line.how,
    from: mx(before, ccy),
    to: mx(line.budget_minor, ccy),
    delta: delta === 0 ? '–' : sgn(delta, ccy),
    why,
  };
}

/**
 * A removed line has no current amount, so its figures come from the change record. The reason
 * fills both how and why: the proposed table shows the first column, the approved table the
 * second, and no standing shows both.
 */
function removedRow(line: ChangeRow, ccy: string): ComparedRow {
  const { from_minor, delta_minor, reason } = line;
  const figures = { from: mx(from_minor, ccy), to: '–', delta: sgn(delta_minor, ccy) };
  return { name: headed(line), how: reason.text, ...figures, why: reason.text };
}

/** The reserve among the planned lines of a proposal. It is in no total. */
function reserveRow({ report }: YearContext): ComparedRow | null {
  const { reserve, lines, plan } = report;
  if (!reserve) return null;
  const target = screenMoney0(reserve.target_annual_minor, plan.currency);
  // Rounded to a whole minor unit: a target of 10,000,000 a year gives 833,333 a month.
  const monthly = screenMoney0(Math.round(reserve.target_annual_minor / 12), plan.currency);
  // The label follows the plan's own reserve line where there is one, and falls back to a fixed
  // head otherwise.
  const head = lines.find(({ bucket }) => bucket === 'reserve')?.head ?? 'P11';
  const how = `${monthly} a month into the reserve · kept apart from the budget`;
  return { name: `${head} Refit & survey reserve (set aside)`, how, from: target, to: target, delta: '–', why: '' };
}

export function linesTable(ctx: YearContext, bucket: 'planned' | 'operational', counts: Counts): HTMLElement {
  const { fiscal_year: fy, currency: ccy } = ctx.report.plan;
  const standing = standingOf(ctx.report) ?? 'approved';
  const isProposed = standing === 'proposed';
  const changes = changesOf(ctx);
  // Without an earlier budget to compare with, there is nothing to set beside the plan.
  const year = changes?.against.fiscal_year;
  // Keyed by line id, because that is how whyOf looks up the reason recorded for a change.
  const changed = indexBy(changes?.lines ?? [], ({ line }) => line);
  const before = amountBefore(changes);
  // A recorded reason wins. Without one, an equal amount reads as unchanged, and what remains is
  // worded as new.
  const whyOf = (line: ReportLine) =>
    changed.get(line.qzid)?.reason.text ?? (before(line) === line.budget_minor ? 'Unchanged' : say('reason.new'));
  const lines = wholeYear(ctx).lines.filter((line) => line.bucket === bucket);
  const removed = removedLines(ctx.report.lines, changes).filter((line) => line.bucket === bucket);
  // Removed lines count in the earlier total, or the change would miss what they took away. Kept
  // lines that were 150 and are now 160, with a removed line of 30, give 180 before, 160 now and a
  // change of -20.
  const from = sumBy(lines, before) + sumBy(removed, (line) => line.from_minor);
  const to = sumBy(lines, (line) => line.budget_minor);
  const planTitle = { proposed: `${fy} proposed`, approved: `${fy} approved`, asked: `Draft ${fy}` };
  // The reserve joins the rows after both sums are taken from the lines, which is how it stays out
  // of the totals.
  const setAside = isProposed && bucket === 'planned' ? reserveRow(ctx) : null;
  const grid = table<ComparedRow>({
    label: BUCKET_WORDS[bucket],
    columns: [
      { title: 'Line', wrap: true, cell: (row) => row.name, total: isProposed ? BUCKET_WORDS[bucket] : 'Total' },
      isProposed && { title: `How it is budgeted · ${fy}`, wrap: true, cell: (row) => howCell(row.how) },
      changes !== null && { title: `${year} budget`, numeric: true, cell: (row) => row.from, total: mx(from, ccy) },
      { title: planTitle[standing], numeric: true, cell: (row) => row.to, total: mx(to, ccy) },
      changes !== null && {
        title: 'What changed',
        numeric: true,
        // The cell repeats the delta made with the row, while the column's total is worked out
        // from the two sums, so both must rest on the same earlier amounts.
        cell: (row) => row.delta,
        total: sgn(to - from, ccy),
      },
      changes !== null && standing === 'approved' && { title: 'Why', wrap: true, cell: (row) => howCell(row.why) },
    ],
    rows: [
      ...lines.map((line) => comparedRow(ctx, line, before(line), whyOf(line), counts[line.qzid] ?? 0)),
      ...removed.map((line) => removedRow(line, ccy)),
      ...(setAside ? [setAside] : []),
    ],
  });
  // Shown under the operational table alone, which the year page places second, so the words
  // appear once for the pair.
  const readOnly =
    'Lines are read only here. The captain and the manager change them; you see each change and its reason.';
  // The number of lines in the title leaves out removed lines and the reserve, though both may
  // have rows below.
  return card(
    {
      title: joinPresent([
        BUCKET_WORDS[bucket],
        plural(lines.length, 'line'),
        isProposed && changes && `${year} against ${fy}`,
      ]),
      flush: true,
      footer: bucket === 'operational' && note(readOnly),
    },
    sideways(grid),
  );
}
