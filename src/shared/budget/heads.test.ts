/*
 * Checks how head codes, buckets, departments and categories lead to one another, and that the
 * category list is consistent as a whole.
 */
import { expect, test } from 'vitest';
import {
  APA_HEADS,
  BETA_HEAD,
  bucketOf,
  CATEGORY_SOURCES,
  categoryOfHead,
  deptOfLine,
  headInfo,
  headOfCategory,
} from './heads';

test('a head is found by its exact code, and only a yacht has buckets', () => {
  expect([headInfo('p01'), headInfo('O11')?.method]).toEqual([null, null]);
  expect([bucketOf('P11', 'vessel'), bucketOf('P11', 'shore'), bucketOf('X01', 'vessel')]).toEqual([
    'reserve',
    'single',
    'single',
  ]);
  expect([{ head: 'O03' }, { head: 'O03', dept: 'deck' }, {}].map(deptOfLine)).toEqual(['galley', 'deck', null]);
  expect(APA_HEADS).toEqual(['O01', 'O02', 'O03', 'O04', 'O06', 'O07', 'O10']);
});

test('every category is either spending with a head, or neither', () => {
  expect(CATEGORY_SOURCES).toHaveLength(23 + 26);
  // Finds a non-spending row with a head or a spending row without one; there must be none.
  expect(CATEGORY_SOURCES.filter((row) => row.non_spend === (row.head !== null))).toEqual([]);
  // constructor is a name that plain objects inherit, and it must not pass for a category.
  expect([headOfCategory('Cash & ATM'), BETA_HEAD['Cash & ATM'], headOfCategory('constructor')]).toEqual([
    'O11',
    'O10',
    null,
  ]);
  expect(['P04', 'O11', 'P02'].map(categoryOfHead)).toEqual(['Agency & management', null, null]);
});
