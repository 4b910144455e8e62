/** Work that nobody waits for. Its failure is logged and never stops the app or the call that started it. */
import { after, type Cancel, every } from '#shared/clock';
import { errorText } from '#shared/errors';
import { log } from './log';

type Job = () => unknown;

const running = new Set<Promise<void>>();

/** Runs a step whose failure must not stop the next one. `what` begins with a tag: "[vat] pass". */
export async function attempt(what: string, job: Job): Promise<void> {
  try {
    await job();
  } catch (error) {
    log.warn(`${what} failed — ${errorText(error, 200)}`);
  }
}

/** Starts the job now and does not wait for it. */
export function background(what: string, job: Job): void {
  const run = attempt(what, job).finally(() => running.delete(run));
  running.add(run);
}

/** Starts the job once the code now running has finished. Deferred jobs start in the order in which they were given. */
export function defer(what: string, job: Job): void {
  background(what, () => Promise.resolve().then(job));
}

export function backgroundAfter(ms: number, what: string, job: Job): Cancel {
  return after(ms, () => background(what, job));
}

export function backgroundEvery(ms: number, what: string, job: Job): Cancel {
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
