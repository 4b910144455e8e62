/** `npm run simulate -- [--seeds 200] [--from 1] [--jobs 4]` runs many seeds; `--seed 17` runs one and tells its steps. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { availableParallelism } from 'node:os';
import { text } from 'node:stream/consumers';
import { parseArgs } from 'node:util';
import { mapConcurrently } from '#shared/async';
import { chunk, range } from '#shared/collections';
import { isPositiveInteger } from '#shared/values';
import { ROOT } from './lib/bundle';

/** Starting the test runner costs half as much as a seed. */
const SEEDS_PER_PROCESS = 5;

const { values } = parseArgs({
  options: {
    seed: { type: 'string' },
    seeds: { type: 'string', default: '200' },
    from: { type: 'string', default: '1' },
    jobs: { type: 'string', default: String(Math.ceil(availableParallelism() / 2)) },
  },
});

function option(name: keyof typeof values): number {
  const value = Number(values[name]);
  if (isPositiveInteger(value)) return value;
  console.error(`--${name} needs a whole number above zero.`);
  return process.exit(2);
}

const isReplay = values.seed !== undefined;
const seeds = isReplay ? [option('seed')] : range(option('seeds')).map((index) => option('from') + index);

/** Runs the seeds one after another, and answers those that failed. */
async function runBatch(batch: number[]): Promise<number[]> {
  const child = spawn('vitest', ['run', 'testing/simulation', '--reporter=default', `--silent=${!isReplay}`], {
    cwd: ROOT,
    env: { ...process.env, NO_COLOR: '1', SIMULATION_SEEDS: batch.join() },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  const [out, errors, [status]] = await Promise.all([text(child.stdout), text(child.stderr), once(child, 'close')]);
  if (status !== 0 || isReplay) console.log(out + errors);
  const named = batch.filter((seed) => out.includes(`× seed ${seed} `));
  // A process that failed without naming a seed proves none of them.
  const failed = status !== 0 && named.length === 0 ? batch : named;
  console.log(batch.map((seed) => `${failed.includes(seed) ? '✗' : '✓'} ${seed}`).join('  '));
  return failed;
}

const failed = (await mapConcurrently(chunk(seeds, SEEDS_PER_PROCESS), option('jobs'), runBatch)).flat();
if (failed.length > 0) console.log(`Failed: ${failed.join(', ')}`);
console.log(`seeds: ${seeds.length - failed.length} passed, ${failed.length} failed`);
process.exit(failed.length > 0 ? 1 : 0);
