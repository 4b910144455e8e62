/*
 * Checks on fake timers that an abort silences what was started with its signal, and with a held
 * promise that overlapping reloads share one later run.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { coalesced, debounced, repeat, until } from './lifetime';

test('timers and subscriptions end with their signal, even when they start after it', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const life = new AbortController();
  const heard: string[] = [];
  const type = debounced(life.signal, 250, (text: string) => heard.push(text));
  repeat(life.signal, 300, () => heard.push('tick'));
  type('a');
  type('ab');
  // "ab" fires at 250 ms, having replaced "a", and the tick follows at 300. The abort then cancels
  // "abc", while `until` on the ended signal calls its stop at once.
  vi.advanceTimersByTime(300);
  type('abc');
  life.abort();
  type('abcd');
  until(life.signal, () => heard.push('stopped'));
  vi.advanceTimersByTime(1000);
  expect(heard).toEqual(['ab', 'tick', 'stopped']);
});

test('a burst of reloads runs once more after the running one, even when that fails', async () => {
  const first = Promise.withResolvers<void>();
  let runs = 0;
  const reload = coalesced(async () => {
    runs += 1;
    if (runs === 1) await first.promise;
  });
  const calls = Promise.allSettled([reload(), reload(), reload()]);
  expect(runs).toBe(1);
  first.reject(new Error('offline'));
  expect((await calls).map(({ status }) => status)).toEqual(['rejected', 'fulfilled', 'fulfilled']);
  expect(runs).toBe(2);
});
