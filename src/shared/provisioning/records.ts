/**
 * Provisioning's records as they are stored and as they travel in the sync log. Money is in whole minor units,
 * quantities are in thousandths of their unit, times are ISO 8601 in UTC, and people are bare uuids.
 */
import type { Ability } from '#shared/abilities';
import type { Row } from '#shared/budget/plan/records';

type Stamp = { by?: string | null; at?: string | null };

export type OrderLine = {
  /** From 1, in order. */
  n: number;
  /** Null for a line of free text. */
  item?: string | null;
  text: string;
  qty_milli: number;
  unit?: string | null;
  /** For a whole unit. */
  price_minor?: number | null;
  price_to_confirm?: boolean;
  est_minor: number;
  /** The budget line chosen for it. */
  line?: string | null;
  use?: string | null;
  allergens?: string[];
  /** The guests who must not have it. */
  not_for?: string[];
  status?: string | null;
  received_milli?: number | null;
  maint?: string | null;
};

export type OrderPurpose = {
  /** A charter or an owner trip. */
  period?: string | null;
  label?: string | null;
  maint?: string | null;
  due_on?: string | null;
};

export type Delivery = {
  from?: string | null;
  to?: string | null;
  place?: string | null;
  berth?: string | null;
  contact?: string | null;
};

export type MoveToMake = { from: string; to?: string | null; amount_minor?: number | null; reason?: string | null };

export type Approval = Stamp & {
  role?: string | null;
  rule?: string | null;
  limit_minor?: number | null;
  over_plan?: boolean;
  reason?: string | null;
  /** The id of a move that was asked for already, or one to make. */
  move?: string | MoveToMake | null;
  quote_reason?: string | null;
  /** Of the order that the approver saw. */
  fingerprint?: string | null;
  /** A second person had to approve the same, so by itself it approves nothing. */
  half?: boolean;
  /** The order was sent back before it was approved in full. */
  withdrawn?: boolean;
  /** When the service heard of it. */
  received_at?: string | null;
  device?: { app: string; class: string };
};

export type SupplierChange = { before_minor: number; after_minor: number; note?: string | null; at?: string | null };

/** Something that was put to the approver. */
export type Question = { state?: string | null; [fact: string]: unknown };

export type CheckLevel = 'ok' | 'amber' | 'over' | 'unbudgeted';

/** What one group of an order's lines does to its budget line. */
export type GroupCheck = {
  line: string | null;
  head: string | null;
  line_name: string | null;
  amount_minor: number;
  level: CheckLevel;
  pct_after: number | null;
  over_by_minor: number;
};

type CheckWords = { label: string; note: string; at: string };

/** The order's worst group, with all of them beside it. */
export type LineCheck = CheckWords &
  Omit<GroupCheck, 'amount_minor'> & {
    kind: 'line';
    lines: GroupCheck[];
    /** The plan's, where the order is in another. */
    currency?: string;
    rate_date?: string | null;
  };

export type ApaCheck = CheckWords & {
  kind: 'apa';
  apa: string;
  period: string;
  level: Exclude<CheckLevel, 'unbudgeted'>;
  apa_left_after_minor: number;
  allowance_minor: number;
  allowance_used_after_minor: number;
};

export type OrderCheck = LineCheck | ApaCheck;

export type LeftOut = { allergen?: string | null; text?: string | null; guests?: string[] };

type Shipping = {
  eta?: string | null;
  incoterm?: string | null;
  ship_to_text?: string | null;
  /** That the goods are free of VAT, in words where there are some. */
  exemption_note?: unknown;
};

export type OrderBody = {
  v?: number;
  /** Given by the network service. */
  number?: string | null;
  state: string;
  dept: string;
  kind: string;
  for?: OrderPurpose | null;
  funding: string;
  supplier?: string | null;
  /** A supplier who has no record. */
  supplier_name?: string | null;
  language?: string | null;
  currency: string;
  deliver?: Delivery | null;
  lines: OrderLine[];
  /** The lines and the fees. */
  est_minor: number;
  fees_minor?: number | null;
  pay_by?: string | null;
  /** An order built from the guests' sheets also says what it was built from. */
  made?: (Stamp & { [fact: string]: unknown }) | null;
  /** Older orders have these two in place of `made`. */
  by?: string | null;
  created_at?: string | null;
  submitted?: (Stamp & { send_when_approved?: boolean; name?: string | null }) | null;
  review?: (Stamp & { state?: string | null; comment?: string | null }) | null;
  check?: OrderCheck | null;
  approvals?: Approval[];
  supplier_changes?: SupplierChange[];
  reapproval?: Question | null;
  difference?: Question | null;
  send?: (Stamp & { via?: string[]; marked?: boolean; note?: string | null }) | null;
  rejected?: (Stamp & { reason?: string | null }) | null;
  cancelled?: (Stamp & { reason?: string | null }) | null;
  links?: { bills?: string[]; txns?: string[]; cash_moves?: string[] } | null;
  /** Shipped from abroad. */
  intl?: Shipping | null;
  received_minor?: number | null;
  est_open_minor?: number | null;
  credit?: { state?: string | null; requested_minor?: number | null } | null;
  quote_reason?: string | null;
  send_on_approve?: boolean;
  /** What the guests' allergies kept out of an order built from their sheets. */
  left_out?: LeftOut[];
};
export type OrderRow = Row<OrderBody>;

/** Goods that came instead of a line's, or that were on no line. */
export type Substitute = {
  text?: string | null;
  qty_milli?: number | null;
  unit?: string | null;
  price_minor?: number | null;
};

export type ReceiptLine = {
  n: number;
  outcome?: string | null;
  received_milli?: number | null;
  refused_milli?: number | null;
  reason?: string | null;
  note?: string | null;
  sub?: Substitute | null;
  serials?: string[];
};

/** One delivery of one order. */
export type ReceiptBody = Stamp & {
  v?: number;
  order: string;
  offline?: boolean;
  photos?: string[];
  lines: ReceiptLine[];
  /** "as_ordered": so came every line that is not listed. */
  rest?: string | null;
  locations?: { default?: string | null; default_label?: string | null } | null;
  credit_minor: number;
  to_follow_minor: number;
  committed_after_minor: number;
  to_follow_at?: string | null;
};

export type ItemBody = {
  v?: number;
  name: string;
  /** By language. */
  names?: Record<string, unknown> | null;
  dept?: string | null;
  cat?: string | null;
  unit?: string | null;
  /** In whole units. */
  pack?: { size?: number | null } | null;
  /** Its home place. */
  location?: string | null;
  bin?: string | null;
  par?: { min_milli?: number | null; max_milli?: number | null } | null;
  critical?: boolean;
  high_value?: boolean;
  allergens?: string[];
  /** An open bottle is counted in tenths. */
  tenths?: boolean;
  /** The equipment that a spare fits. */
  fits?: string[];
  supplier?: string | null;
  last_price?: { minor?: number | null; currency?: string | null; on?: string | null; supplier?: string | null } | null;
  master?: string | null;
  budget_head?: string | null;
  lead_days?: number | null;
  part?: unknown;
};

export type PlaceBody = {
  v?: number;
  name: string;
  type?: string | null;
  dept?: string | null;
  bonded?: boolean;
  count?: { every?: string | null; counter?: string | null; blind?: boolean; first_on?: string | null } | null;
};

export type SupplierBody = {
  v?: number;
  name: string;
  types?: string[];
  ports?: string[];
  country?: string | null;
  currency?: string | null;
  language?: string | null;
  whatsapp?: string | null;
  email?: string | null;
  lead_days?: number | null;
  terms?: string | null;
  payment_days?: number | null;
  terms_days?: number | null;
  /** Its company uid at the network service. */
  counterparty?: string | null;
};

export type QuoteBody = {
  v?: number;
  for?: { order?: string | null } | null;
  supplier?: string | null;
  state?: string | null;
  amount_minor?: number | null;
  currency?: string | null;
  asked?: Stamp | null;
  received?: Stamp | null;
  [fact: string]: unknown;
};

/** Without `from` the goods came on board; without `to` they were used. */
export type StockMoveBody = {
  v?: number;
  item: string;
  from?: string | null;
  to?: string | null;
  qty_milli: number;
  at?: string | null;
  /** The count that made it. */
  count?: string | null;
};

export type CountLine = {
  item: string;
  counted_milli: number;
  expected_milli: number;
  cost_minor: number;
  /** Why it differs. */
  reason?: string | null;
};

export type CountBody = Stamp & {
  v?: number;
  location: string;
  kind?: string | null;
  blind?: boolean;
  note?: string | null;
  lines: CountLine[];
  variance?: { total_minor?: number | null } | null;
  approved?: Stamp | null;
};

/** Who reads or acts. */
export type Viewer = {
  uid: string | null;
  role: string | null;
  abilities: readonly Ability[];
  /** One of the maker's administrators, passing through. */
  elevated: boolean;
  dept: string | null;
  /** The person heads that department. */
  lead: boolean;
  /** Those who have left, and whose orders the person goes on with. */
  heirOf: readonly string[];
};
