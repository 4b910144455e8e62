/** What lies where, and what it is worth at the last price paid. */
import { valueMilli } from '#shared/budget/rules/advance-and-stock';
import { getOrCreate, sumBy } from '#shared/collections';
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

export interface StockQuery {
  location?: string | null;
  dept?: string | null;
}

/** By item: the price at which it was last received, or else the catalogue's. */
export function lastPrices({ items, orders }: RecordData): Map<string, number> {
  const prices = new Map<string, number>();
  for (const { qzid, body } of items) if (isPresent(body.last_price?.minor)) prices.set(qzid, body.last_price.minor);
  for (const { body } of orders) {
    for (const { item, received_milli, price_minor } of body.lines) {
      if (item && received_milli && price_minor && price_minor > 0) prices.set(item, price_minor);
    }
  }
  return prices;
}

export function latest(times: readonly (string | null | undefined)[]): string | null {
  return times.reduce<string | null>((last, time) => (time && (!last || time > last) ? time : last), null);
}

/** One row for each item and place that a move has named. A count from before the first move did not count it. */
export function stockOf(data: StockData, prices = lastPrices(data)): StockRow[] {
  const held = new Map<string, Map<string, { milli: number; since: string }>>();
  for (const { item, from, to, qty_milli, at } of data.moves) {
    const places = getOrCreate(held, item, () => new Map());
    const opened = () => ({ milli: 0, since: at ?? '' });
    if (to) getOrCreate(places, to, opened).milli += qty_milli;
    if (from) getOrCreate(places, from, opened).milli -= qty_milli;
  }
  const countsByPlace = Map.groupBy(data.counts, ({ body }) => body.location);
  const counted = new Map(
    [...countsByPlace].map(([place, counts]) => [place, latest(counts.map(({ body }) => body.at))]),
  );
  return [...held].flatMap(([item, places]) =>
    [...places].map(([location, { milli, since }]) => {
      const countedAt = counted.get(location);
      return {
        item,
        location,
        on_hand_milli: milli,
        value_minor: valueMilli(milli, prices.get(item) ?? 0),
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
        return { item, name, unit, on_hand_milli, value_minor, last_price_minor: prices.get(item) ?? null };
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
