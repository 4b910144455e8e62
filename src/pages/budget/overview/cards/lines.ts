/** The lines in trouble, and every line by bucket. */
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { type Child, el } from '#pages/kit/el';
import type { LineState } from '#shared/budget/engine/figures';
import type { ReportLine } from '#shared/budget/report/records';
import { sumBy } from '#shared/collections';
import { joinWords } from '#shared/text';
import { paidInWords } from '../../charter/advance/week-words';
import type { YearContext } from '../../frame/context';
import { spentTitle } from '../../lines/rows';
import { ownersLineRow } from '../../owner/overview-notes';
import { barLegend } from '../../parts/figures';
import { lineRow } from '../../parts/line-row';
import { labelled, note } from '../../parts/text';
import { BUCKET_WORDS, linesInUse, ownLines } from '../../words/lines';
import { screenMoney0, screenMoney2 } from '../../words/money';
import { filterWord, isFiltered } from '../../words/seasons';

/** The worst first. */
const WATCHED: readonly LineState[] = ['over', 'over_once_paid', 'will_be_over', 'watch'];
/**
 * Applied after sorting, so it is the mildest that fall away.
 */
const MOST_WATCHED = 5;

/**
 * The state outranks the size: a line that is over by 200 comes before one that will be over by
 * 900. Within one state the larger difference comes first, whatever its sign.
 */
export function linesToWatch<Line extends Pick<ReportLine, 'bucket' | 'state' | 'delta_minor'>>(lines: Line[]): Line[] {
  // A state that is not watched gets -1, and the filter below drops it.
  const rank = (line: Line) => WATCHED.indexOf(line.state);
  // `filter` returns a new array, so the sort that follows does not reorder the report's own
  // lines.
  return ownLines(lines)
    .filter((line) => rank(line) >= 0)
    .sort((first, second) => rank(first) - rank(second) || Math.abs(second.delta_minor) - Math.abs(first.delta_minor))
    .slice(0, MOST_WATCHED);
}

/**
 * With nothing to watch the card stays and says so. It is flush only when it holds rows, so that
 * the note keeps its padding.
 */
export function watchCard(ctx: YearContext): HTMLElement {
  const rows = linesToWatch(ctx.report.lines).flatMap((line) => ownersLineRow(ctx, line));
  const heading = {
    title: 'Lines to watch · by projected difference',
    actions: linkButton('Grid', () => ctx.go('grid')),
  };
  const content = rows.length > 0 ? rows : note('Every line is within its plan.');
  return labelled('Lines to watch', card({ ...heading, flush: rows.length > 0 }, content));
}

/**
 * Counts and lists only the lines in use. Under a filter the title names the window in place of
 * the count.
 */
export function linesCard(ctx: YearContext): HTMLElement {
  const lines = linesInUse(ctx.report.lines);
  const options = {
    title: isFiltered(ctx) ? `Lines · ${filterWord(ctx)} window` : `Lines · ${lines.length}`,
    actions: barLegend({
      paid: spentTitle(ctx.report.plan.basis),
      committed: 'Committed',
      tick: 'Plan to date',
      projected: 'Projected',
    }),
    footer: note(`Kept apart, never in a line: ${keptApart(ctx)}.`),
    flush: true,
    class: 'b2-lines',
  };
  // The planned lines come first; a bucket without lines adds nothing, not even its heading.
  return labelled('Lines', card(options, section(ctx, 'planned', lines), section(ctx, 'operational', lines)));
}

/**
 * Returns loose children and not an element, so the headings and rows of both buckets become
 * direct children of one card.
 */
function section(ctx: YearContext, bucket: 'planned' | 'operational', all: readonly ReportLine[]): Child[] {
  const lines = all.filter((line) => line.bucket === bucket);
  if (lines.length === 0) return [];
  const name = BUCKET_WORDS[bucket];
  // The sum of the lines shown here, not the bucket's own figure from the report. Under a filter
  // the heading leaves it out.
  const budget = sumBy(lines, (line) => line.budget_minor);
  const head = el(
    'div',
    { class: 'b2-lines-head' },
    el('h4', {}, isFiltered(ctx) ? name : `${name} · ${screenMoney0(budget, ctx.ccy())}`),
    linkButton(`${name} lines`, () => ctx.go(bucket)),
  );
  return [head, ...lines.map((line) => lineRow(ctx, line, ctx.ccy()))];
}

/**
 * Words the footer. A filtered view names only the reserve, with its amount for a full year, and
 * says nothing of the charter money or the cash.
 */
function keptApart(ctx: YearContext): string {
  const { report, charters } = ctx;
  const { plan, reserve, totals } = report;
  const { currency } = plan;
  if (isFiltered(ctx))
    return `the reserve (a transfer, ${screenMoney0(reserve?.target_annual_minor ?? 0, currency)} a year)`;
  const { received_minor, topups_minor } = totals.apa;
  // Top-ups are mentioned only when there are some. Since either amount brings in the charter part
  // below, top-ups alone still show it, with nothing received.
  const topUps = topups_minor === 0 ? '' : `, top-ups ${paidInWords(charters, report, 'topups_minor')}`;
  const apart = [
    'the reserve (a transfer)',
    (received_minor !== 0 || topups_minor !== 0) &&
      `the charter APA (${paidInWords(charters, report, 'received_minor')} received${topUps})`,
    totals.unaccounted_minor > 0 &&
      `${screenMoney2(totals.unaccounted_minor, currency)} of ATM cash waiting to be recorded`,
  ];
  // The parts that do not apply are false and must go before the joining. The reserve is always
  // there, so the list is never empty.
  return joinWords(apart.filter((bit) => bit !== false));
}
