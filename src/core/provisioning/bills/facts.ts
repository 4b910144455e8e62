/** The bills of one order, with who approved and who paid each. The log tells most; the service's detail is fresher. */
import { isOnline } from '#core/network/installation';
import { getBill } from '#core/payments/bills/client';
import { keptStates } from '#core/sharing/objects';
import { companyUidOf } from '#core/store/managed-clients';
import { withTimeout } from '#shared/async';
import type { BillDetail } from '#shared/bills/detail';
import { COUNTED_BILLS } from '#shared/budget/engine/figures';
import { sumBy } from '#shared/collections';
import { bareBill, bareUid } from '#shared/provisioning/ids';
import { currencyOf } from '#shared/provisioning/order/rules';
import { isPresent, isRecord, type JsonRecord, record, records, trimmedOrNull } from '#shared/values';
import { everybodyOf } from '../members';
import { orderOf } from '../store/records';
import { PATIENCE_MS } from '../workflow/guards';
import { type BillRow, billsOf } from './rows';

/** The label of an act that no person did. */
const NOBODY = 'Tolvik';

type NameOf = (person: string | null) => string | null;

/**
 * The order of the arguments is their priority, so callers put the source they prefer first.
 */
function firstText(...values: unknown[]): string | null {
  return values.map(trimmedOrNull).find(isPresent) ?? null;
}

function approvedOf(body: JsonRecord, detail: BillDetail | null, nameOf: NameOf) {
  const served = detail?.approvals.at(-1);
  // The service's last approval wins over the log. It is passed on with a label but no id, so `by`
  // is null here.
  if (served) return { by: null, name: served.byLabel, at: served.at };
  // The latest approval counts, and an entry that has no decision is read as one.
  const logged = records(body.approvals).findLast(({ decision }) => (decision ?? 'approved') === 'approved');
  if (!logged) return null;
  const by = firstText(logged.by, logged.person);
  return { by, name: firstText(logged.by_label, nameOf(by)), at: trimmedOrNull(logged.at) };
}

function paidOf(bill: BillRow, { payment }: JsonRecord, detail: BillDetail | null, nameOf: NameOf) {
  if (!isRecord(payment)) return null;
  const paidAt = firstText(payment.paid_at, detail?.payment?.paidAt);
  // A payment record alone does not prove that money went out: there must be a time of payment, or
  // the bill must be in the paid state.
  if (!paidAt && bill.state !== 'paid') return null;
  const act = detail?.history.findLast(({ action }) => action === 'pay');
  const by = trimmedOrNull(payment.by);
  // The label for an act without a person is dropped, so that it is not shown as the name of
  // whoever paid.
  const name = firstText(payment.by_label, nameOf(by), act?.byLabel === NOBODY ? null : act?.byLabel);
  return { at: act?.at ?? paidAt, by, name, via: trimmedOrNull(payment.pay) };
}

function billFactsOf(
  bill: BillRow,
  body: JsonRecord,
  detail: BillDetail | null,
  /** What the order's earlier bills have left of its estimate. */
  left: number | null,
  nameOf: NameOf,
) {
  const [money, payreq] = [record(body.money), record(body.payreq)];
  // The row's own amount comes first. The logged one is rounded to a whole number, and anything
  // that is not a number gives null, which also leaves adds_minor null.
  const amount = bill.amount_minor ?? (typeof money.amount === 'number' ? Math.round(money.amount) : null);
  const references = [detail?.payreq?.qzRef, payreq.qz_ref, detail?.money.reference, money.reference, payreq.reference];
  const reference = firstText(...references);
  const paid = paidOf(bill, body, detail, nameOf);
  return {
    bill: bill.bill,
    state: bill.state,
    number: firstText(detail?.money.invoiceNumber, money.invoice_number, money.number),
    payee: bill.payee,
    amount_minor: amount,
    currency: currencyOf(bill),
    issue_date: firstText(detail?.money.issueDate, money.issue_date, bill.date),
    due_date: firstText(detail?.money.due, money.due, money.due_date),
    channel: firstText(detail?.channel, body.channel),
    reference,
    /** It came from the supplier's own company on the network. */
    on_tolvik: isRecord(body.mirror),
    arrived_at: firstText(detail?.mirror?.at, record(body.mirror).at),
    approved: approvedOf(body, detail, nameOf),
    paid: paid && { ...paid, via: paid.via ?? reference },
    /** What it asks above the order's estimate; null where the two are in different currencies. */
    adds_minor: amount === null || left === null ? null : Math.max(0, amount - left),
  };
}

/**
 * Null when offline, when no answer came in time, or when the service refused. The facts are then
 * told from the log alone, so one slow bill does not hold up the order's list for longer than
 * PATIENCE_MS.
 */
async function detailOf(mcId: number, { bill }: BillRow): Promise<BillDetail | null> {
  if (!isOnline()) return null;
  const answer = await withTimeout(getBill(mcId, bill), PATIENCE_MS, () => null);
  return answer?.ok ? answer.bill : null;
}

export function orderBills(mcId: number, order: string) {
  // Bills with a landed kind are left out, so they neither show here nor take a part of the
  // estimate.
  const bills = [...billsOf(mcId).values()].filter((bill) => bill.order === order && !bill.landed);
  const logged = bills.length > 0 ? keptStates(companyUidOf(mcId), 'bill') : [];
  // The log's ids are reduced with bareBill so that they can be looked up by the ids of the rows.
  // A bill that the log does not have gets an empty body below.
  const bodies = new Map(logged.map(({ object, state }) => [bareBill(object), state]));
  const ordered = orderOf(mcId, order)?.body;
  // When the order is not found nothing is comparable, and no bill is told what it adds.
  const comparable = bills.filter((bill) => ordered && currencyOf(ordered) === currencyOf(bill));
  // A deposit, or a pro forma, has taken its part of the estimate already.
  const leftFor = (bill: BillRow) => {
    if (!ordered || !comparable.includes(bill)) return null;
    // Just the bills that stand before this one are taken off, in the order billsOf gives them.
    // With an estimate of 1000.00 and a counted deposit of 300.00, the next bill has 700.00 left,
    // so a bill of 800.00 adds 100.00. Nothing below zero is left when the earlier bills went
    // over.
    const before = comparable.slice(0, comparable.indexOf(bill)).filter(({ state }) => COUNTED_BILLS.has(state));
    return Math.max(0, ordered.est_minor - sumBy(before, ({ amount_minor }) => amount_minor ?? 0));
  };
  const people = everybodyOf(mcId);
  const nameOf: NameOf = (person) => people.get(bareUid(person))?.name ?? null;
  // The details are asked for side by side, and the answers keep the order of the bills.
  return Promise.all(
    bills.map(async (bill) =>
      billFactsOf(bill, bodies.get(bill.bill) ?? {}, await detailOf(mcId, bill), leftFor(bill), nameOf),
    ),
  );
}
