/*
 * Pins how dotLabel joins a level's words with the dot's own text, without repeating them or
 * keeping a final full stop.
 */
import { expect, test } from 'vitest';
import { dotLabel } from './dot-label';

test('a dot does not repeat its level', () => {
  expect(dotLabel('ok', ' up to date. ')).toBe('Up to date');
  expect(dotLabel('ok', 'Up to date · 10:24')).toBe('Up to date · 10:24');
  expect(dotLabel('warn', '2 changes wait.')).toBe('Needs attention: 2 changes wait');
  expect(dotLabel('none', '')).toBe('Not checked yet');
});
