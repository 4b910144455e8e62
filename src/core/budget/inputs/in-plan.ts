import { exchange } from '#core/store/exchange-rates';
import type { MoneyItem } from '#shared/budget/report/records';

/** Brings money into the plan's currency at the rate of its day. Without a rate it keeps its own amount, and says so. */
export function inPlan(
  item: MoneyItem,
  ownCurrency: string | null,
  planCurrency: string,
  rateDay = item.date,
): MoneyItem {
  const currency = (ownCurrency || planCurrency).toUpperCase();
  if (currency === planCurrency.toUpperCase()) return item;
  const original = { minor: item.amount_minor, currency };
  const converted = exchange(item.amount_minor, currency, planCurrency, rateDay);
  return converted === null ? { ...item, original, unconverted: true } : { ...item, original, amount_minor: converted };
}
