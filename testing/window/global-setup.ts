import { BRISK_CORE, bundleForThisRun } from '../../scripts/lib/bundle';
import { leadMs } from '../as-of';

/** Builds the app once for all the workers of a run. */
export default async function globalSetup(): Promise<void> {
  process.env.JOURNEY_BUILD = await bundleForThisRun({ core: BRISK_CORE, developerPages: true, leadMs: leadMs() });
}
