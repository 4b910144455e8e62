/** One run of the real core on a test host. The test harness, a second device and the benchmarks all start it here. */
import http from 'node:http';
import { startCore } from '#core/app/startup';
import { stopCore } from '#core/app/stop';
import { setHost } from '#core/base/host';
import { TestHost } from './host';
import type { TestPageWindow } from './host-windows';

export interface CoreRun {
  host: TestHost;
  /** The main window. */
  window: TestPageWindow;
  stop(): Promise<void>;
}

/** `folder` plays the computer's disk and keychain: a later run on the same one finds what this one left. */
export async function runCore(folder: string, options: { jobs: boolean }): Promise<CoreRun> {
  const host = new TestHost(folder);
  setHost(host);
  await startCore({ window: true, jobs: options.jobs });
  const [window] = host.windows.pages();
  if (!window) throw new Error('The core started without its main window.');
  return {
    host,
    window,
    async stop() {
      stopCore();
      await host.dispose();
    },
  };
}

/** Nothing listens there, so every request fails at once. */
const DEAD_PROXY = 'http://127.0.0.1:1';

/** Takes the network away from this process, and answers the function that gives it back. */
export function cutOffThisProcess(): () => void {
  return http.setGlobalProxyFromEnv({ HTTPS_PROXY: DEAD_PROXY, NO_PROXY: 'localhost,127.0.0.1' });
}
