/** An order as one row of a list, and which orders a person's list holds. */
import { listedFor, seesEveryDepartment } from '#shared/provisioning/order/access';
import { check } from '#shared/provisioning/order/check';
import { currencyOf } from '#shared/provisioning/order/rules';
import { UNDELIVERED } from '#shared/provisioning/order/states';
import type { ApaCheck, LineCheck, OrderBody, OrderCheck, OrderRow } from '#shared/provisioning/records';
import { type StatusFacts, statusWords } from '#shared/provisioning/words/sentences';
import { PROV_WORDS } from '#shared/provisioning/words/table';
import { localDay } from '#shared/provisioning/zoned-time';
import { isKeyOf, isOneOf } from '#shared/values';
import type { OrderData, RecordData } from '../data-set';
import { periodLabel } from '../trips';

/**
 * Turns a stored order into the row that a list shows, and picks the orders a viewer's list holds.
 * `listedOrders` narrows the record's orders by department and access; `summary` then builds one
 * row from an order, with its budget check, supplier, trip label and last approval. The facts
 * about its status are gathered once and serve both the row and the words made from them. Nothing
 * here writes: a changed trip label goes into a copy of the body.
 */
type LineFacts = Pick<LineCheck, 'line' | 'line_name' | 'pct_after' | 'over_by_minor'>;
type AdvanceFacts = Pick<ApaCheck, 'apa_left_after_minor' | 'allowance_minor' | 'allowance_used_after_minor'>;
export type BriefCheck = Pick<OrderCheck, 'kind' | 'level' | 'label' | 'note'> & Partial<LineFacts & AdvanceFacts>;

/**
 * Cuts a full check down to what a row needs. `kind` decides which half of the optional fields is
 * filled, so look at it before reading them: an `apa` check has the allowance figures, any other
 * the line figures.
 */
export function briefCheck(full: OrderCheck | null): BriefCheck | null {
  if (!full) return null;
  const { kind, level, label, note } = full;
  if (full.kind === 'apa') {
    const { apa_left_after_minor, allowance_minor, allowance_used_after_minor } = full;
    return { kind, level, label, note, apa_left_after_minor, allowance_minor, allowance_used_after_minor };
  }
  const { line, line_name, pct_after, over_by_minor } = full;
  return { kind, level, label, note, line, line_name, pct_after, over_by_minor };
}

/**
 * The supplier's record wins over the name typed into the order, so a renamed supplier shows its
 * present name. A null `qzid` with a name marks a supplier known only by what was typed.
 */
export function supplierOf(data: RecordData, body: OrderBody): { qzid: string | null; name: string } | null {
  const known = data.supplier(body.supplier);
  if (known) return { qzid: known.qzid, name: known.body.name };
  return body.supplier_name ? { qzid: null, name: body.supplier_name } : null;
}

/** The order with the days of its trip, which may have been moved since. */
export function withTripNow(data: RecordData, body: OrderBody): OrderBody {
  const trip = data.period(body.for?.period)?.body;
  // Only a label with a day number after the words, such as "Charter 12", is replaced. One that
  // somebody worded differently stays as it is.
  const namesDays = /^(Charter|Owner trip) \d/.test(body.for?.label ?? '');
  return trip && namesDays ? { ...body, for: { ...body.for, label: periodLabel(trip) } } : body;
}

/** The start of the delivery window, when that is today on board. */
export function arrivalToday({ today, tz }: RecordData, { deliver }: OrderBody): string | null {
  return deliver?.from && localDay(deliver.from, tz) === today ? deliver.from : null;
}

function statusFacts(data: RecordData, { qzid, body }: OrderRow, checked: OrderCheck | null): StatusFacts {
  // An earlier receipt date counts only in these two states; in others `received_at` is null, even
  // if receipts exist.
  const hasCome = isOneOf(body.state, ['part_received', 'received']);
  return {
    state: body.state,
    returned: body.review?.state === 'returned',
    level: checked?.level ?? null,
    funding: body.funding || 'owner',
    arrives_at: arrivalToday(data, body),
    via: body.send?.via?.filter((way) => isKeyOf(way, PROV_WORDS.via)) ?? [],
    received_at: (hasCome && data.receiptsOf(qzid).at(-1)?.body.at) || null,
    difference: body.difference?.state === 'asked',
    reapproval: body.reapproval?.state === 'asked',
  };
}

function lastApproval({ approvals }: OrderBody) {
  const last = approvals?.at(-1);
  return last ? { by: last.by ?? null, role: last.role ?? null, at: last.at ?? null, rule: last.rule ?? null } : null;
}

/** An order is checked from its submission until the first goods come. */
export function summary(data: OrderData, order: OrderRow) {
  const { qzid, rev, body } = order;
  const { submitted } = body;
  // Outside these states the row has no check, and so no level among its status facts. The order's
  // own page runs the check in every state, so the two may differ.
  const checked = isOneOf(body.state, ['submitted', ...UNDELIVERED]) ? check(data, body, qzid) : null;
  const facts = statusFacts(data, order, checked);
  return {
    order: qzid,
    rev,
    number: body.number ?? null,
    state: body.state,
    review: body.review ?? null,
    dept: body.dept,
    kind: body.kind,
    funding: facts.funding,
    pay_by: body.pay_by ?? null,
    supplier: supplierOf(data, body),
    for: withTripNow(data, body).for ?? null,
    est_minor: body.est_minor,
    received_minor: body.received_minor ?? null,
    est_open_minor: body.est_open_minor ?? null,
    credit: body.credit ?? null,
    currency: currencyOf(body),
    lines: body.lines.length,
    deliver: body.deliver ?? null,
    submitted: submitted ? { ...submitted, name: submitted.name || data.nameOf(submitted.by) } : null,
    approved: lastApproval(body),
    from_sheets: body.made?.from === 'prefs',
    sent: body.send ?? null,
    check: briefCheck(checked),
    allergen_lines: body.lines.filter((line) => line.allergens?.length).length,
    difference: body.difference ?? null,
    reapproval: body.reapproval ?? null,
    status_facts: facts,
    status_words: statusWords(facts, data.tz),
  };
}

/** The orders of the viewer's list, the newest first. `dept` may name several, with commas between them. */
export function listedOrders({ orders, viewer }: RecordData, dept?: string | null): OrderRow[] {
  // The parts are compared as they are, without trimming: "a,b" asks for both departments, "a, b"
  // only for the first.
  const asked = dept ? dept.split(',') : null;
  const seesAll = seesEveryDepartment(viewer);
  // The filters return a new array, so `reverse` turns that one round and leaves the record's own
  // orders in place. Newest first holds as long as those are kept oldest first.
  return orders
    .filter(({ body }) => (!asked || asked.includes(body.dept)) && (seesAll || body.dept === viewer.dept))
    .filter(({ body }) => listedFor(body, viewer))
    .reverse();
}
