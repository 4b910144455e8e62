/** The plain table of one bucket's lines, drawn wherever no other page takes their tab. */
import { banner } from '#pages/kit/banner';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { type Child, el } from '#pages/kit/el';
import type { Column } from '#pages/kit/table';
import { muted } from '#pages/kit/text';
import type { ReportLine } from '#shared/budget/report/records';
import { type Head, hasBegun, hasMoney, type YearContext } from '../frame/context';
import { defaultActions } from '../header';
import { badWhen, stateChip } from '../parts/figures';
import { asOfLine, note } from '../parts/text';
import { lineHow } from '../words/how';
import { BUCKET_WORDS, budgetOfBucket, needsWords, ownLines } from '../words/lines';
import { screenMoney0, screenSigned0 } from '../words/money';
import { addMenu } from './add-menu';
import { amountsFixedBanner } from './coming-year';
import { copyCsv } from './csv';
import { lineDrawer } from './drawer';
import { editable } from './edit-rules';
import { phasingCard } from './phasing-card';
import { type PlanningRow, payrollFlag, planningHeader, planningTable } from './planning';
import {
  deltaColumn,
  howCell,
  type LinesBucket,
  linesGrid,
  moneyColumn,
  rangeWords,
  remainingOf,
  spentTitle,
} from './rows';
import { useStrip } from './use-strip';

const APA_NOTE =
  'Charter costs paid from the APA (fuel during a charter, guests’ food and bar, marinas) are not in these lines. They show in Charters and on each APA statement.';

/**
 * Any view other than the two bucket pages counts as single, which linesOnScreen reads as no
 * filter by bucket.
 */
function bucketOnScreen({ view }: YearContext): LinesBucket {
  return view === 'planned' || view === 'operational' ? view : 'single';
}

/**
 * The table, the planning rows and the CSV copy all take their lines from here, so they agree on
 * what is on screen. On a single page the lines of both buckets pass.
 */
function linesOnScreen(ctx: YearContext): ReportLine[] {
  const bucket = bucketOnScreen(ctx);
  return ownLines(ctx.report.lines).filter((line) => bucket === 'single' || line.bucket === bucket);
}

/**
 * Null when the context may not be edited. The bucket is read at the click and handed to the menu
 * along with the button that anchors it.
 */
function addButton(ctx: YearContext): HTMLElement | null {
  const onClick = (anchor: HTMLElement) => addMenu(ctx, anchor, bucketOnScreen(ctx));
  return editable(ctx) ? button('+ Add line', { onClick, attributes: { 'aria-haspopup': 'menu' } }) : null;
}

/**
 * The lines to copy are gathered at the click, not when the head is drawn.
 */
export function linesHead(ctx: YearContext): Head {
  const copy = button('Copy CSV', { onClick: () => copyCsv(ctx, linesOnScreen(ctx)) });
  return { actions: [addButton(ctx), copy, ...defaultActions(ctx)] };
}

/** For a running year, which takes new lines while it is being revised. */
export function runningHead(ctx: YearContext): Head {
  return { actions: [addButton(ctx), ...defaultActions(ctx)] };
}

/**
 * A year that has begun gets the running table. One that has not gets the planning header and the
 * planning card instead, so hasBegun is asked twice and both answers must stay opposite. The use
 * strip, the APA note and the phasing card each belong to one bucket's page and do not show on a
 * single page.
 */
export function linesView(ctx: YearContext): Child[] {
  const bucket = bucketOnScreen(ctx);
  const lines = linesOnScreen(ctx);
  return [
    asOfLine(ctx),
    amountsFixedBanner(ctx),
    !hasBegun(ctx) && headerOf(ctx),
    shortBanner(ctx, bucket, lines),
    bucket === 'operational' && ctx.report.plan.kind === 'vessel' && useStrip(ctx),
    hasBegun(ctx) ? runningTable(ctx, bucket, lines) : planningCard(ctx, bucket, lines),
    bucket === 'operational' && note(APA_NOTE),
    bucket === 'planned' && phasingCard(ctx),
  ];
}

/**
 * Warns when the report says that the bucket's money will not last. The verdict and the figures
 * come from the report's bucket, while the lines passed in serve to name what needs the money.
 */
function shortBanner(ctx: YearContext, bucket: LinesBucket, lines: readonly ReportLine[]): HTMLElement | null {
  const { buckets } = ctx.report;
  // A bucket that the report does not list, as single may be, falls back to the report's first
  // one.
  const figures = buckets.find((each) => each.bucket === bucket) ?? buckets[0];
  // A bucket with a budget of zero or less gets no warning, whatever its projection says.
  if (!figures?.will_not_last || figures.budget_minor <= 0) return null;
  const ccy = ctx.ccy();
  const needing = needsWords(lines, ccy);
  // The colon and the names are added when needsWords gives some text. Otherwise the sentence ends
  // with the amount.
  const needs = `${screenMoney0(figures.needs_minor, ccy)}${needing && `: ${needing}`}`;
  // An overdrawn bucket reads as zero left: with left_minor at −30,000 the text says that 0 is
  // left, and the signed delta at the end carries the overrun.
  return banner({
    tone: 'warn',
    title: `${BUCKET_WORDS[bucket]} will not last ${bucket === 'operational' ? 'the season' : 'the year'}.`,
    text: `${screenMoney0(Math.max(0, figures.left_minor), ccy)} is left and the rest of the year needs ${needs}. Projected ${screenMoney0(figures.projected_minor, ccy)} · ${screenSigned0(figures.delta_minor, ccy)}.`,
  });
}

/**
 * The header compares both buckets and the total, so it reads the whole report and not the lines
 * on screen. Without a previous year it gets null in place of last year's figures.
 */
function headerOf(ctx: YearContext): HTMLElement {
  const { plan, totals } = ctx.report;
  const before = ctx.detail?.previous;
  return planningHeader({
    ccy: ctx.ccy(),
    fy: plan.fiscal_year,
    status: plan.status,
    isVessel: plan.kind === 'vessel',
    planned: budgetOfBucket(ctx.report, 'planned'),
    operational: budgetOfBucket(ctx.report, 'operational'),
    total: totals.budget_minor,
    hasMoney: hasMoney(ctx),
    previous: before ? { fy: before.fy, budget: before.budget_minor, outturn: before.projected_minor } : null,
  });
}

/**
 * Turns each line into a row that sets last year's outturn and the market's typical figure beside
 * the draft. The lines are those of the bucket on screen, so the first line of a head is the first
 * one shown here: of two lines with head O06, the upper one carries the outturn and the lower one
 * has null.
 */
function planningCard(ctx: YearContext, bucket: LinesBucket, lines: readonly ReportLine[]): HTMLElement {
  const rows = lines.map((line): PlanningRow => {
    const { qzid, name, head, source, budget_minor: draft } = line;
    // Last year's outturn is the whole head's, so a second line of that head has none.
    const isFirst = head !== null && lines.find((other) => other.head === head) === line;
    // Also null when there is no previous year or when that year has no projection for the head.
    const outturn = isFirst ? (ctx.detail?.previous?.projected[head] ?? null) : null;
    const market = line.market?.typ_minor ?? null;
    // The outturn belongs to the year before, so the flag is given ctx.fy - 1 to name it by.
    const flag = payrollFlag(source, draft, outturn, ctx.fy - 1, ctx.ccy());
    return { qzid, name, head, how: lineHow(line, ctx.ccy()), outturn, market, draft, from: source, flag };
  });
  // Searched among the lines on screen, so an open line of the other bucket draws no drawer here.
  const open = lines.find(({ qzid }) => qzid === ctx.openLine);
  return planningTable(ctx, bucket, rows, () => (open ? lineDrawer(ctx, open) : null));
}

function lineCell(line: ReportLine): HTMLElement {
  const standing = muted(line.head && `${line.head} · `, stateChip(line));
  return el('div', { class: 'b2-cell' }, el('span', { class: 'b2-row-name' }, line.name), standing);
}

function runningTable(ctx: YearContext, bucket: LinesBucket, lines: readonly ReportLine[]): HTMLElement {
  const ccy = ctx.ccy();
  const money = (minor: number) => screenMoney0(minor, ccy);
  const marketCell = ({ market }: ReportLine) =>
    muted(market ? rangeWords(market.min_minor, market.max_minor, ccy) : '—');
  // The false entry stands for the Market column while comparing is off, which is why the type
  // admits it.
  const columns: (Column<ReportLine> | false)[] = [
    { title: 'Line', wrap: true, cell: lineCell, total: BUCKET_WORDS[bucket] },
    { title: 'How it is budgeted', wrap: true, cell: (line) => howCell(lineHow(line, ccy)) },
    moneyColumn('Budget', lines, (line) => line.budget_minor, money),
    ctx.compare && { title: 'Market', numeric: true, cell: marketCell },
    moneyColumn(spentTitle(ctx.report.plan.basis), lines, (line) => line.spent_minor, money),
    moneyColumn('Committed', lines, (line) => line.committed_minor, money),
    moneyColumn<ReportLine>('Remaining', lines, remainingOf, (minor) => badWhen(minor < 0, money(minor))),
    moneyColumn('Projected', lines, (line) => line.projected_minor, money),
    deltaColumn(lines, ccy, { praises: true }),
  ];
  // Called with a line by the grid, so each drawer is built from the very line that its row shows.
  const after = (line: ReportLine) => lineDrawer(ctx, line);
  return card({ flush: true }, linesGrid(ctx, { label: BUCKET_WORDS[bucket], columns, rows: lines, after }));
}
