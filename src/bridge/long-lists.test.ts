import { expect, test } from 'vitest';
import { range } from '#shared/collections';
import { decodeCoreMessage, encode } from './wire';

const records = range(300).map((id) => ({
  id,
  ...(id % 7 === 0 && { retired: true, gap: undefined }),
  vendor: { name: `Chandler ${id}`, since: new Date(id) },
}));

test.each<[string, unknown]>([
  ['records of several shapes', [...records, {}]],
  ['a list within a list', records.map((record, index) => ({ ...record, more: index === 3 ? [...records] : [] }))],
  ['something else among them', [...records, null, new Map([[1, 2]])]],
])('a long list crosses unchanged: %s', (_what, value) => {
  const answer = { kind: 'answer', id: 1, value } as const;
  expect(decodeCoreMessage(encode(answer))).toStrictEqual(answer);
});
