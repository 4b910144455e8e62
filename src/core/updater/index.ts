/** Keeps an installed app up to date, and tells the rest of the app when the network service demands a later version. */

import { emit } from '#bridge/events';
import { background, backgroundAfter, backgroundEvery, defer } from '#core/base/background';
import { host } from '#core/base/host';
import { onStop } from '#core/base/lifecycle';
import { signals } from '#core/base/signals';
import { jsonSetting } from '#core/store/settings';
import { isRecent, now } from '#shared/clock';
import { DAY_MS, HOUR_MS, SECOND_MS } from '#shared/days';
import { APP_FLAVORS, appDisplayName, appFlavor } from '#shared/edition';
import { errorText } from '#shared/errors';
import { isRecord, type JsonRecord, numberOrNull, recordOrNull } from '#shared/values';
import {
  type DownloadedUpdate,
  discardUnfinished,
  downloadRelease,
  feedUrl,
  findRelease,
  isDownloadUnfinished,
  isIntact,
  type Release,
  startInstaller,
} from './client';
import { installOnQuitAndRelaunch, startupHousekeeping } from './mac-install';
import { ask, note, updaterLog } from './report';
import { updaterRun } from './state';
import { compareVersions, versionOrNull } from './versions';

const lastCheckSetting = () => jsonSetting('updater_last_check', numberOrNull);
/**
 * This holds the start time of the last check that went well, copied from the setting above, not
 * the time at which it ended. `lastCheckOutcome` relies on the two being equal.
 */
const lastGoodCheckSetting = () => jsonSetting('updater_last_good_check', numberOrNull);
const minimumsSetting = () => jsonSetting('updater_min_version', recordOrNull);

const ANNOUNCE_AFTER_MS = 6 * SECOND_MS;
const FIRST_LOOK_AFTER_MS = 12 * SECOND_MS;
/**
 * Looking is more frequent than checking, since `checkIfDue` lets a look pass while the last check
 * is less than a day old. A check that falls due just after one look waits at most six hours for
 * the next, as long as the app runs.
 */
const LOOK_EVERY_MS = 6 * HOUR_MS;

export interface UpdaterState {
  pendingVersion: string | null;
  /** Milliseconds since the epoch; 0 when never. */
  lastCheckAt: number;
  minimumVersion: string | null;
  updateRequired: boolean;
}

export type CheckOutcome = 'running' | 'succeeded' | 'failed';

/**
 * Testing `required` narrows `minimum` to a string, so a caller that handles the required case
 * needs no null check.
 */
export type UpdateRequirement = { current: string } & (
  | { required: true; minimum: string }
  | { required: false; minimum: string | null }
);

/**
 * The announcement runs before the first look. When it finds the version too low it starts a check
 * itself, and the look six seconds later then adds none: the check is still running, or its time
 * is already stored as recent.
 */
export function initUpdater(): void {
  const { app } = host();
  if (!app.isPackaged) return;
  updaterLog().info(`version=${app.version} arch=${process.arch} feed=${feedUrl()}`);
  if (onMac()) startupHousekeeping();
  onStop(host().on('will-quit', installAtQuit));
  backgroundAfter(ANNOUNCE_AFTER_MS, '[updater] announcing the minimum version', announceIfRequired);
  backgroundAfter(FIRST_LOOK_AFTER_MS, '[updater] check', checkIfDue);
  backgroundEvery(LOOK_EVERY_MS, '[updater] check', checkIfDue);
}

/** Only a check that the person asked for shows how it went. The offer to restart shows after any. */
export function checkForUpdates(manual = false): void {
  const tell: typeof note = manual ? note : () => {};
  if (!host().app.isPackaged) {
    tell(
      'Updates are only available in the installed app.',
      `Build and install ${appDisplayName()} to use auto-update.`,
    );
  } else if (updaterRun().checking) {
    tell('An update check is already in progress.');
  } else {
    background('[updater] check', () => check(tell));
  }
}

/** Takes the network service's minimum versions by edition. Null clears them; a missing value changes nothing. */
export function applyMinimumVersion(minimums: unknown): void {
  // Read this before the new minimums are stored, or the change from required to not required
  // can't be seen. With version 2.3.0 and a stored minimum of 2.4.0, a null stores an empty
  // record, the requirement falls away, and the null event withdraws the earlier one.
  const wasRequired = updateRequired().required;
  if (minimums === null || isRecord(minimums)) storeMinimums(minimums ?? {});
  announceIfRequired();
  if (wasRequired && !updateRequired().required) emit('updateRequired', null);
}

export function announceIfRequired(): void {
  const { required, current, minimum } = updateRequired();
  // The signal goes out on every call, required or not, so that its listeners also learn when the
  // requirement has ended.
  defer('[netsync] the version gate', () => signals().versionChecked(required));
  const run = updaterRun();
  if (!required) {
    // Clearing the mark lets a later requirement log its warning and start its check again.
    run.warned = false;
    return;
  }
  emit('updateRequired', { current, minimum });
  // The event above is repeated on each call, but the warning and the check come once for as long
  // as the requirement lasts.
  if (run.warned) return;
  run.warned = true;
  updaterLog().warn(
    `${current} is below the minimum ${minimum} that the network service names; sync waits for the update`,
  );
  checkForUpdates();
}

export function updateRequired(): UpdateRequirement {
  // An app without a version counts as 0.0.0, so a minimum such as 1.0.0 makes the update
  // required. A version equal to the minimum is enough.
  const current = host().app.version || '0.0.0';
  const minimum = versionOrNull(minimumsSetting().get()?.[appFlavor()]);
  if (minimum && compareVersions(current, minimum) < 0) return { required: true, minimum, current };
  return { required: false, minimum, current };
}

export function updaterState(): UpdaterState {
  const { required, minimum } = updateRequired();
  return {
    pendingVersion: updaterRun().pending?.version ?? null,
    lastCheckAt: lastCheckAt(),
    minimumVersion: minimum,
    updateRequired: required,
  };
}

/** How the latest check went; null before the first. */
export function lastCheckOutcome(): CheckOutcome | null {
  // This test must come first: `check` stores its start time at once, so a running check would
  // otherwise read as failed.
  if (updaterRun().checking) return 'running';
  if (!lastCheckAt()) return null;
  // A check begun at 1000 that succeeds stores 1000 in both settings. If the next begins at 2000
  // and fails, the good one stays at 1000 and the answer is 'failed'. A check cut short by the end
  // of the app reads the same way.
  return lastGoodCheckSetting().get() === lastCheckAt() ? 'succeeded' : 'failed';
}

function onMac(): boolean {
  return host().app.platform === 'darwin';
}

function lastCheckAt(): number {
  return lastCheckSetting().get() ?? 0;
}

function storeMinimums(minimums: JsonRecord): void {
  // The new record replaces the stored one whole, so an edition that is absent or has no usable
  // version loses the minimum it had.
  const usable = APP_FLAVORS.map((flavor) => [flavor, versionOrNull(minimums[flavor])]).filter(
    ([, version]) => version,
  );
  try {
    minimumsSetting().set(Object.fromEntries(usable));
  } catch (error) {
    // After a failed write the caller goes on with the minimums stored before.
    updaterLog().warn('could not store the minimum version', error);
  }
}

/** Once a day, unless a download was cut off, of which only the rest is still to come. */
function checkIfDue(): void {
  if (isDownloadUnfinished() || !isRecent(lastCheckAt(), DAY_MS)) checkForUpdates();
}

async function check(tell: typeof note): Promise<void> {
  // A check that fails still counts as the day's.
  lastCheckSetting().set(now());
  const run = updaterRun();
  run.checking = true;
  // The mark covers the search and the download but not the question that follows. Another check
  // can therefore run while the restart dialog is open.
  const update = await fetchUpdate(tell).finally(() => {
    run.checking = false;
  });
  if (!update) return;
  // Set this before asking, so that quitting with the dialog open, or after 'Later', still
  // installs the update.
  run.pending = update;
  await offerRestart(update);
}

async function fetchUpdate(tell: typeof note): Promise<DownloadedUpdate | null> {
  const run = updaterRun();
  // Declared outside the `try` so that the `catch` can tell a failed search, where it is still
  // null, from a failed download.
  let release: Release | null = null;
  try {
    release = await findRelease();
    if (!release) {
      discardUnfinished();
      lastGoodCheckSetting().set(lastCheckAt());
      updaterLog().info('update-not-available');
      tell("You're up to date.", `${appDisplayName()} ${host().app.version} is the latest version.`);
      return null;
    }
    updaterLog().info(`update-available ${release.version}`);
    tell(
      `Update available: ${release.version}`,
      "Downloading in the background — you'll be asked to restart when it's ready.",
    );
    // A damaged pending update is dropped before the download, which may fail and would then leave
    // it to be installed at quit. An intact one stays available until the new one is ready.
    if (run.pending && !isIntact(run.pending)) run.pending = null;
    const update = await downloadRelease(release);
    // A check that finds a release counts as good only once its download has been verified.
    lastGoodCheckSetting().set(lastCheckAt());
    return update;
  } catch (error) {
    updaterLog().error('updater error', error);
    tell(release ? 'Update error.' : 'Could not check for updates.', errorText(error));
    return null;
  }
}

async function offerRestart(update: DownloadedUpdate): Promise<void> {
  updaterLog().info(`update-downloaded ${update.version} — showing restart dialog`);
  const choice = await ask(
    `Update ${update.version} is ready`,
    `Restart now to install it — or it will install automatically the next time you fully quit ${appDisplayName()} (⌘Q).`,
    ['Restart now', 'Later'],
  );
  const restart = choice === 0;
  updaterLog().info(`the person chose to ${restart ? 'restart now' : 'install later'}`);
  if (!restart) return;
  // The newest first, as when the person quits.
  for (const window of host().windows.pages().toReversed()) {
    // The first window that does not reload ends the restart. The update stays pending and is
    // installed when the person quits.
    if (await window.reload()) continue;
    updaterLog().info('the person stays with what is not saved');
    return;
  }
  // A newer one may have taken its place while the question stood open.
  const newest = updaterRun().pending ?? update;
  // Elsewhere than on a Mac the app quits only if the installer has started. The quit raises
  // 'will-quit' again, where `installAtQuit` sees `installing` and does nothing more.
  if (onMac()) installOnQuitAndRelaunch(newest);
  else if (runInstaller(newest, { relaunch: true })) host().app.quit();
}

function installAtQuit(quit: { holdBack(): void }): void {
  const run = updaterRun();
  if (!run.pending || run.installing) return;
  updaterLog().info('will-quit with pending update → installing on quit');
  if (!onMac()) {
    // Here the quit is not held back, whether or not the installer starts.
    runInstaller(run.pending, { relaunch: false });
    return;
  }
  installOnQuitAndRelaunch(run.pending);
  // An installation that has begun ends the app itself. Otherwise nothing may keep the person from quitting.
  if (run.installing) quit.holdBack();
}

/** Whether the installer was started. When it was not, the update is dropped, and the next check fetches it again. */
function runInstaller(update: DownloadedUpdate, options: { relaunch: boolean }): boolean {
  const run = updaterRun();
  // False also means that an installer was started earlier, so a second call neither starts
  // another nor makes its caller quit.
  if (run.installing) return false;
  try {
    startInstaller(update, options);
    // Set only after `startInstaller` returns, because it throws when the file no longer matches
    // its hash.
    run.installing = true;
  } catch (error) {
    updaterLog().error('quitAndInstall threw', error);
    run.pending = null;
  }
  return run.installing;
}
