/**
 * What the views are computed from. It comes in three sizes, so that a read pays only for what it looks at: the records,
 * the records with the stock moves, and the records with the budget. What was read is shared until the data changes.
 */
import { log } from '#core/base/log';
import { eachInSteps, listInSteps, mapInSteps, promptly } from '#core/base/steps';
import { maintJobs, windowOf } from '#core/budget/inputs';
import { type StoredOrders, storedOrders } from '#core/budget/inputs/orders';
import { untilDataChanges } from '#core/budget/inputs/shared-reads';
import { toPlan } from '#core/budget/network/rates';
import { yearAsItStands } from '#core/budget/service/report';
import { apaOf, periodsOf, planForView } from '#core/budget/store';
import { rulesFor } from '#core/ledger/company-rules';
import { apaQzid } from '#core/sharing/program-ids';
import { primaryOf } from '#core/store/companies';
import { fromSnapshot } from '#core/store/db';
import { apaSpend } from '#shared/budget/report/movements';
import type { Placement } from '#shared/budget/report/placement';
import type { StoredRules } from '#shared/budget/rules/approvals';
import { getOrCreate, indexBy, sumBy } from '#shared/collections';
import { dayParts } from '#shared/days';
import { errorText } from '#shared/errors';
import { type ApaFigures, apaFigures } from '#shared/provisioning/apa-figures';
import { bareUid } from '#shared/provisioning/ids';
import type { Submitter } from '#shared/provisioning/order/routing';
import { COUNTING } from '#shared/provisioning/order/states';
import { nowSeconds } from '#shared/provisioning/zoned-time';
import { integerOrNull, isOneOf, numberOr, records, text } from '#shared/values';
import { billsOf } from './bills/rows';
import { companyNames, nameIn, tolvikLinks } from './heard';
import { peopleOf } from './members';
import { todayOf, whoOf, zoneOf } from './state';
import { type Holdings, takeMove } from './stock/levels';
import { eachRow } from './store/records';

const ROWS_PER_STEP = 500;

export type RecordData = Awaited<ReturnType<typeof recordDataOf>>;
export type StockData = Awaited<ReturnType<typeof stockDataOf>>;
export type OrderData = Awaited<ReturnType<typeof orderDataOf>>;
export type ProvData = StockData & OrderData;

function byId<Row extends { qzid: string }>(rows: readonly Row[]): (qzid: string | null | undefined) => Row | null {
  const index = indexBy(rows, ({ qzid }) => qzid);
  return (qzid) => index.get(qzid ?? '') ?? null;
}

function byOrder<Row>(rows: Iterable<Row>, orderOf: (row: Row) => unknown): (order: string | null) => readonly Row[] {
  const index = Map.groupBy(rows, orderOf);
  return (order) => (order ? index.get(order) : null) ?? [];
}

function* readRecords(primary: number, { orders, items, receipts }: StoredOrders) {
  const locations = yield* listInSteps(eachRow(primary, 'prov.location'), ROWS_PER_STEP);
  const suppliers = yield* listInSteps(eachRow(primary, 'prov.supplier'), ROWS_PER_STEP);
  const quotes = yield* listInSteps(eachRow(primary, 'prov.quote'), ROWS_PER_STEP);
  const bills = billsOf(primary);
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
    receiptsOf: byOrder(receipts, ({ body }) => body.order),
    quotesOf: byOrder(quotes, ({ body }) => body.for?.order),
    /** By its bare id. */
    bill: (bill: string) => bills.get(bill) ?? null,
    /** The bills that name an order, those of its landed costs included. */
    billsNaming: byOrder(bills.values(), ({ order }) => order),
  };
}

function* readStock(primary: number) {
  const moves = yield* mapInSteps(eachRow(primary, 'prov.move'), 2 * ROWS_PER_STEP, ({ body }) => body);
  const counts = yield* listInSteps(eachRow(primary, 'prov.count'), ROWS_PER_STEP / 10);
  const held: Holdings = new Map();
  yield* eachInSteps(moves, 4 * ROWS_PER_STEP, (move) => takeMove(held, move));
  return { moves, held, counts };
}

function recordsOf(primary: number) {
  return untilDataChanges(['provisioning records', primary], async () => {
    const stored = await storedOrders(primary);
    return promptly(fromSnapshot(readRecords(primary, stored)));
  });
}

function stockOf(primary: number) {
  return untilDataChanges(['provisioning stock', primary], () => promptly(fromSnapshot(readStock(primary))));
}

export async function recordDataOf(mcId: number) {
  const primary = primaryOf(mcId);
  const stored = await recordsOf(primary);
  const today = todayOf(primary);
  const viewer = whoOf(primary);
  const people = peopleOf(primary);
  const companyRules = rulesFor(primary);

  function memberOf(person: string | null): Submitter {
    const uid = bareUid(person);
    const member = uid === viewer.uid ? viewer : people.get(uid);
    return { role: member?.role ?? 'crew', lead: member?.lead ? member.dept : null };
  }

  const planCurrency = planForView(primary, dayParts(today).year)?.plan.body.currency ?? 'EUR';

  return {
    ...stored,
    mcId: primary,
    today,
    tz: zoneOf(primary),
    now: nowSeconds(),
    currency: planCurrency,
    toPlan: (minor: number, currency: string, day: string) => toPlan(minor, currency, planCurrency, day),
    viewer,
    people,
    memberOf,
    nameOf: nameIn(primary, people),
    companyName: companyNames(primary),
    tolvikLink: tolvikLinks(primary),
    rules: (companyRules?.budget ?? null) as StoredRules,
    cover: companyRules?.cover ?? [],
    termsDays: integerOrNull(companyRules?.cash?.terms_days),
  };
}

export async function stockDataOf(mcId: number) {
  const stock = await stockOf(primaryOf(mcId));
  return { ...(await recordDataOf(mcId)), ...stock };
}

/** The little of a year's money that a charterer's advance may have paid. */
function advanceMoney(placements: readonly Placement[]): Placement[] {
  return placements.filter(({ m, parts }) => m.apa_box || parts.some(({ funding }) => funding === 'apa'));
}

/** Null without a plan. Orders are also read when the report cannot be. */
async function yearOf(primary: number, fiscalYear: number) {
  try {
    const year = await yearAsItStands(primary, fiscalYear);
    return year && { ...year, advance: advanceMoney(year.placements) };
  } catch (error) {
    log.info(`[prov] the ${fiscalYear} report could not be read: ${errorText(error, 120)}`);
    return null;
  }
}

function advances(data: RecordData, year: Awaited<ReturnType<typeof yearOf>>) {
  const accounts = indexBy(apaOf(data.mcId), ({ body }) => body.period);
  const counting = data.orders.filter(({ body }) => isOneOf(body.state, COUNTING) && body.funding === 'apa');
  const known = new Map<string, ApaFigures | null>();

  function figuresOf(period: string, except: string | null): ApaFigures | null {
    const charter = data.period(period)?.body;
    if (!charter) return null;
    const account = accounts.get(period)?.body;
    const total = (entries: unknown) => sumBy(records(entries), ({ minor }) => Math.trunc(numberOr(minor, 0)));
    const others = counting.filter(({ qzid, body }) => body.for?.period === period && qzid !== except);
    const used_minor = sumBy(others, ({ body }) => body.est_minor);
    const credited = sumBy(others, ({ body }) => body.credit?.requested_minor ?? 0);
    const isThisYears = year && text(charter.starts_on).slice(0, 10) <= windowOf(year.input.plan.body).to;
    return apaFigures({
      received_minor: total(account?.received),
      topups_minor: total(account?.topups),
      // Crew who do not read the budget still see what the orders have taken, and so does everybody for next year's.
      ...(isThisYears
        ? apaSpend(year.input, period, except, year.advance)
        : { spent_minor: 0, committed_minor: used_minor - credited }),
      allowance_bp: integerOrNull(charter.charter?.allowance_bp),
      used_minor,
      rules: data.rules,
    });
  }

  return (period: string, except: string | null) => {
    // Leaving out an order that is no money yet changes nothing, so all such share one answer.
    const without = isOneOf(data.order(except)?.body.state, COUNTING) ? except : null;
    return getOrCreate(known, `${period} ${without}`, () => figuresOf(period, without));
  };
}

export async function orderDataOf(mcId: number) {
  const year = await yearOf(primaryOf(mcId), dayParts(todayOf(mcId)).year);
  const data = await recordDataOf(mcId);
  return {
    ...data,
    lines: year?.report.lines ?? null,
    jobs: year ? maintJobs(mcId) : [],
    year_ends_on: year && windowOf(year.input.plan.body).to,
    apa: advances(data, year),
    apaQzid,
  };
}

export async function dataOf(mcId: number): Promise<ProvData> {
  const stock = await stockOf(primaryOf(mcId));
  return { ...(await orderDataOf(mcId)), ...stock };
}
