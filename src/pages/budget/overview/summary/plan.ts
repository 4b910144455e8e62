/** A year that has not begun: its plan against the year before. */
import { banner } from '#pages/kit/banner';
import { card } from '#pages/kit/card';
import type { Child } from '#pages/kit/el';
import { makeDay } from '#shared/days';
import { joinPresent } from '#shared/text';
import { dayIn, shortDayText } from '#shared/written-days';
import { MINUS } from '#shared/written-money';
import { awaitsMyApproval, changesBox } from '../../approval/owner-card';
import type { YearContext } from '../../frame/context';
import { wholeYear } from '../../frame/plan-lines';
import { figureRow, figureTile } from '../../parts/figures';
import { labelled } from '../../parts/text';
import { budgetMakeUp } from '../../words/lines';
import { screenMoney0, screenSigned0 } from '../../words/money';
import { noteTitle } from '../../words/people';

/**
 * A plan under revision is worded as a draft, so both statuses share this object.
 */
const DRAFT = { standing: 'Draft', total: 'Draft total' };
/**
 * Looked up directly by the plan's status, with no fallback, so a new status needs its own entry
 * here.
 */
const STATUS_NAMES = {
  approved: { standing: 'Approved', total: 'Annual budget' },
  proposed: { standing: 'With the owner', total: 'Proposed total' },
  draft: DRAFT,
  revising: DRAFT,
};

/** "+4.2%" */
export function changeOn(before: number, now: number): string {
  // The earlier amount must be above zero because it is the divisor; the callers below check that
  // first. The sign is chosen apart from the absolute difference so that the shared minus
  // character is used. From 1,000,000 to 958,000 the figure is 4.2% with a minus, and an unchanged
  // amount reads "+0.0%".
  return `${now < before ? MINUS : '+'}${((Math.abs(now - before) * 100) / before).toFixed(1)}%`;
}

/**
 * The figures come from the report that wholeYear gives, while the sentence under the title reads
 * the plan in ctx.report.
 */
export function planOverview(ctx: YearContext): Child[] {
  const report = wholeYear(ctx);
  const { plan, totals, reserve, changes } = report;
  const money = (minor: number) => screenMoney0(minor, plan.currency);
  const budget = totals.budget_minor;
  // With no previous year both amounts fall back to 0, which switches off each text that would
  // name that year.
  const { fy, budget_minor: planned = 0, projected_minor: outturn = 0 } = ctx.detail?.previous ?? {};
  // Gives false rather than a tile when there is no earlier amount, which also keeps changeOn from
  // dividing by zero. Against an earlier 500,000, a budget of 520,000 shows +4.0% and a difference
  // of 20,000.
  const against = (label: string, before: number, sub: string) =>
    before > 0 &&
    figureTile(`${label} · ${changeOn(before, budget)}`, screenSigned0(budget - before, plan.currency), sub);
  const onOutturn = outturn > 0 ? `, ${changeOn(outturn, budget)} on its outturn` : '';
  const { standing, total } = STATUS_NAMES[plan.status];
  // The change on the outturn sits inside the part about the earlier plan, so an outturn without
  // such a plan gets its tile but no mention in the title.
  const title = joinPresent([
    standing,
    money(budget),
    plan.kind === 'vessel' && budgetMakeUp(report),
    planned > 0 && `${changeOn(planned, budget)} on the ${fy} plan${onOutturn}`,
  ]);
  const setAside = reserve?.target_annual_minor ?? 0;
  // The reserve has a tile of its own and is not added to the total. The list of changes is held
  // back from a reader whose approval is awaited.
  return [
    banner({ tone: 'busy', title, text: whatComesNext(ctx) }),
    figureRow([
      figureTile(total, money(budget), budgetMakeUp(report), { lead: true }),
      against(`On the ${fy} plan`, planned, `the ${fy} plan was ${money(planned)}`),
      against('On its outturn', outturn, `${fy} is projected to end at ${money(outturn)}`),
      setAside > 0 && figureTile('Set aside', money(setAside), 'the refit & survey reserve, apart from the budget'),
    ]),
    changes && !awaitsMyApproval(ctx) && labelled('What changed', card({}, changesBox(changes, plan.currency, 12))),
  ];
}

/**
 * Handles approved first, then the two statuses that can still be edited, and so is left with a
 * proposed plan at the end. While revising, the version named is the approved one, or the plan's
 * own version if none is recorded.
 */
function whatComesNext(ctx: YearContext): string {
  const { plan } = ctx.report;
  const { status, proposed } = plan;
  if (status === 'approved')
    return `The year starts on ${shortDayText(makeDay(plan.fiscal_year, plan.start_month, 1))}.`;
  if (status !== 'proposed') {
    const inForce =
      status === 'revising'
        ? `Version ${plan.approved_version ?? plan.version} stays in force until then.`
        : 'Nothing is in force until the owner approves it.';
    const tabs = plan.kind === 'vessel' ? 'Planned and Operational' : 'Lines';
    return `Change any line in ${tabs}, then propose it to the owner. ${inForce}`;
  }
  // The record of the proposal may be absent; the sentence then goes without its day and its note.
  const day = proposed ? ` on ${dayIn(proposed.at, plan.time_zone)}` : '';
  return `Proposed${day}; it is in force once the owner approves it.${proposed?.note ? ` ${noteTitle(ctx)}: “${proposed.note}”` : ''}`;
}
