/** A yacht's coming year that was proposed again after the owner asked for changes, or that is approved. */
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Child, el } from '#pages/kit/el';
import { row, section } from '#pages/kit/layout';
import type { BudgetReport } from '#shared/budget/report/records';
import { sumBy } from '#shared/collections';
import { capitalize, joinPresent, plural } from '#shared/text';
import { dayIn, monthName, nearTime } from '#shared/written-days';
import { awaitsMyApproval } from '../approval/owner-card';
import { approvalOf, approvedWords } from '../approval/stamp';
import { changedCompact, lifeOf } from '../approval/story';
import { monthsTables } from '../approval/story-tables';
import { heldRead } from '../calendar/held-read';
import {
  type BudgetContext,
  type Head,
  hasBegun,
  hasMoney,
  hasReport,
  isViewOnly,
  type YearContext,
} from '../frame/context';
import { wholeYear } from '../frame/plan-lines';
import { yearWindow } from '../frame/windows';
import { monthsCard } from '../overview/cards/months';
import { bigMoney, figureRow, figureTile } from '../parts/figures';
import { note } from '../parts/text';
import { versionInForce } from '../words/approvals';
import { atWords } from '../words/days';
import { BUCKET_WORDS, linesOfBucket } from '../words/lines';
import { mx, screenMoney0, screenMoney2 } from '../words/money';
import { ownerName, waitingTitle } from '../words/people';
import { linesWithOutturn } from './lines';
import { isTold, proposedHead } from './proposed';

/**
 * The request names only the company, so the answer isn't cut to one budget year; yearTopUp looks
 * up the year's first day in it.
 */
const monthlyForecast = heldRead(async ({ mcId }) => (await bridge.cash(mcId, { by: 'month' })).answer);

/**
 * A true answer also narrows the context to YearContext, which the head and the view take. It
 * needs a report and a plan detail, and a vessel's year that has not begun.
 */
export function isYearAgainPage(ctx: BudgetContext): ctx is YearContext {
  if (!hasReport(ctx) || !ctx.detail || hasBegun(ctx) || ctx.report.plan.kind !== 'vessel') return false;
  const { status } = ctx.report.plan;
  // An owner gets this page only when viewing without acting and only once the year is approved. A
  // proposed year is refused for the owner here, whatever its history.
  if (ctx.st.role === 'owner' && !(isViewOnly(ctx) && status === 'approved')) return false;
  // Whoever may approve decides on the overview instead.
  if (awaitsMyApproval(ctx)) return false;
  // A first proposal does not qualify: a proposed year counts only when lifeOf marks it as
  // proposed again.
  return status === 'approved' || (status === 'proposed' && lifeOf(ctx).again);
}

/** For the footer of every tab of such a year. */
export function yearAgainNote(ctx: BudgetContext): string | null {
  // The check has to come first, because it is what makes ctx.report certain to be there for the
  // next line. The note is also null when the approval stamp or the proposal is not known.
  if (!isYearAgainPage(ctx)) return null;
  const { status, time_zone } = ctx.report.plan;
  if (status === 'approved') {
    const stamp = approvalOf(ctx);
    return stamp && `approved ${dayIn(stamp.at, time_zone)}`;
  }
  const { proposed } = lifeOf(ctx);
  return proposed && `proposed again ${nearTime(proposed.at, time_zone)}, waiting for ${ownerName(ctx)}`;
}

export function yearAgainHead(ctx: YearContext): Head | null {
  return ctx.report.plan.status === 'proposed' ? proposedHead(ctx) : null;
}

/**
 * The context's own report may have been read for one season, so a shallow copy carries the whole
 * year's report to the parts that compare or tabulate it. The screen's context stays as it was. An
 * approved year adds the top-up that pays for its start, or the slot's card while none is found,
 * and ends in month tables; a proposed one ends in its lines.
 */
export function yearAgainView(ctx: YearContext): Child[] {
  const report = wholeYear(ctx);
  const whole = { ...ctx, report };
  const isApproved = report.plan.status === 'approved';
  return [
    standingBanner(ctx),
    figures(ctx, report),
    changedCompact(whole, `Against the ${ctx.fy - 1} budget`),
    isApproved && (yearTopUp(ctx) ?? ctx.slots.nextTopUp?.(ctx) ?? null),
    months(ctx),
    isApproved ? monthsTables(whole) : linesWithOutturn(ctx, report),
  ];
}

/**
 * Approval is tried first, since an approved year still has its proposal on record. The waiting
 * banner is reached only when no approval words exist and the plan is not approved.
 */
function standingBanner(ctx: YearContext): HTMLElement | null {
  const { fiscal_year: fy, time_zone } = ctx.report.plan;
  const approved = approvedWords(ctx);
  if (approved) {
    const version = versionInForce(ctx.report.plan);
    const sent = isTold(ctx) && `You were sent the push “Your budget was decided” ${atWords(approved.at, time_zone)}.`;
    const text = joinPresent([sent, `Budget ${fy} is Approved v${version}.`], ' ');
    return banner({ tone: 'ok', title: approved.title, text });
  }
  const { proposed } = lifeOf(ctx);
  // The proposal of an approved plan waits for nobody, though its approval may not be known here.
  if (!proposed || ctx.report.plan.status === 'approved') return null;
  const owner = ownerName(ctx);
  const said = joinPresent([
    `Proposed again to the owner ${atWords(proposed.at, time_zone)}`,
    proposed.note && `“${proposed.note}”`,
  ]);
  // The full stop is added only when there is no note: a proposal with the note “Fuel is up.”
  // already ends in its closing quote, and one without a note would otherwise run into the next
  // sentence.
  return banner({
    tone: 'busy',
    title: waitingTitle(ctx, fy),
    text: `${said}${proposed.note ? '' : '.'} ${capitalize(owner)} was sent the push “A budget is waiting for your approval”; they approve on iPhone or in the online bank.`,
    actions: linkButton(`Waiting for ${owner} · what they see`, () => ctx.go('approval')),
  });
}

function figures(ctx: YearContext, report: BudgetReport): HTMLElement {
  const { plan, totals, reserve } = report;
  const { currency: ccy, fiscal_year: fy } = plan;
  const isApproved = plan.status === 'approved';
  // The order of this tuple decides which result lands in which variable, so the two lists must be
  // changed together. Counts and sums come from the report passed in, which is the whole year's.
  const [planned, operational] = (['planned', 'operational'] as const).map((bucket) => {
    const lines = linesOfBucket(report, bucket);
    return { title: BUCKET_WORDS[bucket], count: lines.length, minor: sumBy(lines, (line) => line.budget_minor) };
  });
  const setAside = screenMoney0(reserve?.target_annual_minor ?? 0, ccy);
  const { totalSet } = lifeOf(ctx);
  // The target is shown only while the lines still add up to the total that was set. A total_minor
  // of 50000000 against a budget of 50010000 gives false, and so does a missing totalSet, so an
  // outdated target is not put beside a newer sum.
  const asked =
    totalSet?.total_minor === totals.budget_minor &&
    `${screenMoney0(totalSet.target_minor, ccy)} · ${screenMoney2(totals.budget_minor, ccy)} exactly`;
  const makeUp = `Planned ${screenMoney2(planned?.minor ?? 0, ccy)} · Operational ${screenMoney2(operational?.minor ?? 0, ccy)} · set aside ${setAside}`;
  const standing = isApproved ? `Approved v${versionInForce(plan)}` : 'proposed again';
  return figureRow([
    figureTile(`Budget ${fy} · ${standing}`, bigMoney(totals.budget_minor, ccy, true), isApproved ? makeUp : asked, {
      lead: true,
    }),
    ...[planned, operational].map((bucket) =>
      bucket ? figureTile(bucket.title, mx(bucket.minor, ccy), plural(bucket.count, 'line')) : null,
    ),
    figureTile('Set aside', setAside, 'P11 · apart'),
  ]);
}

/**
 * The note about nothing being paid appears only while the context has no money to show; the card
 * of months is drawn either way.
 */
function months(ctx: YearContext): HTMLElement {
  const { plan } = ctx.report;
  const words =
    plan.status === 'approved'
      ? `Nothing is paid yet: ${ctx.fy} starts on 1 ${monthName(yearWindow(plan).from)}.`
      : `Plan only: nothing is paid on a ${ctx.fy} budget yet.`;
  return section({ title: `Plan by month · ${ctx.fy} · ${ctx.ccy()}` }, monthsCard(ctx), !hasMoney(ctx) && note(words));
}

/** The card of the cash forecast's top-up that covers the first day of the budget's year. */
function yearTopUp(ctx: YearContext): HTMLElement | null {
  const { from: firstDay } = yearWindow(ctx.report.plan);
  const forecast = monthlyForecast(ctx, ctx.fy).answer;
  // Both ends of the covered span count. A top-up covering 2026-12-15 to 2027-01-14 matches a year
  // that starts on 2027-01-01, and one ending on 2026-12-31 does not. Without a forecast or a
  // match the answer is null, and yearAgainView falls back to the slot.
  const topUp = forecast?.topups.find(({ covers }) => covers.from <= firstDay && covers.to >= firstDay);
  if (!forecast || !topUp) return null;
  const { confidence, amount_minor } = topUp;
  const element = card(
    {
      title: `Cash · the ${screenMoney0(amount_minor, forecast.currency)} top-up`,
      actions: linkButton('Cash', () => ctx.go('cash')),
    },
    row({}, bigMoney(amount_minor, forecast.currency), chip(confidence, confidence === 'high' ? 'ok' : 'neutral')),
    el('p', {}, `${monthName(firstDay)} comes from the approved ${ctx.fy} budget.`),
  );
  // The visible title changes with the amount, so the card gets a fixed accessible name.
  element.setAttribute('aria-label', 'Cash');
  return element;
}
