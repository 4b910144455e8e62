/** The bills. The network service holds them; this Mac has the last state that the log told of each. */

import { eachInSteps, type Steps } from '#core/base/steps';
import { isWagesPaper } from '#core/documents/rights';
import { billsOfDocuments, paidBillReader } from '#core/payments/bills/filing/papers';
import { proformasInvoiced } from '#core/payments/bills/filing/proformas';
import { termsOf } from '#core/payments/bills/told';
import { matchedTo, withoutOwn } from '#core/payments/earlier/ledger';
import { type PaymentRow, wasReturned } from '#core/payments/records';
import { type BillSums, sumsOfBills } from '#core/payments/to-pay/facts/rests';
import { keptStates } from '#core/sharing/objects';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { budgetOf, payeeOf } from '#shared/bills/blocks';
import { printedTotal } from '#shared/bills/conversions';
import { COUNTED_BILLS } from '#shared/budget/engine/figures';
import { billForDate, concerns } from '#shared/budget/report/days';
import type { MoneyItem } from '#shared/budget/report/records';
import { getOrCreate } from '#shared/collections';
import { isDay } from '#shared/days';
import { toCents } from '#shared/money';
import { bareBill } from '#shared/provisioning/ids';
import type { Billed } from '#shared/provisioning/order/billed';
import { joinPresent } from '#shared/text';
import { integerOrNull, type JsonRecord, oneOf, record, text } from '#shared/values';
import { periodsOf } from '../store';
import { inPlan } from './in-plan';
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

/** As the log told it last. */
interface LoggedBill extends ReturnType<typeof termsOf> {
  object: string;
  /** Its id in To Pay. */
  bill: string;
  state: string;
  /** What it costs less than it asks, in hundredths. The goods of its order are billed all the same. */
  credited: number;
  told: JsonRecord;
}

/** The service may not know yet of what paid a bill, nor of a discount or a credit note. */
function asItStands(bill: LoggedBill, { rest, whole, credited }: BillSums): LoggedBill {
  if (!COUNTED_BILLS.has(bill.state)) return bill;
  const state = rest === 0 ? 'paid' : 'approved';
  return { ...bill, state: rest === null ? bill.state : state, money: { ...bill.money, amount: `${whole}` }, credited };
}

/** All but those that were dropped, which have no sums. */
function loggedBills(primary: number): LoggedBill[] {
  const logged = keptStates(companyUidOf(primary), 'bill').map(({ object, state: told }) => {
    const state = text(told.state) || 'received';
    return { object, bill: bareBill(object), state, ...termsOf(told), credited: 0, told };
  });
  const sums = sumsOfBills(primary, logged);
  return logged.flatMap((bill) => {
    const own = sums.get(bill.bill);
    return own ? asItStands(bill, own) : [];
  });
}

/**
 * Null for what costs nothing. A credit note's own bill does so too, with or without a minus: it lowers a payment or comes back, and
 * counts there. So does the scan of a payslip, which counts with the pay.
 */
function billItem(
  { object: target, bill, state, money, vat, credited, told }: LoggedBill,
  window: MoneyWindow,
  periodStarts: Map<string, string>,
  dayOfOrder: DayOfOrder,
): MoneyItem | null {
  const asked = integerOrNull(money.amount);
  const date = (money.issueDate ?? text(told.created_at)).slice(0, 10);
  const costsNothing = !asked || asked < 0 || told.kind === 'credit_note';
  if (costsNothing || !isDay(date) || isWagesPaper({ invoice_number: money.invoiceNumber })) return null;
  const payee = payeeOf(record(told.payee)).name;
  const {
    line,
    funding,
    category = null,
    period = null,
    order = null,
    landed = null,
  } = budgetOf(record(told.budget)) ?? {};
  const item: MoneyItem = {
    kind: 'bill',
    type: 'bill',
    target,
    date,
    for_date: billForDate(date, periodStarts.get(period ?? ''), order && dayOfOrder(order)),
    amount_minor: Math.max(0, asked - credited),
    category,
    counterparty: payee,
    text: joinPresent([payee, money.reference, text(told.note)]),
    what: joinPresent([payee, !order && money.invoiceNumber]) || 'Bill',
    link: line ? { line, why: 'person', funding: oneOf(funding, ['owner', 'apa', 'reserve']) } : null,
    state,
    due: money.due,
    period,
    order,
    landed,
    invoice_number: money.invoiceNumber,
    is_proforma: told.kind === 'proforma',
    printed_minor: toCents(printedTotal(vat) ?? 0),
    repeats: oneOf(told.kind, ['receipt', 'statement']),
    open: { bill },
  };
  return inPlan(item, money.currency, window.currency);
}

/** By bill, the transfers by which this app paid it, be it a part of it from Banking, which names only its document. */
function transfersForBills(primary: number): Map<string, string[]> {
  const scope = scopeSql(primary);
  const rows = sql<Pick<PaymentRow, 'bill_id' | 'source_invoice_id'> & { transfer: string }>(`
    SELECT bill_id, source_invoice_id, bank_transfer_id AS transfer FROM outgoing_payments
    WHERE status IN ('executed', 'posted') AND bank_transfer_id NOTNULL AND ${scope.sql}
  `).all(...scope.args);
  const billOf = paidBillReader(primary);
  const ofBills = rows.flatMap((row) => {
    const bill = billOf(row);
    return bill ? [{ bill, transfer: row.transfer }] : [];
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

/** What paid a bill, as far as is known: the name of each payment, and how much of it was for the bill. */
function paymentReader(primary: number): (bill: LoggedBill, item: MoneyItem) => [payment: string, paid: PaidBill][] {
  const [transfers, matched] = [transfersForBills(primary), linesMatched(primary)];
  return ({ object: settles, bill, money, told }, { amount_minor }) => {
    const { txn } = record(told.payment);
    const lines = matched.get(bill) ?? [];
    // The service goes by the sum and the day, so the payment that it names may be another month's.
    const isMatched = lines.some(
      (line) => line.currency === money.currency && `${toCents(line.amount)}` === money.amount,
    );
    const names = new Set([
      ...lines.map(({ key }) => key),
      ...(txn && !isMatched ? [text(txn)] : []),
      ...(transfers.get(bill) ?? []),
    ]);
    return [...names].map((payment) => {
      // A transfer for several may have paid only a part of this one.
      const own = lines.find(({ key, currency }) => key === payment && currency === money.currency);
      return [payment, { settles, cents: own ? toCents(own.amount) : amount_minor }];
    });
  };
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
  const items: MoneyItem[] = [];
  const billPaidBy: BillPaidBy = {
    txn: new Map(),
    cashMove: new Map(),
    billDays: new Map(),
    billedOrders: new Map(),
  };
  const { txn, cashMove, billDays, billedOrders } = billPaidBy;
  const paymentsOf = paymentReader(primary);
  yield;
  const logged = loggedBills(primary);
  const invoiced = proformasInvoiced(primary);
  yield;
  yield* eachInSteps(logged, STATES_PER_STEP, (bill) => {
    const item = billItem(bill, window, periodStarts, dayOfOrder);
    if (!item) return;
    const { object, money, told } = bill;
    item.is_invoiced = invoiced.has(bill.bill);
    if (item.date <= window.to || concerns(window, item)) items.push(item);
    if (COUNTED_BILLS.has(item.state)) {
      billDays.set(object, item.for_date ?? item.date);
      const { order, landed, is_proforma } = item;
      const asked = { amount_minor: integerOrNull(money.amount), currency: money.currency, is_proforma };
      if (order && !landed) getOrCreate(billedOrders, order, () => []).push(asked);
    }
    for (const [payment, paid] of paymentsOf(bill, item)) getOrCreate(txn, payment, () => []).push(paid);
    const { cash_move } = record(told.payment);
    if (cash_move) cashMove.set(text(cash_move), object);
  });
  return { bills: items, billPaidBy };
}
