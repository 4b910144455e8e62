/*
 * Checks the three name comparisons against a table of pairs with their expected answers. Each
 * pair is asked both ways round, so a comparison that depends on which name comes first fails its
 * row.
 */
import { expect, test } from 'vitest';
import { isOnePerson, mayBeOnePerson, nameOnePerson } from './person-names';

// In "Ana L. Horvat" the middle initial has to be dropped: kept, its "l" would begin "lav", and
// the third answer would turn true.
test.each<[string, string, isOne: boolean, areNamed: boolean, mayBe: boolean]>([
  ['Petar Đukanović', 'DJUKANOVIC PETAR', true, true, true],
  ['Anne-Marie Sol', 'ANNEMARIE SOL', true, false, true],
  ['Seán O’Neill', 'SEAN O NEILL', true, false, true],
  ['Lav Horvat', 'MR LAV HORVAT AND MRS ANA HORVAT', false, true, true],
  ['Lav I. Horvat', 'Lav Horvat', false, true, true],
  ['Ana Horvat', 'Ana Kovač', false, false, true],
  ['Ana Horvat', 'Lav Horvat', false, false, false],
  ['Ana L. Horvat', 'Lav Horvat', false, false, false],
  ['Zoe Horvat', 'Zoran Horvat', false, false, false],
  ['Lav', 'Lav Horvat', false, false, true],
  ['Second Engineer 1', 'Second Engineer 2', false, false, true],
  ['', '', false, false, false],
])('whether "%s" and "%s" are one person: %s, beside others %s, perhaps %s', (one, other, ...answers) => {
  const ask = (a: string, b: string) => [isOnePerson(a, b), nameOnePerson(a, b), mayBeOnePerson(a, b)];
  expect([ask(one, other), ask(other, one)]).toEqual([answers, answers]);
});
