/** What is left to pay of a sum. */
import { totalAsPaid } from '#core/documents/as-paid';
import { sumBy } from '#shared/collections';
import { roundMoney } from '#shared/money';
import { numberOr } from '#shared/values';
import type { EarlierPayment } from './payment';

/** What a cash discount or a bank's fee may have left unpaid. */
export const NEGLIGIBLE_REST = 0.03;

/**
 * How much of it was paid by money in another currency, only the payee knows. So there may be "some" left, where that came to less
 * by the rate of the day, or it is "unknown" whether any is, where there is no rate.
 */
type Rest = number | 'some' | 'unknown';

type Paid = Pick<EarlierPayment, 'amount' | 'currency'> & { day?: string | null };

/** What money in its own currency has left of it. */
function restAtMost(total: number, currency: string, paid: readonly Paid[]): number {
  const own = paid.filter((each) => each.currency === currency);
  const rest = roundMoney(total - sumBy(own, ({ amount }) => amount), currency);
  return rest > total * NEGLIGIBLE_REST ? rest : 0;
}

export function restOf(total: number, currency: string, paid: readonly Paid[]): Rest {
  const rest = restAtMost(total, currency, paid);
  const abroad = paid.filter((each) => each.currency !== currency);
  const [first] = abroad;
  if (rest === 0 || !first) return rest;
  if (!first.day || abroad.some((each) => each.currency !== first.currency)) return 'unknown';
  const exchanged = sumBy(abroad, ({ amount }) => amount);
  const asked = totalAsPaid({ total: rest, currency, paid: exchanged, paid_in: first.currency, paid_on: first.day });
  if (asked === null) return 'unknown';
  return asked <= exchanged ? 0 : 'some';
}

/** What somebody has to pay beside these. Without a rate that is nothing, since nobody could ever show that it was paid. */
export function restToPay(total: number, currency: string, paid: readonly Paid[]): number {
  const rest = restOf(total, currency, paid);
  return rest === 'some' ? restAtMost(total, currency, paid) : numberOr(rest, 0);
}

/** What waits for somebody, or is on its way, is owed until its bank has taken it. So is what may have been paid. */
export function stillOwed(total: number, currency: string, payments: readonly EarlierPayment[]): number {
  const paid = payments.filter(({ standing }) => standing === 'paid');
  return numberOr(restOf(total, currency, paid), restAtMost(total, currency, paid));
}
