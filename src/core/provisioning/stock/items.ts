/** The catalogue with what each item needs, and what to order again. */
import { mapInSteps, promptly } from '#core/base/steps';
import type { Row } from '#shared/budget/plan/records';
import { stockSuggest } from '#shared/budget/rules/advance-and-stock';
import { dec } from '#shared/budget/words/formats';
import { getOrCreate, sumBy } from '#shared/collections';
import { currencyOf } from '#shared/provisioning/order/rules';
import { ON_ORDER } from '#shared/provisioning/order/states';
import type { ItemBody } from '#shared/provisioning/records';
import { pw } from '#shared/provisioning/words/fill';
import { type AttentionCode, type AttentionFacts, attentionWords } from '#shared/provisioning/words/sentences';
import { localDay } from '#shared/provisioning/zoned-time';
import { compareText, folded } from '#shared/text';
import { isKeyOf, isOneOf, isPresent } from '#shared/values';
import type { RecordData, StockData } from '../data-set';
import { lastPrices, onHandOf, type Price, type StockQuery, type StockRow, stockOf } from './levels';

/**
 * Joins each catalogue item with its stock rows, last price and open orders into one view, and
 * derives from that what is short and how much to order. The list is built first and then
 * filtered, as the filters read the finished attention codes. The order suggestions reuse that
 * same list with the attention filter and split it into items to order and items that open orders
 * already cover. Quantities are in thousandths throughout, and an unknown stock stays null rather
 * than zero.
 */
const ITEMS_PER_STEP = 100;
/** Nothing more comes of a line in one of these. */
const ENDED = ['short', 'substituted', 'damaged', 'refused', 'not_ordered'];

export interface ItemQuery {
  dept?: string | null;
  cat?: string | null;
  /** A part of the name. */
  q?: string | null;
  /** Names of filters, with commas between them. An item that any of them takes is listed. */
  filter?: string | null;
}

export interface OnOrder {
  order: string;
  number: string | null;
  state: string;
  eta: string | null;
  qty_milli: number;
}

export type ItemView = ReturnType<typeof itemView>;

/**
 * The keys are the names a query may give. Here attention means short of stock, so an item whose
 * codes are merely critical or no_count is not taken by it.
 */
const FILTERS = {
  attention: (view: ItemView) => shortageOf(view) !== null,
  high_value: (view: ItemView) => view.high_value,
  critical: (view: ItemView) => view.critical,
  untracked: (view: ItemView) => view.on_hand_milli === null,
};

/**
 * needsOf gives an item at most one of these two codes, so the order of the search does not
 * matter.
 */
export function shortageOf({ attention }: { attention: readonly AttentionCode[] }): 'below_min' | 'below_par' | null {
  return attention.find((code) => code === 'below_min' || code === 'below_par') ?? null;
}

/** By item, the orders that still bring some. Once its day has passed, nobody knows when one arrives. */
function onOrderOf({ orders, today, tz }: RecordData): Map<string, OnOrder[]> {
  const coming = new Map<string, OnOrder[]>();
  for (const { qzid, body } of orders.filter((order) => isOneOf(order.body.state, ON_ORDER))) {
    const told = body.intl?.eta ?? body.deliver?.from;
    // A passed day clears the eta but keeps the order, so its quantity still counts as coming.
    const eta = told && localDay(told, tz) >= today ? told : null;
    const order = { order: qzid, number: body.number ?? null, state: body.state, eta };
    for (const { item, qty_milli, received_milli, status } of body.lines) {
      // 5000 ordered with 2000 received leaves 3000 open. A line received in full or beyond is
      // skipped below, so it can't lower the sum on order.
      const open = qty_milli - (received_milli ?? 0);
      if (!item || open <= 0 || isOneOf(status, ENDED)) continue;
      getOrCreate(coming, item, () => []).push({ ...order, qty_milli: open });
    }
  }
  return coming;
}

/**
 * A pack without a size counts as one unit, 1000. The result is held between 1 and the largest
 * safe integer, so a size of 0 gives 1 and the pack is never zero.
 */
function packMilli({ pack }: ItemBody): number {
  return Math.min(Number.MAX_SAFE_INTEGER, Math.max(1, Math.round(1000 * (pack?.size ?? 1))));
}

function namesOf({ names }: ItemBody): Record<string, string> | null {
  const given = Object.entries(names ?? {}).flatMap(([language, name]) =>
    typeof name === 'string' && name.trim() ? [[language, name] as const] : [],
  );
  // Sorting by language makes the result independent of the order in which the names were stored.
  // Null stands for no usable name at all.
  return given.length > 0 ? Object.fromEntries(given.sort(([a], [b]) => compareText(a, b))) : null;
}

function named(row: Row<{ name: string }> | null) {
  return row && { qzid: row.qzid, name: row.body.name };
}

/** The catalogue's day and supplier go with its own price, not with one that an order brought since. */
function lastPriceOf({ last_price: own }: ItemBody, price: Price | undefined) {
  if (!price) return null;
  // Amount and currency must both match. With 1250 in the catalogue and 1300 from a later order,
  // the catalogue's day and supplier are left out.
  const told = own && own.minor === price.minor && currencyOf(own) === price.currency ? own : null;
  return {
    ...price,
    ...(told?.on && { on: told.on }),
    ...(told?.supplier && { supplier: told.supplier }),
  };
}

/** As it is shown, and as its form is opened with it. */
export function parShown({ par }: ItemBody) {
  // The minimum decides whether there is a par at all: a maximum alone gives null, while a minimum
  // alone gets a maximum of 0.
  return isPresent(par?.min_milli) ? { ...par, min_milli: par.min_milli, max_milli: par.max_milli ?? 0 } : null;
}

/**
 * An item is short only when it has a par, its stock is known and that stock is strictly below the
 * minimum; exactly at the minimum is enough. What is on order doesn't change that, it only lowers
 * the suggestion.
 */
function needsOf(item: ItemBody, onHand: number | null, onOrder: number) {
  const par = parShown(item);
  const reorder =
    par && onHand !== null && onHand < par.min_milli
      ? stockSuggest({
          on_hand_milli: onHand,
          par_min_milli: par.min_milli,
          par_max_milli: par.max_milli,
          on_order_milli: onOrder,
          pack_milli: packMilli(item),
        })
      : null;
  const codes: AttentionCode[] = [];
  // The code depends on whether the item is critical, not on how far the stock has fallen: both
  // are measured against the minimum.
  if (reorder) codes.push(item.critical ? 'below_min' : 'below_par');
  if (item.critical) codes.push('critical');
  if (item.high_value) codes.push('high_value');
  // An unknown stock hides a missing par, so an item never carries both codes.
  if (onHand === null) codes.push('no_count');
  else if (!par) codes.push('no_par');
  if (onOrder > 0) codes.push('on_order');
  // A suggestion of zero becomes null while the shortage code stays. That pair is how suggest
  // recognises an item already covered by orders.
  return { par, codes, suggest: reorder && reorder.suggest_milli > 0 ? reorder : null };
}

function itemView(data: RecordData, { qzid, body }: Row<ItemBody>, rows: StockRow[], coming: OnOrder[], price?: Price) {
  const onHand = onHandOf(rows);
  const onOrder = sumBy(coming, (order) => order.qty_milli);
  const { par, codes, suggest } = needsOf(body, onHand, onOrder);
  const home = data.place(body.location);
  const unit = body.unit ?? null;
  // The facts for the sentence name just the first open order, while on_order_milli in the view
  // sums them all.
  const facts: AttentionFacts = {
    codes,
    every: home?.body.count ? (home.body.count.every ?? 'none') : null,
    place: home?.body.name ?? null,
    fits: body.fits ?? [],
    bin: body.bin || null,
    tenths: body.tenths ?? false,
    suggest: suggest && { qty_milli: suggest.suggest_milli, unit, packs: suggest.packs, pack_milli: packMilli(body) },
    on_order: coming[0] ? { number: coming[0].number ?? '', eta: coming[0].eta } : null,
  };
  return {
    item: qzid,
    master: body.master ?? null,
    name: body.name,
    names: namesOf(body),
    dept: body.dept ?? null,
    cat: body.cat ?? null,
    unit,
    pack: body.pack ?? null,
    location: named(home),
    bin: facts.bin,
    on_hand_milli: onHand,
    par,
    last_price: lastPriceOf(body, price),
    supplier: named(data.supplier(body.supplier)),
    high_value: body.high_value ?? false,
    critical: body.critical ?? false,
    allergens: body.allergens ?? [],
    tenths: facts.tenths,
    on_order_milli: onOrder,
    on_order: coming,
    suggest,
    counted: rows.some((row) => row.last_counted_at),
    attention: codes,
    attention_facts: facts,
    words: attentionWords(facts, data.tz),
    budget_head: body.budget_head ?? null,
    lead_days: body.lead_days ?? null,
    part: body.part ?? null,
  };
}

export async function items(data: StockData, { dept, cat, q, filter }: ItemQuery = {}) {
  // The same prices value the stock rows and fill the last price of each view, so both rest on one
  // reading.
  const prices = lastPrices(data);
  const rows = stockOf(data, prices);
  const rowsOf = Map.groupBy(rows, ({ item }) => item);
  const coming = onOrderOf(data);
  // Query and name are folded alike before they are compared, and a search of blanks matches
  // everything.
  const search = folded(q ?? '').trim();
  const asked = data.items.filter(
    ({ body }) =>
      (!dept || body.dept === dept) && (!cat || body.cat === cat) && (!search || folded(body.name).includes(search)),
  );
  const views = await promptly(
    mapInSteps(asked, ITEMS_PER_STEP, (item) =>
      itemView(data, item, rowsOf.get(item.qzid) ?? [], coming.get(item.qzid) ?? [], prices.get(item.qzid)),
    ),
  );
  // Blank names drop out, so "critical, ,untracked" gives two filters and "," gives none, which
  // lists everything.
  const filters = (filter ?? '').split(',').flatMap((name) => name.trim() || []);
  // An unknown name takes no item. If it is the only filter, the list is empty rather than
  // complete.
  const listed = views.filter(
    (view) => filters.length === 0 || filters.some((name) => isKeyOf(name, FILTERS) && FILTERS[name](view)),
  );
  // Only items and count follow the filters. The stock value sums every stock row and "of" counts
  // the whole catalogue, whatever was asked.
  return {
    items: listed,
    count: listed.length,
    of: data.items.length,
    filter: filters,
    stock_value_minor: sumBy(rows, (row) => row.value_minor),
    currency: data.currency,
  };
}

function suggestion(view: ItemView, reorder: NonNullable<ItemView['suggest']>) {
  const { item, name, unit, on_hand_milli, par, on_order_milli, pack, supplier } = view;
  const why = shortageOf(view);
  const [max, onHand] = [par?.max_milli ?? 0, on_hand_milli ?? 0];
  // This need explains the suggestion in words; the quantity to order comes from reorder. With a
  // maximum of 12000, 2000 on hand and 4000 on order it is 6000, and it can't fall below zero.
  const need = Math.max(0, max - onHand - on_order_milli);
  const facts = { max: dec(max), on_hand: dec(onHand), on_order: dec(on_order_milli), need: dec(need) };
  return {
    item,
    name,
    unit,
    on_hand_milli,
    par,
    on_order_milli,
    ...reorder,
    pack,
    why,
    words: why && pw(`suggest.why_${why}`, facts),
    last_price_minor: view.last_price?.minor ?? null,
    supplier,
  };
}

/** `covered` are short too, but what is on order already fills them up. */
export async function suggest(data: StockData, { dept, location }: StockQuery = {}) {
  const needy = await items(data, { dept, filter: 'attention' });
  // The place compared is the item's home in the catalogue, not the places where its stock lies.
  const short = needy.items.filter((view) => !location || view.location?.qzid === location);
  // Each short item lands in exactly one of the two lists, depending on whether it has a
  // suggestion.
  const suggestions = short.flatMap((view) => (view.suggest ? [suggestion(view, view.suggest)] : []));
  const covered = short
    .filter((view) => !view.suggest)
    .map((view) => {
      const { item, name, unit, on_order } = view;
      return { item, name, unit, on_order, why: shortageOf(view), words: pw('suggest.not_again') };
    });
  return { suggestions, covered, words: pw('suggest.title', { n: suggestions.length }) };
}
