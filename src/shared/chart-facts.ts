/** One bank connection of a company, as the charts know it. */
export type ChartBank = {
  /** The managed-client id as text. */
  key: string;
  name: string;
  /** The day of its earliest stored transaction that moved money. */
  historyFrom: string | null;
  /** Today's balance per currency, summed over its accounts. */
  balances: Record<string, number>;
};

/** What moved on one day (`d`) at one bank (`b`) in one currency (`c`). */
export type ChartDay = {
  d: string;
  b: string;
  c: string;
  /** The change of the balance: own transfers and exchanges count here, but not in `in` and `out`. */
  net: number;
  in: number;
  out: number;
};

/** The amount (`a`) and the number of payments (`n`) of one category (`k`) on a day, at a bank, in a currency. */
export type ChartSpend = { d: string; b: string; c: string; k: string; a: number; n: number };

/** All that the money charts of one company are drawn from. Amounts are in major units. */
export type ChartFacts = {
  today: string;
  /** The first day that `days` and `spend` cover. */
  from: string;
  banks: ChartBank[];
  days: ChartDay[];
  spend: ChartSpend[];
};
