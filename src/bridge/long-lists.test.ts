/*
 * Sends long lists through `encode` and `decodeCoreMessage`, with and without `packAhead`, and
 * expects back what went in. The lists have 300 records, above the 200 from which a list is
 * packed.
 */
import { expect, test } from 'vitest';
import { range } from '#shared/collections';
import { atOnce } from '#shared/steps';
import { packAhead } from './long-lists';
import { decodeCoreMessage, encode } from './wire';

/**
 * Ids 0, 7, 14 and so on have two more members, so two lists of names occur. The dates and the
 * undefined `gap` are more than JSON can hold.
 */
const records = range(300).map((id) => ({
  id,
  ...(id % 7 === 0 && { retired: true, gap: undefined }),
  vendor: { name: `Chandler ${id}`, since: new Date(id) },
}));

const plain = range(300).map((id) => ({
  id,
  name: `"${id}" <\ud800>`,
  tags: [{ id }],
  ...(id % 7 === 0 && { retired: null }),
}));

test.each<[string, unknown]>([
  ['records of several shapes', [...records, {}]],
  ['records of plain values', plain],
  ['a very long list within an answer', { ledger: { rows: range(8).flatMap(() => records) } }],
  ['what JSON would change', [...plain, { id: -0 }, { id: Number.NaN }, { tags: [undefined] }]],
  ['a list within a list', records.map((record, index) => ({ ...record, more: index === 3 ? [...records] : [] }))],
  ['something else among them', [...records, null, new Map([[1, 2]])]],
])('a long list crosses unchanged: %s', (_what, value) => {
  const answer = { kind: 'answer', id: 1, value } as const;
  expect(decodeCoreMessage(encode(answer))).toStrictEqual(answer);
  expect(decodeCoreMessage(encode(answer, atOnce(packAhead(value))))).toStrictEqual(answer);
});

// `JSON.parse` makes `__proto__` an ordinary member, but assigning it to a new object would set
// that object's prototype.
test('a record of a long list brings the page no prototype', () => {
  const named = JSON.parse('{ "id": 1, "__proto__": { "isOwner": true } }');
  const text = encode({ kind: 'answer', id: 1, value: [...plain, named] });
  expect(decodeCoreMessage(text)).toStrictEqual({ kind: 'answer', id: 1, value: [...plain, { id: 1 }] });
});
