/**
 * What the views are computed from. It comes in three sizes, so that a read pays only for what it looks at: the records,
 * the records with the stock moves, and the records with the budget. What was read is shared until the data changes.
 */
import { log } from '#core/base/log';
import { eachInSteps, listInSteps, mapInSteps, promptly } from '#core/base/steps';
import { maintJobs, windowOf } from '#core/budget/inputs';
import { movesWithOrders } from '#core/budget/inputs/cash-orders';
import { type StoredOrders, storedOrders } from '#core/budget/inputs/orders';
import { untilDataChanges } from '#core/budget/inputs/shared-reads';
import { runningYear } from '#core/budget/running-year';
import { yearAsItStands, yearInForce } from '#core/budget/service/report';
import { lineHeads, periodsOf, planForView } from '#core/budget/store';
import { paidOfOrder } from '#core/cash/book/logged-moves';
import { rulesFor } from '#core/ledger/company-rules';
import { apaQzid } from '#core/sharing/program-ids';
import { primaryOf } from '#core/store/companies';
import { fromSnapshot } from '#core/store/db';
import { exchange, toPlan } from '#core/store/exchange-rates';
import type { StoredRules } from '#shared/budget/rules/approvals';
import { indexBy } from '#shared/collections';
import { errorText } from '#shared/errors';
import { bareUid } from '#shared/provisioning/ids';
import { isInForce } from '#shared/provisioning/order/check';
import type { Submitter } from '#shared/provisioning/order/routing';
import { nowSeconds } from '#shared/provisioning/zoned-time';
import { integerOrNull } from '#shared/values';
import { advanceMoney, advancesOf } from './advances';
import { billsOf } from './bills/rows';
import { charter } from './close-out';
import { companyNames, nameIn, tolvikLinks } from './heard';
import { peopleOf } from './members';
import { askBriefly, todayOf, whoOf, zoneOf } from './state';
import { type Holdings, takeMove } from './stock/levels';
import { eachRow } from './store/records';

/**
 * The unit for the step sizes in this module: records are listed 500 at a time, stock moves mapped
 * 1000 and applied 2000 at a time, and counts listed 50 at a time.
 */
const ROWS_PER_STEP = 500;

/**
 * These types follow what the builders below return, so a field added to a builder is in its type
 * at once. `ProvData` joins the two larger sizes, which both carry the records.
 */
export type RecordData = Awaited<ReturnType<typeof recordDataOf>>;
export type StockData = Awaited<ReturnType<typeof stockDataOf>>;
export type OrderData = Awaited<ReturnType<typeof orderDataOf>>;
export type ProvData = StockData & OrderData;

/**
 * The index is built once, on this call, so the rows must be complete by then. The lookup gives
 * null for an id that no row has, and takes a null or missing id, so callers need not check first.
 */
function byId<Row extends { qzid: string }>(rows: readonly Row[]): (qzid: string | null | undefined) => Row | null {
  const index = indexBy(rows, ({ qzid }) => qzid);
  return (qzid) => index.get(qzid ?? '') ?? null;
}

/**
 * The rows are read once, here, and stay in their given order within each group. Rows that name no
 * order are grouped too, but a null order gives an empty list before the index is looked at, so
 * they are never taken for an order's own.
 */
function byOrder<Row>(rows: Iterable<Row>, orderOf: (row: Row) => unknown): (order: string | null) => readonly Row[] {
  const index = Map.groupBy(rows, orderOf);
  return (order) => (order ? index.get(order) : null) ?? [];
}

/**
 * The indexes are built in this one pass and kept by the functions it returns. `recordsOf` hands
 * the same result to every caller until the data changes, so its rows, lists and lookups must not
 * be altered by whoever reads them.
 */
function* readRecords(primary: number, { orders, items, deliveries, onPapers }: StoredOrders) {
  const locations = yield* listInSteps(eachRow(primary, 'prov.location'), ROWS_PER_STEP);
  const suppliers = yield* listInSteps(eachRow(primary, 'prov.supplier'), ROWS_PER_STEP);
  const quotes = yield* listInSteps(eachRow(primary, 'prov.quote'), ROWS_PER_STEP);
  const bills = billsOf(primary);
  const moves = yield* movesWithOrders(primary, orders);
  // A move that paid nothing of an order drops out here. The others keep `isLikely` from the move,
  // which `paidOfOrder` is not relied on to pass along.
  const cash = moves.flatMap((move) => {
    const paid = paidOfOrder(move);
    return paid ? { ...paid, isLikely: move.isLikely } : [];
  });
  const periods = periodsOf(primary);
  const item = byId(items);
  return {
    items,
    locations,
    suppliers,
    orders,
    periods,
    item,
    place: byId(locations),
    supplier: byId(suppliers),
    order: byId(orders),
    period: byId(periods),
    itemHead: (qzid: string) => item(qzid)?.body.budget_head ?? null,
    receiptsOf: byOrder(deliveries, ({ body }) => body.order),
    quotesOf: byOrder(quotes, ({ body }) => body.for?.order),
    /** By its bare id. */
    bill: (bill: string) => bills.get(bill) ?? null,
    /** The bills that name an order, those of its landed costs included. */
    billsNaming: byOrder(bills.values(), ({ order }) => order),
    /** What cash from a box has paid of an order. */
    cashFor: byOrder(cash, ({ order }) => order),
    /** What was paid of an order on papers that never were bills. */
    onPapers: (order: string) => onPapers.get(order) ?? [],
  };
}

/**
 * The moves are listed first, because the same list is then applied to `held`, which `takeMove`
 * fills in place, one move after another. Moves are returned as bare bodies, but counts as whole
 * rows, so a reader of a count goes through its `body`.
 */
function* readStock(primary: number) {
  const moves = yield* mapInSteps(eachRow(primary, 'prov.move'), 2 * ROWS_PER_STEP, ({ body }) => body);
  const counts = yield* listInSteps(eachRow(primary, 'prov.count'), ROWS_PER_STEP / 10);
  const held: Holdings = new Map();
  yield* eachInSteps(moves, 4 * ROWS_PER_STEP, (move) => takeMove(held, move));
  return { moves, held, counts };
}

/**
 * The orders are awaited before the generator starts, since a plain generator cannot await
 * anything itself.
 */
function recordsOf(primary: number) {
  return untilDataChanges(['provisioning records', primary], async () => {
    const stored = await storedOrders(primary);
    return promptly(fromSnapshot(readRecords(primary, stored)));
  });
}

/**
 * The stock has a key of its own, apart from the records, so whoever needs only the records never
 * waits for the moves to be added up.
 */
function stockOf(primary: number) {
  return untilDataChanges(['provisioning stock', primary], () => promptly(fromSnapshot(readStock(primary))));
}

/**
 * Only the stored records are shared between calls. The day, the viewer, the people, the rules and
 * the clock are read anew each time and put into a fresh object, so a shared read never carries
 * one viewer's rights or yesterday's date into a later one. The `mcId` in the result is the
 * primary company's, whichever was asked for.
 */
export async function recordDataOf(mcId: number) {
  const primary = primaryOf(mcId);
  const stored = await recordsOf(primary);
  const today = todayOf(primary);
  const viewer = whoOf(primary);
  const people = peopleOf(primary);
  const companyRules = rulesFor(primary);

  // The viewer's own entry goes before the one in `people`. Somebody unknown counts as crew who
  // lead nothing. `lead` is the department that is led, not a flag, and is null for a member who
  // leads none.
  function memberOf(person: string | null): Submitter {
    const uid = bareUid(person);
    const member = uid === viewer.uid ? viewer : people.get(uid);
    return { role: member?.role ?? 'crew', lead: member?.lead ? member.dept : null };
  }

  const heads = lineHeads(primary);
  // The views state their sums in this currency. Without a plan for the running year it is the
  // euro.
  const planCurrency = planForView(primary, runningYear(primary, today))?.plan.body.currency ?? 'EUR';

  return {
    ...stored,
    mcId: primary,
    lineHead: (line: string) => heads.get(line) ?? null,
    periodStart: (period: string | null | undefined) => stored.period(period)?.body.starts_on ?? null,
    today,
    tz: zoneOf(primary),
    now: nowSeconds(),
    currency: planCurrency,
    // The plan's currency is bound here, so a caller gives only the sum in minor units, its own
    // currency and the day.
    toPlan: (minor: number, currency: string, day: string) => toPlan(minor, currency, planCurrency, day),
    toEuros: (minor: number, currency: string, day: string) => exchange(minor, currency, 'EUR', day),
    viewer,
    people,
    memberOf,
    nameOf: nameIn(primary),
    companyName: companyNames(primary),
    tolvikLink: tolvikLinks(primary),
    rules: (companyRules?.budget ?? null) as StoredRules,
    cover: companyRules?.cover ?? [],
    termsDays: integerOrNull(companyRules?.cash?.terms_days),
  };
}

/**
 * Both parts are looked up by the primary company, so any company of the group gets the same
 * stock.
 */
export async function stockDataOf(mcId: number) {
  const stock = await stockOf(primaryOf(mcId));
  return { ...(await recordDataOf(mcId)), ...stock };
}

/** Null without a plan. Orders are also read when the report cannot be. */
async function yearOf(primary: number, fiscalYear: number) {
  try {
    const year = await yearAsItStands(primary, fiscalYear);
    // The inner `await` matters: a bare promise would be stored as the value of `inForce`, and its
    // failure would escape the catch below.
    return year && { ...year, inForce: await yearInForce(primary, year), advance: advanceMoney(year.placements) };
  } catch (error) {
    log.info(`[prov] the ${fiscalYear} report could not be read: ${errorText(error, 120)}`);
    return null;
  }
}

/** Most of the year there is no such plan yet, and to read its money takes long in a large company. */
async function yearAhead(primary: number, fiscalYear: number) {
  // The plan alone is looked at first. One that is not in force gives null, just as a missing one
  // does, and its report is never worked out.
  const plan = planForView(primary, fiscalYear)?.plan.body;
  return plan && isInForce(plan) ? yearOf(primary, fiscalYear) : null;
}

/**
 * Without a report for the running year the orders still come: `lines` and the first of `reports`
 * are null and `jobs` is empty. `reports` holds the running year and then the next, so with 2025
 * running the second is that of 2026, and null until its plan is in force.
 */
export async function orderDataOf(mcId: number) {
  const running = runningYear(mcId, todayOf(mcId));
  const year = await yearOf(primaryOf(mcId), running);
  const next = await yearAhead(primaryOf(mcId), running + 1);
  const data = await recordDataOf(mcId);
  return {
    ...data,
    lines: year?.report.lines ?? null,
    reports: [year?.inForce ?? null, next?.inForce ?? null],
    jobs: year ? maintJobs(mcId) : [],
    fiscal_year: running,
    year_ends_on: year && windowOf(year.input.plan.body).to,
    ...advancesOf(data, year),
    apaQzid,
  };
}

/** Also with what only the service can tell of the charterers' advances, if it does so at once. */
export async function orderDataNow(mcId: number) {
  // The data must be read first, because it knows which advances to ask about. The answers are not
  // used here: `charter` keeps a copy of each fresh one, for later lookups to find.
  const data = await orderDataOf(mcId);
  const toAsk = data.advancesToAsk();
  if (toAsk.length > 0) await askBriefly(mcId, () => Promise.all(toAsk.map((period) => charter(mcId, period))));
  // An advance is looked up only when it is needed, and so with what was just told.
  return data;
}

/**
 * This joins all three sizes. It does not go through `orderDataNow`, so it does not itself ask for
 * any charter.
 */
export async function dataOf(mcId: number): Promise<ProvData> {
  const stock = await stockOf(primaryOf(mcId));
  return { ...(await orderDataOf(mcId)), ...stock };
}
