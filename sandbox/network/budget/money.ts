/** A year's money as the service reads it from the log's bank lines, bills and cash moves, and from the payroll. */
import { isUnfunded } from '#shared/bank-records';
import { dayOf } from '#shared/budget/engine/calendar';
import { convertHundredths } from '#shared/budget/engine/convert';
import { COUNTED_BILLS } from '#shared/budget/engine/figures';
import { spreadBy } from '#shared/budget/engine/spreads';
import type { PlanBody } from '#shared/budget/plan/records';
import { billDayOf, billForDate, concerns, costAsPaid } from '#shared/budget/report/placement';
import type { MoneyItem, ReportInput } from '#shared/budget/report/records';
import { nameKey } from '#shared/budget/rules/default-placement';
import { maxBy } from '#shared/collections';
import { addDays, daysBetween, endOfMonth, isDay } from '#shared/days';
import { minorToHundredths, toCents } from '#shared/money';
import { paidPeriod } from '#shared/payroll/periods';
import { readOrder } from '#shared/provisioning/bodies';
import { orderForDate } from '#shared/provisioning/order/budget-money';
import { localDay } from '#shared/provisioning/zoned-time';
import { isOwnMove } from '#shared/spending';
import { joinPresent } from '#shared/text';
import {
  integerOrNull,
  isOneOf,
  type JsonRecord,
  numberOr,
  oneOf,
  record,
  records,
  text,
  textOrNull,
} from '#shared/values';
import { type Budgets, daysOf } from './budgets';
import { rateTables } from './pilot';
import { owedWages, PAY } from './wages';

const DAYS_IN_TRANSIT = 5;
const RATE_LOOKBACK_DAYS = 7;

/** In its own currency. */
type Unconverted = MoneyItem & { currency: string };

/** The day that each counted bill is for. */
type BillDays = ReadonlyMap<string, string>;

interface BankLine {
  target: string;
  state: JsonRecord;
  data: JsonRecord;
  date: string;
}

/** Answers the day that a bill is for, by its own date and its place in the budget. */
export function billDayIn(budgets: Budgets, companyUid: string): (issued: string, place: JsonRecord) => string {
  const periods = budgets.periodsOf(companyUid);
  const startOf = (trip: unknown) => periods.find(({ qzid }) => qzid === trip)?.body.starts_on;
  const zone = budgets.timeZoneOf(companyUid);
  const dayOf = (time: string) => localDay(time, zone);
  const dayOfOrder = (order: string) => {
    const body = order && budgets.row<JsonRecord>(companyUid, 'prov.order', order)?.body;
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
      open: { bill: target.replace('qz:bill:', '') },
    };
  });
}

/** Whether the same sum reached another of the company's banks soon after, with the company named on either side. */
function crossesBanks(sent: BankLine, arrivals: readonly BankLine[], companyName: string): boolean {
  const name = companyName.toUpperCase().replace(/ (LTD|SARL)$/, '');
  const namesCompany = ({ data }: BankLine) =>
    [data.partnerName, data.narrative, data.reference].map(text).join(' ').toUpperCase().includes(name);
  return arrivals.some(
    (arrived) =>
      arrived.state.bank !== sent.state.bank &&
      arrived.data.currency === sent.data.currency &&
      arrived.date >= sent.date &&
      daysBetween(sent.date, arrived.date) <= DAYS_IN_TRANSIT &&
      (namesCompany(sent) || namesCompany(arrived)),
  );
}

/** A line that its documents split goes by their categories, unless a person chose another or placed it whole. */
function splitOf(
  item: Unconverted,
  { category, category_source, category_split }: JsonRecord,
  placedMinor: unknown,
): Unconverted[] {
  const parts = records(category_split);
  const weights = parts.map(({ cents }) => numberOr(cents, 0));
  const isOverruled = category_source === 'manual' && parts[0]?.category !== category;
  if (item.own_transfer || item.cash_topup || placedMinor === item.amount_minor) return [item];
  if (isOverruled || parts.length === 0 || weights.some((weight) => weight <= 0)) return [item];
  return spreadBy(item.amount_minor, weights).map((amount_minor, index) => ({
    ...item,
    target: index === 0 ? item.target : `${item.target}#${index + 1}`,
    category: textOrNull(parts[index]?.category),
    amount_minor,
  }));
}

/** Wise names a line by its balance and the transfer's id. */
function transferWithin(lineId: unknown): string {
  return text(lineId).replace(/^\d+:TRANSFER-/, '');
}

function paymentsOf(
  budgets: Budgets,
  companyUid: string,
  plan: PlanBody,
  billPaidBy: Map<unknown, string>,
  billDays: BillDays,
) {
  const { log, directory } = budgets.network;
  const lines = [...log.states(companyUid, 'txn')].flatMap(([target, state]): BankLine | never[] => {
    const data = record(state.data);
    return isUnfunded(text(data.state)) ? [] : { target, state, data, date: text(data.date) };
  });
  const billOf = ({ target, state }: BankLine) =>
    [target, state.transfer_id, transferWithin(state.transfer_id)].flatMap((id) => billPaidBy.get(id) ?? []).at(0) ??
    null;
  const year = daysOf(plan);
  const payDayOf = ({ state, data }: BankLine) => {
    const period = state.category === PAY && paidPeriod(`${text(data.reference)} ${text(data.narrative)}`);
    return period ? endOfMonth(period) : null;
  };
  const isOfYear = (line: BankLine) =>
    concerns(year, { date: line.date, for_date: billDays.get(billOf(line) ?? '') ?? payDayOf(line) });
  const sizeOf = ({ data }: BankLine) => Math.abs(numberOr(data.amount, 0));
  const arrivals = Map.groupBy(
    lines.filter(({ data }) => data.direction === 'in'),
    sizeOf,
  );
  const [reserve] = log.states(companyUid, 'rec.reserve').values();
  const reserveNumber = log.states(companyUid, 'account').get(text(reserve?.account))?.number;
  const moves = [...log.states(companyUid, 'cash.move').values()];
  const boxed = new Set(
    moves.filter(({ kind, state }) => kind === 'top_up' && state === 'posted').map(({ txn }) => txn),
  );
  const placed = new Map([...log.states(companyUid, 'rec.alloc').values()].map((alloc) => [alloc.target, alloc]));

  const supplierOf = ({ data }: BankLine) => nameKey(text(data.partnerName) || text(data.merchant));
  const bought = Map.groupBy(
    lines.filter((line) => line.data.direction === 'out' && supplierOf(line) !== ''),
    supplierOf,
  );
  const purchaseOf = (refund: BankLine) => {
    const before = (bought.get(supplierOf(refund)) ?? []).filter(({ date }) => date <= refund.date);
    return maxBy(before, ({ date }) => dayOf(date));
  };
  const isRefund = ({ state, data }: BankLine) => data.direction === 'in' && state.category === 'Refunds';

  // A refund lies where its purchase does, be it of the year before.
  const refunded = new Set(lines.filter((line) => isRefund(line) && isOfYear(line)).map(purchaseOf));

  return lines
    .filter((line) => (line.data.direction === 'out' || isRefund(line)) && sizeOf(line) > 0)
    .filter((line) => isOfYear(line) || refunded.has(line))
    .sort((one, other) => Number(isRefund(one)) - Number(isRefund(other)))
    .flatMap((line) => {
      const purchase = isRefund(line) ? purchaseOf(line) : null;
      const { target, state, data, date } = line;
      const currency = text(data.currency) || plan.currency;
      const [partner, reference, narrative] = [data.partnerName, data.reference, data.narrative].map(textOrNull);
      const isOwn =
        state.category === 'Internal transfer' ||
        isOwnMove({
          sameProfile: data.sameProfile === true,
          isExchange: data.isExchange === true,
          cardLast4: textOrNull(data.cardLast4),
          crossBank: crossesBanks(line, arrivals.get(sizeOf(line)) ?? [], directory.company(companyUid).name),
        });
      const toReserve = isOwn && Boolean(reserveNumber) && data.partnerAccount === reserveNumber;
      const item: Unconverted = {
        kind: 'txn',
        type: 'txn',
        target,
        date,
        amount_minor: toCents(sizeOf(line)),
        currency,
        category: textOrNull((purchase ?? line).state.category),
        counterparty: partner ?? textOrNull(data.merchant),
        refunds: purchase?.target,
        move: isRefund(line) ? 'refund_in' : null,
        text: joinPresent([partner, reference, narrative]),
        what: joinPresent([partner, reference || narrative]) || 'Bank line',
        settles: billOf(line),
        via: data.cardLast4 ? 'card' : 'bank',
        own_transfer: isOwn && !toReserve,
        reserve_in: toReserve,
        cash_topup: boxed.has(target),
        open: { transferId: text(data.id) },
      };
      item.for_date = billDayOf(item, billDays) ?? payDayOf(line);
      return currency === plan.currency ? splitOf(item, state, placed.get(target)?.amount_minor) : [item];
    });
}

/** A move is signed as it changes its box. */
function cashOf(
  { log }: Budgets['network'],
  companyUid: string,
  billPaidBy: Map<unknown, string>,
  billDays: BillDays,
): Unconverted[] {
  const boxes = log.states(companyUid, 'cash.box');
  return [...log.states(companyUid, 'cash.move')].flatMap(([target, move]) => {
    const amount = integerOrNull(move.amount_minor);
    if (!amount || !isDay(move.date) || move.kind === 'sale' || isOneOf(move.state, ['pending', 'void'])) return [];
    const bill = text(move.bill).replace('qz:bill:', '');
    const currency = text(move.currency) || 'EUR';
    const spent = isOneOf(move.kind, ['expense', 'adjust']) ? -amount : Math.abs(amount);
    const item: Unconverted = {
      kind: 'cash_move',
      type: 'cash.move',
      target,
      date: move.date,
      amount_minor: minorToHundredths(spent, currency),
      currency,
      category: textOrNull(move.category),
      text: text(move.what),
      what: text(move.what) || 'Cash',
      settles: bill ? `qz:bill:${bill}` : (textOrNull(move.order) ?? billPaidBy.get(target) ?? null),
      move: text(move.kind),
      apa_box: boxes.get(text(move.box))?.kind === 'charter_apa',
    };
    return { ...item, for_date: billDayOf(item, billDays) };
  });
}

/** Hundredths, at the service's own rates. */
export function inCurrency(hundredths: number, currency: string, wanted: string, day: string): number | null {
  const tables = rateTables(addDays(day, -RATE_LOOKBACK_DAYS), day);
  return convertHundredths(hundredths, currency, wanted, day, tables).amount_minor;
}

function converted({ currency, ...item }: Unconverted, plan: PlanBody, rateDay = item.date): MoneyItem {
  if (!currency || currency === plan.currency) return item;
  const minor = inCurrency(item.amount_minor, currency, plan.currency, rateDay);
  const original = { minor: item.amount_minor, currency };
  return minor === null ? { ...item, original, unconverted: true } : { ...item, original, amount_minor: minor };
}

/** As with bills, those of the year before may still be owed. The running month's last day has no rate yet. */
function wagesOf(budgets: Budgets, companyUid: string, plan: PlanBody): MoneyItem[] {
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
  const wages = wagesOf(budgets, companyUid, plan);
  const { hash } = budgets.network.log.head(companyUid);
  const readFrom = JSON.stringify([hash, budgets.today(), input.time_zone, wages]);
  const year = [companyUid, plan.fiscal_year, plan.start_month, plan.currency].join(' ');
  const known = budgets.moneyRead.get(year);
  if (known?.readFrom === readFrom) return known.money;
  let money = [...readMoney(budgets, companyUid, plan), ...wages];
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
    if (txn || cash_move) billPaidBy.set(txn || cash_move, bill);
  }
  const year = daysOf(plan);
  const owed = billsOf(bills, billDayIn(budgets, companyUid));
  const counted = owed.filter(({ state }) => COUNTED_BILLS.has(state));
  const billDays = new Map(counted.map(({ target, date, for_date }) => [target, for_date ?? date]));
  const money = [
    ...owed.filter((bill) => bill.date <= year.to || concerns(year, bill)),
    ...paymentsOf(budgets, companyUid, plan, billPaidBy, billDays),
    ...cashOf(budgets.network, companyUid, billPaidBy, billDays).filter((move) => concerns(year, move)),
  ].map((item) => converted(item, plan));
  costAsPaid(money);
  return money;
}
