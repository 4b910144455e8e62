/** Work that nobody waits for. Its failure is logged and never stops the app or the call that started it. */
import { after, type Cancel, every } from '#shared/clock';
import { errorText } from '#shared/errors';
import { log } from './log';
import type { Steps } from './steps';

/** Never `Steps`, which do nothing by themselves: forgotten here, nobody would notice. */
type Job<Result> = () => Result extends Steps<unknown> ? never : Result;

const running = new Set<Promise<void>>();

/** Runs a step whose failure must not stop the next one. `what` begins with a tag: "[vat] pass". */
export async function attempt<Result>(what: string, job: Job<Result>): Promise<void> {
  try {
    await job();
  } catch (error) {
    log.warn(`${what} failed — ${errorText(error, 200)}`);
  }
}

/** Starts the job now and does not wait for it. */
export function background<Result>(what: string, job: Job<Result>): void {
  const run = attempt(what, job).finally(() => running.delete(run));
  running.add(run);
}

/** Starts the job once the code now running has finished. Deferred jobs start in the order in which they were given. */
export function defer<Result>(what: string, job: Job<Result>): void {
  background(what, () => Promise.resolve().then(job));
}

export function backgroundAfter<Result>(ms: number, what: string, job: Job<Result>): Cancel {
  return after(ms, () => background(what, job));
}

export function backgroundEvery<Result>(ms: number, what: string, job: Job<Result>): Cancel {
  return every(ms, () => background(what, job));
}

/** Waits until no job runs, those started meanwhile included. A job that sleeps needs the clock to move. */
export async function backgroundIdle(): Promise<void> {
  while (running.size > 0) await Promise.all(running);
}

/** Stops waiting for the jobs of a core that has stopped: with their timers ended, some would never finish. */
export function abandonBackground(): void {
  running.clear();
}
