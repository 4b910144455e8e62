/** The lines of a coming year, to be read only: against the last budget, or against how last year turned out. */
import { card } from '#pages/kit/card';
import type { Content } from '#pages/kit/el';
import { type Column, table } from '#pages/kit/table';
import type { BudgetReport, ReportLine } from '#shared/budget/report/records';
import { sum, sumBy } from '#shared/collections';
import { plural } from '#shared/text';
import { isPresent } from '#shared/values';
import { commentCounts } from '../approval/comments';
import { setLines, setTotalHow } from '../approval/set-total';
import type { YearContext } from '../frame/context';
import { amountBefore, bucketLines, removedLines } from '../frame/plan-lines';
import { howCell, moneyColumn, nameAndHead, sideways } from '../lines/rows';
import { note } from '../parts/text';
import { numWord } from '../words/days';
import { BUCKET_WORDS, ownLines } from '../words/lines';
import { mx, screenMoney0, screenMoney2, screenSigned0 } from '../words/money';
import { ownerName } from '../words/people';
import { commentsCell } from './thread';

/**
 * Two cards share one grid, which groups lines by bucket in the order of this list. One card sets
 * each line against the budget before and adds the lines that the new plan dropped; the other sets
 * it against last year's outturn. Dropped lines can be read but not opened, because the grid
 * checks each row against the report in the context.
 */
const BUCKETS = ['planned', 'operational', 'single'] as const;

/**
 * The least that a row needs, so that a dropped line can be put together by hand and stand beside
 * real report lines.
 */
type ReadOnlyLine = Pick<ReportLine, 'qzid' | 'head' | 'name' | 'bucket' | 'how' | 'budget_minor'>;

/**
 * Going bucket by bucket keeps the rows of one group together and their own order within it. A
 * line whose bucket is not in the list would be left out.
 */
function inBuckets<Line extends ReadOnlyLine>(lines: readonly Line[]): Line[] {
  return BUCKETS.flatMap((bucket) => lines.filter((line) => line.bucket === bucket));
}

function readOnlyGrid<Line extends ReadOnlyLine>(
  ctx: YearContext,
  lines: readonly Line[],
  groupBy: (line: Line) => string,
  columns: readonly (Column<Line> | false)[],
): HTMLElement {
  // One test serves both the count and the opening of rows. With 12 lines in the plan and 2
  // dropped ones, the grid has 14 rows but its total says 12, and the 2 do not open.
  const isInPlan = ({ qzid }: Line) => ctx.report.lines.some((line) => line.qzid === qzid);
  const first: Column<Line> = {
    title: 'Line',
    wrap: true,
    cell: nameAndHead,
    total: plural(lines.filter(isInPlan).length, 'line'),
  };
  return sideways(
    table({
      label: 'Lines',
      columns: [first, ...columns],
      rows: lines,
      groupBy,
      canOpen: isInPlan,
      onOpen: ({ bucket, qzid }) =>
        ctx.goTo(bucket === 'planned' || bucket === 'operational' ? bucket : 'lines', { line: qzid }),
    }),
  );
}

export function readOnlyLines(ctx: YearContext, { lines, changes }: BudgetReport): HTMLElement {
  const ccy = ctx.ccy();
  const money = (minor: number) => mx(minor, ccy);
  // A dropped line gets a budget of 0, so the change column shows its whole former amount as a
  // fall: 0 against 5,000 gives −5,000. The reason for dropping it takes the place of how it is
  // budgeted.
  const removed = removedLines(lines, changes).map(({ line, head, name, bucket, reason }) => {
    return { qzid: line, head, name, bucket, how: reason.text, budget_minor: 0 };
  });
  const own = inBuckets<ReadOnlyLine>([...ownLines(lines), ...removed]);
  const before = amountBefore(changes);
  const change = (line: ReadOnlyLine): Content => {
    const delta = line.budget_minor - before(line);
    return delta === 0 ? '–' : screenSigned0(delta, ccy);
  };
  // Dropped lines are in `own` as well, but with their budget of 0 they leave these sums
  // unchanged.
  const sums = Object.fromEntries(
    BUCKETS.map((bucket) => [bucket, sumBy(own, (line) => (line.bucket === bucket ? line.budget_minor : 0))]),
  );
  // Without `changes` there is no budget to compare with, so both comparing columns become false
  // and the proposed amounts stand alone.
  const grid = readOnlyGrid(ctx, own, ({ bucket }) => `${BUCKET_WORDS[bucket]} · ${mx(sums[bucket] ?? 0, ccy)}`, [
    { title: 'How it is budgeted', wrap: true, cell: ({ how }) => howCell(how) },
    changes !== null && moneyColumn(`${changes.against.fiscal_year} budget`, own, before, money),
    moneyColumn(`${ctx.fy} proposed`, own, ({ budget_minor }) => budget_minor, money),
    changes !== null && {
      title: 'What changed',
      numeric: true,
      cell: change,
      total: screenSigned0(changes.delta_minor, ccy),
    },
    { title: 'Comments', cell: ({ qzid }) => commentsCell(ctx, qzid) },
  ]);
  return card({ title: 'Lines · read only', flush: true }, grid);
}

/** "The three lines set by Set the total read “…”." */
function setWords(ctx: YearContext): string {
  const words = setLines(ctx).flatMap((line) => setTotalHow(ctx, line) ?? []);
  // Words without 'then set' are preferred, as they can speak for the whole group. The first words
  // found serve when each has it, and with no words at all there is no sentence.
  const said = words.find((each) => !each.includes('then set')) ?? words[0];
  if (!said) return '';
  const count = setLines(ctx).length;
  const [lines, read] = count === 1 ? ['line', 'reads'] : ['lines', 'read'];
  // Up to nine the count is a word, from ten on it is digits: "The three lines", "The 12 lines".
  // The leading space lets the sentence follow another, and an empty result leaves no gap.
  return ` The ${count > 9 ? count : numWord(count)} ${lines} set by Set the total ${read} “${said}”.`;
}

export function linesWithOutturn(ctx: YearContext, { lines, totals }: BudgetReport): HTMLElement {
  const ccy = ctx.ccy();
  const own = inBuckets(bucketLines(lines));
  // The result is undefined when the facts, the line's suggestion or its outturn is absent, and
  // the cell then shows a dash.
  const outturnOf = ({ qzid }: ReportLine) => ctx.facts?.suggest[qzid]?.outturn?.minor;
  // The total is given only if each line has an outturn, since a sum of the known ones would pass
  // for the whole year. With 1,000 and 2,000 known and a third absent, the total is a dash and not
  // 3,000.
  const outturns = own.map(outturnOf);
  const grid = readOnlyGrid(ctx, own, ({ bucket }) => BUCKET_WORDS[bucket], [
    { title: 'How it is budgeted', wrap: true, cell: (line) => howCell(setTotalHow(ctx, line) ?? line.how) },
    {
      title: `${ctx.fy - 1} outturn`,
      numeric: true,
      cell: (line) => {
        const minor = outturnOf(line);
        return isPresent(minor) ? screenMoney0(minor, ccy) : '—';
      },
      total: outturns.every(isPresent) ? screenMoney2(sum(outturns), ccy) : '—',
    },
    {
      title: String(ctx.fy),
      numeric: true,
      cell: ({ budget_minor }) => mx(budget_minor, ccy),
      total: screenMoney2(totals.budget_minor, ccy),
    },
    own.some(({ qzid }) => commentCounts(ctx)[qzid]) && {
      title: 'Comments',
      cell: ({ qzid }) => commentsCell(ctx, qzid),
    },
  ]);
  const words = `Read-only while ${ownerName(ctx)} decides.${setWords(ctx)}`;
  return card({ title: `Lines · ${own.length}`, flush: true, footer: note(words) }, grid);
}
