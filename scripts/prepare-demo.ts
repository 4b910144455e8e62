/** Prepares the build and the demo that the journeys start from, so that none of them has to wait for either. */
import type { DemoPersonName } from '#sandbox/demo/people';
import { mapConcurrently } from '#shared/async';
import { keepRunsTime } from '#testing/as-of';
import { preparedDemo } from '#testing/demo/prepared';
import buildForJourneys from '#testing/window/global-setup';

/** Those whom several journeys play. Anyone else's computer is prepared when it is first asked for. */
const PEOPLE: DemoPersonName[] = ['captain', 'owner', 'operator', 'chef', 'accountant'];
/** The unit tests run beside it. */
const AT_ONCE = 2;

keepRunsTime();
await buildForJourneys();
const { JOURNEY_BUILD: build = '' } = process.env;
// The others find the world as the manager leaves it.
await preparedDemo(build, 'manager');
await mapConcurrently(PEOPLE, AT_ONCE, (as) => preparedDemo(build, as));
