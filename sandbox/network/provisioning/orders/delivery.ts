/** What follows once an order has gone out: its receipts move stock, and its bills close it. */
import { COUNTED_BILLS } from '#shared/budget/engine/figures';
import type { Keyed } from '#shared/budget/plan/records';
import { readReceipt } from '#shared/provisioning/bodies';
import { billedInPart } from '#shared/provisioning/order/billed';
import { assertStep } from '#shared/provisioning/order/states';
import { makeReceipt, receivedFigures } from '#shared/provisioning/receiving';
import type { OrderBody, OrderRow, ReceiptBody } from '#shared/provisioning/records';
import { isOneOf, type JsonRecord } from '#shared/values';
import type { Bill } from '../../bills/bills';
import type { Books } from '../books';

const BILL_STATES = ['billed', 'closed'];

/** Where the order stood before any bill. */
function unbilledState({ state, send, received_minor }: OrderBody): string {
  if (!BILL_STATES.includes(state)) return state;
  if (typeof received_minor === 'number') return 'received';
  return send ? 'sent' : 'approved';
}

/** Whether these bills of the order are only a deposit, or for a first delivery. */
export function areForPart(books: Books, bills: readonly Bill[], { qzid, body: order }: Keyed<OrderBody>): boolean {
  const asked = bills.map(({ body: { kind, money } }) => ({
    amount_minor: Number(money.amount),
    currency: money.currency ?? null,
    is_proforma: kind === 'proforma',
  }));
  const deliveries = books.receiptsOf(qzid).map(({ body }) => body);
  return billedInPart(order, asked, deliveries) !== null;
}

/** Goods or bills that are still to come keep the order open, also when a deposit or all of it is paid before them. */
function withBills(books: Books, qzid: string, order: OrderBody): OrderBody {
  const bills = books.billsOf(qzid);
  const linked = bills.length > 0 || order.links?.bills?.length;
  if (!linked) return order;
  const state = unbilledState(order);
  const body = { ...order, state, links: { ...order.links, bills: bills.map(({ id }) => `qz:bill:${id}`) } };
  const counted = bills.filter((bill) => COUNTED_BILLS.has(bill.state));
  if (state !== 'received' || counted.length === 0 || areForPart(books, counted, { qzid, body })) return body;
  return { ...body, state: counted.every((bill) => isOneOf(bill.state, ['paid', 'filed'])) ? 'closed' : 'billed' };
}

/** After a change of a bill: the order that it names, and the one that it named before. */
export function followBill(books: Books, bill: string, named: unknown): void {
  for (const { qzid, body } of books.all('prov.order')) {
    if (qzid !== named && !body.links?.bills?.includes(`qz:bill:${bill}`)) continue;
    const next = withBills(books, qzid, body);
    const hasChanged = next.state !== body.state || String(next.links?.bills) !== String(body.links?.bills);
    if (hasChanged) books.put('prov.order', qzid, next);
  }
}

/**
 * Takes a receipt that is in the log into the stock and into its order. One that was noted offline may come after later
 * ones. What came instead of an item is not that item.
 */
export function bookReceipt(books: Books, receiptId: string, { order }: ReceiptBody): OrderRow {
  const row = books.order(order);
  const receipts = books.receiptsOf(order);
  const receipt = receipts.find(({ qzid }) => qzid === receiptId)?.body;
  if (!receipt) return row;
  const all = receipts.map(({ body }) => body);
  const others = all.filter((body) => body !== receipt);
  const [before, after] = [receivedFigures(row.body, others), receivedFigures(row.body, all)];

  for (const { n, item } of row.body.lines) {
    const qty_milli = (after.lines[n]?.received_milli ?? 0) - (before.lines[n]?.received_milli ?? 0);
    const to = receipt.locations?.default ?? books.find('prov.item', item)?.body.location;
    if (!item || !to || qty_milli === 0 || after.lines[n]?.status === 'substituted') continue;
    // Less than a colleague took to be there.
    const side = qty_milli > 0 ? { to } : { from: to };
    books.add('prov.move', { item, ...side, qty_milli: Math.abs(qty_milli), at: receipt.at });
  }
  const lines = row.body.lines.map((line) => {
    const { status, received_milli } = after.lines[line.n] ?? line;
    return { ...line, status, received_milli };
  });
  const received: OrderBody = {
    ...row.body,
    state: after.done ? 'received' : 'part_received',
    lines,
    received_minor: after.received_minor,
    est_open_minor: after.est_open_minor,
    credit: after.credit_minor > 0 ? { state: 'asked', requested_minor: after.credit_minor } : null,
  };
  return books.put('prov.order', order, withBills(books, order, received));
}

/** The receipt as the service reckons it, whatever figures the device sent. */
export function checkedReceipt(books: Books, order: OrderRow, sent: ReceiptBody): ReceiptBody {
  assertStep(order.body, 'receive');
  const { by, at } = books.stamp();
  const receiver = { by, at: sent.at ?? at, photos: sent.photos, location: sent.locations?.default };
  const earlier = books.receiptsOf(order.qzid).map(({ body }) => body);
  const receipt = makeReceipt(order, sent.lines, receiver, earlier);
  return sent.to_follow_at ? { ...receipt, to_follow_at: sent.to_follow_at } : receipt;
}

/** What tells two deliveries of one second apart. */
function marksOf({ by, at, lines }: Pick<ReceiptBody, 'by' | 'at' | 'lines'>): string {
  return JSON.stringify([by, at, lines.map(({ n, outcome }) => [n, outcome])]);
}

/** The same delivery sent again, as a network may do by itself, is not received twice. */
export function receive(books: Books, qzid: string, sent: JsonRecord = {}) {
  const asked = marksOf({ ...readReceipt(sent), by: books.stamp().by });
  const known = books.receiptsOf(qzid).find(({ body }) => marksOf(body) === asked);
  if (known) return { receipt: known, order: books.order(qzid) };
  const receipt = books.add('prov.receipt', checkedReceipt(books, books.order(qzid), readReceipt(sent)));
  return { receipt, order: bookReceipt(books, receipt.qzid, receipt.body) };
}
