/** The first version of the large company's vault, which holds the owner's view. It begins about half a minute after the launch. */
import { setTimeout as pause } from 'node:timers/promises';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import type { AppWindow } from '#testing/window/app';
import { MEGABYTE } from '../frame/measure';
import { longest, readings } from './readings';

const LIMIT_MS = 20 * MINUTE_MS;
/** The least time between two of the vault's requests. */
const PACE_MS = 1500;

const COMMITTED = new RegExp(
  `\\[vault\\] ${DEMO_COMPANIES.aurelia.uid}: version .* uploaded (\\d+) part\\(s\\), (\\d+) file`,
);

/** `logBefore` is how long the log was at the launch: the demo's own versions are in it. */
export async function firstVersion(app: AppWindow, launchedAt: number, logBefore: number) {
  for (;;) {
    const committed = COMMITTED.exec(app.logText().slice(logBefore));
    if (committed) {
      const [, parts, files] = committed.map(Number);
      return {
        ms: performance.now() - launchedAt,
        paced: ((parts ?? 0) + (files ?? 0)) * PACE_MS,
        longestPause: longest(readings(app, 'pause')),
        mostMemory: longest(readings(app, 'memory')) / MEGABYTE,
      };
    }
    if (performance.now() - launchedAt > LIMIT_MS) throw new Error('The first version of the vault did not end.');
    await pause(SECOND_MS);
  }
}
