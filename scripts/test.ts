/** `npm test` runs every check, also after one has failed, and ends with the list of those that did. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { ROOT } from './lib/bundle';

type Checks = Record<string, [command: string, ...args: string[]]>;

/** Quick, and silent when all is well, so they run side by side. */
const STATIC_CHECKS: Checks = {
  'format and lint': ['biome', 'ci', '--error-on-warnings'],
  types: ['tsc', '--noEmit'],
  layers: ['tsx', 'scripts/check-layers.ts'],
  'dead code': ['knip'],
};

const RUNS: Checks = {
  'unit tests': ['vitest', 'run'],
  build: ['tsx', 'scripts/build.ts'],
  'self-check': ['node', 'dist/main.js', '--tolvik-self-check'],
  'window journeys': ['playwright', 'test'],
};

async function passes([name, [command, ...args]]: [string, Checks[string]]): Promise<[string, boolean]> {
  const startedAt = performance.now();
  const [status] = await once(spawn(command, args, { cwd: ROOT, stdio: ['ignore', 'inherit', 'inherit'] }), 'close');
  const seconds = Math.round((performance.now() - startedAt) / 1000);
  console.log(`${status === 0 ? '✓' : '✗'} ${name} (${seconds} s)`);
  return [name, status === 0];
}

const results = await Promise.all(Object.entries(STATIC_CHECKS).map(passes));
for (const run of Object.entries(RUNS)) results.push(await passes(run));

const failed = results.filter(([, passed]) => !passed).map(([name]) => name);
if (failed.length > 0) console.log(`Failed: ${failed.join(', ')}`);
console.log(`checks: ${results.length - failed.length} passed, ${failed.length} failed`);
process.exit(failed.length > 0 ? 1 : 0);
