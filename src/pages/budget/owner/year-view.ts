/** The owner's page of a yacht's year that has not begun: what is proposed or approved, and what it changes. */

import { headlineAmount } from '#pages/kit/amount';
import { banner } from '#pages/kit/banner';
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { type Child, type Content, el } from '#pages/kit/el';
import { list, listRow } from '#pages/kit/list';
import { table } from '#pages/kit/table';
import { muted, strong } from '#pages/kit/text';
import type { Bucket } from '#shared/budget/plan/records';
import type { BudgetReport, ChangeRow, ReportLine } from '#shared/budget/report/records';
import { say } from '#shared/budget/words/fill';
import { pctSigned } from '#shared/budget/words/formats';
import { pointer } from '#shared/budget/words/screen-formats';
import { VAT_WORDS } from '#shared/budget/words/states';
import { indexBy, maxBy, range, sumBy } from '#shared/collections';
import { addMonths } from '#shared/days';
import { compareText, joinPresent, joinWords, plural } from '#shared/text';
import { dateLong, dayLong, dayTime, shortMonthName } from '#shared/written-days';
import { timeIn } from '#shared/zones';
import { commentCounts } from '../approval/comments';
import { otherYearOf } from '../approval/previous-year';
import { approvalOf, approvedWords, approverWords } from '../approval/stamp';
import { type BudgetContext, hasBegun, hasMoney, hasReport, isViewOnly, type YearContext } from '../frame/context';
import { amountBefore, removedLines, unchangedLines, wholeYear } from '../frame/plan-lines';
import { openAside } from '../frame/side-panel';
import { yearWindow } from '../frame/windows';
import { howCell, sideways } from '../lines/rows';
import { donutCard } from '../overview/cards/donut';
import { monthsCard } from '../overview/cards/months';
import { figureRow, figureTile } from '../parts/figures';
import { lineTable, type TableRow } from '../parts/line-table';
import { note } from '../parts/text';
import { quoted, versionInForce } from '../words/approvals';
import { asOfTime, placeOf } from '../words/days';
import { BUCKET_WORDS, ownLines } from '../words/lines';
import { mx, screenMoney0, screenMoney2, screenSigned0, sgn } from '../words/money';
import { isMe, personName, proposerOf } from '../words/people';
import { isFiltered } from '../words/seasons';
import { lwYearPeriods } from './calendar-cards';
import { changesOf, whenWithYear, yearSpan } from './words';

type Standing = 'proposed' | 'asked' | 'approved';

/** Null for a plan that the owner does not read on this page. */
function standingOf({ plan }: BudgetReport): Standing | null {
  if (plan.status === 'proposed' || plan.status === 'approved') return plan.status;
  return plan.status === 'draft' && plan.changes_asked ? 'asked' : null;
}

export function isLwYearPage(ctx: BudgetContext): boolean {
  if (!isViewOnly(ctx) || !hasReport(ctx) || hasBegun(ctx)) return false;
  return ctx.report.plan.kind === 'vessel' && standingOf(ctx.report) !== null;
}

export function lwYearView(ctx: YearContext): Child[] {
  const standing = standingOf(ctx.report) ?? 'approved';
  const counts = commentCounts(ctx);
  const isProposed = standing === 'proposed';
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

function versionWords({ report: { plan } }: YearContext): string {
  return pointer('approved_version', { version: versionInForce(plan), fiscal_year: plan.fiscal_year });
}

/** The captain and the manager, whom the owner's requests reach. */
function readersOf({ people }: YearContext): string[] {
  return Object.values(people).flatMap(({ role, name }) => ((role === 'captain' || role === 'manager') && name) || []);
}

function standingBanner(ctx: YearContext, standing: Standing): HTMLElement {
  const { plan, totals } = wholeYear(ctx);
  const { fiscal_year: fy, proposed, changes_asked: asked, time_zone } = plan;
  const total = screenMoney2(totals.budget_minor, plan.currency);
  if (standing === 'proposed') {
    const on = proposed?.at ? ` on ${dayLong(proposed.at, time_zone)}` : '';
    return banner({
      tone: 'busy',
      title: `Proposed to you${on} · waiting for you`,
      text: `Budget ${fy} · ${total} · proposed by ${proposerOf(ctx)}. You read it here. ${pointer('approve_elsewhere')}`,
    });
  }
  if (standing === 'asked' && asked) {
    const names = readersOf(ctx).join(', ');
    return banner({
      tone: 'warn',
      title: `You asked for changes at ${timeIn(asked.at, time_zone)} · “${asked.comment}”`,
      text: `Sent to the captain and the manager${names && ` (${names})`}. The plan is a draft again until it is proposed to you. ${pointer('changes_asked')}`,
    });
  }
  return banner({
    tone: 'ok',
    title: approvedWords(ctx)?.title ?? pointer('approved'),
    text: `Budget ${fy} · ${total} · ${versionWords(ctx)}.`,
  });
}

function asOfLine(ctx: YearContext, standing: Standing): string {
  const { plan } = ctx.report;
  const { as_of, as_of_at, time_zone } = plan;
  const day = dateLong(as_of);
  const [time, place] = [as_of_at ? asOfTime(ctx) : '', placeOf(time_zone)];
  const moment = joinPresent([joinPresent([day, time], ', '), place], ' ');
  const draft = joinPresent(['the draft as it stands', time && `at ${time}`, 'on', day, place], ' ');
  return joinPresent([
    yearSpan(plan),
    standing === 'asked' ? draft : `as of ${moment}`,
    standing === 'approved' && !hasMoney(ctx) && 'plan only',
  ]);
}

/** "€1,950,000", as the owner wrote it into a request. */
function askedAmount(comment: string): string {
  const figure = /€ ?([\d,]*\d)/.exec(comment)?.[1];
  return figure ? `€${figure}` : '—';
}

function figures(ctx: YearContext, standing: Standing): HTMLElement {
  const { plan, totals, buckets, reserve } = wholeYear(ctx);
  const { fiscal_year: fy, currency: ccy, changes_asked: asked, time_zone } = plan;
  const value = (words: string) => headlineAmount(words, { inline: true });
  const budgetOf = (wanted: Bucket) => buckets.find(({ bucket }) => bucket === wanted)?.budget_minor ?? 0;
  const words = {
    proposed: 'proposed',
    asked: joinPresent(['the draft', plan.as_of_at && `at ${asOfTime(ctx)}`], ' '),
    approved: `approved v${versionInForce(plan)}`,
  };
  return figureRow([
    figureTile(`Budget ${fy} · ${words[standing]}`, value(mx(totals.budget_minor, ccy)), VAT_WORDS, { lead: true }),
    figureTile('Planned', value(mx(budgetOf('planned'), ccy)), 'fixed and scheduled'),
    figureTile('Operational', value(mx(budgetOf('operational'), ccy)), 'driven by her use'),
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

function againstFigures(ctx: YearContext, standing: Standing): (HTMLElement | false)[] {
  const changes = changesOf(ctx);
  if (!changes) return [];
  const { totals, plan } = wholeYear(ctx);
  const ccy = plan.currency;
  const { against, delta_minor, delta_bp, from_minor } = changes;
  const year = against.fiscal_year;
  const outturn = otherYearOf(ctx, year)?.report?.totals.projected_minor;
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

function headed({ head, name }: Pick<ReportLine, 'head' | 'name'>): string {
  return joinPresent([head, name], ' ');
}

function changesCard(ctx: YearContext, standing: Standing): HTMLElement | null {
  const changes = changesOf(ctx);
  if (!changes) return null;
  const ccy = ctx.ccy();
  const { against, delta_minor, delta_bp, lines } = changes;
  const unchanged = unchangedLines(ctx.report.lines, changes);
  const share = delta_bp === null ? '' : ` (${pctSigned(delta_bp)})`;
  const count = unchanged.length > 0 && `${plural(unchanged.length, 'line is', 'lines are')} unchanged.`;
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
  if (!proposed?.note) return null;
  const name = personName(ctx, proposed.by) ?? 'The captain';
  const when = proposed.at && whenWithYear(proposed.at, time_zone);
  return card({ title: 'The captain’s note' }, quoted(proposed.note), note(joinPresent([`${name}, captain`, when])));
}

function threadLink(ctx: YearContext, { qzid }: ReportLine, count: number): HTMLElement {
  return linkButton(plural(count, 'comment'), () => openAside(ctx, { kind: 'changes', line: true, qzid }));
}

type Counts = ReturnType<typeof commentCounts>;

function commentsCard(ctx: YearContext, counts: Counts): HTMLElement | null {
  const rows = ctx.report.lines.flatMap((line) => {
    const count = counts[line.qzid] ?? line.comments ?? 0;
    return count > 0 ? listRow({ title: headed(line), end: threadLink(ctx, line, count) }) : [];
  });
  if (rows.length === 0) return null;
  return card({ title: 'Comments on the lines', flush: true, footer: note(pointer('comments')) }, list(rows));
}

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
  const column = standing === 'asked' ? 'Plan · the draft' : `Plan · approved v${versionInForce(ctx.report.plan)}`;
  return [standing === 'asked' && lwYearPeriods(ctx), monthTable(ctx, column), shapeCard(ctx)].filter(
    (part) => part !== false,
  );
}

/** The fiscal months, as "Jan". */
function monthNames({ report: { plan } }: YearContext): string[] {
  const { from } = yearWindow(plan);
  return range(12).map((index) => shortMonthName(addMonths(from, index)));
}

function monthTable(ctx: YearContext, column: string): HTMLElement {
  const { plan, lines, totals } = wholeYear(ctx);
  const { fiscal_year: fy, currency: ccy } = plan;
  const rows = monthNames(ctx).map((month, index): TableRow => {
    const planned = sumBy(ownLines(lines), (line) => line.monthly_minor[index] ?? 0);
    return [month, screenMoney2(planned, ccy)];
  });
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
  const driven = ownLines(wholeYear(ctx).lines).filter(
    ({ method, monthly_minor }) => method === 'driver' && monthly_minor.length === 12,
  );
  const line = maxBy(driven, ({ budget_minor }) => budget_minor);
  if (!line) return null;
  const money = (minor: number) => screenMoney2(minor, ctx.ccy());
  const { head, name, monthly_minor, budget_minor } = line;
  return card(
    {
      title: `${headed(line)} · the calendar shape`,
      flush: true,
      footer: note(`${head ?? name} follows the calendar shape: the months with her trips and charters carry its use.`),
    },
    lineTable([head ?? '', ...monthNames(ctx), 'Year'], [[name, ...monthly_minor.map(money), money(budget_minor)]]),
  );
}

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
  const monthly = screenMoney0(Math.round(reserve.target_annual_minor / 12), plan.currency);
  const head = lines.find(({ bucket }) => bucket === 'reserve')?.head ?? 'P11';
  const how = `${monthly} a month into the reserve · kept apart from the budget`;
  return { name: `${head} Refit & survey reserve (set aside)`, how, from: target, to: target, delta: '–', why: '' };
}

function linesTable(ctx: YearContext, bucket: 'planned' | 'operational', counts: Counts): HTMLElement {
  const { fiscal_year: fy, currency: ccy } = ctx.report.plan;
  const standing = standingOf(ctx.report) ?? 'approved';
  const isProposed = standing === 'proposed';
  const changes = changesOf(ctx);
  // Without an earlier budget to compare with, there is nothing to set beside the plan.
  const year = changes?.against.fiscal_year;
  const changed = indexBy(changes?.lines ?? [], ({ line }) => line);
  const before = amountBefore(changes);
  const whyOf = (line: ReportLine) =>
    changed.get(line.qzid)?.reason.text ?? (before(line) === line.budget_minor ? 'Unchanged' : say('reason.new'));
  const lines = wholeYear(ctx).lines.filter((line) => line.bucket === bucket);
  const removed = removedLines(ctx.report.lines, changes).filter((line) => line.bucket === bucket);
  const from = sumBy(lines, before) + sumBy(removed, (line) => line.from_minor);
  const to = sumBy(lines, (line) => line.budget_minor);
  const planTitle = { proposed: `${fy} proposed`, approved: `${fy} approved`, asked: `Draft ${fy}` };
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
  const readOnly =
    'Lines are read only here. The captain and the manager change them; you see each change and its reason.';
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

type Event = [at: string, words: string];

function proposalEvents(ctx: YearContext): Event[] {
  const { plan, totals } = wholeYear(ctx);
  const ccy = plan.currency;
  const proposals = ctx.facts?.proposals ?? [];
  if (proposals.length === 0) {
    if (!plan.proposed?.at) return [];
    const waiting = plan.status === 'proposed' && 'waiting for you';
    const words = joinPresent([`Proposed by ${proposerOf(ctx)}`, screenMoney2(totals.budget_minor, ccy), waiting]);
    return [[plan.proposed.at, words]];
  }
  return proposals.flatMap(({ at, by, by_label, note: said, total_minor, after_changes_asked: asked }, index) => {
    const who = by_label ?? personName(ctx, by) ?? 'the captain';
    const what = index === 0 ? `Proposed by ${who}` : 'Proposed again';
    const words = [what, index > 0 && quoted(said), screenMoney2(total_minor, ccy)];
    const request: Event[] = asked ? [[asked.at, joinPresent(['You asked for changes', quoted(asked.note)])]] : [];
    return [...request, [at, joinPresent(words)] satisfies Event];
  });
}

/** What happened to the plan, the oldest first. */
export function historyOf(ctx: YearContext): Event[] {
  const { plan } = ctx.report;
  const { changes_asked: asked, currency: ccy } = plan;
  const events = proposalEvents(ctx);
  if (asked && !events.some(([at]) => at === asked.at)) {
    const readers = readersOf(ctx);
    const sent = readers.length > 0 && `sent to ${readers.join(' and ')}`;
    events.push([asked.at, joinPresent([`You asked for changes · “${asked.comment}”`, sent])]);
  }
  const set = ctx.detail?.plan.body.total_set;
  if (set) {
    const total = ctx.facts?.proposals?.find(({ at }) => at > set.at)?.total_minor ?? set.target_minor;
    const who = set.by_label ?? personName(ctx, set.by) ?? 'the captain';
    events.push([set.at, `Total set by ${who} · ${screenMoney2(total, ccy)}`]);
  }
  const approval = plan.status === 'approved' && approvalOf(ctx);
  if (approval) {
    const sha = ctx.facts?.proposals?.at(-1)?.lines_sha;
    const fingerprint = sha && `Fingerprint ${sha.slice(0, 8)}`;
    const who = isMe(ctx, approval.by) ? pointer('approved') : approverWords(ctx, approval);
    events.push([approval.at, joinPresent([who, versionWords(ctx), fingerprint])]);
  }
  return events.sort(([one], [other]) => compareText(one, other));
}

function historyCard(ctx: YearContext, standing: Standing): HTMLElement | null {
  const { fiscal_year, time_zone } = ctx.report.plan;
  const rows = historyOf(ctx).map(([at, words]) =>
    listRow({ title: words, subtitle: dayTime(at, time_zone), wrap: true }),
  );
  const titles = { proposed: `Versions · ${fiscal_year}`, approved: 'Versions', asked: 'What happened' };
  return rows.length > 0 ? card({ title: titles[standing], flush: true }, list(rows)) : null;
}
