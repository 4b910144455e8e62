import { defineConfig } from '@playwright/test';
import { keepDayOfTheChecks } from './testing/as-of';

// The workers inherit both.
process.env.JOURNEY_RUN ??= String(process.pid);
keepDayOfTheChecks();

/**
 * The journeys across several computers, and the files whose journeys share an app. They start first, or the run would
 * end with one of them alone.
 */
const LONG = '**/{office-day,one-truth,account,payments,sync,cash,charts,kit,screen-kit}.spec.ts';

export default defineConfig({
  testDir: 'e2e',
  testMatch: '**/*.spec.ts',
  projects: [
    { name: 'long', testMatch: LONG },
    { name: 'short', testIgnore: LONG },
  ],
  globalSetup: './testing/window/global-setup.ts',
  // A folder for each run, because a run begins by emptying its own.
  outputDir: `.local/journeys/${process.env.JOURNEY_RUN}`,
  preserveOutput: 'failures-only',
  fullyParallel: true,
  forbidOnly: Boolean(process.env.CI),
  // A journey waits more than it works: four of them kept three and a half of eight cores busy.
  workers: '75%',
  reporter: 'list',
  // Journeys wait on conditions, never on the time; these limits only end one that hangs.
  // The longest wait is for the vault, which a computer writes at most every two minutes.
  timeout: 480_000,
  expect: { timeout: 180_000 },
});
