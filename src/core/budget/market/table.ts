/** The benchmark of yachts' running costs that a budget is seeded from and compared with. A build has one set. */
import { HEADS } from '#shared/budget/heads';
import { MARKET_BANDS } from './bands';
import { type MarketCell, marketCells } from './cells';
import { OWNER_PAID_FRACTION, PHASING_BP, PROGRAMME_MODIFIERS, SEED_MODIFIERS, USE_MODIFIERS } from './modifiers';
import { SOURCES } from './sources';
import { UNIT_RATES } from './unit-rates';

// The same in every run, so it may outlive one.
let cells: readonly MarketCell[] | undefined;

export const MARKET = {
  /** Stamped on every figure that is seeded from the set: changed figures need a new one. */
  set: 'bm-2026.10',
  published_at: '2026-10-19',
  review_by: '2027-10-01',
  currency: 'EUR',
  amounts: 'whole euros a year unless the unit says otherwise',
  contract: 'Network contract 0210, market benchmark',
  tags: {
    S: 'straight from a source',
    D: 'worked out from a source (arithmetic, or USD at €0.87)',
    E: "Tolvik's estimate: a starting value the yacht's own figures replace",
  },
  dated_after_months: 18,
  scope: {
    total_running_cost:
      'A normal year without a refit, as the sources count it: with the charter costs paid from APAs and a refit reserve.',
    owner_paid: 'The total times the fraction of the use. The rest is paid from charter APAs or set aside.',
    owner_paid_fraction: OWNER_PAID_FRACTION,
    example:
      '40–50 m, charter and owner use: 2,800,000 × 10/14 = 2,000,000 owner-paid, about 600,000 from APAs and 200,000 reserve.',
  },
  sources: SOURCES,
  heads: HEADS.map(({ head, bucket, name }) => ({ head, bucket, name })),
  bands: MARKET_BANDS,
  use_modifiers: USE_MODIFIERS,
  programme_modifiers: PROGRAMME_MODIFIERS,
  seed_modifiers: SEED_MODIFIERS,
  phasing_bp: PHASING_BP,
  unit_rates: UNIT_RATES,
  vat: {
    seeded: false,
    note: 'VAT rates by country are no part of the set: a tax adviser confirms them before any are used.',
  },
  cells_rule:
    'cell = round_half_up_to_100(total_running_cost[band] × owner_paid_fraction[use] × w[head] / Σw × programme_modifier[head]), where w = shares_bp × use_modifier',
  get cells(): readonly MarketCell[] {
    cells ??= marketCells();
    return cells;
  },
};

export type MarketSet = Readonly<typeof MARKET>;

/** The typical figure of a unit rate. */
export function rate(set: Pick<MarketSet, 'unit_rates'>, key: string): number | null {
  return set.unit_rates.find((unitRate) => unitRate.key === key)?.typ ?? null;
}

/** From its review day on, nothing is seeded from a set. It is still shown. */
export function marketCurrent(set: { review_by?: string | null }, today: string): boolean {
  return !set.review_by || today < set.review_by;
}
