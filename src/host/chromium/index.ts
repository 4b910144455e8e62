/*
 * Assembles the host from browser windows and the tools of the operating system. The parts are
 * given functions instead of values, since the name and the data folder can still change after
 * they are built, and since windows, dialogs and menu need one another. The app made by createApp
 * and the callbacks of the windows meet in one LifeCycle, which passes on events and handles
 * quitting.
 */
import { mkdirSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { appVersion } from '#shared/edition';
import { errorText } from '#shared/errors';
import { parseJson, record } from '#shared/values';
import type { App, Host, Shell, Windows } from '../host';
import { systemClipboard } from '../os/clipboard';
import { systemDialogs } from '../os/dialogs';
import { systemFolder } from '../os/folders';
import { decodeStorageKey, keychainKey } from '../os/keychain';
import { type AppIdentity, createNotifications } from '../os/notifications';
import { createShell } from '../os/shell';
import { createSystem, watchResume } from '../os/system';
import { endRunningTools } from '../os/tools';
import { createPartitions } from '../partitions';
import { createSecureStorage } from '../secure-storage';
import { handleDownloads } from './downloads';
import { createHeadlessBrowser } from './headless';
import { LifeCycle } from './life-cycle';
import { AppMenu } from './menu';
import { shrinkPicture } from './pictures';
import { printToPdf } from './printer';
import { readSettings } from './settings';
import { createWindowDialogs } from './window-dialogs';
import { ChromiumWindows } from './windows';

/** The host whose windows are those of the machine's Chromium or Chrome. It starts nothing until it is used. */
export function createChromiumHost(buildFolder: string): Host {
  // Read at once, so a build folder without this file fails here. Only a literal true counts as
  // packaged.
  const isPackaged = record(parseJson(readFileSync(join(buildFolder, 'build.json'), 'utf8'))).packaged === true;
  const settings = readSettings(isPackaged);
  const identity: AppIdentity = { name: 'thistlecomb', identifier: 'thistlecomb' };
  const headless = createHeadlessBrowser();
  // The callback uses windows, which is assigned further down, so it must not run before the host
  // is complete. With allSettled, a failure to close one browser does not cut short the wait for
  // the other.
  const lifeCycle = new LifeCycle(() => {
    endRunningTools();
    return Promise.allSettled([windows.closeAll(), headless.close()]);
  });
  const app = createApp(identity, isPackaged, lifeCycle, settings.appData);
  // Worked out on each call, so that a data folder chosen later still takes effect.
  const inUserData = (name: string) => join(app.path('userData'), name);

  // A key from the settings takes precedence, and the keychain is then not asked at all.
  const secureStorage = createSecureStorage(() =>
    settings.storageKey ? decodeStorageKey(settings.storageKey) : keychainKey(identity.name),
  );
  const partition = createPartitions(() => inUserData('partitions'), secureStorage);
  const menu = new AppMenu({
    name: () => identity.name,
    async quit() {
      // The newest first: if one of them stays, so does the main window.
      for (const window of windows.pages().toReversed()) if (!(await window.leave())) return;
      // Reached only when every page has agreed to leave. One refusal ends the attempt, though the
      // windows asked before it may be gone by then.
      app.quit();
    },
    showAbout: () =>
      void dialogs.message({ message: identity.name, detail: `Version ${app.version}`, buttons: ['OK'] }),
  });
  // The start callback uses dialogs, which is assigned below and may itself need these windows. No
  // browser may therefore start while the host is still being put together.
  const windows: ChromiumWindows = new ChromiumWindows({
    settings,
    buildFolder,
    partition,
    menu,
    profileFolder: () => inUserData('browser'),
    onEvent: (name) => lifeCycle.emit(name),
    onBrowserFailed(error) {
      console.error(`${identity.name} could not open its window; it may be running already. ${errorText(error)}`);
      app.exit(1);
    },
    onBrowserStarted({ browser, root }) {
      // The app does not outlive its browser: when the connection ends, for whatever reason, it
      // quits.
      browser.once('disconnected', app.quit);
      return handleDownloads(root, inUserData('downloading'), dialogs);
    },
  });
  const ofSystem = settings.dialogsInWindow ? null : systemDialogs(settings.desktop);
  const dialogs = ofSystem ?? createWindowDialogs(windows, buildFolder, () => identity.name);
  const shell = createShell(settings.desktop);

  return {
    app,
    windows,
    dialogs,
    secureStorage,
    partition,
    shell: settings.linksInWindow ? withLinksInWindow(shell, windows) : shell,
    clipboard: systemClipboard,
    notifications: createNotifications(settings.desktop, identity),
    system: createSystem(settings.desktop),
    on: (name, listener) => lifeCycle.on(name, listener),
    printToPdf: (job) => printToPdf(headless, job),
    shrinkPicture: (path, longEdge) => shrinkPicture(headless, path, longEdge),
    setMenu(menus) {
      menu.set(menus);
      // Pages that are already open do not pick up the new menus by themselves, so each is told to
      // show them once they are set.
      for (const window of windows.pages()) window.showMenu();
    },
  };
}

/**
 * The identity is shared with the host and changed in place by the setters, so the menu, the
 * dialogs and the keychain lookup read the new name without being told.
 */
function createApp(
  identity: AppIdentity,
  isPackaged: boolean,
  lifeCycle: LifeCycle,
  chosenAppData: string | null,
): App {
  let chosenUserData: string | null = null;
  let ready: Promise<void> | null = null;
  const appData = chosenAppData ?? systemFolder('appData');
  // Until a folder is chosen the default follows the name, so setName also moves the data folder.
  // Call it before whenReady, which creates that folder.
  const userData = () => chosenUserData ?? join(appData, identity.name);

  async function getReady(): Promise<void> {
    // Open to the owner alone. The mode applies to folders made here; one that already exists
    // keeps its own.
    mkdirSync(userData(), { recursive: true, mode: 0o700 });
    lifeCycle.quitOnSignals();
    watchResume(() => lifeCycle.emit('resume'));
  }

  return {
    version: appVersion(),
    platform: process.platform,
    isPackaged,
    setName(name) {
      identity.name = name;
    },
    setIdentifier(identifier) {
      identity.identifier = identifier;
    },
    path(folder) {
      if (folder === 'userData') return userData();
      return folder === 'appData' ? appData : systemFolder(folder);
    },
    setUserDataPath(path) {
      // Made absolute at once, so that a later change of working directory does not move the data.
      chosenUserData = resolve(path);
    },
    whenReady() {
      // The promise is kept, so repeated calls do not attach the signal and resume handlers again.
      // A failure is kept as well and is not retried.
      ready ??= getReady();
      return ready;
    },
    quit: () => lifeCycle.quit(),
    exit: (status) => lifeCycle.exit(status),
  };
}

/**
 * Replaces only openExternal; the rest of the shell passes through unchanged.
 */
function withLinksInWindow(shell: Shell, windows: Windows): Shell {
  return {
    ...shell,
    async openExternal(url) {
      const address = URL.parse(url);
      // URL.parse gives null for text that is no address, instead of throwing. That, and other
      // schemes such as mailto, go to the system's shell, as only https pages open in a window
      // here.
      if (address?.protocol !== 'https:') return shell.openExternal(url);
      const size = { width: 1024, height: 768 };
      const minSize = { width: 380, height: 480 };
      // Waits for the page to load, so the caller's promise settles with the loading and not with
      // the opening of the window.
      await windows.openPopup({ url, title: address.host, partition: 'links', size, minSize }).loaded;
    },
  };
}
