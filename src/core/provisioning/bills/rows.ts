/** The company's bills as far as orders care, from the last state that the log told of each. */
import { keptStates, priorState } from '#core/sharing/objects';
import { primaryOf } from '#core/store/companies';
import { companyUidOf } from '#core/store/managed-clients';
import { DROPPED_BILLS } from '#shared/bills/vocabulary';
import { indexBy } from '#shared/collections';
import { bareBill, billQzid } from '#shared/provisioning/ids';
import type { OrderBody } from '#shared/provisioning/records';
import { integerOrNull, isOneOf, isPresent, type JsonRecord, record, textOrNull } from '#shared/values';

export interface BillRow {
  /** Without its prefix. */
  bill: string;
  state: string;
  amount_minor: number | null;
  currency: string | null;
  order: string | null;
  /** Which cost of bringing that order on board it is; null for the bill of the goods. */
  landed: string | null;
  /** It asks for the money beforehand, and the invoice over the same sum still comes. */
  is_proforma: boolean;
  payee: string | null;
  date: string | null;
  /** Its place in the order of arrival. */
  id: number;
  number: string | null;
  issuer_cancelled: boolean;
  cancelled_at: string | null;
}

function billRow(object: string, bill: JsonRecord, id: number): BillRow {
  const { amount, currency, issue_date, invoice_number } = record(bill.money);
  const { order, landed } = record(bill.budget);
  const withdrawn = record(bill.withdrawn);
  const mirror = record(bill.mirror);
  const isCancelled = withdrawn.why === 'issuer_canceled' || mirror.issuer_status === 'canceled';
  return {
    bill: bareBill(object),
    state: textOrNull(bill.state) ?? '',
    amount_minor: integerOrNull(amount),
    currency: textOrNull(currency),
    order: textOrNull(order) || null,
    landed: textOrNull(landed) || null,
    is_proforma: bill.kind === 'proforma',
    payee: textOrNull(record(bill.payee).name),
    date: textOrNull(issue_date),
    id,
    number: textOrNull(invoice_number),
    issuer_cancelled: isCancelled,
    cancelled_at: isCancelled ? (textOrNull(withdrawn.at) ?? textOrNull(mirror.at)) : null,
  };
}

/** By their bare id, the oldest first. */
export function billsOf(mcId: number): Map<string, BillRow> {
  const states = keptStates(companyUidOf(primaryOf(mcId)), 'bill');
  const rows = states.map(({ object, state }, index) => billRow(object, state, index + 1));
  return indexBy(rows, ({ bill }) => bill);
}

/** The same for a few of them, without reading all. */
export function billReader(mcId: number): (bill: string) => BillRow | null {
  const uid = companyUidOf(primaryOf(mcId));
  return (bill) => {
    const state = uid && priorState(uid, billQzid(bill));
    return state ? billRow(bill, state, 0) : null;
  };
}

export function isLive({ state }: BillRow): boolean {
  return !isOneOf(state, DROPPED_BILLS);
}

/** Whether it asks for an order's goods. One that was denied or withdrawn asks for nothing. */
export function isForGoods(bill: BillRow): boolean {
  return isLive(bill) && !bill.landed;
}

/** The bills that an order links, as far as they are known. */
export function linkedBills({ links }: OrderBody, billOf: (bill: string) => BillRow | null): BillRow[] {
  return (links?.bills ?? []).map((bill) => billOf(bareBill(bill))).filter(isPresent);
}

/** The latest bill of an order that stands, and the latest that its issuer took back. */
export function billFacts(body: OrderBody, billOf: (bill: string) => BillRow | null) {
  const linked = linkedBills(body, billOf);
  const live = linked.findLast(isLive);
  const cancelled = linked.findLast((bill) => bill.issuer_cancelled);
  return {
    bill: live ? { bill: live.bill, number: live.number, state: live.state } : null,
    last_cancelled: cancelled ? { number: cancelled.number, at: cancelled.cancelled_at } : null,
  };
}
