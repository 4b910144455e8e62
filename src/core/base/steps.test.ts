/*
 * Runs small generators over rows of `app_meta` to check how passes share the event loop, the
 * database and the core's stop. Each test starts an offline core first, since the queue and the
 * set of running steps belong to a run.
 */
import { expect, test } from 'vitest';
import { stopCore } from '#core/app/stop';
import { fromSnapshot, sql } from '#core/store/db';
import { nextTurn } from '#shared/async';
import { startOfflineCore } from '#testing/core';
import { awaited, inTurns, listInSteps, promptly, type Steps } from './steps';

const add = (key: string) => sql("INSERT INTO app_meta (key, value) VALUES (?, 'step')").run(key);
const keys = () => sql<string>("SELECT key FROM app_meta WHERE value = 'step' ORDER BY key").pluck();

test('steps on a snapshot see nothing that is written meanwhile, and keep nobody from writing', async () => {
  await startOfflineCore();
  for (const key of ['a', 'c']) add(key);
  function* readTwice(): Steps<string[][]> {
    // With size 1 the read pauses between rows, which leaves room for the writes of the test body.
    const slowly = yield* listInSteps(keys().iterate(), 1);
    add('own');
    return [slowly, keys().all()];
  }
  const reading = inTurns(fromSnapshot(readTwice()));
  // `inTurns` has already taken the first step when it returned, so this write lands while the
  // query is still open.
  add('b');
  expect(keys().all()).toEqual(['a', 'b', 'c']);
  expect(await reading).toEqual([
    ['a', 'c'],
    ['a', 'c'],
  ]);
  expect(keys().all()).toEqual(['a', 'b', 'c', 'own']);
});

test("a failure in the middle of a query reaches the caller, and the core's stop ends a pass where it stands", async () => {
  await startOfflineCore();
  for (const key of ['a', 'b']) add(key);
  const seen: string[] = [];
  function* walk(fails: boolean): Steps {
    for (const key of keys().iterate()) {
      seen.push(key);
      yield;
      if (fails) throw new Error('No good.');
    }
  }
  await expect(inTurns(fromSnapshot(walk(true)))).rejects.toThrow('No good.');

  // The first step pushes "a" at once. The stop then ends the generator at its `yield`, so two
  // turns later "b" is still unread; the other "a" is from the failing walk.
  void inTurns(fromSnapshot(walk(false)));
  stopCore();
  await nextTurn();
  await nextTurn();
  expect(seen).toEqual(['a', 'a']);
});

test('a pass leaves most turns to what somebody waits for, and goes on all the same', async () => {
  await startOfflineCore();
  const counts = { pass: 0, screen: 0 };
  function* count(who: keyof typeof counts, steps: number): Steps {
    for (; counts[who] < steps; counts[who]++) yield;
  }
  const pass = inTurns(count('pass', 100));
  // While `awaited` runs, a step of the pass takes ten turns and a step of the screen takes one.
  // Fifty screen steps therefore leave the pass about five, well under the limit of ten below.
  await awaited(() => promptly(count('screen', 50)));
  expect(counts.pass).toBeGreaterThan(0);
  expect(counts.pass).toBeLessThan(10);
  await pass;
  expect(counts.pass).toBe(100);
});
