/** What a budget report is built from, and the report itself. The network service answers the same shape. */
import type { Basis, EngineComponent, LineState, Runway } from '../engine/figures';
import type {
  AllocBody,
  ApaBody,
  Bucket,
  BudgetKind,
  Funding,
  Keyed,
  LineBody,
  LineMatch,
  LineMethod,
  LineRow,
  MarketReference,
  PeriodRow,
  PlanBody,
  PlanProfile,
  PlanRow,
  PlanStatus,
  PlanUse,
  RateRule,
  ReserveBody,
  ReserveCall,
  Row,
  SeasonWindow,
  VersionLine,
} from '../plan/records';
import type { Movement } from '../rules/default-placement';
import type { HowFacts } from '../words/how';
import type { MarketRate, UnitRate } from './market-rates';

export type { Basis };

export type MoneyKind = 'txn' | 'cash_move' | 'bill' | 'order' | 'payroll_run' | 'own_money';
export type ForeignAmount = { minor: number; currency: string };

/** The share of an order that lies on one line. */
export type OrderPart = {
  line: string | null;
  head?: string | null;
  funding: Funding;
  period?: string | null;
  weight: number;
};

/** One thing that costs money. */
export type MoneyItem = Movement & {
  kind: MoneyKind;
  /** The type of its source in the sync log. */
  type: string;
  /** Its id. Further pieces of a split bank line or of an order add "#2", "#3" and so on. */
  target: string;
  /** The day that the cost is for, such as the first day of a charter. A payment has that of the bill that it settles. */
  for_date?: string | null;
  /** Positive for money spent; in the plan's currency unless `unconverted`. */
  amount_minor: number;
  unconverted?: boolean;
  original?: ForeignAmount | null;
  what: string;
  /** The `target` of the bill, order or payroll run that this payment pays. */
  settles?: string | null;
  /** It only seems to pay that order, and may be for something else. */
  is_likely?: boolean;
  /** The `target` of the purchase that a refund gives back. */
  refunds?: string | null;
  state?: string | null;
  due?: string | null;
  period?: string | null;
  order?: string | null;
  landed?: string | null;
  order_parts?: OrderPart[] | null;
  order_number?: string | null;
  invoice_number?: string | null;
  /** It asks for the money beforehand, and the invoice over the same sum still comes. */
  is_proforma?: boolean;
  /** That invoice came and was rejected, so a later one is for something else. */
  is_invoiced?: boolean;
  /** What its paper comes to, in its own currency. It may ask for less, as a deposit was paid ahead. */
  printed_minor?: number | null;
  /** Its paper names purchases that may have bills of their own. */
  repeats?: 'receipt' | 'statement' | null;
  via?: 'card' | 'bank';
  own_transfer?: boolean;
  cash_topup?: boolean;
  reserve_in?: boolean;
  move?: string | null;
  apa_box?: boolean;
  bill?: string | null;
  est?: number | null;
  est_open?: number | null;
  received_value?: number | null;
  total?: number | null;
  repaid?: boolean;
  /** How a page opens its source. */
  open?: { transferId?: string; bill?: string; order?: string } | null;
};

/** What a plan that waits for a decision is compared with. */
export type ChangesBase = {
  kind: 'version' | 'previous_year';
  fiscal_year: number;
  version: number;
  lines: readonly Omit<VersionLine, 'monthly_minor'>[];
  bodies: readonly Keyed<LineBody>[];
};

/** Each line's months in the approved version in force. */
export type SpendBase = Record<string, number[]>;

export type ReportInput = {
  plan: PlanRow;
  lines: LineRow[];
  periods: PeriodRow[];
  apa: Row<ApaBody>[];
  reserve: Row<ReserveBody> | null;
  money: MoneyItem[];
  /** By the `target` of the money placed. */
  allocs: Record<string, AllocBody>;
  as_of: string;
  basis?: Basis | null;
  /** "all", "season", "off", or "season:" and a season's key. */
  season?: string | null;
  base?: SpendBase | null;
  unit_rates?: readonly UnitRate[] | null;
  comments?: Record<string, number> | null;
  pending_entries?: number;
  pending_orders?: number;
  as_of_seq?: number;
  /** A first budget shown in this shape. */
  carried?: boolean;
  as_of_at?: string | null;
  time_zone?: string | null;
  against?: ChangesBase | null;
  roster_year_minor?: number | null;
  /** The same view of the year as the service tells it. What was spent is taken from it instead of from `money`. */
  told?: BudgetReport | null;
};

export type WorkedComponent = {
  key: string;
  sub: string | null;
  unit: string | null;
  qty: number;
  qty_done: number;
  done_from: 'periods' | 'logs' | 'phasing';
  qty_left: number;
  factor_milli: number;
  rate_rule: RateRule;
  plan_rate_minor: number;
  rate_minor: number;
  rate_from: RateRule;
  amount_minor: number;
};

export type ProjectionWorking = {
  rule: 'months' | 'use' | 'on_plan';
  plan_rest_minor: number;
  still_to_come_minor: number;
  committed_future_minor: number;
  committed_covers: boolean;
  components?: WorkedComponent[];
};

export type ReportLine = {
  qzid: string;
  head: string | null;
  name: string;
  bucket: Bucket;
  method: LineMethod;
  category: string | null;
  parent: string | null;
  dept: string | null;
  source: string | null;
  budget_minor: number;
  monthly_minor: number[];
  paid_minor: number;
  spent_minor: number;
  committed_minor: number;
  ordered_minor: number;
  incurred_minor: number;
  /** Received, not invoiced. */
  rni_minor: number;
  apa_minor: number;
  plan_to_date_minor: number;
  to_come_minor: number;
  projected_minor: number;
  delta_minor: number;
  left_minor: number;
  needs_minor: number;
  state: LineState;
  needs_note: boolean;
  noted: boolean;
  variance_note: NonNullable<LineBody['variance_note']> | null;
  match: LineMatch | null;
  market: MarketReference | null;
  how: string;
  how_facts: HowFacts;
  movements: number;
  comments: number;
  projection: ProjectionWorking;
  market_rates?: MarketRate[];
  monthly_paid_minor: number[];
  components?: EngineComponent[];
};

export type ReportPlan = {
  qzid: string;
  fiscal_year: number;
  start_month: number;
  currency: string;
  status: PlanStatus;
  version: number;
  approved_version: number | null;
  kind: BudgetKind;
  basis: Basis;
  /** Every amount is what was paid or is owed, so VAT is in it, also where it is reclaimed. */
  vat_basis: 'gross';
  as_of: string;
  elapsed_bp: number;
  season: string;
  season_window: SeasonWindow | null;
  proposed: NonNullable<PlanBody['proposed']> | null;
  changes_asked: NonNullable<PlanBody['changes_asked']> | null;
  use: PlanUse | null;
  use_done: Record<string, number>;
  profile: PlanProfile | null;
  as_of_at: string | null;
  time_zone: string | null;
  carried?: true;
};

export type ReportTotals = {
  budget_minor: number;
  paid_minor: number;
  spent_minor: number;
  committed_minor: number;
  incurred_minor: number;
  ordered_minor: number;
  rni_minor: number;
  plan_to_date_minor: number;
  left_minor: number;
  needs_minor: number;
  projected_minor: number;
  delta_minor: number;
  lines_over: number;
  over_once_paid: number;
  will_be_over: number;
  needs_note: number;
  unbudgeted_minor: number;
  unaccounted_minor: number;
  awaiting_approval_minor: number;
  apa: { received_minor: number; topups_minor: number };
};

export type ReportBucket = Runway & {
  bucket: Bucket;
  paid_minor: number;
  spent_minor: number;
  committed_minor: number;
  plan_to_date_minor: number;
};

export type ReportReserve = {
  target_annual_minor: number;
  monthly_minor: number;
  expected_moved_minor: number;
  moved_minor: number;
  spent_minor: number;
  /** Null in other years than the one whose opening balance is known. */
  balance_minor: number | null;
  behind_minor: number;
  account: string | null;
  next_call: Required<ReserveCall> | null;
};

export type ReportMonth = { month: string; budget_minor: number; paid_minor: number; committed_minor: number };

type Difference = { from_minor: number; to_minor: number; delta_minor: number; delta_bp: number | null };

export type ChangeRow = Difference & {
  line: string;
  head: string | null;
  name: string;
  bucket: Bucket;
  reason: { from: string; text: string };
};

export type Changes = Difference & {
  against: Pick<ChangesBase, 'kind' | 'fiscal_year' | 'version'> & { words: string };
  title: string;
  lines: ChangeRow[];
};

export type BudgetReport = {
  plan: ReportPlan;
  totals: ReportTotals;
  buckets: ReportBucket[];
  reserve: ReportReserve | null;
  lines: ReportLine[];
  months: ReportMonth[];
  unconverted: ForeignAmount[];
  pending: { entries: number; orders: number };
  as_of_seq: number;
  changes: Changes | null;
  unbudgeted: { what: string; minor: number; on: string }[];
};
