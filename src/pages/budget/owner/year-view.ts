/** The owner's page of a yacht's year that has not begun: what is proposed or approved, and what it changes. */

import { headlineAmount } from '#pages/kit/amount';
import { banner } from '#pages/kit/banner';
import { card } from '#pages/kit/card';
import { type Child, el } from '#pages/kit/el';
import { list, listRow } from '#pages/kit/list';
import { muted, strong } from '#pages/kit/text';
import { pctSigned } from '#shared/budget/words/formats';
import { pointer } from '#shared/budget/words/screen-formats';
import { VAT_WORDS } from '#shared/budget/words/states';
import { maxBy, range, sumBy } from '#shared/collections';
import { addMonths } from '#shared/days';
import { joinPresent, joinWords, plural } from '#shared/text';
import { dateLong, dayLong, dayTime, shortMonthName } from '#shared/written-days';
import { commentCounts } from '../approval/comments';
import { otherYearOf } from '../approval/previous-year';
import { approvedWords } from '../approval/stamp';
import { drafterOf } from '../frame/captain-step';
import { type BudgetContext, hasBegun, hasMoney, hasReport, isViewOnly, type YearContext } from '../frame/context';
import { unchangedLines, wholeYear } from '../frame/plan-lines';
import { yearWindow } from '../frame/windows';
import { donutCard } from '../overview/cards/donut';
import { monthsCard } from '../overview/cards/months';
import { figureRow, figureTile } from '../parts/figures';
import { lineTable, type TableRow } from '../parts/line-table';
import { note } from '../parts/text';
import { quoted, versionInForce } from '../words/approvals';
import { asOfTime, atWords, placeOf } from '../words/days';
import { budgetOfBucket, ownLines } from '../words/lines';
import { mx, screenMoney0, screenMoney2, screenSigned0, sgn } from '../words/money';
import { noteTitle, personName, proposerOf, proposerRole, readerRoles, readersOf } from '../words/people';
import { isFiltered } from '../words/seasons';
import { lwYearPeriods } from './calendar-cards';
import { type Counts, headed, linesTable, threadLink } from './compared-lines';
import { historyCard, versionWords } from './plan-history';
import { changesOf, type Standing, standingOf, whenWithYear, yearSpan } from './words';

/**
 * Decides whether the owner gets this page for the plan. A year that has begun is left to other
 * pages.
 */
export function isLwYearPage(ctx: BudgetContext): boolean {
  // The report is checked before the year and the plan, which are read from it.
  if (!isViewOnly(ctx) || !hasReport(ctx) || hasBegun(ctx)) return false;
  // A draft without a request for changes has no standing and stays off the page.
  return ctx.report.plan.kind === 'vessel' && standingOf(ctx.report) !== null;
}

export function lwYearView(ctx: YearContext): Child[] {
  // isLwYearPage already asks for a standing, so the fallback mainly satisfies the type.
  const standing = standingOf(ctx.report) ?? 'approved';
  // Counted once and handed to the comments card and both tables, so they show the same numbers.
  const counts = commentCounts(ctx);
  const isProposed = standing === 'proposed';
  // Parts that do not apply are false or null and keep their place in the list. A proposal gets
  // charts and the proposer's note; a draft under change and an approved plan get tables by month
  // instead.
  return [
    standingBanner(ctx, standing),
    note(asOfLine(ctx, standing)),
    figures(ctx, standing),
    changesCard(ctx, standing),
    isProposed && captainsNote(ctx),
    isProposed && commentsCard(ctx, counts),
    ...(isProposed ? proposedCharts(ctx) : settledTables(ctx, standing)),
    linesTable(ctx, 'planned', counts),
    linesTable(ctx, 'operational', counts),
    historyCard(ctx, standing),
  ];
}

function standingBanner(ctx: YearContext, standing: Standing): HTMLElement {
  // Totals come from the whole year, so a season filter does not alter the sum that the banner
  // states.
  const { plan, totals } = wholeYear(ctx);
  const { fiscal_year: fy, proposed, changes_asked: asked, time_zone } = plan;
  const total = screenMoney2(totals.budget_minor, plan.currency);
  if (standing === 'proposed') {
    // The date is left out when the plan has no time for its proposal, and the title still reads
    // as a sentence.
    const on = proposed?.at ? ` on ${dayLong(proposed.at, time_zone)}` : '';
    return banner({
      tone: 'busy',
      title: `Proposed to you${on} · waiting for you`,
      text: `Budget ${fy} · ${total} · proposed by ${proposerOf(ctx)}. You read it here. ${pointer('approve_elsewhere')}`,
    });
  }
  // The standing already implies a request; testing it again lets the compiler see that it is
  // there.
  if (standing === 'asked' && asked) {
    // With nobody to name, the string is empty and the brackets in the text disappear with it.
    const names = readersOf(ctx)
      .map(({ name }) => name)
      .join(', ');
    return banner({
      tone: 'warn',
      title: `You asked for changes ${atWords(asked.at, time_zone)} · “${asked.comment}”`,
      text: `Sent to ${readerRoles(ctx)}${names && ` (${names})`}. The plan is a draft again until it is proposed to you. ${pointer('changes_asked', { who: drafterOf(ctx) })}`,
    });
  }
  // Reached by an approved plan. The title falls back to a general one when there are no words for
  // the approval itself.
  return banner({
    tone: 'ok',
    title: approvedWords(ctx)?.title ?? pointer('approved'),
    text: `Budget ${fy} · ${total} · ${versionWords(ctx)}.`,
  });
}

/**
 * States the span of the year and the moment the figures hold for, worded as a draft while changes
 * are being made.
 */
function asOfLine(ctx: YearContext, standing: Standing): string {
  const { plan } = ctx.report;
  const { as_of, as_of_at, time_zone } = plan;
  const day = dateLong(as_of);
  // Without an exact time the day stands alone; the empty string is dropped by the joins below.
  const [time, place] = [as_of_at ? asOfTime(ctx) : '', placeOf(time_zone)];
  // Two joins, because the time follows the day after a comma and the place follows after a space,
  // as in "Mon 19 Oct 2026, 14:05 Monaco".
  const moment = joinPresent([joinPresent([day, time], ', '), place], ' ');
  const draft = joinPresent(['the draft as it stands', time && `at ${time}`, 'on', day, place], ' ');
  // "Plan only" is added for an approved plan without money on it yet. In the other standings that
  // remark is left to the parts further down.
  return joinPresent([
    yearSpan(plan),
    standing === 'asked' ? draft : `as of ${moment}`,
    standing === 'approved' && !hasMoney(ctx) && 'plan only',
  ]);
}

/** "€1,950,000", as the owner wrote it into a request. */
function askedAmount(comment: string): string {
  // Takes the first amount after a euro sign, with at most one space between. The match has to end
  // in a digit, so the comma that closes "€1,950,000, please" is not taken along.
  const figure = /€ ?([\d,]*\d)/.exec(comment)?.[1];
  // "Bring it to € 480,000" becomes "€480,000". A request without such a figure shows a dash.
  return figure ? `€${figure}` : '—';
}

function figures(ctx: YearContext, standing: Standing): HTMLElement {
  // The tiles use the whole year, as the banner does, so the same budget appears in both.
  const report = wholeYear(ctx);
  const { plan, totals, reserve } = report;
  const { fiscal_year: fy, currency: ccy, changes_asked: asked, time_zone } = plan;
  const value = (words: string) => headlineAmount(words, { inline: true });
  // Wording for the first tile by standing. Only an approved plan is named with its version.
  const words = {
    proposed: 'proposed',
    asked: joinPresent(['the draft', plan.as_of_at && `at ${asOfTime(ctx)}`], ' '),
    approved: `approved v${versionInForce(plan)}`,
  };
  // The first four tiles appear in every standing, and a missing reserve counts as zero. The
  // comparison follows when there is an earlier budget, then what was asked for or what is already
  // paid and committed.
  return figureRow([
    figureTile(`Budget ${fy} · ${words[standing]}`, value(mx(totals.budget_minor, ccy)), VAT_WORDS, { lead: true }),
    figureTile('Planned', value(mx(budgetOfBucket(report, 'planned'), ccy)), 'fixed and scheduled'),
    figureTile('Operational', value(mx(budgetOfBucket(report, 'operational'), ccy)), 'driven by her use'),
    figureTile(
      'Set aside',
      value(screenMoney0(reserve?.target_annual_minor ?? 0, ccy)),
      'refit & survey reserve, apart',
    ),
    ...againstFigures(ctx, standing),
    standing === 'asked' &&
      asked &&
      figureTile('What you asked for', value(askedAmount(asked.comment)), dayTime(asked.at, time_zone)),
    standing === 'approved' &&
      figureTile(
        'Paid · committed',
        value(screenMoney0(totals.spent_minor + totals.committed_minor, ccy)),
        hasMoney(ctx) ? 'ahead of the year' : `plan only: nothing in ${fy} yet`,
      ),
  ]);
}

/**
 * Compares the plan with the earlier budget and, for a proposal, also with where that earlier year
 * is projected to end.
 */
function againstFigures(ctx: YearContext, standing: Standing): (HTMLElement | false)[] {
  const changes = changesOf(ctx);
  if (!changes) return [];
  const { totals, plan } = wholeYear(ctx);
  const ccy = plan.currency;
  const { against, delta_minor, delta_bp, from_minor } = changes;
  const year = against.fiscal_year;
  // The other year may not be at hand, or its projection may be zero; either way the second tile
  // is left out. The Boolean test does not narrow the type, which is why the tile still needs its
  // fallbacks to 0.
  const outturn = otherYearOf(ctx, year)?.report?.totals.projected_minor;
  // The percentage can be null, and the words then give just the amount compared with.
  const share = delta_bp === null ? 'on' : `${pctSigned(delta_bp)} · on`;
  const value = (words: string) => headlineAmount(words, { inline: true });
  return [
    figureTile(
      `Against the ${year} budget`,
      value(screenSigned0(delta_minor, ccy)),
      `${share} ${screenMoney0(from_minor, ccy)}`,
    ),
    standing === 'proposed' &&
      Boolean(outturn) &&
      figureTile(
        `Against the ${year} outturn`,
        value(sgn(totals.budget_minor - (outturn ?? 0), ccy)),
        `the projected ${screenMoney2(outturn ?? 0, ccy)}`,
      ),
  ];
}

/**
 * Lists the changed lines with their reasons. Gives null when there is nothing to compare with.
 */
function changesCard(ctx: YearContext, standing: Standing): HTMLElement | null {
  const changes = changesOf(ctx);
  if (!changes) return null;
  const ccy = ctx.ccy();
  const { against, delta_minor, delta_bp, lines } = changes;
  // Lines that share a head with a changed one are left out of this list, so the card does not
  // call that head unchanged.
  const unchanged = unchangedLines(ctx.report.lines, changes);
  const share = delta_bp === null ? '' : ` (${pctSigned(delta_bp)})`;
  // A proposal or a draft gets this count in the subtitle; an approved plan names the lines in the
  // footer instead, so the fact is told once.
  const count = unchanged.length > 0 && `${plural(unchanged.length, 'line is', 'lines are')} unchanged.`;
  // The amounts before and after are added for a proposal, where the owner still weighs the
  // change. In the other standings the signed difference stands alone.
  const rows = lines.map((line) =>
    listRow({
      title: headed(line),
      subtitle: line.reason.text,
      end: [
        strong(sgn(line.delta_minor, ccy)),
        standing === 'proposed' && muted(`${mx(line.from_minor, ccy)} → ${mx(line.to_minor, ccy)}`),
      ],
      wrap: true,
    }),
  );
  // Heads are used where there are any, to keep a long list short.
  const names = joinWords(unchanged.map(({ head, name }) => head ?? name));
  return card(
    {
      title: `What changed against the ${against.fiscal_year} budget · ${screenSigned0(delta_minor, ccy)}${share}`,
      subtitle: joinPresent(
        [`${plural(lines.length, 'line')} · one reason a line.`, standing !== 'approved' && count],
        ' ',
      ),
      flush: true,
      footer:
        standing === 'approved' &&
        unchanged.length > 0 &&
        note(`${names} ${unchanged.length === 1 ? 'is' : 'are'} unchanged.`),
    },
    list(rows),
  );
}

function captainsNote(ctx: YearContext): HTMLElement | null {
  const { proposed, time_zone } = ctx.report.plan;
  // An empty note is treated like a missing one, so no card appears without words in it.
  if (!proposed?.note) return null;
  const role = proposerRole(ctx);
  // The current name among the people comes first and the label stored with the proposal second.
  // Without either, the role stands in for the name.
  const name = personName(ctx, proposed.by) ?? proposed.by_label;
  const when = proposed.at && whenWithYear(proposed.at, time_zone);
  return card(
    { title: noteTitle(ctx) },
    quoted(proposed.note),
    note(joinPresent([name ? `${name}, ${role}` : `The ${role}`, when])),
  );
}

function commentsCard(ctx: YearContext, counts: Counts): HTMLElement | null {
  const rows = ctx.report.lines.flatMap((line) => {
    // The counts made for this page come first, and the number on the line itself is used when
    // they have no entry. A count of zero is an entry and does not fall through.
    const count = counts[line.qzid] ?? line.comments ?? 0;
    // An empty list is flattened away, so lines without comments leave no gap among the rows.
    return count > 0 ? listRow({ title: headed(line), end: threadLink(ctx, line, count) }) : [];
  });
  if (rows.length === 0) return null;
  return card({ title: 'Comments on the lines', flush: true, footer: note(pointer('comments')) }, list(rows));
}

/**
 * With a season filter on, no title is passed, because "plan" and the year would claim the whole
 * year for a part of it.
 */
function proposedCharts(ctx: YearContext): Child[] {
  const { fiscal_year: fy } = ctx.report.plan;
  return [
    el(
      'div',
      { class: 'b2-columns' },
      donutCard(ctx, isFiltered(ctx) ? {} : { title: `Where the money goes · plan ${fy}` }),
      monthsCard(ctx),
    ),
    !hasMoney(ctx) && note(`Plan only: ${fy} has nothing paid or committed yet.`),
  ];
}

function settledTables(ctx: YearContext, standing: Standing): Child[] {
  // Heads the column of amounts in the month table. A draft has no version to name.
  const column = standing === 'asked' ? 'Plan · the draft' : `Plan · approved v${versionInForce(ctx.report.plan)}`;
  // The calendar periods are for a draft under change. The filter takes out the false that an
  // approved plan leaves in their place.
  return [standing === 'asked' && lwYearPeriods(ctx), monthTable(ctx, column), shapeCard(ctx)].filter(
    (part) => part !== false,
  );
}

/** The fiscal months, as "Jan". */
function monthNames({ report: { plan } }: YearContext): string[] {
  // Counted from the first day of the plan's own year: one that starts in April runs from Apr to
  // Mar. The positions match those of the monthly amounts on the lines.
  const { from } = yearWindow(plan);
  return range(12).map((index) => shortMonthName(addMonths(from, index)));
}

function monthTable(ctx: YearContext, column: string): HTMLElement {
  const { plan, lines, totals } = wholeYear(ctx);
  const { fiscal_year: fy, currency: ccy } = plan;
  // A month's position in the fiscal year, not its calendar number, picks the amount from each
  // line.
  const rows = monthNames(ctx).map((month, index): TableRow => {
    // A line without an amount for the month counts as zero, so an incomplete list does not spoil
    // the sum.
    const planned = sumBy(ownLines(lines), (line) => line.monthly_minor[index] ?? 0);
    return [month, screenMoney2(planned, ccy)];
  });
  // The last row is the report's own total for the year, not a sum of the rows above it.
  return card(
    {
      title: `Month by month · plan ${fy} · ${ccy}`,
      flush: true,
      footer: !hasMoney(ctx) && note(`Plan only: nothing paid or committed in ${fy} yet.`),
    },
    lineTable(['Month', column], [...rows, { total: ['Year', screenMoney2(totals.budget_minor, ccy)] }]),
  );
}

/** How the largest line that follows her use lies over the year. */
function shapeCard(ctx: YearContext): HTMLElement | null {
  // Twelve amounts are required because the table has a fixed column for each month; a shorter
  // list would push the year's total under the wrong heading.
  const driven = ownLines(wholeYear(ctx).lines).filter(
    ({ method, monthly_minor }) => method === 'driver' && monthly_minor.length === 12,
  );
  // One line stands for the shape, the one with the largest budget. When no line follows her use
  // there is no card.
  const line = maxBy(driven, ({ budget_minor }) => budget_minor);
  if (!line) return null;
  const money = (minor: number) => screenMoney2(minor, ctx.ccy());
  const { head, name, monthly_minor, budget_minor } = line;
  // The heading row and the data row both have fourteen cells: the line, twelve months and the
  // year.
  return card(
    {
      title: `${headed(line)} · the calendar shape`,
      flush: true,
      footer: note(`${head ?? name} follows the calendar shape: the months with her trips and charters carry its use.`),
    },
    lineTable([head ?? '', ...monthNames(ctx), 'Year'], [[name, ...monthly_minor.map(money), money(budget_minor)]]),
  );
}
