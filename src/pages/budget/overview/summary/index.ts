/** The plain overview: of a company that is no yacht, and of a yacht's year that is not running on an approved plan. */
import '../overview.css';
import { amountText } from '#pages/kit/amount';
import { banner } from '#pages/kit/banner';
import { type Child, el } from '#pages/kit/el';
import { strong } from '#pages/kit/text';
import type { BudgetReport } from '#shared/budget/report/records';
import { pctOf } from '#shared/budget/words/formats';
import { proposalCard } from '../../approval/owner-card';
import { changesAskedBanner } from '../../banners';
import { hasBegun, type YearContext } from '../../frame/context';
import { figureRow, figureTile } from '../../parts/figures';
import { reviewLink } from '../../parts/line-row';
import { asOfLine } from '../../parts/text';
import { budgetMakeUp } from '../../words/lines';
import { screenMoney0, screenMoney2, screenSigned0, to100 } from '../../words/money';
import { aheadWords, bannerParts } from '../../words/sentences';
import { leftWords, pushersSentence, SPENT_WORDS } from '../year-words';
import { bucketsCard } from './buckets';
import { monthCard, yearCard } from './charts';
import { unbudgetedCard, watchCard } from './lines';
import { planOverview } from './plan';

/**
 * The as-of line, the proposal card and the changes banner come first whichever body follows, so a
 * year that has not begun and a running one open alike.
 */
export function legacyOverview(ctx: YearContext): Child[] {
  return [asOfLine(ctx), proposalCard(ctx), changesAskedBanner(ctx), ...overview(ctx)];
}

/**
 * Two bodies are possible. A year with a budget that has not begun shows its plan, the charts and
 * the unbudgeted money. Any other year gets the running figures, and that includes a year without
 * a budget that has not begun: it has no plan to set out, so it also goes without the headline.
 * The charts are built once, before the choice, because both bodies hold them.
 */
function overview(ctx: YearContext): Child[] {
  const { report } = ctx;
  const charts = el('div', { class: 'b2-columns b2-level' }, yearCard(ctx), monthCard(ctx));
  const hasBudget = report.totals.budget_minor > 0;
  if (hasBudget && !hasBegun(ctx)) return [...planOverview(ctx), charts, unbudgetedCard(report)];
  return [
    hasBudget && headline(ctx),
    figures(report),
    charts,
    bucketsCard(ctx),
    watchCard(ctx),
    unbudgetedCard(report),
  ];
}

/**
 * The divisor is at least one minor unit, so a budget of zero does not divide by zero. Projected
 * 1,050,000 on a budget of 1,000,000 is a ratio of 1.05.
 */
function projectedShare({ totals }: BudgetReport): string {
  return pctOf(totals.projected_minor, Math.max(1, totals.budget_minor));
}

function headline(ctx: YearContext): HTMLElement {
  const { report } = ctx;
  const { plan, totals } = report;
  const projected = `Projected ${screenMoney0(totals.projected_minor, plan.currency)} · ${projectedShare(report)}`;
  const text = `${aheadWords(totals, plan.currency, plan.basis)}.${pushersSentence(report)}`;
  const parts = bannerParts(totals);
  // The calm banner needs both conditions: no counts from bannerParts, and a year projected at or
  // under its budget. With no counts but a positive delta the code falls through, and the title is
  // then the projection alone, in the bad tone.
  if (parts.length === 0 && totals.delta_minor <= 0) {
    return banner({ tone: 'ok', title: `${projected} · every line within its plan`, text });
  }
  // One line already over is enough for the bad tone, even when the year as a whole ends under its
  // budget. Counts of the milder kinds alone give a warning.
  const tone = totals.delta_minor > 0 || totals.lines_over > 0 ? 'bad' : 'warn';
  return banner({ tone, title: [projected, ...parts].join(' · '), text, actions: reviewLink(ctx) });
}

function figures(report: BudgetReport): HTMLElement {
  const { basis, currency: ccy } = report.plan;
  // What is not named here stays in the inner totals, from which the last tile reads the
  // projection and its delta.
  const { budget_minor, spent_minor, committed_minor, plan_to_date_minor, left_minor, ...totals } = report.totals;
  const money = (minor: number) => screenMoney0(minor, ccy);
  const isPaid = basis === 'paid';
  const used = spent_minor + committed_minor;
  // The difference is taken from the exact amounts and rounded afterwards, so it need not equal
  // the difference of the two rounded figures on the tile. With 400,000 spent, 900,000 committed
  // and a plan to date of 600,000 it is 700,000 minor units ahead.
  const ahead = strong(amountText(screenSigned0(to100(used - plan_to_date_minor), ccy)));
  // The plan to date is shown rounded, and its title carries the exact amount. A negative
  // remainder is shown without its sign, so the label and the bad mark have to tell that the
  // budget is exceeded.
  return figureRow([
    figureTile('Annual budget', money(budget_minor), budgetMakeUp(report, { reserve: true }), { lead: true }),
    figureTile(
      `${isPaid ? 'Spent (paid)' : 'Spent (incurred)'} · ${pctOf(spent_minor, budget_minor)}`,
      money(spent_minor),
      SPENT_WORDS[basis],
    ),
    figureTile(
      'Committed',
      money(committed_minor),
      isPaid ? 'approved bills, the payroll run' : 'ordered, not yet received',
    ),
    figureTile(
      'Plan to date',
      money(to100(plan_to_date_minor)),
      [`${isPaid ? 'paid' : 'spent'} + committed ${money(used)} · `, ahead],
      { title: `${screenMoney2(plan_to_date_minor, ccy)} exactly, shown to the ${money(10_000)}` },
    ),
    figureTile(left_minor < 0 ? 'Over the budget' : 'Remaining', money(Math.abs(left_minor)), leftWords(report), {
      bad: left_minor < 0,
    }),
    figureTile(
      `Projected year-end · ${projectedShare(report)}`,
      money(totals.projected_minor),
      screenSigned0(totals.delta_minor, ccy),
      { bad: totals.delta_minor > 0 },
    ),
  ]);
}
