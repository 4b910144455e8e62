/** What a benchmark is made of. */
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as pause } from 'node:timers/promises';

/** Something measured, in milliseconds unless it names another unit. */
export interface Figure {
  name: string;
  value: number;
  unit?: string;
  /** The least that the same job can cost on this machine, measured in the same run. */
  floor?: { name: string; value: number };
  /** The most that it may be: an amount in its unit, or a multiple of its floor. */
  target?: { atMost: number } | { timesFloor: number };
}

/** What each file of `bench/` exports as `run`. The folder is empty, and is removed afterwards. */
export type Benchmark = (folder: string) => Promise<Figure[]>;

export const MEGABYTE = 1024 * 1024;
const A_FEW_BEATS_MS = 5;

/** For work that can be done only once. */
export async function timeOnce(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

export function median(values: readonly number[]): number {
  return values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)] ?? Number.NaN;
}

/** The median time of the work in milliseconds, after one run that warms it up. */
export async function measure(work: () => unknown, runs = 9): Promise<number> {
  await work();
  const times: number[] = [];
  for (let run = 0; run < runs; run++) times.push(await timeOnce(work));
  return median(times);
}

/**
 * Watches for how long the event loop is held up at a time, until the answer is called. That tells the longest stall, in
 * milliseconds.
 */
export async function watchStalls(): Promise<() => Promise<number>> {
  // What came before is none of it.
  await pause(A_FEW_BEATS_MS);
  const stalls = monitorEventLoopDelay({ resolution: 1 });
  stalls.enable();
  await pause(A_FEW_BEATS_MS);
  return async () => {
    // A stall is noted by the first beat after it.
    await pause(A_FEW_BEATS_MS);
    stalls.disable();
    return stalls.max / 1_000_000;
  };
}
