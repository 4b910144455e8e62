/** Installs a downloaded update on macOS: checks the new bundle, starts the script that swaps it in, and ends the app. */
import { readdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { background, backgroundAfter } from '#core/base/background';
import { removePath, userDataPath, writeFileAtomic } from '#core/base/files';
import { host } from '#core/base/host';
import { workBeforeEnd } from '#core/base/lifecycle';
import { DOWNLOADS_URL } from '#shared/addresses';
import { after } from '#shared/clock';
import { APPLE_TEAM_ID, appBundleId, appDisplayName } from '#shared/edition';
import { type DownloadedUpdate, startInstaller } from './client';
import {
  bundleInfo,
  computeDestApp,
  frameworkCache,
  isTranslocated,
  resolveNewBundle,
  signedByTolvik,
} from './mac-bundles';
import { helperScriptLines } from './mac-helper-script';
import { machine } from './machine';
import { note, updaterLog, updaterLogPath } from './report';
import { updaterRun } from './state';

const QUIT_AFTER_MS = 500;
const EXIT_AFTER_MS = 2000;
const SCRIPT_MODE = 0o755;

/** Once the installation has begun the app ends by itself. When it has not, the person has been told why. */
export function installOnQuitAndRelaunch(update: DownloadedUpdate): void {
  if (updaterRun().installing) return;
  const running = computeDestApp();
  if (!running) {
    updaterLog().error('could not locate the .app bundle');
    fallBack(update);
  } else if (isTranslocated(running)) {
    note(
      `Move ${appDisplayName()} to Applications`,
      'The app is running from a temporary location, so it can’t update itself. Drag it into your Applications folder, then check for updates again.',
    );
  } else {
    replaceBundle(running, update);
  }
}

/** Clears the quarantine of the running bundle, and the backups that an earlier swap could not delete. */
export function startupHousekeeping(): void {
  const running = computeDestApp();
  if (!running || isTranslocated(running)) return;
  background('[updater] clearing the quarantine', () =>
    machine().start('/usr/bin/xattr', ['-dr', 'com.apple.quarantine', running]),
  );
  background('[updater] looking for old backups', () => removeBackups(running));
}

function removeBackups(bundle: string): void {
  const folder = dirname(bundle);
  const backups = readdirSync(folder).filter((name) => name.startsWith(`${basename(bundle)}.old-`));
  for (const name of backups) background(`[updater] removing ${name}`, () => removePath(join(folder, name)));
}

function replaceBundle(running: string, update: DownloadedUpdate): void {
  const fresh = resolveNewBundle(update.version, update.file);
  if (!fresh) {
    updaterLog().warn(`no staged/extracted bundle found for ${update.version}`);
    fallBack(update);
    return;
  }
  const bundleId = bundleInfo(running, 'CFBundleIdentifier') ?? appBundleId();
  const refusal = refusalOf(fresh, bundleId);
  if (refusal) refuse(refusal);
  else if (startHelper(fresh, running, bundleId)) endApp();
  else fallBack(update);
}

interface Refusal {
  logged: string;
  shown: string;
}

function refusalOf(fresh: string, bundleId: string): Refusal | null {
  const freshId = bundleInfo(fresh, 'CFBundleIdentifier');
  if (freshId !== bundleId) {
    return {
      logged: `new bundle ${freshId ?? '?'} is not this app (${bundleId})`,
      shown: `It is not a ${appDisplayName()} build.`,
    };
  }
  const signature = signedByTolvik(fresh, bundleId);
  if (signature.ok) return null;
  return {
    logged: `${fresh} is not signed by Tolvik (team ${APPLE_TEAM_ID}) — ${signature.reason}`,
    shown: 'It is not signed by Tolvik.',
  };
}

function refuse({ logged, shown }: Refusal): void {
  updaterLog().error(`self-update refused: ${logged}`);
  updaterRun().pending = null;
  note('This update was not installed.', `${shown} Download ${appDisplayName()} again from ${DOWNLOADS_URL}.`);
}

function startHelper(fresh: string, running: string, bundleId: string): boolean {
  const script = userDataPath('tolvik-selfupdate.sh');
  try {
    writeFileAtomic(script, `${helperScriptLines(bundleId).join('\n')}\n`, SCRIPT_MODE);
  } catch (error) {
    updaterLog().error('could not write helper script', error);
    return false;
  }
  updaterLog().info(`self-update: helper spawned — src=${fresh} dest=${running}`);
  const frameworkState = join(frameworkCache(), 'ShipItState.plist');
  try {
    machine().start('/bin/sh', [script, String(process.pid), fresh, running, updaterLogPath(), frameworkState]);
    return true;
  } catch (error) {
    updaterLog().error('helper spawn failed', error);
    return false;
  }
}

function fallBack(update: DownloadedUpdate): void {
  updaterLog().warn('falling back to the update client’s own quit-and-install');
  try {
    startInstaller(update, { relaunch: true });
  } catch (error) {
    updaterLog().error('quitAndInstall threw', error);
  }
  endApp();
}

/** A quit that hangs is cut short, but not a sign-out: the new version would open as the person who has left. */
function endApp(): void {
  updaterRun().installing = true;
  after(QUIT_AFTER_MS, () => {
    updaterLog().info('quitting for the update');
    host().app.quit();
  });
  backgroundAfter(EXIT_AFTER_MS, '[updater] ending the app', async () => {
    await Promise.allSettled([workBeforeEnd()]);
    updaterLog().warn('still running; exiting as a backstop');
    host().app.exit(0);
  });
}
