import { defineConfig } from '@playwright/test';

// The workers inherit it.
process.env.JOURNEY_RUN ??= String(process.pid);

export default defineConfig({
  testDir: 'e2e',
  testMatch: '**/*.spec.ts',
  globalSetup: './testing/window/global-setup.ts',
  // A folder for each run, because a run begins by emptying its own.
  outputDir: `.local/journeys/${process.env.JOURNEY_RUN}`,
  preserveOutput: 'failures-only',
  fullyParallel: true,
  forbidOnly: Boolean(process.env.CI),
  workers: '50%',
  reporter: 'list',
  // Journeys wait on conditions, never on the time; these limits only end one that hangs.
  // The longest wait is a new device's restore, whose paced requests take a minute on an idle machine.
  timeout: 480_000,
  expect: { timeout: 180_000 },
});
