/** A demo person's first hour at a new computer, played in seconds: the real core, on a clock that skips the waits. */
import { setTimeout as pause } from 'node:timers/promises';
import type { Bridge } from '#bridge/page-bridge';
import type { DemoCompanyName, DemoPersonName } from '#sandbox/demo/people';
import type { Sandbox } from '#sandbox/sandbox';
import type { TestClock } from '../clock';
import type { TestHost } from '../host';

/** What a step of the demo works with. The person is signed in. */
export interface Visit {
  as: DemoPersonName;
  /** A call that sleeps on its way moves the clock by itself. */
  bridge: Bridge;
  /** For a call that takes real time, such as a print, and never sleeps. */
  unhurried: Bridge;
  sandbox: Sandbox;
  clock: TestClock;
  host: TestHost;
  mcIdOf(company: DemoCompanyName): number;
  /** Writes a file to hand to an operation, and answers its path. */
  file(name: string, content: Uint8Array): string;
}

/** How long calls may stand still before the clock moves, and how far it then moves: the gap between bank requests. */
const PATIENCE_MS = 4;
const STEP_MS = 350;

/** The bridge, with the time passing whenever all its calls are asleep. */
export function hurried(bridge: Bridge, clock: TestClock): Bridge {
  const calls = { open: 0, ended: 0 };
  let isTicking = false;

  async function tick(): Promise<void> {
    isTicking = true;
    while (calls.open > 0) {
      const { ended } = calls;
      await clock.settle();
      await pause(PATIENCE_MS);
      if (calls.ended === ended) await clock.advance(STEP_MS);
    }
    isTicking = false;
  }

  async function call(name: string | symbol, values: unknown[]): Promise<unknown> {
    calls.open++;
    if (!isTicking) void tick();
    try {
      return await Reflect.get(bridge, name)(...values);
    } finally {
      calls.open--;
      calls.ended++;
    }
  }

  return new Proxy(Object.create(null), {
    get: (_, name) => (name === 'then' ? undefined : (...values: unknown[]) => call(name, values)),
  });
}
