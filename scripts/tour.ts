/**
 * `npm run tour [-- FILTER…] [--small]` walks the demo in the real window and writes a picture of each stop, in Night
 * and Day, into `.local/tour/<feature>/`. A filter is the start of "<feature>/<stop>"; --small takes the smallest window.
 * `npm run tour -- --readme` visits only the stops that the README shows, and renews their copies in `docs/pictures/`.
 */
import { readdirSync, writeFileSync } from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';
import { parseArgs } from 'node:util';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import type { Size } from '#host/host';
import type { DemoPersonName } from '#sandbox/demo/people';
import { seedDemo } from '#sandbox/demo/seed';
import { startSandbox } from '#sandbox/sandbox';
import { errorText } from '#shared/errors';
import { keepDayOfTheChecks, keepRunsTime, leadMs } from '#testing/as-of';
import { loadDemo } from '#testing/demo/open';
import { AppWindow, LARGEST_VIEW, SMALLEST_VIEW } from '#testing/window/app';
import { skipIntro } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';
import { BRISK_CORE, bundleForThisRun, LOCAL, ROOT } from './lib/bundle';

const STOPS = join(ROOT, 'e2e/tour');
const PICTURES = join(LOCAL, 'tour');
const THEMES = { night: 'dark', day: 'light' };

/** The stops that the README shows, each in one theme. A person finds each of them in the demo as it opens. */
const README_PICTURES: Record<string, keyof typeof THEMES> = {
  'bank/tab': 'night',
  'role-homes/fleet': 'day',
  'dashboard/vessel': 'night',
  'ledger/drawer': 'night',
  'to-pay/board': 'day',
  'to-pay/records': 'day',
  'tax/vat': 'night',
  'budget/overview': 'night',
  'cash/forecast': 'day',
  'provisioning/home': 'day',
  'payroll/runs': 'night',
  'vessel/yacht': 'day',
  'vessel/voyage': 'night',
  'invoicing/list': 'day',
  'ask/by-category': 'night',
};
/** Small enough to be read in the README's two columns. */
const README_VIEW = { width: 1440, height: 900 };
/** Lets the window grow with its screen, which otherwise scrolls within it. */
const WHOLE_SCREEN = 'html, body { height: auto; min-height: 100vh } body.shell, .tc-module { overflow: visible }';
/** Small print stays sharp. */
const WEBP_QUALITY = 75;

const { values, positionals } = parseArgs({
  options: { small: { type: 'boolean' }, readme: { type: 'boolean' } },
  allowPositionals: true,
});
const filters = values.readme ? Object.keys(README_PICTURES) : positionals;

function isWanted(name: string): boolean {
  if (values.readme) return filters.includes(name);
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

async function keepForReadme(stop: Stop, picture: Buffer): Promise<void> {
  const image = await loadImage(picture);
  const canvas = createCanvas(image.width, image.height);
  canvas.getContext('2d').drawImage(image, 0, 0);
  const path = join(ROOT, 'docs/pictures', `${stop.name.replace('/', '-')}.webp`);
  writeFileSync(path, await canvas.encode('webp', WEBP_QUALITY));
  console.log(relative(ROOT, path));
}

async function shoot(app: AppWindow, stop: Stop): Promise<void> {
  await app.open('shell');
  const page = (await stop.go(app)) ?? app.page;
  const fullPage = stop.fullPage && !values.readme;
  const style = `${values.readme ? '.toast { display: none }' : ''} ${fullPage ? WHOLE_SCREEN : ''}`;
  for (const [theme, resolved] of Object.entries(THEMES)) {
    await page.evaluate((value) => document.documentElement.setAttribute('data-theme-resolved', value), resolved);
    // A map is built again for each theme.
    await page.locator('.vy-map[aria-busy="true"]:visible').waitFor({ state: 'detached' });
    const path = join(PICTURES, `${stop.name}${values.small ? '-small' : ''}-${theme}.png`);
    const picture = await page.screenshot({ path, animations: 'disabled', fullPage, style });
    console.log(relative(ROOT, path));
    if (values.readme && README_PICTURES[stop.name] === theme) await keepForReadme(stop, picture);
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

function viewSize(): Size {
  if (values.readme) return README_VIEW;
  return values.small ? SMALLEST_VIEW : LARGEST_VIEW;
}

/** Visits one person's stops on a demo of their own; null is nobody, signed out. */
async function walkAs(as: DemoPersonName | null, build: string, stops: Stop[]): Promise<string[]> {
  const sandbox = await startSandbox();
  const computer = as ? await loadDemo(build, sandbox, as) : undefined;
  const app = new AppWindow(build, sandbox, { as: as ?? undefined, view: viewSize(), computer, env: stops[0]?.env });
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
  const build = await bundleForThisRun({ core: BRISK_CORE, developerPages: true, leadMs: leadMs() });
  const walks = [...Map.groupBy(stops, ({ name, env }) => (env ? name : dirname(name))).values()].flatMap((feature) => [
    ...Map.groupBy(feature, (stop) => (stop.signedOut ? null : (stop.as ?? 'manager'))),
  ]);
  const failures: string[] = [];
  for (const [as, own] of walks) failures.push(...(await walkAs(as, build, own)));
  return failures;
}

// On other days the demo's orders can stand elsewhere than its stops expect.
keepDayOfTheChecks();
keepRunsTime();
const stops = await loadStops();
const unmatched = filters.filter((filter) => !stops.some(({ name }) => name.startsWith(filter)));
const failures = unmatched.length > 0 ? [`No stop begins with ${unmatched.join(' or ')}.`] : await walk(stops);
for (const failure of failures) console.error(failure);
process.exit(failures.length > 0 ? 1 : 0);
