/**
 * A yacht's Planned and Operational pages once her year has begun on an approved plan. While that is being revised, the
 * planned use and the month curve can be changed too.
 */
import { banner } from '#pages/kit/banner';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Child, type Content, el } from '#pages/kit/el';
import { stack } from '#pages/kit/layout';
import type { Column } from '#pages/kit/table';
import { muted } from '#pages/kit/text';
import type { Tone } from '#pages/kit/tone';
import type { LineState } from '#shared/budget/engine/figures';
import type { ReportBucket, ReportLine } from '#shared/budget/report/records';
import { captainStep } from '../../frame/captain-step';
import { isViewOnly, type YearContext } from '../../frame/context';
import { lwBucketTiles, lwNeedsNote } from '../../owner/overview-notes';
import { badWhen } from '../../parts/figures';
import { note } from '../../parts/text';
import { lineHow } from '../../words/how';
import { BUCKET_SUB, BUCKET_WORDS, lineStateWord, linesOfBucket, WILL_NOT_LAST } from '../../words/lines';
import { mx, screenMoney0, screenSigned0, sgn } from '../../words/money';
import { readerRoles } from '../../words/people';
import { lineDrawer } from '../drawer';
import { editable } from '../edit-rules';
import { openNoteSheet } from '../note-sheet';
import { phasingCard } from '../phasing-card';
import { deltaColumn, headAndName, howCell, linesGrid, moneyColumn, remainingOf, spentTitle } from '../rows';
import { useStrip } from '../use-strip';
import { monthsTable, reserveCard, useCard } from './cards';
import { asOf, operationalNote } from './words';

/**
 * Puts together the Planned and the Operational page of a running year as lists of parts, where a
 * part that does not apply is false or null. Each view picks its bucket's lines once and hands the
 * same list to the table, the drawer and the notes or months around them. The table and the drawer
 * both go by the open line in the context, so they agree on which row is open. Two questions shape
 * the rest: whether the context is view only, which adds the owner's wording, and whether it is
 * editable, which brings in the curve and the use strip.
 */
type YachtBucket = 'planned' | 'operational';

/**
 * A state without an entry here gets the tone "ok" in the table, so a new state that should warn
 * needs its own entry.
 */
const STATE_TONE: Partial<Record<LineState, Tone>> = {
  unbudgeted: 'warn',
  over: 'bad',
  over_once_paid: 'bad',
  will_be_over: 'warn',
  watch: 'warn',
};

export function plannedView(ctx: YearContext): Child[] {
  const lines = linesOfBucket(ctx.report, 'planned');
  return [
    note(asOf(ctx)),
    isViewOnly(ctx) && lwBucketTiles(ctx, 'planned'),
    needsNoteCards(ctx, lines),
    linesTable(ctx, 'planned', lines),
    openDrawer(ctx, lines),
    monthsTable(ctx, lines),
    editable(ctx) && phasingCard(ctx),
    reserveCard(ctx),
  ];
}

/**
 * This page has no cards for single lines that need a note; its warning is about the bucket as a
 * whole. The editable strip takes the place of the use card, so the planned use is not shown
 * twice.
 */
export function operationalView(ctx: YearContext): Child[] {
  const lines = linesOfBucket(ctx.report, 'operational');
  return [
    note(asOf(ctx)),
    isViewOnly(ctx) && lwBucketTiles(ctx, 'operational'),
    wontLast(ctx),
    editable(ctx) ? useStrip(ctx) : useCard(ctx),
    linesTable(ctx, 'operational', lines),
    note(operationalNote(ctx.report, lines)),
    openDrawer(ctx, lines),
  ];
}

/**
 * Undefined when the report has no such bucket; both callers allow for that.
 */
function figuresOf({ report }: YearContext, wanted: YachtBucket): ReportBucket | undefined {
  return report.buckets.find(({ bucket }) => bucket === wanted);
}

function openDrawer(ctx: YearContext, lines: readonly ReportLine[]): HTMLElement | null {
  // Searches only the lines of this page, so an open line from the other bucket draws nothing
  // here.
  const line = lines.find(({ qzid }) => qzid === ctx.openLine);
  return line ? card({}, lineDrawer(ctx, line)) : null;
}

/**
 * The action depends on the reader: a read-only context gets none, a manager gets the button
 * itself, and for other roles the button is passed through captainStep.
 */
function needsNoteCard(ctx: YearContext, line: ReportLine): HTMLElement {
  const ccy = ctx.ccy();
  const add = button('Add a note…', { onClick: () => openNoteSheet(ctx, line) });
  const words = `Projected ${mx(line.projected_minor, ccy)} against ${mx(line.budget_minor, ccy)}. A line ${line.delta_minor > 0 ? 'over' : 'under'} by more than 10% needs a note from ${readerRoles(ctx, 'or')}.`;
  return banner({
    tone: 'warn',
    title: `${headAndName(line)} needs a note · ${lineStateWord(line)} · ${screenSigned0(line.delta_minor, ccy)}`,
    text: isViewOnly(ctx) ? [words, ...lwNeedsNote(ctx, line)] : words,
    actions: !ctx.readOnly && (ctx.st.role === 'manager' ? add : captainStep(ctx, add)),
  });
}

function needsNoteCards(ctx: YearContext, lines: readonly ReportLine[]): HTMLElement | null {
  // A note that is already written takes the card away, even while the line is not yet marked as
  // noted.
  const needing = lines.filter((line) => line.needs_note && !line.noted && !line.variance_note);
  const cards = needing.map((line) => needsNoteCard(ctx, line));
  // Null and not an empty stack, so no blank part is left on the page.
  return cards.length > 0 ? stack({ gap: 2 }, cards) : null;
}

function wontLast(ctx: YearContext): HTMLElement | null {
  const figures = figuresOf(ctx, 'operational');
  // Needs both the flag and a budget above zero, since the text sets the projection against that
  // budget.
  if (!figures?.will_not_last || figures.budget_minor <= 0) return null;
  const { needs_minor, left_minor, projected_minor, budget_minor, delta_minor } = figures;
  const ccy = ctx.ccy();
  // What is left is never told as less than zero: with 5,000 overspent it reads as 0 left, and the
  // delta in brackets carries the excess.
  return banner({
    tone: 'warn',
    title: 'Operational will not last the season',
    text: `It needs ${screenMoney0(needs_minor, ccy)} with ${screenMoney0(Math.max(0, left_minor), ccy)} left: projected ${mx(projected_minor, ccy)} against ${screenMoney0(budget_minor, ccy)} (${screenSigned0(delta_minor, ccy)}).`,
  });
}

/** The range may break after its dash, and nowhere else. */
function marketCell(ctx: YearContext, { market }: ReportLine): Content {
  if (!market) return muted('—');
  const money = (minor: number) => screenMoney0(minor, ctx.ccy());
  // The typical figure is added for view-only readers, and only when it is above zero.
  const typical = isViewOnly(ctx) && market.typ_minor > 0 && ` typical ${money(market.typ_minor)}`;
  return muted(`${money(market.min_minor)}–`, el('wbr'), money(market.max_minor), typical);
}

function lineCell({ name, head }: ReportLine): HTMLElement {
  return el('div', { class: 'b2-cell' }, el('span', { class: 'b2-row-name' }, name), head && muted(head));
}

function linesTable(ctx: YearContext, bucket: YachtBucket, lines: readonly ReportLine[]): HTMLElement {
  const ccy = ctx.ccy();
  const money = (minor: number) => mx(minor, ccy);
  // Built without praises, so a line below its budget is not marked as good here.
  const delta = deltaColumn(lines, ccy);
  // For view-only readers this replaces the cells of the delta column alone; its title and total
  // stay those of deltaColumn.
  const toTheCent = ({ delta_minor }: ReportLine) => badWhen(delta_minor > 0, sgn(delta_minor, ccy));
  // Read for the total row's State cell, since whether the bucket lasts is judged in the report
  // and cannot be summed from the lines.
  const total = figuresOf(ctx, bucket);
  // Totals of the money columns are sums over the lines passed in. Left is budget less spent less
  // committed and can fall below zero: 10,000 with 8,000 spent and 3,000 committed gives −1,000,
  // which is marked as bad.
  const columns: Column<ReportLine>[] = [
    { title: 'Line', wrap: true, cell: lineCell, total: 'Total' },
    { title: 'How it is budgeted', wrap: true, cell: (line) => howCell(lineHow(line, ccy)) },
    moneyColumn('Budget', lines, (line) => line.budget_minor, money),
    moneyColumn(spentTitle(ctx.report.plan.basis), lines, (line) => line.spent_minor, money),
    moneyColumn('Committed', lines, (line) => line.committed_minor, money),
    moneyColumn<ReportLine>('Left', lines, remainingOf, (minor) => badWhen(minor < 0, money(minor))),
    moneyColumn('Projected', lines, (line) => line.projected_minor, money),
    isViewOnly(ctx) ? { ...delta, cell: toTheCent } : delta,
    {
      title: 'State',
      cell: (line) => chip(lineStateWord(line), STATE_TONE[line.state] ?? 'ok'),
      total: total?.will_not_last && chip(WILL_NOT_LAST, 'warn'),
    },
    { title: 'Market', wrap: true, cell: (line) => marketCell(ctx, line) },
  ];
  const label = `${BUCKET_WORDS[bucket]} lines`;
  return card(
    { title: `${label} · ${lines.length} · ${BUCKET_SUB[bucket]}`, flush: true, class: 'b2-tight' },
    // So wide a table may scroll sideways, and the drawer must not: it has a card of its own below.
    linesGrid(ctx, { label, columns, rows: lines, after: () => null }),
  );
}
