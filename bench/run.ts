/** `npm run bench -- NAME…` runs those files of this folder; with no name, all of them. */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import type { Benchmark, Figure } from './measure';

const NOT_BENCHMARKS = ['run', 'measure'];

function figureLine({ name, ms, floor }: Figure): string {
  const time = (value: number) => `${value.toFixed(value < 1 ? 3 : 1)} ms`.padStart(11);
  const ratio = `${(ms / floor.ms).toFixed(1)}×`.padStart(8);
  return `  ${name.padEnd(40)}${time(ms)}${ratio} its floor of${time(floor.ms)}  (${floor.name})`;
}

async function runBenchmark(name: string): Promise<void> {
  const { run }: { run: Benchmark } = await import(`./${name}.ts`);
  const folder = mkdtempSync(join(tmpdir(), 'thistlecomb-bench-'));
  try {
    console.log([name, ...(await run(folder)).map(figureLine)].join('\n'));
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

const known = readdirSync(import.meta.dirname)
  .filter((file) => file.endsWith('.ts'))
  .map((file) => basename(file, '.ts'))
  .filter((name) => !NOT_BENCHMARKS.includes(name));
const asked = process.argv.slice(2);
const unknown = asked.find((name) => !known.includes(name));
if (unknown) {
  console.error(`There is no benchmark "${unknown}". There are: ${known.join(', ')}.`);
  process.exit(1);
}
for (const name of asked.length > 0 ? asked : known) await runBenchmark(name);
