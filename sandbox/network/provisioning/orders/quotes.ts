/** Asking suppliers what an order would cost, their answers, and choosing one. */
import { sumBy } from '#shared/collections';
import { isAuthor } from '#shared/provisioning/order/access';
import { quotesReceived } from '#shared/provisioning/order/approval';
import { assertStep, OrderError } from '#shared/provisioning/order/states';
import type { OrderRow } from '#shared/provisioning/records';
import { isOneOf, type JsonRecord, text, textOrNull, texts, trimmedOrNull } from '#shared/values';
import type { Books } from '../books';
import { assertAuthor, numbered } from './approval';

/**
 * Holds for the suppliers named in one request. Those asked earlier are not added to the count.
 */
const MOST_ASKED = 5;
const FEWEST_WITHOUT_A_REASON = 2;

/**
 * Asks each named supplier that has no quote for this order yet, and moves the order to quoting.
 * All checks come before the first write, so a refused request leaves no quotes behind.
 */
export function askQuotes(books: Books, qzid: string, sent: JsonRecord) {
  const { body } = books.order(qzid);
  assertStep(body, 'edit');
  assertAuthor(books, body);
  const named = texts(sent.suppliers);
  const known = named.flatMap((supplier) => books.find('prov.supplier', supplier) ?? []);
  // Unknown suppliers have dropped out of `known`, so a shorter list means that at least one name
  // was wrong. The whole request is then refused, not just that name.
  if (known.length === 0 || known.length < named.length || known.length > MOST_ASKED) {
    throw new OrderError(2901, 'Name one to five suppliers.');
  }
  const askedBefore = new Set(books.quotesOf(qzid).map((quote) => quote.body.supplier));
  const suppliers = known.filter((supplier) => !askedBefore.has(supplier.qzid));
  const request = { for: { order: qzid }, state: 'requested', currency: body.currency, by: textOrNull(sent.by) };
  // Only a literal true counts as a wish to notify. Suppliers asked before are not told again, and
  // one without an address is reported with `sent` false.
  const told = sent.notify === true ? suppliers : [];
  return {
    quotes: suppliers.map((each) => books.add('prov.quote', { ...request, supplier: each.qzid, asked: books.stamp() })),
    emailed: told.map(({ qzid: supplier, body: { email = null } }) => ({ supplier, to: email, sent: Boolean(email) })),
    order: books.put('prov.order', qzid, { ...numbered(books, body), state: 'quoting' }),
  };
}

/** The supplier's answer: an amount, or null to decline. Answers the quote's id. */
export function answerQuote(books: Books, order: string, supplier: string, amount_minor: number | null): string {
  // Only a quote still in requested matches, so a second answer from the same supplier throws.
  const quote = books.quotesOf(order).find(({ body }) => body.supplier === supplier && body.state === 'requested');
  if (!quote) throw new Error('No quote of this supplier is awaited for this order.');
  // Only null declines. An amount of 0 is an answer like any other and counts as received.
  const answer = { state: amount_minor === null ? 'declined' : 'received', received: { at: books.now() } };
  return books.put('prov.quote', quote.qzid, { ...quote.body, ...answer, amount_minor }).qzid;
}

/** The lines keep their prices; what the quote differs by goes into the fees. */
export function chooseQuote(books: Books, qzid: string, sent: JsonRecord): OrderRow {
  const chosen = books.find('prov.quote', qzid)?.body;
  if (!chosen) throw new OrderError(2900, 'No such quote.');
  const order = books.order(text(chosen.for?.order));
  const { viewer } = books;
  // Either ability is enough, and the order's author needs neither.
  const mayChoose = viewer.abilities.some((ability) => isOneOf(ability, ['prov.manage', 'maint.edit']));
  if (!mayChoose && !isAuthor(order.body, viewer)) throw new OrderError(2900, 'This order is not yours.');
  const { amount_minor: est_minor, supplier } = chosen;
  if (order.body.state !== 'quoting' || chosen.state !== 'received' || typeof est_minor !== 'number') {
    throw new OrderError(2891, 'This quote cannot be chosen now.');
  }
  const quotes = books.quotesOf(order.qzid);
  const reason = trimmedOrNull(sent.reason);
  // With one quote received a reason must be given; with two it may be left out. Suppliers who
  // were asked but have not answered do not help.
  if (!reason && quotesReceived(quotes.map(({ body }) => body)) < FEWEST_WITHOUT_A_REASON) {
    throw new OrderError(2894, 'Fewer than two quotes were received.');
  }
  // Closes every quote that is still open, and one chosen earlier. Declined quotes keep their
  // state, so the record shows who refused.
  for (const quote of quotes.filter(({ body }) => isOneOf(body.state, ['requested', 'received', 'chosen']))) {
    books.put('prov.quote', quote.qzid, { ...quote.body, state: quote.qzid === qzid ? 'chosen' : 'not_chosen' });
  }
  // Lines of 40000 and 50000 with a quote of 95000 give fees of 5000. A quote of 88000 gives
  // -2000, so the fees can be negative. Lines and fees together make up the quoted amount again.
  const fees_minor = est_minor - sumBy(order.body.lines, (line) => line.est_minor);
  return books.put('prov.order', order.qzid, { ...order.body, supplier, est_minor, fees_minor, quote_reason: reason });
}
