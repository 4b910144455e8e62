/*
 * Checks which of the three forms a subtitle takes, or none when it is blank.
 */
import { expect, test } from 'vitest';
import { classifySubtitle } from './head-words';

// "all accounts" has no digit, so that whole subtitle becomes a line.
test.each([
  ['  ', {}],
  ['this quarter', { word: 'this quarter' }],
  ['3 banks · 12 accounts', { facts: ['3 banks', '12 accounts'] }],
  ['3 banks · all accounts', { line: '3 banks · all accounts' }],
  ['tax packs per jurisdiction', { line: 'Tax packs per jurisdiction' }],
])('the subtitle "%s"', (subtitle, shown) => {
  expect(classifySubtitle(subtitle)).toEqual(shown);
});
