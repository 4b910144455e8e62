import { currencyDecimals } from '#shared/money';
import { inAnyCurrency, MINUS } from '#shared/written-money';

/** Minor units in three parts that join to −€1,234.50, so that the cents can be set smaller. */
export function moneyParts(minor: number, currency: string): { sign: string; whole: string; cents: string } {
  const decimals = currencyDecimals(currency);
  const scale = 10 ** decimals;
  const size = Math.abs(minor);
  return {
    sign: minor < 0 ? MINUS : '',
    whole: inAnyCurrency(Math.floor(size / scale), currency, 0),
    cents: decimals === 0 ? '' : `.${String(size % scale).padStart(decimals, '0')}`,
  };
}

export function cashMoney(minor: number, currency: string): string {
  const { sign, whole, cents } = moneyParts(minor, currency);
  return `${sign}${whole}${cents}`;
}
