/** A desktop for tests: dialogs answer from a script, and what would reach the person is recorded. */
import { createHash } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { HeadlessBrowser } from '#host/chromium/headless';
import type * as Desktop from '#host/host';
import { createPartitions } from '#host/partitions';
import { createSecureStorage } from '#host/secure-storage';
import type { Cancel } from '#shared/clock';
import manifest from '../package.json' with { type: 'json' };
import { TestWindows } from './host-windows';

/** Push an answer before the call that asks for it. A dialog with no answer waiting is cancelled. */
interface Answers {
  openFiles: string[][];
  saveFile: string[];
  chooseFolder: string[];
  /** The label of the button to press. */
  message: string[];
  touchId: boolean[];
}

/** What the person would have seen, oldest first. */
interface Shown {
  openFiles: Desktop.OpenDialog[];
  saveFile: Desktop.SaveDialog[];
  chooseFolder: Desktop.FolderDialog[];
  message: Desktop.MessageDialog[];
  notifications: Desktop.DesktopNotification[];
  links: string[];
  /** Files and folders that were opened, revealed or previewed. */
  paths: { how: 'open' | 'reveal' | 'preview'; path: string }[];
  printed: Desktop.PrintJob[];
}

/** The hosts of a process share its browser, which takes longer to start than to print, and ends with the process. */
let headless: Promise<HeadlessBrowser> | undefined;

function headlessBrowser(): Promise<HeadlessBrowser> {
  headless ??= import('#host/chromium/headless').then(({ createHeadlessBrowser }) => createHeadlessBrowser());
  return headless;
}

export class TestHost implements Desktop.Host {
  readonly answers: Answers = { openFiles: [], saveFile: [], chooseFolder: [], message: [], touchId: [] };
  readonly shown: Shown = {
    openFiles: [],
    saveFile: [],
    chooseFolder: [],
    message: [],
    notifications: [],
    links: [],
    paths: [],
    printed: [],
  };
  /** The state of the computer, for a test to change. */
  readonly machine = {
    id: process.env.COMPUTER_ID ?? null,
    online: true,
    idleSeconds: 0,
    hasKeychain: true,
    hasTouchId: false,
    clipboard: '',
  };
  menu: Desktop.Menu[] = [];
  /** The status with which the core asked to end; null while it has not. */
  exitStatus: number | null = null;

  readonly windows = new TestWindows();
  readonly app: Desktop.App;
  readonly secureStorage: Desktop.SecureStorage;
  readonly partition: Desktop.Host['partition'];
  readonly #events = new EventEmitter().setMaxListeners(0);
  readonly #drawings: Promise<unknown>[] = [];

  /** Everything it keeps lies under `folder`, from which the keychain's key is derived too. */
  constructor(folder: string) {
    this.app = this.#createApp(folder);
    this.secureStorage = this.#createSecureStorage(createHash('sha256').update(folder).digest());
    this.partition = createPartitions(() => join(this.app.path('userData'), 'partitions'), this.secureStorage);
  }

  readonly dialogs: Desktop.Dialogs = {
    openFiles: async (options) => {
      this.shown.openFiles.push(options);
      return this.answers.openFiles.shift() ?? [];
    },
    saveFile: async (options) => {
      this.shown.saveFile.push(options);
      return this.answers.saveFile.shift() ?? null;
    },
    chooseFolder: async (options) => {
      this.shown.chooseFolder.push(options);
      return this.answers.chooseFolder.shift() ?? null;
    },
    message: async (options) => {
      this.shown.message.push(options);
      const label = this.answers.message.shift();
      if (label === undefined) return options.buttons.length - 1;
      if (!options.buttons.includes(label)) throw new Error(`The dialog has no button "${label}".`);
      return options.buttons.indexOf(label);
    },
  };

  readonly clipboard: Desktop.Clipboard = {
    readText: async () => this.machine.clipboard,
    writeText: async (text) => {
      this.machine.clipboard = text;
    },
  };

  readonly notifications: Desktop.Notifications = {
    isSupported: () => true,
    show: (notification) => void this.shown.notifications.push(notification),
  };

  readonly shell: Desktop.Shell = {
    openExternal: async (url) => void this.shown.links.push(url),
    openPath: async (path) => void this.shown.paths.push({ how: 'open', path }),
    showInFolder: async (path) => void this.shown.paths.push({ how: 'reveal', path }),
    preview: async (path) => void this.shown.paths.push({ how: 'preview', path }),
  };

  readonly system: Desktop.System = {
    computerId: () => this.machine.id,
    isOnline: () => this.machine.online,
    idleSeconds: () => this.machine.idleSeconds,
    canPromptTouchId: () => this.machine.hasTouchId,
    promptTouchId: async () => this.answers.touchId.shift() ?? false,
  };

  on<Name extends keyof Desktop.HostEvents>(name: Name, listener: (...args: Desktop.HostEvents[Name]) => void): Cancel {
    this.#events.on(name, listener);
    return () => void this.#events.off(name, listener);
  }

  /** Plays an event of the desktop, such as "focus" or "resume". */
  fire<Name extends keyof Desktop.HostEvents>(name: Name, ...args: Desktop.HostEvents[Name]): void {
    this.#events.emit(name, ...args);
  }

  setMenu(menu: Desktop.Menu[]): void {
    this.menu = menu;
  }

  /** Prints for real, with a browser that is started on first use. */
  printToPdf(job: Desktop.PrintJob): Promise<Uint8Array> {
    this.shown.printed.push(job);
    return this.#draw(async () => (await import('#host/chromium/printer')).printToPdf(await headlessBrowser(), job));
  }

  /** For real, too. */
  shrinkPicture(path: string, longEdge: number): Promise<Uint8Array> {
    return this.#draw(async () =>
      (await import('#host/chromium/pictures')).shrinkPicture(await headlessBrowser(), path, longEdge),
    );
  }

  #draw(work: () => Promise<Uint8Array>): Promise<Uint8Array> {
    const drawing = work();
    this.#drawings.push(drawing);
    return drawing;
  }

  /** What this host still draws must not be told to the next one's core. */
  async dispose(): Promise<void> {
    await Promise.allSettled(this.#drawings);
  }

  #createSecureStorage(key: Uint8Array): Desktop.SecureStorage {
    const current = () => createSecureStorage(() => (this.machine.hasKeychain ? key : null));
    return {
      isAvailable: () => current().isAvailable(),
      encrypt: (text) => current().encrypt(text),
      decrypt: (sealed) => current().decrypt(sealed),
    };
  }

  #createApp(folder: string): Desktop.App {
    let userData = join(folder, 'userData');
    const made = new Set<string>();
    return {
      version: manifest.version,
      // The same on every machine, so that a test of what only macOS does must ask for it.
      platform: 'linux',
      isPackaged: false,
      setName() {},
      setIdentifier() {},
      path(name) {
        const path = name === 'userData' ? userData : join(folder, name);
        if (!made.has(path)) mkdirSync(path, { recursive: true });
        made.add(path);
        return path;
      },
      setUserDataPath(path) {
        userData = path;
      },
      whenReady: async () => {},
      quit: () => {
        this.exitStatus = 0;
        this.fire('will-quit', { holdBack: () => (this.exitStatus = null) });
      },
      exit: (status) => {
        this.exitStatus = status;
      },
    };
  }
}
