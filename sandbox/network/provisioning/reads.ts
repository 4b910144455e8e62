/** The service's own lists. A Mac works most of this out from its log, and takes from here what only the service knows. */
import { DEPARTMENTS } from '#shared/budget/heads';
import { sumBy } from '#shared/collections';
import { listedFor, readsBudget, seesEveryDepartment } from '#shared/provisioning/order/access';
import { needs } from '#shared/provisioning/order/routing';
import { ON_ORDER } from '#shared/provisioning/order/states';
import type { OrderBody } from '#shared/provisioning/records';
import { compareText } from '#shared/text';
import { isOneOf, record, textOrNull } from '#shared/values';
import type { Books } from './books';
import { decides, routingDataOf, waitingOrders } from './orders/judging';
import { sheetCounts } from './preferences';
import { onHand } from './stock';

/**
 * Builds the lists and the home page for one viewer from the company's records, without storing
 * anything. What is shown depends on `books.viewer`: someone without wider rights is held to their
 * own department, whatever department they ask for. homeOf joins several of the other reads with
 * the budget report, while items and suppliers are lists of their own that add stock, open orders
 * or company links to the stored records.
 */
const RECENT_ORDERS = 6;

export function meOf(books: Books) {
  // `heirOf` is taken out so that it doesn't travel with the rest of the viewer in the answer.
  const { heirOf: _heirOf, ...me } = books.viewer;
  return { ...me, name: books.nameOf(me.uid) };
}

/** Newest first. */
export function ordersOf(books: Books, dept: string | undefined) {
  const { viewer } = books;
  // The fallback 'none' matters: an undefined department means no filter below, so a viewer
  // without a department would otherwise see the orders of all of them.
  const shown = seesEveryDepartment(viewer) ? dept : (viewer.dept ?? 'none');
  const orders = books
    .all('prov.order')
    .filter(({ body }) => listedFor(body, viewer) && (!shown || body.dept === shown));
  // filter has made a new array, so reversing in place leaves the list from `books.all` as it was.
  return orders
    .reverse()
    .map(({ qzid, body: { number = null, state, dept, est_minor, currency, submitted = null } }) => {
      return { order: qzid, number, state, dept, est_minor, currency, submitted };
    });
}

/** The submitted orders that this person may decide. One that was sent back waits for its author. */
export function toDecide(books: Books): number {
  const waiting = waitingOrders(books);
  // With nothing waiting, the routing data is not gathered at all; this also runs for the badge
  // count.
  if (waiting.length === 0) return 0;
  const data = routingDataOf(books);
  return waiting.filter(({ qzid, body }) => decides(books, data, needs(data, body, null, qzid), body)).length;
}

function nextTripOf(books: Books) {
  const trips = books.all('rec.period').filter(({ body: { kind, status, ends_on } }) => {
    // Days are compared as text, which works for year-first dates. A trip that ends today still
    // counts, so the next trip may be one already under way.
    return isOneOf(kind, ['charter', 'owner_trip']) && status !== 'cancelled' && ends_on >= books.today();
  });
  const [next] = trips.sort((one, other) => compareText(one.body.starts_on, other.body.starts_on));
  if (!next) return null;
  const { kind, name, starts_on, ends_on, guests } = next.body;
  // Sheets are counted for a charter alone; for an owner's trip `prefs` is null.
  const prefs = kind === 'charter' ? sheetCounts(books, next.qzid, guests) : null;
  return { period: next.qzid, kind, name, starts_on, ends_on, guests, prefs };
}

export function homeOf(books: Books, asked: string | undefined) {
  const report = books.office.budget.reportOf(books.company.uid, books.year());
  // Undefined means all departments. A viewer who doesn't read the budget gets their own, and the
  // department asked for is ignored.
  const only = readsBudget(books.viewer) ? asked : (books.viewer.dept ?? 'none');
  const departments = DEPARTMENTS.filter((dept) => !only || dept === only).flatMap((dept) => {
    // Lines in the reserve and APA buckets stay out of both the list and the sums. Without a
    // report there are no lines, and a department without lines is dropped from the answer.
    const own = report?.lines.filter((line) => line.dept === dept && !isOneOf(line.bucket, ['reserve', 'apa'])) ?? [];
    const lines = own.map(({ qzid, head, name, budget_minor, paid_minor, committed_minor, left_minor, state }) => {
      return { line: qzid, head, name, budget_minor, paid_minor, committed_minor, left_minor, state };
    });
    const left_minor = sumBy(lines, (line) => line.left_minor);
    // If 2,500 is left, `over_minor` is 0; if -2,500 is left, it is 2,500 and the state is 'over'.
    // Exactly zero left is still 'ok'.
    const sums = {
      budget_minor: sumBy(lines, (line) => line.budget_minor),
      left_minor,
      over_minor: Math.max(0, -left_minor),
    };
    return lines.length > 0 ? [{ dept, lines, ...sums, state: left_minor < 0 ? 'over' : 'ok' }] : [];
  });
  // ordersOf gets the department as asked, not `only`, because it applies its own rule on who sees
  // which orders.
  return {
    me: meOf(books),
    next_trip: nextTripOf(books),
    departments,
    recent_orders: ordersOf(books, asked).slice(0, RECENT_ORDERS),
    as_of: books.today(),
    time_zone: books.timeZone,
    currency: report?.plan.currency ?? 'EUR',
  };
}

/** The day on which an order is expected on board. */
export function etaOf(books: Books, { intl, deliver }: OrderBody): string | null {
  // The expected arrival under `intl` goes before the start of the delivery window, which is used
  // when there is none.
  const expected = textOrNull(intl?.eta) ?? deliver?.from;
  return expected ? books.dayOf(expected) : null;
}

export function itemsOf(books: Books, filter: string | undefined) {
  const held = onHand(books);
  // The filter is the name of a field on the item, and that field must be exactly true. A name
  // that no item carries gives an empty list, not an error.
  const items = books.all('prov.item').filter(({ body }) => !filter || record(body)[filter] === true);
  const open = books.all('prov.order').filter(({ body }) => isOneOf(body.state, ON_ORDER));
  // `on_hand_milli` is null for an item that has no moves, but 0 for one whose moves cancel out.
  // An order that holds the item on two lines is listed once.
  return items.map(({ qzid, body }) => ({
    ...body,
    item: qzid,
    on_hand_milli: held.get(qzid) ?? null,
    on_order: open
      .filter((order) => order.body.lines.some(({ item }) => item === qzid))
      .map((order) => ({ order: order.qzid, number: order.body.number, eta: etaOf(books, order.body) })),
  }));
}

/** A supplier who is a company on the service comes with that company, and with who linked the two. */
export function suppliersOf(books: Books) {
  const { directory, log } = books.office.network;
  return books.all('prov.supplier').map(({ qzid, body }) => {
    const company = directory.companies.get(body.counterparty ?? '');
    if (!company) return { ...body, supplier: qzid, on_tolvik: null };
    // The link isn't stored on the supplier, so its time and author are read from the first log
    // entry about this supplier that mentions the company. Without such an entry `linked_at` is
    // null.
    const link = log
      .entries(books.company.uid)
      .find((entry) => entry.object === qzid && entry.body?.includes(company.uid));
    const linked = { linked_at: link?.at ?? null, linked_by_label: books.nameOf(link?.actor) };
    const card = { vat_number: record(body).vat_id ?? null, iban: null };
    return { ...body, supplier: qzid, on_tolvik: { uid: company.uid, name: company.name, ...linked, card } };
  });
}
