/** What a benchmark is made of. */

/** A time, beside the least that the same job can cost on this machine: its floor. */
export interface Figure {
  name: string;
  ms: number;
  floor: { name: string; ms: number };
}

/** What each file of `bench/` exports as `run`. The folder is empty, and is removed afterwards. */
export type Benchmark = (folder: string) => Promise<Figure[]>;

/** The median time of the work in milliseconds, after one run that warms it up. */
export async function measure(work: () => unknown, runs = 9): Promise<number> {
  await work();
  const times: number[] = [];
  for (let run = 0; run < runs; run++) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  return times.sort((one, other) => one - other)[Math.floor(runs / 2)] ?? Number.NaN;
}
