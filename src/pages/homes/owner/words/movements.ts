/** The companies' movements as the owner's sentences count them. */
import type { DaySpan, HomeTxn, OwnerCompanyFacts } from '#core/homes/records';
import { wholeMoney } from '#pages/charts/words';
import { type Balances, byLargest, sumBalances } from '#shared/balances';
import { sumBy } from '#shared/collections';
import { isOwnMove, NOT_SPENDING } from '#shared/spending';

export const CREW_PAY = 'Payroll & crew';

/** The sentences tell of the crew's pay apart, and nothing of what is not sorted. */
const NOT_SPEND: readonly string[] = [...NOT_SPENDING, CREW_PAY, 'Other'];

/** In major units, whatever the currency. A receipt of this size is worth a sentence. */
const LARGE = 5000;

export interface Spending extends HomeTxn {
  cat: string;
}

/** Whether money entered or left the company. */
function isMoving({ own, cat }: HomeTxn): boolean {
  return !isOwnMove({ category: cat, sameProfile: own });
}

export function movingIn({ txns }: Pick<OwnerCompanyFacts, 'txns'>, { from, to }: DaySpan): HomeTxn[] {
  return txns.filter((txn) => isMoving(txn) && txn.d >= from && txn.d <= to);
}

/** Ranks companies by how busy they were. The currencies it adds are never shown. */
export function moved(company: Pick<OwnerCompanyFacts, 'txns'>, span: DaySpan): number {
  return sumBy(movingIn(company, span), ({ a }) => a);
}

/** With one for each category that a payment is for. */
export function byCategory(txns: readonly HomeTxn[]): HomeTxn[] {
  return txns.flatMap((txn) => txn.parts?.map(({ category: cat, amount: a }) => ({ ...txn, cat, a })) ?? txn);
}

export function isSpending(txn: HomeTxn): txn is Spending {
  return txn.dir === 'out' && txn.cat !== null && !NOT_SPEND.includes(txn.cat);
}

export function isCrewPay({ dir, cat }: HomeTxn): boolean {
  return dir === 'out' && cat === CREW_PAY;
}

export function isLarge({ a }: HomeTxn): boolean {
  return a >= LARGE;
}

/** The largest first; of equal amounts the earlier. */
export function largeReceipts(txns: readonly HomeTxn[]): HomeTxn[] {
  return txns
    .filter((txn) => txn.dir === 'in' && isLarge(txn))
    .sort((one, other) => other.a - one.a || (one.d < other.d ? -1 : Number(one.d > other.d)));
}

export function sumsOf(txns: readonly HomeTxn[]): Balances {
  return sumBalances(txns.map(({ a, c }) => ({ [c]: a })));
}

/** The sum of each currency as money, the largest first. */
export function moneyOf(txns: readonly HomeTxn[]): string[] {
  return byLargest(sumsOf(txns)).map(([currency, amount]) => wholeMoney(amount, currency));
}
