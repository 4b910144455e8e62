/** What lies where, and what it is worth at the last price paid. */
import { valueMilli } from '#shared/budget/rules/advance-and-stock';
import { getOrCreate, sumBy } from '#shared/collections';
import { currencyOf } from '#shared/provisioning/order/rules';
import type { StockMoveBody } from '#shared/provisioning/records';
import { compareText } from '#shared/text';
import { isPresent } from '#shared/values';
import type { RecordData, StockData } from '../data-set';

export interface StockRow {
  item: string;
  location: string;
  on_hand_milli: number;
  value_minor: number;
  last_counted_at: string | null;
}

/** What the moves have left of an item at a place, and when it first moved there. */
interface Holding {
  milli: number;
  since: string;
}

/** By item and place. */
export type Holdings = Map<string, Map<string, Holding>>;

/** Of one unit. */
export interface Price {
  minor: number;
  currency: string;
}

export interface StockQuery {
  location?: string | null;
  dept?: string | null;
}

/** By item: the price at which it was last received, or else the catalogue's. */
export function lastPrices({ items, orders }: RecordData): Map<string, Price> {
  const prices = new Map<string, Price>();
  for (const { qzid, body } of items) {
    const { last_price: own } = body;
    if (isPresent(own?.minor)) prices.set(qzid, { minor: own.minor, currency: currencyOf(own) });
  }
  for (const { body } of orders) {
    const currency = currencyOf(body);
    for (const { item, received_milli, price_minor } of body.lines) {
      if (item && received_milli && price_minor && price_minor > 0) prices.set(item, { minor: price_minor, currency });
    }
  }
  return prices;
}

/** In the plan's currency. Without a price, or a rate for it, it counts as nothing. */
function worthInPlan({ toPlan, today }: RecordData, milli: number, price: Price | undefined): number {
  if (!price) return 0;
  const [minor = 0] = toPlan(valueMilli(milli, price.minor), price.currency, today) ?? [];
  return minor;
}

export function latest(times: readonly (string | null | undefined)[]): string | null {
  return times.reduce<string | null>((last, time) => (time && (!last || time > last) ? time : last), null);
}

/** Counts a move in. The earliest comes first. */
export function takeMove(held: Holdings, { item, from, to, qty_milli, at }: StockMoveBody): void {
  const places = getOrCreate(held, item, () => new Map<string, Holding>());
  if (to) getOrCreate(places, to, () => ({ milli: 0, since: at ?? '' })).milli += qty_milli;
  if (from) getOrCreate(places, from, () => ({ milli: 0, since: at ?? '' })).milli -= qty_milli;
}

/** One row for each item and place that a move has named. A count from before the first move did not count it. */
export function stockOf(data: StockData, prices = lastPrices(data)): StockRow[] {
  const countsByPlace = Map.groupBy(data.counts, ({ body }) => body.location);
  const counted = new Map(
    [...countsByPlace].map(([place, counts]) => [place, latest(counts.map(({ body }) => body.at))]),
  );
  return [...data.held].flatMap(([item, places]) =>
    [...places].map(([location, { milli, since }]) => {
      const countedAt = counted.get(location);
      return {
        item,
        location,
        on_hand_milli: milli,
        value_minor: worthInPlan(data, milli, prices.get(item)),
        last_counted_at: countedAt && countedAt > since ? countedAt : null,
      };
    }),
  );
}

/** Null for an item that has never moved, which is not the same as none left. */
export function onHandOf(rows: readonly StockRow[] | undefined): number | null {
  return rows?.length ? sumBy(rows, (row) => row.on_hand_milli) : null;
}

export function stock(data: StockData, query: StockQuery = {}) {
  const prices = lastPrices(data);
  const byPlace = Map.groupBy(stockOf(data, prices), ({ location }) => location);
  const asked = data.locations.filter(
    ({ qzid, body }) => (!query.location || qzid === query.location) && (!query.dept || body.dept === query.dept),
  );
  const places = asked.map(({ qzid, body }) => {
    const rows = (byPlace.get(qzid) ?? []).filter(({ item }) => data.item(item));
    const listed = rows
      .filter((row) => row.on_hand_milli !== 0 || row.last_counted_at)
      .map(({ item, on_hand_milli, value_minor }) => {
        const { name = '', unit = null } = data.item(item)?.body ?? {};
        return { item, name, unit, on_hand_milli, value_minor, last_price_minor: prices.get(item)?.minor ?? null };
      });
    return {
      location: qzid,
      name: body.name,
      type: body.type ?? null,
      dept: body.dept ?? null,
      bonded: body.bonded === true,
      count: body.count ?? null,
      last_counted_at: latest(rows.map((row) => row.last_counted_at)),
      items: listed.sort((a, b) => compareText(a.name, b.name)),
      value_minor: sumBy(rows, (row) => row.value_minor),
    };
  });
  return { places, value_minor: sumBy(places, (place) => place.value_minor), currency: data.currency };
}
