/** The lines of the two yachts' plans. Aurelia's are cut to her books, so that her year shows every state of a line. */
import { lineBody } from '#shared/budget/plan/bodies';
import type { DriverComponent, LineBody, PlanBody } from '#shared/budget/plan/records';
import { range } from '#shared/collections';
import { TRADERS } from '../books/traders';

/**
 * `head` must be given even when it is null, so that leaving it out is a deliberate choice. A line
 * with a null head needs a name, which then serves for its id.
 */
export type DemoLine = Partial<LineBody> & Pick<LineBody, 'head'>;

/**
 * The plan and the market figures of its lines both name this set, so they change together.
 */
export const MARKET_SET = 'bm-2026.10';

/** What a 45 m yacht that charters in the Mediterranean typically spends, in thousands of euros. */
const TYPICAL: Record<string, number> = {
  ...{ P01: 800, P03: 160, P04: 80, P05: 40, P06: 90, P07: 30, P09: 255 },
  ...{ O01: 180, O02: 90, O03: 60, O06: 15, O07: 45, O08: 45, O10: 30 },
};

/**
 * Also the key under which the running year finds this line, so the name is shared rather than
 * typed twice.
 */
export const SHORE_POWER = 'Shore power & water';

/**
 * Rounds because a product of decimals can miss the whole cent: 1.1 * 100 is 110.00000000000001 in
 * floating point.
 */
const euros = (amount: number) => Math.round(amount * 100);

function yearly(amount: number, method: 'annual_spread' | 'monthly_fixed' = 'annual_spread'): Partial<LineBody> {
  return { method, annual_minor: euros(amount) };
}

/** The season runs from May to September. */
function seasonal(inSeason: number, otherwise: number): Partial<LineBody> {
  // The index starts at 0 for January, so 4 to 8 are May to September. With 55,000 and 42,000 the
  // year comes to 5 × 55,000 + 7 × 42,000 = 569,000.
  return {
    method: 'monthly',
    monthly_minor: range(12).map((index) => euros(index >= 4 && index <= 8 ? inSeason : otherwise)),
  };
}

/**
 * `amount` is due in each of the months and isn't divided among them: 62,000 in three months makes
 * 186,000. The day must exist in every month given.
 */
function dated(year: number, what: string, amount: number, day: number, months: number[]): Partial<LineBody> {
  const keyOf = (month: number) => `${year}-${String(month).padStart(2, '0')}`;
  return {
    method: 'dated',
    dated: months.map((month) => ({ month: keyOf(month), day, amount_minor: euros(amount), what })),
  };
}

/** The quantities come from the plan's use. */
function driven(...components: Omit<DriverComponent, 'qty'>[]): Partial<LineBody> {
  // The quantity starts at 0 as a placeholder. Each component's key must be a name in the plan's
  // `use`, such as `marina_nights`.
  return {
    method: 'driver',
    source: 'driver',
    driver: { components: components.map((each) => ({ ...each, qty: 0 })) },
  };
}

/**
 * Litres an hour, held in thousandths, at 1.52 a litre. For Aurelia, 220 engine hours at 180 and
 * 1,200 generator hours at 30 make 75,600 litres, or 114,912 euros. Hours under charter aren't
 * counted.
 */
function fuel(engineLitres: number, generatorLitres: number): Partial<LineBody> {
  const diesel = { rate_minor: 152, unit: 'L', rate_rule: 'latest' } as const;
  return driven(
    { key: 'engine_h_owner', factor_milli: engineLitres * 1000, ...diesel },
    { key: 'generator_h_owner', factor_milli: generatorLitres * 1000, ...diesel },
  );
}

/**
 * 1,500 basis points, so 15% of the yard work. Both yachts use this object, and Aurelia's own
 * match goes onto a copy.
 */
const REPAIRS: DemoLine = {
  head: 'O08',
  method: 'pct_of_lines',
  source: 'driver',
  pct: { heads: ['P09'], bp: 1500, inclusive: true },
};

function withMarket(line: DemoLine): DemoLine {
  // A line with no head, or with one that `TYPICAL` doesn't list, comes out as 0 and is returned
  // without market figures.
  const typical = (TYPICAL[line.head ?? ''] ?? 0) * 1000;
  if (typical === 0) return line;
  // From half the typical amount to 39/28 of it, the upper end rounded to whole hundreds: 800,000
  // gives 400,000 to 1,114,300.
  const band = { min_minor: euros(typical / 2), max_minor: euros(Math.round((typical * 39) / 2800) * 100) };
  // The first three parts repeat the band, use and programme in Aurelia's profile, and have to
  // change with them.
  const cell = `40-50|charter_and_owner|med_single|${line.head}`;
  return {
    ...line,
    market: { set: MARKET_SET, cell, typ_minor: euros(typical), ...band, tag: 'E', share_based: true },
  };
}

/** `level` scales the prices of another year. */
export function aureliaLines(year: number, level = 1): DemoLine[] {
  // Rounds to whole hundreds, so 37,200 at 1.04 becomes 38,700, while 900 at 0.95 stays 900. The
  // fuel, berth and provisions rates don't pass through it and are the same in every year.
  const at = (amount: number) => Math.round((amount * level) / 100) * 100;
  // Takes the name from the traders of the books, so that a payment there and its line here can't
  // drift apart in spelling.
  const paidTo = (trader: keyof typeof TRADERS) => ({ match: { counterparties: [TRADERS[trader].name] } });
  const lines: DemoLine[] = [
    { head: 'P01', source: 'payroll', ...seasonal(at(55_000), at(42_000)) },
    { head: 'P03', source: 'contract', ...dated(year, 'Hull and P&I premium', at(19_200), 12, [1, 4, 7, 10]) },
    { head: 'P04', source: 'contract', ...yearly(at(100_800), 'monthly_fixed') },
    { head: 'P05', source: 'job_plan', ...dated(year, 'Class and flag renewal', at(24_000), 31, [12]) },
    { head: 'P06', source: 'contract', ...paidTo('marina'), ...seasonal(at(14_200), at(8_300)) },
    { head: 'P07', ...paidTo('telecom'), ...yearly(at(37_200), 'monthly_fixed') },
    { head: 'P08', ...yearly(0, 'monthly_fixed') },
    { head: 'P09', ...dated(year, 'Yard work', at(62_000), 18, [2, 3, 11]) },
    { head: 'P10', name: 'Yard period: stabilisers', match: { keywords: ['stabiliser'] }, ...yearly(at(15_000)) },
    { head: 'O01', ...paidTo('fuel'), ...fuel(180, 30) },
    { head: 'O02', ...paidTo('agent'), ...driven({ key: 'marina_nights', rate_minor: euros(450), rate_rule: 'plan' }) },
    {
      head: 'O03',
      ...paidTo('provisions'),
      ...driven({ key: 'owner_guest_days', rate_minor: euros(210), rate_rule: 'plan' }),
    },
    { head: 'O04', match: { categories: ['Food & dining'] }, ...yearly(at(1_100)) },
    { head: 'O06', match: { categories: ['Shopping & retail'] }, ...yearly(at(2_700)) },
    { head: 'O07', ...paidTo('chandler'), ...yearly(at(31_000)) },
    { ...REPAIRS, match: { keywords: ['teak'] } },
    { head: 'O10', ...yearly(at(900)) },
    { head: null, name: SHORE_POWER, bucket: 'operational', ...yearly(at(4_000)) },
    { head: null, name: 'Chart software', bucket: 'planned', match: { categories: ['Subscriptions & software'] } },
  ];
  return lines.map(withMarket);
}

/**
 * Takes no level and adds no market figures, since the typical amounts above are for a larger
 * yacht that charters.
 */
export function boreasLines(year: number): DemoLine[] {
  return [
    { head: 'P01', source: 'payroll', ...yearly(228_000, 'monthly_fixed') },
    { head: 'P04', source: 'contract', ...yearly(51_000, 'monthly_fixed') },
    { head: 'P06', source: 'contract', ...dated(year, 'Berth, one quarter', 12_000, 8, [1, 4, 7, 10]) },
    { head: 'P09', ...yearly(68_000) },
    { head: 'O01', ...fuel(90, 12) },
    { head: 'O03', ...driven({ key: 'owner_guest_days', rate_minor: euros(180), rate_rule: 'blend' }) },
    { head: 'O07', ...yearly(18_000) },
    REPAIRS,
    { head: 'O10', ...yearly(12_000) },
  ];
}

/**
 * Year and kind come from the plan's own body, so a line can't disagree with the plan it belongs
 * to.
 */
export function bodyOf(extra: DemoLine, plan: string, { fiscal_year, kind }: PlanBody): LineBody {
  return lineBody({ plan, fiscal_year, kind, head: extra.head, extra });
}
