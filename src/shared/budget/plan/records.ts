/**
 * The budget's records as they are stored and as they travel in the sync log. Money is in whole minor units of the plan's
 * currency, shares are in basis points, and every list of twelve is in fiscal order.
 */

import type { CompanyKind } from '#shared/company-kind';
import type { Bucket } from '../heads';

export type { Bucket };

export type Row<Body> = { qzid: string; rev: number; body: Body };
/** What the pure rules need of a row: a line that was never stored has no revision. */
export type Keyed<Body> = { qzid: string; body: Body };

export type BudgetKind = CompanyKind;
export type PlanStatus = 'draft' | 'proposed' | 'approved' | 'revising';
/** Who pays: the owner, the charterer's advance, or the refit and survey reserve. */
export type Funding = 'owner' | 'apa' | 'reserve';
export type LineMethod =
  'monthly' | 'monthly_fixed' | 'reserve' | 'annual_spread' | 'dated' | 'driver' | 'pct_of_lines';

/** Who did something, and when. */
export type Stamp = { by: string | null; at: string; by_label?: string | null };

/** Both days are written "MM-DD" and included. A window may wrap over the new year. */
export type SeasonWindow = { from: string; to: string };
export type Season = SeasonWindow & { key: string; label: string };

export type PlanProfile = {
  loa_cm?: number | null;
  band?: string | null;
  use?: string | null;
  programme?: string | null;
  hull?: string | null;
  age?: string | null;
  area?: string | null;
  crew_on_paper?: number | null;
  hull_value_minor?: number | null;
  insured_value_minor?: number | null;
  pattern?: string | null;
};

/** The year's quantities by driver key, beside `done` (counts typed from the logs) and `fuel_minor_per_l`. */
export type PlanUse = Record<string, unknown>;

/** The lines that a total is set for. */
export type TotalScope = 'plan' | 'planned' | 'operational';

export type PlanBody = {
  v: number;
  /** Tells two drafts apart. If two people begin a year alike, the log would take the second plan for the first, sent again. */
  begun?: string;
  fiscal_year: number;
  start_month: number;
  currency: string;
  kind: BudgetKind;
  status: PlanStatus;
  version: number;
  approved_version?: number | null;
  phasing_bp?: number[] | null;
  phasing_from?: string | null;
  /** The first of `seasons`; older plans have only this. */
  season?: SeasonWindow | null;
  seasons?: Season[] | null;
  use?: PlanUse | null;
  profile?: PlanProfile | null;
  proposed?: (Stamp & { note?: string | null }) | null;
  proposed_first?: (Stamp & { note?: string | null }) | null;
  changes_asked?: (Stamp & { comment: string; line?: string | null; target_total_minor?: number | null }) | null;
  approved?: (Stamp & { version?: number }) | null;
  revision?: (Stamp & { reason?: string | null; applied_at?: string | null; opened_from?: string | null }) | null;
  calendar_copied?: (Stamp & { periods: number; from_fy: number }) | null;
  benchmark_set?: string | null;
  set_total?:
    | (Stamp & { target_minor: number; from_minor: number; scope: TotalScope; asked_by?: string; lines: string[] })
    | null;
  total_set?: (Stamp & { target_minor: number; total_minor: number }) | null;
};
export type PlanRow = Row<PlanBody>;

export type RateRule = 'plan' | 'latest' | 'blend';

/** Worth `qty` × `factor_milli` ÷ 1000 × `rate_minor`: 300 engine hours × 180 litres × €1.52. */
export type DriverComponent = {
  key?: string;
  sub?: string | null;
  unit?: string | null;
  qty: number;
  factor_milli?: number;
  rate_minor: number;
  rate_min_minor?: number;
  rate_max_minor?: number;
  rate_rule?: RateRule | null;
};

/** Without a `day` the amount is spread over its month. */
export type DatedItem = { month: string; day?: number | null; amount_minor: number; what?: string | null };

export type LineMatch = { counterparties?: string[] | null; categories?: string[] | null; keywords?: string[] | null };

export type MarketReference = {
  set: string;
  cell: string;
  min_minor: number;
  typ_minor: number;
  max_minor: number;
  tag: string;
  share_based: boolean;
};

/** How a line's months were last shaped from the calendar. */
export type LineShape = {
  at?: string;
  from?: string;
  class?: string | null;
  base_bp?: number | null;
  kinds?: string[] | null;
  of?: string[] | null;
};

type VarianceNote = { text: string; by: string; at: string; spoken: boolean };

export type LineBody = {
  v: number;
  plan: string;
  fiscal_year: number;
  bucket: Bucket;
  head: string | null;
  name: string;
  category?: string | null;
  parent?: string | null;
  dept?: string | null;
  order?: number | null;
  method: LineMethod;
  annual_minor: number;
  monthly_minor: number[];
  dated?: DatedItem[] | null;
  driver?: { components: DriverComponent[] } | null;
  pct?: { heads: string[]; bp: number; inclusive?: boolean | null } | null;
  match?: LineMatch | null;
  source?: string | null;
  market?: MarketReference | null;
  note?: string | null;
  variance_note?: VarianceNote | null;
  /** The line's own curve, in place of the plan's. */
  phasing_bp?: number[] | null;
  pinned_months?: number[] | null;
  locked?: boolean | null;
  shape?: LineShape | null;
  set_total?: { target_minor: number; at: string; before_minor: number; before_source: string | null } | null;
  _deleted?: boolean;
};
export type LineRow = Row<LineBody>;

export type VersionLine = {
  line: string;
  head: string | null;
  bucket: Bucket;
  annual_minor: number;
  monthly_minor: number[];
};

export type PlanTotals = {
  total_minor: number;
  planned_minor: number;
  operational_minor: number;
  reserve_minor: number;
};

/** A frozen plan. One of kind "told" was small enough to apply at once; the owner only hears of it. */
export type VersionBody = PlanTotals & {
  v?: number;
  plan: string;
  version: number;
  kind: 'approved' | 'told';
  approved?: Stamp | null;
  told?: { at: string } | null;
  reason?: string | null;
  lines: VersionLine[];
};

export type MoveBody = {
  v?: number;
  plan: string;
  state: 'asked' | 'applied' | 'declined' | 'cancelled';
  from: string;
  to: string;
  amount_minor: number;
  reason: string | null;
  /** The role that decides. */
  rule: string;
  captain_limit_minor?: number | null;
  asked: Stamp & { role: string | null };
  decided?: (Stamp & { note?: string | null; received_at?: string | null }) | null;
  /** The order whose approval asked for it. */
  order?: string | null;
};

/** A charter, an owner's trip, a yard stay and so on. Its nights end on the day before `ends_on`. */
export type PeriodSpan = { kind: string; status?: string | null; starts_on: string; ends_on: string };

export type PeriodBody = PeriodSpan & {
  v?: number;
  name?: string | null;
  guests?: number | null;
  crew?: number | null;
  fee_minor?: number | null;
  currency?: string | null;
  /** The company invoices the owner for this week. */
  owner_charter?: boolean;
  charter?: {
    fee_minor?: number | null;
    currency?: string | null;
    commission_bp?: number | null;
    terms?: string | null;
    broker?: { name?: string | null } | null;
    crew_food?: { charged?: boolean; rate_minor?: number | null } | null;
    allowance_bp?: number | null;
  } | null;
  /** On a period that was copied from the year before. */
  copied?: (Stamp & { from_fy: number }) | null;
  copied_from?: { starts_on: string } | null;
};
export type PeriodRow = Row<PeriodBody>;

type ApaPayment = { on?: string; minor: number };

/** A charterer's advance. */
export type ApaBody = {
  v?: number;
  period: string;
  state?: string | null;
  /** The charter's, which need not be the plan's. */
  currency?: string | null;
  received?: ApaPayment[] | null;
  topups?: ApaPayment[] | null;
};

/** Work that the reserve is expected to pay for. */
export type ReserveCall = { what: string; from: string; to: string; estimate_minor: number; maint?: string | null };

export type ReserveBody = {
  v?: number;
  target_annual_minor: number;
  basis?: { hull_value_minor?: number; insured_value_minor?: number; bp: number } | null;
  monthly_minor?: number;
  account?: string | null;
  opening_minor?: number | null;
  opening_on?: string | null;
  calls?: ReserveCall[] | null;
};

/** Where a person put one payment, bill or cash move. */
export type AllocBody = {
  v?: number;
  target?: string;
  currency?: string;
  amount_minor?: number;
  by?: string | null;
  rule?: string | null;
  parts?:
    | { line: string | null; head?: string | null; funding: Funding; period?: string | null; amount_minor: number }[]
    | null;
};
