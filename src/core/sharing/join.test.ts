/*
 * Pins down how `joinRows` merges two changed versions of a row: what stands, what is reported as
 * lost, and what a second attempt restores. Most cases write each side as a patch on a common seen
 * row and go through a helper that flattens the lost fields for comparison. Later cases cover
 * deletions, nested rows, keyed lists and the order of a list.
 */
import { expect, test } from 'vitest';
import { type JsonRecord, records } from '#shared/values';
import { type JoinRules, joinRows } from './join';

const RULES: JoinRules = {
  together: [['iban', 'bic']],
  inner: ['body'],
  lists: { allergies: 'allergen' },
  stamps: ['by'],
};

const SEEN = { name: 'Ada', phone: '1', iban: 'A1', bic: 'A', by: 'seen' };
const PEANUTS = { allergen: 'peanuts', severity: 'severe' };
const MILK = { allergen: 'milk', severity: 'mild' };

type Change = JsonRecord | null;

/**
 * Each side is a patch over `seen`, and null stays null for a deleted row. The spread is shallow,
 * so a patch with `body` has to give the whole inner row.
 */
function join(seen: JsonRecord, mine: Change, theirs: Change) {
  const { row, wished, lost } = joinRows(
    { seen, mine: mine && { ...seen, ...mine }, theirs: theirs && { ...seen, ...theirs } },
    RULES,
  );
  return { row, wished, lost: lost.map(({ path, stands, wished: mineWas }) => [path.join('.'), stands, mineWas]) };
}

// The fourth column is again a patch on `SEEN`, the fifth the lost fields as path, standing value
// and wished value. In the contested group theirs stands whole, A1 with C, and mine was B1 with A.
// So `bic` is listed as lost too, although mine never touched it.
test.each<[string, Change, Change, Change, unknown[]]>([
  [
    'different fields',
    { phone: '2', by: 'me' },
    { iban: 'B1', by: 'them' },
    { phone: '2', iban: 'B1', by: 'them' },
    [],
  ],
  [
    'the same field',
    { phone: '2', by: 'me' },
    { phone: '3', by: 'them' },
    { phone: '3', by: 'them' },
    [['phone', '3', '2']],
  ],
  ['the same value', { phone: '2', by: 'me' }, { phone: '2', by: 'them' }, { phone: '2', by: 'them' }, []],
  ['a field cleared', { phone: null }, { name: 'Eve' }, { phone: null, name: 'Eve' }, []],
  [
    'parts of a group',
    { iban: 'B1' },
    { bic: 'C' },
    { bic: 'C' },
    [
      ['iban', 'A1', 'B1'],
      ['bic', 'C', 'A'],
    ],
  ],
  // A form saves a list that was never filled in as an empty one.
  [
    'a list that only one filled in',
    { ports: ['Bar'] },
    { ports: [], name: 'Eve' },
    { ports: ['Bar'], name: 'Eve' },
    [],
  ],
  ['only who and when', { by: 'me' }, { phone: '3', by: 'them' }, { phone: '3', by: 'them' }, []],
])('%s', (_case, mine, theirs, joined, lost) => {
  const answer = join(SEEN, mine, theirs);
  expect(answer.row).toEqual({ ...SEEN, ...joined });
  expect(answer.lost).toEqual(lost);
});

test('an edit undoes a deletion, and whoever deleted is told', () => {
  expect(join(SEEN, { phone: '2' }, null)).toMatchObject({ row: { phone: '2' }, lost: [] });
  const undone = join(SEEN, null, { phone: '2' });
  // The lost path is empty because the whole row is at stake, not one field.
  expect(undone).toMatchObject({ row: { phone: '2' }, wished: null, lost: [['', { phone: '2' }, null]] });
  // An empty patch equals the seen row and counts as no change, so here the deletion stands.
  expect(join(SEEN, null, {}).row).toBeNull();
  expect(join(SEEN, {}, null).row).toBeNull();
});

test('inner rows and lists are joined too', () => {
  const seen = { body: { flowers: 'roses', allergies: [MILK] } };
  const mine = { body: { flowers: 'lilies', allergies: [MILK, PEANUTS] } };
  const theirs = { body: { flowers: 'none', allergies: [{ ...MILK, severity: 'severe' }] } };
  // Mine left the milk item as it was, so their severity is taken, and the peanuts that only mine
  // added follow. Only `flowers` was changed by both.
  expect(join(seen, mine, theirs)).toMatchObject({
    row: { body: { flowers: 'none', allergies: [{ ...MILK, severity: 'severe' }, PEANUTS] } },
    lost: [['body.flowers', 'none', 'lilies']],
  });
});

test('the order of a list is joined where it is a choice, and told where both chose', () => {
  const list = (ids: string) => ({ tiles: [...ids].map((id) => ({ id })) });
  const rules: JoinRules = { lists: { tiles: 'id' }, ordered: ['tiles'] };
  const joined = (mine: string, theirs: string) => {
    const { row, lost } = joinRows({ seen: list('abc'), mine: list(mine), theirs: list(theirs) }, rules);
    return [
      records(row?.tiles)
        .map(({ id }) => id)
        .join(''),
      lost.length,
    ];
  };
  // Each string is a list of ids, starting from 'abc', and the number counts the lost entries.
  expect(joined('cab', 'abc')).toEqual(['cab', 0]);
  expect(joined('cab', 'abcd')).toEqual(['cabd', 0]);
  // They dropped b, which mine had not edited, so it goes. Their order c, a leads, and the new d
  // from mine comes last.
  expect(joined('abcd', 'ca')).toEqual(['cad', 0]);
  // Both moved items, so their order stands and the list is reported once, as a whole.
  expect(joined('cab', 'bac')).toEqual(['bac', 1]);
});

test('sending again changes only what was lost', () => {
  const { row, wished } = join(SEEN, { phone: '2', name: 'Eve' }, { phone: '3' });
  const current = { ...row, name: 'Eva', iban: 'Z9' };
  // With `row` as the seen state, `wished` differs from it only in the phone. The later Eva and Z9
  // therefore survive, and the phone goes from 3 back to 2.
  expect(joinRows({ seen: row, mine: wished, theirs: current }, RULES).wished).toEqual({ ...current, phone: '2' });
});
