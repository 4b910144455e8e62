/*
 * Checks what a form sends back after edits, and what it sends when nobody touched it.
 */
import { expect, test } from 'vitest';
import { onlyTouched, sinceOpened } from './opened';

test('a form sends what was typed, also into a list, and the rest as it came', () => {
  const row = { name: ' Ana ', phone: null, lines: [{ label: 'Food' }], other: 1 };
  const lines = [{ label: 'Food' }];
  let phone = '';
  const read = () => ({ name: row.name.trim(), phone: phone || null, lines });
  const [values, changes] = [sinceOpened(row, read), onlyTouched(read)];
  // Both helpers have already taken their first reading, so only edits from here on count as
  // changes.
  phone = '+385 1';
  for (const line of lines) line.label = 'Travel';
  const { name, lines: came } = row;
  const typed = { phone: '+385 1', lines: [{ label: 'Travel' }] };
  // The name keeps its spaces: `read` trims it to "Ana" both times, so it counts as untouched.
  expect(values()).toEqual({ name, ...typed, opened: { name, phone: null, lines: came } });
  expect(changes()).toEqual(typed);
});

test('what a form proposes where the row has nothing counts as chosen', () => {
  const row = { total: 95, currency: null, phone: null };
  // "EUR" never changes between readings, yet it is sent because the row's null does not replace
  // it.
  const values = sinceOpened(row, () => ({ total: 95, currency: 'EUR', phone: null }));
  expect(values()).toEqual({ ...row, currency: 'EUR', opened: row });
});
