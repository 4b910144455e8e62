import { integerOrNull } from '#shared/values';

/** A page of a list that is read by cursor. The cursor is null on the last one. */
export function pageOf<Item>(items: Item[], cursor: string | undefined, size: number) {
  const start = integerOrNull(cursor) ?? 0;
  return { items: items.slice(start, start + size), cursor: start + size < items.length ? String(start + size) : null };
}
