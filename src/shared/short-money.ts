/** Money as a chart writes it, with the platform's British currency signs. */
import { MINUS } from './money';

const formats = new Map<string, Intl.NumberFormat | null>();

/** The British format of a currency, or null for a code that the platform refuses. */
export function currencyFormat(ccy: string, digits: number): Intl.NumberFormat | null {
  const key = `${ccy}|${digits}`;
  if (!formats.has(key)) formats.set(key, newCurrencyFormat(ccy || 'EUR', digits));
  return formats.get(key) ?? null;
}

function newCurrencyFormat(currency: string, digits: number): Intl.NumberFormat | null {
  if (!/^[a-z]{3}$/i.test(currency)) return null;
  return new Intl.NumberFormat('en-GB', {
    style: 'currency',
    currency,
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
    signDisplay: 'negative',
  });
}

function symbolOf(ccy: string): string {
  const zero = currencyFormat(ccy, 0)?.format(0);
  return zero?.replace(/[\d.,\s]/g, '') ?? `${ccy} `;
}

/** "€950", "€4.5k" or "€2m", from minor units. */
export function shortMinor(minor: number, ccy: string): string {
  return `${minor < 0 ? MINUS : ''}${symbolOf(ccy)}${shortFigure(Math.abs(minor))}`;
}

function shortFigure(minor: number): string {
  if (minor < 99_950) return String(Math.round(minor / 100));
  const tenthsOfThousand = Math.round(minor / 10_000);
  if (tenthsOfThousand < 10_000) return `${tenthsOfThousand / 10}k`;
  return `${Math.round(minor / 10_000_000) / 10}m`;
}
