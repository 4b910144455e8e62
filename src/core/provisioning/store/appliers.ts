/** Stores what the log and the service's answers bring. A record that lacks what names it is passed over. */
import { log } from '#core/base/log';
import type { LogEntry } from '#core/network/entry';
import { primaryOf } from '#core/store/companies';
import { errorText } from '#shared/errors';
import { type JsonRecord, record } from '#shared/values';
import { hasDeleted, keep, type ProvType, tombstone, upsert } from './tables';

type Entry = Pick<LogEntry, 'object' | 'op' | 'rev' | 'at' | 'actor'>;
/**
 * A tuple, so that each applier can hand its arguments on to `apply` unchanged.
 */
type Given = [primary: number, entry: Entry, body: JsonRecord | null];

/**
 * A deletion skips the revision check and does nothing for types that cannot be deleted. Anything
 * else needs a whole body and a revision no lower than the stored one: over a stored 7, a 6 is
 * passed over and another 7 replaces it. For types written once, `upsert` still leaves the
 * existing row alone.
 */
function apply(type: ProvType, [primary, entry, body]: Given, isWhole: (body: JsonRecord) => boolean): void {
  const { object, op, rev, at } = entry;
  if (op === 'delete') {
    if (hasDeleted(type)) tombstone(type, primary, object, rev, at);
  } else if (body && isWhole(body) && keep(type, object, rev)) {
    upsert(type, primary, object, rev, body);
  }
}

function isNamed({ name }: JsonRecord): boolean {
  return typeof name === 'string';
}

/**
 * An empty list of lines is enough. Both the log's orders and the service's answers must pass
 * this.
 */
function isOrder({ state, lines }: JsonRecord): boolean {
  return typeof state === 'string' && Array.isArray(lines);
}

export function applyItem(...given: Given): void {
  apply('prov.item', given, isNamed);
}

export function applyLocation(...given: Given): void {
  apply('prov.location', given, isNamed);
}

export function applySupplier(...given: Given): void {
  apply('prov.supplier', given, isNamed);
}

export function applyOrder(...given: Given): void {
  apply('prov.order', given, isOrder);
}

/**
 * Any body will do, as the table's columns have fallbacks: no order becomes null and no state
 * becomes "requested".
 */
export function applyQuote(...given: Given): void {
  apply('prov.quote', given, () => true);
}

export function applyReceipt(...given: Given): void {
  apply('prov.receipt', given, ({ order }) => typeof order === 'string');
}

/**
 * Quantities are whole thousandths, so 1.5 is refused, as is a missing quantity.
 */
export function applyStockMove(...given: Given): void {
  apply('prov.move', given, ({ item, qty_milli }) => typeof item === 'string' && Number.isSafeInteger(qty_milli));
}

/** A count that names nobody was made by whoever signed its entry. */
export function applyCount(...[primary, entry, body]: Given): void {
  // "qz:person:ana" gives "ana"; an actor of another form, or none, gives an empty text.
  const signer = /^qz:person:(.+)/.exec(entry.actor ?? '')?.[1] ?? '';
  // An empty `by` is filled in like a missing one. A null body stays null, so `apply` stores
  // nothing.
  const signed = body && { ...body, by: body.by || signer };
  apply('prov.count', [primary, entry, signed], ({ location }) => typeof location === 'string');
}

/** Stores an order that the service answered, ahead of its entry in the log. Answers whether it did. */
export function applyAnswer(mcId: number, order: unknown): boolean {
  // The id and revision have columns of their own and are kept out of the stored body.
  const { qzid, rev, ...body } = record(order);
  if (typeof qzid !== 'string' || !qzid || typeof rev !== 'number' || !Number.isSafeInteger(rev)) return false;
  // A failure while storing is logged and answered with false, so the caller does not have to
  // catch it.
  try {
    if (!isOrder(body) || !keep('prov.order', qzid, rev)) return false;
    upsert('prov.order', primaryOf(mcId), qzid, rev, body);
    return true;
  } catch (error) {
    log.warn(`[prov] mc=${mcId}: an answered order was not stored — ${errorText(error, 120)}`);
    return false;
  }
}
