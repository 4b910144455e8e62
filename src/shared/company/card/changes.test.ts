/*
 * Checks how edits of a company card are read, applied, folded, merged with newer changes and
 * turned into a request body. Small builders make the ops, and most tests run them against one
 * shared card. Ops go through `applyOps` to a new card, or through `coalesce` to `patchBody`; the
 * merge tests also take a base from the old card and build a newer one. Sharing the card works
 * because `applyOps` changes a clone.
 */
import { expect, test } from 'vitest';
import type { JsonRecord } from '../../values';
import { applyOps, baseOf, coalesce, patchBody, readOp } from './changes';
import { mergeOnConflict, opForConflict } from './merging';
import { isLocked, labelOf, sameValue } from './paths';
import { cardFromEntry, cardOf, normalizeCard } from './reading';
import type { CardOp, ItemOp } from './records';

const set = (path: string, value: string | null): CardOp => ({ kind: 'set', path, value });

/**
 * A null `ref` stands for a new item. `more` is spread last and adds the `tmp` name or the
 * `delete` mark.
 */
function address(ref: string | null, fields: JsonRecord, more: Partial<ItemOp> = {}): CardOp {
  return { kind: 'item', list: 'addresses.list', ref, fields, ...more };
}

const CARD = cardOf({
  uid: 'ABC',
  identity: { display_name: 'Aurelia' },
  contact: { phone: '1' },
  addresses: {
    list: [
      { ref: 'a1', address: 'Pinto Wharf\nValletta', is_default: true },
      { ref: 'a2', address: 'Port Vauban', location: 'Berth' },
    ],
  },
  bank: { details: { iban: 'MT14' } },
  documents: [{ ref: 'd1', name: 'Certificate', locked: true }],
  locked: ['tax.tax_country_id'],
});

test('a card from the log keeps what the log leaves out', () => {
  expect(normalizeCard({ uid: 'abc' })).toBeNull();
  // The empty list comes with a count of omitted addresses, so it must not be taken for a removal
  // of both.
  const state = {
    identity: { display_name: 'New' },
    addresses: { registered: 'Here', list: [] },
    addresses_omitted: 2,
  };
  expect(cardFromEntry(CARD, state)).toMatchObject({
    uid: 'abc',
    addresses: { registered: 'Here', list: CARD.addresses.list },
    bank: CARD.bank,
    documents: CARD.documents,
    documents_count: 1,
  });
  // With no earlier card to fill the gaps, documents and bank stay null, which is not the same as
  // empty.
  expect(cardFromEntry(null, { ...state, uid: 'abc' })).toMatchObject({ documents: null, bank: null });
});

test('a field is named as the card shows it, and what is locked is known by its path', () => {
  expect(labelOf('addresses.list[a1].is_default', CARD)).toBe('Business address (Pinto Wharf) · default');
  expect(labelOf('addresses.registered', { ...CARD, variant: 'personal' })).toBe('Home address');
  const paths = ['tax.tax_country', 'documents[d1].name', 'addresses.list[a1]', 'contact.phone'];
  // The country is locked through its id in `locked`, the document's name through the mark on the
  // document itself.
  expect(paths.map((path) => isLocked(CARD, path))).toEqual([true, true, false, false]);
  // Blank equals missing, a number equals its text, and the order of keys does not count.
  expect([sameValue(' ', undefined), sameValue(5, '5'), sameValue({ a: 1, b: 2 }, { b: 2, a: 1 })]).not.toContain(
    false,
  );
});

test('the single tax fields and the primary registration follow each other, and one address is the default', () => {
  // Removing a1 takes the default mark away with it, so `applyOps` gives the mark to the first
  // address left, a2. The VAT number finds no registration and makes a primary one.
  const first = applyOps(CARD, [set('tax.vat_number', ' MT1 '), address('a1', {}, { delete: true })]);
  expect(first.tax.registrations).toMatchObject([{ vat_number: 'MT1', is_primary: true, status: 'active' }]);
  expect(first.addresses.list).toMatchObject([{ ref: 'a2', is_default: true }]);
  const fields = { country: 'FR', vat_number: 'FR2', is_primary: true };
  const second = applyOps(first, [{ kind: 'item', list: 'tax.registrations', ref: null, fields }]);
  // The new primary clears the mark on MT1, and its values are then copied to the single fields,
  // so `vat_number` becomes FR2.
  expect(second.tax).toMatchObject({ vat_number: 'FR2', registrations: [{ is_primary: false }, fields] });
  expect(CARD.addresses.list).toHaveLength(2);
});

test('queued edits fold into one body, in which no temporary ref is sent', () => {
  const added = [
    address(null, { address: 'A' }, { tmp: 'new-x-1' }),
    address(null, { address: 'B' }, { tmp: 'new-x-2' }),
  ];
  const folded = coalesce([
    { ops: [set('contact.phone', '2'), ...added], base: { 'contact.phone': '1' } },
    { ops: [address('new-x-1', { location: ' Quay ' }), address('new-x-2', {}, { delete: true })], base: {} },
    { ops: [set('contact.phone', ''), address('new-x-9', {}, { delete: true })], base: { 'contact.phone': '2' } },
  ]);
  // The phone went from 1 to 2 to empty. The base keeps the oldest value, 1, because that is what
  // the card held before the first queued edit.
  expect(folded.base).toEqual({ 'contact.phone': '1' });
  // The second address is added and removed within the queue, so both ops vanish. The removal of
  // new-x-9 has no addition to cancel, but is left out because the ref is temporary.
  expect(patchBody(folded.ops, 4)).toEqual({
    rev: 4,
    contact: { phone: null },
    addresses: { list: [{ address: 'A', location: 'Quay' }] },
  });
});

test('of two addresses made the default, only the later is sent as such', () => {
  const ops = ['a2', 'a1'].map((ref) => ({ ops: [address(ref, { is_default: true })], base: {} }));
  // Folding deletes the mark from a2's op, which is still sent with nothing but its ref.
  expect(patchBody(coalesce(ops).ops, 4).addresses).toEqual({ list: [{ ref: 'a2' }, { ref: 'a1', is_default: true }] });
});

test('the registration that a VAT number has made is still one when it gets its country, or goes', () => {
  const typed = { ops: [set('tax.vat_number', 'MT1')], base: {} };
  // The ref is the fixed `FIRST_REGISTRATION`, so it is the same whenever the queue is applied
  // again, and a later op can name the item.
  const [{ ref } = { ref: '' }] = applyOps(CARD, typed.ops).tax.registrations;
  const next = (fields: JsonRecord, more: Partial<ItemOp> = {}) =>
    coalesce([typed, { ops: [{ kind: 'item', list: 'tax.registrations', ref, fields, ...more }], base: {} }]).ops;
  const named = next({ country: 'MT' });
  expect(applyOps(CARD, named).tax.registrations).toMatchObject([{ ref, vat_number: 'MT1', country: 'MT' }]);
  // The typed VAT number has moved from its own op into the new item, so the body holds no
  // separate `vat_number` and no ref.
  expect(patchBody(named, 4).tax).toEqual({ registrations: [{ vat_number: 'MT1', country: 'MT', is_primary: true }] });
  expect(next({}, { delete: true })).toEqual([]);
});

// Each row gives my op, their op, how many of my ops remain to be sent, and the labels of the
// conflicts.
test.each<[string, CardOp, CardOp, number, string[]]>([
  ['another field', set('contact.phone', '2'), set('contact.website', 'x'), 1, []],
  ['the same value', set('contact.phone', '2'), set('contact.phone', '2'), 0, []],
  ['another value', set('contact.phone', '2'), set('contact.phone', '3'), 0, ['Phone']],
  ['another field of the item', address('a2', { country: 'FR' }), address('a2', { address: 'X' }), 1, []],
  ['another new item', address(null, { address: 'X' }), address(null, { address: 'X', location: 'Berth' }), 1, []],
  ['the new item itself', address(null, { address: 'X' }), address(null, { address: 'X', is_default: true }), 0, []],
  [
    'an item removed here',
    address('a2', {}, { delete: true }),
    address('a2', { address: 'X' }),
    0,
    ['Business address (Berth) — removed here, changed elsewhere'],
  ],
  [
    'an item removed there',
    address('a2', { address: 'X' }),
    address('a2', {}, { delete: true }),
    0,
    ['Business address (Port Vauban) — removed elsewhere'],
  ],
])('merging with %s', (_name, mine, theirs, kept, labels) => {
  const newer = applyOps(CARD, [theirs]);
  const { ops, conflicts } = mergeOnConflict([mine], baseOf(CARD, [mine]), newer);
  expect([ops.length, conflicts.map(({ label }) => label)]).toEqual([kept, labels]);
  // Putting my side back on the newer card must show the same phone and addresses as my op on the
  // old card. Rows without a conflict skip this check.
  const putBack = conflicts.flatMap((conflict) => opForConflict(conflict, newer) ?? []);
  const shown = (card = CARD) => [card.contact.phone, card.addresses.list.map((each) => each.address)];
  for (const op of putBack) expect(shown(applyOps(newer, [op]))).toEqual(shown(applyOps(CARD, [mine])));
});

test('another’s new IBAN outlasts a note that was written meanwhile, and “Keep mine” too', () => {
  const details = (value: JsonRecord): CardOp => ({ kind: 'set', path: 'bank.details', value });
  const before = applyOps(CARD, [details({ iban: 'MT14', bic: 'A', notes: 'x' })]);
  const newer = applyOps(CARD, [details({ iban: 'FR76', bic: 'B', notes: 'x' })]);
  // Against the base, mine changes the bic from A to C and drops the notes, but leaves the IBAN
  // alone. Only the bic was changed on both sides, so only the bic conflicts.
  const mine = details({ iban: 'MT14', bic: 'C' });
  const { ops, conflicts } = mergeOnConflict([mine], baseOf(before, [mine]), newer);
  expect(ops).toEqual([details({ iban: 'FR76', bic: 'B' })]);
  expect(conflicts).toMatchObject([{ label: 'Bank details', mine: { bic: 'C' }, theirs: { bic: 'B' } }]);
  const putBack = conflicts.flatMap((conflict) => opForConflict(conflict, newer) ?? []);
  expect(applyOps(newer, putBack).bank?.details).toMatchObject({ iban: 'FR76', bic: 'C' });
});

test('an op can name only the card’s own groups', () => {
  // These fail on an unknown group, a key that does not start with a lowercase letter, a missing
  // key, or a third part.
  const paths = ['__proto__.admin', 'identity.__proto__', 'rev', 'locked.length', 'contact.phone.x'];
  expect(paths.map((path) => readOp({ kind: 'set', path, value: 'x' }))).toEqual(paths.map(() => null));
});
