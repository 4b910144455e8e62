/** What a benchmark is made of. */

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
