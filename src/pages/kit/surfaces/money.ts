import { currencyDecimals, formatNumber } from '#shared/money';

/** The largest amount that can be typed, in minor units. */
const MAX_MINOR = 10 ** 13;

/**
 * An amount as a person types it ("1,234.5", "12,5", "1 000") in minor units; null unless it is above zero.
 * @public For cash.
 */
export function typedMinor(text: string, currency: string): number | null {
  const decimals = currencyDecimals(currency);
  const compact = text.replace(/[\s'’_]/g, '');
  // Nobody groups thousands after a bare zero: "0,500" is a half, and must never be read as five hundred.
  const ungrouped = compact.startsWith('0,') ? compact : compact.replace(/,(?=\d{3}(?:\D|$))/g, '');
  const [, whole, fraction = ''] = /^(\d{1,13})(?:\.(\d+))?$/.exec(ungrouped.replace(',', '.')) ?? [];
  if (whole === undefined || fraction.length > decimals) return null;
  const minor = Number(whole + fraction.padEnd(decimals, '0'));
  return minor > 0 && minor <= MAX_MINOR ? minor : null;
}

/** Minor units in three parts that join to −€1,234.50, so that the cents can be set smaller. @public For cash. */
export function moneyParts(minor: number, currency: string): { sign: string; whole: string; cents: string } {
  const decimals = currencyDecimals(currency);
  const scale = 10 ** decimals;
  const size = Math.abs(minor);
  return {
    sign: minor < 0 ? '−' : '',
    whole: wholeUnits(Math.floor(size / scale), currency),
    cents: decimals === 0 ? '' : `.${String(size % scale).padStart(decimals, '0')}`,
  };
}

function wholeUnits(units: number, currency: string): string {
  if (!/^[a-z]{3}$/i.test(currency)) return `${currency} ${formatNumber(units, 0)}`;
  return units.toLocaleString('en-GB', { style: 'currency', currency, maximumFractionDigits: 0 });
}
