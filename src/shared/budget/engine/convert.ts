import { currencyDecimals } from '#shared/money';
import { dayOf, isoOf } from './calendar';
import { big, q } from './exact';

/** By day, then by currency: how many units one euro buys, as a decimal text. */
export type RateTables = Readonly<Record<string, Readonly<Record<string, string>>>>;

export type Conversion =
  | { amount_minor: number; rate_date: string | null; unconverted: false }
  | { amount_minor: null; rate_date: null; unconverted: true };

/** No rates are published on weekends and holidays. */
export const RATE_LOOKBACK_DAYS = 7;

/** What a bill comes to in its currency's smallest unit. The bill itself counts hundredths, whatever the currency. */
export function billMinor(hundredths: number, currency: string): number {
  return Math.round((hundredths * 10 ** currencyDecimals(currency)) / 100);
}

/** At the reference rates of the day, or of the nearest earlier day that has both. */
export function convert(
  amountMinor: number,
  currency: string,
  planCurrency: string,
  on: string,
  tables: RateTables = {},
): Conversion {
  if (currency === planCurrency) return { amount_minor: amountMinor, rate_date: null, unconverted: false };

  const day = dayOf(on);
  for (let back = 0; back <= RATE_LOOKBACK_DAYS; back++) {
    const rateDate = isoOf(day - back);
    const table = tables[rateDate];
    if (!table) continue;
    const sourceRate = currency === 'EUR' ? 1 : table[currency];
    const planRate = planCurrency === 'EUR' ? 1 : table[planCurrency];
    if (sourceRate == null || planRate == null) continue;

    const units = q(big(amountMinor)).div(10 ** currencyDecimals(currency));
    const planUnits = units.mul(planRate).div(sourceRate);
    return {
      amount_minor: planUnits.mul(10 ** currencyDecimals(planCurrency)).rhu(),
      rate_date: rateDate,
      unconverted: false,
    };
  }
  return { amount_minor: null, rate_date: null, unconverted: true };
}
