/** The places on board, each with what it holds and when it is counted. */
import { indexBy, sumBy } from '#shared/collections';
import type { StockData } from '../data-set';
import { counts } from './counts';
import { stock } from './levels';

/**
 * The counts view decides which places appear, and stock is matched to them by location. A place
 * without a stock entry shows 0 items and a value of 0. `items` is the number of items listed
 * there, not their quantity.
 */
export function places(data: StockData) {
  const held = indexBy(stock(data).places, ({ location }) => location);
  const rows = counts(data).places.map(({ location, name, dept, every, blind, last, next_on, due }) => ({
    location,
    name,
    dept,
    bonded: data.place(location)?.body.bonded === true,
    every,
    blind,
    items: held.get(location)?.items.length ?? 0,
    value_minor: held.get(location)?.value_minor ?? 0,
    last: last && { at: last.at, kind: last.kind },
    next_on,
    due,
  }));
  // Summed from the rows above, so the total always agrees with the places shown.
  return {
    places: rows,
    value_minor: sumBy(rows, (row) => row.value_minor),
    currency: data.currency,
    due_today: rows.filter((row) => row.due).length,
  };
}
