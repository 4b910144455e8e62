/** All that is known of one order, as one person may see it. */

import { LANDED_KINDS } from '#shared/bills/vocabulary';
import { COUNTED_BILLS } from '#shared/budget/engine/figures';
import { sumBy } from '#shared/collections';
import { addDays, daysBetween } from '#shared/days';
import { draftAccess, isAuthor, isTakenOver, listedFor, mayReadAllergens } from '#shared/provisioning/order/access';
import { approversOf, lacksSecond, quoteRule, quotesReceived } from '#shared/provisioning/order/approval';
import { check } from '#shared/provisioning/order/check';
import { needs } from '#shared/provisioning/order/routing';
import { currencyOf, receivedWorth } from '#shared/provisioning/order/rules';
import { APPROVED_STATES, UNSUBMITTED } from '#shared/provisioning/order/states';
import { receivedFigures } from '#shared/provisioning/receiving';
import type { OrderBody, OrderCheck, OrderRow, Viewer } from '#shared/provisioning/records';
import { concerns } from '#shared/provisioning/vocabulary';
import { pw } from '#shared/provisioning/words/fill';
import { localDay } from '#shared/provisioning/zoned-time';
import { compareText } from '#shared/text';
import { isOneOf, textOrNull } from '#shared/values';
import { isLive, linkedBills } from '../bills/rows';
import type { OrderData, RecordData } from '../data-set';
import { type GuestAllergies, hasToldAllergies, ownerAllergies, tripAllergies } from '../heard';
import { networkCompanyOf, supplierFacts } from '../suppliers';
import { decides, mayJudge, orderFingerprint } from './approval';
import { leftToBill } from './lists';
import { summary, withTripNow } from './summary';

/**
 * Gathers one order's page for one viewer: the order, its check, who must approve it, its
 * receipts, bills, readiness, allergens and landed cost. `order` settles access first and returns
 * before anything else is worked out if there is none. The check it makes next is handed on to the
 * approval part, so both speak of the same result. Money is in minor units, and sums are made
 * within one currency. What concerns guests depends on the viewer as well, and stays empty or null
 * for a person who may not read allergies.
 */
export type OrderAnswer = NonNullable<ReturnType<typeof order>>;

/**
 * Drafts follow their own rule and never reach `listedFor`. Of the other orders, one still being
 * quoted is read-only for a viewer who is neither elevated nor its author.
 */
function accessTo(body: OrderBody, viewer: Viewer): 'full' | 'read_only' | null {
  if (body.state === 'draft') {
    const access = draftAccess(body, viewer);
    return access === 'author' ? 'full' : access;
  }
  if (!listedFor(body, viewer)) return null;
  return body.state === 'quoting' && !viewer.elevated && !isAuthor(body, viewer) ? 'read_only' : 'full';
}

/** Null once nothing is left to decide. */
function approverOf(data: OrderData, { qzid, body }: OrderRow, checked: OrderCheck | null, viewer: Viewer) {
  if (!isOneOf(body.state, [...UNSUBMITTED, 'submitted']) && !body.reapproval && !body.difference) return null;
  const routing = needs(data, body, checked, qzid);
  // Taken of the body as it stands now, so the approvers are asked for in relation to the present
  // content of the order.
  const approvers = approversOf(body, orderFingerprint(body));
  const received = quotesReceived(data.quotesOf(qzid).map((quote) => quote.body));
  return {
    needs: routing.approver,
    rule: routing.rule_words,
    needs_reason: routing.needs_reason,
    top_up: routing.top_up ?? false,
    notify_manager: routing.notify_manager ?? false,
    limit_minor: routing.limit_minor,
    can_decide: decides(data, viewer, routing, body),
    /** Also of whoever has approved it already. */
    can_refuse: mayJudge(data, viewer, routing, body),
    /** Who has approved it already, while a second person must. */
    approved_by: lacksSecond(routing.approver, approvers) ? approvers : [],
    quotes: { ...quoteRule(body, received, data.rules), received },
  };
}

/**
 * Unlike the supplier of a list row, this one carries all supplier facts. A supplier without a
 * record goes through the same `supplierFacts` with only a name and language, so both cases have
 * the same shape.
 */
function supplierOf(data: RecordData, body: OrderBody) {
  const known = data.supplier(body.supplier);
  if (known) return { qzid: known.qzid, ...supplierFacts(known.body), on_tolvik: networkCompanyOf(data, known.body) };
  if (!body.supplier_name) return null;
  return { qzid: null, ...supplierFacts({ name: body.supplier_name, language: body.language }), on_tolvik: null };
}

/** Whether the goods come in time for the job that needs them. */
function readinessOf(data: RecordData, body: OrderBody) {
  // Both times are turned into days on board before they are compared, since an instant late in
  // the evening may fall on another day in another zone.
  const due = body.for?.due_on ?? null;
  const eta = body.intl?.eta ? localDay(body.intl.eta, data.tz) : null;
  if (!due && !eta) return null;
  const leadDays = data.supplier(body.supplier)?.body.lead_days ?? null;
  // With an arrival on 20 June and 14 lead days, `approve_by` is 6 June. A lead time of 0 is a
  // real value and gives the day of arrival; only an unknown one gives null, as does an order
  // already approved.
  return {
    due_on: due,
    eta,
    days_before: due && eta ? daysBetween(eta, localDay(due, data.tz)) : null,
    lead_days: leadDays,
    approve_by: eta && leadDays !== null && !isOneOf(body.state, APPROVED_STATES) ? addDays(eta, -leadDays) : null,
  };
}

/**
 * An empty list has several meanings: no trip, no right to know, or nothing told. `knowsGuests` is
 * what tells these apart.
 */
function guestsOf(data: RecordData, body: OrderBody, viewer: Viewer): GuestAllergies[] {
  const period = body.for?.period;
  if (!period || !mayReadAllergens(viewer)) return [];
  const isOwners = (trip?: string | null) => data.period(trip)?.body.kind === 'owner_trip';
  if (!isOwners(period)) return tripAllergies(data.mcId, period);
  // The owner's allergies belong to no single trip, so the orders of every owner trip in the
  // record are looked through, not just this one.
  const ofOwnerTrips = data.orders.filter((other) => isOwners(other.body.for?.period)).map(({ qzid }) => qzid);
  return ownerAllergies(data.mcId, ofOwnerTrips);
}

/** Whether their allergies could be read. Null without guests, and for a person who may not know. */
function knowsGuests(data: RecordData, { qzid, body }: OrderRow, viewer: Viewer): boolean | null {
  const period = body.for?.period;
  if (!period || !mayReadAllergens(viewer)) return null;
  return hasToldAllergies(data.mcId, qzid, period, data.period(period)?.body.kind === 'owner_trip');
}

/** The lines that hold an allergen, each with the guests who must not have it. */
function lineAllergens(data: RecordData, body: OrderBody, viewer: Viewer) {
  // One entry for each allergy, not for each guest: somebody with two allergies that both concern
  // a line is named twice there, each time with its own severity.
  const allergic = guestsOf(data, body, viewer).flatMap(({ guest, allergies }) =>
    allergies.map(({ allergen, severity }) => ({
      guest,
      severity: textOrNull(severity),
      allergen: textOrNull(allergen),
    })),
  );
  return body.lines.flatMap(({ n, allergens = [] }) => {
    const guests = allergic.filter(({ allergen }) => allergens.some((held) => concerns(allergen, held)));
    // A line that holds allergens is kept even if no guest is matched, so its allergens can still
    // be shown. Lines without any are left out.
    return allergens.length > 0 ? [{ n, allergens, guests }] : [];
  });
}

/**
 * A bill without an amount adds nothing to a sum. Landed bills can get here that way; goods bills
 * without an amount were filtered out before.
 */
function amountOf({ amount_minor }: { amount_minor: number | null }): number {
  return amount_minor ?? 0;
}

/** As billed, or else as received, or else as estimated. */
function goodsValue(data: RecordData, body: OrderBody): number {
  // Landed bills are left out because `landedOf` adds them as extras; counted here too, freight
  // would be in the total twice.
  const billed = linkedBills(body, data.bill).filter(
    (bill) =>
      COUNTED_BILLS.has(bill.state) &&
      !bill.landed &&
      currencyOf(bill) === currencyOf(body) &&
      bill.amount_minor !== null,
  );
  // Tested by length, not by sum: without any counted bill the sum would be 0, and the goods would
  // seem to cost nothing.
  if (billed.length > 0) return sumBy(billed, amountOf);
  const received = receivedWorth(body);
  // After a part delivery, the rest still counts at its estimate: 60000 received and 40000 open
  // make 100000.
  return received === null ? body.est_minor : received + (body.est_open_minor ?? 0);
}

/** What the goods cost with freight, duty and import VAT. Bills in another currency are told apart. */
function landedOf(data: RecordData, { qzid, body }: OrderRow) {
  const bills = data
    .billsNaming(qzid)
    .filter(isLive)
    .flatMap((row) => {
      const { bill, landed: kind, payee, amount_minor, state } = row;
      // Drops the bills for the goods themselves, which `goodsValue` deals with.
      if (!isOneOf(kind, LANDED_KINDS)) return [];
      return { bill, kind, payee, amount_minor, currency: currencyOf(row), state, kind_words: pw(`landed.${kind}`) };
    });
  // An order from abroad gets its figures even before the first freight or duty bill; any other
  // has none until such a bill names it.
  if (bills.length === 0 && !body.intl) return null;
  const currency = currencyOf(body);
  // Sorted by currency code, so the sums keep their places whatever order the bills come in.
  const sums = [...Map.groupBy(bills, (bill) => bill.currency)]
    .map(([code, inCode]) => ({ currency: code, minor: sumBy(inCode, amountOf) }))
    .sort((a, b) => compareText(a.currency, b.currency));
  const goods = goodsValue(data, body);
  // Goods of 80000 with landed bills of 5000 and 3000 in the order's currency total 88000. A bill
  // in another currency goes to `other` and is never added in.
  const extras = sums.find((sum) => sum.currency === currency)?.minor ?? 0;
  const figures = { goods_minor: goods, extras_minor: extras, total_minor: goods + extras };
  return {
    ...figures,
    currency,
    bills,
    other: sums.filter((sum) => sum.currency !== currency),
    words: pw(bills.length > 0 ? 'landed.total' : 'landed.none', figures, currency),
  };
}

function receiptsOf(data: RecordData, qzid: string) {
  return data.receiptsOf(qzid).map(({ qzid: receipt, body }) => {
    const { locations } = body;
    if (!locations?.default) return { ...body, receipt };
    // The label noted with the receipt comes first, so a place renamed later doesn't change what
    // the receipt says. The place's present name only fills a gap.
    const label = locations.default_label ?? data.place(locations.default)?.body.name ?? null;
    return { ...body, receipt, locations: { ...locations, default_label: label } };
  });
}

/** Null for an order that is unknown, or not the viewer's to see. */
export function order(data: OrderData, qzid: string, viewer = data.viewer) {
  const row = data.order(qzid);
  const access = row && accessTo(row.body, viewer);
  if (!row || !access) return null;
  const { body } = row;
  const checked = check(data, body, qzid);
  const receipts = receiptsOf(data, qzid);
  // With an estimate of 50000 and 20000 left to bill, `billed_in_part` below becomes 30000.
  const left = leftToBill(data, row);
  // Only this copy gets the trip's present label. The fingerprint below is taken of the stored
  // body.
  return {
    order: { ...withTripNow(data, body), qzid, rev: row.rev },
    summary: summary(data, row),
    check: checked,
    approver: approverOf(data, row, checked, viewer),
    supplier: supplierOf(data, body),
    quotes: data.quotesOf(qzid).map((quote) => ({ ...quote.body, _qzid: quote.qzid })),
    receipts,
    received: receipts.length > 0 ? receivedFigures(body, receipts) : null,
    bills: linkedBills(body, data.bill).map(({ bill, state, amount_minor, currency }) => ({
      bill,
      state,
      amount_minor,
      currency,
    })),
    /** What its bills ask while they are only for a part of it; null once they stand for the whole. */
    billed_in_part: left === null ? null : body.est_minor - left,
    readiness: readinessOf(data, body),
    allergens: lineAllergens(data, body, viewer),
    knows_guests: knowsGuests(data, row, viewer),
    landed: landedOf(data, row),
    fingerprint: orderFingerprint(body),
    read_only: access === 'read_only',
    /** Its author has left, and the viewer goes on in their place. */
    taken_over: isTakenOver(body, viewer),
    send_on_approve: body.send_on_approve === true || body.submitted?.send_when_approved === true,
  };
}
