/** How a line is budgeted: facts that travel with the report, and the sentence that any surface makes of them. */
import { rhu } from '#shared/budget/engine/exact';
import { sumBy } from '#shared/collections';
import { compareText, joinPresent } from '#shared/text';
import { isPositiveInteger, type JsonRecord, list, oneOf, record, records, text, textOrNull } from '#shared/values';
import { headName, keyWords, say, word } from './fill';
import { int } from './formats';

/** The sources that the sentence names. */
export const HOW_FROM = ['payroll', 'contract', 'job_plan', 'last12', 'last_year', 'market'] as const;

/**
 * One quantity that a driver line multiplies out: `qty` × `factor_milli` / 1000 × `rate_minor`.
 * The numbers are whole, which the BigInt sum of litres relies on.
 */
export interface ComponentFacts {
  key: string;
  sub: string | null;
  /** "L" for litres. */
  unit: string | null;
  qty: number;
  /**
   * Thousandths, so 45,200 is 45.2. A value of 1000 means a factor of one, which the sentence
   * leaves out.
   */
  factor_milli: number;
  rate_minor: number;
  rate_rule: string;
  /** The last bunker price, for a component that follows it. */
  latest_rate_minor: number | null;
}

/**
 * The `kind` picks the wording: outside `driver`, `pct_of_lines` and `dated` it is itself the key
 * under `how.` in the table, so a new kind needs an entry there.
 */
type MethodFacts =
  | { kind: 'spread' | 'paid_monthly' | 'monthly' | 'monthly_move' }
  | { kind: 'driver'; components: ComponentFacts[] }
  | { kind: 'pct_of_lines'; pct: { bp: number; heads: string[]; names: string[]; inclusive: boolean } }
  | { kind: 'monthly_fixed' | 'reserve'; per_month_minor: number }
  | { kind: 'dated'; items: { month: string; what: string | null; amount_minor: number }[] }
  | { kind: 'renewal'; month: number };

export type HowFacts = MethodFacts & {
  /**
   * Null for a source outside HOW_FROM; the sentence then starts with the method.
   */
  from: (typeof HOW_FROM)[number] | null;
  /** The year of the outturn, when the figure comes from one. */
  fiscal_year?: number;
  annual_minor: number;
};

/** Minor units by "YYYY-MM". */
type PaidByMonth = Readonly<Record<string, number>>;

/**
 * Fewer equal payments than this leave the line "spread", as five could still be chance.
 */
const LEAST_MONTHLY_PAYMENTS = 6;

/** `names` holds the plan's own line name of each head. Bodies come from other devices, so no field is trusted. */
export function howFacts(
  lineBody: object,
  planBody: object | null,
  fiscalYear: number,
  paidByMonth: PaidByMonth = {},
  names: object | null = null,
): HowFacts {
  const line = record(lineBody);
  const from = oneOf(line.source, HOW_FROM);
  const months = list(line.monthly_minor);
  // Months outrank a stored annual figure, which counts only when the list is missing or empty.
  const annual = months.length > 0 ? sumBy(months, int) : int(line.annual_minor);
  // Payments are consulted only when the method has no facts of its own, so a monthly or dated
  // line is never reread as a renewal.
  return {
    ...(methodFacts(line, record(planBody), annual, names) ?? paymentPattern(paidByMonth, annual)),
    from,
    ...(from === 'last_year' && { fiscal_year: fiscalYear - 1 }),
    annual_minor: annual,
  };
}

/** Null for a line that is only spread over the year. */
function methodFacts(line: JsonRecord, plan: JsonRecord, annual: number, names: object | null): MethodFacts | null {
  // A body without a method counts as monthly.
  const kind = text(line.method ?? 'monthly');
  switch (kind) {
    case 'driver':
      return { kind, components: componentsOf(line).map((component) => componentFacts(component, plan)) };
    case 'pct_of_lines': {
      const pct = record(line.pct);
      const heads = list(pct.heads).map(text);
      return {
        kind,
        pct: {
          bp: int(pct.bp),
          heads,
          names: heads.map((head) => headName(head, names)),
          inclusive: pct.inclusive === true,
        },
      };
    }
    case 'monthly_fixed':
    case 'reserve':
      return { kind, per_month_minor: rhu(annual, 12) };
    case 'monthly':
      return { kind: line.source === 'move' ? 'monthly_move' : kind };
    case 'dated': {
      // An item without a month in text is dropped, while one without an amount stays and counts
      // as 0.
      const items = records(line.dated).flatMap(({ month, what, amount_minor }) =>
        typeof month === 'string' ? { month, what: textOrNull(what), amount_minor: int(amount_minor) } : [],
      );
      return { kind, items };
    }
    // Any other method, such as `annual_spread`, ends here and is described by its payments.
    default:
      return null;
  }
}

export function componentsOf(line: JsonRecord): JsonRecord[] {
  return records(record(line.driver).components);
}

export function componentFacts(component: JsonRecord, plan: JsonRecord = {}): ComponentFacts {
  // A missing rule means the plan's own rate. The latest price is kept only under the rule
  // "latest" and when it is a positive whole number, so null also covers a plan without one.
  const rule = text(component.rate_rule ?? 'plan');
  const latest = record(plan.use).fuel_minor_per_l;
  return {
    key: text(component.key),
    sub: textOrNull(component.sub) || null,
    unit: textOrNull(component.unit),
    qty: int(component.qty),
    factor_milli: int(component.factor_milli ?? 1000),
    rate_minor: int(component.rate_minor),
    rate_rule: rule,
    latest_rate_minor: rule === 'latest' && isPositiveInteger(latest) ? latest : null,
  };
}

/** What the payments so far tell of a spread line: one large one is a renewal, many of a size are instalments. */
function paymentPattern(paidByMonth: PaidByMonth, annual: number): MethodFacts {
  // Zero and negative months do not count as payments. Sorting by "YYYY-MM" puts them in order of
  // time, whatever the order of the keys.
  const payments = Object.entries(paidByMonth)
    .filter(([, minor]) => minor > 0)
    .sort(([a], [b]) => compareText(a, b));
  const [earliest] = payments;
  if (!earliest) return { kind: 'spread' };
  const [month, first] = earliest;
  // A single payment of at least half the year is a renewal: 60,000 of 120,000 qualifies, 59,999
  // does not. Without the check on `annual`, a line with no yearly figure would turn any payment
  // into one.
  if (payments.length === 1 && annual > 0 && 2 * first >= annual)
    return { kind: 'renewal', month: int(month.slice(5, 7)) };
  // One percent of the first payment, but no less than 100 minor units: 50,000 allows 500 either
  // way, 2,000 still allows 100. Each payment is measured against the earliest, not against its
  // neighbour.
  const tolerance = Math.max(100, Math.floor(first / 100));
  const alike = payments.every(([, minor]) => Math.abs(minor - first) <= tolerance);
  return { kind: alike && payments.length >= LEAST_MONTHLY_PAYMENTS ? 'paid_monthly' : 'spread' };
}

/** Where the figure comes from, then how it is spread. */
export function how(facts: HowFacts, currency = 'EUR'): string {
  const source = facts.from && say(`how.from.${facts.from}`, facts, currency);
  // A null source drops out together with its joining mark.
  return joinPresent([source, method(facts, currency)], word('how.join'));
}

export function method(facts: HowFacts, currency = 'EUR'): string {
  switch (facts.kind) {
    case 'driver':
      return driverWords(facts.components, currency);
    case 'pct_of_lines': {
      const { bp, names, inclusive } = facts.pct;
      const path = inclusive ? 'how.pct_of_lines_inclusive' : 'how.pct_of_lines';
      return say(path, { bp, names: names.join(word('how.names_join')) }, currency);
    }
    case 'dated': {
      const items = facts.items.map((item) => say('how.dated_item', item, currency));
      return say('how.dated', { items: items.join(word('how.dated_join')) }, currency);
    }
    default:
      // These kinds need no preparation: the template takes its values straight from the facts.
      return say(`how.${facts.kind}`, facts, currency);
  }
}

export function driverWords(components: readonly ComponentFacts[], currency = 'EUR'): string {
  if (components.length === 0) return word('how.driver.none');
  const litres = components.filter((component) => component.unit === 'L');
  const others = components.filter((component) => component.unit !== 'L');
  // Fuel comes first wherever it stands in the list, and the rest keep their order. Without fuel
  // the first figure is null and is left out.
  const figures = [bunkerWords(litres, currency), ...others.map((component) => componentWords(component, currency))];
  return joinPresent(figures, word('how.driver.join'));
}

/** Everything that burns fuel is one figure, at the rate of the first. */
function bunkerWords(components: readonly ComponentFacts[], currency: string): string | null {
  const [first] = components;
  if (!first) return null;
  // BigInt keeps the sum exact beyond what a number can hold. Quantity times thousandths gives
  // thousandths of a litre, so 333 × 1,500 is 499,500, written as 500 L.
  const millilitres = components.reduce(
    (total, { qty, factor_milli }) => total + BigInt(qty) * BigInt(factor_milli),
    0n,
  );
  const parts = components.map((component) => say('how.driver.litres_part', inWords(component)));
  // The latest price is told only when it differs from the budgeted one; naming the same price
  // twice would add nothing.
  const repriced = Boolean(first.latest_rate_minor) && first.latest_rate_minor !== first.rate_minor;
  const facts = { ...first, litres: rhu(millilitres, 1000), parts: parts.join(word('how.driver.join')) };
  return say(repriced ? 'how.driver.litres_latest' : 'how.driver.litres', facts, currency);
}

function componentWords(component: ComponentFacts, currency: string): string {
  const words = say(`how.driver.${componentRule(component)}`, inWords(component), currency);
  // A sub goes in front as a label: "food: 150 guest-days × €250".
  return component.sub ? say('how.driver.sub', { sub: component.sub, text: words }) : words;
}

function componentRule({ key, qty, factor_milli }: ComponentFacts) {
  // A base counted more than once falls through to the general wording, which shows its quantity.
  if (key === 'base' && qty === 1) return 'base';
  // A rate for the whole night counts no metres.
  if (key === 'marina_nights' && factor_milli !== 1000) return 'marina';
  return factor_milli === 1000 ? 'plain' : 'factor';
}

function inWords(component: ComponentFacts): ComponentFacts {
  // Replaces the key by its words in a copy. Call it after `componentRule`, which compares the raw
  // keys.
  return { ...component, key: keyWords(component.key) };
}
