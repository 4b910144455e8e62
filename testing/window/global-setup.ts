import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { BRISK_CORE, buildFolder, bundle } from '../../scripts/lib/bundle';
import { leadMs } from '../as-of';

/** Builds the app once for all the workers of a run. `npm test` names the folder, and has it built beforehand. */
export default async function globalSetup(): Promise<void> {
  process.env.JOURNEY_BUILD ??= buildFolder();
  const folder = process.env.JOURNEY_BUILD;
  // A build writes this file last.
  if (existsSync(join(folder, 'build.json'))) return;
  await bundle(folder, { core: BRISK_CORE, developerPages: true, leadMs: leadMs() });
}
