/** What the unit tests of one run share. Their processes inherit it. */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { TestProject } from 'vitest/node';
import { LOCAL } from '../scripts/lib/bundle';
import { inHeadlessShell } from '../scripts/lib/headless-shell';

const BUILDS = join(LOCAL, 'builds');

export default function globalSetup(project: TestProject): () => void {
  mkdirSync(BUILDS, { recursive: true });
  const build = mkdtempSync(join(BUILDS, 'device-'));
  // Printing in the headless shell takes a third of the time.
  Object.assign(process.env, inHeadlessShell(), { DEVICE_BUILD: build });
  // The sources may have changed since.
  project.onTestsRerun(() => rmSync(join(build, 'device-process.js'), { force: true }));
  return () => rmSync(build, { recursive: true, force: true });
}
