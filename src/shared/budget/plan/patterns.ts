/** The typical ways in which a yacht works through her year, and how the spending of each head follows them. */
import { isKeyOf } from '#shared/values';
import type { PeriodKind } from './bodies';
import type { PlanProfile, Season } from './records';

/** Both curves are basis points from January to December. */
export interface Pattern {
  /** In full. The calendar's screen has shorter names, `seasons.patterns` of the word table. */
  label: string;
  programme: string;
  seasons: readonly Season[];
  /** Of the spending that follows trips and charters. */
  use: readonly number[];
  /** Of the spending that follows her time in the yard. */
  yard: readonly number[];
}

export interface HeadShape {
  /** Flat, dated, by season, by yard, as other heads, or never shaped. */
  class: 'F' | 'D' | 'S' | 'Y' | 'follows' | 'apart';
  /** The share that runs all year, whatever the calendar says. */
  base_bp?: number;
  /** The periods whose nights draw the rest. */
  kinds?: readonly PeriodKind[];
  /** The heads whose months a following line takes. */
  of?: readonly string[];
  when_no_dated?: HeadShape;
}

export const FLAT_BP: readonly number[] = [834, 834, 834, 834, 833, 833, 833, 833, 833, 833, 833, 833];

const MED_SEASON = { key: 'med', label: 'Med season', from: '04-01', to: '10-31' };
const CARIBBEAN_SEASON = { key: 'caribbean', label: 'Caribbean season', from: '12-01', to: '04-30' };
const MED_PRIVATE_USE = [112, 112, 225, 449, 843, 1405, 2247, 2247, 1405, 674, 169, 112];
const MED_YARD = [1333, 1500, 1500, 1083, 667, 417, 333, 333, 500, 667, 834, 833];

export const PATTERN_KEYS = [
  'med_private',
  'med_charter',
  'two_seasons',
  'caribbean',
  'expedition',
  'yard_year',
  'laid_up',
] as const;
export type PatternKey = (typeof PATTERN_KEYS)[number];

export const PATTERNS: Readonly<Record<PatternKey, Pattern>> = {
  med_private: {
    label: 'Med, private use',
    programme: 'med_single',
    seasons: [MED_SEASON],
    use: MED_PRIVATE_USE,
    yard: MED_YARD,
  },
  med_charter: {
    label: 'Med, chartered, one season',
    programme: 'med_single',
    seasons: [MED_SEASON],
    use: [248, 248, 413, 826, 1653, 1240, 1240, 1240, 1240, 1074, 330, 248],
    yard: MED_YARD,
  },
  two_seasons: {
    label: 'Med and Caribbean, two crossings',
    programme: 'two_seasons',
    seasons: [
      { ...MED_SEASON, from: '05-15', to: '09-30' },
      { ...CARIBBEAN_SEASON, to: '04-15' },
    ],
    use: [714, 714, 714, 714, 357, 953, 1191, 1191, 952, 238, 357, 1905],
    yard: [667, 667, 666, 833, 1167, 500, 417, 417, 500, 2333, 1167, 666],
  },
  caribbean: {
    label: 'Caribbean or Bahamas only',
    programme: 'caribbean',
    seasons: [CARIBBEAN_SEASON],
    use: [1000, 1000, 1000, 950, 800, 700, 650, 650, 700, 800, 850, 900],
    yard: [333, 333, 500, 667, 834, 833, 1333, 1500, 1500, 1083, 667, 417],
  },
  expedition: {
    label: 'Long range',
    programme: 'two_seasons',
    seasons: [],
    use: [1207, 1207, 517, 345, 1207, 862, 862, 862, 517, 173, 1724, 517],
    yard: [500, 500, 500, 500, 500, 500, 500, 500, 500, 2000, 2000, 1500],
  },
  yard_year: {
    label: 'Refit year',
    programme: 'med_single',
    seasons: [],
    use: MED_PRIVATE_USE,
    yard: [1222, 1334, 1333, 1333, 1556, 0, 0, 0, 0, 889, 1111, 1222],
  },
  laid_up: { label: 'Laid up', programme: 'laid_up', seasons: [], use: FLAT_BP, yard: FLAT_BP },
};

export const HEAD_SHAPES: Readonly<Record<string, HeadShape>> = {
  P01: { class: 'F' },
  P02: { class: 'F' },
  P03: { class: 'D' },
  P04: { class: 'F' },
  P05: { class: 'D' },
  P06: { class: 'D' },
  P07: { class: 'F' },
  P08: { class: 'F' },
  // Some two thirds of routine work is done off-season.
  P09: { class: 'Y', base_bp: 3000, kinds: ['yard', 'laid_up'] },
  P10: { class: 'D', when_no_dated: { class: 'Y', base_bp: 0, kinds: ['yard'] } },
  P11: { class: 'apart' },
  P12: { class: 'F' },
  // A charter's fuel, berths, food and bar are paid from its APA, so its nights draw nothing on these four.
  O01: { class: 'S', base_bp: 2000, kinds: ['owner_trip', 'delivery', 'crew_only'] },
  O02: { class: 'S', base_bp: 1000, kinds: ['owner_trip', 'delivery', 'crew_only'] },
  O03: { class: 'S', base_bp: 0, kinds: ['owner_trip'] },
  O04: { class: 'S', base_bp: 0, kinds: ['owner_trip'] },
  O05: { class: 'Y', base_bp: 2000, kinds: ['yard'] },
  O06: { class: 'S', base_bp: 4000, kinds: ['owner_trip', 'charter'] },
  O07: { class: 'S', base_bp: 3000, kinds: ['owner_trip', 'charter'] },
  O08: { class: 'follows', of: ['P09'] },
  O09: { class: 'S', base_bp: 0, kinds: ['charter'] },
  O10: { class: 'F' },
  O11: { class: 'apart' },
  O12: { class: 'apart' },
};

export function headShapeOf(head: string | null | undefined): HeadShape | null {
  return isKeyOf(head, HEAD_SHAPES) ? (HEAD_SHAPES[head] ?? null) : null;
}

export function isPattern(key: unknown): key is PatternKey {
  return isKeyOf(key, PATTERNS);
}

export function patternOf(profile: PlanProfile | null | undefined): PatternKey {
  if (isPattern(profile?.pattern)) return profile.pattern;
  const programme = profile?.programme || 'med_single';
  if (programme === 'med_single' && profile?.use === 'private') return 'med_private';
  return isPattern(programme) ? programme : 'med_charter';
}

/** Twelve weights from calendar order into fiscal order. */
export function rotate(weights: readonly number[], startMonth: number): number[] {
  return [...weights.slice(startMonth - 1), ...weights.slice(0, startMonth - 1)];
}

/** A pattern's curve for season (`S`) or yard (`Y`) spending, in fiscal order. */
export function patternCurve(pattern: PatternKey | null, shapeClass: 'S' | 'Y', startMonth: number): number[] | null {
  return pattern && rotate(PATTERNS[pattern][shapeClass === 'S' ? 'use' : 'yard'], startMonth);
}
