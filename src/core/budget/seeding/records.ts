/** What a draft is seeded from, what is worked on in between, and what comes out. */
import type {
  Bucket,
  LineBody,
  LineRow,
  MarketReference,
  PlanProfile,
  PlanRow,
  PlanUse,
  ReserveBody,
} from '#shared/budget/plan/records';
import type { CompanyKind } from '#shared/company-kind';
import type { MarketSet } from '../market/table';
import type { CalendarRules } from './calendar-rules';
import type { EarlierPlan, LastYear, LastYearEntry, SpendingHistory } from './last-year';

/** The market alone; last year where it has a figure and the market elsewhere; last year alone. */
export const SEED_STARTS = ['market', 'blend', 'last12'] as const;

export interface Outturn {
  fiscal_year: number;
  budget_minor: number;
  outturn_minor: number;
  /** Whether nothing is known of some of its months, as from before a yacht came. */
  is_part: boolean;
}

/** Brings the market's figures into the plan's currency. */
export type FromEuros = (minor: number) => number;

export interface SeedInput {
  uid: string;
  fiscal_year: number;
  start_month?: number;
  /** Euros unless it says otherwise. */
  currency?: string;
  /** Null when no rate is known. */
  fromEuros: FromEuros | null;
  kind: CompanyKind;
  profile: PlanProfile;
  use: PlanUse;
  from: (typeof SEED_STARTS)[number];
  market: MarketSet;
  history: SpendingHistory | null;
  /** Empty for a company that is no yacht. */
  last_year: LastYear;
  /** Twelve times the roster's gross monthly pay. */
  roster_year_minor: number | null;
  /** Of the line for a head, a category or the sails. Two people may begin one year, and the lines of both drafts would count. */
  lineId: (key: string) => string;
  today: string;
  previous: (EarlierPlan & Outturn) | null;
  rules0250?: CalendarRules;
}

/** A line to be. */
export interface WorkingHead
  extends Partial<
    Pick<LineBody, 'name' | 'category' | 'dept' | 'match' | 'order' | 'method' | 'driver' | 'pct' | 'note'>
  > {
  bucket: Bucket;
  annual_minor: number;
  /** Becomes the line's `source`. */
  from: 'market' | 'last_year' | 'budget' | 'last12' | 'driver' | 'payroll';
  market: MarketReference | null;
}

export type WorkingHeads = Record<string, WorkingHead>;

type OutturnFlag = { outturn_minor: number; outturn_from: LastYearEntry['from'] } & (
  | { kind: 'payroll_under_outturn'; roster_minor: number }
  | { kind: 'off_outturn'; draft_minor: number; delta_bp: number }
);

export type SeedFlag = { head: string } & (
  | OutturnFlag
  | { kind: 'payroll_under_market'; roster_minor: number; market_minor: number }
);

export interface PreviewRow {
  line: string;
  head: string;
  name: string;
  bucket: Bucket;
  market_minor: number | null;
  draft_minor: number;
  from: LineBody['source'];
  outturn_minor: number | null;
  outturn: { minor: number; from: LastYearEntry['from']; fiscal_year: number | null } | null;
  flag: string | null;
}

export type SeedTotals = Record<`${Bucket | 'total'}_minor`, number>;

export interface SeedResult {
  plan: PlanRow;
  lines: LineRow[];
  reserve: ReserveBody | null;
  rows: PreviewRow[];
  totals: SeedTotals;
  /** The line that the market asks a sailing yacht to fill in by hand. */
  adds_line: string | null;
  previous: Outturn | null;
  /** What was spent in the last twelve months and has no category yet, so that the draft lacks it. */
  unfiled_minor: number;
  flags: SeedFlag[];
  flag_words: string[];
}
