/** Changes of a card: applying them, folding them into one, and the form in which they are sent. */
import { now } from '../../clock';
import { isRecord, type JsonRecord, oneOf, record, textOrNull } from '../../values';
import { baseKey, cleanValue, findItem, itemKey, listOf, primaryRegistration, splitPath, valueAt } from './paths';
import { cardOf } from './reading';
import { CARD_LISTS, type CardEdit, type CardOp, type CompanyCard, type ItemOp, type SetOp } from './records';

const TMP_REF = /^new-[0-9a-z]+-\d+$/;
const FIELD_PATH = /^(identity|contact|addresses|tax|bank)\.[a-z]\w*$/;

/** The single tax fields are those of the primary registration, under these names. */
const REGISTRATION_FIELDS = new Map([
  ['tax.vat_number', 'vat_number'],
  ['tax.tax_number', 'tax_number'],
  ['tax.tax_country', 'country'],
]);

/** Names the registration that those fields make where there is none, the same each time that the queue is applied. */
export const FIRST_REGISTRATION = 'new-tax-0';

/** The mark that only one item of the list carries. */
const SOLE_MARKS = { 'addresses.list': 'is_default', 'tax.registrations': 'is_primary', documents: null };

let tmpRefCount = 0;

/** Names a new item until the service has given it a ref. */
export function newTmpRef(): string {
  tmpRefCount += 1;
  return `new-${now().toString(36)}-${tmpRefCount}`;
}

/** Null for what is not an op. */
export function readOp(given: unknown): CardOp | null {
  const { kind, path, value = null, list: name, ref, tmp, fields, delete: removes } = record(given);
  if (kind === 'set') {
    if (typeof path !== 'string' || !FIELD_PATH.test(path)) return null;
    if (value === null || typeof value === 'string') return { kind, path, value };
    return path === 'bank.details' && isRecord(value) ? { kind, path, value } : null;
  }
  const list = oneOf(name, CARD_LISTS);
  if (kind !== 'item' || !list) return null;
  const { ref: _ref, delete: _delete, ...changed } = record(fields);
  const op: ItemOp = { kind, list, ref: textOrNull(ref) || null, fields: changed };
  if (!op.ref) op.tmp = textOrNull(tmp) || newTmpRef();
  return removes === true ? { ...op, fields: {}, delete: true } : op;
}

function cleanFields(fields: JsonRecord): JsonRecord {
  return Object.fromEntries(Object.entries(fields).map(([field, value]) => [field, cleanValue(value)]));
}

function setAt(groups: JsonRecord, path: string, value: unknown): void {
  const [group, key] = splitPath(path);
  groups[group] = { ...record(groups[group]), [key]: value };
}

function applySet(card: CompanyCard, { path, value: given }: SetOp): CompanyCard {
  const value = cleanValue(given);
  const changed: JsonRecord = { ...card };
  setAt(changed, path, value);
  if (path === 'tax.tax_country') setAt(changed, 'tax.tax_country_id', null);
  const next = cardOf(changed);
  const field = REGISTRATION_FIELDS.get(path);
  const primary = primaryRegistration(next);
  if (!field || (!primary && value === null)) return next;
  const fields = primary ? { [field]: value } : { [field]: value, is_primary: true };
  const ref = primary?.ref ?? FIRST_REGISTRATION;
  return applyItem(next, { kind: 'item', list: 'tax.registrations', ref, fields });
}

function itemsAfter(items: JsonRecord[], op: ItemOp): JsonRecord[] {
  const ref = op.ref ?? op.tmp ?? newTmpRef();
  if (op.delete) return items.filter((item) => item.ref !== ref);
  const mark = SOLE_MARKS[op.list];
  const ofOthers = mark && op.fields[mark] === true ? { [mark]: false } : {};
  const all = items.some((item) => item.ref === ref) ? items : [...items, { ref }];
  return all.map((item) => ({ ...item, ...(item.ref === ref ? cleanFields(op.fields) : ofOthers) }));
}

function applyItem(card: CompanyCard, op: ItemOp): CompanyCard {
  const items = itemsAfter(listOf(card, op.list), op);
  const changed: JsonRecord = { ...card };
  if (op.list === 'documents') changed.documents = items;
  else setAt(changed, op.list, items);
  return cardOf(changed);
}

export function applyOps(card: CompanyCard, ops: readonly CardOp[]): CompanyCard {
  let next = structuredClone(card);
  for (const op of ops) next = op.kind === 'set' ? applySet(next, op) : applyItem(next, op);

  const [firstAddress] = next.addresses.list;
  if (firstAddress && !next.addresses.list.some(({ is_default }) => is_default)) firstAddress.is_default = true;

  const primary = primaryRegistration(next);
  if (primary && ops.some((op) => op.kind === 'item' && op.list === 'tax.registrations')) {
    const { vat_number, tax_number, country, country_id } = primary;
    next.tax = { ...next.tax, vat_number, tax_number, tax_country: country, tax_country_id: country_id };
  }
  return next;
}

/** What the card holds at each place that the ops change. */
export function baseOf(card: CompanyCard, ops: readonly CardOp[]): JsonRecord {
  const values = ops.flatMap((op): [string, unknown][] => {
    if (op.kind === 'set') return [[op.path, valueAt(card, op.path)]];
    const { list, ref } = op;
    if (!ref) return [];
    const item = findItem(card, list, ref);
    if (op.delete) return [[itemKey(list, ref), item]];
    return Object.keys(op.fields).map((field) => [baseKey(list, ref, field), item?.[field] ?? null]);
  });
  return structuredClone(Object.fromEntries(values));
}

function foldItem(ops: CardOp[], op: ItemOp): void {
  const mark = SOLE_MARKS[op.list];
  if (mark && op.fields[mark] === true) {
    // Sent together, two marks would leave the choice to the service.
    for (const each of ops) if (each.kind === 'item' && each.list === op.list) delete each.fields[mark];
  }
  const name = op.ref ?? op.tmp;
  const earlier = ops
    .filter((each) => each.kind === 'item')
    .find(({ list, ref, tmp }) => name && list === op.list && (ref ?? tmp) === name);
  if (!earlier) {
    ops.push(op);
  } else if (op.delete && !earlier.ref) {
    ops.splice(ops.indexOf(earlier), 1);
  } else {
    // The earlier ref stays: a page names an unsent item by its temporary ref, and it is still a new one.
    earlier.fields = { ...earlier.fields, ...op.fields };
    if (op.delete) earlier.delete = true;
  }
}

/** What the single tax fields have made is one new item as soon as it is changed or removed as an item. */
function withFirstRegistration(ops: CardOp[]): CardOp[] {
  const own = ops.filter((op) => op.kind === 'item').find(({ ref }) => ref === FIRST_REGISTRATION);
  const made = ops.flatMap((op) => {
    const field = op.kind === 'set' && REGISTRATION_FIELDS.get(op.path);
    return field ? [[field, op.value] as const] : [];
  });
  // Without those fields the service has them already, and is about to name the item.
  if (!own || made.length === 0) return ops;
  const others = ops.filter((op) => op !== own && !(op.kind === 'set' && REGISTRATION_FIELDS.has(op.path)));
  if (own.delete) return others;
  const fields = { ...Object.fromEntries(made), is_primary: true, ...own.fields };
  return [...others, { kind: 'item', list: 'tax.registrations', ref: null, tmp: FIRST_REGISTRATION, fields }];
}

/** Folds edits, oldest first, into one. The latest value wins, against the oldest base. */
export function coalesce(edits: readonly CardEdit[]): CardEdit {
  const ops: CardOp[] = [];
  for (const op of structuredClone(edits.flatMap((edit) => edit.ops))) {
    if (op.kind === 'item') {
      foldItem(ops, op);
      continue;
    }
    const place = ops.findIndex((each) => each.kind === 'set' && each.path === op.path);
    ops[place < 0 ? ops.length : place] = op;
  }
  return {
    ops: withFirstRegistration(ops),
    base: Object.fromEntries(edits.toReversed().flatMap(({ base }) => Object.entries(base))),
  };
}

function sentItem({ ref, fields, delete: removes }: ItemOp): JsonRecord[] {
  const isKnown = ref !== null && !TMP_REF.test(ref);
  if (removes && !isKnown) return [];
  return [{ ...(isKnown && { ref }), ...cleanFields(fields), ...(removes && { delete: true }) }];
}

/** `rev` is that of the confirmed card against which the ops were made. */
export function patchBody(ops: readonly CardOp[], rev: number): JsonRecord {
  const body: JsonRecord = { rev };
  for (const op of ops) {
    if (op.kind === 'set') setAt(body, op.path, isRecord(op.value) ? cleanFields(op.value) : cleanValue(op.value));
  }
  for (const list of CARD_LISTS) {
    const items = ops.flatMap((op) => (op.kind === 'item' && op.list === list ? sentItem(op) : []));
    if (items.length === 0) continue;
    if (list === 'documents') body.documents = items;
    else setAt(body, list, items);
  }
  return body;
}

export function opPaths(ops: readonly CardOp[]): string[] {
  return ops.flatMap((op) => {
    if (op.kind === 'set') return [op.path];
    const { list, ref } = op;
    if (!ref) return [itemKey(list, op.tmp ?? 'new')];
    const fields = Object.keys(op.fields).map((field) => baseKey(list, ref, field));
    return op.delete ? [itemKey(list, ref), ...fields] : fields;
  });
}
