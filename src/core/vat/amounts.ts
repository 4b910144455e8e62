/** The VAT rules work in decimals of the document's currency. A figure counts only when it is a finite number. */
import { toCents } from '#shared/money';

export function isFigure(value: unknown): value is number {
  return Number.isFinite(value);
}

/** The absolute value of a figure; 0 when there is none. */
export function abs(value: unknown): number {
  return isFigure(value) ? Math.abs(value) : 0;
}

export function cents(amount: unknown): number | null {
  return isFigure(amount) ? toCents(amount) : null;
}

/** "€1,250.00"; "1250.00 ?" when the code is not that of a currency. */
export function moneyWord(amount: number, currency: string | null): string {
  if (!currency || !/^[a-z]{3}$/i.test(currency)) return `${amount.toFixed(2)} ${currency ?? ''}`;
  return currencyFormat(currency).format(amount);
}

const formats = new Map<string, Intl.NumberFormat>();

/** The currency's usual decimals, but never more than the two that VAT is rounded to. */
function currencyFormat(currency: string): Intl.NumberFormat {
  let format = formats.get(currency);
  if (!format) {
    format = new Intl.NumberFormat('en-GB', { style: 'currency', currency, maximumFractionDigits: 2 });
    formats.set(currency, format);
  }
  return format;
}
