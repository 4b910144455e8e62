import { type ChildProcess, type StdioOptions, spawn } from 'node:child_process';
import { once } from 'node:events';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { addonEnv } from '#sandbox/addon/env';
import { DEMO_PEOPLE, type DemoPersonName } from '#sandbox/demo/people';
import type { Sandbox } from '#sandbox/sandbox';
import { ROOT } from './bundle';

export const QUIT_SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const;

export function hasDisplay(): boolean {
  return process.platform === 'darwin' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

interface SandboxRun {
  userData: string;
  /** Base64 of the key that stands in for the keychain's. */
  storageKey: string;
  browserArgs?: string[];
  /** Whose computer it is. */
  as?: DemoPersonName;
}

/** The variables that make a process call its computer and its user after a demo person. */
export function identityOf(as: DemoPersonName = 'manager'): Record<string, string> {
  const preload = pathToFileURL(join(ROOT, 'testing/demo/identity.mjs'));
  const [firstName = ''] = DEMO_PEOPLE[as].name.split(' ');
  return { DEMO_USER: firstName, NODE_OPTIONS: `${process.env.NODE_OPTIONS ?? ''} --import=${preload}` };
}

/** The environment in which the app has a folder of its own and reaches nothing but the sandbox. */
export function sandboxEnv(
  sandbox: Sandbox,
  { userData, storageKey, browserArgs = [], as }: SandboxRun,
): Record<string, string> {
  return {
    ...sandbox.env,
    ...addonEnv(dirname(userData)),
    ...identityOf(as),
    XDG_DOCUMENTS_DIR: dirname(userData),
    XDG_DOWNLOAD_DIR: dirname(userData),
    QUENDRILL_USER_DATA: userData,
    THISTLECOMB_APP_DATA: join(dirname(userData), 'app-data'),
    THISTLECOMB_STORAGE_KEY: storageKey,
    THISTLECOMB_BROWSER_ARGS: JSON.stringify([...sandbox.chromiumArgs, ...browserArgs]),
  };
}

/**
 * Half the room for new objects, in megabytes, which Node takes only at its start. Left alone it grows to several times as much, of
 * which the engine keeps most once the core rests.
 */
const NEW_OBJECTS = '--max-semi-space-size=8';

export function spawnApp(
  build: string,
  env: Record<string, string>,
  stdio: StdioOptions,
  args: string[] = [],
): ChildProcess {
  const entry = join(build, 'main.js');
  // The launches of one build share what Node has compiled, which is a good part of each.
  const shared = { NODE_COMPILE_CACHE: join(build, 'compiled') };
  return spawn(process.execPath, ['--enable-source-maps', NEW_OBJECTS, entry, ...args], {
    env: { ...process.env, ...shared, ...env },
    stdio,
  });
}

/** Runs the app in this terminal until it ends, and answers its exit status. */
export async function runApp(build: string): Promise<number> {
  const app = spawnApp(build, {}, 'inherit', process.argv.slice(2));
  for (const signal of QUIT_SIGNALS) process.on(signal, () => app.kill(signal));
  const [status] = await once(app, 'exit');
  return status ?? 1;
}
