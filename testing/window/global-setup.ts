import { bundleForThisRun } from '../../scripts/lib/bundle';

/** Builds the app once for all the workers of a run. */
export default async function globalSetup(): Promise<void> {
  process.env.JOURNEY_BUILD = await bundleForThisRun({ developerPages: true });
}
