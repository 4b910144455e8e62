/** Where a charterer's advance stands once the charter is over. */

import { addDays, hasDayShape } from '#shared/days';
import type { ApaRefund, CharterDetail, LateBill, Statement, TrueUp, TrueUpDue } from '#shared/provisioning/charter';
import { isOneOf } from '#shared/values';
import { dayTime } from '#shared/written-days';
import { dayOf, type TimeZone, timeIn } from '#shared/zones';
import type { Chip } from './week-words';

const REFUND_WITHIN_DAYS = 3;

interface LateBillFacts extends TrueUpDue {
  number: string | null;
  supplier: string | null;
  on: string | null;
  arrived_on: string | null;
  /** The order's number. */
  order: string | null;
}

export interface ApaAfter extends Chip {
  statement: Statement;
  /** "sent Tue 5 Aug 09:00 · acknowledged 15:10 by Ann Lee" */
  sentWords: string;
  /** By whom, and when in words. */
  ack: { by: string | null; when: string } | null;
  refund: ApaRefund | null;
  late: LateBillFacts | null;
  /** What is still held back: nothing once the advance is closed. */
  heldMinor: number;
  /** What money is held back for. */
  held: { order: string | null; supplier: string | null } | null;
  /** A second statement has settled the late bill. */
  trued: boolean;
  trueUp: TrueUp | null;
  /** When the refund falls due, until there is one. */
  dueOn: string | null;
}

/** The bills that came for what was held back, with what they leave of it. */
export function servedLate({ apa }: CharterDetail): { bills: LateBill[]; due: TrueUpDue | null } {
  const due = apa?.true_up_due;
  return {
    bills: (apa?.late_bills ?? []).filter(({ minor }) => typeof minor === 'number'),
    due: typeof due?.refund_minor === 'number' ? due : null,
  };
}

export function servedTrueUps({ apa }: CharterDetail): TrueUp[] {
  return (apa?.true_ups ?? []).filter(({ refund_minor }) => typeof refund_minor === 'number');
}

/** "fuel invoice", of "The fuel invoice is to come." Null for a note of any other form. */
export function heldFor(note: string | null | undefined): string | null {
  return /^the (.+?) (?:is|are) to come\.?$/i.exec(note?.trim() ?? '')?.[1] ?? null;
}

export function refundDueOn(ackAt: string | null | undefined, timeZone: TimeZone): string | null {
  if (!ackAt || Number.isNaN(Date.parse(ackAt))) return null;
  const day = dayOf(ackAt, timeZone);
  return hasDayShape(day) ? addDays(day, REFUND_WITHIN_DAYS) : null;
}

/** The order whose goods came without their bill, and for which money is held back. */
function estimatedOrder({ orders, lines }: CharterDetail, statement: Statement) {
  const estimate = statement.lines.find(({ evidence }) => evidence === 'estimate');
  if (!estimate) return null;
  const number = estimate.what?.split(' · ')[0] || null;
  const order = number && orders.find((each) => each.number === number)?.order;
  const target = lines.find(({ alloc }) => alloc && alloc === estimate.alloc)?.target;
  return { number, id: order || target || null };
}

function lateBillOf(detail: CharterDetail, order: string | null): LateBillFacts | null {
  const { bills, due } = servedLate(detail);
  const [bill] = bills;
  if (!bill || !due) return null;
  const { number, payee, on, arrived_on } = bill;
  return {
    ...due,
    number,
    supplier: payee,
    on: on ?? arrived_on,
    arrived_on: arrived_on || null,
    order: bill.order === null ? null : (bill.order?.number ?? order),
  };
}

function chipOf({ apa }: CharterDetail, hasLateBill: boolean): Chip {
  if (hasLateBill) return { word: 'Late bill', tone: 'warn' };
  if (isOneOf(apa?.state, ['settled', 'closed']) || apa?.refund?.state === 'matched') {
    return { word: 'Settled', tone: 'ok' };
  }
  if (apa?.ack?.at) return { word: 'Acknowledged', tone: 'warn' };
  return { word: apa?.state === 'statement_sent' ? 'Statement sent' : 'Settling', tone: 'warn' };
}

function sentWordsOf({ apa }: CharterDetail, { made }: Statement, timeZone: TimeZone): string {
  const sentAt = apa?.sent?.at ?? made?.at;
  const sent = sentAt ? `sent ${dayTime(sentAt, timeZone)}` : 'sent';
  const ack = apa?.ack;
  if (!ack?.at) return sent;
  const isSameDay = sentAt && dayOf(sentAt, timeZone) === dayOf(ack.at, timeZone);
  const when = isSameDay ? timeIn(ack.at, timeZone) : dayTime(ack.at, timeZone);
  return `${sent} · acknowledged ${when}${ack.by ? ` by ${ack.by}` : ''}`;
}

/** Null until a statement has been sent. */
export function apaAfter(
  detail: CharterDetail,
  timeZone: TimeZone,
  { supplierOf }: { supplierOf: (order: string) => string | null },
): ApaAfter | null {
  const { apa } = detail;
  const statement = detail.statement ?? detail.statements.at(-1);
  if (!statement || !apa) return null;
  const trued = detail.statements.length > 1 || (apa.true_ups ?? []).length > 0;
  const estimated = estimatedOrder(detail, statement);
  const late = lateBillOf(detail, estimated?.number ?? null);
  const ack = apa.ack?.at ? apa.ack : null;
  return {
    ...chipOf(detail, late !== null && !trued),
    statement,
    sentWords: sentWordsOf(detail, statement, timeZone),
    ack: ack && { by: ack.by, when: dayTime(ack.at, timeZone) },
    refund: apa.refund ?? null,
    late,
    heldMinor: apa.state === 'closed' ? 0 : statement.holdback_minor,
    held:
      statement.holdback_minor > 0 && estimated
        ? { order: estimated.number, supplier: estimated.id && supplierOf(estimated.id) }
        : null,
    trued,
    trueUp: servedTrueUps(detail).at(-1) ?? null,
    dueOn: apa.refund ? null : refundDueOn(ack?.at, timeZone),
  };
}

/** The late bill that still waits for its second statement. */
export function waitingLateBill({ late, trued }: ApaAfter): LateBillFacts | null {
  return trued ? null : late;
}
