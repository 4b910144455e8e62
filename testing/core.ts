/**
 * The real core in the test's own process, on a folder of its own and a clock that stands still.
 * Start it in a test or in `beforeEach`; it stops when the test ends. Only one runs at a time.
 */
import { join } from 'node:path';
import { expect, onTestFinished, vi } from 'vitest';
import type { CoreEvents, EventName } from '#bridge/events';
import type { Bridge } from '#bridge/page-bridge';
import { readTextFile } from '#core/base/files';
import { addonEnv } from '#sandbox/addon/env';
import type { Sandbox } from '#sandbox/sandbox';
import { cancelAllTimers } from '#shared/clock';
import { startClock, type TestClock } from './clock';
import { cutOffThisProcess, runCore } from './core-run';
import { layEmptyDatabase } from './database';
import { storageKeyOf } from './demo/copy';
import { temporaryFolder } from './folder';
import type { TestHost } from './host';

export interface CoreOptions {
  /** The time at the start, in ISO 8601. */
  now?: string;
  /** Whether start-up also starts the background jobs. They are off unless asked for. */
  jobs?: boolean;
  /** Environment variables, for this test only. */
  env?: Record<string, string>;
}

export interface OfflineCore {
  /** What the main window's page holds. Calls cross the real wire format. */
  readonly bridge: Bridge;
  readonly host: TestHost;
  readonly clock: TestClock;
  readonly userData: string;
  /** The key of its secure storage, in base64. */
  readonly storageKey: string;
  /** The values of each such event that the main window has heard since the core last started. */
  events<Name extends EventName>(name: Name): CoreEvents[Name][];
  /** What the log file holds. */
  logText(): string;
  /** Stops the core and starts it on the same folder. `bridge` and `host` are new afterwards. */
  restart(): Promise<void>;
}

export interface TestCore extends OfflineCore {
  readonly sandbox: Sandbox;
}

/** What all the devices of a test share. */
export type World = Pick<TestCore, 'sandbox' | 'clock'>;

let isRunning = false;

/** A fresh sandbox and the test's clock, with no core yet. An unknown route, or a stand-in that throws, fails the test. */
export async function startWorld(now?: string): Promise<World> {
  const { startSandbox } = await import('#sandbox/sandbox');
  const clock = startClock(now);
  const sandbox = await startSandbox();
  clock.parked = sandbox.parked;
  sandbox.captureThisProcess();
  onTestFinished(async () => {
    await sandbox.stop();
    expect(sandbox.problems(), 'problems in the sandbox').toEqual([]);
  });
  return { sandbox, clock };
}

/** A core whose requests reach a fresh sandbox. */
export async function startCore(options: CoreOptions = {}): Promise<TestCore> {
  const { sandbox, clock } = await startWorld(options.now);
  return Object.assign(await start(options, clock), { sandbox });
}

/** A core with no network at all, which spares a test file the loading of the stand-ins. */
export function startOfflineCore(options: CoreOptions = {}): Promise<OfflineCore> {
  onTestFinished(cutOffThisProcess());
  return start(options, startClock(options.now));
}

async function start({ jobs = false, env = {} }: CoreOptions, clock: TestClock): Promise<OfflineCore> {
  if (isRunning) throw new Error('A process holds one core. For a second one, use startDevice.');
  const folder = temporaryFolder();
  layEmptyDatabase(folder);
  for (const [name, value] of Object.entries({ ...addonEnv(folder), ...env })) vi.stubEnv(name, value);
  onTestFinished(() => void vi.unstubAllEnvs());

  let run = await runCore(folder, { jobs });
  isRunning = true;

  /** Work under way ends first, so that none of it spills into the next core of this process. */
  async function stop(): Promise<void> {
    cancelAllTimers();
    await clock.settle().finally(() => run.stop());
  }
  onTestFinished(async () => {
    isRunning = false;
    await stop();
  });

  await clock.settle();
  const userData = run.host.app.path('userData');
  return {
    get bridge() {
      return run.window.end.bridge;
    },
    get host() {
      return run.host;
    },
    clock,
    userData,
    storageKey: storageKeyOf(folder),
    events: (name) => run.window.end.events(name),
    logText: () => readTextFile(join(userData, 'logs', 'main.log')) ?? '',
    async restart() {
      await stop();
      run = await runCore(folder, { jobs });
      await clock.settle();
    },
  };
}
