/** What the order would do to the budget or to the charterer's advance, before anything is saved. */
import type { ProvHome } from '#core/provisioning/home';
import { budgetCheck } from '#shared/budget/rules/approvals';
import { say } from '#shared/budget/words/fill';
import { pw } from '#shared/provisioning/words/fill';
import { joinPresent } from '#shared/text';
import { money0, money2 } from '#shared/written-money';

/**
 * The amounts are in minor units of the plan's currency, which is why `checkOrder` turns away an
 * order in another one before it gets here.
 */
export interface BudgetLine {
  id: string;
  head: string | null;
  name: string;
  budget_minor: number;
  spent_minor: number;
  committed_minor: number;
}

interface ToCheck {
  estimate: number;
  currency: string;
  /** The plan's. */
  planCurrency: string;
  /** Whether the person spends from the trip's allowance as head of a department. */
  headsDepartment: boolean;
  /**
   * The advance can be measured for this trip alone, because no other brings its figures along.
   */
  next: ProvHome['next_trip'];
  /** The charter whose advance pays. */
  advance: string | null;
  line: BudgetLine | null;
  /**
   * Tells a line that is missing from one that the person may not see. Without it, both would read
   * "No budget line".
   */
  seesBudget: boolean;
  /** The year in whose budget it will count, unless that is the running one. */
  laterYear: number | null;
}

interface OrderCheck {
  label: string;
  /** Null where nothing was checked. */
  level: 'ok' | 'amber' | 'over' | null;
  note: string;
  /** In place of the person's limit. */
  limit?: string;
}

const WITHIN_PLAN = { label: 'Within plan', level: 'ok' } as const;
const ON_APPROVAL = { label: 'Checked on approval', level: null } as const;

/**
 * Two limits apply: what is left of the advance decides the label, and the trip allowance decides
 * whether the person's own limit is replaced. With 500,000 left, 90,000 of a 200,000 allowance
 * used and an estimate of 120,000, the order is within plan with 380,000 left, but 210,000 exceeds
 * the allowance and the usual limit stays.
 */
function checkAdvance({ estimate, currency, next, advance, headsDepartment }: ToCheck): OrderCheck {
  const apa = next?.period === advance ? next?.apa : null;
  const amount = `${money2(estimate, currency)} · Paid from the APA`;
  if (!apa) return { ...ON_APPROVAL, note: `${amount} · whoever approves the order sees what is left of it` };
  const left = apa.left_minor - estimate;
  const used = apa.allowance_used_minor + estimate;
  const isAllowed = left >= 0 && headsDepartment && used <= apa.allowance_minor;
  const note = joinPresent([
    amount,
    `${money0(left, currency)} left after it`,
    isAllowed && pw('check.apa_allowance', { used_minor: used, allowance_minor: apa.allowance_minor }, currency),
  ]);
  if (left < 0) return { label: 'Over the APA', level: 'over', note };
  // Where the order is not within the allowance, the spread adds no `limit`, and the card falls
  // back to the words for the person's role.
  return { ...WITHIN_PLAN, note, ...(isAllowed && { limit: 'Paid from the APA · within the trip allowance' }) };
}

function checkLine({ estimate, currency, line, seesBudget }: ToCheck): OrderCheck {
  if (!seesBudget) {
    const note = `${money2(estimate, currency)} · whoever approves the order sees what it does to the budget`;
    return { ...ON_APPROVAL, note };
  }
  const after = line && budgetCheck({ ...line, amount_minor: estimate });
  // A line with a budget of zero is treated like no line at all, as there is nothing to measure a
  // percentage against.
  if (!line || after?.level === 'unbudgeted' || !after) {
    return {
      label: 'No budget line',
      level: null,
      note: `${money2(estimate, currency)} · no budget line for it this year`,
    };
  }
  const { level, over_by_minor } = after;
  const facts = { line: line.name, pct_after: after.pct_after ?? 0, over_by_minor };
  if (level === 'over') return { label: 'Over plan', level, note: say('check.over', facts, currency) };
  const note = say('check.order', facts, currency);
  return level === 'amber' ? { label: 'Near the plan', level, note } : { ...WITHIN_PLAN, note };
}

/** Null lines: an order without any. */
export function checkOrder(order: ToCheck, hasLines: boolean): OrderCheck {
  // The order of these cases matters. Currency comes before the advance and the line, since both
  // subtract or add plain numbers. The advance comes before the later year, so an order that a
  // charter pays for is checked against its advance whatever year the goods are for.
  if (!hasLines) {
    const note =
      'The budget check shows once the order has a line: the line it is paid from and how full it is after this order.';
    return { label: 'Nothing to check yet', level: null, note };
  }
  const { currency, planCurrency, estimate, advance, laterYear } = order;
  if (currency !== planCurrency) {
    const note = `${money2(estimate, currency)} · the budget is in ${planCurrency}: the check shows on the saved order, at the day’s rate`;
    return { label: `In ${currency}`, level: null, note };
  }
  if (advance) return checkAdvance(order);
  if (laterYear === null) return checkLine(order);
  const note = `${money2(estimate, currency)} · the goods are for ${laterYear}, and take nothing from this year’s budget`;
  return { label: `In the ${laterYear} budget`, level: null, note };
}
