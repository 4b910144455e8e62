/*
 * These tests run the wizard's state and wording functions on plain objects, with no page and no
 * bridge. `checked` builds the answer of a check, with as many unrecognised words as a test asks
 * for, and `HEADER` plays the first line of the file. The test of what is imported carries one
 * wizard through several checks, so each of its steps depends on the ones before it.
 */
import { expect, test } from 'vitest';
import { categoriesInForce, linesRead, mapColumn, newWizard, stepOf, takeCheck, whyNotImported } from './state';
import { type Checked, checkWords, doneWords } from './words';

/**
 * Spelled otherwise than the columns in `checked`, where they are “nom” and “PRIX ” with a space
 * at its end, so a match has to ignore case and outer spaces.
 */
const HEADER = ['Place', 'Nom', 'Prix', 'Colour'];

function checked(unknown: string[] = []): Checked {
  // `unit` has no column, so two of the three fields count as matched.
  const columns = [
    { field: 'name', column: 'nom' },
    { field: 'unit', column: null },
    { field: 'last_price', column: 'PRIX ' },
  ];
  const not_recognised = unknown.map((value) => ({ value, what: 'category', lines: 1 }));
  const categories = [{ category: 'wine', name: 'Wine' }];
  const told = { import_uid: 'c', dry: true, summary: '4 lines', problems: [], raw: {} };
  return { ...told, kind: 'catalogue', columns, lines: 4, not_recognised, categories };
}

test('the columns are listed in the order of the file, as it spells them', () => {
  // “Nom” and “Prix” stand second and third in the file but are listed first, because matched
  // columns come before the unmatched “Place” and “Colour”.
  const { columns, rows, summary } = checkWords(checked(['Vins']), HEADER);
  expect(columns).toBe('Columns · 2 of 4 matched');
  expect(rows.map(({ label, column }) => `${label} ${column}`)).toEqual([
    'Name Nom',
    'Price Prix',
    '— Place',
    '— Colour',
  ]);
  expect(summary).toBe('4 lines · 1 category not recognised');
  // Of a workbook only the service knows the columns.
  expect(checkWords(checked(), [])).toMatchObject({
    columns: 'Columns · 2 of 2 matched',
    summary: '4 lines · every line recognised',
  });
});

test('a workbook is not said to be empty before it was checked', () => {
  // Zero lines and an empty header stand for a workbook that has not been checked yet. `linesRead`
  // takes the zero as unknown and goes on to the check's 4.
  const file = { token: 't', name: 'Items.xlsx', bytes: 1, sha256: '', lines: 0, header: [] };
  expect(linesRead({ file, answer: null })).toBeUndefined();
  expect(linesRead({ file, answer: checked() })).toBe(4);
});

test('what was checked is imported, and nothing else', () => {
  // A kind that is not in the vocabulary falls back to the catalogue.
  const wizard = newWizard(1, 'Aurelia', 'nonsense');
  expect([wizard.kind, stepOf(wizard)]).toEqual(['catalogue', 'What']);
  // Two words are unknown, yet nothing holds the import back: the choice is still to leave their
  // lines out.
  takeCheck(wizard, checked(['Vins', 'Divers']));
  expect([stepOf(wizard), whyNotImported(wizard)]).toEqual(['Check', null]);

  // The first change also copies the columns that the check found, so the mapping holds all three
  // fields and not just `unit`.
  mapColumn(wizard, 'unit', 'Colour');
  expect(wizard.mapping).toEqual({ name: 'nom', unit: 'Colour', last_price: 'PRIX ' });
  expect(whyNotImported(wizard)).toBe('Check it again first');

  wizard.choice = 'choose';
  wizard.categories = { Vins: 'wine' };
  // The new check clears `dirty`, so the reason given is now the next one: “Vins” has a category,
  // “Divers” has none.
  takeCheck(wizard, checked(['Vins', 'Divers']));
  expect(whyNotImported(wizard)).toBe('Choose a category for each first');
  // “Vins” is no longer among the unknown words, so the category chosen for it is dropped.
  takeCheck(wizard, checked(['Divers']));
  expect(wizard.categories).toEqual({});

  // Choices made before the lines were left out after all are neither sent nor told.
  wizard.categories = { Divers: 'wine' };
  expect(categoriesInForce(wizard)).toEqual({ Divers: 'wine' });
  wizard.choice = 'leave';
  expect(categoriesInForce(wizard)).toEqual({});
});

test('the import is summed up', () => {
  const check = checked();
  // The import took 3 lines of the 4 checked. `mapped` is empty, so the summary has to fall back
  // to the categories the person chose.
  const done = { ...check, lines: 3, left_out: 1, mapped: {}, raw: { lines: 3 } };
  const { tiles, mapped } = doneWords({ kind: 'catalogue', done, check, header: HEADER, categories: { Vins: 'wine' } });
  expect(tiles.map(({ value, sub }) => `${value} ${sub}`)).toEqual([
    '3 into the catalogue',
    '2 of 4 Name · Price',
    '1 line left out',
  ]);
  expect(mapped).toEqual([{ text: 'Vins', name: 'Wine' }]);
});
