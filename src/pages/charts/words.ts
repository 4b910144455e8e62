import { currencyDecimals, toCents } from '#shared/money';
import { inAnyCurrency, MINUS, shortMinor } from '#shared/written-money';

export const NOT_KNOWN = 'not known yet';

/** "€1,235" */
export function wholeMoney(amount: number, ccy: string): string {
  return inAnyCurrency(amount, ccy || 'EUR', 0);
}

/** "€1,234.50" */
export function exactMoney(amount: number, ccy: string): string {
  return inAnyCurrency(amount, ccy || 'EUR', currencyDecimals(ccy));
}

/** "+€1,235" or "−€1,235" */
export function signed(amount: number, ccy: string): string {
  return `${amount < 0 ? MINUS : '+'}${wholeMoney(Math.abs(amount), ccy)}`;
}

/** The short label of an amount in major units. */
export function shortMoney(amount: number, ccy: string): string {
  return shortMinor(toCents(amount), ccy);
}

/** Amounts held in several currencies, side by side and the largest first. They are never added. */
export function moneyPerCurrency(
  byCurrency: Readonly<Record<string, number>>,
  format: (ccy: string, amount: number) => string,
): string {
  return Object.entries(byCurrency)
    .sort(([ccyA, a], [ccyB, b]) => Math.abs(b) - Math.abs(a) || ccyA.localeCompare(ccyB))
    .map(([ccy, amount]) => format(ccy, amount))
    .join(' · ');
}

export function pctChange(now: number, before: number | null): string {
  if (before === null) return '—';
  if (before === 0) return now > 0 ? 'new' : '0%';
  const percent = Math.round(((now - before) / Math.abs(before)) * 100);
  return `${percent < 0 ? MINUS : '+'}${Math.abs(percent)}%`;
}

/** A share with exactly one decimal: "25.0%". */
export function share1(part: number, total: number): string {
  return total > 0 ? `${((part / total) * 100).toFixed(1)}%` : '—';
}
