/** Each line of the draft against the market and last year, with its lock. */

import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { el } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { type Column, table } from '#pages/kit/table';
import { muted } from '#pages/kit/text';
import type { ReportLine } from '#shared/budget/report/records';
import { word0250 } from '#shared/budget/words/screen-formats';
import { sum } from '#shared/collections';
import { joinWords, plural } from '#shared/text';
import { isPresent } from '#shared/values';
import { beforeSet, setLines, setTotalHow } from '../../approval/set-total';
import { usesFuel } from '../../approval/story-tables';
import type { YearContext } from '../../frame/context';
import { toggleLine } from '../../lines/saving';
import { lineName } from '../../parts/line-table';
import { note } from '../../parts/text';
import { mx, screenMoney0, screenMoney2 } from '../../words/money';
import { showLinePanel } from '../line-panel';
import { commentsLink } from '../parts';
import { atSuggestion, draftLines, draftSum, lockWord, offOutturn, setAfterAsk, suggestionOf } from '../words';
import { bandBar, bandLegend } from './band-bar';

/**
 * Builds the card with the table of draft lines, planned before operational, each with its market
 * bar, last year's outturn, its draft and its lock. The rows and the line totals come from one
 * list, while the card's title takes the total from the report. Opening a row changes which line
 * is open on the shared context, and the page is then painted again with that line's panel.
 */
const GROUPS = { planned: 'Planned', operational: 'Operational' } as const;

export function linesCard(ctx: YearContext): HTMLElement {
  const { report, fy } = ctx;
  // The planned lines have to come first: the headings for empty groups below are put at the top
  // and the bottom of the table on that understanding.
  const lines = [...draftLines(report, 'planned'), ...draftLines(report, 'operational')];
  const columns = columnsOf(ctx, lines);
  const grid = table({
    label: `Lines of the ${fy} draft`,
    columns,
    rows: lines,
    groupBy: ({ bucket }) => (bucket === 'planned' ? GROUPS.planned : GROUPS.operational),
    isSelected: ({ qzid }) => qzid === ctx.openLine,
    rowAttributes: ({ qzid }) => ({ 'data-act': qzid }),
    // Painting comes before scrolling, because the panel is in the page only once it has been
    // painted. If the row was closed instead, there is no panel to find and nothing scrolls.
    onOpen: ({ qzid }) =>
      toggleLine(ctx, qzid, () => {
        ctx.paint();
        showLinePanel(ctx);
      }),
  });
  // A group without lines has no row that could bring its heading, so the heading is added by
  // hand, across the full width of the columns.
  const emptyGroup = (words: string) =>
    el('tr', { class: 'k-table-group' }, el('td', { colspan: columns.length }, words));
  const body = grid.querySelector('tbody');
  if (draftLines(report, 'planned').length === 0) body?.prepend(emptyGroup(GROUPS.planned));
  if (draftLines(report, 'operational').length === 0) body?.append(emptyGroup(GROUPS.operational));
  return card(
    {
      title: `Lines · draft ${fy} · ${screenMoney2(report.totals.budget_minor, ctx.ccy())}`,
      subtitle: bandLegend(ctx),
      footer: note(lockNote(ctx, lines)),
      flush: true,
      class: 'b2-draft-lines b2-draft-bands',
    },
    grid,
  );
}

function columnsOf(ctx: YearContext, lines: readonly ReportLine[]): Column<ReportLine>[] {
  const ccy = ctx.ccy();
  const outturnOf = (line: ReportLine) => suggestionOf(ctx, line).outturn?.minor;
  // Lines without an outturn are left out of the sum, so the total covers only those that have
  // one: 40,000, none and 25,000 make 65,000. If no line has one the total is a dash, not a zero.
  const outturns = lines.map(outturnOf).filter(isPresent);
  const outturnWords = (minor: number | undefined) => (minor === undefined ? '—' : screenMoney0(minor, ccy));
  return [
    {
      title: 'Line · how it is budgeted',
      cell: (line) => nameCell(ctx, line),
      wrap: true,
      total: plural(lines.length, 'line'),
    },
    { title: 'Against the market', cell: (line) => bandBar(ctx, line) },
    {
      title: `${ctx.fy - 1} outturn`,
      cell: (line) => outturnWords(outturnOf(line)),
      numeric: true,
      total: outturns.length > 0 ? screenMoney2(sum(outturns), ccy) : '—',
    },
    {
      title: `Draft ${ctx.fy}`,
      // The earlier figure, where there is one, stands struck through before the present one.
      cell: (line) => [wasCell(ctx, line), mx(line.budget_minor, ccy)],
      numeric: true,
      total: screenMoney2(draftSum(lines), ccy),
    },
    { title: 'Lock', cell: (line) => muted(lockWord(ctx, line)), wrap: true },
  ];
}

function nameCell(ctx: YearContext, line: ReportLine): HTMLElement {
  const off = offOutturn(line.budget_minor, suggestionOf(ctx, line).outturn?.minor, ctx.fy);
  // Each mark may be absent, and the row that holds them is drawn only if at least one is there,
  // so a plain line gets no empty row.
  const marks = [
    off && chip(off, 'warn'),
    atSuggestion(ctx, line) && chip(word0250('suggest.at_suggestion'), 'ok'),
    commentsLink(ctx, line),
  ];
  return stack(
    { gap: 0 },
    el('div', {}, lineName(line.name, line.head)),
    muted(setTotalHow(ctx, line) ?? line.how),
    marks.some(Boolean) && row({ wrap: true, class: 'b2-draft-marks' }, marks),
  );
}

/** What the line held before the total was set. */
function wasCell(ctx: YearContext, line: ReportLine): HTMLElement | null {
  const before = beforeSet(ctx, line);
  // All three must hold: a total was set after the owner asked for changes, this line's figure
  // moved, and the line is among those the setting touched. The last test compares objects, so the
  // line must be the very one setLines returns, not a copy.
  if (!setAfterAsk(ctx) || before === line.budget_minor || !setLines(ctx).includes(line)) return null;
  return el('s', { class: 'k-muted' }, mx(before, ctx.ccy()), ' ');
}

function lockNote(ctx: YearContext, lines: readonly ReportLine[]): string {
  // Names the lines that stand at their suggestion, such as “Fuel from its use”. With none, the
  // list and its colon drop out and the sentence still ends properly.
  const suggested = lines
    .filter((line) => atSuggestion(ctx, line))
    .map((line) => `${line.name} from its ${usesFuel(line) ? 'use' : 'driver'}`);
  const list = suggested.length > 0 ? `: ${joinWords(suggested)}` : '';
  return `Locked lines follow their source; change the source, not the year. “At the suggestion” marks a line whose draft is its suggestion${list}.`;
}
