/*
 * Answers how far a country lets a company deduct the input VAT on a restricted kind of expense,
 * and names the provision. `deductionRule` looks the country and category up in one table, whose
 * entries are either finished rules or functions that still need the company's activity. Where the
 * table has no entry, a general rule answers from the directive, so a caller gets a rule in either
 * case. No amounts are worked out here: a partial rule only states its percentage.
 */
import { isOneOf } from '#shared/values';
import type { Activity } from './activities';
import { C } from './citations';
import type { CountryInput } from './countries';
import { vatCountryOf } from './territories';

/** The kinds of expense on which some country blocks or cuts the deduction of input VAT. */
export type RestrictedCategory =
  | 'tobacco_alcohol'
  | 'entertainment'
  | 'restaurant'
  | 'gift'
  | 'passenger_car'
  | 'car_hire'
  | 'car_fuel'
  | 'road_use'
  | 'pleasure_craft'
  | 'accommodation'
  | 'passenger_transport';

/**
 * `pct` exists on a partial rule only, so code must check `deductible` before reading it.
 * `unknown` is an answer of its own and not an error: the outcome hangs on facts that the rule
 * does not have, such as whether an Italian gift stays within €50 a unit.
 */
export type DeductionRule = {
  /** When the rule applies or what it covers. It is shown to the person and never changes the answer. */
  condition?: string;
  /**
   * A plain string, often of national law, and not a `Citation` object. That is why the fallback
   * passes the `ref` of its entries in `C`.
   */
  citation: string;
} & ({ deductible: 'full' | 'none' | 'unknown' } | { deductible: 'partial'; pct: number });

/**
 * What a rule may depend on besides country and expense. A missing activity and a null one count
 * alike: neither lifts a block.
 */
export interface ActivityContext {
  activity?: Activity | null;
}

/**
 * The function form is for answers that differ between companies. The table is built when the
 * module loads, before any company is known, so such an entry waits for the context of each
 * lookup.
 */
type TableEntry = DeductionRule | ((context: ActivityContext) => DeductionRule);

/**
 * Fixes the answer first and returns a maker that takes the citation and then, if there is one,
 * the condition. Partial rules have a maker of their own, because they must also carry a
 * percentage.
 */
function ruleOf(deductible: 'full' | 'none' | 'unknown') {
  // Spreading an undefined condition adds nothing, so `full('UStG § 15')` gives just `deductible`
  // and `citation`, with no empty `condition` key.
  return (citation: string, condition?: string): DeductionRule => ({
    deductible,
    ...(condition && { condition }),
    citation,
  });
}

const full = ruleOf('full');
const none = ruleOf('none');
const unknown = ruleOf('unknown');

/**
 * `pct` is the share that may be deducted, in whole percents and not as a fraction: 80 for French
 * car fuel leaves 20% of the VAT undeducted. The percentage comes first here, ahead of the
 * citation.
 */
function partial(pct: number, citation: string, condition?: string): DeductionRule {
  return { deductible: 'partial', pct, ...(condition && { condition }), citation };
}

/** A block on pleasure craft does not touch a company whose business is chartering them. */
function charterOr(rule: DeductionRule, context: ActivityContext): DeductionRule {
  // Only this one activity lifts the block. A company recorded as `mixed`, or with no activity at
  // all, keeps the rule as it was passed in.
  if (context.activity !== 'commercial_charter') return rule;
  // The citation stays, since the same provision holds both the block and its exception, but the
  // condition is replaced. For Malta, a charter company thus gets `full` under the Tenth Schedule,
  // and a holding company gets `none` under the same reference.
  return full(rule.citation, 'Used for chartering (the business’s taxed activity).');
}

/**
 * Shown as a condition only. The Italian and French rules that use it answer `none` even for a
 * company that carries passengers, so a person has to judge the exception.
 */
const CARRIES_PASSENGERS = 'Taxis included — unless the business itself carries passengers.';

/**
 * Shared by the Maltese rows except gifts, which rest on the Second Schedule.
 */
const MALTA_BLOCKED = 'VAT Act (Cap. 406) Tenth Schedule Part B';

/** Of passenger cars alone: Council Implementing Decision (EU) 2018/1994. */
const CROATIA_HALVED = 'Zakon o PDV-u čl. 61 st. 2 (50%)';

const GREECE_BLOCKED = 'Κώδικας ΦΠΑ (ν. 5144/2024) art. 30';
const STAFF_IN_GREECE = 'Food, lodging and travel of staff and representatives.';

/**
 * By country code, then by kind of expense. A gap does not mean that the VAT is deductible:
 * `unlisted` decides, and for most kinds it answers `unknown`. Portugal lists travel and road use
 * only, so a Portuguese restaurant bill comes out as `unknown`. Add a row only where the national
 * rule is known, and keep the keys in the form that `vatCountryOf` returns.
 */
const DEDUCTION: Readonly<Record<string, Partial<Record<RestrictedCategory, TableEntry>>>> = {
  MT: {
    tobacco_alcohol: none(MALTA_BLOCKED, 'Unless bought for resale or used in supplying catering.'),
    entertainment: none(MALTA_BLOCKED, 'Entertainment, amusement and hospitality.'),
    restaurant: none(MALTA_BLOCKED, 'Hospitality, including food and drink — unless supplied on in the business.'),
    gift: unknown(
      'VAT Act (Cap. 406) Second Schedule',
      'Gifts of goods are treated as supplies; small business gifts are excluded.',
    ),
    passenger_car: none(MALTA_BLOCKED, 'Unless used for resale, hire, driving instruction or as a taxi.'),
    car_hire: none(MALTA_BLOCKED, 'Hire of motor cars, with the same exceptions.'),
    car_fuel: none(MALTA_BLOCKED, 'Fuel for motor cars whose VAT is blocked.'),
    // A function, since the answer turns on the activity. Of the exceptions in the condition, only
    // chartering changes the answer; resale and hire are left for the person to read.
    pleasure_craft: (context) =>
      charterOr(
        none(MALTA_BLOCKED, 'Pleasure boats and yachts — unless used for chartering, resale or hire.'),
        context,
      ),
    accommodation: unknown(MALTA_BLOCKED, 'Malta blocks hospitality — check whether this accommodation is covered.'),
  },
  HR: {
    entertainment: none('Zakon o PDV-u čl. 61 st. 1', 'Representation costs (entertaining business partners).'),
    gift: none('Zakon o PDV-u čl. 61 st. 1', 'Gifts are representation.'),
    restaurant: unknown(
      'Zakon o PDV-u čl. 61 st. 1',
      'Not deductible when it is representation (entertaining business partners); deductible for the business’s own use.',
    ),
    accommodation: full('Zakon o PDV-u čl. 57'),
    passenger_car: partial(50, CROATIA_HALVED, 'Unless used for resale, hire or passenger transport.'),
    car_hire: partial(50, CROATIA_HALVED),
    car_fuel: partial(50, CROATIA_HALVED),
    road_use: partial(50, CROATIA_HALVED),
    pleasure_craft: full('Zakon o PDV-u čl. 61 st. 2', 'The limit of 50% is for passenger cars only.'),
    tobacco_alcohol: unknown('Zakon o PDV-u čl. 61 st. 1', 'Not deductible when it is representation.'),
  },
  IT: {
    restaurant: full('DPR 633/72 art. 19-bis1 (since 2008)', 'When inherent to the business.'),
    accommodation: full('DPR 633/72 art. 19-bis1 (since 2008)', 'When inherent to the business.'),
    entertainment: none('DPR 633/72 art. 19-bis1(1)(h)', 'Spese di rappresentanza.'),
    gift: unknown('DPR 633/72 art. 19-bis1(1)(h)', 'Deductible only for gifts of a unit value up to €50.'),
    passenger_car: partial(40, 'DPR 633/72 art. 19-bis1(1)(c)', 'Unless used exclusively in the business (e.g. hire).'),
    car_hire: partial(40, 'DPR 633/72 art. 19-bis1(1)(c)'),
    car_fuel: partial(40, 'DPR 633/72 art. 19-bis1(1)(d)'),
    road_use: partial(40, 'DPR 633/72 art. 19-bis1(1)(d)'),
    passenger_transport: none('DPR 633/72 art. 19-bis1(1)(e)', CARRIES_PASSENGERS),
  },
  FR: {
    tobacco_alcohol: full('CGI ann. II art. 206', 'When incurred for the business.'),
    accommodation: none(
      'CGI ann. II art. 206 IV-2-1°',
      'Accommodation of managers and staff; deductible for third parties.',
    ),
    restaurant: full('CGI ann. II art. 206 (since 2007)', 'When incurred for the business.'),
    gift: unknown(
      'CGI ann. II art. 206 IV-2-3°; art. 28-00 A ann. IV',
      'Deductible only for gifts up to €73 incl. VAT per recipient per year.',
    ),
    passenger_car: none(
      'CGI ann. II art. 206 IV-2-6°',
      'Vehicles designed to carry people — unless resale, hire or driving instruction.',
    ),
    car_hire: none('CGI ann. II art. 206 IV-2-6°'),
    car_fuel: partial(80, 'CGI art. 298-4 D'),
    passenger_transport: none('CGI ann. II art. 206 IV-2-5°', CARRIES_PASSENGERS),
  },
  ES: {
    restaurant: unknown(
      'Ley 37/1992 art. 96.Uno.5º',
      'Deductible only when a deductible business expense for corporate income tax.',
    ),
    accommodation: unknown(
      'Ley 37/1992 art. 96.Uno.5º',
      'Deductible only when a deductible business expense for corporate income tax.',
    ),
    entertainment: none('Ley 37/1992 art. 96.Uno.5º', 'Hospitality towards clients, employees or third parties.'),
    gift: none('Ley 37/1992 art. 96.Uno.5º', 'Goods given to clients or third parties.'),
    tobacco_alcohol: none('Ley 37/1992 art. 96.Uno.2º–3º'),
    passenger_car: partial(50, 'Ley 37/1992 art. 95.Tres.2ª', 'Presumed 50% business use, unless more is proven.'),
    car_hire: partial(50, 'Ley 37/1992 art. 95.Tres.2ª'),
    car_fuel: partial(50, 'Ley 37/1992 art. 95.Tres.2ª'),
    road_use: partial(50, 'Ley 37/1992 art. 95.Cuatro'),
  },
  GR: {
    tobacco_alcohol: none(GREECE_BLOCKED),
    entertainment: none(GREECE_BLOCKED, 'Hospitality and entertainment.'),
    restaurant: none(GREECE_BLOCKED, STAFF_IN_GREECE),
    accommodation: none(GREECE_BLOCKED, STAFF_IN_GREECE),
    passenger_transport: none(GREECE_BLOCKED, STAFF_IN_GREECE),
    passenger_car: none(GREECE_BLOCKED, 'Passenger cars up to 9 seats — unless resale or hire.'),
    road_use: none(GREECE_BLOCKED, 'Running costs of passenger cars.'),
  },
  DE: {
    restaurant: full(
      'UStG § 15 Abs. 1a; EStG § 4 Abs. 5 Nr. 2',
      'Business entertainment that is appropriate and documented (VAT in full; income tax 70%).',
    ),
    accommodation: full('UStG § 15'),
    gift: unknown(
      'UStG § 15 Abs. 1a; EStG § 4 Abs. 5 Nr. 1',
      'Deductible only for gifts up to €50 per recipient per year.',
    ),
    passenger_car: full('UStG § 15; § 3 Abs. 9a', 'Private use is then taxed as a supply.'),
    car_hire: full('UStG § 15'),
    car_fuel: full('UStG § 15'),
    // As in Malta, chartering turns the block into a full deduction; without it, the upkeep of a
    // yacht is blocked along with the yacht.
    pleasure_craft: (context) =>
      charterOr(
        none(
          'UStG § 15 Abs. 1a; EStG § 4 Abs. 5 Nr. 4',
          'Sailing and motor yachts and their upkeep — unless chartering is the business.',
        ),
        context,
      ),
  },
  NL: {
    restaurant: none(
      'Wet OB art. 15 lid 5; Besluit uitsluiting aftrek',
      'Food and drink consumed in hospitality establishments.',
    ),
    accommodation: full('Wet OB art. 15'),
    gift: unknown('Besluit uitsluiting aftrek art. 1', 'Not deductible above €227 per recipient per year.'),
    entertainment: unknown('Besluit uitsluiting aftrek art. 1', 'Not deductible above €227 per recipient per year.'),
    passenger_car: full('Wet OB art. 15', 'Private use is corrected yearly.'),
  },
  PT: {
    passenger_transport: none('CIVA art. 21(1)(c)', 'Travel of the business and its staff, tolls included.'),
    road_use: none('CIVA art. 21(1)(c)', 'Travel of the business and its staff, tolls included.'),
  },
  CY: {
    entertainment: none('VAT Law 95(I)/2000 Fourth Schedule', 'Entertainment of persons other than employees.'),
    passenger_car: none('VAT Law 95(I)/2000 Fourth Schedule', 'Saloon cars — unless resale or hire.'),
  },
  GB: {
    entertainment: none('VAT (Input Tax) Order 1992 art. 5', 'Business entertainment of non-employees.'),
    passenger_car: none('VAT (Input Tax) Order 1992 art. 7', 'Cars available for private use.'),
    car_hire: partial(
      50,
      'VAT (Input Tax) Order 1992 art. 7(2E)',
      'Lease or hire of a car with private use; a short hire for a business purpose is deductible in full.',
    ),
    accommodation: full('VATA 1994 s. 24', 'Staff on business travel.'),
    restaurant: unknown(
      'VAT (Input Tax) Order 1992 art. 5',
      'Staff subsistence is deductible; entertaining others is not.',
    ),
  },
  CH: {
    restaurant: full('MWSTG art. 28', 'When incurred for the business.'),
    accommodation: full('MWSTG art. 28'),
    entertainment: full('MWSTG art. 28', 'When incurred for the business.'),
    gift: full('MWSTG art. 31 Abs. 2 lit. a', 'Gifts up to CHF 500 per recipient per year.'),
    passenger_car: full('MWSTG art. 28', 'Private use is then taxed.'),
    car_hire: full('MWSTG art. 28'),
    car_fuel: full('MWSTG art. 28'),
  },
};

/** Only the countries in the table restrict travel. On any other expense, no rule means no answer. */
function unlisted(category: RestrictedCategory): DeductionRule {
  // For Belgium, which has no row, road use gives `full` under art. 168, while a restaurant gives
  // `unknown` under art. 176, because member states may exclude such expenses by national law.
  return isOneOf(category, ['passenger_transport', 'road_use']) ? full(C.art168.ref) : unknown(C.art176.ref);
}

/** What a country allows on a restricted expense. */
export function deductionRule(
  country: CountryInput,
  category: RestrictedCategory,
  context: ActivityContext = {},
): DeductionRule {
  // A country that cannot be placed finds no row and takes the same path as one without rules, so
  // it raises no error: travel comes out as `full`, a gift as `unknown`.
  const entry = DEDUCTION[vatCountryOf(country) ?? '']?.[category] ?? unlisted(category);
  // Without a context the activity is undefined, so a block on pleasure craft stands. A fixed
  // entry is handed out as the table's own object, the same one on each call, so callers must not
  // change it.
  return typeof entry === 'function' ? entry(context) : entry;
}
