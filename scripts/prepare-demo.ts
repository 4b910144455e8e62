/** Prepares the demo that the journeys start from, so that none of them has to wait for it. */
import type { DemoPersonName } from '#sandbox/demo/people';
import { keepRunsTime } from '#testing/as-of';
import { preparedDemo } from '#testing/demo/prepared';
import { bundleForThisRun } from './lib/bundle';

/** Those whom several journeys play. Anyone else's computer is prepared when it is first asked for. */
const PEOPLE: DemoPersonName[] = ['manager', 'operator', 'owner', 'accountant'];

keepRunsTime();
const build = await bundleForThisRun();
for (const as of PEOPLE) await preparedDemo(build, as);
