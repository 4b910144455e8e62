/** Three cores under faults, from a seed. `npm run simulate` runs this file with other seeds. */
import { cpSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'vitest';
import { MINUTE_MS } from '#shared/days';
import { LOCAL } from '../../scripts/lib/bundle';
import { type Outcome, simulate } from './run';

/** Between them, the usual seeds disturb both banks, repeat a page of the log, ask the owner and cover every subject. */
const SEEDS = process.env.SIMULATION_SEEDS?.split(',').map(Number) ?? [1, 2, 3];
const FOLDER = join(LOCAL, 'simulation');

/** Keeps the devices' databases and logs, and answers the words of the failure. */
function report(seed: number, { problems, story, folders }: Outcome): string {
  const kept = join(FOLDER, `seed-${seed}`);
  rmSync(kept, { recursive: true, force: true });
  for (const [name, folder] of Object.entries(folders)) cpSync(folder, join(kept, name), { recursive: true });
  const replay = `Replay it with: npm run simulate -- --seed ${seed}`;
  const words = [`Seed ${seed} failed.`, ...problems, '', ...story, '', replay, `The devices' folders are in ${kept}`];
  writeFileSync(join(kept, 'story.txt'), `${words.join('\n')}\n`);
  return words.join('\n');
}

test.for(SEEDS)('seed %i comes to rest with nothing lost', { timeout: 10 * MINUTE_MS }, async (seed) => {
  const outcome = await simulate(seed);
  if (outcome.problems.length > 0) throw new Error(report(seed, outcome));
  console.log(outcome.story.join('\n'));
});
