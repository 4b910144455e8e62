/** `npm test` runs every check, also after one has failed, and ends with the list of those that did. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { keepDayOfTheChecks } from '#testing/as-of';
import { buildFolder, ROOT } from './lib/bundle';

type Checks = Record<string, [command: string, ...args: string[]]>;

/** Lanes run side by side, and the checks of a lane in turn. All but the unit tests say little when all is well. */
const LANES: Checks[] = [
  { 'unit tests': ['vitest', 'run'] },
  {
    demo: ['tsx', 'scripts/prepare-demo.ts'],
    // Playwright compiles all files of the journeys to look for one without a name, and keeps them. In a fresh checkout
    // every core but one would wait for that.
    'journeys compiled': ['playwright', 'test', '--list', '--grep=^$', '--pass-with-no-tests'],
  },
  {
    'format and lint': ['biome', 'ci', '--error-on-warnings'],
    types: ['tsc', '--noEmit'],
    layers: ['tsx', 'scripts/check-layers.ts'],
    'dead code': ['knip'],
    build: ['tsx', 'scripts/build.ts'],
    'self-check': ['node', 'dist/main.js', '--tolvik-self-check'],
  },
];

/** They run in real time, so they get the machine to themselves. */
const JOURNEYS: Checks = { 'window journeys': ['playwright', 'test'] };

async function passes([name, [command, ...args]]: [string, Checks[string]]): Promise<[string, boolean]> {
  const startedAt = performance.now();
  const [status] = await once(spawn(command, args, { cwd: ROOT, stdio: ['ignore', 'inherit', 'inherit'] }), 'close');
  const seconds = Math.round((performance.now() - startedAt) / 1000);
  console.log(`${status === 0 ? '✓' : '✗'} ${name} (${seconds} s)`);
  return [name, status === 0];
}

async function inTurn(checks: Checks): Promise<[string, boolean][]> {
  const outcomes: [string, boolean][] = [];
  for (const check of Object.entries(checks)) outcomes.push(await passes(check));
  return outcomes;
}

keepDayOfTheChecks();
process.env.JOURNEY_BUILD = buildFolder();
// On Linux memory then comes in large pages, which spares a journey about a twentieth of its processor time.
process.env.GLIBC_TUNABLES ??= 'glibc.malloc.hugetlb=1';
const results = (await Promise.all(LANES.map(inTurn))).flat();
results.push(...(await inTurn(JOURNEYS)));

const failed = results.filter(([, passed]) => !passed).map(([name]) => name);
if (failed.length > 0) console.log(`Failed: ${failed.join(', ')}`);
console.log(`checks: ${results.length - failed.length} passed, ${failed.length} failed`);
process.exit(failed.length > 0 ? 1 : 0);
