/** How a yacht's use, programme, hull and age bend her band's figures. */
import type { HeadCode } from '#shared/budget/heads';
import { OWN_ESTIMATE, type Provenance } from './sources';

export const MARKET_USES = ['private', 'charter_and_owner', 'charter_only'] as const;
export const MARKET_PROGRAMMES = ['med_single', 'two_seasons', 'caribbean', 'laid_up'] as const;

export type MarketUse = (typeof MARKET_USES)[number];
export type MarketProgramme = (typeof MARKET_PROGRAMMES)[number];

/** Fractions written "n/d". A head without one has the factor 1. */
type Factors = Partial<Record<HeadCode, string>>;

interface Modifier extends Provenance {
  value: Factors;
}

/** Only moves money between the heads: the total stays. */
const dividing = (value: Factors) => ({ value, renormalised: true, ...OWN_ESTIMATE });

/** Scales each head after the division, so the total moves with it. */
const scaling = (value: Factors) => ({ value, renormalised: false, ...OWN_ESTIMATE });

/** The owner's part of the total running cost. The rest is paid from charter APAs or set aside. */
export const OWNER_PAID_FRACTION: Record<MarketUse, { value: string } & Provenance> = {
  private: { value: '13/14', ...OWN_ESTIMATE },
  charter_and_owner: { value: '5/7', ...OWN_ESTIMATE },
  charter_only: { value: '9/14', ...OWN_ESTIMATE },
};

export const USE_MODIFIERS = {
  private: dividing({
    P03: '7/10',
    P09: '10/11',
    O08: '10/11',
    P05: '4/5',
    O01: '7/5',
    O02: '5/4',
    O03: '3/2',
    O06: '23/20',
    O07: '23/20',
    O10: '11/10',
  }),
  charter_and_owner: dividing({}),
  charter_only: dividing({ O01: '7/10', O02: '3/4', O03: '1/2', O06: '9/10', O07: '9/10' }),
} satisfies Record<MarketUse, Modifier>;

export const PROGRAMME_MODIFIERS = {
  med_single: scaling({}),
  two_seasons: scaling({ P01: '23/20', O01: '8/5', O02: '6/5', O10: '13/10', P06: '3/5' }),
  caribbean: scaling({ O01: '11/10', O02: '23/20', P06: '4/5', O10: '13/10', P03: '23/20' }),
  laid_up: scaling({
    P01: '17/20',
    P12: '17/20',
    O01: '3/20',
    O02: '1/5',
    O03: '1/10',
    O06: '3/10',
    O07: '3/10',
    O10: '2/5',
    O08: '3/5',
  }),
} satisfies Record<MarketProgramme, Modifier>;

/** Applied when a draft is seeded; the cells do not hold them. */
export const SEED_MODIFIERS: Record<'hull.sail' | 'age.11-20' | 'age.20+', Modifier & { adds_line?: string }> = {
  'hull.sail': {
    value: { O01: '1/2' },
    adds_line: "Sails & rigging reserve (no market figure: use your rigger's quote)",
    tag: 'E',
    src: ['helm-2026', 'frontier-2026', 'tolvik-e'],
  },
  'age.11-20': { value: { P09: '23/20', O08: '23/20' }, ...OWN_ESTIMATE },
  'age.20+': { value: { P09: '13/10', O08: '13/10' }, ...OWN_ESTIMATE },
};

/** A weight for each month of the fiscal year. The notes speak of a year that starts in January. */
export const PHASING_BP: Record<MarketProgramme, { value: readonly number[]; note: string } & Provenance> = {
  med_single: {
    value: [750, 850, 950, 850, 850, 900, 1000, 1000, 900, 750, 600, 600],
    ...OWN_ESTIMATE,
    note: 'One Mediterranean season: a winter yard from January to March, the peak in July and August.',
  },
  two_seasons: {
    value: [900, 800, 750, 900, 900, 800, 900, 900, 750, 750, 850, 800],
    ...OWN_ESTIMATE,
    note: 'Mediterranean summer and Caribbean winter: repositioning peaks in April–May and November–December.',
  },
  caribbean: {
    value: [1000, 1000, 1000, 950, 800, 700, 650, 650, 700, 800, 850, 900],
    ...OWN_ESTIMATE,
    note: 'A Caribbean season from December to April, with a summer yard or lay-up.',
  },
  laid_up: { value: [834, 834, 834, 834, 833, 833, 833, 833, 833, 833, 833, 833], ...OWN_ESTIMATE, note: 'Flat.' },
};
