/** A yacht's maintenance jobs priced against their budget lines, as the network service works them out. */

export interface PricedLine {
  name: string;
  head: string;
  budget_minor: number;
  paid_minor: number;
  committed_minor: number;
  left_minor: number;
}

/** The way from the plan to the forecast. `like_for_like` is what the planned work costs beyond its estimates. */
export interface VarianceBridge {
  words: string | null;
  overruns_minor: number;
  underruns_minor: number;
  added_minor: number;
  deferred_minor: number;
  forecast_minor: number;
  like_for_like_minor: number;
  like_for_like_bp: number;
  on_plan_by_deferral: boolean;
  equation: string;
}

export interface PricedJob {
  /** "done", "deferred" or another. */
  status: string;
  in_plan: boolean;
  name: string;
  group_label: string;
  state_words: string | null;
  estimate: { original_minor: number };
  actual_minor: number | null;
  difference_minor: number | null;
  done: { on: string } | null;
}

export interface Deferral {
  name: string;
  estimate_minor: number;
  from: number;
  to: string | null;
  head: string;
  next_plan: { words?: string | null; note?: string | null; fiscal_year: number } | null;
  /** What was said when the year that takes it was proposed. */
  proposed: { note: string | null; by_label: string | null; at: string | null } | null;
}

export interface ReserveTransfer {
  on: string;
  /** The forecast's week. */
  week: number | null;
  minor: number;
}

export interface PricedReserve {
  target_annual_minor: number;
  moved_minor: number;
  still_to_move_minor: number;
  /** Null where it is not known for the year. */
  balance_minor: number | null;
  spent_minor: number;
  monthly_minor: number;
  next_transfer: ReserveTransfer | null;
  next_call: { what: string; from: string; to: string; estimate_minor: number } | null;
}

export interface NextJob {
  /** Null for work that the reserve pays and that is no job yet. */
  job: string | null;
  name: string;
  short: string;
  head: string | null;
  status: string;
  year: number | null;
  on: string | null;
  moved_from: number | null;
  booked: boolean;
  where: string | null;
  price_minor: number;
  hours_left: number | null;
  from_reserve: boolean;
  /** The span of work that the reserve pays. */
  from: string | null;
  to: string | null;
  every_words: string | null;
  last_done: { on?: string | null; hours?: number | null } | null;
  equipment: { meter: { last: number } | null; hours_per_day: number | null } | null;
  estimate: { items: { what: string; minor: number }[]; current_minor: number };
}

export interface SystemEntry {
  label: string;
  next: NextJob | null;
}

export interface OutsideJob {
  on: string;
  what: string;
  head: string;
  line_name: string;
  /** "paid", "committed", "awaiting" or another. */
  state: string;
  amount_minor: number;
}

export interface PricedMaintenance {
  currency: string;
  fiscal_year: number;
  plan: {
    status: string | null;
    version: number;
    approved_version: number | null;
    /** Set when the reader sees one department's lines. */
    dept: string | null;
    heads: string[];
  };
  line: PricedLine | null;
  bridge: VarianceBridge;
  jobs: PricedJob[];
  deferrals: Deferral[];
  reserve: PricedReserve | null;
  calendar: SystemEntry[];
  parts_order: {
    number: string | null;
    order: string;
    job: string;
    state: string;
    waiting_for: { name: string }[];
  } | null;
  booked: { minor: number; jobs: { job: string; name: string; estimate_minor: number }[] };
  outside_jobs: OutsideJob[];
}
