/** What documents ask for, beside the payment that they are on, which may be in another currency. */
import { ecbTables } from '#core/budget/network/rates';
import type { BankTransaction } from '#shared/bank-records';
import { convert } from '#shared/budget/engine/convert';
import { sumBy } from '#shared/collections';
import { currencyDecimals, HALF_CENT } from '#shared/money';
import { isPresent } from '#shared/values';
import { isOverAllocated } from './compliance/decide';

/** Of an exchanged payment, the bank's margin and fee. */
const EXCHANGE_MARGIN = 0.04;
/** Banks tell rates to six decimals. */
const RATE_ROUNDED_BY = 5e-7;

export interface PaidSum {
  total: number | null;
  currency: string | null;
  /** The payment's amount, currency and day; null when it is not on this Mac. */
  paid: number | null;
  paid_in: string | null;
  paid_on: string | null;
}

function isExchanged({ currency, paid_in: paidIn }: PaidSum): boolean {
  return Boolean(currency && paidIn) && currency !== paidIn;
}

function isNearly(amount: number, paid: number): boolean {
  return Math.abs(amount - Math.abs(paid)) <= Math.abs(paid) * EXCHANGE_MARGIN;
}

/**
 * The document's total in the payment's currency, by the rate of the day. Where that nearly makes the payment, the rest is
 * what the bank takes for the exchange. Null without a rate.
 */
export function totalAsPaid(sum: PaidSum): number | null {
  const { total, currency, paid, paid_in: paidIn, paid_on: paidOn } = sum;
  if (total === null || paid === null || !currency || !paidIn || !paidOn || !isExchanged(sum)) return total;
  const minor = Math.round(Math.abs(total) * 10 ** currencyDecimals(currency));
  const { amount_minor: converted } = convert(minor, currency, paidIn, paidOn, ecbTables());
  if (converted === null) return null;
  const amount = converted / 10 ** currencyDecimals(paidIn);
  return isNearly(amount, paid) ? paid : amount;
}

/** Whether the one payment that these are on is large enough for them all. Not certain is no. */
export function isPaidTogether(sums: readonly PaidSum[]): boolean {
  const paid = sums[0]?.paid ?? null;
  const totals = sums.map(totalAsPaid).filter(isPresent);
  if (paid === null || totals.length < sums.length) return false;
  const asked = sumBy(totals, Math.abs);
  return !isOverAllocated(asked, paid) || (sums.some(isExchanged) && isNearly(asked, paid));
}

type Payment = Pick<BankTransaction, 'amount' | 'currency'> &
  Partial<Pick<BankTransaction, 'date' | 'rate' | 'isExchange' | 'fee'>>;

/** The bank doesn't say into which currency it exchanged a payment. So the day's rate has to be about as told, where it is known. */
function isIntoCurrency(sum: PaidSum): boolean {
  const amount = totalAsPaid(sum);
  return amount === null || amount === sum.paid;
}

/**
 * Whether the payee got that very sum, as the bank tells: it may have added its fee, or exchanged the payment, as where a card in euros
 * paid in lei.
 */
export function isReceivedAs(payment: Payment, sum: { amount: number; currency: string | null }): boolean {
  const { currency: paidIn, date = null } = payment;
  const isExchange = paidIn !== sum.currency;
  const rate = isExchange ? payment.rate : 1;
  if (!rate || payment.isExchange) return false;
  const whole = Math.abs(payment.amount);
  // Of an exchange, both the payment and the rate are rounded.
  const leeway = isExchange ? HALF_CENT * (1 + rate) + whole * RATE_ROUNDED_BY : HALF_CENT;
  const paid = [whole, whole - (payment.fee?.amount ?? 0)].find(
    (each) => Math.abs(each * rate - Math.abs(sum.amount)) < leeway,
  );
  if (paid === undefined || !isExchange) return paid !== undefined;
  return isIntoCurrency({ total: sum.amount, currency: sum.currency, paid, paid_in: paidIn, paid_on: date });
}
