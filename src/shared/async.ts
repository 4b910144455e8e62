import { after } from './clock';
import { range } from './collections';

/** Calls made while the job runs share that run's result; the next call after it starts a new run. */
export function singleFlight<Result>(job: () => Promise<Result>): () => Promise<Result> {
  const flights = new SingleFlights<null, Result>();
  return () => flights.run(null, job);
}

/** At most one run for each key, such as a company; callers that come meanwhile share its result. */
export class SingleFlights<Key, Result> {
  readonly #running = new Map<Key, Promise<Result>>();

  run(key: Key, job: () => Promise<Result>): Promise<Result> {
    const running = this.#running.get(key);
    if (running) return running;
    const flight = job().finally(() => {
      if (this.#running.get(key) === flight) this.#running.delete(key);
    });
    this.#running.set(key, flight);
    return flight;
  }

  has(key: Key): boolean {
    return this.#running.has(key);
  }

  clear(): void {
    this.#running.clear();
  }
}

/** Runs the jobs of each key one after the other, in the order given. A failure reaches its own caller only. */
export class SerialQueues<Key> {
  readonly #tails = new Map<Key, Promise<unknown>>();

  run<Result>(key: Key, job: () => Promise<Result>): Promise<Result> {
    const result = (this.#tails.get(key) ?? Promise.resolve()).then(job);
    const release = (): void => {
      if (this.#tails.get(key) === tail) this.#tails.delete(key);
    };
    const tail = result.then(release, release);
    this.#tails.set(key, tail);
    return result;
  }

  clear(): void {
    this.#tails.clear();
  }
}

/** Maps with at most `limit` jobs at a time and keeps the order. After a failure no further job starts. */
export async function mapConcurrently<Item, Result>(
  items: readonly Item[],
  limit: number,
  job: (item: Item, index: number) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  const waiting = items.entries();
  let failed = false;
  async function work(): Promise<void> {
    for (const [index, item] of waiting) {
      if (failed) return;
      try {
        results[index] = await job(item, index);
      } catch (error) {
        failed = true;
        throw error;
      }
    }
  }
  await Promise.all(range(Math.min(limit, items.length)).map(work));
  return results;
}

/** The work's result or, when it is late, what `onTimeout` answers or throws. The work itself goes on. */
export async function withTimeout<Result, Late = never>(
  work: Promise<Result>,
  ms: number,
  onTimeout: () => Late | Promise<Late>,
): Promise<Result | Late> {
  const deadline = Promise.withResolvers<null>();
  const cancel = after(ms, () => deadline.resolve(null));
  const inTime = await Promise.race([work.then((result) => ({ result })), deadline.promise]).finally(cancel);
  return inTime ? inTime.result : onTimeout();
}

/**
 * Runs a request with a signal that aborts, with a "TimeoutError", when the request takes longer than `ms`. The time
 * starts anew each time the request says that it has moved.
 */
export async function withAbortAfter<Result>(
  ms: number,
  request: (signal: AbortSignal, moved: () => void) => Promise<Result>,
): Promise<Result> {
  const controller = new AbortController();
  const abort = () => controller.abort(new DOMException('The request timed out.', 'TimeoutError'));
  let cancel = after(ms, abort);
  let isOver = false;
  /** A refusal can come while the rest is still being sent. */
  function moved(): void {
    if (isOver) return;
    cancel();
    cancel = after(ms, abort);
  }
  try {
    return await request(controller.signal, moved);
  } finally {
    isOver = true;
    cancel();
  }
}

/** Sleeps, and wakes at once when the signal aborts. Answers whether it slept to the end. */
export function sleepUnlessAborted(ms: number, signal: AbortSignal): Promise<boolean> {
  if (signal.aborted) return Promise.resolve(false);
  return new Promise((resolve) => {
    const cancel = after(ms, wake);
    signal.addEventListener('abort', wake);
    function wake(): void {
      cancel();
      signal.removeEventListener('abort', wake);
      resolve(!signal.aborted);
    }
  });
}

/** Lets the event loop turn once. No time has to pass, so it also goes on under a clock that stands still. */
export function nextTurn(): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });
}

/** Hands over the items a slice at a time and lets the event loop turn in between, so that windows stay alive. */
export async function inSlices<Item>(
  items: readonly Item[],
  size: number,
  work: (slice: Item[]) => void,
): Promise<void> {
  for (let start = 0; start < items.length; start += size) {
    if (start > 0) await nextTurn();
    work(items.slice(start, start + size));
  }
}
