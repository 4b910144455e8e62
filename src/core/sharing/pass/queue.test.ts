/*
 * Checks the order, sharing and limits of the queue with runs that end only when a test lets them.
 * `heldQueue` notes each start, with "!" for a forced one, and `finish` opens that run's gate,
 * then yields a turn so that the worker can take the next company.
 */
import { expect, test } from 'vitest';
import { nextTurn } from '#shared/async';
import { SyncQueue } from './queue';

function heldQueue(options: ConstructorParameters<typeof SyncQueue>[1]) {
  const started: string[] = [];
  const gates = new Map<number, () => void>();
  const queue = new SyncQueue((id, force) => {
    started.push(`${id}${force ? '!' : ''}`);
    return new Promise((resolve) => gates.set(id, resolve));
  }, options);
  function finish(id: number) {
    gates.get(id)?.();
    return nextTurn();
  }
  return { queue, started, finish };
}

test('four companies run at once, and the one on screen is next although it came last', async () => {
  const { queue, started, finish } = heldQueue({ limit: 4 });
  for (const id of [1, 2, 3, 4, 5, 6]) void queue.push(id);
  queue.setOnScreen(6);
  // Four workers hold 1 to 4. Being on screen moves 6 ahead of 5 but interrupts no run.
  expect([queue.runningIds, queue.pending]).toEqual([
    [1, 2, 3, 4],
    [6, 5],
  ]);
  await finish(2);
  expect(started).toEqual(['1', '2', '3', '4', '6']);
});

test('requests for a waiting company share one run, forced when any of them was; a removed one never runs', async () => {
  const { queue, started, finish } = heldQueue({});
  for (const id of [1, 2]) void queue.push(id);
  const removed = queue.push(4);
  const callers = [queue.push(3), queue.push(3, { force: true, front: true }), queue.push(3)];
  queue.remove(4);
  await removed;
  // Company 1 holds the single default worker. The second push moved 3 ahead of 2, and the third
  // joined it in place.
  expect(queue.pending).toEqual([3, 2]);
  await finish(1);
  await finish(3);
  await Promise.all(callers);
  expect(started).toEqual(['1', '3!', '2']);
});

test.each([
  { queueRunning: false, force: false, runs: ['1'] },
  { queueRunning: false, force: true, runs: ['1', '1!'] },
  { queueRunning: true, force: false, runs: ['1', '1'] },
])('a request for a running company never runs beside it: %o', async ({ queueRunning, force, runs }) => {
  // With a limit of 4 there are free workers, so only the check for running companies holds the
  // second request back.
  const { queue, started, finish } = heldQueue({ limit: 4, queueRunning });
  void queue.push(1);
  void queue.push(1, { force });
  await nextTurn();
  expect(started).toEqual(['1']);
  await finish(1);
  expect(started).toEqual(runs);
});
