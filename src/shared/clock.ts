/**
 * The one place that reads the time and waits, so that tests can replace both.
 */

/** Ends a timer. Calling it again, or after the timer has fired, does nothing. */
export type Cancel = () => void;

/** Why a clock is asked to wait: a `sleep`, the interval of `every`, or any other timer. */
export type Wait = 'pause' | 'interval' | 'timer';

export interface Clock {
  /** Milliseconds since the epoch. */
  now(): number;
  /** Milliseconds since some moment before the start. */
  steady(): number;
  schedule(ms: number, task: () => void, wait: Wait): Cancel;
}

/** A longer delay overflows the platform's timer, which then fires at once. */
const LONGEST_DELAY_MS = 2 ** 31 - 1;

export const systemClock: Clock = {
  now: () => Date.now(),
  steady: () => performance.now(),
  schedule(ms, task) {
    const timer = setTimeout(task, Math.min(ms, LONGEST_DELAY_MS));
    return () => clearTimeout(timer);
  },
};

let clock = systemClock;
const pending = new Set<Cancel>();

export function setClock(next: Clock): void {
  clock = next;
}

export function now(): number {
  return clock.now();
}

/** For how long something lasts: it goes on evenly while somebody puts the computer's clock right. It tells no date. */
export function steadyNow(): number {
  return clock.steady();
}

/** Whether that was less than so long ago. What lies further ahead was dated by a clock that has been put right since. */
export function isRecent(time: number, withinMs: number): boolean {
  return Math.abs(now() - time) < withinMs;
}

export function nowIso(): string {
  return new Date(now()).toISOString();
}

/** Runs the task once, after the delay. */
export function after(ms: number, task: () => void): Cancel {
  return start('timer', ms, task);
}

function start(wait: Wait, ms: number, task: () => void): Cancel {
  const cancel = (): void => {
    pending.delete(cancel);
    unschedule();
  };
  const run = (): void => {
    pending.delete(cancel);
    task();
  };
  const unschedule = clock.schedule(Math.max(0, ms), run, wait);
  pending.add(cancel);
  return cancel;
}

/** Runs the task at every interval, the first time one interval from now. A task that throws keeps its schedule. */
export function every(ms: number, task: () => void): Cancel {
  let cancelNext = start('interval', ms, tick);
  function tick(): void {
    cancelNext = start('interval', ms, tick);
    task();
  }
  return () => cancelNext();
}

export function sleep(ms: number): Promise<void> {
  return new Promise((resolve) => start('pause', ms, resolve));
}

/** Ends every timer, as the core does when it stops. Whatever is sleeping never wakes. */
export function cancelAllTimers(): void {
  for (const cancel of [...pending]) cancel();
}
