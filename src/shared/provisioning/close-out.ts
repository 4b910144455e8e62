/** The rules of a charter's close: its statement and checklist, the top-up that it asks for, and what late bills change. */
import { apaStatement, crewFood } from '#shared/budget/rules/advance-and-stock';
import { sumBy } from '#shared/collections';
import { daysBetween, isDay } from '#shared/days';
import { isOneOf, numberOr, text } from '#shared/values';
import {
  type Advance,
  type ApaPayment,
  CHECKLIST,
  type CharterAccount,
  type CharterDetail,
  type CharterPeriod,
  type Check,
  type Checklist,
  EVIDENCE,
  type SpendLine,
  type Statement,
  type StatementLine,
  type TrueUpDue,
} from './charter';

export const HOLDBACK_FOR_MAX = 80;
export const HOLDBACK_FOR_TOO_LONG = `Say what is held back for in ${HOLDBACK_FOR_MAX} characters or fewer, like the wine invoice`;
const CREW_FOOD_RATE_MINOR = 3000;

function whole(value: unknown): number {
  return Math.trunc(numberOr(value, 0));
}

/** Nobody was aboard for a charter that was cancelled, though it has its days. */
function nightsOf({ status, starts_on, ends_on }: Omit<CharterPeriod, 'charter'>): number {
  if (status === 'cancelled' || !isDay(starts_on) || !isDay(ends_on)) return 0;
  return Math.max(0, daysBetween(starts_on, ends_on));
}

/** What the charterer pays a day for the food of one of the crew, where they pay for it at all. */
export function crewFoodRate(charter: CharterPeriod['charter']): number {
  return whole(charter?.crew_food?.rate_minor ?? CREW_FOOD_RATE_MINOR);
}

function crewFoodOf({ charter, ...period }: CharterPeriod): number {
  if (nightsOf(period) === 0) return 0;
  const food = { terms: charter?.terms, charged: charter?.crew_food?.charged, rate_minor: crewFoodRate(charter) };
  return crewFood({ ...period, ...food, crew: whole(period.crew) }).crew_food_minor;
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

function unpaidOf({ minor, number, reference }: TopupRequest, payments: readonly ApaPayment[]): number {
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
 * How the charterer was asked for what the statements leave due, and what they paid of it. A top-up that the first one
 * counts as received was asked for during the charter, and one that was paid in full does not ask for the rest.
 */
export function closingTopup(
  apa: Advance | null,
  statement: Pick<Statement, 'received_minor' | 'top_up_due_minor'> | null,
) {
  const { received = [], topups = [], topup_requests = [], true_ups = [] } = apa ?? {};
  const due_minor =
    whole(statement?.top_up_due_minor) + sumBy(true_ups, (trueUp) => whole(trueUp.due_from_charterer_minor));
  const totalOf = (payments: readonly ApaPayment[]) => sumBy(payments, ({ minor }) => minor);
  const counted = (statement?.received_minor ?? 0) - totalOf(received);
  const later = topups.filter((_topup, index) => totalOf(topups.slice(0, index + 1)) > counted);
  const during = topups.slice(0, topups.length - later.length);
  const received_minor = totalOf(later);
  const isPaidUp = received_minor >= due_minor;
  return {
    due_minor,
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
