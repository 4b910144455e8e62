/*
 * Pins down the timing rules of the async helpers: who shares a run, what waits for what, and when
 * a timer ends the wait. Tests that depend on milliseconds run under a started clock, which they
 * drive themselves.
 */
import { expect, test } from 'vitest';
import { startClock } from '#testing/clock';
import { mapConcurrently, nextTurn, SerialQueues, singleFlight, withAbortAfter, withTimeout } from './async';
import { sleep } from './clock';

test('callers share a run in flight, and a failed run does not stick', async () => {
  let runs = 0;
  const job = singleFlight(async () => {
    runs += 1;
    if (runs === 1) throw new Error('first');
    return runs;
  });
  // Both calls get the failure of run 1. With a run each, the second would have been fulfilled
  // with 2.
  expect(await Promise.allSettled([job(), job()])).toMatchObject([{ status: 'rejected' }, { status: 'rejected' }]);
  expect(await Promise.all([job(), job()])).toEqual([2, 2]);
});

test('a queue keeps its order past a failure, and does not hold up another key', async () => {
  const queues = new SerialQueues<string>();
  const order: string[] = [];
  await Promise.allSettled([
    queues.run('a', async () => {
      // Holds a1 back for a turn of the event loop. That lets b1 go first, and would let a2
      // overtake if jobs of one key did not wait.
      await nextTurn();
      order.push('a1');
      throw new Error('failed');
    }),
    queues.run('a', async () => order.push('a2')),
    queues.run('b', async () => order.push('b1')),
  ]);
  expect(order).toEqual(['b1', 'a1', 'a2']);
});

test('concurrent jobs stay within the limit and answer in order', async () => {
  const clock = startClock();
  let running = 0;
  let most = 0;
  const mapped = mapConcurrently([30, 10, 20, 5], 2, async (ms) => {
    running += 1;
    most = Math.max(most, running);
    await sleep(ms);
    running -= 1;
    return ms;
  });
  // The job of 10 ms ends before the one of 30 ms, so this order shows that results are placed by
  // index.
  expect(await clock.run(mapped)).toEqual([30, 10, 20, 5]);
  expect(most).toBe(2);
});

test('late work gives way to the fallback', async () => {
  const clock = startClock();
  const race = (ms: number) =>
    clock.run(
      withTimeout(
        sleep(ms).then(() => 'live'),
        100,
        () => 'stored',
      ),
    );
  // The deadline is 100 ms: 99 is just in time, 101 just late.
  expect([await race(99), await race(101)]).toEqual(['live', 'stored']);
});

test('a request has its time anew whenever it moves, and leaves no timer behind', async () => {
  const clock = startClock();
  const request = withAbortAfter(100, async (signal, moved) => {
    await sleep(99);
    // Starts the 100 ms again at 99, so the request may last 198 ms in all.
    moved();
    await sleep(99);
    return { signal, moved };
  });
  const { signal, moved } = await clock.run(request);
  // A call after the end must set no timer. If it did, the jump of 101 ms would reach it and the
  // signal would be aborted.
  moved();
  await clock.jump(101);
  expect(signal.aborted).toBe(false);
});
