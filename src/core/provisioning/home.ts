/** Provisioning's first screen: what today asks for, the next trip, and how the departments stand. */
import { apaOf } from '#core/budget/store';
import { trackHead } from '#core/vessel/track/head';
import type { Ability } from '#shared/abilities';
import { nextTurn } from '#shared/async';
import { DEPARTMENTS } from '#shared/budget/heads';
import { rulesOf } from '#shared/budget/rules/approvals';
import { dec } from '#shared/budget/words/formats';
import { now } from '#shared/clock';
import { countBy, sumBy } from '#shared/collections';
import { DAY_MS } from '#shared/days';
import { crewFoodRate } from '#shared/provisioning/close-out';
import { readsBudget } from '#shared/provisioning/order/access';
import { currencyOf } from '#shared/provisioning/order/rules';
import { UNDELIVERED } from '#shared/provisioning/order/states';
import { joinWords, pw } from '#shared/provisioning/words/fill';
import { compareText } from '#shared/text';
import { isOneOf, isPresent, oneOf, textOrNull } from '#shared/values';
import { serverHome } from './client/routes';
import { dataOf, type OrderData, orderDataNow, type ProvData } from './data-set';
import { departments, ownDepartment } from './departments';
import { heardPrefs } from './heard';
import { ownWaiting, routed } from './orders/lists';
import { overdue } from './orders/overdue';
import { arrivalToday, listedOrders, summary, supplierOf, withTripNow } from './orders/summary';
import { askBriefly } from './state';
import { type ItemView, items, shortageOf } from './stock/items';
import { stock } from './stock/levels';
import { pendingProv } from './store/records';
import { periodLabel, tripsAhead } from './trips';

const RECENT_ORDERS = 6;
/**
 * This limits the kinds named, not the items: one kind can stand for several items.
 */
const NAMED_BELOW_PAR = 2;

/**
 * The screen is told of these abilities alone, in this order, whatever else the viewer may do.
 */
const ME_ABILITIES: readonly Ability[] = [
  'prov.request',
  'prov.receive',
  'prov.manage',
  'prov.prefs',
  'apa.close',
  'budget.read',
  'budget.edit',
  'purchases.approve',
  'receipts.add',
  'cash.keep',
];

export type ProvHome = Awaited<ReturnType<typeof home>>;

type Trip = ReturnType<typeof tripsAhead>[number];

/**
 * Times compare as text, so they must share one format for the first to be the earliest. Missing
 * ones are dropped, and null comes back when none is left. `filter` makes a new array, so sorting
 * leaves the caller's as it was.
 */
function earliest(times: readonly (string | null | undefined)[]): string | null {
  return times.filter(isPresent).sort(compareText)[0] ?? null;
}

/**
 * A part-received order is still expected, since the rest of it may come today. An order without
 * an arrival today gives no entry. Where the supplier has no name, the `supplier` field stays null
 * and only the words say "A delivery".
 */
function deliveries(data: OrderData, dept: string | null) {
  return data.orders.flatMap(({ qzid, body }) => {
    const isExpected = isOneOf(body.state, [...UNDELIVERED, 'part_received']) && (!dept || body.dept === dept);
    const from = isExpected && arrivalToday(data, body);
    if (!from) return [];
    const facts = {
      number: body.number ?? null,
      supplier: supplierOf(data, body)?.name ?? null,
      place: body.deliver?.place ?? null,
    };
    return {
      order: qzid,
      ...facts,
      from,
      to: body.deliver?.to ?? null,
      dept: body.dept,
      funding: body.funding,
      est_minor: body.est_minor,
      for: withTripNow(data, body).for?.label ?? null,
      words: pw(
        'home.delivery',
        { ...facts, supplier: facts.supplier ?? 'A delivery', at: from },
        data.currency,
        data.tz,
      ),
    };
  });
}

/** What its author may decide alone waits too once the service has it: it lacks a reason, or its supplier asks more. */
async function toApprove(data: OrderData, dept: string | null, queued: ReadonlySet<string>) {
  const waiting = (await routed(data, dept)).filter(
    ({ qzid, routing }) => routing.approver !== 'self' || !queued.has(qzid),
  );
  // Each order is turned into the plan's currency at today's rate before it is added. One that
  // cannot be converted adds 0 to the sum but still counts in `count`, so the sum can be lower
  // than what really waits.
  const minor = sumBy(waiting, ({ body }) => data.toPlan(body.est_minor, currencyOf(body), data.today)?.[0] ?? 0);
  const over = waiting.filter(({ routing }) => routing.check?.level === 'over').length;
  const forJobs = waiting.filter(({ body }) => body.for?.maint || body.for?.due_on);
  // Either a maintenance task or a due day makes an order one for a job, so there may be such
  // orders and still no day. `due` is then null, and the wording without a date is chosen.
  const due = earliest(forJobs.map(({ body }) => body.for?.due_on));
  return {
    count: waiting.length,
    minor,
    over_plan: over,
    for_jobs: forJobs.length,
    job_due: due,
    orders: waiting.map(({ qzid }) => qzid),
    words: joinWords([
      pw('home.to_approve', { amount_minor: minor }, data.currency),
      over > 0 && pw('home.over_plan', { n: over }),
      forJobs.length > 0 && pw(due ? 'home.for_job' : 'home.for_jobs', { n: forJobs.length, on: due }),
    ]),
  };
}

/**
 * Stock that is not known reads as 0 in the words, but stays null in `on_hand_milli`, so the
 * screen can tell the two apart. Only the first order that brings the item is looked at, and it is
 * mentioned in the words only if it has an expected time.
 */
function criticalItem(view: ItemView, zone: string) {
  const { item, name, dept, unit, on_hand_milli } = view;
  const min = view.par?.min_milli ?? 0;
  const [coming = null] = view.on_order;
  const words = joinWords([
    pw('home.critical', { name, on_hand: dec(on_hand_milli ?? 0), min: dec(min) }),
    coming?.eta && pw('home.critical_on_order', coming, 'EUR', zone),
  ]);
  return { item, name, dept, unit, on_hand_milli, min_milli: min, on_order: coming, words };
}

/** "Tomatoes, cherry" and "Tomatoes, plum" are both tomatoes. */
function belowParWords(short: readonly ItemView[]): string | null {
  // The name is cut at its first comma and put in lower case before counting, so variants fall
  // together. `more` counts items, not kinds: if four items are short and the two kinds named are
  // tomatoes with 2 and milk with 1, `more` is 4 - 3 = 1. When the named kinds cover everything it
  // is 0, and the shorter wording is used.
  if (short.length === 0) return null;
  const kinds = countBy(short.map(({ name }) => name.replace(/,.*/s, '').trim().toLowerCase()));
  const named = [...kinds].slice(0, NAMED_BELOW_PAR);
  const more = short.length - sumBy(named, ([, count]) => count);
  return pw(more > 0 ? 'home.below_par' : 'home.below_par_few', {
    names: named.map(([name]) => name).join(', '),
    more,
  });
}

/**
 * The items are read once and then split by `shortageOf`, which gives one answer for each. An item
 * below its minimum is therefore listed as critical and not counted again as below par. Whatever
 * else needs attention is in neither list.
 */
async function shortages(data: ProvData, only: string | null) {
  const short = (await items(data, { dept: only, filter: 'attention' })).items;
  const belowPar = short.filter((view) => shortageOf(view) === 'below_par');
  return {
    critical_below_min: short
      .filter((view) => shortageOf(view) === 'below_min')
      .map((view) => criticalItem(view, data.tz)),
    below_par: {
      count: belowPar.length,
      items: belowPar.map(({ item, name, dept, suggest }) => ({ item, name, dept, suggest })),
      words: belowParWords(belowPar),
    },
  };
}

function charterFacts(data: OrderData, { qzid, charter }: Trip) {
  const advance = data.apa(qzid, null);
  const prefs = heardPrefs(data.mcId, qzid);
  // Under the `myba_wmt` terms crew food is worded as part of the fee, even if the charter is
  // marked as charging for it. A trip without charter details is worded that way too.
  const isCharged = charter?.terms !== 'myba_wmt' && charter?.crew_food?.charged;
  const rate = { rate_minor: crewFoodRate(charter) };
  // It is charged in the money of the advance.
  const paidIn = textOrNull(apaOf(data.mcId).find(({ body }) => body.period === qzid)?.body.currency) ?? data.currency;
  // `apa` and `prefs` are each null on their own when nothing is known of them, so one can be
  // shown without the other.
  return {
    terms: charter?.terms ?? null,
    crew_food: pw(isCharged ? 'home.crew_food_charged' : 'home.crew_food_in_fee', rate, paidIn),
    apa: advance && {
      received_minor: advance.base_minor,
      spent_minor: advance.spent_minor,
      committed_minor: advance.committed_minor,
      left_minor: advance.balance_minor,
      allowance_minor: advance.allowance_minor,
      allowance_used_minor: advance.allowance_used_minor,
      low: advance.low,
      paid_in: paidIn,
    },
    prefs: prefs && { ...prefs, words: pw('home.prefs', prefs) },
  };
}

/**
 * The trip's optional fields become null when missing, and an owner's trip gets null for each
 * field that `charterFacts` would fill, so the shape is the same for both kinds. The people are
 * put into words only when guests and crew are both known; a count of 0 is known, and is told.
 */
function nextTrip(data: OrderData, trip: Trip) {
  const { qzid: period, kind, name = null, starts_on, ends_on, guests = null, crew = null } = trip;
  const span = { kind: kind === 'charter' ? 'Charter' : 'Owner trip', from: starts_on, until: ends_on, name };
  return {
    period,
    kind,
    name,
    starts_on,
    ends_on,
    guests,
    crew,
    ...(kind === 'charter' ? charterFacts(data, trip) : { terms: null, crew_food: null, apa: null, prefs: null }),
    words: joinWords([
      pw('home.next_trip', span, data.currency, data.tz),
      guests !== null && crew !== null && pw('home.next_trip_people', { guests, crew }),
    ]),
  };
}

/** Where she lies now. A yacht under way lies nowhere, and an old fix tells nothing. */
function berthOf(mcId: number): string | null {
  // A fix counts for less than 24 hours: one 23 hours old still gives the berth, one exactly a day
  // old does not. A time that cannot be parsed makes the comparison false, and so gives null as
  // well.
  const { latest, state, place } = trackHead(mcId);
  const isRecent = latest !== null && now() - Date.parse(latest.ts) < DAY_MS;
  return isRecent && state !== 'under way' ? place : null;
}

/** Whoever does not read the budget sees their own department's alone. */
function departmentsShown(data: OrderData, asked: string | null) {
  // For a viewer who does not read the budget, the department asked for is ignored and their own
  // is used. If they have none, the list is empty.
  const { viewer } = data;
  if (readsBudget(viewer)) return departments(data, asked);
  return viewer.dept ? ownDepartment(data, viewer.dept) : [];
}

/**
 * The first six are taken as `listedOrders` gives them, so its order decides which are recent. The
 * cut comes before `summary`, which then runs for at most six orders. `queued` is present only on
 * orders that still wait here, and is never false.
 */
function recentOrders(data: OrderData, dept: string | null, queued: ReadonlySet<string>) {
  return listedOrders(data, dept)
    .slice(0, RECENT_ORDERS)
    .map((order) => ({ ...summary(data, order), ...(queued.has(order.qzid) && { queued: true }) }));
}

/** How far a yacht that is just starting has come. */
async function beginnings(data: ProvData) {
  // Valuing the stock is a long step, and gets a turn of its own.
  await nextTurn();
  // Only opening counts decide when the stock was opened, and the earliest of them is taken.
  // `counted` below takes in counts of every kind, so it can be above zero while `opening_at` is
  // null.
  const openings = data.counts.filter(({ body }) => body.kind === 'opening');
  return {
    first_day: {
      catalogue: data.items.length,
      places: data.locations.length,
      suppliers: data.suppliers.length,
      orders: data.orders.length,
      procurement_vendors: 0,
      band: null,
      places_suggested: null,
    },
    setup: {
      stock_minor: stock(data).value_minor,
      opening_at: earliest(openings.map(({ body }) => body.at)),
      counted: data.counts.length,
    },
  };
}

export async function home(mcId: number, asked: string | null) {
  const dept = oneOf(asked, DEPARTMENTS);
  // The data is read meanwhile. Reading it again costs little, and knows what the service has told.
  await Promise.all([askBriefly(mcId, () => serverHome(mcId, dept)), orderDataNow(mcId), dataOf(mcId)]);
  // The results of the three calls above are dropped; they serve to bring in the service's answers
  // and to warm the shared reads. What follows must use this later reading, or the screen would
  // show the state from before the service answered.
  const data = await dataOf(mcId);
  const { role, dept: own, lead, abilities, elevated } = data.viewer;
  // Read once and handed to each list that needs it, so the orders to approve, the viewer's own
  // and the recent ones agree on which are still queued.
  const pending = pendingProv(mcId);
  // The first trip is shown in full as the next one, and all of them, that one included, are
  // listed briefly under `trips`.
  const trips = tripsAhead(data);
  return {
    today: {
      deliveries: deliveries(data, dept),
      overdue: overdue(data, dept),
      to_approve: await toApprove(data, dept, pending.orders),
      own: ownWaiting(data, pending.orders, dept),
      ...(await shortages(data, dept)),
    },
    next_trip: trips[0] ? nextTrip(data, trips[0]) : null,
    departments: departmentsShown(data, dept),
    recent_orders: recentOrders(data, dept, pending.orders),
    ...(await beginnings(data)),
    as_of: data.today,
    fiscal_year: data.fiscal_year,
    /** A Mac that is not sent the budget takes its year for the calendar's. */
    year_ends_on: data.year_ends_on ?? `${data.fiscal_year}-12-31`,
    as_of_at: data.now,
    time_zone: data.tz,
    berth: berthOf(data.mcId),
    currency: data.currency,
    reads_budget: readsBudget(data.viewer),
    me: { role, dept: own, lead, abilities: ME_ABILITIES.filter((ability) => abilities.includes(ability)), elevated },
    trips: trips.map((trip) => {
      const { qzid, kind, starts_on, ends_on, guests = null } = trip;
      return { qzid, kind, label: periodLabel(trip), starts_on, ends_on, guests };
    }),
    pending: { entries: pending.entries },
    rules: rulesOf(data.rules),
  };
}
