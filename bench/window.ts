/**
 * The built app in its window, signed in and with every background job on, over 100,000 transactions and 10,000
 * documents. Its floors are the same app over the plain demo.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { companiesOn } from '#testing/password-sign-in';
import type { AppWindow } from '#testing/window/app';
import { shellBooted } from '#testing/window/demo';
import { bundleForThisRun } from '../scripts/lib/bundle';
import { type Benchmark, type Figure, MEGABYTE, timeOnce } from './frame/measure';
import { timeBudget } from './window/budget';
import { growCompany } from './window/large-company';
import { timeProvisioning } from './window/provisioning';
import { longest, memoryNow, readings, untilRested } from './window/readings';
import { changeOneStatus, timeTabs } from './window/screens';
import { firstVersion } from './window/vault';
import { withApp } from './window/with-app';

/** What a screen may take beyond the reads that it is drawn from. */
const DRAWING_MS = 150;
/**
 * Both the time that measureLarge waits after a launch and the stretch in which it looks for the
 * longest pause, so the two must stay the same.
 */
const WATCHED_MS = 2 * MINUTE_MS;
/** The engine hands memory back only once it has seen the process idle for a while. */
const LONG_REST_SECONDS = 40;

/**
 * Settles once the shell has booted and not when the process has started; a timed launch therefore
 * ends at a usable window.
 */
async function launch(app: AppWindow): Promise<void> {
  await app.start();
  await shellBooted(app);
}

/**
 * As on any day after the first. During the first launch this process, which also plays the service, still clears away
 * what it has prepared, and lets the app wait.
 */
async function timeLaterLaunch(app: AppWindow): Promise<number> {
  // Stopping is left out of the time. The caller has to be done with the running app, as this ends
  // it.
  await app.stop();
  return timeOnce(() => launch(app));
}

/**
 * The tabs are opened before the memory is read, and the second launch comes last because it stops
 * the app that the other figures need.
 */
async function measurePlain(app: AppWindow) {
  await launch(app);
  const figures = { tabs: await timeTabs(app), memory: memoryNow(app) };
  return { ...figures, launch: await timeLaterLaunch(app) };
}

async function measureLarge(app: AppWindow) {
  // Has to come before the launch, as it writes to the database of an app that is not running.
  growCompany(app.userData, app.sandbox);
  // Both are taken just before the launch. The vault's figures need the moment it began and the
  // place in the log where its own text starts.
  const [launchedAt, logBefore] = [performance.now(), app.logText().length];
  await launch(app);
  // Waits for what is left of the two minutes: after a launch of 3 seconds, 117 more.
  await pause(launchedAt + WATCHED_MS - performance.now());
  const pauses = {
    time: longest(readings(app, 'pause'), WATCHED_MS),
    work: longest(readings(app, 'work'), WATCHED_MS),
  };
  // The vault's first version is awaited before the memory and the screens, so that its work does
  // not weigh on their figures.
  const vault = await firstVersion(app, launchedAt, logBefore);
  await untilRested(app, LONG_REST_SECONDS);
  const memory = memoryNow(app);
  // The number of pauses so far. Cutting that many off the later readings leaves those from the
  // use of the screens, without the ones from the launch and the vault.
  const pausesBefore = readings(app, 'pause').length;
  const tabs = await timeTabs(app);
  const { mcId } = await companiesOn(app);
  const change = await changeOneStatus(app, mcId);
  const budget = await timeBudget(app, mcId);
  const provisioning = await timeProvisioning(app, mcId);
  const laterPause = longest(readings(app, 'pause').slice(pausesBefore));
  const figures = { memory, pauses, laterPause, vault, tabs, change, budget, provisioning };
  return { ...figures, launch: await timeLaterLaunch(app) };
}

export const run: Benchmark = async (): Promise<Figure[]> => {
  // One build serves both runs, so the plain demo and the large company differ in their data and
  // not in their code.
  const build = await bundleForThisRun();
  // The runs follow one another, as two apps at once would take processor time from each other.
  const plain = await withApp(build, measurePlain);
  const large = await withApp(build, measureLarge);
  const { provisioning, vault } = large;
  // Value and floor are divided by the same number, which keeps them comparable: 1 leaves a launch
  // in milliseconds, and MEGABYTE turns bytes into megabytes.
  const beside = (what: 'launch' | 'memory', per = 1) => ({
    value: large[what] / per,
    floor: { name: 'the plain demo', value: plain[what] / per },
  });
  // The three budget screens share one floor. If the report and the series take 200 ms together,
  // each screen may take 600.
  const ofBudget = (what: keyof typeof large.budget) => ({
    value: large.budget[what],
    floor: { name: 'one report and one series', value: large.budget.floor },
    target: { timesFloor: 3 },
  });
  // The allowance is added to the reads and not multiplied: reads of 120 ms let the screen take
  // 270.
  const drawn = (value: number, reads: number) => ({
    value,
    floor: { name: 'its reads', value: reads },
    target: { atMost: reads + DRAWING_MS },
  });
  // A tab that the plain demo did not time gets NaN as its floor, since a zero would pass for a
  // measured time.
  const tabs = [...large.tabs].map(([name, value]) => ({
    name: `${name}, from click to figures`,
    value,
    floor: { name: 'the plain demo', value: plain.tabs.get(name) ?? Number.NaN },
    target: { atMost: 500 },
  }));
  return [
    { name: 'launch to a usable window', ...beside('launch'), target: { atMost: 1800 } },
    { name: 'the longest pause in the first two minutes', value: large.pauses.time, target: { atMost: 150 } },
    { name: 'the most processor time in one pause', value: large.pauses.work },
    { name: "the core's memory at rest", ...beside('memory', MEGABYTE), unit: 'MB', target: { atMost: 400 } },
    {
      name: "the vault's first version, with the owner's view",
      value: vault.ms / SECOND_MS,
      unit: 's',
      floor: { name: 'the pace of its uploads', value: vault.paced / SECOND_MS },
    },
    { name: 'the longest pause until then', value: vault.longestPause, target: { atMost: 150 } },
    { name: 'the most memory until then', value: vault.mostMemory, unit: 'MB' },
    ...tabs,
    { name: 'a changed status shows on its row', value: large.change.ms },
    { name: 'other rows repainted by it', value: large.change.otherRows, unit: 'rows', target: { atMost: 0 } },
    { name: 'the budget, from click to its months', ...ofBudget('open') },
    { name: 'a month of the budget, from click to its days', ...ofBudget('month') },
    { name: "the budget's grid, from click to cells", ...ofBudget('grid') },
    { name: '2,000 orders, from click to rows', ...drawn(provisioning.orders, provisioning.orderReads) },
    { name: '3,000 items of stock, from click to rows', ...drawn(provisioning.stock, provisioning.stockReads) },
    { name: 'the longest pause while using those screens', value: large.laterPause, target: { atMost: 150 } },
  ];
};
