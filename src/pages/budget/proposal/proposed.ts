/** A yacht's coming year that waits for the owner's first decision, for those who proposed it. */
import { banner } from '#pages/kit/banner';
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Child, el } from '#pages/kit/el';
import { stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { strong } from '#pages/kit/text';
import type { Bucket } from '#shared/budget/plan/records';
import type { BudgetReport, ReportLine } from '#shared/budget/report/records';
import { pctSigned } from '#shared/budget/words/formats';
import { pointer } from '#shared/budget/words/screen-formats';
import { sumBy } from '#shared/collections';
import { daysBetween } from '#shared/days';
import { capitalize, joinPresent, plural } from '#shared/text';
import { isOneOf } from '#shared/values';
import { dayAndMonth, dayLong, shortDayText } from '#shared/written-days';
import { changeRow } from '../approval/story';
import {
  type BudgetContext,
  type Head,
  hasBegun,
  hasMoney,
  hasReport,
  isViewOnly,
  type YearContext,
} from '../frame/context';
import { unchangedLines, wholeYear } from '../frame/plan-lines';
import { yearWindow } from '../frame/windows';
import { donutCard } from '../overview/cards/donut';
import { monthsCard } from '../overview/cards/months';
import { bigMoney, figureRow, figureTile } from '../parts/figures';
import { note } from '../parts/text';
import { quoted, shownVersion } from '../words/approvals';
import { atWords } from '../words/days';
import { budgetOfBucket } from '../words/lines';
import { mx, screenMoney0, screenSigned0 } from '../words/money';
import { firstName, isMe, ownerName, personName, proposerRole, waitingTitle } from '../words/people';
import { isFiltered } from '../words/seasons';
import { readOnlyLines } from './lines';
import { threadOf } from './thread';

/** Whoever may approve decides on the overview instead. */
export function isProposedPage(ctx: BudgetContext): boolean {
  // `hasReport` has to come first, because the next line reads the plan from the report.
  if (!hasReport(ctx) || hasBegun(ctx) || ctx.st.can.approve) return false;
  return ctx.report.plan.kind === 'vessel' && ctx.report.plan.status === 'proposed';
}

/** Nothing can be compared or changed while the owner decides. */
export function proposedHead(ctx: YearContext): Head {
  // A slot may be absent, and its place in the list is then undefined.
  return { actions: [ctx.slots.ownerReport?.(ctx), ctx.slots.export?.(ctx)] };
}

export function proposedView(ctx: YearContext): Child[] {
  // The cards that are handed `report` show what `wholeYear` returns. The banner, the line of
  // dates and the next steps read the context's own report.
  const report = wholeYear(ctx);
  // Built ahead of the list because the banner scrolls to this very element, which is then placed
  // further down. A second call would give the banner a card that is not on the page.
  const changed = changedCard(ctx, report);
  return [
    waitingBanner(ctx, changed),
    note(yearLine(ctx)),
    figures(ctx, report),
    captainsNote(ctx, report),
    changed,
    nextCard(ctx),
    charts(ctx, report),
    readOnlyLines(ctx, report),
  ];
}

function waitingBanner(ctx: YearContext, changed: HTMLElement | null): HTMLElement {
  const { fiscal_year: fy, proposed, time_zone } = ctx.report.plan;
  const owner = ownerName(ctx);
  // The viewer is "You" and a known person goes by name. An unknown proposer, or none on record,
  // becomes "The captain".
  const proposer = isMe(ctx, proposed?.by) ? 'You' : (personName(ctx, proposed?.by) ?? 'The captain');
  // The day is written in the plan's own time zone, so that viewers elsewhere read the same date.
  // Without a time of proposal the words are left out.
  const on = proposed?.at ? ` on ${dayLong(proposed.at, time_zone)}` : '';
  return banner({
    tone: 'busy',
    title: waitingTitle(ctx, fy),
    text: `${proposer} proposed it${on}. ${capitalize(owner)} approves on iPhone with Face ID or in the online bank. Nothing in ${fy} can change while they decide.`,
    actions:
      changed &&
      linkButton(`Waiting for ${owner} · what they see`, () => changed.scrollIntoView({ behavior: 'smooth' })),
  });
}

/** "1 Jan – 31 Dec 2027 · starts in 5 days · plan only, nothing paid yet" */
function yearLine({ report, st }: YearContext): string {
  const { from, to } = yearWindow(report.plan);
  // Counted from today to the first day of the window: 27 December to 1 January gives 5. On the
  // first day it is 0, and the words about the start drop out.
  const days = daysBetween(st.today, from);
  return joinPresent([
    `${dayAndMonth(from)} – ${shortDayText(to)}`,
    days > 0 && `starts in ${plural(days, 'day')}`,
    !hasMoney({ report }) && 'plan only, nothing paid yet',
  ]);
}

function changeWords({ changes, plan }: BudgetReport): string | null {
  if (!changes) return null;
  // The change may have no percentage, and the amount then stands without brackets.
  const share = changes.delta_bp === null ? '' : ` (${pctSigned(changes.delta_bp)})`;
  return `${screenSigned0(changes.delta_minor, plan.currency)}${share}`;
}

function figures(ctx: YearContext, report: BudgetReport): HTMLElement {
  const { plan, totals, reserve, changes } = report;
  const { currency: ccy, fiscal_year: fy } = plan;
  const budgetOf = (bucket: Bucket) => mx(budgetOfBucket(report, bucket), ccy);
  // No reserve counts as a target of 0, so the tile still shows an amount, with "no reserve set"
  // under it.
  const target = reserve?.target_annual_minor ?? 0;
  // A twelfth of the yearly target, rounded to whole minor units before it is formatted: 100,000
  // gives 8,333.
  const monthly = screenMoney0(Math.round(target / 12), ccy);
  // The year before may itself still wait for the owner, or be in another currency.
  const first = ctx.st.years.includes(fy - 1)
    ? `no approved ${fy - 1} budget to compare with`
    : 'the first budget of this yacht';
  const against = changes ? `${changeWords(report)} on the ${changes.against.fiscal_year} budget` : first;
  const owner = ownerName(ctx);
  // A viewer who can only look is given the pointer to where approval happens, and the others are
  // told why the draft is closed.
  const readOnly = isViewOnly(ctx)
    ? pointer('approve_elsewhere')
    : `Read only while ${owner} decides. Ask for changes is theirs; the draft opens again only if they ask.`;
  return el(
    'div',
    { class: 'k-stack' },
    figureRow([
      figureTile(`Proposed · ${fy}`, bigMoney(totals.budget_minor, ccy, true), against, { lead: true }),
      figureTile('Planned', budgetOf('planned'), 'fixed and scheduled'),
      figureTile('Operational', budgetOf('operational'), 'follows use'),
      figureTile(
        'Set aside',
        screenMoney0(target, ccy),
        reserve ? `apart · ${monthly} a month into the reserve` : 'no reserve set',
      ),
    ]),
    note(readOnly),
  );
}

function threadWords(ctx: YearContext, report: BudgetReport): string | null {
  const thread = threadOf(ctx);
  // The line is looked up by the thread's id. With no thread, or with one whose line is not in
  // this report, nothing is found and no words are given.
  const line = report.lines.find(({ qzid }) => qzid === thread?.line);
  if (!thread || !line) return null;
  const { time_zone } = report.plan;
  const { count, ask, answer } = thread;
  // The name kept with the comment comes first, then the name found among the people. If neither
  // is there, the question is put down to the owner and, below, the answer to the captain.
  const whoAsked = ask && firstName(ask.name ?? personName(ctx, ask.by) ?? ownerName(ctx));
  const whoAnswered = answer && (answer.name ?? personName(ctx, answer.by));
  return joinPresent([
    `${plural(count, 'comment')} on ${joinPresent([line.head, line.name], ' ')}`,
    ask && `${whoAsked} asked ${atWords(ask.at, time_zone)}`,
    answer && `${whoAnswered ? firstName(whoAnswered) : 'the captain'} answered ${atWords(answer.at, time_zone)}`,
  ]);
}

function captainsNote(ctx: YearContext, report: BudgetReport): HTMLElement | null {
  const { proposed, time_zone } = report.plan;
  // The card depends on the note: without one, the words about the comment thread are not shown
  // here either.
  if (!proposed?.note) return null;
  const role = proposerRole(ctx);
  // An unknown proposer is named by role, so the role may stand twice, once as the name and once
  // after it.
  const by = joinPresent([
    personName(ctx, proposed.by) ?? `The ${role}`,
    role,
    proposed.at && dayLong(proposed.at, time_zone),
  ]);
  const thread = threadWords(ctx, report);
  return card({ title: `The ${role}’s note` }, quoted(proposed.note), note(by), thread && note(thread));
}

function changedCard(ctx: YearContext, report: BudgetReport): HTMLElement | null {
  const { changes } = report;
  // With nothing to compare there is no card, and the banner then has no link to scroll by.
  if (!changes) return null;
  const ccy = ctx.ccy();
  const unchanged = unchangedLines(report.lines, changes);
  // Unchanged lines go by their head code, or by name where they have none.
  const names = unchanged.map(({ head, name }) => head ?? name).join(', ');
  const rows = changes.lines.map(({ head, name, reason, delta_minor }) =>
    changeRow(joinPresent([name, head]), reason.text, strong(screenSigned0(delta_minor, ccy))),
  );
  const title = `What changed against the ${changes.against.fiscal_year} budget · ${changeWords(report)}`;
  return card(
    { title },
    el('div', { class: 'b2-changes' }, rows),
    unchanged.length > 0 && note(`${plural(unchanged.length, 'line')} unchanged: ${names}.`),
  );
}

/** Whether the viewer hears of the decision: the yacht's captain and managers do, and whoever proposed the plan. */
export function isTold(ctx: YearContext): boolean {
  // Someone in another role is told only as the proposer of this plan.
  return isOneOf(ctx.st.role, ['captain', 'manager']) || isMe(ctx, ctx.report.plan.proposed?.by);
}

/** "You and Ann and Paul Reed are told" */
function toldWords(ctx: YearContext): string {
  // The viewer is skipped here because "You" is put in front below. The captain goes by first name
  // and a manager by full name, while people in other roles or without a name give an empty list,
  // which `flatMap` drops.
  const others = Object.entries(ctx.people).flatMap(([id, { role, name }]) => {
    if (!name || isMe(ctx, id)) return [];
    if (role === 'captain') return firstName(name);
    return role === 'manager' ? name : [];
  });
  const told = [...(isTold(ctx) ? ['You'] : []), ...others];
  // "You" takes "are" even when alone, and so do two or more names: "You are told", "Ann is told",
  // "Ann and Paul Reed are told". An empty list reads "Whoever proposed it is told".
  return `${told.join(' and ') || 'Whoever proposed it'} ${told.length > 1 || told[0] === 'You' ? 'are' : 'is'} told`;
}

function nextCard(ctx: YearContext): HTMLElement {
  const { plan } = ctx.report;
  const fy = plan.fiscal_year;
  const owner = ownerName(ctx);
  // The sentence and the chip share this text, so the version they name cannot differ.
  const approved = `Approved v${shownVersion(plan)}`;
  return card(
    { title: 'What happens next', flush: true },
    list([
      listRow({
        title: `If ${owner} approves`,
        subtitle: `Budget ${fy} becomes ${approved}. ${toldWords(ctx)}: “Your budget was decided”.`,
        end: chip(approved, 'ok'),
        wrap: true,
      }),
      listRow({
        title: `If ${owner} asks for changes`,
        subtitle: 'The plan goes back to a draft with their words on it; change it, then propose it again.',
        wrap: true,
      }),
    ]),
  );
}

function payrollWords({ lines, plan }: BudgetReport): string | null {
  // Both the head code and the method must match. A 'P01' line budgeted by another method is not a
  // fixed monthly sum and is left out of the figure.
  const isPayroll = ({ head, method }: ReportLine) => head === 'P01' && method === 'monthly_fixed';
  const payroll = lines.filter(isPayroll);
  if (payroll.length === 0) return null;
  // The yearly budgets are added before the one division and rounding. Two lines of 100 give 200 /
  // 12, so 17, where rounding each by itself would give 8 + 8 = 16.
  const monthly = Math.round(sumBy(payroll, ({ budget_minor }) => budget_minor) / 12);
  return `Payroll is a fixed ${screenMoney0(monthly, plan.currency)} a month; the rest follows the month curve.`;
}

function charts(ctx: YearContext, report: BudgetReport): HTMLElement {
  // With no fixed payroll the second part is null, and the first sentence stands alone.
  const words = joinPresent(['Plan only: the year has not started.', payrollWords(report)], ' ');
  return stack(
    { gap: 4 },
    el(
      'div',
      { class: 'b2-columns' },
      donutCard(ctx, isFiltered(ctx) ? {} : { title: `Where the ${ctx.fy} money goes · plan` }),
      monthsCard(ctx),
    ),
    note(words),
  );
}
