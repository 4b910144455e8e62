/** The lines of a yacht's year that is proposed or approved and has not started: one page, to be read only. */
import { banner } from '#pages/kit/banner';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import type { Child } from '#pages/kit/el';
import { listRow } from '#pages/kit/list';
import { scrollPlace } from '#pages/kit/redraw/places';
import { type Column, table } from '#pages/kit/table';
import { muted, strong } from '#pages/kit/text';
import type { ReportLine } from '#shared/budget/report/records';
import { pointer } from '#shared/budget/words/screen-formats';
import { sum, sumBy } from '#shared/collections';
import { makeDay } from '#shared/days';
import { capitalize, joinPresent, plural } from '#shared/text';
import { isPresent } from '#shared/values';
import { dayLong } from '#shared/written-days';
import { setTotalHow } from '../approval/set-total';
import { approvedWords } from '../approval/stamp';
import { lifeOf } from '../approval/story';
import { monthsTables, usesFuel } from '../approval/story-tables';
import { type Head, hasBegun, isViewOnly, type YearContext } from '../frame/context';
import { bucketLines } from '../frame/plan-lines';
import { bigMoney, figureRow, figureTile } from '../parts/figures';
import { note } from '../parts/text';
import { shownVersion } from '../words/approvals';
import { atWords } from '../words/days';
import { BUCKET_WORDS, linesOfBucket } from '../words/lines';
import { mx, screenMoney0, screenMoney2 } from '../words/money';
import { ownerName, proposerOf, waitingTitle } from '../words/people';
import { howCell, nameAndHead, rangeWords, sideways } from './rows';

/**
 * This order is that of both the tiles and the tables. The reserve is missing on purpose of the
 * sums: it has its own tile and card, and must not be counted among the lines.
 */
const BUCKETS = ['planned', 'operational'] as const;
const BUCKET_TAGS = { planned: 'fixed and scheduled', operational: 'follow the use' };

/**
 * All conditions must hold. A draft or a year under revision is excluded because its amounts may
 * still change, and so is any year while a preview is on.
 */
export function notStartedYear(ctx: YearContext): boolean {
  const { kind, status } = ctx.report.plan;
  return kind === 'vessel' && !hasBegun(ctx) && (status === 'proposed' || status === 'approved') && !ctx.preview;
}

export function yearLinesHead({ fy }: YearContext): Head {
  return { title: `Budget ${fy} · lines`, crumbs: [`Budget ${fy}`, 'Lines'] };
}

/**
 * The banners and the reserve card may be null. The waiting banner is built only when there are no
 * approved words, but the banner for a repeated proposal is separate, so both can stand above one
 * proposed year.
 */
export function yearLinesView(ctx: YearContext): Child[] {
  return [
    againBanner(ctx),
    approvedBanner(ctx) ?? waitingBanner(ctx),
    tiles(ctx),
    ...BUCKETS.map((bucket) => bucketTable(ctx, bucket)),
    reserveCard(ctx),
    note(readingWords(ctx)),
    monthsTables(ctx),
  ];
}

function isProposed({ report }: YearContext): boolean {
  return report.plan.status === 'proposed';
}

/**
 * The day is written in the plan's own time zone. It is null for a proposal without a time, and
 * both callers then leave it out of their sentence.
 */
function proposalOf(ctx: YearContext): { day: string | null; proposer: string } {
  const { proposed, time_zone } = ctx.report.plan;
  const day = proposed?.at ? dayLong(proposed.at, time_zone) : null;
  return { day, proposer: proposerOf(ctx) };
}

function waitingFor(ctx: YearContext, text: string): HTMLElement {
  return banner({ tone: 'busy', title: waitingTitle(ctx, ctx.fy), text });
}

/** Why the amounts of a proposed year can't be changed, for a page that says no more of the proposal. */
export function amountsFixedBanner(ctx: YearContext): HTMLElement | null {
  const words = `The amounts stay as proposed while ${ownerName(ctx)} decides. They open again if changes are asked for.`;
  return isProposed(ctx) ? waitingFor(ctx, words) : null;
}

function againBanner(ctx: YearContext): HTMLElement | null {
  // Both `again` and `proposed` are needed, since the text quotes the latest proposal's note and
  // time. A note takes the place of the full stop after the time.
  const { again, proposed } = lifeOf(ctx);
  if (!isProposed(ctx) || !again || !proposed) return null;
  const said = proposed.note ? ` · “${proposed.note}”` : '.';
  return waitingFor(
    ctx,
    `Proposed again ${atWords(proposed.at, ctx.report.plan.time_zone)}${said} Read-only while ${ownerName(ctx)} decides.`,
  );
}

/**
 * Whether the year counts as approved is decided by approvedWords, not by the status. A null here
 * is what lets yearLinesView go on to the waiting banner.
 */
function approvedBanner(ctx: YearContext): HTMLElement | null {
  const approved = approvedWords(ctx);
  if (!approved) return null;
  const { fy } = ctx;
  const [version, total] = [shownVersion(ctx.report.plan), screenMoney2(ctx.report.totals.budget_minor, ctx.ccy())];
  const text = isViewOnly(ctx)
    ? `Budget ${fy} · ${total} · ${pointer('approved_version', { version, fiscal_year: fy })}.`
    : `Budget ${fy} is Approved v${version} · ${total}.`;
  return banner({ tone: 'ok', title: approved.title, text });
}

function waitingBanner(ctx: YearContext): HTMLElement | null {
  if (!isProposed(ctx)) return null;
  // Without a day the words "on …" drop out whole, so the sentence reads "Proposed v2 by …".
  const { day, proposer } = proposalOf(ctx);
  const total = screenMoney2(ctx.report.totals.budget_minor, ctx.ccy());
  return waitingFor(
    ctx,
    `Proposed v${shownVersion(ctx.report.plan)}${day ? ` on ${day}` : ''} by ${proposer} · ${total}. ${capitalize(ownerName(ctx, true))} approves it on iPhone or in the online bank; here it is read-only.`,
  );
}

/**
 * The cases are tried in order. The set total is named only while it still equals the report's
 * total; once the lines add up to something else, or no total was set, the note tells of the
 * approval or the proposal.
 */
function totalNote(ctx: YearContext): string {
  const { plan, totals } = ctx.report;
  const { totalSet } = lifeOf(ctx);
  if (totalSet?.total_minor === totals.budget_minor) {
    return `${screenMoney0(totalSet.target_minor, plan.currency)} · ${screenMoney2(totals.budget_minor, plan.currency)} exactly`;
  }
  // The start is the first day of the fiscal year's start month: year 2026 with start month 4
  // gives 1 April 2026.
  if (!isProposed(ctx)) return `approved · starts ${dayLong(makeDay(plan.fiscal_year, plan.start_month, 1))}`;
  const { day, proposer } = proposalOf(ctx);
  return joinPresent(['proposed', day, `by ${proposer}`], ' ');
}

/**
 * The leading figure comes from the report's totals, while the two bucket figures are added up
 * from their lines. The reserve is in none of them, and without one its tile shows zero.
 */
function tiles(ctx: YearContext): HTMLElement {
  const { plan, totals, reserve } = ctx.report;
  const ccy = ctx.ccy();
  const standing =
    isProposed(ctx) && lifeOf(ctx).again ? 'proposed again' : `${plan.status} v${shownVersion(ctx.report.plan)}`;
  const ofBuckets = BUCKETS.map((bucket) => {
    const lines = linesOfBucket(ctx.report, bucket);
    const budget = sumBy(lines, (line) => line.budget_minor);
    return figureTile(BUCKET_WORDS[bucket], mx(budget, ccy), plural(lines.length, 'line'));
  });
  const setAside = reserve ? 'P11 refit & survey reserve · apart' : 'no reserve set';
  return figureRow([
    figureTile(`Budget ${ctx.fy} · ${standing}`, bigMoney(totals.budget_minor, ccy, true), totalNote(ctx), {
      lead: true,
    }),
    ...ofBuckets,
    figureTile('Set aside', screenMoney0(reserve?.target_annual_minor ?? 0, ccy), setAside),
  ]);
}

/** The range that a line's figure is checked against. */
function bandWords(ctx: YearContext, line: ReportLine, ccy: string): string {
  // A fuel line shows the band from its use even if it has a market range. Any other line prefers
  // its market range and takes the suggested band only without one. With neither, the cell is a
  // dash.
  const band = ctx.facts?.suggest[line.qzid]?.band;
  const suggested = band && rangeWords(band.low_minor, band.high_minor, ccy);
  if (suggested && usesFuel(line)) return `from its use · ${suggested}`;
  const range = line.market ? rangeWords(line.market.min_minor, line.market.max_minor, ccy) : suggested;
  return range ? `market ${range}` : '—';
}

/**
 * Null stands for facts not there, no suggestion for the line, or a suggestion without an outturn.
 * An outturn of 0 stays a number and is written as money, not as a dash.
 */
function outturnOf({ facts }: YearContext, { qzid }: ReportLine): number | null {
  return facts?.suggest[qzid]?.outturn?.minor ?? null;
}

function bucketTable(ctx: YearContext, bucket: (typeof BUCKETS)[number]): HTMLElement {
  const ccy = ctx.ccy();
  const lines = linesOfBucket(ctx.report, bucket);
  const count = plural(lines.length, 'line');
  const budget = sumBy(lines, (line) => line.budget_minor);
  // One missing outturn turns the column's total into a dash. With 1000, null and 500, a total of
  // 1500 would pass for the whole bucket's outturn.
  const outturns = lines.map((line) => outturnOf(ctx, line));
  const outturnCell = (minor: number | null) => (minor === null ? '—' : mx(minor, ccy));
  // Words from setTotalHow go before the line's own `how`, so a line shaped by a set total says
  // so.
  const columns: Column<ReportLine>[] = [
    { title: 'Line', wrap: true, width: 232, cell: nameAndHead, total: count },
    { title: 'How it is budgeted', wrap: true, cell: (line) => howCell(setTotalHow(ctx, line) ?? line.how) },
    { title: 'Against the market', wrap: true, width: 200, cell: (line) => muted(bandWords(ctx, line, ccy)) },
    {
      title: `${ctx.fy - 1} outturn`,
      numeric: true,
      width: 116,
      cell: (line) => outturnCell(outturnOf(ctx, line)),
      total: outturns.every(isPresent) ? screenMoney2(sum(outturns), ccy) : '—',
    },
    {
      title: String(ctx.fy),
      numeric: true,
      width: 128,
      cell: (line) => mx(line.budget_minor, ccy),
      total: screenMoney2(budget, ccy),
    },
  ];
  const grid = table({
    label: BUCKET_WORDS[bucket],
    columns,
    rows: lines,
    // The selection follows `ctx.openLine`, the same field that adding a line sets.
    isSelected: ({ qzid }) => qzid === ctx.openLine,
    onOpen: ({ qzid }) => pick(ctx, bucket, qzid),
  });
  const title = `${BUCKET_WORDS[bucket]} · ${count} · ${screenMoney2(budget, ccy)}`;
  return card({ title, chips: chip(BUCKET_TAGS[bucket]), flush: true }, sideways(grid));
}

/** Both tabs show this page, so it stays where it is scrolled to. */
function pick(ctx: YearContext, bucket: (typeof BUCKETS)[number], line: string): void {
  // The place must be taken before goTo, which changes what is drawn, and given back after it.
  const returnToPlace = scrollPlace(ctx.s.root);
  ctx.goTo(bucket, { line });
  returnToPlace();
}

function reserveCard(ctx: YearContext): HTMLElement | null {
  const { reserve, lines } = ctx.report;
  if (!reserve) return null;
  // The reserve may also be a line of the report, which then lends its head and name. Otherwise
  // the fixed words below are used.
  const line = lines.find(({ bucket }) => bucket === 'reserve');
  // The twelfth is rounded to a whole minor unit for display only: 100000 gives 8333, and twelve
  // of those make 99996, not the target.
  const monthly = screenMoney0(Math.round(reserve.target_annual_minor / 12), ctx.ccy());
  // The count goes through bucketLines, so a reserve line among the report's lines isn't counted:
  // 19 planned and operational lines and one reserve read as 19.
  const row = listRow({
    title: nameAndHead({ head: line?.head ?? 'P11', name: line?.name ?? 'Refit & survey reserve (set aside)' }),
    subtitle: `${monthly} a month into ${ctx.label} · Reserve. Kept apart: it is not one of the ${bucketLines(lines).length} lines and not in the total.`,
    end: strong(screenMoney0(reserve.target_annual_minor, ctx.ccy())),
    wrap: true,
  });
  return card({ title: 'Set aside · apart', flush: true }, row);
}

function readingWords(ctx: YearContext): string {
  // Only the first fuel line is named. The general words serve when there is none or it has no
  // head.
  const fuel = ctx.report.lines.find(usesFuel)?.head ?? 'a fuel line';
  // Anything not proposed is worded as approved, which holds for the two statuses that
  // notStartedYear lets through.
  const standing = isProposed(ctx)
    ? `Read-only while ${ownerName(ctx)} decides.`
    : `Approved v${shownVersion(ctx.report.plan)}: lines change by a move or a revision.`;
  return `Each line shows how it is budgeted, the band it is checked against (the market band; ${fuel} the band from its use), the ${ctx.fy - 1} outturn and the ${ctx.fy} figure. ${standing}`;
}
