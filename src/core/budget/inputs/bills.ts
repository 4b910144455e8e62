/** The bills. The network service holds them; this Mac has the last state that the log told of each. */

import { eachInSteps, type Steps } from '#core/base/steps';
import { billsOfDocuments } from '#core/payments/bills/filing/papers';
import { matchedTo, withoutOwn } from '#core/payments/earlier/ledger';
import { type PaymentRow, wasReturned } from '#core/payments/records';
import { restsOf } from '#core/payments/to-pay/facts/rests';
import { keptStates } from '#core/sharing/objects';
import { companyUidOf } from '#core/sharing/outbox';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { budgetOf, moneyOf, payeeOf } from '#shared/bills/blocks';
import { DROPPED_BILLS } from '#shared/bills/vocabulary';
import { COUNTED_BILLS } from '#shared/budget/engine/figures';
import { billForDate, concerns } from '#shared/budget/report/days';
import type { MoneyItem } from '#shared/budget/report/records';
import { getOrCreate } from '#shared/collections';
import { isDay } from '#shared/days';
import { toCents } from '#shared/money';
import { bareBill } from '#shared/provisioning/ids';
import type { Billed } from '#shared/provisioning/order/budget-money';
import { joinPresent } from '#shared/text';
import { integerOrNull, isOneOf, type JsonRecord, oneOf, record, text } from '#shared/values';
import { inPlan } from '../network/rates';
import { periodsOf } from '../store';
import type { MoneyWindow } from './money';

export const STATES_PER_STEP = 500;

/** Null for an order that this Mac has not. */
type DayOfOrder = (order: string) => string | null;

type MatchedLine = ReturnType<typeof matchedTo>[number];

interface PaidBill {
  settles: string;
  /** In the plan's currency. */
  cents: number;
}

/** The bills that name a payment as their own, by the id under which they name it. */
export interface BillPaidBy {
  /** One transfer may have paid several. */
  txn: Map<string, PaidBill[]>;
  cashMove: Map<string, string>;
  /** The day that each counted bill is for. */
  billDays: Map<string, string>;
  /** What the counted bills for an order's goods ask, and what cash has paid of it, be it in another year. */
  billedOrders: Map<string, Billed[]>;
}

/** Null for what costs nothing. A credit note's own bill does so too: it lowers a payment or comes back, and counts there. */
function billItem(
  target: string,
  bill: JsonRecord,
  window: MoneyWindow,
  periodStarts: Map<string, string>,
  dayOfOrder: DayOfOrder,
): MoneyItem | null {
  const money = moneyOf(record(bill.money));
  const amount = integerOrNull(money.amount);
  const date = (money.issueDate ?? text(bill.created_at)).slice(0, 10);
  const state = text(bill.state) || 'received';
  if (!amount || amount < 0 || !isDay(date) || isOneOf(state, DROPPED_BILLS)) return null;
  const payee = payeeOf(record(bill.payee)).name;
  const {
    line,
    funding,
    category = null,
    period = null,
    order = null,
    landed = null,
  } = budgetOf(record(bill.budget)) ?? {};
  const item: MoneyItem = {
    kind: 'bill',
    type: 'bill',
    target,
    date,
    for_date: billForDate(date, periodStarts.get(period ?? ''), order && dayOfOrder(order)),
    amount_minor: amount,
    category,
    counterparty: payee,
    text: joinPresent([payee, money.reference, text(bill.note)]),
    what: joinPresent([payee, !order && money.invoiceNumber]) || 'Bill',
    link: line ? { line, why: 'person', funding: oneOf(funding, ['owner', 'apa', 'reserve']) } : null,
    state,
    due: money.due,
    period,
    order,
    landed,
    invoice_number: money.invoiceNumber,
    is_proforma: bill.kind === 'proforma',
    open: { bill: bareBill(target) },
  };
  return inPlan(item, money.currency, window.currency);
}

/** By bill, the transfers by which this app paid it, be it a part of it from Banking, which names only its document. */
function transfersForBills(primary: number): Map<string, string[]> {
  const scope = scopeSql(primary);
  const rows = sql<{ bill: string | null; document: number | null; transfer: string }>(`
    SELECT bill_id AS bill, source_invoice_id AS document, bank_transfer_id AS transfer FROM outgoing_payments
    WHERE status IN ('executed', 'posted') AND bank_transfer_id NOTNULL AND ${scope.sql}
  `).all(...scope.args);
  const billOf = billsOfDocuments(primary);
  const ofBills = rows.flatMap(({ bill, document, transfer }) => {
    const paid = bill ?? billOf.get(document ?? 0);
    return paid ? [{ bill: paid, transfer }] : [];
  });
  const byBill = Map.groupBy(ofBills, ({ bill }) => bill);
  return new Map([...byBill].map(([bill, own]) => [bill, own.map(({ transfer }) => transfer)]));
}

/** The bank lines that bills' documents were matched to. The service ties only a line of the bill's very sum to it. */
function linesMatched(primary: number): Map<string, MatchedLine[]> {
  const scope = scopeSql(primary);
  const billOf = billsOfDocuments(primary);
  const failed = sql<PaymentRow>(`SELECT * FROM outgoing_payments WHERE status = 'failed' AND ${scope.sql}`);
  const returned = failed.all(...scope.args).filter(wasReturned);
  const lines = withoutOwn(matchedTo([...billOf.keys()]), [], returned).filter(({ isHere }) => isHere);
  return Map.groupBy(lines, ({ documentId }) => billOf.get(documentId) ?? '');
}

/**
 * Bills from before the window are kept: one may be for a charter inside it, and its payment may fall there. Of a later
 * bill that is not for the window, only its payment is told, which may fall there too.
 */
export function* billsOf(
  primary: number,
  window: MoneyWindow,
  dayOfOrder: DayOfOrder,
): Steps<{ bills: MoneyItem[]; billPaidBy: BillPaidBy }> {
  const periodStarts = new Map(periodsOf(primary).map(({ qzid, body }) => [qzid, body.starts_on]));
  const bills: MoneyItem[] = [];
  const billPaidBy: BillPaidBy = {
    txn: new Map(),
    cashMove: new Map(),
    billDays: new Map(),
    billedOrders: new Map(),
  };
  const uid = companyUidOf(primary);
  const [transfers, matched] = [transfersForBills(primary), linesMatched(primary)];
  const logged = uid ? keptStates(uid, 'bill') : [];
  const rests = restsOf(
    primary,
    logged.map(({ object, state }) => ({
      bill: bareBill(object),
      state: text(state.state),
      money: moneyOf(record(state.money)),
    })),
  );
  yield;
  yield* eachInSteps(logged, STATES_PER_STEP, ({ object, state }) => {
    const bill = billItem(object, state, window, periodStarts, dayOfOrder);
    if (!bill) return;
    const id = bareBill(object);
    const money = moneyOf(record(state.money));
    // The service may not know yet of what paid it, nor of a discount or a credit note.
    const rest = rests.get(id);
    if (COUNTED_BILLS.has(bill.state) && rest !== undefined) bill.state = rest === 0 ? 'paid' : 'approved';
    if (bill.date <= window.to || concerns(window, bill)) bills.push(bill);
    if (COUNTED_BILLS.has(bill.state)) {
      billPaidBy.billDays.set(object, bill.for_date ?? bill.date);
      const { order, landed, is_proforma } = bill;
      const asked = { amount_minor: integerOrNull(money.amount), currency: money.currency ?? null, is_proforma };
      if (order && !landed) getOrCreate(billPaidBy.billedOrders, order, () => []).push(asked);
    }
    const { txn, cash_move } = record(state.payment);
    const lines = matched.get(id) ?? [];
    const told = [...lines.map(({ key }) => key), ...(txn ? [text(txn)] : []), ...(transfers.get(id) ?? [])];
    for (const payment of new Set(told)) {
      // A transfer for several may have paid only a part of this one.
      const own = lines.find(({ key, currency }) => key === payment && currency === money.currency);
      const cents = own ? toCents(own.amount) : bill.amount_minor;
      getOrCreate(billPaidBy.txn, payment, () => []).push({ settles: object, cents });
    }
    if (cash_move) billPaidBy.cashMove.set(text(cash_move), object);
  });
  return { bills, billPaidBy };
}
