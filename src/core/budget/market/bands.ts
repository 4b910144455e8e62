/** The seven sizes of yacht, and what a normal year costs in each. Amounts are whole euros. */
import type { HeadCode } from '#shared/budget/heads';
import type { MarketTag } from '#shared/budget/report/market-rates';
import type { MarketUse } from './modifiers';
import type { Provenance } from './sources';

/**
 * MarketCell extends this, and marketCells multiplies all three numbers by the same share before
 * it rounds them. Keep min ≤ typ ≤ max here, and that order carries over into the cells.
 */
export interface MarketRange {
  min: number;
  typ: number;
  max: number;
}

/** A published figure that bears on a band's range. */
export interface Checkpoint extends Provenance {
  text: string;
  /**
   * Null in both bounds means that the source gives no figure. A single figure stands in both:
   * $1.149M at €0.87 is about €1.0M, so min and max are each 1,000,000.
   */
  min: number | null;
  max: number | null;
}

export interface MarketBand {
  /**
   * Serves as the key that joins a band to its cells, and bandWords builds its wording from it.
   * Keep to the form "a-b", or "a+" for the open-ended last band.
   */
  band: string;
  /** From the first length up to, but without, the second. */
  loa_m: readonly [number, number | null];
  /**
   * The whole cost, before OWNER_PAID_FRACTION takes the owner's part. A typical 300,000 in
   * private use leaves 300,000 × 13/14 ≈ 278,571 for the owner.
   */
  total_running_cost: MarketRange & Provenance;
  /**
   * For comparison only: marketCells takes nothing from these, so a new checkpoint does not move a
   * cell.
   */
  checkpoints: readonly Checkpoint[];
  crew_on_paper: { value: number } & Provenance;
  /**
   * Weights, which marketCells bends by use and then divides by their new sum. A head that is
   * absent here weighs 0 and its cells are marked as not seeded. The test is whether the key is
   * present, so a head listed with 0 would still count as seeded.
   */
  shares_bp: { value: Partial<Record<HeadCode, number>>; of: string } & Provenance;
  /** What the band's cells for one Mediterranean season add up to. */
  split_med_single: Record<MarketUse, { owner_paid_typ: number; planned_bp: number; operational_bp: number }>;
}

/** How the owner-paid budget divides over the heads: a column for each band, which adds up to 10,000. */
const SHARES_BP = {
  P01: [3800, 3800, 4000, 4000, 4000, 3800, 3500],
  P03: [700, 700, 800, 800, 800, 900, 1000],
  P04: [300, 300, 400, 400, 400, 400, 500],
  P05: [200, 200, 200, 200, 200, 200, 200],
  P06: [600, 550, 500, 450, 400, 350, 300],
  P07: [200, 200, 150, 150, 150, 150, 150],
  P09: [1445, 1445, 1275, 1275, 1275, 1360, 1530],
  P12: [300, 400, 400, 400, 400, 400, 400],
  O01: [1000, 1000, 900, 900, 900, 900, 800],
  O02: [600, 550, 500, 450, 400, 350, 300],
  O03: [200, 200, 200, 300, 300, 300, 300],
  O06: [50, 50, 75, 75, 87, 100, 100],
  O07: [150, 150, 225, 225, 263, 300, 300],
  O08: [255, 255, 225, 225, 225, 240, 270],
  O10: [200, 200, 150, 150, 200, 250, 350],
} satisfies Partial<Record<HeadCode, number[]>>;

/**
 * Picks one column out of every row, so the column number must match the band's place in
 * MARKET_BANDS: shares(3) belongs to 40-50 and gives P01 4000. The type of SHARES_BP does not
 * check the length of a row. A new band needs a number added to each row, or its shares come out
 * undefined.
 */
function shares(column: number): MarketBand['shares_bp'] {
  return {
    value: Object.fromEntries(Object.entries(SHARES_BP).map(([head, row]) => [head, row[column]])),
    of: 'owner-paid budget, charter and owner use, Med one season',
    tag: 'E',
    src: ['for-2026', 'ycc-2026', 'drivas-2026', 'breeze-2026', 'oi-own-2026', 'tolvik-e'],
  };
}

/**
 * The bounds are typed in euros beside the text and are not read from it, so change both together.
 * For example, $3.0–4.5M at €0.87 is 2.61–3.915, entered as 2,600,000 and 3,900,000.
 */
function checkpoint(text: string, min: number | null, max: number | null, tag: MarketTag, source: string): Checkpoint {
  return { text, min, max, tag, src: [source] };
}

function crew(value: number): MarketBand['crew_on_paper'] {
  return { value, tag: 'E', src: ['yb-crew-2024', 'tolvik-e'] };
}

/**
 * Takes whole euros first, then two parts in basis points that add up to 10,000, such as 6953 and
 * 3047.
 */
function split(owner_paid_typ: number, planned_bp: number, operational_bp: number) {
  return { owner_paid_typ, planned_bp, operational_bp };
}

/**
 * Keep the bands in rising order of length, each starting where the one before ends: bandOf and
 * the column numbers passed to shares both depend on it. The split_med_single figures are typed
 * in, not computed, so a change to a total, a share or a use modifier means new figures here. They
 * are sums of cells rounded to hundreds, which is why the first band has 278,600 where the exact
 * fraction gives 278,571.
 */
export const MARKET_BANDS: readonly MarketBand[] = [
  {
    band: '20-24',
    loa_m: [20, 24],
    total_running_cost: { min: 180_000, typ: 300_000, max: 500_000, tag: 'E', src: ['breeze-2026', 'tolvik-e'] },
    checkpoints: [
      checkpoint('Owner-run 20 m: €40–70k a year', 40_000, 70_000, 'S', 'breeze-2026'),
      checkpoint(
        'No sourced figure for a crewed yacht of this size; the band is a Tolvik estimate',
        null,
        null,
        'E',
        'tolvik-e',
      ),
    ],
    crew_on_paper: crew(3),
    shares_bp: shares(0),
    split_med_single: {
      private: split(278_600, 6953, 3047),
      charter_and_owner: split(214_400, 7542, 2458),
      charter_only: split(192_800, 8003, 1997),
    },
  },
  {
    band: '24-30',
    loa_m: [24, 30],
    total_running_cost: {
      min: 300_000,
      typ: 550_000,
      max: 1_000_000,
      tag: 'E',
      src: ['breeze-2026', 'mby-2024', 'oi-cost-2026', 'tolvik-e'],
    },
    checkpoints: [
      checkpoint('30 m private: €300–500k', 300_000, 500_000, 'S', 'breeze-2026'),
      checkpoint('30 m: $670k–1.2M ≈ €580k–1.04M at €0.87', 580_000, 1_040_000, 'D', 'oi-cost-2026'),
      checkpoint(
        'Sunseeker 105 (32 m), 18 charter weeks: $1.149M incl. charter costs',
        1_000_000,
        1_000_000,
        'D',
        'mby-2024',
      ),
    ],
    crew_on_paper: crew(4),
    shares_bp: shares(1),
    split_med_single: {
      private: split(510_500, 7015, 2985),
      charter_and_owner: split(393_100, 7593, 2407),
      charter_only: split(353_500, 8045, 1955),
    },
  },
  {
    band: '30-40',
    loa_m: [30, 40],
    total_running_cost: {
      min: 600_000,
      typ: 1_000_000,
      max: 1_800_000,
      tag: 'E',
      src: ['breeze-2026', 'drivas-2026', 'tolvik-e'],
    },
    checkpoints: [
      checkpoint('40 m commercial: €0.8–1.2M', 800_000, 1_200_000, 'S', 'breeze-2026'),
      checkpoint('€15M, 40 m charter yacht: €1.2–1.8M', 1_200_000, 1_800_000, 'D', 'drivas-2026'),
    ],
    crew_on_paper: crew(8),
    shares_bp: shares(2),
    split_med_single: {
      private: split(928_400, 7165, 2835),
      charter_and_owner: split(714_400, 7724, 2276),
      charter_only: split(642_800, 8153, 1847),
    },
  },
  {
    band: '40-50',
    loa_m: [40, 50],
    total_running_cost: {
      min: 1_400_000,
      typ: 2_800_000,
      max: 3_900_000,
      tag: 'E',
      src: ['oi-cost-2026', 'tolvik-e', 'ycc-2026'],
    },
    checkpoints: [
      checkpoint('45 m: $3.0–4.5M ≈ €2.6–3.9M at €0.87', 2_600_000, 3_900_000, 'D', 'ycc-2026'),
      checkpoint('50 m: $2.3–4.1M ≈ €2.0–3.6M at €0.87', 2_000_000, 3_600_000, 'D', 'oi-cost-2026'),
    ],
    crew_on_paper: crew(11),
    shares_bp: shares(3),
    split_med_single: {
      private: split(2_600_000, 7090, 2910),
      charter_and_owner: split(2_000_000, 7675, 2325),
      charter_only: split(1_800_000, 8132, 1868),
    },
  },
  {
    band: '50-60',
    loa_m: [50, 60],
    total_running_cost: {
      min: 2_000_000,
      typ: 3_500_000,
      max: 6_000_000,
      tag: 'E',
      src: ['breeze-2026', 'for-2026', 'tolvik-e'],
    },
    checkpoints: [
      checkpoint('50–70 m: €3–6M+', 3_000_000, 6_000_000, 'S', 'breeze-2026'),
      checkpoint('New 50 m: €4–6M', 4_000_000, 6_000_000, 'S', 'for-2026'),
    ],
    crew_on_paper: crew(14),
    shares_bp: shares(4),
    split_med_single: {
      private: split(3_250_000, 7042, 2958),
      charter_and_owner: split(2_500_200, 7625, 2375),
      charter_only: split(2_250_000, 8073, 1927),
    },
  },
  {
    band: '60-80',
    loa_m: [60, 80],
    total_running_cost: {
      min: 4_000_000,
      typ: 6_000_000,
      max: 9_000_000,
      tag: 'E',
      src: ['oi-cost-2026', 'tolvik-e', 'ycc-2026'],
    },
    checkpoints: [
      checkpoint('60 m: $6.0–8.4M ≈ €5.2–7.3M at €0.87', 5_200_000, 7_300_000, 'D', 'ycc-2026'),
      checkpoint('80 m: $5–9M ≈ €4.4–7.8M at €0.87', 4_400_000, 7_800_000, 'D', 'oi-cost-2026'),
    ],
    crew_on_paper: crew(20),
    shares_bp: shares(5),
    split_med_single: {
      private: split(5_571_200, 6968, 3032),
      charter_and_owner: split(4_285_800, 7560, 2440),
      charter_only: split(3_857_000, 7998, 2002),
    },
  },
  {
    band: '80+',
    loa_m: [80, null],
    total_running_cost: { min: 5_000_000, typ: 12_000_000, max: 25_000_000, tag: 'E', src: ['tolvik-e', 'ycc-2026'] },
    checkpoints: [
      checkpoint(
        '90 m: $16–24M ≈ €14–21M at €0.87; the widest uncertainty of any band',
        14_000_000,
        21_000_000,
        'D',
        'ycc-2026',
      ),
    ],
    crew_on_paper: crew(35),
    shares_bp: shares(6),
    split_med_single: {
      private: split(11_142_700, 7005, 2995),
      charter_and_owner: split(8_571_200, 7580, 2420),
      charter_only: split(7_714_500, 7983, 2017),
    },
  },
];

/**
 * Keeps the order of MARKET_BANDS. In the last band to_m is null, as it has no upper bound.
 */
export const BANDS = MARKET_BANDS.map(({ band, loa_m: [from_m, to_m] }) => ({ band, from_m, to_m }));

/** The band of a length overall. A yacht under 20 m takes the first. */
export function bandOf(loaCm: number | null | undefined): string | null {
  // Zero and NaN are caught here along with null and undefined, so an unknown length gets no band
  // instead of falling into the smallest one.
  if (!loaCm || loaCm < 0) return null;
  // Searches from the longest band down and converts centimetres to metres. 2399 is 23.99 m, which
  // misses 24 and lands in 20-24, while 2400 reaches 24-30. The upper bounds are not read: the
  // next band's start does their work. At 1500 nothing matches, so the first band is used.
  return (BANDS.findLast(({ from_m }) => from_m <= loaCm / 100) ?? BANDS[0])?.band ?? null;
}

/** "40–50 m" or "80 m and over" */
export function bandWords(band: string): string {
  // Works on the text alone and looks nothing up, so an unlisted band is worded too. The hyphen of
  // the key becomes an en dash for display.
  return band.endsWith('+') ? `${band.slice(0, -1)} m and over` : `${band.replace('-', '–')} m`;
}
