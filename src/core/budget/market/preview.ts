/** The market's figures for one yacht: what her year costs, and how much she is likely to be used. */
import { seedMarket } from '#core/budget/seeding/amounts';
import { q, rhu } from '#shared/budget/engine/exact';
import { daysBetween, makeDay } from '#shared/days';
import { isKeyOf } from '#shared/values';
import type { Checkpoint, MarketRange } from './bands';
import { type MarketSet, rate } from './table';

/**
 * Only `band`, `use` and `programme` are needed for a preview. `useDefaults` takes a profile with
 * nothing in it and falls back to its own figures.
 */
export interface MarketProfile {
  band?: string | null;
  use?: string | null;
  programme?: string | null;
  hull?: string | null;
  age?: string | null;
  crew_on_paper?: number | null;
}

/** Whole euros, as in the set, but for `heads` and what ends in `_minor`. */
export interface MarketPreview {
  total: MarketRange;
  checkpoints: readonly Checkpoint[];
  /**
   * A fraction written as text, such as '10/14', so that no digits are lost before it is
   * multiplied.
   */
  owner_fraction: string;
  owner_paid: number;
  /**
   * What the owner's part and the reserve leave of the typical total. It isn't read from the set.
   */
  apa: number;
  reserve: number;
  planned_bp: number;
  heads: ReturnType<typeof seedMarket>['lines'];
  planned_minor: number;
  operational_minor: number;
}

/**
 * Of the typical total: 7 per cent of 2,800,000 is 196,000.
 */
const RESERVE_PERCENT = 7;
const ENGINE_HOURS_A_CHARTER_WEEK = 48;
const GENERATOR_HOURS_A_CHARTER_WEEK = 158;

/**
 * Undefined for a band that is missing or isn't in the set, which both callers handle.
 */
const bandIn = (set: MarketSet, profile: MarketProfile) => set.bands.find(({ band }) => band === profile.band);

export function marketPreview(set: MarketSet, profile: MarketProfile): MarketPreview | null {
  const { use, programme, hull = null, age = null } = profile;
  const band = bandIn(set, profile);
  // An empty string counts as missing here too. `hull` and `age` may stay null, and are passed on
  // as such.
  if (!band || !use || !programme) return null;
  const { min, typ, max } = band.total_running_cost;
  const fractions = set.scope.owner_paid_fraction;
  // For a use that the table doesn't have, the owner is taken to pay everything.
  const fraction = isKeyOf(use, fractions) ? fractions[use].value : '1/1';
  const ownerPaid = q(fraction).mul(typ).rhu();
  const reserve = rhu(typ * RESERVE_PERCENT, 100);
  const seeded = seedMarket({ band: band.band, use, programme, hull, age }, set);
  // With a typical total of 2,800,000 and 10/14, the owner pays 2,000,000 and the reserve is
  // 196,000, which leaves 604,000 as `apa`. With '1/1' the rest would be minus the reserve, so it
  // is held at 0.
  return {
    total: { min, typ, max },
    checkpoints: band.checkpoints,
    owner_fraction: fraction,
    owner_paid: ownerPaid,
    apa: Math.max(0, typ - ownerPaid - reserve),
    reserve,
    planned_bp: seeded.planned_bp,
    heads: seeded.lines,
    planned_minor: seeded.planned_minor,
    operational_minor: seeded.operational_minor,
  };
}

/** The use figures that a new year starts from. They hold no price of fuel: that comes from her own bunkers. */
export function useDefaults(set: MarketSet, profile: MarketProfile, fiscalYear: number, startMonth = 1) {
  const chartered = profile.use === 'charter_only' || profile.use === 'charter_and_owner';
  const laidUp = profile.programme === 'laid_up';
  const owner = ownerUse(set, profile.use);
  const weeks = chartered ? (rate(set, 'charter_weeks.med_single_30_60m') ?? 10) : 0;
  const inService = chartered ? 'med_charter' : 'private';
  // Being laid up goes before the kind of use, so a chartered yacht that is laid up gets the
  // laid-up hours.
  const generatorHours = rate(set, `generator_hours.${laidUp ? 'laid_up' : inService}`) ?? 2000;
  // Ten weeks make 1,580 hours. Of a yearly 2,000 that leaves the owner 420, and of a yearly
  // figure below 1,580 it leaves 0.
  const generatorOnCharter = weeks * GENERATOR_HOURS_A_CHARTER_WEEK;
  // A crew of 0 on paper stands; only a missing figure falls back to the band's.
  const crew = profile.crew_on_paper ?? bandIn(set, profile)?.crew_on_paper.value ?? 0;
  return {
    owner_days: owner.days,
    owner_guests: owner.guests,
    owner_guest_days: owner.days * owner.guests,
    charter_weeks: weeks,
    charter_guests: chartered ? 10 : 0,
    engine_h_owner: laidUp ? 20 : owner.engineHours,
    engine_h_charter: weeks * ENGINE_HOURS_A_CHARTER_WEEK,
    generator_h_owner: Math.max(0, generatorHours - generatorOnCharter),
    generator_h_charter: generatorOnCharter,
    marina_nights: laidUp ? 0 : owner.marinaNights,
    crew_days: crew * daysInFiscalYear(fiscalYear, startMonth),
    fuel_minor_per_l: null,
    fuel_from: null,
  };
}

/**
 * A use that is missing or unknown gets the same figures as charter and owner use.
 */
function ownerUse(set: MarketSet, use: MarketProfile['use']) {
  if (use === 'private')
    return { days: 60, guests: 6, engineHours: rate(set, 'engine_hours') ?? 350, marinaNights: 60 };
  if (use === 'charter_only') return { days: 0, guests: 0, engineHours: 100, marinaNights: 40 };
  return { days: 25, guests: 6, engineHours: 200, marinaNights: 40 };
}

/**
 * Counted from first day to first day, so a leap day falls where it belongs: a year from March
 * 2027 has 366 days.
 */
export function daysInFiscalYear(year: number, startMonth: number): number {
  return daysBetween(makeDay(year, startMonth, 1), makeDay(year + 1, startMonth, 1));
}

/** The typical figure of a unit rate in euro cents. */
export function rateMinor(set: MarketSet, key: string, fallback: number): number {
  // A rate of 0 is a figure and stays 0. `fallback` is returned as it is, so it must be in cents
  // already.
  const typical = rate(set, key);
  return typical === null ? fallback : q(typical).mul(100).rhu();
}
