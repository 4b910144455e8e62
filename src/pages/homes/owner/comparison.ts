/** Which companies' balances can be drawn beside each other, in which currency. */
import type { OwnerCompanyFacts } from '#core/homes/records';
import { fixedSlots, type Slot } from '#pages/charts/slots';
import type { Values } from '#shared/chart-series/cash';
import { unique } from '#shared/collections';
import type { CompanyKind } from '#shared/company-kind';
import { compareText } from '#shared/text';
import { isPresent } from '#shared/values';
import { type Change, cashTotals, changeWords, mainCurrency } from '../rules/cash';

/**
 * Counts entries of the longest series, not calendar days: days missing from it are not filled in,
 * and a shorter series is used whole.
 */
const WINDOW_DAYS = 30;

export interface ComparedCompany {
  mcId: number;
  label: string;
  slot: Slot;
  entityType: CompanyKind | null;
  /** Day by day in the shown currency; null when the company has no balance in it. */
  values: Values | null;
  /** Whether it has a balance in any currency. */
  hasBalance: boolean;
  /** The last that is known. */
  today: number | null;
  change: Change | null;
}

export interface Comparison {
  /** Those that can be shown, the main one first. */
  currencies: string[];
  /**
   * The wanted currency if some company has a line in it, otherwise the first of the currencies;
   * null when there are none.
   */
  ccy: string | null;
  days: string[];
  /** By name. */
  rows: ComparedCompany[];
}

type Company = Pick<OwnerCompanyFacts, 'mcId' | 'label' | 'cash' | 'extra'>;

/** Null while no company has a balance day by day. */
export function fleetCompare(companies: readonly Company[], wanted: string | null): Comparison | null {
  const series = companies.flatMap(({ extra }) => (extra?.series.days.length ? extra.series : []));
  // The series with the most days sets the axis for all, and between equally long ones the one
  // that ends later. Days that it lacks are not shown for the others either.
  const [longest] = series.toSorted(
    (one, other) => other.days.length - one.days.length || compareText(other.days.at(-1) ?? '', one.days.at(-1) ?? ''),
  );
  if (!longest) return null;
  const days = longest.days.slice(-WINDOW_DAYS);
  // Matches balances by date, not by position, as series may start on different days: [7, 8] for
  // the 16th and 17th becomes [null, 7, 8] on an axis from the 15th. A line of nothing but nulls
  // counts as no balance.
  const lineOf = ({ extra }: Company, currency: string): Values | null => {
    const balance = extra?.series.balance[currency];
    if (!balance) return null;
    const byDay = new Map(extra?.series.days.map((day, place) => [day, balance[place] ?? null]));
    const values = days.map((day) => byDay.get(day) ?? null);
    return values.some(isPresent) ? values : null;
  };

  const totals = cashTotals(companies.map(({ cash }) => cash));
  const held = unique(series.flatMap(({ balance }) => Object.keys(balance))).filter((currency) =>
    companies.some((company) => lineOf(company, currency)),
  );
  const sizes = Object.fromEntries(held.map((currency) => [currency, totals[currency] ?? 0]));
  const main = mainCurrency(sizes);
  const sizeOf = (currency: string) => Math.abs(sizes[currency] ?? 0);
  // The main currency leads whatever its size. The rest go by size without the sign, so a large
  // overdraft ranks as high as a large credit, and equal sizes go by code.
  const currencies = held.sort(
    (one, other) =>
      Number(other === main) - Number(one === main) || sizeOf(other) - sizeOf(one) || compareText(one, other),
  );
  const ccy = currencies.find((currency) => currency === wanted) ?? currencies[0] ?? null;

  const byLabel = companies.toSorted((one, other) => compareText(one.label, other.label));
  // Slots come from the whole list by name, before the currency plays a part, so switching
  // currency does not move a company to another slot.
  const slots = fixedSlots(byLabel.map(({ mcId }) => String(mcId)));
  const rows = byLabel.map((company): ComparedCompany => {
    const { mcId, label, extra } = company;
    const values = ccy === null ? null : lineOf(company, ccy);
    return {
      mcId,
      label,
      slot: slots.get(String(mcId)) ?? 'other',
      entityType: extra?.entityType ?? null,
      values,
      hasBalance: currencies.some((currency) => lineOf(company, currency)),
      today: values?.findLast(isPresent) ?? null,
      change: values && ccy !== null ? changeWords(values, ccy) : null,
    };
  });
  return { currencies, ccy, days, rows };
}
