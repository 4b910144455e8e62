/** Which heads a draft has, and where each one's figure comes from: the market, last year, the use or the payroll. */
import { no } from '#shared/budget/engine/checks';
import { big, rhu } from '#shared/budget/engine/exact';
import { bucketOf, headInfo } from '#shared/budget/heads';
import type { LineBody, LineMatch, PlanProfile } from '#shared/budget/plan/records';
import { indexBy, unique } from '#shared/collections';
import { oneOf } from '#shared/values';
import { bandOf } from '../market/bands';
import { marketCurrent } from '../market/table';
import { round100HalfUp, seededCells, seedLast12, seedMarket } from './amounts';
import { driverRates, drivers } from './drivers';
import { keptPayrollNote } from './flags';
import { isSeededHead, type LastYearEntry, LEAST_MONTHS, yearsSpending } from './last-year';
import type { SeedFlag, SeedInput, WorkingHead, WorkingHeads } from './records';

/**
 * Heads priced from the market alone. They stay unmerged beside the draft's own heads, because
 * yachtHeads and withRoster still read the market range of a head whose amount came from
 * elsewhere.
 */
export interface MarketHeads {
  heads: WorkingHeads;
  adds_line: string | null;
}

export interface DraftBasis {
  /**
   * Normalised when a yacht's draft asks for the market; otherwise just as the input gave it.
   */
  profile: PlanProfile;
  /** Null when the draft does without the market. */
  market: MarketHeads | null;
  heads: WorkingHeads;
  /**
   * Warnings on the crew pay figure, filled by withRoster and empty when no roster was applied.
   */
  flags: SeedFlag[];
}

const USES = ['private', 'charter_only', 'charter_and_owner'];
const PROGRAMMES = ['med_single', 'two_seasons', 'caribbean', 'laid_up'];

export const NOTHING_TO_START_FROM = 'Nothing to start from for this profile';

/**
 * Returning never lets callers use it inside an expression, as in `value ?? refuseSeed(why)`, and
 * TypeScript then drops the missing case.
 */
export function refuseSeed(why: string): never {
  return no(why, 2881);
}

const monthsOf = (input: SeedInput) => input.history?.months ?? 0;

function refuseForLackOfFigures(input: SeedInput): never {
  return refuseSeed(
    `Nothing to start from: ${monthsOf(input)} months of spending and no market figure for this account`,
  );
}

/**
 * Fills the gaps for the market lookup: an unknown use or programme takes its default, and a hull
 * other than "sail" counts as "motor". The band can still be empty when there is no length either,
 * so marketHeads checks it.
 */
function normalised(profile: PlanProfile): PlanProfile {
  return {
    ...profile,
    band: profile.band || bandOf(profile.loa_cm),
    use: oneOf(profile.use, USES) ?? 'charter_and_owner',
    programme: oneOf(profile.programme, PROGRAMMES) ?? 'med_single',
    hull: profile.hull === 'sail' ? 'sail' : 'motor',
  };
}

/** What the market has for the yacht. Where it has nothing, a blend goes on without it. */
function marketHeads({ market, today, from, fromEuros }: SeedInput, profile: PlanProfile): MarketHeads | null {
  // Decides between failing and going on: a start from the market throws with the reason, while
  // any other start gets null and the draft continues without market heads.
  const lacking = (why: string) => (from === 'market' ? refuseSeed(why) : null);
  if (!marketCurrent(market, today)) {
    return lacking('The market figures are being reviewed — start from last year or a spreadsheet');
  }
  if (!profile.band) return lacking('Give the yacht’s length (The yacht › particulars) to start from the market');
  const cells = indexBy(seededCells(market.cells, profile), (cell): string => cell.head);
  if (!cells.size) return lacking(`No market figure for a ${profile.band} m yacht on this programme`);
  if (!fromEuros) return lacking('No rate is known for the market’s euros — start from last year or a spreadsheet');

  const { lines, adds_line = null } = seedMarket(profile, market);
  const heads: WorkingHeads = {};
  for (const [head, cell] of cells) {
    // Cell figures are multiplied by 100 into minor units before conversion: 1,200 becomes
    // 120,000, or 132,000 at a rate of 1.1. Only the annual amount is rounded further. A head with
    // a cell but no line from seedMarket starts at zero.
    heads[head] = {
      bucket: bucketOf(head, 'vessel'),
      annual_minor: round100HalfUp(fromEuros(lines[head]?.annual_minor ?? 0)),
      from: 'market',
      market: {
        set: market.set,
        cell: [profile.band, profile.use, profile.programme, head].join('|'),
        min_minor: fromEuros(cell.min * 100),
        typ_minor: fromEuros(cell.typ * 100),
        max_minor: fromEuros(cell.max * 100),
        tag: cell.tag ?? 'E',
        share_based: true,
      },
    };
  }
  return { heads, adds_line };
}

/**
 * For a company that is no yacht, heads are spending categories, so names and matching rules are
 * carried over by category. Too short a history is refused, even for a blend, as there is no
 * market to fall back on.
 */
function companyHeads(input: SeedInput): WorkingHeads {
  const { history, previous } = input;
  if (!history || history.months < LEAST_MONTHS) return refuseForLackOfFigures(input);
  const carried = carriedFields(previous?.lines ?? [], ({ category }) => category);
  const heads: WorkingHeads = {};
  for (const [key, spent] of Object.entries(yearsSpending(history))) {
    const annual_minor = seedLast12(spent, history.known);
    heads[key] = { ...carried.get(key), bucket: 'single', annual_minor, from: 'last12', market: null };
  }
  return heads;
}

/** One line takes the place of all these, so it finds the money of each. */
function joinedMatch(lines: readonly LineBody[]): LineMatch | null {
  const matches = lines.flatMap(({ match }) => match ?? []);
  const rulesOf = (kind: keyof LineMatch) => unique(matches.flatMap((match) => match[kind] ?? []));
  // A single rule set is handed on as it is, and none gives null. Two or more are merged kind by
  // kind without repeats.
  if (matches.length < 2) return matches[0] ?? null;
  return {
    counterparties: rulesOf('counterparties'),
    categories: rulesOf('categories'),
    keywords: rulesOf('keywords'),
  };
}

/** What people gave last year's lines, by head or category. Of several, the first hands on all but their rules. */
function carriedFields(
  lines: readonly LineBody[],
  keyOf: (line: LineBody) => string | null | undefined,
): Map<unknown, Partial<WorkingHead>> {
  // Lines without a key are grouped under null or undefined, which no lookup by head or category
  // name finds, so their fields go nowhere.
  const carried = [...Map.groupBy(lines, keyOf)].flatMap(([key, alike]) =>
    alike.slice(0, 1).map(({ name, category, dept, order }) => {
      const fields = { name, category, dept, match: joinedMatch(alike) };
      return [key, { ...fields, order: Number.isInteger(order) ? order : undefined }] as const;
    }),
  );
  return new Map(carried);
}

function sourceOf({ from }: LastYearEntry): WorkingHead['from'] {
  return from === 'plan' ? 'last_year' : from;
}

function yachtHeads(input: SeedInput, profile: PlanProfile, market: MarketHeads | null): WorkingHeads {
  const { from, previous, fromEuros } = input;
  // A start from the market leaves last year's figures out here, though withRoster still compares
  // crew pay with them.
  const lastYear = from === 'market' ? [] : Object.entries(input.last_year);
  if (from === 'blend' && !market && !lastYear.length) refuseForLackOfFigures(input);

  // A copy, since last year's entries overwrite heads below and the market's own set must stay
  // intact.
  const candidates = { ...market?.heads };
  for (const [head, entry] of lastYear) {
    if (!headInfo(head) || !isSeededHead(head)) continue;
    // Last year's amount replaces the market's, but the market range stays attached for
    // comparison.
    candidates[head] = {
      bucket: bucketOf(head, 'vessel'),
      annual_minor: entry.seed_minor,
      from: sourceOf(entry),
      market: market?.heads[head]?.market ?? null,
    };
  }

  // A draft that follows last year's plan has that plan's heads and no others.
  const followsPlan = lastYear.some(([, { from: source }]) => source !== 'last12');
  // One entry that comes from a plan or its outturn is enough to limit the draft to that plan's
  // heads. With recent spending alone, nothing is filtered or carried.
  const carried = previous && followsPlan ? carriedFields(previous.lines, ({ head }) => head) : null;
  const heads: WorkingHeads = {};
  for (const [head, entry] of Object.entries(candidates)) {
    // The entry is spread last, so its bucket, amount and source win over the carried fields.
    if (!carried || carried.has(head)) heads[head] = { ...carried?.get(head), ...entry };
  }
  // What people type of her use counts also while the market's own figures are being reviewed.
  if (from === 'last12' || !profile.band || !fromEuros) return heads;
  return drivers(heads, { ...input, profile, fromEuros }, driverRates(previous?.lines ?? []));
}

/** Crew pay from the roster, with on-costs. A roster far under last year probably lacks people, so last year stays. */
function withRoster(basis: DraftBasis, rosterYear: number, { last_year, currency }: SeedInput): DraftBasis {
  // On-costs add 30%: a roster of 10,000,000 gives 13,000,000. Whole-number arithmetic avoids
  // fractions until the one rounding.
  const roster = round100HalfUp(rhu(big(rosterYear) * 13n, 10));
  const market = basis.market?.heads.P01?.market ?? null;
  const P01: WorkingHead = {
    ...basis.heads.P01,
    bucket: 'planned',
    method: 'monthly_fixed',
    annual_minor: roster,
    from: 'payroll',
    market,
  };
  const entry = last_year.P01;
  // The roster wins from 90% of last year upwards. Against 1,000,000, a roster of 900,000 is used
  // and one of 890,000 is not. Without an entry for last year it is used whatever its size.
  if (!entry || roster * 10 >= entry.seed_minor * 9) {
    // In a company's first weeks perhaps only the captain is on Payroll, and no last year tells.
    const flags: SeedFlag[] =
      !entry && market && roster < market.min_minor
        ? [{ head: 'P01', kind: 'payroll_under_market', roster_minor: roster, market_minor: market.min_minor }]
        : [];
    return { ...basis, heads: { ...basis.heads, P01 }, flags };
  }

  const { seed_minor: kept, from: outturn_from } = entry;
  const note = keptPayrollNote(roster, kept, entry, currency);
  // Only amount, source and note change; the monthly method and the market range set above remain.
  return {
    ...basis,
    heads: { ...basis.heads, P01: { ...P01, annual_minor: kept, from: sourceOf(entry), note } },
    flags: [{ head: 'P01', kind: 'payroll_under_outturn', roster_minor: roster, outturn_minor: kept, outturn_from }],
  };
}

/**
 * Refusals that need no figures come first, then the market, the heads and finally the roster,
 * since each step reads the one before.
 */
export function draftBasis(input: SeedInput): DraftBasis {
  const { from, roster_year_minor: roster } = input;
  const isYacht = input.kind === 'vessel';
  if (!isYacht && from === 'market') {
    refuseSeed('The market figures are for yachts — start from last year or a spreadsheet');
  }
  // Figures from a plan or its outturn make up for a short spending history.
  const hasOutturn = Object.values(input.last_year).some((entry) => entry.from !== 'last12');
  if (from === 'last12' && monthsOf(input) < LEAST_MONTHS && !hasOutturn) {
    refuseSeed(`Only ${monthsOf(input)} months of spending found — at least 9 are needed to start from last year`);
  }

  const asksMarket = isYacht && from !== 'last12';
  const profile = asksMarket ? normalised(input.profile) : input.profile;
  const market = asksMarket ? marketHeads(input, profile) : null;
  const heads = isYacht ? yachtHeads(input, profile, market) : companyHeads(input);
  const withoutRoster = { profile, market, heads, flags: [] };
  const basis = isYacht && roster ? withRoster(withoutRoster, roster, input) : withoutRoster;
  // Checked after the roster, because crew pay alone is enough for a draft.
  return Object.keys(basis.heads).length ? basis : refuseSeed(NOTHING_TO_START_FROM);
}
