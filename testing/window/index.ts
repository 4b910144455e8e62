/** Playwright's `test` with the app as a fixture. A page error, a crash line or a problem in the sandbox fails the test. */
import { test as base, expect } from '@playwright/test';
import { type Sandbox, startSandbox } from '#sandbox/sandbox';
import { inHeadlessShell } from '../../scripts/lib/headless-shell';
import { keepRunsTime } from '../as-of';
import { loadDemo, loadNewDemo } from '../demo/open';
import { companiesOn, type SignedInCompanies } from '../password-sign-in';
import { type AppOptions, AppWindow, type StartOptions } from './app';
import { openTab, type Place, signInToDemo } from './demo';

interface DemoOptions extends AppOptions, Place {
  /** Signs in on a new computer, before anybody has connected a bank or brought a document. */
  empty?: boolean;
  /** Leaves the window without a screen, for a journey that opens one itself before anything else. */
  blank?: boolean;
  /** Changes the sandbox after the demo is seeded and before the app starts. */
  prepare?(sandbox: Sandbox): unknown;
}

interface Fixtures {
  /** The build to run. */
  build: string;
  sandbox: Sandbox;
  /** Starts an app with a folder of its own: after the sandbox has been filled, with options, or as a second device. */
  launch(options?: AppOptions & StartOptions): Promise<AppWindow>;
  /** How `app` starts. */
  start: AppOptions & StartOptions;
  /** An app started on the empty sandbox. */
  app: AppWindow;
  /** Starts an app on the demo, signed in and open at a company's tab. A further call adds a device to the same world. */
  openDemo(options?: DemoOptions): Promise<SignedInCompanies & { app: AppWindow }>;
}

keepRunsTime();

export const test = base.extend<Fixtures>({
  build: process.env.JOURNEY_BUILD,

  // biome-ignore lint/correctness/noEmptyPattern: Playwright reads what a fixture needs from this pattern.
  async sandbox({}, use) {
    const sandbox = await startSandbox();
    await use(sandbox);
    await sandbox.stop();
    expect(sandbox.problems(), 'problems in the sandbox').toEqual([]);
  },

  async launch({ build, sandbox }, use, testInfo) {
    const apps: AppWindow[] = [];
    await use(async (options) => {
      const app = new AppWindow(build, sandbox, options);
      apps.push(app);
      await app.start(options);
      return app;
    });
    if (testInfo.status !== testInfo.expectedStatus) await Promise.allSettled(apps.map(keepEvidence));
    const problems = await Promise.all(apps.map((app) => app.dispose()));
    expect(problems.flat(), 'page errors and crash lines').toEqual([]);
  },

  start: [{}, { option: true }],

  app: async ({ launch, start }, use) => use(await launch(start)),

  async openDemo({ build, sandbox, launch }, use) {
    let opened = 0;
    await use(async (options = {}) => {
      const isFirst = opened++ === 0;
      const isPrepared = isFirst && !options.empty;
      const computer = isPrepared ? await loadDemo(build, sandbox, options.as) : undefined;
      if (isFirst && !isPrepared) await loadNewDemo(build, sandbox);
      await options.prepare?.(sandbox);
      const env = { ...inHeadlessShell(), ...options.env };
      const app = await launch({ ...options, env, computer, withoutShell: true });
      if (!isPrepared) {
        await signInToDemo(app, options.as);
        await app.bridge.syncLogNow(null);
      } else if (options.prepare) {
        await app.bridge.companiesRefresh();
      }
      if (!options.blank) await openTab(app, options);
      return Object.assign(await companiesOn(app, options.as), { app });
    });
  },
});

/** For journeys that see nothing but the gallery: those of a worker share one app, and each finds its page as new. */
export const galleryTest = test.extend<object, { galleryApp: AppWindow }>({
  galleryApp: [
    // biome-ignore lint/correctness/noEmptyPattern: Playwright reads what a fixture needs from this pattern.
    async ({}, use) => {
      const sandbox = await startSandbox();
      const app = new AppWindow(process.env.JOURNEY_BUILD ?? '', sandbox, { env: inHeadlessShell() });
      await app.start({ withoutShell: true });
      await use(app);
      const problems = await app.dispose();
      await sandbox.stop();
      expect([...problems, ...sandbox.problems()], 'problems while the app quits').toEqual([]);
    },
    { scope: 'worker' },
  ],

  // A worker ends with the first journey that fails in it, so no later one finds what that left.
  async app({ galleryApp }, use, testInfo) {
    await use(galleryApp);
    if (testInfo.status !== testInfo.expectedStatus) await keepEvidence(galleryApp, 0);
    expect(galleryApp.problems(), 'page errors and crash lines').toEqual([]);
    expect(galleryApp.sandbox.problems(), 'problems in the sandbox').toEqual([]);
    await galleryApp.clean();
  },
});

async function keepEvidence(app: AppWindow, index: number): Promise<void> {
  await test.info().attach('core', { body: app.output() });
  const path = test.info().outputPath(`window-${index + 1}.png`);
  await app.page.screenshot({ path, timeout: 5_000 });
  await test.info().attach('window', { path });
}
