/** Turns the heads whose cost follows the yacht's use into quantities and rates. Last year's rates beat the market's. */
import { isWhole } from '#shared/budget/engine/checks';
import { rhu } from '#shared/budget/engine/exact';
import type { DriverComponent, LineBody, PlanProfile, PlanUse } from '#shared/budget/plan/records';
import { ENGINE_LPH, foodTier } from '#shared/budget/report/market-rates';
import { isKeyOf } from '#shared/values';
import { rateMinor } from '../market/preview';
import { type MarketSet, rate } from '../market/table';
import type { FromEuros, WorkingHeads } from './records';

/**
 * The factor is in thousandths: 1000 means one unit of the rate for each unit counted, and 120,000
 * means 120.
 */
interface DriverRate {
  factor_milli: number;
  rate_minor: number;
}

/** By head, then by "key|sub". */
export type DriverRates = Record<string, Record<string, DriverRate>>;

/**
 * What a head's function may read. `figure` and `lastRate` are bound for each head in `drivers`,
 * so last year's rates of one head can't leak into another.
 */
interface Facts {
  profile: PlanProfile;
  market: MarketSet;
  fromEuros: FromEuros;
  /** A use figure, when it counts. */
  figure(key: string): number | null;
  lastRate(key: string, sub?: string): DriverRate | undefined;
}

/**
 * In euros, so it passes through `fromEuros` before use.
 */
const LUBRICANTS_PER_HOUR_MINOR = 4000;
/** Of routine maintenance and the repairs together. */
const UNPLANNED_REPAIRS_BP = 1500;

/**
 * A missing sub and a null one give the same key, so "base|" is found either way.
 */
const rateKey = (key: string, sub: string | null | undefined) => `${key}|${sub ?? ''}`;
/**
 * Zero is a real answer and stays 0, while -1, 2.5 or an empty field become null, which means not
 * told.
 */
const countOrNull = (value: unknown) => (isWhole(value) && value >= 0 ? value : null);

/**
 * Collects what last year's driver lines paid per unit. Lines of another method or without a head
 * are passed over, as are components whose rate is not a whole number.
 */
export function driverRates(lines: readonly LineBody[]): DriverRates {
  const rates: DriverRates = {};
  for (const { method, head, driver } of lines) {
    if (method !== 'driver' || !head) continue;
    for (const { key, sub, factor_milli, rate_minor } of driver?.components ?? []) {
      if (typeof key !== 'string' || !isWhole(rate_minor)) continue;
      // What was there is spread last, so of two components with the same key the first one found
      // wins.
      rates[head] = { [rateKey(key, sub)]: { factor_milli: factor_milli ?? 1000, rate_minor }, ...rates[head] };
    }
  }
  return rates;
}

function marketRate({ market, fromEuros }: Facts, key: string, usual: number): number {
  return fromEuros(rateMinor(market, key, usual));
}

/**
 * A plain quantity times rate. Last year's rate is taken under the same key, but its factor is
 * not.
 */
function counted(
  { lastRate }: Facts,
  key: string,
  qty: number,
  usualRate: number,
  rule: DriverComponent['rate_rule'],
): DriverComponent {
  return { key, qty, factor_milli: 1000, rate_minor: lastRate(key)?.rate_minor ?? usualRate, rate_rule: rule };
}

function crewMess(facts: Facts): DriverComponent[] {
  const { profile } = facts;
  const crew = countOrNull(profile.crew_on_paper);
  // Typed crew days win; otherwise the crew is counted for a whole year, so 5 people make 1825
  // days. With neither figure the list is empty and the head keeps its yearly sum.
  const days = facts.figure('crew_days') ?? (crew === null ? null : crew * 365);
  if (days === null) return [];
  const isRemote = profile.programme === 'caribbean' || profile.area === 'remote';
  const perDay = isRemote ? marketRate(facts, 'crew_mess.remote', 3500) : marketRate(facts, 'crew_mess.med', 2500);
  return [counted(facts, 'crew_days', days, perDay, 'blend')];
}

function fuel(facts: Facts): DriverComponent[] {
  const { profile, market, fromEuros, figure, lastRate } = facts;
  // One price serves engines and generators: the typed one, then last year's from either
  // component, then the market's.
  const price =
    figure('fuel_minor_per_l') ??
    (lastRate('engine_h_owner') ?? lastRate('generator_h_owner'))?.rate_minor ??
    marketRate(facts, 'fuel.fallback', 130);

  function burn(key: string, typedKey: string, marketLitres: number): DriverComponent[] {
    const qty = figure(key);
    const typed = figure(typedKey);
    const lastFactor = Math.max(0, lastRate(key)?.factor_milli ?? 0);
    // Typed litres an hour win, then last year's factor, then the market's litres. A last factor
    // of 0 or less counts as missing, but a typed 0 holds and drops the component. 120 litres
    // become 120,000, and 300 hours then burn 36,000 litres.
    const factor_milli = typed === null ? lastFactor || rhu(marketLitres) * 1000 : typed * 1000;
    if (qty === null || factor_milli <= 0) return [];
    return [{ key, qty, factor_milli, rate_minor: price, unit: 'L', rate_rule: 'latest' }];
  }

  const engineRow = isKeyOf(profile.band, ENGINE_LPH) ? ENGINE_LPH[profile.band] : '45m';
  // Without a market figure this is 0, so engines appear only if their litres were typed or known
  // from last year.
  const engines = burn('engine_h_owner', 'engine_lph', rate(market, `main_engines_lph.${engineRow}`) ?? 0);
  const generators = burn('generator_h_owner', 'generator_lph', rate(market, 'generator_lph') ?? 30);
  // Made from the engines' component, so lubricants share its hours and vanish with it.
  const lubricants = engines.map(
    ({ qty }): DriverComponent => ({
      key: 'lubricants_engine_h',
      qty,
      factor_milli: 1000,
      rate_minor: lastRate('lubricants_engine_h', 'lubricants')?.rate_minor ?? fromEuros(LUBRICANTS_PER_HOUR_MINOR),
      rate_rule: 'plan',
      sub: 'lubricants',
    }),
  );
  return [...engines, ...generators, ...lubricants];
}

function berths(facts: Facts): DriverComponent[] {
  const nights = facts.figure('marina_nights');
  const lengthCm = countOrNull(facts.profile.loa_cm);
  if (nights === null || !lengthCm) return [];
  const perMetre = marketRate(facts, 'transient_berth.metre_night', 5000);
  // A rate that last year gave for a whole night is not one for each metre.
  const isPerNight = facts.lastRate('marina_nights')?.factor_milli === 1000;
  // Rounded to whole metres and at least 1: a length of 4550 cm counts as 46 m.
  const metres = isPerNight ? 1 : Math.max(1, rhu(lengthCm, 100));
  // `counted` sets a factor of 1000, which has to be replaced by the metres here.
  return [{ ...counted(facts, 'marina_nights', nights, perMetre, 'blend'), factor_milli: metres * 1000 }];
}

function guestProvisions(facts: Facts): DriverComponent[] {
  const days = facts.figure('owner_guest_days');
  if (days === null) return [];
  const tier = foodTier(facts.profile.band);
  const food = marketRate(facts, `guest_food.${tier}`, 25_000);
  const bar = marketRate(facts, `guest_bar.${tier}`, 15_000);
  return [counted(facts, 'owner_guest_days', days, food + bar, 'blend')];
}

/**
 * A fixed part, counted once, and a part for each guest day. At the usual rates 20 days give
 * 600,000 + 20 × 6000 = 720,000 minor units in euros.
 */
function interiorStores(facts: Facts): DriverComponent[] {
  const days = facts.figure('owner_guest_days');
  if (days === null) return [];
  return [
    counted(facts, 'base', 1, marketRate(facts, 'interior_stores.base', 600_000), 'plan'),
    counted(facts, 'owner_guest_days', days, marketRate(facts, 'interior_stores.per_guest_day', 6000), 'plan'),
  ];
}

const COMPONENTS_OF_HEAD = { P12: crewMess, O01: fuel, O02: berths, O03: guestProvisions, O06: interiorStores };

export function drivers(
  heads: WorkingHeads,
  { profile, use, market, fromEuros }: Pick<Facts, 'profile' | 'market' | 'fromEuros'> & { use: PlanUse },
  lastRates: DriverRates,
): WorkingHeads {
  // Without use figures the heads go back as they came, and the repairs are not made a share
  // either.
  if (!Object.keys(use).length) return heads;
  const driven = { ...heads };
  // The unit rates are those of larger yachts. A smaller one starts from what the market has for her length.
  const isSmall = Boolean(profile.band) && !isKeyOf(profile.band, ENGINE_LPH);
  for (const [head, componentsOf] of Object.entries(COMPONENTS_OF_HEAD)) {
    // A small yacht is still driven where last year had rates for the head or, for fuel, where her
    // engines' litres were typed.
    const isHerOwn = lastRates[head] || (head === 'O01' && countOrNull(use.engine_lph) !== null);
    if (isSmall && !isHerOwn) continue;
    const entry = heads[head];
    const components = componentsOf({
      profile,
      market,
      fromEuros,
      figure: (key) => countOrNull(use[key]),
      lastRate: (key, sub) => lastRates[head]?.[rateKey(key, sub)],
    });
    // Only a head that the draft already has is changed, so use figures never add one.
    if (entry && components.length)
      driven[head] = { ...entry, method: 'driver', driver: { components }, from: 'driver' };
  }
  // Repairs become 15% of both heads together: beside 85,000 of maintenance they would be 15,000.
  // `figuresOfHead` supplies the base later, after P09 itself may have changed.
  if (heads.O08 && heads.P09) {
    const pct = { bp: UNPLANNED_REPAIRS_BP, heads: ['P09'], inclusive: true };
    driven.O08 = { ...heads.O08, method: 'pct_of_lines', pct, from: 'driver' };
  }
  return driven;
}
