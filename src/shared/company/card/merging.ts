/**
 * Puts changes on a card that has moved on since they were made. A change wins wherever the other side left the field
 * alone. Where both changed it, theirs stays and the person chooses.
 */
import { nowIso } from '../../clock';
import { unique } from '../../collections';
import { isOneOf, isRecord, type JsonRecord, record, textOrNull } from '../../values';
import { coalesce, FIRST_REGISTRATION, newTmpRef } from './changes';
import {
  baseKey,
  CARD_FIELDS,
  findItem,
  ITEM_FIELD_WORDS,
  itemKey,
  itemWords,
  labelOf,
  listOf,
  parseItemPath,
  primaryRegistration,
  sameValue,
  valueAt,
} from './paths';
import type { CardConflict, CardEdit, CardItem, CardOp, CompanyCard, ItemOp, SetOp } from './records';

/** What the service fills in by itself, or changes together with another item. */
const NOT_WRITTEN = ['country_id', 'is_default', 'is_primary', 'status'];
const WRITTEN_FIELDS = Object.keys(ITEM_FIELD_WORDS).filter((field) => !NOT_WRITTEN.includes(field));

interface Merge {
  base: JsonRecord;
  /** What each edit was made on, my own unsent changes included. */
  madeOn: readonly JsonRecord[];
  current: CompanyCard;
  conflict(found: Omit<CardConflict, 'at'>): void;
}

/** Whether my value still has to be sent. */
function keepsValue(merge: Merge, path: string, mine: unknown, theirs: unknown): boolean {
  const { base, madeOn, current, conflict } = merge;
  if (sameValue(mine, theirs)) return false;
  // What stands there may be my own earlier change, of which only the answer was lost.
  const knew = (known: JsonRecord) => Object.hasOwn(known, path) && sameValue(known[path], theirs);
  if (!Object.hasOwn(base, path) || [base, ...madeOn].some(knew)) return true;
  conflict({ path, label: labelOf(path, current), mine, theirs });
  return false;
}

/**
 * The bank details are sent whole, but an IBAN that another changed must outlast my note beside it. A conflict names only
 * the details that both changed.
 */
function mergeDetails({ base, madeOn, current, conflict }: Merge, op: SetOp): SetOp[] {
  const { path } = op;
  if (!Object.hasOwn(base, path)) return [op];
  const [mine, before, theirs] = [op.value, base[path], valueAt(current, path)].map(record);
  const [next, disputed]: [JsonRecord, string[]] = [{ ...theirs }, []];
  for (const key of unique([mine, theirs].flatMap((details) => Object.keys(details ?? {})))) {
    const [wanted, there] = [mine?.[key], theirs?.[key]];
    if (sameValue(wanted, there)) continue;
    if ([base, ...madeOn].some((known) => path in known && sameValue(record(known[path])[key], there))) {
      if (wanted == null) delete next[key];
      else next[key] = wanted;
    } else if (!sameValue(wanted, before?.[key])) {
      disputed.push(key);
    }
  }
  if (disputed.length > 0) {
    const side = (details?: JsonRecord) => Object.fromEntries(disputed.map((key) => [key, details?.[key] ?? null]));
    conflict({ path, label: labelOf(path, current), mine: side(mine), theirs: side(theirs) });
  }
  return sameValue(next, theirs) ? [] : [{ ...op, value: Object.keys(next).length > 0 ? next : null }];
}

function keepsRemoval({ base, current, conflict }: Merge, path: string, theirs: JsonRecord): boolean {
  const { locked: _locked, ...asItWas } = record(base[path]);
  if (Object.entries(asItWas).every(([field, value]) => sameValue(value, theirs[field]))) return true;
  conflict({ path, label: `${labelOf(path, current)} — removed here, changed elsewhere`, mine: null, theirs });
  return false;
}

/** The item of the card that a new one has become. */
export function arrivedItem(card: CompanyCard, { list, fields }: ItemOp): CardItem | null {
  const isIt = (item: JsonRecord) => WRITTEN_FIELDS.every((field) => sameValue(item[field], fields[field]));
  return listOf(card, list).find(isIt) ?? null;
}

/** The refs that new items have got, by the temporary ones. What was sent is some run of the edits from the oldest on. */
function arrivedRefs(edits: readonly CardEdit[], card: CompanyCard): Map<string, string> {
  const refs = new Map<string, string>();
  for (const [index] of edits.entries()) {
    for (const op of coalesce(edits.slice(0, index + 1)).ops) {
      if (op.kind !== 'item' || !op.tmp) continue;
      const item = arrivedItem(card, op);
      if (item) refs.set(op.tmp, item.ref);
    }
  }
  return refs;
}

/**
 * When the answer about a new item was lost, and the item then changed again, the changes go to what it has become. It
 * would be made a second time otherwise.
 */
export function withArrivedItems(edits: readonly CardEdit[], card: CompanyCard): CardEdit[] {
  const refs = arrivedRefs(edits, card);
  const primary = primaryRegistration(card)?.ref;
  const refOf = ({ ref, tmp }: ItemOp) => (ref === FIRST_REGISTRATION ? primary : refs.get(ref ?? tmp ?? ''));
  return edits.map((edit) => {
    const base = { ...edit.base };
    const ops = edit.ops.map((op) => {
      const ref = op.kind === 'item' && refOf(op);
      if (!ref) return op;
      for (const field of Object.keys(op.fields)) {
        const known = op.ref && base[baseKey(op.list, op.ref, field)];
        if (known !== undefined) base[baseKey(op.list, ref, field)] = known;
      }
      return { ...op, ref, tmp: undefined };
    });
    return { ops, base };
  });
}

function mergeItem(merge: Merge, op: ItemOp): ItemOp[] {
  const { list, ref } = op;
  // It may have been taken and only the answer lost. Sent again, it would stand there twice.
  if (!ref) return arrivedItem(merge.current, op) ? [] : [op];
  const path = itemKey(list, ref);
  const theirs = findItem(merge.current, list, ref);
  if (op.delete) return theirs && keepsRemoval(merge, path, theirs) ? [op] : [];
  const changes = Object.entries(op.fields);
  if (!theirs) {
    const known = changes.map(([field, mine]) => [field, merge.base[baseKey(list, ref, field)] ?? mine]);
    const label = `${itemWords(list, Object.fromEntries(known))} — removed elsewhere`;
    merge.conflict({ path, label, mine: op.fields, theirs: null });
    return [];
  }
  const kept = changes.filter(([field, mine]) =>
    keepsValue(merge, baseKey(list, ref, field), mine, theirs[field] ?? null),
  );
  return kept.length > 0 ? [{ ...op, fields: Object.fromEntries(kept) }] : [];
}

export function mergeOnConflict(
  ops: readonly CardOp[],
  base: JsonRecord,
  current: CompanyCard,
  madeOn: readonly JsonRecord[] = [],
): { ops: CardOp[]; conflicts: CardConflict[] } {
  const at = nowIso();
  const conflicts: CardConflict[] = [];
  const merge: Merge = { base, madeOn, current, conflict: (found) => conflicts.push({ ...found, at }) };
  const kept = ops.flatMap((op): CardOp[] => {
    if (op.kind === 'item') return mergeItem(merge, op);
    if (op.path === 'bank.details') return mergeDetails(merge, op);
    return keepsValue(merge, op.path, op.value, valueAt(current, op.path)) ? [op] : [];
  });
  return structuredClone({ ops: kept, conflicts });
}

/** The op that puts mine back on the card. An item that was removed elsewhere is made again, and gets a new ref. */
export function opForConflict({ path, mine }: CardConflict, card: CompanyCard): CardOp | null {
  const place = parseItemPath(path);
  if (!place) {
    const value = isRecord(mine) ? { ...record(valueAt(card, path)), ...mine } : textOrNull(mine);
    return isOneOf(path, CARD_FIELDS) ? { kind: 'set', path, value } : null;
  }
  const { list, ref, field } = place;
  if (field) return { kind: 'item', list, ref, fields: { [field]: mine } };
  if (isRecord(mine)) return { kind: 'item', list, ref: null, tmp: newTmpRef(), fields: mine };
  return { kind: 'item', list, ref, fields: {}, delete: true };
}
