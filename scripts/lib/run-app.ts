import { type ChildProcess, type StdioOptions, spawn } from 'node:child_process';
import { once } from 'node:events';
import { dirname, join } from 'node:path';
import { addonEnv } from '#sandbox/addon/env';
import type { Sandbox } from '#sandbox/sandbox';

export const QUIT_SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const;

export function hasDisplay(): boolean {
  return process.platform === 'darwin' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

interface SandboxRun {
  userData: string;
  /** Base64 of the key that stands in for the keychain's. */
  storageKey: string;
  browserArgs?: string[];
}

/** The environment in which the app has a folder of its own and reaches nothing but the sandbox. */
export function sandboxEnv(
  sandbox: Sandbox,
  { userData, storageKey, browserArgs = [] }: SandboxRun,
): Record<string, string> {
  return {
    ...sandbox.env,
    ...addonEnv(dirname(userData)),
    QUENDRILL_USER_DATA: userData,
    THISTLECOMB_APP_DATA: join(dirname(userData), 'app-data'),
    THISTLECOMB_STORAGE_KEY: storageKey,
    THISTLECOMB_BROWSER_ARGS: JSON.stringify([...sandbox.chromiumArgs, ...browserArgs]),
  };
}

export function spawnApp(
  build: string,
  env: Record<string, string>,
  stdio: StdioOptions,
  args: string[] = [],
): ChildProcess {
  const entry = join(build, 'main.js');
  return spawn(process.execPath, ['--enable-source-maps', entry, ...args], { env: { ...process.env, ...env }, stdio });
}

/** Runs the app in this terminal until it ends, and answers its exit status. */
export async function runApp(build: string): Promise<number> {
  const app = spawnApp(build, {}, 'inherit', process.argv.slice(2));
  for (const signal of QUIT_SIGNALS) process.on(signal, () => app.kill(signal));
  const [status] = await once(app, 'exit');
  return status ?? 1;
}
