/**
 * `npm run tour [-- FILTER…] [--small]` walks the demo in the real window and writes a picture of each stop, in Night
 * and Day, into `.local/tour/<feature>/`. A filter is the start of "<feature>/<stop>"; --small takes the smallest window.
 */
import { readdirSync } from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';
import { parseArgs } from 'node:util';
import type { DemoPersonName } from '#sandbox/demo/people';
import { seedDemo } from '#sandbox/demo/seed';
import { startSandbox } from '#sandbox/sandbox';
import { errorText } from '#shared/errors';
import { loadDemo } from '#testing/demo/open';
import { AppWindow, LARGEST_VIEW, SMALLEST_VIEW } from '#testing/window/app';
import { skipIntro } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';
import { bundleForThisRun, LOCAL, ROOT } from './lib/bundle';

const STOPS = join(ROOT, 'e2e/tour');
const PICTURES = join(LOCAL, 'tour');
const THEMES = { night: 'dark', day: 'light' };

const { values, positionals: filters } = parseArgs({ options: { small: { type: 'boolean' } }, allowPositionals: true });

function isWanted(name: string): boolean {
  return filters.length === 0 || filters.some((filter) => name.startsWith(filter));
}

async function loadStops(): Promise<Stop[]> {
  const wanted: Stop[] = [];
  for (const file of readdirSync(STOPS).sort()) {
    const feature = basename(file, '.ts');
    if (!isWanted(feature) && !filters.some((filter) => filter.startsWith(`${feature}/`))) continue;
    const { stops }: { stops: Stop[] } = await import(join(STOPS, file));
    wanted.push(
      ...stops.map((stop) => ({ ...stop, name: `${feature}/${stop.name}` })).filter(({ name }) => isWanted(name)),
    );
  }
  return wanted;
}

async function shoot(app: AppWindow, stop: Stop): Promise<void> {
  await app.open('shell');
  const page = (await stop.go(app)) ?? app.page;
  for (const [theme, resolved] of Object.entries(THEMES)) {
    await page.evaluate((value) => document.documentElement.setAttribute('data-theme-resolved', value), resolved);
    const path = join(PICTURES, `${stop.name}${values.small ? '-small' : ''}-${theme}.png`);
    await page.screenshot({ path, animations: 'disabled', fullPage: stop.fullPage });
    console.log(relative(ROOT, path));
  }
}

/** A stop that fails does not keep the others from being seen. */
async function visit(app: AppWindow, stops: Stop[], failures: string[]): Promise<void> {
  for (const stop of stops) {
    try {
      await shoot(app, stop);
    } catch (error) {
      const path = join(PICTURES, `${stop.name}-failed.png`);
      failures.push(`${stop.name}: ${errorText(error)}\nSee ${relative(ROOT, path)}`);
      await app.page.screenshot({ path });
    }
  }
}

/** Visits one person's stops on a demo of their own; null is nobody, signed out. */
async function walkAs(as: DemoPersonName | null, build: string, stops: Stop[]): Promise<string[]> {
  const sandbox = await startSandbox();
  const computer = as ? await loadDemo(build, sandbox, as) : undefined;
  const app = new AppWindow(build, sandbox, { view: values.small ? SMALLEST_VIEW : LARGEST_VIEW, computer });
  const failures: string[] = [];
  try {
    await seedDemo(sandbox);
    await app.start();
    if (as) await skipIntro(app);
    await visit(app, stops, failures);
  } finally {
    failures.push(...(await app.dispose()), ...sandbox.problems());
    await sandbox.stop();
  }
  return failures;
}

/** Stops change the demo, so each feature's start from a fresh one. */
async function walk(stops: Stop[]): Promise<string[]> {
  const build = await bundleForThisRun({ developerPages: true });
  const walks = [...Map.groupBy(stops, ({ name }) => dirname(name)).values()].flatMap((feature) => [
    ...Map.groupBy(feature, (stop) => (stop.signedOut ? null : (stop.as ?? 'manager'))),
  ]);
  const failures: string[] = [];
  for (const [as, own] of walks) failures.push(...(await walkAs(as, build, own)));
  return failures;
}

const stops = await loadStops();
const failures = stops.length > 0 ? await walk(stops) : [`No stop begins with ${filters.join(' or ')}.`];
for (const failure of failures) console.error(failure);
process.exit(failures.length > 0 ? 1 : 0);
