/** The routes of the Business API behind an access token. */

import { randomUUID } from 'node:crypto';
import { type Context, Hono } from 'hono';
import { now } from '#shared/clock';
import { DAY_MS } from '#shared/days';
import { normalizeIban } from '#shared/iban';
import { compareText, joinPresent } from '#shared/text';
import { type JsonRecord, numberOr, record, records, text } from '#shared/values';
import type { Business } from './business';
import { type Order, refuse, type Transaction } from './records';

const LONGEST_REQUEST_ID = 40;
/**
 * Counted from the creation of the transaction that carries the id.
 */
const REQUEST_ID_MEMORY_MS = 14 * DAY_MS;
const LARGEST_PAGE = 1000;

/**
 * Turns a failed lookup into a 404, so the routes can use the result without checking it.
 */
function found<Value>(value: Value | undefined): Value {
  return value ?? refuse(404, 3006, 'Not found.');
}

/**
 * Sorts a copy, because the state's own order matters elsewhere: `endPayment` takes the last
 * transaction in the list. The count is 100 by default, and one above the largest page is refused,
 * not cut down.
 */
function newestFirst<Item extends { created_at: string }>(items: Item[], size: string | undefined): Item[] {
  const count = numberOr(size, 100);
  if (count > LARGEST_PAGE) refuse(400, 3000, 'The page is too large.');
  return items.toSorted((one, other) => compareText(other.created_at, one.created_at)).slice(0, count);
}

/**
 * The amount must be a JSON number; a string is refused. A missing reference is fine and stays
 * undefined, but an empty one is refused. The limit is 140 characters unless the caller passes
 * another, as payment drafts do with 255.
 */
function readMoney({ amount, currency, reference }: JsonRecord, longestReference = 140) {
  if (typeof amount !== 'number' || amount <= 0) refuse(400, 3000, 'The amount must be above zero.');
  if (reference === '' || text(reference).length > longestReference) refuse(400, 3000, 'The reference is not valid.');
  return { amount, currency: text(currency), reference: text(reference) || undefined };
}

/**
 * Checks the receiver and then the pocket with its currency. Either check refuses by throwing, so
 * a caller that gets an order back knows that both existed at that moment.
 */
function readOrder(business: Business, body: JsonRecord, longestReference?: number): Order {
  const { counterparty_id, account_id } = record(body.receiver);
  const receiver = { counterparty_id: text(counterparty_id), account_id: text(account_id) };
  business.receiver(receiver);
  const pocket = business.pocket(body.account_id, body.currency);
  return { account_id: pocket.id, receiver, ...readMoney(body, longestReference) };
}

/** A request id is refused, not answered again, for as long as it is remembered. After that it pays anew. */
function once(business: Business, body: JsonRecord, pay: (requestId: string) => Transaction): JsonRecord {
  const requestId = text(body.request_id);
  if (!requestId || requestId.length > LONGEST_REQUEST_ID) refuse(400, 3000, 'The request id is not valid.');
  // Declined transactions count too, so a payment refused for lack of funds needs a new id for its
  // next try. A request that throws before anything is booked leaves its id free. Exactly 14 days
  // after its creation, a transaction no longer blocks the id.
  const isKnown = business.state.transactions.some(
    ({ request_id, created_at }) => request_id === requestId && now() - Date.parse(created_at) < REQUEST_ID_MEMORY_MS,
  );
  if (isKnown) refuse(400, 3020, 'A transaction with this request id already exists.');
  // Runs only after both checks on the id. The caller gets these four fields and not the whole
  // transaction.
  const { id, state, reason_code, created_at } = pay(requestId);
  return { id, state, reason_code, created_at };
}

/**
 * Two legs that cancel out: moving 10 books -10 on the source and 10 on the target. `book` looks
 * up both pockets in the one currency given, so this route cannot exchange money.
 */
function transfer(business: Business, body: JsonRecord, requestId: string): Transaction {
  const { amount, currency, reference } = readMoney(body);
  const legs = [
    { account_id: text(body.source_account_id), amount: -amount, currency },
    { account_id: text(body.target_account_id), amount, currency },
  ];
  return business.book({ legs, reference, request_id: requestId });
}

function createCounterparty(business: Business, body: JsonRecord) {
  const { first_name, last_name } = record(body.individual_name);
  // A company name wins over a person's. With neither, the name is empty and the request is
  // refused below.
  const name = text(body.company_name) || joinPresent([text(first_name), text(last_name)], ' ');
  const iban = normalizeIban(body.iban);
  // The stated bank country must be the first two letters of the IBAN, such as DE.
  if (!name || !iban || body.bank_country !== iban.slice(0, 2)) refuse(400, 3000, 'The counterparty is not valid.');
  if (body.address && !record(body.address).postcode) refuse(400, 3000, 'The address needs a postcode.');
  // An IBAN can be registered once per business through this route. The refusal carries the id of
  // the existing counterparty, so the caller can go on with that one.
  const known = business.state.counterparties.find(({ accounts }) => accounts.some((each) => each.iban === iban));
  if (known) refuse(422, 2103, 'This counterparty already exists.', { counterparty_id: known.id });
  return business.addCounterparty(name, { iban, bic: text(body.bic) || undefined, address: body.address });
}

/** `businessOf` refuses a request whose token opens none. */
export function apiRoutes(businessOf: (authorization: string | undefined) => Business): Hono {
  const routes = new Hono();

  // Wraps each handler in the same steps. The token is checked before the body is read, so a
  // request without access is refused whatever it contains. Only a POST has its body parsed. A
  // handler that returns undefined answers 204 without a body; other results are sent as JSON.
  function route(
    method: string,
    path: string,
    answer: (business: Business, call: Context['req'], body: JsonRecord) => unknown,
  ) {
    routes.on(method, path, async ({ req }) => {
      const business = businessOf(req.header('Authorization'));
      const result = answer(business, req, method === 'POST' ? record(await req.json()) : {});
      return result === undefined ? new Response(null, { status: 204 }) : Response.json(result);
    });
  }

  // Takes the IBAN out of the list; callers get it from the bank details of a single account.
  route('GET', '/accounts', ({ state }) => state.pockets.map(({ iban: _iban, ...account }) => account));
  route('GET', '/accounts/:id/bank-details', ({ state }, call) => {
    const { iban, currency } = found(state.pockets.find(({ id }) => id === call.param('id')));
    const holder = { beneficiary: state.name, beneficiary_address: state.address };
    const schemes = currency === 'EUR' ? ['sepa', 'swift'] : ['swift'];
    return [{ iban, bic: 'REVOLT21', bank_country: iban.slice(0, 2), pooled: false, schemes, ...holder }];
  });
  // No card list at all means that the consent excludes cards. An empty list is a normal answer.
  route('GET', '/cards', ({ state }) => state.cards ?? refuse(403, 9002, 'The consent does not allow this.'));
  route('GET', '/team-members', ({ state }) => state.team);

  route('GET', '/transactions', ({ state }, call) => {
    const { from = '1970-01-01', to = '9999-01-01', count } = call.query();
    const [first, last] = [Date.parse(from), Date.parse(to)];
    // A sum with NaN is NaN, so one test covers both dates.
    if (Number.isNaN(first + last)) refuse(400, 3000, 'The period is not valid.');
    // Both ends are included. A plain date means midnight UTC, so `to=2024-03-05` leaves out a
    // transaction made at 09:00 that day.
    const isWithin = ({ created_at }: Transaction) => Date.parse(created_at) >= first && Date.parse(created_at) <= last;
    return newestFirst(state.transactions.filter(isWithin), count);
  });
  route('GET', '/transaction/:id', ({ state }, call) =>
    found(state.transactions.find(({ id }) => id === call.param('id'))),
  );

  // `created_before` is compared as text and is strictly earlier. Passing the `created_at` of the
  // last item received therefore gives the next older ones.
  route('GET', '/counterparties', ({ state }, call) => {
    const { iban, created_before, limit } = call.query();
    const matching = state.counterparties
      .filter(({ accounts }) => !iban || accounts.some((account) => account.iban === iban))
      .filter(({ created_at }) => !created_before || created_at < created_before);
    return newestFirst(matching, limit);
  });
  route('GET', '/counterparty/:id', ({ state }, call) =>
    found(state.counterparties.find(({ id }) => id === call.param('id'))),
  );
  route('POST', '/counterparty', (business, _call, body) => createCounterparty(business, body));

  // The order is read inside the callback, so a repeated request id is refused before the receiver
  // and the pocket are looked at.
  route('POST', '/pay', (business, _call, body) =>
    once(business, body, (requestId) => business.pay(readOrder(business, body), requestId)),
  );
  route('POST', '/transfer', (business, _call, body) =>
    once(business, body, (requestId) => transfer(business, body, requestId)),
  );

  route('GET', '/payment-drafts', ({ state }) => ({
    payment_orders: state.drafts.map(({ id, title }) => ({ id, title })),
  }));
  route('POST', '/payment-drafts', (business, _call, body) => {
    // Every payment is checked before the draft is stored, so one bad payment means no draft. No
    // balance is looked at or changed here.
    const payments = records(body.payments).map((each) => ({ ...readOrder(business, each, 255), state: 'CREATED' }));
    const id = randomUUID();
    business.state.drafts.push({ id, title: text(body.title), payments });
    return { id };
  });
  route('GET', '/payment-drafts/:id', ({ state }, call) =>
    found(state.drafts.find(({ id }) => id === call.param('id'))),
  );
  // Returns nothing, which `route` answers with 204. Deleting the same draft again gives 404.
  route('DELETE', '/payment-drafts/:id', ({ state }, call) => {
    const draft = found(state.drafts.find(({ id }) => id === call.param('id')));
    state.drafts = state.drafts.filter((each) => each !== draft);
  });

  return routes;
}
