/** The cash forecast and the funding requests, which the network service works out and keeps. Money is in hundredths, also of a yen. */
import type { CashRules } from '../company/rules';

export const CASH_ZOOMS = ['day', 'week', 'month'] as const;
export const CONFIDENCES = ['high', 'medium', 'low'] as const;
export const CASHCALL_STATES = ['drafted', 'sent', 'part_paid', 'received', 'cancelled'] as const;

export type CashZoom = (typeof CASH_ZOOMS)[number];
export type Confidence = (typeof CONFIDENCES)[number];
export type CashCallState = (typeof CASHCALL_STATES)[number];

export interface CashItem {
  on: string;
  minor: number;
  /** "firm" or "plan". */
  class: string;
  /** Such as "payroll", "reserve", "bills" or "ordered". */
  group: string;
  what: string;
  line: string | null;
  head: string | null;
  target: string | null;
}

export interface BasisPeriod {
  starts: string;
  ends: string;
  in_firm_minor: number;
  in_option_minor: number;
  out_firm_minor: number;
  out_plan_minor: number;
}

/** Its balances are those at its end. */
export interface CashPeriod extends BasisPeriod {
  label: string;
  week: number | null;
  isoWeek: string | null;
  today: boolean;
  /** Without any top-up. */
  balance_minor: number;
  balance_cautious_minor: number;
  topup_in_minor: number;
  balance_with_topups_minor: number;
  below_floor: boolean;
  items: CashItem[];
}

/** `first` and `last` number the periods from 1. */
export interface TopUpCovers {
  unit: CashZoom;
  first: number;
  last: number;
  from: string;
  to: string;
}

export interface TopUpWorking {
  before_on: string | null;
  balance_before_minor: number | null;
  money_out_minor: number | null;
  money_in_minor: number | null;
  /** Without this top-up. */
  lowest_minor: number | null;
  lowest_on: string | null;
  needed_minor: number | null;
  floor_minor: number | null;
  opening_minor: number | null;
  cautious_minor: number | null;
  as_of: string | null;
}

export interface BreakdownRow {
  /** The kind of row, such as "payroll", "planned" or "next_year". */
  what: string;
  minor: number;
  class: 'firm' | 'plan' | null;
  on: string | null;
  /** The people or payees behind it. */
  names: string[];
}

export interface NextYearBasis {
  fiscal_year: number;
  /** "previous": that year has no budget yet, so its months repeat the year before. */
  status: 'approved' | 'previous' | 'proposed';
  months: string[];
}

export interface CashTopUp {
  period: number;
  due_on: string;
  ask_by: string;
  ask_today: boolean;
  amount_minor: number;
  cautious_amount_minor: number | null;
  confidence: Confidence;
  firm_bp: number | null;
  why: string[];
  covers: TopUpCovers;
  working: TopUpWorking | null;
  breakdown: BreakdownRow[];
  next_year: NextYearBasis | null;
  confidence_base: Confidence | null;
  /** The balance that it rests on is old. */
  stale: boolean;
  as_of: string | null;
}

export interface OperatingNow {
  ref: string;
  name: string;
  /** The balance as the bank last gave it. */
  read: { minor: number; at: string | null };
  movements: {
    at: string;
    what: string;
    ref: string | null;
    amount_minor: number;
    balance_after_minor: number;
    kind: 'bill' | 'txn';
    object: string | null;
  }[];
  balance_minor: number;
  at: string | null;
}

export interface CallStamp {
  at: string | null;
  by: string | null;
  name: string | null;
}

/** A funding request: the owner is asked to pay one top-up. */
export interface CashCall {
  id: string;
  state: CashCallState;
  rev: number;
  amount_minor: number;
  currency: string;
  due_on: string;
  ask_by: string | null;
  received_minor: number;
  left_minor: number;
  received: { minor: number; on: string; txn: string | null }[];
  reference: string | null;
  /** The payment request that collects it. */
  request: string | null;
  number: string | null;
  pdf: { doc: string; name: string | null; sha256: string | null; draft: boolean } | null;
  /** The payer, who is `linked` as a person on the network service. */
  to: { tolvik_uid: string | null; email: string | null; name: string | null; linked: boolean } | null;
  covers: TopUpCovers | null;
  confidence: Confidence | null;
  why: string[];
  next_year: NextYearBasis | null;
  breakdown: BreakdownRow[];
  working: TopUpWorking | null;
  floor_minor: number | null;
  low_minor: number | null;
  forecast_sha: string | null;
  drafted: CallStamp | null;
  sent: CallStamp | null;
  /** What had been received stays, and what was left is no longer asked. */
  cancelled: (CallStamp & { reason: string | null; received_minor: number; left_minor: number }) | null;
  account: string | null;
  pay: {
    url: string | null;
    payer: string | null;
    paid_at: string | null;
    paid_from: string | null;
    /** The owner won't pay it, or not the rest. The forecast counts it until it is cancelled. */
    declined: boolean;
  } | null;
  /** A draft that still waits on this Mac. */
  queued?: true;
  /** Money of the owner's that may have paid it, in bank lines without its reference. The service knows of none. */
  unnamed?: { minor: number; on: string; parts?: number };
}

export interface CashSeries {
  labels: string[];
  starts: string[];
  without_minor: number[];
  with_minor: number[];
  floor_minor: number | null;
}

/** The budget still counts it, though it is not expected to be paid this year. */
export interface ExcludedItem {
  minor: number;
  head: string | null;
  name: string;
  words: string;
  /** Such as "renewed" or "paid_on". */
  why: string;
  days: string[];
}

export interface CashAnswer {
  as_of: string;
  as_of_at: string | null;
  time_zone: string;
  currency: string;
  fiscal_year: number;
  by: CashZoom;
  cadence: CashRules['cadence'];
  rules: CashRules;
  inputs_sha: string;
  opening: {
    minor: number;
    accounts: { ref: string; name: string; minor: number; currency: string; at: string | null; role: string }[];
    /** When the operating account's balance was read. */
    at: string | null;
    stale: boolean;
    operating: { ref: string; name: string } | null;
    /** Recorded since that reading, and part of the opening. */
    since_read_minor: number;
  };
  operating_now: OperatingNow | null;
  floor_minor: number | null;
  needs_floor: boolean;
  window: { from: string; to: string; weeks_from: string; horizon_to: string };
  periods: [CashPeriod, ...CashPeriod[]];
  topups: CashTopUp[];
  topups_unit: 'week' | 'month';
  series: CashSeries | null;
  cautious_topups: { due_on: string; period: number; ask_by: string; amount_minor: number }[];
  low_minor: number | null;
  /** The number of the first week that falls below the floor without top-ups. */
  first_below: number | null;
  total_minor: number;
  /** The weeks on which the top-ups are worked out, at every zoom. */
  basis_periods: BasisPeriod[];
  excluded: ExcludedItem[];
  excluded_minor: number;
  funded: {
    received_minor: number;
    asked_minor: number;
    needed_minor: number;
    projected_minor: number;
    reserve_minor: number;
    charter_net_minor: number;
  };
  requests: CashCall[];
  next_year: { fiscal_year: number; status: string } | null;
}

/** What the signed-in person may do on a company's cash screens. */
export interface CashSeat {
  read: boolean;
  prepare: boolean;
  rules: boolean;
  manager: string | null;
  owner: string | null;
  role: string | null;
  yacht: string;
  readOnly: boolean;
}

type Dues = Pick<CashTopUp, 'due_on' | 'amount_minor'>;

/** A request stands for a top-up, or for another draft of it, when both are the same sum on the same day. */
export function isSameDues(one: Dues, other: Dues): boolean {
  return one.due_on === other.due_on && one.amount_minor === other.amount_minor;
}

type Need = Pick<CashCall, 'due_on' | 'covers'>;

/** Top-ups of one forecast never cover the same day, so two that do were proposed one after the other. */
export function isSameNeed(one: Need, other: Need): boolean {
  if (!one.covers || !other.covers) return one.due_on === other.due_on;
  return one.covers.from <= other.covers.to && other.covers.from <= one.covers.to;
}

/** The first request for it that is not cancelled. */
export function callFor(topup: Dues, calls: readonly CashCall[]): CashCall | null {
  return calls.find((call) => call.state !== 'cancelled' && isSameDues(call, topup)) ?? null;
}

/** Sent, and neither paid in full nor cancelled. */
export function isOpenCall({ state }: Pick<CashCall, 'state'>): boolean {
  return state === 'sent' || state === 'part_paid';
}

export function isAsked(call: Pick<CashCall, 'state'>): boolean {
  return isOpenCall(call) || call.state === 'received';
}
