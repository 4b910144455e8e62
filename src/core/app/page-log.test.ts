/*
 * Covers the three parts of the page log: the cleaning of a line, the limit for one tag as seen in
 * the written log, and the limit over all tags on a limiter of its own.
 */
import { expect, test } from 'vitest';
import { range } from '#shared/collections';
import { startClock } from '#testing/clock';
import { startOfflineCore } from '#testing/core';
import { createRateLimiter, rendererLogLine } from './page-log';

test.each([
  ['to-pay', ' ann.lee@ship.example\n\tpaid  1234567890 ', 7, '[ui] [to-pay] mc=7: ***@ship.example paid 12…90'],
  ['ab', 'at https://bank.example/a?code=1#b now', 0, '[ui] [ab] at https://bank.example/a?… now'],
  ['ab', 'x'.repeat(200), '7', `[ui] [ab] ${'x'.repeat(159)}…`],
  ['Bank', 'capital', 1, null],
  ['a', 'short tag', 1, null],
  ['ab', ' \n ', 1, null],
  ['ab', { not: 'text' }, 1, null],
])('a line is cleaned or refused (%#)', (tag, message, id, expected) => {
  expect(rendererLogLine(tag, message, id)).toBe(expected);
});

test('a tag gets six lines a minute, then one line that says so', async () => {
  const core = await startOfflineCore();
  for (const index of range(8)) core.bridge.rendererLog('warn', 'to-pay', `line ${index}`);
  await core.clock.settle();
  await core.clock.advance(60_000);
  core.bridge.rendererLog('info', 'to-pay', 'next minute');
  await core.clock.settle();
  // Of eight warnings six are written, the seventh becomes the notice at level info, and the
  // eighth leaves no trace. A full minute later the count starts anew.
  expect(core.logText().match(/\w+ +\[ui\].*/g)).toEqual([
    ...range(6).map((index) => `warn  [ui] [to-pay] line ${index}`),
    'info  [ui] [to-pay] more lines this minute — not written',
    'info  [ui] [to-pay] next minute',
  ]);
});

test('the limit over all tags holds too', () => {
  startClock();
  const gate = createRateLimiter({ inAll: 2 });
  // The first two calls use up the total of 2. After that each tag gets its own first-drop, even
  // "aa", which had a line accepted before.
  expect(['aa', 'bb', 'cc', 'cc', 'aa'].map(gate)).toEqual(['ok', 'ok', 'first-drop', 'drop', 'first-drop']);
});
