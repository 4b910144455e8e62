/** What the service holds an order against: the year's budget with the orders already in it, and the yacht's rules. */

import { COUNTED_BILLS } from '#shared/budget/engine/figures';
import { sortLines } from '#shared/budget/plan/bodies';
import type { LineBody } from '#shared/budget/plan/records';
import { settledOf } from '#shared/budget/report/counting';
import { concerns } from '#shared/budget/report/days';
import type { MoneyItem, ReportInput } from '#shared/budget/report/records';
import { minorToHundredths } from '#shared/money';
import { bareUid } from '#shared/provisioning/ids';
import { approversOf, fingerprinted } from '#shared/provisioning/order/approval';
import { billedInPart, countAheadOnce } from '#shared/provisioning/order/billed';
import { layWithOrder, orderMoney, orderPlacement, planLookups } from '#shared/provisioning/order/budget-money';
import { isInForce } from '#shared/provisioning/order/check';
import { fits, type Routing, type RoutingData } from '#shared/provisioning/order/routing';
import { awaitsApproval } from '#shared/provisioning/order/states';
import { distinctReceipts, receivedFigures } from '#shared/provisioning/receiving';
import type { OrderBody, OrderRow } from '#shared/provisioning/records';
import { isOneOf, record, records, text } from '#shared/values';
import { daysOf } from '../../budget/budgets';
import { inCurrency } from '../../budget/money';
import { hashHex } from '../../crypto';
import { sortedJson } from '../../log/format';
import type { Books } from '../books';
import { advanceIdOf, figuresOf } from '../charters/account';

/**
 * Hashes what `fingerprinted` keeps of the order. JSON.stringify leaves U+2028 and U+2029 as they
 * are, so they are escaped here. The check of offline approvals compares a device's fingerprint
 * with this one, so a change to the text hashed here makes fingerprints already stored on
 * approvals stop matching.
 */
export function fingerprintOf(order: OrderBody): string {
  const canonical = sortedJson(fingerprinted(order)).replaceAll('\u2028', '\\u2028').replaceAll('\u2029', '\\u2029');
  return hashHex(canonical);
}

/** Whether the person may approve it now. The second approver is another person than the first. */
export function decides(books: Books, data: RoutingData, routing: Routing, order: OrderBody): boolean {
  // Matters only where two approvers are needed. The approvers are looked up with the order's
  // present fingerprint, not with one stored earlier.
  const hasApproved =
    routing.approver === 'manager+second' &&
    approversOf(order, fingerprintOf(order)).includes(bareUid(books.viewer.uid));
  return !hasApproved && fits(data, books.viewer, routing, order);
}

/** The orders that wait for an approver. One that was sent back waits for its author. */
export function waitingOrders(books: Books): OrderRow[] {
  return books.all('prov.order').filter(({ body }) => awaitsApproval(body));
}

/**
 * Finds the budget head of an item or of a budget line, null when there is none. Counting and
 * routing both use these lookups, so they place an order by the same heads.
 */
function headsIn(books: Books) {
  const { budget } = books.office;
  return {
    itemHead: (item: string) => books.find('prov.item', item)?.body.budget_head ?? null,
    lineHead: (line: string) => budget.row<LineBody>(books.company.uid, 'rec.budget_line', line)?.body.head ?? null,
  };
}

/** A year's money with its approved orders. A bill that nobody placed lands where its order does. */
export function withOrders(books: Books, { plan, lines, money, periods }: ReportInput): MoneyItem[] {
  // Receipts can arrive twice from a device, so they are made distinct before they are grouped by
  // order.
  const receipts = Map.groupBy(distinctReceipts(books.all('prov.receipt')), ({ body }) => body.order);
  const counted = new Set(money.filter(({ state }) => COUNTED_BILLS.has(state)).map(({ target }) => target));
  const { log } = books.office.network;
  // Bills whose state counts but which have not landed in the budget. They are read from the log,
  // as each order must know what has been billed against it. An amount that is no number becomes
  // 0.
  const billed = [...log.states(books.company.uid, 'bill').values()]
    .filter(({ state, budget }) => COUNTED_BILLS.has(text(state)) && !record(budget).landed)
    .map(({ budget, kind, money }) => {
      const { amount, currency } = record(money);
      const asked = { amount_minor: Number(amount) || 0, currency: text(currency), is_proforma: kind === 'proforma' };
      return { order: text(record(budget).order), ...asked };
    });
  // Cash that went out without a bill, neither pending nor void. It is treated like a bill of the
  // order it names.
  const paidInCash = [...log.states(books.company.uid, 'cash.move').values()]
    .filter(
      ({ state, bill, amount_minor }) => !bill && Number(amount_minor) < 0 && !isOneOf(state, ['pending', 'void']),
    )
    .map(({ order, amount_minor, currency, date }) => {
      const code = text(currency) || 'EUR';
      // Money out is negative in the cash log, so the sign is turned: -2500 goes in as 2500. Bills
      // and cash can then stand in one list as positive amounts.
      const amount = minorToHundredths(-Number(amount_minor), code);
      return { order: text(order), amount_minor: amount, currency: code, cash_on: text(date) };
    });
  const billedOrders = Map.groupBy([...billed, ...paidInCash], ({ order }) => order);
  // Money that is no bill is collected under null, which no order's id looks up. The cash below is
  // grouped in the same way, by what it settles.
  const billsNaming = Map.groupBy(money, ({ kind, order }) => (kind === 'bill' ? order : null));
  const cashFor = Map.groupBy(money, ({ kind, settles }) => (kind === 'cash_move' ? settles : null));
  const paid = settledOf(money);
  const planned = sortLines(lines).map(({ qzid, body }) => ({ qzid, head: body.head }));
  // What is the same for every order is built once. The loop adds the order's own period start,
  // billed part and received figures.
  const common = {
    ...planLookups(planned, headsIn(books)),
    billCounted: (bill: string) => counted.has(bill),
    dayOf: (time: string) => books.dayOf(time),
    today: books.today(),
    planCurrency: plan.body.currency,
    toPlan: (minor: number, currency: string, day: string) => inCurrency(minor, currency, plan.body.currency, day),
  };
  const ordered = books.all('prov.order').flatMap(({ qzid, body }) => {
    const delivered = receipts.get(qzid)?.map((receipt) => receipt.body);
    const periodStart = periods.find((period) => period.qzid === body.for?.period)?.body.starts_on;
    const billedHere = billedOrders.get(qzid);
    // Null has two causes: nothing was billed here, or billedInPart finds no part. The return at
    // the end of the loop tells them apart by billedHere.
    const billedPart = billedHere ? billedInPart(body, billedHere, delivered ?? [], inCurrency) : null;
    const context = { ...common, periodStart, billedPart, figures: delivered && receivedFigures(body, delivered) };
    const named = billsNaming.get(qzid) ?? [];
    const ofGoods = named.filter((bill) => !bill.landed);
    // Called for its effect, as its result is not used. It gets only the named bills that have not
    // landed.
    countAheadOnce(body, ofGoods, common, paid, billedHere);
    for (const bill of named) bill.order_number = body.number;
    // These items are the very objects in `money`, changed in place and not copied. The list
    // returned below therefore carries the order numbers and placements, and so does the caller's
    // own list.
    for (const item of [...named, ...(cashFor.get(qzid) ?? [])]) layWithOrder(item, orderPlacement(body, context));
    // An order with bills but no billed part adds no money of its own. An order without bills, or
    // billed in part, does.
    return billedHere && !billedPart ? [] : orderMoney(qzid, body, context);
  });
  // As with bills, those of the year before may still be owed.
  const year = daysOf(plan.body);
  // An order dated after the year's last day stays only if it concerns the year. The money that
  // came in is kept whole.
  return [...money, ...ordered.filter((item) => item.date <= year.to || concerns(year, item))];
}

/**
 * Gathers what the shared routing rules ask for, mostly as functions, so that those rules need not
 * know the books.
 */
export function routingDataOf(books: Books): RoutingData {
  const { budget } = books.office;
  const report = budget.inForceOf(books.company.uid, books.year());
  // Next year counts only once its plan is in force. Otherwise its report is null, and orders are
  // held against this year alone.
  const ahead = budget.findYear(books.company.uid, books.year() + 1)?.plan.body;
  const next = ahead && isInForce(ahead) ? budget.inForceOf(books.company.uid, ahead.fiscal_year) : null;
  // Without a plan in force, amounts are converted to euros.
  const currency = report?.plan.currency ?? 'EUR';
  return {
    today: books.today(),
    now: books.now(),
    tz: books.timeZone,
    currency,
    reports: [report, next],
    periodStart: (period) => books.find('rec.period', period)?.body.starts_on ?? null,
    rules: budget.rulesOf(books.company.uid),
    cover: records(books.company.rules?.cover),
    ...headsIn(books),
    apa: (period, except) => figuresOf(books, period, except),
    apaQzid: advanceIdOf,
    // Null says that no conversion was possible. It is passed on as it is and never turned into an
    // amount of 0.
    toPlan(minor, from, day) {
      const converted = inCurrency(minor, from, currency, day);
      return converted === null ? null : [converted, day];
    },
    toEuros: (minor, from, day) => inCurrency(minor, from, 'EUR', day),
    // Somebody without a seat counts as crew and leads nothing. A department is named only for its
    // lead, not for its other members.
    memberOf(uid) {
      const { role = 'crew', department } = books.seatOf(uid) ?? {};
      return { role, lead: department?.lead ? department.dept : null };
    },
  };
}
