import { currencyDecimals } from '#shared/money';
import { dayOf, isoOf } from './calendar';
import { big, type Q, q } from './exact';

/** By day, then by currency: how many units one euro buys, as a decimal text. */
export type RateTables = Readonly<Record<string, Readonly<Record<string, string>>>>;

export type Conversion =
  | { amount_minor: number; rate_date: string | null; unconverted: false }
  | { amount_minor: null; rate_date: null; unconverted: true };

/** Hundredths in another currency, at the rate of a day; null without a rate. */
export type Exchange = (minor: number, from: string, to: string, day: string) => number | null;

/** No rates are published on weekends and holidays. */
export const RATE_LOOKBACK_DAYS = 7;

/**
 * At the reference rates of the day, or of the nearest earlier day that has both. Each amount is in its currency's smallest
 * unit.
 */
export function convert(
  amountMinor: number,
  currency: string,
  planCurrency: string,
  on: string,
  tables: RateTables = {},
): Conversion {
  const shift = q(10 ** currencyDecimals(planCurrency)).div(10 ** currencyDecimals(currency));
  return exchanged(amountMinor, shift, currency, planCurrency, on, tables);
}

/** As `convert`, from hundredths to hundredths: budgets, bills and orders count them in every currency. */
export function convertHundredths(
  hundredths: number,
  currency: string,
  planCurrency: string,
  on: string,
  tables: RateTables = {},
): Conversion {
  return exchanged(hundredths, q(1), currency, planCurrency, on, tables);
}

/** `shift` is how many units of the answer make up one of the amount's own, at par. */
function exchanged(
  amount: number,
  shift: Q,
  currency: string,
  planCurrency: string,
  on: string,
  tables: RateTables,
): Conversion {
  if (currency === planCurrency) return { amount_minor: amount, rate_date: null, unconverted: false };

  const day = dayOf(on);
  for (let back = 0; back <= RATE_LOOKBACK_DAYS; back++) {
    const rateDate = isoOf(day - back);
    const table = tables[rateDate];
    if (!table) continue;
    const sourceRate = currency === 'EUR' ? 1 : table[currency];
    const planRate = planCurrency === 'EUR' ? 1 : table[planCurrency];
    if (sourceRate == null || planRate == null) continue;

    const converted = q(big(amount)).mul(shift).mul(planRate).div(sourceRate);
    return { amount_minor: converted.rhu(), rate_date: rateDate, unconverted: false };
  }
  return { amount_minor: null, rate_date: null, unconverted: true };
}
