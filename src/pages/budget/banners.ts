/** What the budget says above a view: of next year's proposal, of a plan carried over, of changes asked. */
import { orRefusal } from '#pages/kit/answers';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button, linkButton } from '#pages/kit/button';
import { toast } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';
import { moneyEditable } from '#shared/budget/plan/bodies';
import type { BudgetReport } from '#shared/budget/report/records';
import { format } from '#shared/budget/words/formats';
import { pointer } from '#shared/budget/words/screen-formats';
import { parseStamp } from '#shared/stamps';
import { capitalize, compareText } from '#shared/text';
import { isOneOf } from '#shared/values';
import { dayLong } from '#shared/written-days';
import { type BudgetContext, isViewOnly, type YearContext } from './frame/context';
import { isZoomed } from './frame/windows';
import { atWords } from './words/days';
import { shortName } from './words/lines';
import { screenMoney2 } from './words/money';
import { firstName, ownerName, personName, waitingTitle } from './words/people';
import { isFiltered } from './words/seasons';

/**
 * The banner for next year and the one about a missing bank are limited to these views.
 */
const FIGURE_VIEWS = ['overview', 'planned', 'operational', 'lines'] as const;

type Comment = { by: string; name: string | null; role: string | null; at: string };
/**
 * `line` holds the line's name for display and not its id; threadWords fills it in that way.
 */
type Thread = { line: string; comments: readonly Comment[] };

/** The owner's latest question in any of the threads, with its first answer. */
export function latestQuestionWords(
  ctx: Pick<BudgetContext, 'people'>,
  threads: readonly Thread[],
  timeZone: string | null,
): string | null {
  const questions = threads.flatMap(({ line, comments }) => {
    // Both searches below depend on this order: findLast picks the owner's newest comment and find
    // the earliest reply to it.
    const inOrder = comments.toSorted((first, second) => compareText(first.at, second.at));
    const ask = inOrder.findLast(({ role }) => role === 'owner');
    // A thread in which the owner wrote nothing drops out. If the owner asks at 10:00, gets a
    // reply at 10:05 and asks again at 11:00, the question is the one of 11:00 and it has no
    // answer yet.
    return ask ? [{ line, ask, answer: inOrder.find(({ role, at }) => role !== 'owner' && at > ask.at) }] : [];
  });
  // Newest question first across the threads, so one thread is told and the others are left out.
  const [latest] = questions.toSorted((first, second) => compareText(second.ask.at, first.ask.at));
  if (!latest) return null;
  const { line, ask, answer } = latest;
  // Prefers the name on the comment, then the one known for the id. An empty result lets the
  // sentence fall back to the owner's general name, or to the captain for an answer.
  const who = ({ name, by }: Comment) => firstName(name ?? personName(ctx, by) ?? '');
  const asked = `${who(ask) || capitalize(ownerName(ctx))} asked about the ${shortName(line).toLowerCase()} line`;
  const answered = answer ? `; ${who(answer) || 'the captain'} answered ${atWords(answer.at, timeZone)}` : '';
  return `${asked} ${atWords(ask.at, timeZone)}${answered}.`;
}

export async function threadWords(ctx: BudgetContext, { plan, lines }: BudgetReport): Promise<string | null> {
  // The counts are fetched first so that comments are requested just for lines that have some.
  const counts = await bridge.budget2CommentCounts(ctx.mcId, plan.fiscal_year);
  const threads: Thread[] = [];
  // The requests run one after another, so many commented lines make this slower. A failed answer
  // leaves out its own thread and the remaining ones are still told.
  for (const { qzid, name } of lines.filter((line) => counts[line.qzid])) {
    const answer = await bridge.budget2Comments(ctx.mcId, plan.fiscal_year, qzid);
    if (answer.ok) threads.push({ line: name, comments: answer.comments });
  }
  return latestQuestionWords(ctx, threads, plan.time_zone);
}

export function nextYearBanner(ctx: BudgetContext): HTMLElement | null {
  const { next, fy, view } = ctx;
  // Says nothing when the proposed year is the one already open, where the banner would point to
  // the page it stands on.
  if (next?.plan.status !== 'proposed' || next.plan.fiscal_year === fy) return null;
  if (!isOneOf(view, FIGURE_VIEWS)) return null;
  const open = () => {
    // The season is reset before the move, so the filter of this year is not carried into the
    // next.
    ctx.season = 'all';
    ctx.goTo('overview', { fy: next.plan.fiscal_year });
  };
  return banner({ tone: 'busy', ...waitingWords(ctx, next), actions: linkButton('Open', open) });
}

function waitingWords(ctx: BudgetContext, { plan, totals }: BudgetReport): { title: string; text: string } {
  const { proposed, fiscal_year, time_zone } = plan;
  const by = personName(ctx, proposed?.by) ?? 'the captain';
  // Someone who can just view is told that the plan waits for them, provided the time of the
  // proposal is known. Without it they get the same words as everyone else.
  if (isViewOnly(ctx) && proposed?.at) {
    const text = pointer('proposed', { by, at: proposed.at }, time_zone);
    return { title: `Budget ${fiscal_year} · waiting for you`, text };
  }
  const owner = ownerName(ctx);
  const day = proposed?.at ? ` on ${dayLong(proposed.at, time_zone)}` : '';
  // The prepared question is used only when the figures are neither filtered nor zoomed. If it is
  // held back or empty, the standard sentence on how to approve takes its place.
  const question = !isFiltered(ctx) && !isZoomed(ctx) && ctx.ui.nextAsk;
  const after = question || `${capitalize(owner)} approves on iPhone or in the online bank.`;
  return {
    title: waitingTitle(ctx, fiscal_year),
    text: `${screenMoney2(totals.budget_minor, plan.currency)} proposed${day} by ${by}. ${after}`,
  };
}

/**
 * Needs the plan to be marked as carried. Viewers see the text without the button, as `actions` is
 * then false.
 */
export function carriedBanner(ctx: YearContext): HTMLElement | null {
  const { carried, status } = ctx.report.plan;
  if (!carried) return null;
  const shown = status === 'approved' ? 'the approved original (v1)' : 'a draft';
  return banner({
    tone: 'busy',
    title: 'Carried over from the Budget beta. ',
    text: `This is the plan everyone worked to, shown as ${shown}. ${SERVICE_NAME} makes it v2 on the next sync; changes open then.`,
    actions: !isViewOnly(ctx) && button('Carry it over now', { onClick: () => carryOver(ctx) }),
  });
}

/** A year of which Tolvik knows only the bills looks far cheaper than it is. */
export const WITHOUT_BANK = {
  tone: 'warn',
  title: 'No bank is connected. ',
  text: 'Approved bills count as committed, also once they are paid. Card payments and direct debits are missing here.',
} as const;

export function withoutBankBanner({ st, report, view }: YearContext): HTMLElement | null {
  // A year of which nothing has elapsed gets no banner, even without a bank.
  const hasFigures = report.plan.elapsed_bp > 0 && isOneOf(view, FIGURE_VIEWS);
  return st.withoutBank && hasFigures ? banner(WITHOUT_BANK) : null;
}

/**
 * A success means that the request was accepted, not that the new version exists, which is why the
 * toast speaks of the next sync.
 */
async function carryOver(ctx: BudgetContext): Promise<void> {
  const answer = await orRefusal(bridge.budget2Migrate(ctx.mcId, ctx.fy));
  if (answer.ok) toast(`${SERVICE_NAME} was asked — the v2 plan arrives with the next sync`);
  else toast(answer.error || `${SERVICE_NAME} is out of reach`, { tone: 'error' });
  // Runs after a refusal too, so the page shows the current state whatever the answer was.
  await ctx.reload();
}

/** What the owner asked for when they sent back the draft, or the revision, that is open now. */
export function openRequest({ report: { plan }, detail }: Pick<YearContext, 'report' | 'detail'>) {
  const { status, changes_asked: asked } = plan;
  // A request counts as open only while the plan's money can still be edited.
  if (!asked || !moneyEditable(plan)) return null;
  // False for a draft, and undefined for a revision without a stamp. In both cases the request is
  // returned without comparing times.
  const opened = status === 'revising' && detail?.plan.body.revision?.at;
  // A request made before the revision was opened belongs to an earlier round: asked on day 1 and
  // opened on day 3 gives null, while asked on day 5 is still open. Equal times count as open.
  return opened && parseStamp(asked.at) < parseStamp(opened) ? null : asked;
}

export function changesAskedBanner(ctx: YearContext): HTMLElement | null {
  const { plan, lines } = ctx.report;
  const asked = openRequest(ctx);
  if (!asked) return null;
  const isDraft = plan.status === 'draft';
  // A request about the plan as a whole matches no line, and the title then leaves the line out.
  const line = lines.find(({ qzid }) => qzid === asked.line);
  // Passes a flag in the view's memory along with the move to the approval view. The link that
  // uses it is offered for a draft and not for a revision.
  const open = () => ctx.goTo('approval', { memory: { 'approval.ask': true } });
  return banner({
    tone: 'warn',
    title: `The owner asked for changes${line ? ` on ${line.name}` : ''}: “${asked.comment}”`,
    text: `${format('date', asked.at, undefined, plan.time_zone)} · change the ${isDraft ? 'draft' : 'revision'} and propose it again`,
    actions: isDraft && linkButton(`What ${ownerName(ctx)} sent`, open),
  });
}
