/** A charter with its advance (the APA) as the service answers it, and the statement and checklist of its close. */
import type { ForeignAmount } from '#shared/budget/report/records';
import { apaStatement, crewFood } from '#shared/budget/rules/advance-and-stock';
import { sumBy } from '#shared/collections';
import { daysBetween, isDay } from '#shared/days';
import { isOneOf, numberOr, text } from '#shared/values';

const CREW_FOOD_RATE_MINOR = 3000;
const EVIDENCE = ['receipt', 'lost_receipt_note', 'estimate', 'bank_line'] as const;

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

export type ApaReceipt = { minor: number; on?: string; number?: string | null; reference?: string | null };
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
  received?: ApaReceipt[];
  received_minor?: number;
  topups?: ApaReceipt[];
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

function whole(value: unknown): number {
  return Math.trunc(numberOr(value, 0));
}

function nightsOf({ starts_on, ends_on }: CharterPeriod): number {
  return isDay(starts_on) && isDay(ends_on) ? Math.max(0, daysBetween(starts_on, ends_on)) : 0;
}

function crewFoodOf(period: CharterPeriod): number {
  if (nightsOf(period) === 0) return 0;
  const { terms, crew_food: food } = period.charter ?? {};
  const rate_minor = whole(food?.rate_minor ?? CREW_FOOD_RATE_MINOR);
  return crewFood({ ...period, terms, charged: food?.charged, crew: whole(period.crew), rate_minor }).crew_food_minor;
}

function statementLineOf(line: SpendLine): StatementLine {
  return {
    alloc: line.alloc ?? null,
    on: line.on ?? null,
    what: line.what ?? null,
    group: line.group ?? 'other',
    amount_minor: whole(line.amount_minor),
    original: line.original ?? null,
    evidence: line.evidence ?? null,
    doc: line.doc ?? null,
  };
}

/** Unless told otherwise it holds back what is still on order, as far as that is due back, or more if the record says so. */
export function draftOf({ period, apa, lines, open_orders }: CharterAccount, holdbackMinor?: number): Statement {
  const account = {
    received_minor: (apa?.received ?? []).map(({ minor }) => whole(minor)),
    topups_minor: (apa?.topups ?? []).map(({ minor }) => whole(minor)),
    lines: lines.map((line) => ({
      ...statementLineOf(line),
      estimated: line.estimated ?? line.evidence === 'estimate',
    })),
    leftovers_minor: whole(apa?.leftovers_minor),
    crew_food_minor: crewFoodOf(period),
    guest_days: whole(period.guests) * nightsOf(period),
  };
  const onOrder = sumBy(open_orders, (order) => whole(order.amount_minor));
  const dueBack = Math.max(0, apaStatement(account).due_back_minor);
  const holdback_minor = holdbackMinor ?? Math.max(whole(apa?.holdback_minor), Math.min(onOrder, dueBack));
  return {
    v: 1,
    ...(apa?.qzid && { apa: apa.qzid }),
    period: period.qzid,
    seq: 1,
    currency: apa?.currency?.toUpperCase() || 'EUR',
    guest_days: account.guest_days,
    leftovers_minor: account.leftovers_minor,
    crew_food_minor: account.crew_food_minor,
    food_bar_per_guest_day_minor: null,
    ...apaStatement({ ...account, holdback_minor }),
    lines: lines.map(statementLineOf),
  };
}

export function checklistOf({ period, apa, lines, open_orders }: CharterAccount): Checklist {
  const ticked = (check: Check) => apa?.checklist?.[check] === true;
  const count = (kind: SpendLine['evidence']) => lines.filter(({ evidence }) => evidence === kind).length;
  const without = lines.filter(({ evidence }) => !isOneOf(evidence, EVIDENCE)).map(({ target }) => text(target));
  const items = {
    evidence: without.length === 0 && open_orders.length === 0,
    high_value_count: ticked('high_value_count'),
    cash_box_counted: ticked('cash_box_counted'),
    leftovers: ticked('leftovers'),
    crew_food: ticked('crew_food') || typeof period.charter?.terms === 'string',
    fx_lines: ticked('fx_lines') || !lines.some(({ original }) => original),
    gratuity_apart: ticked('gratuity_apart'),
  };
  const missing = CHECKLIST.filter((check) => !items[check]);
  return {
    items,
    done: CHECKLIST.length - missing.length,
    of: CHECKLIST.length,
    missing,
    evidence: {
      receipts: count('receipt'),
      notes: count('lost_receipt_note'),
      estimates: count('estimate'),
      bank_lines: count('bank_line'),
      without,
    },
    open_orders: open_orders.length,
  };
}

type TopupRequest = NonNullable<Advance['topup_requests']>[number];

function unpaidOf({ minor, number, reference }: TopupRequest, payments: readonly ApaReceipt[]): number {
  const own = payments.filter(
    (payment) => (number && payment.number === number) || (reference && payment.reference === reference),
  );
  return Math.max(0, minor - sumBy(own, (payment) => payment.minor));
}

/** A top-up whose invoice was cancelled asks for nothing any more, which the invoice alone tells. */
export async function withoutCancelled<Detail extends Pick<CharterDetail, 'apa'>>(
  detail: Detail,
  show: (invoice: number) => Promise<{ ok: true; invoice: { state: string } } | { ok: false } | null>,
): Promise<Detail> {
  const { apa } = detail;
  if (!apa?.topup_requests) return detail;
  const shown = await Promise.all(
    apa.topup_requests.map(({ invoice }) => (typeof invoice === 'number' ? show(invoice) : null)),
  );
  const isCancelled = (index: number) => shown[index]?.ok === true && shown[index].invoice.state === 'canceled';
  const topup_requests = apa.topup_requests.filter((_request, index) => !isCancelled(index));
  return { ...detail, apa: { ...apa, topup_requests } };
}

/**
 * How the charterer was asked for what a statement leaves due, and what they paid of it. A top-up that the statement
 * counts as received was asked for during the charter, and one that was paid in full does not ask for the rest.
 */
export function closingTopup(
  apa: Advance | null,
  statement: Pick<Statement, 'received_minor' | 'top_up_due_minor'> | null,
) {
  const { received = [], topups = [], topup_requests = [] } = apa ?? {};
  const totalOf = (payments: readonly ApaReceipt[]) => sumBy(payments, ({ minor }) => minor);
  const counted = (statement?.received_minor ?? 0) - totalOf(received);
  const later = topups.filter((_topup, index) => totalOf(topups.slice(0, index + 1)) > counted);
  const during = topups.slice(0, topups.length - later.length);
  const received_minor = totalOf(later);
  const isPaidUp = received_minor >= (statement?.top_up_due_minor ?? 0);
  return {
    asked: topup_requests.findLast((request) => unpaidOf(request, isPaidUp ? during : topups) > 0) ?? null,
    /** What is still to come of all that was asked for. */
    asked_minor: sumBy(topup_requests, (request) => unpaidOf(request, topups)),
    /** The payment after which nothing was due any more. */
    received: (isPaidUp && later.at(-1)) || null,
    received_minor,
  };
}

/** What the late bills leave of the money held back for them. */
export function trueUpOf(holdbackMinor: number, estimateMinor: number, actualMinor: number): TrueUpDue {
  const left = holdbackMinor - (actualMinor - estimateMinor);
  return {
    actual_minor: actualMinor,
    estimate_minor: estimateMinor,
    refund_minor: Math.max(0, left),
    due_from_charterer_minor: Math.max(0, -left),
  };
}
