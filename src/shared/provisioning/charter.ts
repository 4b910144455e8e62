/** A charter with its advance (the APA) as the service answers it, and the statement and checklist of its close. */
import type { ForeignAmount } from '#shared/budget/report/records';

export const EVIDENCE = ['receipt', 'lost_receipt_note', 'estimate', 'bank_line'] as const;

export const CHECKLIST = [
  'evidence',
  'high_value_count',
  'cash_box_counted',
  'leftovers',
  'crew_food',
  'fx_lines',
  'gratuity_apart',
] as const;
export type Check = (typeof CHECKLIST)[number];

export type ApaState =
  | 'planned'
  | 'open'
  | 'statement_sent'
  | 'acknowledged'
  | 'settling'
  | 'settled'
  | 'closed'
  | 'true_up_sent'
  | 'true_up_acknowledged';

export type CharterPeriod = {
  qzid: string;
  name?: string | null;
  status?: string | null;
  starts_on: string;
  ends_on: string;
  guests?: number | null;
  crew?: number | null;
  charter?: {
    fee_minor?: number | null;
    commission_bp?: number | null;
    allowance_bp?: number | null;
    terms?: string | null;
    broker?: { name?: string | null; email?: string | null; iban?: string | null } | null;
    crew_food?: { charged?: boolean | null; rate_minor?: number | null } | null;
  } | null;
  source?: { charter_no?: string | null } | null;
};

export type ApaPayment = { minor: number; on?: string; number?: string | null; reference?: string | null };
type Approved = { at: string; by_label: string | null };
export type Acknowledgement = { at: string; by: string | null; how: 'manual' | 'esign'; note?: string | null };

/** What goes back to the charterer, or what they still owe. */
export type ApaRefund = {
  kind: 'refund' | 'top_up';
  minor: number;
  state: 'due' | 'sent' | 'received' | 'matched';
  /** The day on which it was paid. */
  on: string | null;
  matched_on: string | null;
  expected_on?: string | null;
  bill: string | null;
  approved?: Approved | null;
  topup?: { number: string | null; reference: string | null; on: string | null };
};

export type TrueUpDue = {
  actual_minor: number;
  estimate_minor: number;
  refund_minor: number;
  due_from_charterer_minor: number;
};

export type TrueUp = TrueUpDue & {
  seq: number;
  sent: { at: string; email: string };
  ack?: Acknowledgement;
  bill?: string;
  approved?: Approved | null;
};

export type LateBill = {
  bill: string;
  minor: number;
  number: string | null;
  payee: string | null;
  on: string | null;
  arrived_on: string;
  order: { order: string; number: string | null } | null;
};

export type Advance = {
  v?: number;
  qzid?: string;
  period: string;
  state: ApaState;
  currency?: string | null;
  received?: ApaPayment[];
  received_minor?: number;
  topups?: ApaPayment[];
  topups_minor?: number;
  /** The invoices that asked the charterer for more. */
  topup_requests?: {
    minor: number;
    at: string;
    number: string | null;
    reference: string | null;
    invoice: number | null;
  }[];
  /** The value of what stays aboard, which the yacht buys back. */
  leftovers_minor?: number;
  holdback_minor?: number;
  checklist?: Partial<Record<Check, boolean>>;
  sent?: { at: string; email: string };
  ack?: Acknowledgement;
  refund?: ApaRefund | null;
  true_ups?: TrueUp[];
  late_bills?: LateBill[];
  true_up_due?: TrueUpDue | null;
};

export type StatementLine = {
  alloc: string | null;
  on: string | null;
  /** An estimate's begins with its order's number and " · ". */
  what: string | null;
  group: string;
  amount_minor: number;
  original: ForeignAmount | null;
  evidence: (typeof EVIDENCE)[number] | null;
  doc: string | null;
};

export type SpendLine = Partial<StatementLine> & { target?: string | null; estimated?: boolean | null };

export type Statement = {
  v: 1;
  apa?: string;
  period: string;
  /** 1, and 2 for a true-up. */
  seq: number;
  currency: string;
  guest_days: number;
  /** With the top-ups. */
  received_minor: number;
  topups_minor?: number;
  by_group_minor: Record<string, number>;
  leftovers_minor: number;
  crew_food_minor: number;
  spent_minor: number;
  estimated_minor: number;
  due_back_minor: number;
  holdback_minor: number;
  refund_now_minor: number;
  top_up_due_minor: number;
  food_bar_per_guest_day_minor: number | null;
  lines: StatementLine[];
  note?: string | null;
  made?: { at: string; by: string };
};

export type Checklist = {
  items: Record<Check, boolean>;
  done: number;
  of: number;
  missing: Check[];
  evidence: { receipts: number; notes: number; estimates: number; bank_lines: number; without: string[] };
  open_orders: number;
};

/** What a statement and a checklist are worked out from. */
export type CharterAccount = {
  period: CharterPeriod;
  apa: Advance | null;
  lines: SpendLine[];
  open_orders: { order: string; number: string | null; amount_minor: number }[];
};

export type CharterDetail = CharterAccount & {
  orders: {
    order: string;
    number: string | null;
    /** By name. */
    supplier: string | null;
    dept: string;
    state: string;
    funding: string;
    est_minor: number;
    received_minor: number | null;
  }[];
  figures: {
    received_minor: number;
    topups_minor: number;
    spent_minor: number;
    committed_minor: number;
    balance_minor: number;
    allowance_bp: number;
    allowance_minor: number;
    allowance_used_minor: number;
    low: boolean;
    low_bp: number;
  };
  refund: ApaRefund | null;
  /** The bill of a refund that was rejected or withdrawn in To Pay, where no list has it any more. */
  dropped_refund?: string | null;
  /** When the stalest of the company's banks last answered. */
  bank_at?: string | null;
  /** Of the budget in which it begins. */
  fiscal_year?: number;
  /** The first one sent. */
  statement: Statement | null;
  statements: Statement[];
  draft: Statement | null;
  checklist: Checklist;
};
