/** The operations that read provisioning. Their own work is to decide who may call what. */
import type { Operations, Sender } from '#bridge/operations';
import { assertBudgetReader } from '#core/budget/access';
import { mayStillRead } from '#core/identity/access';
import { primaryOf } from '#core/store/companies';
import { shaped } from '#shared/shapes';
import { idOf, integerOrNull, text, trimmedOrNull } from '#shared/values';
import { assertProvReader, mayReadProv } from './access';
import { billOrder } from './bills/beside-order';
import type { BillToMatch } from './bills/matching';
import { serverSuppliers } from './client/routes';
import { recordDataOf, stockDataOf } from './data-set';
import { home } from './home';
import { cashOrders, expected, lineOrders, type OrderFilter, orders, waiting } from './orders/lists';
import { orderNow } from './orders/reads';
import { askBriefly, stateNow, switches } from './state';
import { counts } from './stock/counts';
import { type ItemQuery, items, suggest } from './stock/items';
import { type StockQuery, stock } from './stock/levels';
import { suppliers } from './suppliers';

/**
 * Holding one of these is enough for provExpected, so someone who can only draft payments still
 * sees which orders await a bill.
 */
const SEES_BILLS = ['txn.read', 'payments.draft', 'payments.approve'] as const;

const given = trimmedOrNull;
/**
 * The filters arrive from the caller and may be left out, so they are shaped here, before any list
 * works with them.
 */
const orderFilter = shaped<OrderFilter>({ dept: given, group: given, period: given });
const itemQuery = shaped<ItemQuery>({ dept: given, cat: given, q: given, filter: given });
const stockQuery = shaped<StockQuery>({ location: given, dept: given });
const billToMatch = shaped<BillToMatch>({
  bill: given,
  order: given,
  payee: given,
  amountMinor: integerOrNull,
  taxMinor: integerOrNull,
  currency: given,
  date: given,
  landed: given,
});

/**
 * Access checks and reads both take their id from here, so access is judged on the very company
 * whose data is then returned.
 */
function company(id: unknown): number {
  return primaryOf(idOf(id));
}

/** The company, for someone who may read its provisioning. */
function readable(id: unknown): number {
  // The check must come before the return: readable is called as an argument, so a refusal thrown
  // here ends the operation before home, orders or the stock data are reached.
  assertProvReader(company(id));
  return company(id);
}

async function suppliersNow(mcId: number) {
  // This wait has to end before the records are read, or the list would be built without what the
  // service has just told.
  await askBriefly(mcId, () => serverSuppliers(mcId));
  return suppliers(await recordDataOf(mcId));
}

export const provisioningReadOperations = {
  provState: (_sender: Sender, id: number) => stateNow(company(id)),
  provSwitches: (_sender: Sender) => switches(),
  // Someone without access gets null here instead of an error, unlike the operations that go
  // through readable.
  provWaiting: async (_sender: Sender, id: number) => (mayReadProv(company(id)) ? waiting(company(id)) : null),
  provHome: (_sender: Sender, id: number, dept?: string | null) => home(readable(id), given(dept)),
  provOrders: (_sender: Sender, id: number, filter?: OrderFilter) => orders(readable(id), orderFilter(filter)),
  provOrder: (_sender: Sender, id: number, order: string) => orderNow(readable(id), text(order)),
  // The data set is loaded only once readable has let the caller through, and since the function
  // is async a refusal arrives as a rejected promise.
  provItems: async (_sender: Sender, id: number, query?: ItemQuery) =>
    items(await stockDataOf(readable(id)), itemQuery(query)),
  provStock: async (_sender: Sender, id: number, query?: StockQuery) =>
    stock(await stockDataOf(readable(id)), stockQuery(query)),
  provSuggest: async (_sender: Sender, id: number, query?: StockQuery) =>
    suggest(await stockDataOf(readable(id)), stockQuery(query)),
  provCounts: async (_sender: Sender, id: number) => counts(await stockDataOf(readable(id))),
  provSuppliers: (_sender: Sender, id: number) => suppliersNow(readable(id)),

  // Without any of the abilities the answer is an empty list, which looks the same to the caller
  // as no order awaiting a bill.
  provExpected: async (_sender: Sender, id: number) =>
    SEES_BILLS.some((ability) => mayStillRead(company(id), ability)) ? expected(company(id)) : [],
  provCashOrders: (_sender: Sender, id: number) => cashOrders(company(id)),
  provLineOrders(_sender: Sender, id: number, line: string) {
    // Access to the budget decides here, not access to provisioning: a chef who may read orders is
    // still refused the orders of a budget line.
    assertBudgetReader(company(id));
    return lineOrders(company(id), text(line));
  },
  provBillOrder: (_sender: Sender, id: number, bill: BillToMatch) => billOrder(company(id), billToMatch(bill)),
} satisfies Operations;
