/**
 * Joins what two people made of one row, field by field, so that neither's work is lost. Pure: it reads and writes nothing.
 *
 *     const { row, wished, lost } = joinRows({ seen, mine, theirs }, RULES);
 *
 * `seen` is the last state that both sides had: for the log `sync_objects.state`, for the vault `vault_shadow.state`, for
 * a form the row that it was opened with. `theirs` is what the others have by now. Null is a row that does not exist.
 *
 * - What one side changed is taken from that side. Where both changed a field, theirs stands and `lost` tells of mine.
 *   A row that one side deleted and the other edited stays.
 * - `row` is what both sides must hold afterwards: write it here, and share it unless it is `theirs` itself.
 * - `wished` is `row` with the lost changes in it. If something was lost, hand both to `tellLost` (`lost-changes.ts`), and
 *   Sync tells the person. To send it again is `joinRows({ seen: stands, mine: wished, theirs: current }, RULES).wished`,
 *   which changes nothing but what was lost.
 */
import { indexBy, unique } from '#shared/collections';
import { stableStringify } from '#shared/stable-json';
import { isPresent, isRecord, type JsonRecord, records, text } from '#shared/values';

/** They hold for inner rows too. */
export interface JoinRules {
  /** Fields that only make sense together, such as an IBAN and its BIC. All of a group come from one side. */
  together?: readonly (readonly string[])[];
  /** Fields that hold a row, which is joined in the same way. Any other value is taken whole. */
  inner?: readonly string[];
  /** Lists of rows, each with the field that tells its items apart. They are joined item by item. */
  lists?: Readonly<Record<string, string>>;
  /** Those of the lists whose order is somebody's choice too. */
  ordered?: readonly string[];
  /** What a field holds before anybody has filled it in, which is as good as none. */
  blanks?: Readonly<JsonRecord>;
  /** What only tells of a change, such as who made it and when. It is joined too, but nobody is told of it. */
  stamps?: readonly string[];
  /** To delete the row is a choice like any other, and can lose or stand like one. Elsewhere an edit undoes a deletion. */
  emptiable?: true;
}

export type Row = JsonRecord | null;

export interface Versions {
  seen: Row;
  mine: Row;
  theirs: Row;
}

export interface LostField {
  /** The field, after the inner row or the list and item that it is in. Empty where the whole row was deleted. */
  path: string[];
  stands: unknown;
  wished: unknown;
}

export interface JoinedRow {
  row: Row;
  wished: Row;
  lost: LostField[];
}

/** Whose value stands where both sides changed it. */
type First = 'mine' | 'theirs';

interface Values {
  seen: unknown;
  mine: unknown;
  theirs: unknown;
}

/** A field without a value is as good as none, and so is an empty list or an inner row without any: a form opens all alike. */
function isNone(value: unknown): boolean {
  if (Array.isArray(value)) return value.length === 0;
  return !isPresent(value) || (isRecord(value) && Object.values(value).every(isNone));
}

function isSame(one: unknown, other: unknown): boolean {
  return (isNone(one) && isNone(other)) || stableStringify(one ?? null) === stableStringify(other ?? null);
}

/** The fields of the rows, each with those that it belongs to. */
function groupsOf(rows: readonly JsonRecord[], { together = [] }: JoinRules): string[][] {
  const fields = unique(rows.flatMap((row) => Object.keys(row)));
  const groups = unique(fields.map((field) => together.find((group) => group.includes(field)) ?? field));
  return groups.map((group) => (typeof group === 'string' ? [group] : [...group]));
}

/** A list's items by what tells them apart; null where that does not. */
function itemsOf(value: unknown, key: string): Map<string, JsonRecord> | null {
  const items = records(value);
  const byKey = indexBy(items, (item) => text(item[key]));
  const isKeyed =
    byKey.size === items.length && !byKey.has('') && (!Array.isArray(value) || items.length === value.length);
  return isKeyed ? byKey : null;
}

type Items = ReadonlyMap<string, JsonRecord>;

/** Whether the items that both lists hold stand in another order. */
function isReordered(list: Items, before: Items): boolean {
  const kept = [...list.keys()].filter((name) => before.has(name));
  return !isSame(
    kept,
    [...before.keys()].filter((name) => list.has(name)),
  );
}

/** Null where a list has to be taken whole. */
function joinLists(field: string, { seen, mine, theirs }: Values, rules: JoinRules, first: First): JsonRecord[] | null {
  const key = rules.lists?.[field];
  if (key === undefined) return null;
  const [before, ours, others] = [itemsOf(seen, key), itemsOf(mine, key), itemsOf(theirs, key)];
  if (!before || !ours || !others) return null;
  const isOurOrder =
    rules.ordered?.includes(field) && isReordered(ours, before) && (first === 'mine' || !isReordered(others, before));
  const leading = isOurOrder ? ours : others;
  return unique([...leading.keys(), ...others.keys(), ...ours.keys()])
    .map((name) => ({ seen: before.get(name) ?? null, mine: ours.get(name) ?? null, theirs: others.get(name) ?? null }))
    .map((item) => joinSides(item, rules, first))
    .filter(isPresent);
}

/** For a field that both sides changed. */
function joinValues(field: string, values: Values, rules: JoinRules, first: First): unknown {
  const { seen, mine, theirs } = values;
  const list = joinLists(field, values, rules, first);
  if (list) return list;
  if (rules.inner?.includes(field) && isRecord(mine) && isRecord(theirs)) {
    return joinSides({ seen: isRecord(seen) ? seen : null, mine, theirs }, rules, first);
  }
  return values[first];
}

function joinFields(seen: Row, mine: JsonRecord, theirs: JsonRecord, rules: JoinRules, first: First): JsonRecord {
  const joined: JsonRecord = { ...theirs };
  const filledIn = (side: Row, field: string) => (side?.[field] === rules.blanks?.[field] ? null : side?.[field]);
  for (const group of groupsOf([mine, theirs], rules)) {
    const isChanged = (side: JsonRecord) =>
      group.some((field) => !isSame(filledIn(seen, field), filledIn(side, field)));
    if (!isChanged(mine)) continue;
    const isContested = isChanged(theirs);
    for (const field of group) {
      const values = { seen: seen?.[field], mine: mine[field], theirs: theirs[field] };
      joined[field] = isContested ? joinValues(field, values, rules, first) : values.mine;
    }
  }
  return joined;
}

function joinSides(versions: Versions, rules: JoinRules, first: First): Row {
  const { seen, mine, theirs } = versions;
  if (differences(seen, mine, rules).length === 0) return theirs;
  if (differences(seen, theirs, rules).length === 0) return mine;
  if (!mine || !theirs) return first === 'mine' ? mine : rules.emptiable ? theirs : (theirs ?? mine);
  const joined = joinFields(seen, mine, theirs, rules, first);
  return differences(theirs, joined, rules).length === 0 ? theirs : joined;
}

function differencesOfField(field: string, stands: unknown, wished: unknown, rules: JoinRules): LostField[] {
  if (isSame(stands, wished)) return [];
  const key = rules.lists?.[field];
  const [items, others] = key === undefined ? [] : [itemsOf(stands, key), itemsOf(wished, key)];
  if (items && others) {
    const changes = unique([...items.keys(), ...others.keys()]).flatMap((name) =>
      differences(items.get(name) ?? null, others.get(name) ?? null, rules, [field, name]),
    );
    const isMoved = rules.ordered?.includes(field) && isReordered(others, items);
    return isMoved ? [...changes, { path: [field], stands, wished }] : changes;
  }
  if (rules.inner?.includes(field) && isRecord(stands) && isRecord(wished)) {
    return differences(stands, wished, rules, [field]);
  }
  return [{ path: [field], stands, wished }];
}

/** What would change if `wished` took the place of `stands`. */
export function differences(stands: Row, wished: Row, rules: JoinRules = {}, within: string[] = []): LostField[] {
  if (!stands && !wished) return [];
  if (!stands || !wished) return [{ path: within, stands, wished }];
  const fields = unique([...Object.keys(stands), ...Object.keys(wished)]);
  return fields
    .filter((field) => !rules.stamps?.includes(field))
    .flatMap((field) => differencesOfField(field, stands[field], wished[field], rules))
    .map((change) => ({ ...change, path: [...within, ...change.path] }));
}

export function joinRows(versions: Versions, rules: JoinRules = {}): JoinedRow {
  const row = joinSides(versions, rules, 'theirs');
  const wished = joinSides(versions, rules, 'mine');
  return { row, wished, lost: differences(row, wished, rules) };
}
