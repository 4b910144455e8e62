/** What documents ask for, beside the payment that they are on, which may be in another currency. */
import { ecbTables } from '#core/store/exchange-rates';
import type { BankTransaction } from '#shared/bank-records';
import { convert } from '#shared/budget/engine/convert';
import { sumBy } from '#shared/collections';
import { currencyDecimals, HALF_CENT } from '#shared/money';
import { isOwnExchange } from '#shared/spending';
import { isPresent } from '#shared/values';
import { isOverAllocated } from './compliance/decide';

/** Of an exchanged payment, the bank's margin and fee. */
export const EXCHANGE_MARGIN = 0.04;
/** Banks tell rates to six decimals. */
const RATE_ROUNDED_BY = 5e-7;
/** How far a bank's rate may be from the day's. Two currencies are hardly ever as near to each other. */
const SAME_RATE_WITHIN = 0.1;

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
  Partial<Pick<BankTransaction, 'date' | 'rate' | 'isExchange' | 'cardLast4' | 'fee'>>;

/**
 * Whether the rate that the bank tells is one into that currency, which it doesn't name: then it is about the day's. Null where either
 * rate is unknown.
 */
export function isRateInto(currency: string | null, payment: Payment): boolean | null {
  const { currency: paidIn, date = null, rate } = payment;
  const paid = Math.abs(payment.amount);
  const total = rate ? totalAsPaid({ total: paid * rate, currency, paid, paid_in: paidIn, paid_on: date }) : null;
  return total === null ? null : Math.abs(total - paid) <= paid * SAME_RATE_WITHIN;
}

/**
 * Whether the payee got that very sum, as the bank tells: it may have added its fee, or exchanged the payment, as where a card in euros
 * paid in lei.
 */
export function isReceivedAs(payment: Payment, sum: { amount: number; currency: string | null }): boolean {
  const isAbroad = payment.currency !== sum.currency;
  const rate = isAbroad ? payment.rate : 1;
  if (!rate || isOwnExchange(payment)) return false;
  const whole = Math.abs(payment.amount);
  // Of an exchange, both the payment and the rate are rounded.
  const leeway = isAbroad ? HALF_CENT * (1 + rate) + whole * RATE_ROUNDED_BY : HALF_CENT;
  const isSum = [whole, whole - (payment.fee?.amount ?? 0)].some(
    (paid) => Math.abs(paid * rate - Math.abs(sum.amount)) < leeway,
  );
  return isSum && (!isAbroad || isRateInto(sum.currency, payment) !== false);
}
