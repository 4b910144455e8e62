/** The year's report to a yacht's owner, as the network service builds it. Money is in minor units of its currency. */
import type { TopUpCovers } from '#shared/cash/forecast';
import { joinWords } from '#shared/text';
import type { LineState } from '../engine/figures';
import { say0250 } from '../words/screen-formats';
import { WORDS_0250 } from '../words/screen-table';

export interface ApprovedPlan {
  approved?: { version?: number; at?: string } | null;
  approved_version?: number | null;
  version?: number | null;
}

export interface LineToNote {
  line: string;
  name: string;
  head: string | null;
  state: LineState;
  delta_minor: number;
}

export interface ReportSend {
  sent: { at: string } | null;
  needs_note: LineToNote[];
  /** Why it cannot be sent. */
  words: string | null;
  can_send: boolean;
}

export interface YearSection {
  budget_minor: number;
  projected_minor: number;
  projected_pct: number;
  delta_minor: number;
  paid_minor: number;
  paid_pct: number;
  committed_minor: number;
  paid_committed_minor: number;
  plan_to_date_minor: number;
  /** Paid and committed, less the plan to date. */
  against_plan_minor: number;
  left_minor: number;
  needs_minor: number;
}

export interface OverRow {
  line: string;
  name: string;
  head: string | null;
  budget_minor: number;
  projected_minor: number;
  delta_minor: number;
  note: { text: string; by_name: string | null } | null;
  needs_note: boolean;
  how: string;
}

export interface ChartersSection {
  weeks: number;
  closed: { count: number; fees_minor: number } | null;
  fees_minor: number;
  net_income_minor: number;
  apa_costs: { words: string; minor: number } | null;
  net_cost_minor: number;
}

export interface ReportTopUp {
  amount_minor: number;
  due_on: string;
  ask_by: string;
  ask_today: boolean;
  covers: TopUpCovers | null;
  confidence: string;
  breakdown: { what: string; on: string | null; minor: number }[];
}

/** The balance of the operating account, and when it was read. */
export interface OpeningBalance {
  accounts: { role: string; minor: number; at: string | null }[];
  minor: number;
  at: string | null;
}

export interface CashSection {
  topups: ReportTopUp[];
  /** Each week's end, without any top-up. */
  weeks: { starts: string; without_minor: number }[];
  /** The funding requests that wait for the owner. */
  requests: string[] | null;
  opening: OpeningBalance;
  floor_minor: number | null;
}

export interface Settlement {
  kind: string;
  minor: number;
  state: string;
  on: string | null;
}

export interface ApaRow {
  name: string;
  /** That of its amounts, if it isn't the report's. */
  currency?: string | null;
  starts_on: string;
  ends_on: string;
  received_minor: number;
  settlement: Settlement | null;
  /** Settled in the last weeks. */
  recent: boolean;
  open: boolean;
  state: string;
  opened_on: string | null;
  words: string | null;
}

/** Its sums are those in the report's currency. */
export interface ApaSection {
  rows: ApaRow[];
  refunds_minor: number;
  topups_minor: number;
}

export interface ReconciliationSection {
  /** `currency` as in `ApaRow`. */
  accounts: { role: string; balance_minor: number; currency?: string | null; at_words: string }[];
  atm_cash: { minor: number } | null;
}

export interface OpenMove {
  from: { name: string };
  to: { name: string };
  reason: string | null;
  amount_minor: number;
  asked_at: string;
  asked_by_name: string | null;
  decides: string;
}

export interface MovesSection {
  applied: unknown[];
  open: OpenMove[];
  /** Orders that were approved over their line's plan. */
  approved: unknown[];
}

export interface MarketSection {
  rows: {
    name: string;
    head: string | null;
    budget_minor: number | null;
    projected_minor: number;
    min_minor: number;
    max_minor: number;
  }[];
  /** The length band, such as "40-50". */
  band: string;
  use: string;
  programme: string;
  set: string;
}

export interface MonthsSection {
  /** "YYYY-MM", in fiscal order. */
  keys: string[];
  lines: { line: string; name: string; head: string | null; monthly_minor: number[]; budget_minor: number }[];
  totals_minor: number[];
  total_minor: number;
}

export interface OwnerReport {
  title?: string | null;
  currency?: string | null;
  fiscal_year: number;
  yacht: string;
  basis?: string | null;
  as_of_at: string;
  as_of_day_words?: string | null;
  plan: ApprovedPlan;
  send: ReportSend;
  sections: {
    year: YearSection;
    over?: { rows: OverRow[] } | null;
    charters?: ChartersSection | null;
    cash?: CashSection | null;
    apa?: ApaSection | null;
    reconciliation?: ReconciliationSection | null;
    moves?: MovesSection | null;
    market?: MarketSection | null;
    by_month?: MonthsSection | null;
  };
}

/** Numbers above ten are written in digits. */
export function notesNeededWords(names: readonly string[]): string {
  const listed = joinWords(names);
  if (names.length === 1) return say0250('phase3.notes_needed_one', { names: listed });
  const count = WORDS_0250.phase3.counts[names.length - 2] ?? names.length;
  return say0250('phase3.notes_needed', { count, names: listed });
}
