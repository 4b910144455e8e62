/** What a charter's advance has paid for, and what is left of it. */
import { COUNTED_BILLS, isPayment, signedAmount } from '#shared/budget/engine/figures';
import type { MoneyItem } from '#shared/budget/report/records';
import { sumBy, uniqueBy } from '#shared/collections';
import { addDays } from '#shared/days';
import { minorToHundredths } from '#shared/money';
import { type ApaFigures, apaFigures } from '#shared/provisioning/apa-figures';
import type {
  Advance,
  ApaPayment,
  CharterAccount,
  CharterDetail,
  CharterPeriod,
  LateBill,
  SpendLine,
  Statement,
} from '#shared/provisioning/charter';
import { checklistOf, draftOf, trueUpOf } from '#shared/provisioning/close-out';
import { billedInPart } from '#shared/provisioning/order/billed';
import { orderDay } from '#shared/provisioning/order/budget-money';
import { receivedWorth } from '#shared/provisioning/order/rules';
import { APPROVED_STATES, UNDELIVERED, UNSUBMITTED } from '#shared/provisioning/order/states';
import type { OrderBody, OrderRow } from '#shared/provisioning/records';
import { compareText, joinPresent } from '#shared/text';
import { isOneOf, isPresent, numberOr, text } from '#shared/values';
import type { Bill } from '../../bills/bills';
import { daysOf } from '../../budget/budgets';
import { inCurrency } from '../../budget/money';
import { placementsOf } from '../../budget/report';
import { hashHex } from '../../crypto';
import { refuse } from '../../refusals';
import type { Books } from '../books';
import { areForPart } from '../orders/delivery';

/**
 * Heads of budget lines map to a statement's groups here. linesOfYear puts every other head under
 * 'other'.
 */
const GROUP_OF_HEAD: Record<string, string> = { O01: 'fuel', O02: 'berthing', O03: 'food', O04: 'bar', O10: 'agents' };
/**
 * Orders are grouped by department instead, since linesOfOrder has no budget head at hand. Other
 * departments fall to 'other'.
 */
const GROUP_OF_DEPARTMENT: Record<string, string> = { galley: 'food', interior: 'bar' };
/** Before the charter, or since its advance came. */
const BOUGHT_WITHIN_DAYS = 30;

type Days = Pick<CharterPeriod, 'starts_on' | 'ends_on'>;

/**
 * The id is computed from the period, so an advance is found without a search, and a period has
 * one advance. Lowercasing gives the same id however the period is written. Stored advances are
 * found only as long as the prefix and the hash input stay the same.
 */
export function advanceIdOf(period: string): string {
  return `qz:apa:${hashHex(`apa|${period.toLowerCase()}`)}`;
}

/**
 * Unlike the period above, the target is hashed exactly as given. lateOf and unorderedOf compute
 * this again to recognise a line in a statement that is already frozen, so a changed formula would
 * make old lines look unknown.
 */
function allocOf(target: string): string {
  return `qz:rec:${hashHex(`alloc|${target}`)}`;
}

/**
 * The supplier's record wins over the name kept on the order. Null when there is neither.
 */
function supplierOf(books: Books, { supplier, supplier_name }: OrderBody): string | null {
  return books.find('prov.supplier', supplier)?.body.name ?? supplier_name ?? null;
}

/**
 * Takes orders of any funding, because charterAnswer lists them all. What counts against the
 * advance is narrowed down in ordersOnAdvance.
 */
function ordersFor(books: Books, period: string): OrderRow[] {
  return books.all('prov.order').filter(({ body }) => body.for?.period === period && !isOneOf(body.state, UNSUBMITTED));
}

function ordersOnAdvance(books: Books, period: string): OrderRow[] {
  return ordersFor(books, period).filter(({ body }) => body.funding === 'apa' && isOneOf(body.state, APPROVED_STATES));
}

/**
 * A part-received order is still open. accountOf splits on this test, so an order is either a
 * commitment or a set of spending lines, and never both at once.
 */
function isOpen({ body }: OrderRow): boolean {
  return isOneOf(body.state, [...UNDELIVERED, 'part_received']);
}

/**
 * The plan for the books' current year decides, even for a charter in another year. Without such a
 * plan it is EUR.
 */
function planCurrencyOf(books: Books): string {
  const years = books.office.budget.years(books.company.uid);
  return years.find(({ plan }) => plan.body.fiscal_year === books.year())?.plan.body.currency ?? 'EUR';
}

function currencyOfAdvance(books: Books, period: string): string {
  return books.find('apa.charter', advanceIdOf(period))?.body.currency ?? planCurrencyOf(books);
}

/** In the account's money, with what it was before. What has no rate is left out, as in the budget. */
function reckoned(minor: number, currency: string, wanted: string, day: string) {
  // Without a rate the amount becomes 0, but the line stays and `original` still shows the money.
  // The day matters because it picks the rate.
  const amount_minor = inCurrency(minor, currency, wanted, day) ?? 0;
  return currency === wanted ? { amount_minor } : { amount_minor, original: { minor, currency } };
}

/** An order's own amounts, in one currency. */
function reckoner(books: Books, wanted: string) {
  // The rate is that of the order's own day, so an order's estimate and its received worth are
  // converted alike. Only the amount is handed on, without `original`.
  return (minor: number, { body }: OrderRow) => {
    const day = orderDay(body, (time) => books.dayOf(time), books.today());
    return reckoned(minor, body.currency, wanted, day).amount_minor;
  };
}

/** What cash has paid of an order, if that is all of it. */
function cashFor({ office, company }: Books, { qzid, body }: OrderRow) {
  // Money that leaves the cash box is negative there and positive here: a move of -5000 is read as
  // a payment of 5000. Only posted moves that name this order count.
  const paid = [...office.network.log.states(company.uid, 'cash.move').values()].flatMap((move) => {
    const [currency, cash_on] = [text(move.currency), text(move.date)];
    if (move.order !== qzid || move.state !== 'posted') return [];
    return { amount_minor: minorToHundredths(-numberOr(move.amount_minor, 0), currency), currency, cash_on };
  });
  // The payments are tested as if they were bills, and null is taken to mean that no part is left
  // over. Otherwise the answer is empty, and linesOfOrder falls back to an estimate.
  return billedInPart(body, paid, [], inCurrency) === null ? paid : [];
}

/** A delivered order is its bills. Until they stand for all of it, it is an estimate, of which a deposit is a part. */
function linesOfOrder(books: Books, order: OrderRow, wanted: string): SpendLine[] {
  const { qzid, body } = order;
  const what = joinPresent([body.number, supplierOf(books, body)]);
  // All lines of one order share this target and alloc, also when several bills make several
  // lines.
  const common = { what, group: GROUP_OF_DEPARTMENT[body.dept] ?? 'other', target: qzid, alloc: allocOf(qzid) };
  const bills = books.billsOf(qzid).filter(({ state }) => COUNTED_BILLS.has(state));
  // Bills for only a part are passed over here, and the order becomes a single estimate below.
  // Adding them to that estimate would count the deposit twice.
  if (bills.length > 0 && !areForPart(books, bills, order)) {
    return bills.map(({ body: { money }, createdAt }) => {
      // A bill without an issue date takes the day it came in, both for its place in the list and
      // for its rate.
      const on = money.issue_date ?? books.dayOf(createdAt);
      const amount = reckoned(Number(money.amount), money.currency ?? body.currency, wanted, on);
      return { ...common, on, ...amount, evidence: 'receipt' };
    });
  }
  // Cash is looked at only when no bill counts. With a bill there, the cash may be the payment of
  // that same bill, and the order would be counted twice.
  const cash = bills.length === 0 ? cashFor(books, order) : [];
  if (cash.length > 0) {
    return cash.map(({ amount_minor, currency, cash_on: on }) => {
      return { ...common, on, ...reckoned(amount_minor, currency, wanted, on), evidence: 'receipt' };
    });
  }
  // An estimate is dated by the last receipt, or today when nothing was received.
  const on = books.dayOf(books.receiptsOf(qzid).at(-1)?.body.at ?? books.now());
  // What was received is valued first. The ordered estimate stands in only when that worth is
  // null.
  const amount_minor = reckoner(books, wanted)(receivedWorth(body) ?? body.est_minor, order);
  return [{ ...common, on, amount_minor, evidence: 'estimate' }];
}

/**
 * An order, its bill and the payment of a bill are each counted through something else. So is a credit note: by the
 * payment that was less for it, or by the money that comes back.
 */
function standsForItself(item: MoneyItem): boolean {
  // With an order, a bill counts here only when `landed` is set, as linesOfOrder accounts for the
  // others. The amount must be above zero, so a credit note of -3000 is left out.
  if (item.kind === 'bill') {
    return COUNTED_BILLS.has(item.state) && item.amount_minor > 0 && !(item.order && !item.landed);
  }
  // A payment that settles something is left out, because what it settles is counted instead.
  return isPayment(item) && !item.settles;
}

/** The bank lines, the cash and the bills that the budget places on this charter's advance, also what came back a year later. */
function otherLines(books: Books, period: string, { starts_on }: Days, wanted: string): SpendLine[] {
  const received = books.find('apa.charter', advanceIdOf(period))?.body.received ?? [];
  // The earliest of these days decides which years are read. For a start on 10 July the window
  // opens on 10 June, but money received on 20 May moves it to 20 May. Days are compared as text,
  // so sorting puts the earliest first. Plans that end before that day are skipped, and later
  // years have no limit.
  const boughtFrom = [addDays(starts_on, -BOUGHT_WITHIN_DAYS), ...received.flatMap(({ on }) => on ?? [])].sort();
  // To read a year takes long in a large company.
  const years = books.office.budget
    .years(books.company.uid)
    .filter(({ plan }) => text(boughtFrom[0]) <= daysOf(plan.body).to);
  const ofYears = years.map(({ plan }) => linesOfYear(books, period, plan.body.fiscal_year, wanted));
  // Each payment may have several lines, and two years may know it.
  const payments = ofYears.flatMap((lines) => [...Map.groupBy(lines, ({ target }) => target)]);
  // Duplicates are dropped by whole payment, not by line. A payment split into two parts on this
  // charter keeps both lines, while the same payment seen from a second year goes.
  return uniqueBy(payments, ([target]) => target).flatMap(([, lines]) => lines);
}

function linesOfYear(books: Books, period: string, fiscalYear: number, wanted: string): SpendLine[] {
  const input = books.office.budget.inputOf(books.company.uid, fiscalYear);
  if (!input) return [];
  const amountOf = (item: MoneyItem, part: number) => {
    // `part` is the share of the item placed on one budget line. An item of 18000 that was 20000
    // in its own currency, with a part of 9000, gives a share of 0.5 and an original of 10000. The
    // `|| 1` avoids a division by zero.
    const share = part / (item.amount_minor || 1);
    const paid = item.original && { ...item.original, minor: Math.round(item.original.minor * share) };
    // By way of the plan's money, a charterer's dollars would come back as others.
    if (paid?.currency === wanted) return { amount_minor: signedAmount(item, paid.minor) };
    // The part is in the plan's money, so it is converted from there at the item's day. The spread
    // below replaces the plan amount in `original` with what was really paid.
    const inPlan = reckoned(signedAmount(item, part), input.plan.body.currency, wanted, item.date);
    return paid ? { ...inPlan, original: paid } : inPlan;
  };
  // A part without a known budget line finds no head, and so ends up in the group 'other'.
  const headOf = (line: string | null) => input.lines.find(({ qzid }) => qzid === line)?.body.head ?? '';
  const placed = placementsOf(input).filter(({ m: item }) => standsForItself(item));
  // One item may give several lines, one for each part on this charter's advance. They share a
  // target, which is what otherLines groups by.
  return placed.flatMap(({ m: item, parts }) =>
    parts
      .filter((part) => part.period === period && part.funding === 'apa')
      .map((part) => ({
        target: item.target,
        alloc: allocOf(item.target),
        on: item.date,
        what: item.what,
        group: GROUP_OF_HEAD[headOf(part.line)] ?? 'other',
        ...amountOf(item, part.amount),
        evidence: item.kind === 'txn' ? 'bank_line' : 'receipt',
      })),
  );
}

/** In the money that the charterer paid in, and is paid back. `except` is an order to leave out. */
export function accountOf(
  books: Books,
  period: string,
  except: string | null = null,
  currency = currencyOfAdvance(books, period),
): CharterAccount {
  // An unknown charter stops here, before any money is looked at.
  const charter = books.find('rec.period', period)?.body ?? refuse(404, 2878, 'No such charter.');
  const advance = books.find('apa.charter', advanceIdOf(period));
  // Leaving `except` out at this point takes it from the spending lines and from the open orders
  // alike.
  const orders = ordersOnAdvance(books, period).filter(({ qzid }) => qzid !== except);
  const reckon = reckoner(books, currency);
  const delivered = orders.filter((order) => !isOpen(order)).flatMap((order) => linesOfOrder(books, order, currency));
  const lines = [...otherLines(books, period, charter, currency), ...delivered];
  // Lines run by day, and those without a day come first. An open order counts for its estimate
  // less the credit asked for: 50000 with 8000 requested leaves 42000.
  return {
    period: { ...charter, qzid: period },
    apa: advance && { ...advance.body, qzid: advance.qzid },
    lines: lines.sort((one, other) => compareText(one.on ?? '', other.on ?? '')),
    open_orders: orders.filter(isOpen).map((order) => ({
      order: order.qzid,
      number: order.body.number ?? null,
      amount_minor: reckon(order.body.est_minor - (order.body.credit?.requested_minor ?? 0), order),
    })),
  };
}

/** In the account's own `currency`. */
function figuresOfAccount(
  books: Books,
  account: CharterAccount,
  currency: string,
  except: string | null = null,
): ApaFigures {
  // The account must have been made in the same `currency`, as its line amounts are added up
  // without conversion.
  const { period, apa, lines, open_orders } = account;
  const total = (amounts: readonly SpendLine[]) => sumBy(amounts, ({ amount_minor }) => amount_minor ?? 0);
  // Estimates move from spent to committed. With lines of 100000, of which 30000 are estimates,
  // spent is 70000 and the 30000 joins the open orders.
  const estimated = total(lines.filter(({ evidence }) => evidence === 'estimate'));
  const reckon = reckoner(books, currency);
  // Each payment is converted at its own day, or today's when it has none. One without a rate adds
  // nothing.
  const paidIn = (payments: readonly ApaPayment[] = []) =>
    sumBy(
      payments,
      ({ minor, on }) => inCurrency(minor, apa?.currency ?? currency, currency, on ?? books.today()) ?? 0,
    );
  // The account doesn't say which order was left out of it, so `except` has to be given again.
  // Delivered orders count here at their full estimate until they are closed, and requested credit
  // isn't taken off.
  const counting = ordersOnAdvance(books, period.qzid).filter(
    ({ qzid, body }) => qzid !== except && body.state !== 'closed',
  );
  return apaFigures({
    received_minor: paidIn(apa?.received),
    topups_minor: paidIn(apa?.topups),
    spent_minor: total(lines) - estimated,
    committed_minor: total(open_orders) + estimated,
    allowance_bp: period.charter?.allowance_bp,
    used_minor: sumBy(counting, (order) => reckon(order.body.est_minor, order)),
    rules: books.office.budget.rulesOf(books.company.uid),
  });
}

/** In the plan's currency. Null for an unknown period. */
export function figuresOf(books: Books, period: string, except: string | null): ApaFigures | null {
  // Checked first because accountOf would refuse the call, where this function promises null.
  if (!books.find('rec.period', period)) return null;
  const currency = planCurrencyOf(books);
  return figuresOfAccount(books, accountOf(books, period, except, currency), currency, except);
}

/**
 * Callers go by position: the first entry is the charter's statement, the second its true-up.
 */
export function statementsOf(books: Books, period: string): Statement[] {
  return books.all('apa.statement').flatMap(({ body }) => (body.period === period ? body : []));
}

/** In the statement's currency. */
function lateBillOf(books: Books, { id, body, createdAt }: Bill, order: OrderRow | null, currency: string): LateBill {
  const { money, payee } = body;
  const day = money.issue_date ?? books.dayOf(createdAt);
  // `on` stays null when the bill has no issue date, although the rate then comes from the day of
  // arrival. A bill that names no currency is taken to be in the statement's.
  return {
    bill: id,
    minor: inCurrency(Number(money.amount), money.currency ?? currency, currency, day) ?? 0,
    number: money.invoice_number ?? null,
    payee: payee.name ?? null,
    on: money.issue_date ?? null,
    arrived_on: books.dayOf(createdAt),
    order: order && { order: order.qzid, number: order.body.number ?? null },
  };
}

/** The bills without an order that the advance pays for, and that the statement doesn't have, nor their payment. */
function unorderedOf(books: Books, { period, currency, lines }: Statement) {
  const bills = books.office.bills.of(books.company.uid);
  const known = new Set(lines.map(({ alloc }) => alloc));
  return accountOf(books, period).lines.flatMap((line) => {
    // Lines that stand for a bank line or cash find no bill here and are dropped below.
    const bill = bills.find(({ id }) => line.target === `qz:bill:${id}`);
    const { txn, cash_move } = bill?.body.payment ?? {};
    // The statement may have shown the payment before the bill came in. So the bill, its bank line
    // and its cash move are all looked up among the statement's lines, and one hit is enough to
    // leave the bill out.
    const targets = [line.target, txn, cash_move].filter(isPresent);
    if (!bill || targets.some((target) => known.has(allocOf(target)))) return [];
    // The amount is the line's and not the bill's, because perhaps only a part of the bill is
    // placed on this charter.
    return { line, bill: { ...lateBillOf(books, bill, null, currency), minor: line.amount_minor ?? 0 } };
  });
}

/** The bills that have come since the statement, with the deposit before them. An estimate without one stands as it is. */
export function lateOf(books: Books, statement: Statement) {
  const estimates = ordersOnAdvance(books, statement.period).flatMap((order) => {
    const line = statement.lines.find(
      ({ alloc, evidence }) => evidence === 'estimate' && alloc === allocOf(order.qzid),
    );
    const bills = books.billsOf(order.qzid);
    // A deposit that was there before the statement is no news while it still covers only a part.
    // A newer bill is, and so are bills that now stand for the whole order.
    const isNews =
      bills.some(({ createdAt }) => createdAt > text(statement.made?.at)) || !areForPart(books, bills, order);
    if (!line || bills.length === 0 || !isNews) return [];
    // All bills of the order are taken, old ones too, since together they replace the whole
    // estimate. An estimate of 40000 with an earlier deposit of 10000 and a late bill of 32000 is
    // set against 42000.
    return [{ line, bills: bills.map((bill) => lateBillOf(books, bill, order, statement.currency)) }];
  });
  const unordered = unorderedOf(books, statement);
  const late_bills = [...estimates.flatMap(({ bills }) => bills), ...unordered.map(({ bill }) => bill)];
  // Only estimates that bills now replace are summed. Bills without an order have no estimate, so
  // they raise `actual` alone.
  const estimate = sumBy(estimates, ({ line }) => line.amount_minor);
  const actual = sumBy(late_bills, ({ minor }) => minor);
  return {
    estimates,
    unordered: unordered.map(({ line }) => line),
    late_bills,
    true_up: trueUpOf(statement.holdback_minor, estimate, actual),
  };
}

/** All of it in the advance's own currency. */
export function charterAnswer(books: Books, period: string): CharterDetail {
  const account = accountOf(books, period);
  const currency = currencyOfAdvance(books, period);
  const figures = figuresOfAccount(books, account, currency);
  const reckon = reckoner(books, currency);
  const statements = statementsOf(books, period);
  // This is the first statement, not the latest, as late bills are measured against what was first
  // sent.
  const [statement = null] = statements;
  const { late_bills = [], true_up } = statement ? lateOf(books, statement) : {};
  // Payments are in the advance's own currency, so they can be added up as they are. The sums come
  // after the spread and win over stored values.
  const apa: Advance | null = account.apa && {
    ...account.apa,
    received_minor: sumBy(account.apa.received ?? [], ({ minor }) => minor),
    topups_minor: sumBy(account.apa.topups ?? [], ({ minor }) => minor),
    late_bills,
    true_up_due: late_bills.length > 0 ? true_up : null,
  };
  // A draft is offered only until a statement exists. The order list has every submitted order,
  // whatever its funding.
  return {
    ...account,
    apa,
    figures,
    refund: apa?.refund ?? null,
    orders: ordersFor(books, period).map((order) => {
      const { qzid, body } = order;
      const received = receivedWorth(body);
      // Null stays null, so that an order with no received worth isn't shown as one worth 0.
      return {
        order: qzid,
        number: body.number ?? null,
        supplier: supplierOf(books, body),
        dept: body.dept,
        state: body.state,
        funding: body.funding,
        est_minor: reckon(body.est_minor, order),
        received_minor: received === null ? null : reckon(received, order),
      };
    }),
    statement,
    statements,
    draft: statement ? null : draftOf(account),
    checklist: checklistOf(account),
  };
}
