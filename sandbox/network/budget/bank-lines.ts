/** What a year's bank lines cost, as the log tells them. */
import { isUnfunded } from '#shared/bank-records';
import { spreadBy } from '#shared/budget/engine/spreads';
import type { PlanBody } from '#shared/budget/plan/records';
import { billDayOf, concerns } from '#shared/budget/report/days';
import { refundedOf } from '#shared/budget/report/refunded';
import { daysBetween, endOfMonth } from '#shared/days';
import { toCents } from '#shared/money';
import { paidPeriod } from '#shared/payroll/periods';
import { isOwnMove } from '#shared/spending';
import { namesSupplier, supplierKey } from '#shared/supplier-names';
import { compareText, joinPresent } from '#shared/text';
import { type JsonRecord, numberOr, record, records, text, textOrNull } from '#shared/values';
import { type Budgets, daysOf } from './budgets';
import type { BillDays, Unconverted } from './money';
import { PAY } from './wages';

/**
 * Selects the bank lines that bear on one plan year and turns them into money items, still in
 * their own currency. paymentsOf leads: it takes all funded lines from linesOf, builds lookups for
 * bills, cash boxes, placements, own moves and refunded purchases, then filters, sorts, converts
 * and splits. purchasesIn and ownMovesIn do their grouping once and return a function to ask per
 * line. Amounts are sizes without a sign; a refund is told apart by `move`. The limit below is how
 * many days a transfer between two banks may take.
 */
const DAYS_IN_TRANSIT = 5;

/**
 * `data` is the nested record with the bank's own fields, such as amount and direction; `state`
 * around it holds what was settled about the line, such as its category.
 */
export interface BankLine {
  target: string;
  state: JsonRecord;
  data: JsonRecord;
  date: string;
}

/** Whether the same sum reached another of the company's banks soon after, with the company named on either side. */
function crossesBanks(sent: BankLine, arrivals: readonly BankLine[], companyName: string): boolean {
  const namesCompany = ({ data }: BankLine) =>
    namesSupplier([data.partnerName, data.narrative, data.reference].map(text).join(' '), companyName);
  // The caller passes only arrivals of the same size, so the amount is not compared here. Money
  // sent on 3 May matches an arrival up to 8 May, but not on 9 May or before the 3rd.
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
  // A manual choice that equals the first part's category does not overrule, and the split stays.
  const isOverruled = category_source === 'manual' && parts[0]?.category !== category;
  if (item.own_transfer || item.cash_topup || placedMinor === item.amount_minor) return [item];
  // One part of zero or less discards the whole split, as the weights must all be positive.
  if (isOverruled || parts.length === 0 || weights.some((weight) => weight <= 0)) return [item];
  // The first part keeps the line's target, so a lookup by target still finds it; a second part of
  // `t1` becomes `t1#2`.
  return spreadBy(item.amount_minor, weights).map((amount_minor, index) => ({
    ...item,
    target: index === 0 ? item.target : `${item.target}#${index + 1}`,
    category: textOrNull(parts[index]?.category),
    amount_minor,
  }));
}

/** Wise names a line by its balance and the transfer's id. */
function transferWithin(lineId: unknown): string {
  // '12:TRANSFER-678' becomes '678'; an id of another shape comes back unchanged.
  return text(lineId).replace(/^\d+:TRANSFER-/, '');
}

const sizeOf = ({ data }: BankLine) => Math.abs(numberOr(data.amount, 0));
/**
 * Both conditions are needed. Other incoming money does not become an item in paymentsOf.
 */
const isRefund = ({ state, data }: BankLine) => data.direction === 'in' && state.category === 'Refunds';

/** The month that pay is for, where its words name one. */
function payDayOf({ state, data }: BankLine): string | null {
  const period = state.category === PAY && paidPeriod(`${text(data.reference)} ${text(data.narrative)}`);
  return period ? endOfMonth(period) : null;
}

/** Answers the purchase for which its supplier gave money back. */
function purchasesIn(lines: readonly BankLine[], isOfYear: (line: BankLine) => boolean) {
  const supplierOf = ({ data }: BankLine) => supplierKey(text(data.partnerName) || text(data.merchant));
  // Refunds without a supplier's name drop out here, so that nameless lines are not matched with
  // each other.
  const refunding = new Set(lines.filter(isRefund).map(supplierOf).filter(Boolean));
  // Newest first, with ties settled by target, so the first entry left after the date filter is
  // the latest purchase.
  const bought = Map.groupBy(
    lines
      .filter((line) => line.data.direction === 'out' && refunding.has(supplierOf(line)))
      .sort((one, other) => compareText(other.date, one.date) || compareText(one.target, other.target)),
    supplierOf,
  );
  return (refund: BankLine): BankLine | null => {
    const before = (bought.get(supplierOf(refund)) ?? []).filter(({ date }) => date <= refund.date);
    // A purchase in another currency offers no cost to compare, so it cannot match by amount.
    const costsOf = (line: BankLine) => (line.data.currency === refund.data.currency ? [toCents(sizeOf(line))] : []);
    const among = (purchases: readonly BankLine[]) => refundedOf(toCents(sizeOf(refund)), purchases, costsOf);
    // A match within the year goes first, then one at any earlier date, then simply the supplier's
    // latest purchase, and null if there is none.
    return among(before.filter(isOfYear)) ?? among(before) ?? before[0] ?? null;
  };
}

/** Answers whether a line only moved the company's own money, and whether to its reserve. */
function ownMovesIn({ log, directory }: Budgets['network'], companyUid: string, lines: readonly BankLine[]) {
  // Grouped by size, so that each line is held only against arrivals of its own amount.
  const arrivals = Map.groupBy(
    lines.filter(({ data }) => data.direction === 'in'),
    sizeOf,
  );
  const [reserve] = log.states(companyUid, 'rec.reserve').values();
  const reserveNumber = log.states(companyUid, 'account').get(text(reserve?.account))?.number;
  return (line: BankLine) => {
    const { state, data } = line;
    const isOwn =
      state.category === 'Internal transfer' ||
      isOwnMove({
        sameProfile: data.sameProfile === true,
        isExchange: data.isExchange === true,
        cardLast4: textOrNull(data.cardLast4),
        crossBank: crossesBanks(line, arrivals.get(sizeOf(line)) ?? [], directory.company(companyUid).name),
      });
    // A move to the reserve is not also an own transfer: the two flags exclude each other. The
    // check for a number keeps a missing account on both sides from counting as equal.
    const reserve_in = isOwn && Boolean(reserveNumber) && data.partnerAccount === reserveNumber;
    return { own_transfer: isOwn && !reserve_in, reserve_in };
  };
}

/** Shared until the log has a new entry: a charter's account reads several years, and each goes through all lines. */
function linesOf({ network: { log }, linesRead }: Budgets, companyUid: string): readonly BankLine[] {
  const { hash } = log.head(companyUid);
  const known = linesRead.get(companyUid);
  // Callers share this one array, so it must not be changed in place; paymentsOf sorts only after
  // filtering, which makes a copy.
  if (known?.hash === hash) return known.lines;
  const lines = [...log.states(companyUid, 'txn')].flatMap(([target, state]): BankLine | never[] => {
    const data = record(state.data);
    return isUnfunded(text(data.state)) ? [] : { target, state, data, date: text(data.date) };
  });
  linesRead.set(companyUid, { hash, lines });
  return lines;
}

export function paymentsOf(
  budgets: Budgets,
  companyUid: string,
  plan: PlanBody,
  billPaidBy: Map<unknown, string>,
  billDays: BillDays,
) {
  const { network } = budgets;
  const { log } = network;
  const lines = linesOf(budgets, companyUid);
  // A bill may name its payment by the line's target, by the transfer's id or by the bare id
  // within it; the first that is known wins.
  const billOf = ({ target, state }: BankLine) =>
    [target, state.transfer_id, transferWithin(state.transfer_id)].flatMap((id) => billPaidBy.get(id) ?? []).at(0) ??
    null;
  const year = daysOf(plan);
  // The line's date goes in together with the day it is for: that of the bill it settles or,
  // failing that, the end of the month the pay names.
  const isOfYear = (line: BankLine) =>
    concerns(year, { date: line.date, for_date: billDays.get(billOf(line) ?? '') ?? payDayOf(line) });
  const moves = [...log.states(companyUid, 'cash.move').values()];
  // Only posted top-ups count; a move in another state leaves its bank line an ordinary cost.
  const boxed = new Set(
    moves.filter(({ kind, state }) => kind === 'top_up' && state === 'posted').map(({ txn }) => txn),
  );
  const placed = new Map([...log.states(companyUid, 'rec.alloc').values()].map((alloc) => [alloc.target, alloc]));
  const ownMoveOf = ownMovesIn(network, companyUid, lines);
  const purchaseOf = purchasesIn(lines, isOfYear);
  // A refund lies where its purchase does, be it of the year before.
  const refunded = new Set(lines.filter((line) => isRefund(line) && isOfYear(line)).map(purchaseOf));

  function itemOf(line: BankLine): Unconverted {
    const { target, data, date } = line;
    // A refund takes its purchase's category, so that it lowers the cost where it arose; without a
    // purchase it stays under its own.
    const purchase = isRefund(line) ? purchaseOf(line) : null;
    const [partner, reference, narrative] = [data.partnerName, data.reference, data.narrative].map(textOrNull);
    const item: Unconverted = {
      kind: 'txn',
      type: 'txn',
      target,
      date,
      amount_minor: toCents(sizeOf(line)),
      currency: text(data.currency) || plan.currency,
      category: textOrNull((purchase ?? line).state.category),
      counterparty: partner ?? textOrNull(data.merchant),
      refunds: purchase?.target,
      move: isRefund(line) ? 'refund_in' : null,
      text: joinPresent([partner, reference, narrative]),
      what: joinPresent([partner, reference || narrative]) || 'Bank line',
      settles: billOf(line),
      via: data.cardLast4 ? 'card' : 'bank',
      ...ownMoveOf(line),
      cash_topup: boxed.has(target),
      open: { transferId: text(data.id) },
    };
    // Added last, because billDayOf reads the finished item.
    return { ...item, for_date: billDayOf(item, billDays) ?? payDayOf(line) };
  }

  // A purchase from outside the year comes along when a refund of this year belongs to it, matched
  // as the same object from linesOf. Refunds sort last, and the stable sort otherwise keeps the
  // log's order.
  return lines
    .filter((line) => (line.data.direction === 'out' || isRefund(line)) && sizeOf(line) > 0)
    .filter((line) => isOfYear(line) || refunded.has(line))
    .sort((one, other) => Number(isRefund(one)) - Number(isRefund(other)))
    .flatMap((line) => {
      const item = itemOf(line);
      // Only amounts in the plan's currency are split; a foreign line goes on whole.
      return item.currency === plan.currency
        ? splitOf(item, line.state, placed.get(line.target)?.amount_minor)
        : [item];
    });
}
