/** Provisioning's reads on a yacht with years of orders and stock moves, beside a large ledger. */
import { upsertLine, upsertPeriod, upsertPlan } from '#core/budget/store/tables';
import { upsertTransactions } from '#core/ledger/transactions';
import { orderDataOf, stockDataOf } from '#core/provisioning/data-set';
import { home } from '#core/provisioning/home';
import { orders, routed } from '#core/provisioning/orders/lists';
import { order } from '#core/provisioning/orders/reads';
import { items } from '#core/provisioning/stock/items';
import { stock } from '#core/provisioning/stock/levels';
import { upsert } from '#core/provisioning/store/tables';
import { sql, transaction } from '#core/store/db';
import { nextTurn } from '#shared/async';
import { withFigures } from '#shared/budget/engine/phasing';
import { lineBody, newPlanBody } from '#shared/budget/plan/bodies';
import { range } from '#shared/collections';
import { addDays, dayParts, localDay } from '#shared/days';
import { ORDER_STATES } from '#shared/provisioning/order/states';
import { runCore } from '#testing/core-run';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { orderBody } from '#testing/fixtures/order-rows';
import { addBank } from '#testing/fixtures/store';
import { type Benchmark, type Figure, measure, timeOnce, watchStalls } from './frame/measure';

const TRANSACTIONS = 100_000;
const ORDERS = 2000;
const ITEMS = 3000;
const MOVES = 50_000;
const PLACES = 12;
const LINES_PER_ORDER = 12;

/**
 * Stores the budget that the orders are set against. The id `charter` must stay the same as the
 * period that `storeProvisioning` names in its orders.
 */
function storeYear(mcId: number, fiscal_year: number): void {
  const plan = newPlanBody({ fiscal_year, kind: 'vessel' });
  const lines = ['O03', 'P12', 'O06', 'O07', 'P09'].map((head) => ({
    qzid: head,
    body: lineBody({ plan: 'plan', fiscal_year, kind: 'vessel', head, extra: { annual_minor: 50_000_000 } }),
  }));
  upsertPlan(mcId, 'plan', 1, plan);
  // The lines go through `withFigures` together with their plan before they are stored, so they
  // cannot be written straight from the list above.
  for (const { qzid, body } of withFigures(lines, plan)) upsertLine(mcId, qzid, 1, body);
  upsertPeriod(mcId, 'charter', 1, {
    kind: 'charter',
    starts_on: `${fiscal_year}-12-20`,
    ends_on: `${fiscal_year}-12-31`,
  });
}

/**
 * Rows refer to each other by ids built from their index, so the counts used in the modulos must
 * be those of the loops that store the places and items.
 */
function storeProvisioning(mcId: number, dayOf: (index: number) => string): void {
  for (const n of range(PLACES)) upsert('prov.location', mcId, `place ${n}`, 1, { name: `Store ${n}` });
  for (const n of range(ITEMS)) {
    const par = { min_milli: 1000 * (n % 20), max_milli: 30_000 };
    upsert('prov.item', mcId, `item ${n}`, 1, { name: `Item ${n}`, unit: 'kg', location: `place ${n % PLACES}`, par });
  }
  for (const n of range(MOVES)) {
    // 3,000 items divide evenly by 12 places, so an item only ever moves to its own location:
    // moves 5 and 3,005 both bring item 5 to place 5. Each item gets 16 or 17 such moves.
    const move = { item: `item ${n % ITEMS}`, to: `place ${n % PLACES}`, qty_milli: 1000, at: `${dayOf(n)}T10:00:00Z` };
    upsert('prov.move', mcId, `move ${n}`, 1, move);
  }
  for (const n of range(ORDERS)) {
    // Twelve items in a row, starting seven further for each order: order 0 takes items 0 to 11
    // and order 1 items 7 to 18, so neighbours share five. Past item 2,999 it goes on from item 0.
    const lines = range(LINES_PER_ORDER).map((line) => ({ item: `item ${(n * 7 + line) % ITEMS}` }));
    // The states take turns. Every seventh order also gets funding and a period; for the others
    // the spread of `false` adds nothing.
    const body = orderBody(lines, {
      state: ORDER_STATES[n % ORDER_STATES.length],
      submitted: { at: `${dayOf(n)}T09:00:00Z` },
      ...(n % 7 === 0 && { funding: 'apa', for: { period: 'charter' } }),
    });
    upsert('prov.order', mcId, `order ${n}`, 1, body);
  }
}

/**
 * The floor: the JSON of orders, items and moves is parsed and dropped, with nothing computed from
 * it.
 */
function parseRows(): void {
  for (const table of ['prov_orders', 'prov_items', 'prov_moves']) {
    for (const body of sql<string>(`SELECT body FROM ${table}`).pluck().all()) JSON.parse(body);
  }
}

export const run: Benchmark = async (folder) => {
  const core = await runCore(folder, { jobs: false });
  try {
    const mcId = addBank();
    const { year } = dayParts(localDay());
    // Keeps all rows within the current local year, whenever this runs: index 365 is back on 1
    // January.
    const dayOf = (index: number) => addDays(`${year}-01-01`, index % 365);
    transaction(() => {
      upsertTransactions(
        mcId,
        range(TRANSACTIONS).map((id) => bankTransaction({ id, date: dayOf(id) })),
      );
      storeYear(mcId, year);
      storeProvisioning(mcId, dayOf);
    });
    const floor = { name: 'parsing the rows', value: await measure(parseRows, 3) };
    // These are functions, so that nothing is read before the first one is timed.
    const reads = {
      'the home': () => home(mcId, null),
      'every order': () => orders(mcId),
      'one order': () => order(mcId, 'order 2'),
      'who must approve what waits': async () => routed(await orderDataOf(mcId)),
      'the items': async () => items(await stockDataOf(mcId)),
      'the stock': async () => stock(await stockDataOf(mcId)),
    };

    const longestStall = await watchStalls();
    // This must come before the loop, whose runs would warm up the home. It is timed once and has
    // neither floor nor target.
    const figures: Figure[] = [{ name: 'the home, with the year’s report', value: await timeOnce(reads['the home']) }];
    for (const [name, read] of Object.entries(reads)) {
      // Reads that finish without waiting would otherwise follow each other in microtasks alone,
      // and several could be taken for one stall. The wait for the turn is part of the time.
      const value = await measure(() => nextTurn().then<unknown>(read), 3);
      figures.push({ name: `${name}, warm`, value, floor, target: { timesFloor: 3 } });
    }
    // The stall is asked for last, so it covers the cold read and all the warm ones.
    return [...figures, { name: 'the longest stall', value: await longestStall(), target: { atMost: 50 } }];
  } finally {
    await core.stop();
  }
};
