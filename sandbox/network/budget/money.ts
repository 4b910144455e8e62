/** A year's money as the service reads it from the log's bank lines, bills and cash moves, and from the payroll. */
import { vatOf } from '#shared/bills/blocks';
import { printedTotal } from '#shared/bills/conversions';
import { convertHundredths } from '#shared/budget/engine/convert';
import { COUNTED_BILLS } from '#shared/budget/engine/figures';
import type { PlanBody } from '#shared/budget/plan/records';
import { costAsPaid } from '#shared/budget/report/counting';
import { billDayOf, billForDate, concerns } from '#shared/budget/report/days';
import type { MoneyItem, ReportInput } from '#shared/budget/report/records';
import { countedInBudget, isMoveKind } from '#shared/cash/move-kinds';
import { addDays, isDay } from '#shared/days';
import { minorToHundredths, toCents } from '#shared/money';
import { readOrder } from '#shared/provisioning/bodies';
import { orderForDate } from '#shared/provisioning/order/budget-money';
import { localDay } from '#shared/provisioning/zoned-time';
import { joinPresent } from '#shared/text';
import { integerOrNull, isOneOf, type JsonRecord, oneOf, record, text, textOrNull } from '#shared/values';
import { paymentsOf } from './bank-lines';
import { type Budgets, daysOf } from './budgets';
import { rateTables } from './pilot';
import { owedWages } from './wages';

const RATE_LOOKBACK_DAYS = 7;

/** In its own currency. */
export type Unconverted = MoneyItem & { currency: string };

/** The day that each counted bill is for. */
export type BillDays = ReadonlyMap<string, string>;

/** Answers the day that a bill is for, by its own date and its place in the budget. */
export function billDayIn(budgets: Budgets, companyUid: string): (issued: string, place: JsonRecord) => string {
  // The periods and the time zone are read once here, and the returned function reuses them for
  // each bill.
  const periods = budgets.periodsOf(companyUid);
  const startOf = (trip: unknown) => periods.find(({ qzid }) => qzid === trip)?.body.starts_on;
  const zone = budgets.timeZoneOf(companyUid);
  const dayOf = (time: string) => localDay(time, zone);
  const dayOfOrder = (order: string) => {
    const body = order && budgets.row<JsonRecord>(companyUid, 'prov.order', order)?.body;
    // A bill without an order, or with one that is not on record, gets no day from it; its own
    // date and its trip's start remain.
    if (!body) return null;
    return orderForDate(readOrder(body), dayOf, dayOf(budgets.network.nowIso()), startOf(record(body.for).period));
  };
  return (issued, { period, order }) => billForDate(issued, startOf(period), dayOfOrder(text(order)));
}

function billsOf(bills: Map<string, JsonRecord>, dayOfBill: ReturnType<typeof billDayIn>): Unconverted[] {
  return [...bills].flatMap(([target, bill]) => {
    const [money, place] = [record(bill.money), record(bill.budget)];
    const amount = integerOrNull(money.amount);
    const date = text(money.issue_date ?? bill.created_at).slice(0, 10);
    // An amount that is missing or zero, an unreadable date or a state of denied, withdrawn or
    // duplicate drops the bill. Other states stay in, and readMoney decides later which of them
    // set the day for payments.
    if (!amount || !isDay(date) || isOneOf(bill.state, ['denied', 'withdrawn', 'duplicate'])) return [];
    const [payee, line, number] = [record(bill.payee).name, place.line, money.invoice_number].map(textOrNull);
    return {
      kind: 'bill',
      type: 'bill',
      target,
      date,
      for_date: dayOfBill(date, place),
      amount_minor: amount,
      currency: text(money.currency),
      category: textOrNull(place.category),
      counterparty: payee,
      text: joinPresent([payee, text(money.reference), text(bill.note)]),
      what: joinPresent([payee, number]) || 'Bill',
      link: line ? { line, funding: oneOf(place.funding, ['owner', 'apa', 'reserve']) } : null,
      state: text(bill.state),
      due: textOrNull(money.due),
      period: textOrNull(place.period),
      order: textOrNull(place.order),
      landed: textOrNull(place.landed),
      invoice_number: number,
      is_proforma: bill.kind === 'proforma',
      printed_minor: toCents(printedTotal(vatOf(record(bill.vat))) ?? 0),
      repeats: oneOf(bill.kind, ['receipt', 'statement']),
      open: { bill: target.replace('qz:bill:', '') },
    };
  });
}

function cashOf(
  { log }: Budgets['network'],
  companyUid: string,
  billPaidBy: Map<unknown, string>,
  billDays: BillDays,
): Unconverted[] {
  const boxes = log.states(companyUid, 'cash.box');
  return [...log.states(companyUid, 'cash.move')].flatMap(([target, move]) => {
    const change = integerOrNull(move.amount_minor);
    // The kind has to be known before its amount is judged. A result of zero is falsy and drops
    // the move, as does a change of zero.
    const counted = isMoveKind(move.kind) && change && countedInBudget(move.kind, change);
    if (!counted || !isDay(move.date) || isOneOf(move.state, ['pending', 'void'])) return [];
    // The prefix is taken off here and put back under settles, so a move that names its bill as
    // "7" and one that says "qz:bill:7" point to the same target.
    const bill = text(move.bill).replace('qz:bill:', '');
    const currency = text(move.currency) || 'EUR';
    // What the move settles is looked for in order: the bill it names, then its order, then a bill
    // that names this move as its payment.
    const item: Unconverted = {
      kind: 'cash_move',
      type: 'cash.move',
      target,
      date: move.date,
      amount_minor: minorToHundredths(counted, currency),
      currency,
      category: textOrNull(move.category),
      text: text(move.what),
      what: text(move.what) || 'Cash',
      settles: bill ? `qz:bill:${bill}` : (textOrNull(move.order) ?? billPaidBy.get(target) ?? null),
      move: text(move.kind),
      apa_box: boxes.get(text(move.box))?.kind === 'charter_apa',
    };
    // The day is added last because billDayOf needs the finished item, with its settles, to find
    // the bill's day.
    return { ...item, for_date: billDayOf(item, billDays) };
  });
}

/** Hundredths, at the service's own rates. */
export function inCurrency(hundredths: number, currency: string, wanted: string, day: string): number | null {
  // The tables run from seven days before the wanted day through that day, so for 2026-05-11 they
  // start at 2026-05-04.
  const tables = rateTables(addDays(day, -RATE_LOOKBACK_DAYS), day);
  return convertHundredths(hundredths, currency, wanted, day, tables).amount_minor;
}

function converted({ currency, ...item }: Unconverted, plan: PlanBody, rateDay = item.date): MoneyItem {
  // The currency field is dropped from the result in every case. An item with no currency is taken
  // to be in the plan's own.
  if (!currency || currency === plan.currency) return item;
  const minor = inCurrency(item.amount_minor, currency, plan.currency, rateDay);
  const original = { minor: item.amount_minor, currency };
  // When there is no rate the amount stays in its foreign currency and is flagged as unconverted,
  // so whoever sums these items must look at the flag. In both cases the original amount is kept
  // beside it.
  return minor === null ? { ...item, original, unconverted: true } : { ...item, original, amount_minor: minor };
}

/** As with bills, those of the year before may still be owed. The running month's last day has no rate yet. */
function wagesOf(budgets: Budgets, companyUid: string, plan: PlanBody): MoneyItem[] {
  // There is an upper limit on the date but no lower one. Sorting the two days picks the earlier:
  // wages dated 2026-05-31 and read on 2026-05-12 use the rate of 12 May.
  return owedWages(budgets, companyUid)
    .filter(({ date }) => date <= daysOf(plan).to)
    .map((wages) => converted(wages, plan, [wages.date, budgets.today()].sort()[0]))
    .map((wages) => ({ ...wages, total: wages.amount_minor }));
}

/**
 * All that the year costs. One screen asks for it many times, so it is shared until the log has a new entry, the wages change or
 * the day ends: do not change it.
 */
export function yearsMoney(budgets: Budgets, companyUid: string, input: ReportInput): MoneyItem[] {
  const plan = input.plan.body;
  // The wages are worked out before the shared result is looked up, because they are part of what
  // decides whether it still holds.
  const wages = wagesOf(budgets, companyUid, plan);
  const { hash } = budgets.network.log.head(companyUid);
  // The log's head hash stands for every bill, payment and cash move, so one new entry is enough
  // to force a fresh reading. Anything else that the money comes to depend on has to be added
  // here.
  const readFrom = JSON.stringify([hash, budgets.today(), input.time_zone, wages]);
  // One result is kept for each company, year, start month and currency. A fresh reading replaces
  // the old one instead of piling up beside it.
  const year = [companyUid, plan.fiscal_year, plan.start_month, plan.currency].join(' ');
  const known = budgets.moneyRead.get(year);
  if (known?.readFrom === readFrom) return known.money;
  let money = [...readMoney(budgets, companyUid, plan), ...wages];
  // Each source receives the money as the one before left it, so their order matters. The input is
  // spread into a new object, and the caller's own stays unchanged.
  for (const source of budgets.moneySources) money = source({ ...input, money }, companyUid);
  budgets.moneyRead.set(year, { readFrom, money });
  return money;
}

function readMoney(budgets: Budgets, companyUid: string, plan: PlanBody): MoneyItem[] {
  const { log } = budgets.network;
  const bills = log.states(companyUid, 'bill');
  const billPaidBy = new Map<unknown, string>();
  for (const [bill, { payment }] of bills) {
    const { txn, cash_move } = record(payment);
    // The map leads from a payment back to its bill, for payments that do not name the bill
    // themselves. A bank transaction is taken before a cash move when a bill has both.
    if (txn || cash_move) billPaidBy.set(txn || cash_move, bill);
  }
  const year = daysOf(plan);
  const owed = billsOf(bills, billDayIn(budgets, companyUid));
  const counted = owed.filter(({ state }) => COUNTED_BILLS.has(state));
  // The days are collected before bills are filtered by year, so a payment made this year still
  // finds the day of a bill that lies outside it. A bill without a day of its own falls back on
  // its date.
  const billDays = new Map(counted.map(({ target, date, for_date }) => [target, for_date ?? date]));
  // Bills from earlier years are kept because they may still be owed, while cash moves must
  // concern this year. Conversion comes last, when each item has its date.
  const money = [
    ...owed.filter((bill) => bill.date <= year.to || concerns(year, bill)),
    ...paymentsOf(budgets, companyUid, plan, billPaidBy, billDays),
    ...cashOf(budgets.network, companyUid, billPaidBy, billDays).filter((move) => concerns(year, move)),
  ].map((item) => converted(item, plan));
  // The result of the call is not used: the items are changed in place. It runs after conversion
  // so that bills and their payments are compared in the plan's currency.
  costAsPaid(money);
  return money;
}
