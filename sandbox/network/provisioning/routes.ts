/** Provisioning: the switch and its pilot list, the routes under `prov/`, and the handles that play people elsewhere. */
import type { NeededAbility } from '#shared/abilities';
import { docQzid } from '#shared/doc-qzid';
import type { Advance, ApaPayment } from '#shared/provisioning/charter';
import { draftAccess, listedFor } from '#shared/provisioning/order/access';
import { OrderError } from '#shared/provisioning/order/states';
import type { OrderRow } from '#shared/provisioning/records';
import { isKeyOf, type JsonRecord, oneOf, text } from '#shared/values';
import type { badgeRoutes } from '../badges';
import { hashHex } from '../crypto';
import type { CompanyCall } from '../network';
import { refuse } from '../refusals';
import { Books, flat, type Office } from './books';
import { CLOSING_STEPS, changeAdvance, followRefund, payIn } from './charters/closing';
import { charterRoutes } from './charters/routes';
import { importRoutes } from './imports/routes';
import { NotYoursToDecide } from './orders/approval';
import { followBill, receive } from './orders/delivery';
import { fingerprintOf, withOrders } from './orders/judging';
import { followDevices } from './orders/offline';
import { answerQuote, askQuotes, chooseQuote } from './orders/quotes';
import { STEPS, takeStep } from './orders/steps';
import { allergensAnswer, lineAllergens, orderFromSheets, sheetsAnswer } from './preferences';
import { homeOf, itemsOf, meOf, ordersOf, suppliersOf, toDecide } from './reads';
import { approveCount, type Counted, countPlace, countsAt } from './stock';

/**
 * Registers the provisioning routes and hooks, and builds handles that take the same steps without
 * a request. A call to a route added here passes the pilot check and the company switch, gets a
 * new Books for its company and person, and has broken order rules turned into refusals. The
 * handlers mostly unpack the call, pass it to the order, stock or reading functions and flatten
 * the records for the answer. One shared set of company ids decides who is switched on, and the
 * routes, the bill listener and the badge counter consult it at each call.
 */
const ORDERERS = ['prov.request', 'prov.manage'] as const;
const READERS = [...ORDERERS, 'prov.receive', 'budget.read', 'txn.read', 'purchases.approve'] as const;

/**
 * The result may be a promise, since the route awaits it. For a GET it is the bare data, which the
 * route wraps and tags.
 */
type Handler = (books: Books, call: CompanyCall) => unknown;

/**
 * A decision that belongs to somebody else becomes a 403 that says what it needs, and another
 * broken order rule a 422. Whatever else was thrown, such as a refusal made inside a handler,
 * passes through unchanged.
 */
function refuseBrokenRule(error: unknown): never {
  if (error instanceof NotYoursToDecide)
    refuse(403, error.code, error.message, { error: { details: { needs: error.needs } } });
  if (error instanceof OrderError) refuse(422, error.code, error.message);
  throw error;
}

/** Answers 304 to a caller who has this answer already. */
export function tagged(call: CompanyCall, data: unknown): Response {
  // The tag is made from the JSON text, so any change in the data, even in the order of its keys,
  // gives a new one. The quotes belong to the tag and are part of the comparison below.
  const headers = { etag: `"${hashHex(JSON.stringify(data)).slice(0, 16)}"` };
  // The header must equal the tag exactly; a list of tags or a weak tag gets the full answer. The
  // data has been worked out by now, so a 304 saves sending it, not computing it.
  if (call.headers.get('if-none-match') === headers.etag) return new Response(null, { status: 304, headers });
  return Response.json({ message: 'OK', data }, { headers });
}

function readable(books: Books, call: CompanyCall): OrderRow {
  const order = books.order(call.param('order'));
  // Either rule is enough: an order missing from the viewer's list can still be opened through the
  // access to drafts.
  const mayRead = listedFor(order.body, books.viewer) || draftAccess(order.body, books.viewer);
  return mayRead ? order : refuse(403, 2900, 'Your role does not read this order.');
}

function addRoutes(office: Office, isOn: (companyUid: string) => boolean): void {
  // Wraps companyRoute so that the routes below share the same checks, in the same order, and the
  // same treatment of errors.
  function route(method: 'GET' | 'POST' | 'PUT', path: string, need: readonly NeededAbility[], handler: Handler) {
    office.network.companyRoute(method, `prov/${path}`, need, async (call) => {
      office.pilot.requirePilot(call);
      if (!isOn(call.company.uid)) refuse(404, 2890, 'Provisioning is not switched on for this company.');
      try {
        // The await has to stay inside the try: a bare promise would leave it before failing, and
        // a broken rule in an async handler would then miss refuseBrokenRule.
        const answer = await handler(new Books(office, call.company.uid, call.person.uid), call);
        return method === 'GET' ? tagged(call, answer) : answer;
      } catch (error) {
        refuseBrokenRule(error);
      }
    });
  }

  route('GET', 'home', ['member'], (books, { query }) => homeOf(books, query.dept));
  route('GET', 'items', ['member'], (books, { query }) => ({ items: itemsOf(books, query.filter) }));
  route('GET', 'suppliers', ['member'], (books) => ({ suppliers: suppliersOf(books) }));
  // Membership is enough for this route and the next, because sheetsAnswer and allergensAnswer do
  // the stricter check themselves and refuse with 403.
  route('GET', 'prefs', ['member'], (books, { query }) => sheetsAnswer(books, text(query.period)));
  route('GET', 'allergens', ['member'], (books, { query }) => allergensAnswer(books, text(query.period)));
  route('GET', 'counts', READERS, (books, { query }) => ({ counts: countsAt(books, query.location) }));
  // A second condition waits inside: approveCount also wants `budget.edit`, so `prov.manage` alone
  // passes the route but gets a 422.
  route('POST', 'counts/:count/approve', ['prov.manage'], (books, { param }) => approveCount(books, param('count')));

  route('GET', 'orders', READERS, (books, { query }) => ({ me: meOf(books), orders: ordersOf(books, query.dept) }));
  // The fingerprint goes out with the order because an approval carries one, as the `approve`
  // handle below shows.
  route('GET', 'orders/:order', READERS, (books, call) => {
    const order = readable(books, call);
    return { order: flat(order), allergens: lineAllergens(books, order.body), fingerprint: fingerprintOf(order.body) };
  });
  route('GET', 'orders/:order/share', READERS, async (books, call) => {
    // Loaded at the first call, so the document code costs nothing until somebody shares an order.
    const { sharedOrder } = await import('./orders/documents');
    // The format is settled before the order is looked up, so a wrong format gets 422 whichever
    // order was named.
    const format = oneOf(call.query.format, ['text', 'pdf', 'eml']) ?? refuse(422, 2889, 'No such format.');
    return sharedOrder(books, readable(books, call).body, format, text(call.query.lang));
  });
  route('POST', 'orders/from-prefs', ORDERERS, (books, { body }) => {
    const { order, words } = orderFromSheets(books, text(body.period));
    return { order: flat(order), words };
  });
  route('POST', 'orders/:order/receive', ['prov.receive'], (books, { param, body }) => {
    const { receipt, order } = receive(books, param('order'), body);
    return { receipt: flat(receipt), order: flat(order) };
  });
  route('POST', 'orders/:order/quotes', ORDERERS, (books, { param, body }) => {
    const { quotes, emailed, order } = askQuotes(books, param('order'), body);
    return { quotes: quotes.map(flat), emailed, order: { order: flat(order) } };
  });
  route('POST', 'quotes/:quote/choose', [...ORDERERS, 'maint.edit'], (books, { param, body }) => ({
    order: flat(chooseQuote(books, param('quote'), body)),
  }));
  route('POST', 'orders/:order/:step', [...ORDERERS, 'purchases.approve'], (books, { param, body }) => {
    const step = param('step');
    // The step comes straight from the path, so it is checked against the keys of STEPS before
    // takeStep uses it. An unknown one gets 404.
    if (!isKeyOf(step, STEPS)) refuse(404, 2891, 'No such step.');
    return { order: flat(takeStep(books, param('order'), step, body)) };
  });
  route('PUT', 'photos/:sha', [...ORDERERS, 'prov.receive', 'receipts.add'], ({ company }, { param, bytes }) => {
    // The path names the content by its hash. Bytes damaged or cut short on the way are refused
    // here, before anything is stored.
    if (hashHex(bytes) !== param('sha')) refuse(422, 2889, 'The bytes do not match their hash.');
    // This must be asked before putFile, which stores the bytes; asked afterwards, the photo would
    // look like one already held.
    const isNew = !office.vault.of(company.uid).blobs.has(param('sha'));
    return { doc: docQzid(office.vault.putFile(company.uid, bytes, 'provisioning')), new: isNew };
  });
}

/** What a person does on their phone, or a supplier by mail. A step is refused as its route would, but asks for no ability. */
function handlesOf(books: Books) {
  // Object.assign extends the given Books itself and returns it, so the caller has the records and
  // these steps on one object, and the steps all act as the person it was opened for.
  return Object.assign(books, {
    step: (order: string, step: keyof typeof STEPS, sent?: JsonRecord) => takeStep(books, order, step, sent),
    // The fingerprint is taken from the order as it stands now and is set last, so it replaces one
    // given in `sent`. The approval thus covers the current content.
    approve: (order: string, sent: JsonRecord = {}) =>
      takeStep(books, order, 'approve', { ...sent, fingerprint: fingerprintOf(books.order(order).body) }),
    receive: (order: string, receipt?: JsonRecord) => receive(books, order, receipt).order,
    askQuotes: (order: string, suppliers: string[]) => askQuotes(books, order, { suppliers, notify: true }),
    answerQuote: (order: string, supplier: string, minor: number | null) => answerQuote(books, order, supplier, minor),
    chooseQuote: (quote: string, reason?: string) => chooseQuote(books, quote, { reason }),
    orderFromSheets: (period: string) => orderFromSheets(books, period).order,
    count: (place: string, counted: readonly Counted[], kind?: string) => countPlace(books, place, counted, kind),
    approveCount: (count: string) => approveCount(books, count),
    payIn: (period: string, receipt: ApaPayment, as?: 'topups') => payIn(books, period, receipt, as),
    /** The checks of the close that only somebody on board can tick. */
    tickChecklist(period: string, leftovers_minor = 0): Advance {
      // Six checks are ticked in one change, together with the value of the leftovers, which is
      // zero unless given.
      const counted = { high_value_count: true, cash_box_counted: true, leftovers: true };
      const checklist = { ...counted, crew_food: true, fx_lines: true, gratuity_apart: true };
      return changeAdvance(books, period, { checklist, leftovers_minor });
    },
    close: (period: string, step: keyof typeof CLOSING_STEPS, sent: JsonRecord = {}) =>
      CLOSING_STEPS[step](books, period, sent),
  });
}

export type ProvisioningHandles = ReturnType<typeof handlesOf>;

export function provisioningRoutes(office: Office, badges: ReturnType<typeof badgeRoutes>) {
  const { network, bills, budget, pilot } = office;
  // The set is kept on the network under this name. isOn, turnOn and the returned `companies`
  // share it, so a company added later is on from its next call, without registering routes again.
  const companies = network.keep('provisioning.pilot', () => new Set<string>());
  // Both are needed: the feature for the service as a whole, and the company's own place on the
  // list.
  const isOn = (companyUid: string) => network.features.has('provisioning') && companies.has(companyUid);

  addRoutes(office, isOn);
  importRoutes(office);
  followDevices(office, isOn);
  // This source isn't behind the switch: it is asked for whichever company the budget is working
  // on, with a Books that has no person.
  budget.moneySources.push((input, companyUid) => withOrders(new Books(office, companyUid), input));
  // An APA refund is followed even where provisioning is off; other bills are followed only for a
  // company that is switched on.
  bills.listeners.push((bill) => {
    if (bill.body.kind === 'apa_refund') followRefund(new Books(office, bill.companyUid), bill);
    else if (isOn(bill.companyUid)) followBill(new Books(office, bill.companyUid), bill.id, bill.body.budget?.order);
  });
  // With the switch off the counter adds no `provisioning` key, which differs from a count of 0.
  badges.counters.push(({ company }, { person }) =>
    isOn(company.uid) ? { provisioning: toDecide(new Books(office, company.uid, person.uid)) } : {},
  );

  return {
    /** The pilot list, by uid. */
    companies,
    /** Turns the switch on for everyone, and puts these yachts on its list and on the budget's. */
    turnOn(...companyUids: string[]): void {
      // The routes test the pilot, the feature and the list in turn, so all three are set here.
      // Called without a company, it still adds the feature but leaves the list as it is.
      pilot.turnOn(...companyUids);
      network.features.add('provisioning');
      for (const uid of companyUids) companies.add(uid);
    },
    /** A yacht's records, and the steps of one of her people. */
    of: (companyUid: string, personUid?: string) => handlesOf(new Books(office, companyUid, personUid)),
    /** The broker, following the link of a statement. */
    acknowledge: charterRoutes(office),
  };
}
