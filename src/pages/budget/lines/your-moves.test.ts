/*
 * Checks how a waiting budget move is put into words, first with all its details and then with the
 * bare move, where default words step in.
 */
import { expect, test } from 'vitest';
import { moveWords } from './your-moves';

test('a move that waits names its lines, when it was asked for, and who decides', () => {
  // Line b is not listed, so Bar shows without a head.
  const around = { currency: 'EUR', lines: [{ qzid: 'a', head: 'O06' }], timeZone: 'Europe/Monaco' };
  const move = { from: 'a', from_name: 'Interior', to: 'b', to_name: 'Bar', amount_minor: 12_000, reason: 'Rosé' };
  // Monaco is two hours ahead in October, so this reads 00:05 on the 20th.
  const asked = { at: '2026-10-19T22:05:00Z' };
  const rule = 'The captain decides moves up to €1,000';
  expect(moveWords({ ...move, asked, rule, needs: 'captain', waiting_for_name: 'Callum Reid' }, around)).toEqual({
    title: 'Move €120',
    subtitle:
      'O06 Interior → Bar · “Rosé” · asked by you Tue 20 Oct 00:05 · the captain decides (Captain limit €1,000)',
    waiting: 'Waiting for Callum Reid',
  });
  expect(moveWords(move, around)).toMatchObject({
    subtitle: expect.stringMatching(/asked by you$/),
    waiting: 'Waiting for the manager',
  });
});
