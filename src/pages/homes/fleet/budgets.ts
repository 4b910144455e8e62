/** What the companies have spent, beside where their budgets should be today. */
import { wholeMoney } from '#pages/charts/words';
import { type Child, el } from '#pages/kit/el';
import { capitalize } from '#shared/text';
import { card, cardHead } from '../blocks/pieces';
import { NOT_KNOWN_YET } from '../frame/arrivals';
import { homeButton } from '../frame/header';
import { type BudgetBar, budgetBars } from '../models/budget-bars';
import { isEarly } from '../rules/budget';
import { categoryWords } from '../rules/words';
import type { FleetCompany } from './company';

const TITLE = 'Budgets against plan';
/**
 * The margin on either side of plan, in percent: an `ahead` of 5 or -5 still reads "on plan",
 * while -6 reads "6% under plan".
 */
const ON_PLAN = 5;
/**
 * Names for the sample rows of the empty card; they come from no company's data.
 */
const EXAMPLES = ['Fuel', 'Provisions', 'Crew', 'Maintenance', 'Berth and port'];

export function budgetsCard(
  companies: readonly FleetCompany[],
  areOthersArriving: boolean,
  onSet: () => void,
): HTMLElement {
  const bars = budgetBars(companies);
  // While companies are still arriving, an empty list does not prove that no budget is set, so the
  // invitation to set one has to wait.
  if (bars.length === 0 && areOthersArriving) {
    return card('fh-budgets', TITLE, cardHead(TITLE, ''), el('p', { class: 'k-muted' }, NOT_KNOWN_YET));
  }
  if (bars.length === 0) {
    return card(
      'fh-budgets',
      TITLE,
      cardHead(TITLE, 'nothing set yet'),
      legend(),
      EXAMPLES.map((category) => barRow(category, 'no budget yet', '', null)),
      el(
        'p',
        { class: 'k-muted' },
        'Set the year’s budget per company — what is spent fills in from the bank by itself, by category.',
      ),
      homeButton('Set a budget', { kind: 'pri', small: true, onClick: onSet }),
    );
  }
  const meta = 'this year so far, all companies · actuals from the banks';
  return card('fh-budgets', TITLE, cardHead(TITLE, meta), legend(), bars.map(budgetRow));
}

function legend(): HTMLElement {
  const keys = { spent: 'Spent so far', expected: 'Where it should be today', annual: 'The year’s budget' };
  return el(
    'div',
    { class: 'hb-keys' },
    Object.entries(keys).map(([key, words]) => el('span', {}, el('i', { class: 'fh-key', 'data-key': key }), words)),
  );
}

/**
 * The first case that fits wins. An overrun goes before `isUnread`, so spending known to be over
 * plan is told even with no bank connected.
 */
function verdictOf({ expected, annual, over, ahead, isUnread }: BudgetBar): Child {
  if (over !== null) return el('span', { class: 'rh-warn' }, `+${over}% over plan`);
  if (isUnread) return 'no bank connected yet';
  // Has to come before the margin: early in the year the distance from plan would otherwise
  // already be given as a verdict.
  if (isEarly(expected, annual)) return 'too early to tell';
  if (Math.abs(ahead) <= ON_PLAN) return 'on plan';
  // Only distances beyond the margin get here. The minus turns -12 into "12% under plan".
  return ahead > 0 ? 'ahead of plan' : `${-ahead}% under plan`;
}

function budgetRow(bar: BudgetBar): HTMLElement {
  const { category, currency, actual, expected, annual } = bar;
  const money = (amount: number) => wholeMoney(amount, currency);
  const name = capitalize(categoryWords(category));
  // 300 of 1,200 gives 25.0%. 1,500 of 1,200 stops at 100.0% so that the bar stays within its
  // track, while the words and the title keep the true amounts. A yearly budget of zero gives 0.0%
  // instead of a division by zero.
  const share = (amount: number) => `${(annual > 0 ? Math.min(100, (amount / annual) * 100) : 0).toFixed(1)}%`;
  const title = `${name}: spent ${money(actual)}, should be ${money(expected)} today, ${money(annual)} for the year`;
  const shares = { actual: share(actual), expected: share(expected) };
  return barRow(name, [`${money(actual)} of ${money(annual)} · `, verdictOf(bar)], title, shares);
}

function barRow(
  name: string,
  words: string | Child[],
  title: string,
  shares: { actual: string; expected: string } | null,
): HTMLElement {
  // Null shares mark a sample row: the track gets no style and carries the `data-ghost` attribute,
  // which is set by its presence, with an empty value.
  const style = shares ? `--actual: ${shares.actual}; --expected: ${shares.expected}` : undefined;
  return el(
    'div',
    { class: 'fh-budget', title: title || undefined },
    el('b', {}, name),
    el('span', { class: 'k-muted' }, words),
    el('div', { class: 'fh-track', 'data-ghost': shares ? undefined : '', style }),
  );
}
