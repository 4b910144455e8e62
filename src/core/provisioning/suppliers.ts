/** The suppliers, with how they have delivered. */
import { rhu } from '#shared/budget/engine/exact';
import type { Row } from '#shared/budget/plan/records';
import { HOUR_MS } from '#shared/days';
import { orderDayOnBoard } from '#shared/provisioning/order/check';
import { currencyOf } from '#shared/provisioning/order/rules';
import type { OrderBody, OrderRow, ReceiptBody, SupplierBody } from '#shared/provisioning/records';
import { localDay } from '#shared/provisioning/zoned-time';
import { isOneOf, isPresent } from '#shared/values';
import type { RecordData } from './data-set';

/**
 * Used when neither the supplier nor the yacht names a number of days.
 */
const DEFAULT_PAYMENT_DAYS = 30;
/** A delivery this long after its window is still on time. */
const GRACE_MS = HOUR_MS;
/**
 * Spread into a row whose company has no recorded link, so that the page finds the same fields
 * either way.
 */
const NO_LINK = { linked_at: null, linked_by_label: null, card: null };

/** How to reach a supplier, and on which terms. */
export function supplierFacts(body: SupplierBody) {
  // Absent fields become null or an empty list, so readers needn't tell undefined from null. The
  // language is the exception and falls back to English.
  return {
    name: body.name,
    types: body.types ?? [],
    country: body.country ?? null,
    currency: body.currency ?? null,
    language: body.language ?? 'en',
    whatsapp: body.whatsapp ?? null,
    email: body.email ?? null,
    lead_days: body.lead_days ?? null,
    terms: body.terms ?? null,
    /** The company to which somebody has linked it. */
    counterparty: body.counterparty?.toLowerCase() ?? null,
  };
}

/** What the form of a supplier starts with. */
export function supplierShown(body: SupplierBody) {
  return { ...supplierFacts(body), ports: body.ports ?? [] };
}

/** The supplier's own company at the network service. */
export function networkCompanyOf(data: RecordData, { counterparty }: SupplierBody) {
  // Null both without a counterparty and when this Mac knows no name for it. The uid goes out in
  // lower case, as in supplierFacts, so that the two compare equal.
  const name = counterparty && data.companyName(counterparty);
  return name ? { uid: counterparty.toLowerCase(), name } : null;
}

/**
 * Null for a supplier who isn't paid on account. Otherwise the first number that is present and
 * not negative wins: with payment_days of -1 and terms_days of 45 the answer is 45. A 0 counts as
 * an answer, which is why the fallbacks use ?? and not ||.
 */
function paymentDays({ terms, payment_days, terms_days }: SupplierBody, ofTheYacht: number | null): number | null {
  if (terms !== 'on_account') return null;
  return [payment_days, terms_days].find((days) => isPresent(days) && days >= 0) ?? ofTheYacht ?? DEFAULT_PAYMENT_DAYS;
}

/**
 * A receipt without a time counts as late, but an order without an end to its window can't be
 * late. With a window until 12:00, a delivery at 13:00 is on time and one at 13:01 is not.
 */
function isOnTime({ deliver }: OrderBody, { at }: ReceiptBody): boolean {
  if (!at) return false;
  return !deliver?.to || Date.parse(at) <= Date.parse(deliver.to) + GRACE_MS;
}

/** An order that still asks for quotes is nobody's money yet: its day is the one on which it was made. */
function lastDay({ today, tz }: RecordData, body: OrderBody): string {
  // An empty time falls through to the next as well, hence || here. The day is taken in the
  // yacht's time zone, and today stands in when neither time is known.
  const made = body.made?.at || body.created_at;
  return orderDayOnBoard({ today: made ? localDay(made, tz) : today, tz }, body);
}

/**
 * The last order is the final one in the sequence given, as nothing here sorts. The orders must
 * therefore arrive oldest first.
 */
function performance(data: RecordData, orders: readonly OrderRow[]) {
  const placed = orders.filter(({ body }) => !isOneOf(body.state, ['draft', 'rejected', 'cancelled']));
  const last = placed.at(-1);
  // One delivery per receipt, so an order that came in two parts counts twice. Receipts are
  // gathered from the unfiltered orders: goods that came still count if their order was cancelled
  // later.
  const deliveries = orders.flatMap(({ qzid, body: order }) =>
    data.receiptsOf(qzid).map(({ body }) => ({
      onTime: isOnTime(order, body),
      short: body.credit_minor > 0 || body.to_follow_minor > 0,
    })),
  );
  // A share in basis points: 3 of 4 deliveries give 30,000 / 4 = 7500. Null without deliveries,
  // which avoids dividing by zero and keeps "not known" apart from 0.
  const shareOf = (fact: 'onTime' | 'short') =>
    deliveries.length > 0 ? rhu(deliveries.filter((each) => each[fact]).length * 10_000, deliveries.length) : null;
  return {
    orders: placed.length,
    last_order: last
      ? {
          order: last.qzid,
          number: last.body.number ?? null,
          state: last.body.state,
          est_minor: last.body.est_minor,
          currency: currencyOf(last.body),
          on: lastDay(data, last.body),
        }
      : null,
    deliveries: deliveries.length,
    on_time_bp: shareOf('onTime'),
    short_bp: shareOf('short'),
  };
}

function supplierRow(data: RecordData, { qzid, body }: Row<SupplierBody>, orders: readonly OrderRow[]) {
  const company = networkCompanyOf(data, body);
  return {
    supplier: qzid,
    ...supplierShown(body),
    ...performance(data, orders),
    on_tolvik: company && { ...company, ...(data.tolvikLink(qzid) ?? NO_LINK) },
    payment_days: paymentDays(body, data.termsDays),
  };
}

/**
 * An absent or empty type or port doesn't filter. Types must match exactly, while ports match in
 * any case.
 */
export function suppliers(data: RecordData, { type, port }: { type?: string | null; port?: string | null } = {}) {
  // Grouping once spares a search through the orders for every supplier. The grouping keeps their
  // sequence, on which the last order in performance depends.
  const ordersOf = Map.groupBy(data.orders, ({ body }) => body.supplier);
  // Numbers inside names sort by value, so "Pier 2" comes before "Pier 10". Upper and lower case
  // are equal, while accents still make a difference.
  const { compare } = new Intl.Collator('en', { numeric: true, sensitivity: 'accent' });
  const rows = data.suppliers
    .filter(({ body }) => !type || body.types?.includes(type))
    .filter(({ body }) => !port || body.ports?.some((served) => served.toLowerCase() === port.toLowerCase()))
    .map((supplier) => supplierRow(data, supplier, ordersOf.get(supplier.qzid) ?? []));
  return { suppliers: rows.sort((a, b) => compare(a.name, b.name)), procurement: { vendors: 0 } };
}
