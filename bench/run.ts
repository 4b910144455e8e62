/** `npm run bench -- NAME…` runs those files of this folder; with no name, all of them. It fails if a target is missed. */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { loadavg, tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { plural } from '#shared/text';
import type { Figure } from './frame/measure';
import { isMissed, table } from './frame/table';

const SHOWN_OF_A_FAILURE = 4000;

/** Each has a process of its own, so that none inherits another's memory or warmed-up code. Null when it failed. */
async function runBenchmark(name: string): Promise<Figure[] | null> {
  const folder = mkdtempSync(join(tmpdir(), 'thistlecomb-bench-'));
  const child = fork(join(import.meta.dirname, 'frame/process.ts'), [name, folder], {
    stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
  });
  let figures: Figure[] | null = null;
  // The figures come as a single message. Its absence, not the exit code, is what counts as
  // failure.
  child.once('message', (message: Figure[]) => {
    figures = message;
  });
  // The errors are read while the child runs, as a full pipe would block it. After `close` the
  // folder is no longer in use and can go.
  const [said] = await Promise.all([child.stderr && text(child.stderr), once(child, 'close')]);
  rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
  if (!figures) console.error(said?.slice(-SHOWN_OF_A_FAILURE));
  return figures;
}

/**
 * Any `.ts` file directly in this folder counts as a benchmark, except this one. Helpers therefore
 * belong in `frame/`.
 */
const known = readdirSync(import.meta.dirname)
  .filter((file) => file.endsWith('.ts') && file !== basename(import.meta.filename))
  .map((file) => basename(file, '.ts'));
const asked = process.argv.slice(2);
/**
 * Checked before anything runs, so that a mistyped name does not surface only after minutes of
 * work.
 */
const unknown = asked.find((name) => !known.includes(name));
if (unknown) {
  console.error(`There is no benchmark "${unknown}". There are: ${known.join(', ')}.`);
  process.exit(1);
}

const results = new Map<string, Figure[]>();
const problems: string[] = [];
for (const name of asked.length > 0 ? asked : known) {
  console.log(`Running ${name}, at a load of ${loadavg()[0]?.toFixed(1)}…`);
  const figures = await runBenchmark(name);
  // A failed benchmark becomes a problem in the list, and the others still run.
  if (figures) results.set(name, figures);
  else problems.push(`${name} did not run to its end`);
  problems.push(...(figures ?? []).filter(isMissed).map((figure) => `${name} misses its target: ${figure.name}`));
}

console.log(`\n${table(results)}\n`);
console.log(
  problems.length > 0 ? [`${plural(problems.length, 'problem')}:`, ...problems].join('\n  ') : 'Every target is met.',
);
// Setting the code instead of exiting lets the output above be written to its end.
process.exitCode = problems.length > 0 ? 1 : 0;
