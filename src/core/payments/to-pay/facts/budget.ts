/** The budget line that a bill lands on, and what the bill does to it. */
import { type BillBudget, billBudget } from '#core/budget/bill-check';
import { mayStillRead } from '#core/identity/access';
import type { BillDetail } from '#shared/bills/detail';
import { UNDECIDED_BILLS } from '#shared/bills/vocabulary';
import { isOneOf } from '#shared/values';
import type { BudgetFacts } from '../records';
import { billDay, minorOf } from './bill-facts';

/** The network's own check of an order's bill. */
function servedCheck({ ai, budget }: BillDetail) {
  return budget?.order ? ai?.checks.find(({ check, budget: facts }) => check === 'budget' && facts)?.budget : undefined;
}

/** The check as it stood when the bill was decided. */
function checkAtDecision({ budget }: BillDetail): BudgetFacts['check'] {
  const { level, pctAfter = null, overByMinor } = budget?.check ?? {};
  return level ? { level, pctAfter, overByMinor: overByMinor ?? 0, addsMinor: 0 } : null;
}

/** This Mac's own, as the budget stands now. */
function checkNow({ check }: BillBudget): BudgetFacts['check'] {
  if (!check) return null;
  const { level, pct_after, over_by_minor, adds_minor } = check;
  return { level, pctAfter: pct_after, overByMinor: over_by_minor, addsMinor: adds_minor };
}

async function factsOf(
  primary: number,
  bill: BillDetail,
  proposed: string | null,
  rest: number | undefined,
): Promise<BudgetFacts | null> {
  const { money, payee, budget, state } = bill;
  const amountMinor = rest ?? minorOf(money.amount);
  if (amountMinor === null || !money.currency) return null;
  const isUnderReview = isOneOf(state, UNDECIDED_BILLS);
  const served = isUnderReview ? servedCheck(bill) : undefined;
  // The charterer's money pays it, whatever line it would land on.
  if (served?.funding === 'apa') return { line: null, check: null };

  const asked = { id: bill.bill, amountMinor, currency: money.currency, date: billDay(bill), payee: payee.name, state };
  const { category = null, line: chosen = null, period = null, landed = null } = budget ?? {};
  const order = budget?.order ?? proposed;
  const answer = await billBudget(primary, { ...asked, category, line: chosen, period, order, landed });
  const line = answer?.line ? { code: answer.line.head, name: answer.line.name } : null;
  const currency = answer?.currency;
  // The service’s check is as old as its review, and another bill may have taken the order’s place since. So this Mac’s own goes
  // first, unless it lacks the payments.
  if (served?.level && !(answer?.check && mayStillRead(primary, 'txn.read'))) {
    const { level, pctAfter, overByMinor, addsMinor } = served;
    return { line, check: { level, pctAfter, overByMinor, addsMinor, currency } };
  }
  if (!answer) return null;
  if (isUnderReview) return { line, check: checkNow(answer) };
  const decided = checkAtDecision(bill);
  return { line, check: decided && { ...decided, currency }, isCharterers: answer.why === 'apa' };
}

/**
 * As if it were from the order that is proposed for it. What was paid of it is on the line already, so only the rest adds to that. Null
 * for a bill without an amount, and for one that no budget holds.
 */
export async function budgetFacts(...asked: Parameters<typeof factsOf>): Promise<BudgetFacts | null> {
  return factsOf(...asked).catch(() => null);
}
