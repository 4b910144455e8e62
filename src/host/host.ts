/**
 * All that the core knows of the desktop. `chromium/` implements it; a native shell would be one more implementation.
 */
import type { Cancel } from '#shared/clock';

export interface Host {
  readonly app: App;
  readonly windows: Windows;
  readonly dialogs: Dialogs;
  readonly clipboard: Clipboard;
  readonly notifications: Notifications;
  readonly shell: Shell;
  readonly secureStorage: SecureStorage;
  readonly system: System;
  /** Listeners of one event run in the order in which they were added. */
  on<Name extends keyof HostEvents>(name: Name, listener: (...args: HostEvents[Name]) => void): Cancel;
  /** The web session of that name. It outlives the run only when its name begins with "persist:". */
  partition(name: string): Partition;
  setMenu(menu: Menu[]): void;
  /** Prints static HTML, with scripts switched off, on A4 portrait with backgrounds. */
  printToPdf(job: PrintJob): Promise<Uint8Array>;
  /** The picture in that file as an upright JPEG, whose longer edge has at most so many points. */
  shrinkPicture(path: string, longEdge: number): Promise<Uint8Array>;
}

export interface HostEvents {
  /** `holdBack` keeps the app running; its caller then ends it with `quit` or `exit`. */
  'will-quit': [quit: { holdBack(): void }];
  'window-all-closed': [];
  /** The person clicked the app's icon. */
  activate: [];
  /** One of the app's windows gained the focus. */
  focus: [];
  /** The computer woke from sleep. */
  resume: [];
}

/** `appData` is the per-user folder that holds every application's own; `userData` is ours. */
export type FolderName = 'userData' | 'appData' | 'documents' | 'downloads' | 'temp';

export interface App {
  readonly version: string;
  readonly platform: NodeJS.Platform;
  /** True in an installed app, false in a run from the sources. */
  readonly isPackaged: boolean;
  setName(name: string): void;
  /** The reverse-domain identifier under which the system files the app's notifications. */
  setIdentifier(identifier: string): void;
  path(folder: FolderName): string;
  /** Only before `whenReady`. */
  setUserDataPath(path: string): void;
  /** Windows, partitions and secure storage may be used once this has resolved. */
  whenReady(): Promise<void>;
  /** Sends `will-quit` and, unless a listener holds it back, closes every window and ends the process. */
  quit(): void;
  /** Ends the process without asking any listener. */
  exit(status: number): void;
}

export interface Size {
  width: number;
  height: number;
}

export interface HostWindow {
  readonly id: number;
  isClosed(): boolean;
  /** Restores the window if it is minimised and brings it to the front. */
  focus(): void;
  close(): void;
  /** Resolves when the first page has loaded or the window was closed; rejects when the page cannot be loaded. */
  readonly loaded: Promise<void>;
  /** Resolves when the window has gone, whoever closed it. */
  readonly closed: Promise<void>;
}

/** A window that shows one of the app's own pages. Only these have the bridge. */
export interface PageWindow extends HostWindow {
  /** The page's folder under `src/pages`: "shell" for the main window. */
  readonly page: string;
  /** Hands a message to the page. It is dropped when no page is there to hear it. */
  send(message: string): void;
  /** Loads the page anew. Answers false where something on it isn't saved, and the person stays with that. */
  reload(): Promise<boolean>;
}

interface WindowOptions {
  title: string;
  size: Size;
  minSize: Size;
}

export interface PageOptions extends WindowOptions {
  page: string;
  query?: Record<string, string>;
  /** The colour shown until the page has drawn. */
  background: string;
  /** For a host that draws its own frames: a hidden title bar, and the macOS material behind the page. */
  frame?: { buttonsAt: { x: number; y: number }; vibrancy?: 'sidebar' };
}

/** A window for somebody else's site. It has no bridge and is refused every permission. */
export interface PopupOptions extends WindowOptions {
  url: string;
  partition: string;
  /** Asked before each navigation or redirect of the top frame is sent, the first excepted; false stops it. */
  allowNavigation?(url: string): boolean;
  /**
   * Takes the place of the link policy's `onNewWindow`. With the answer "open" the window opens in the same partition,
   * under the same two rules, and closes with this one.
   */
  onNewWindow?(url: string): 'open' | 'refuse';
}

export interface LinkPolicy {
  /** A page asked for a new window. It never gets one. */
  onNewWindow(url: string): void;
  allowNavigation(from: string, to: string): boolean;
}

/** The core's end of the bridge. The host carries its texts without reading them. */
export interface BridgeEnd {
  /** What the page's end is given before any script of the page runs. */
  greeting(): string;
  /** `reply` reaches the document that sent the message, and no later one in the same window. */
  receive(window: PageWindow, message: string, reply: (message: string) => void): void;
}

export interface Windows {
  /** The origin that the app's own pages come from. */
  readonly pageOrigin: string;
  connectBridge(end: BridgeEnd): void;
  setLinkPolicy(policy: LinkPolicy): void;
  openPage(options: PageOptions): PageWindow;
  openPopup(options: PopupOptions): HostWindow;
  /** The open windows with the app's own pages, oldest first. */
  pages(): PageWindow[];
  /** Every open window, pop-ups included, oldest first. */
  all(): HostWindow[];
  focused(): HostWindow | null;
}

export interface Cookie {
  name: string;
  value: string;
  /** With a leading dot when the cookie also holds for subdomains. */
  domain: string;
  path: string;
  secure: boolean;
  httpOnly: boolean;
  sameSite: 'strict' | 'lax' | 'none' | null;
  /** Seconds since the epoch; null for a cookie without expiry. */
  expiresAt: number | null;
}

export type NewCookie = Pick<Cookie, 'name' | 'value'> & Partial<Cookie>;

/** A cookie store, shared by the core and the pop-ups bound to it. It works with no window open. */
export interface Partition {
  /** The cookies that a request to the address would carry. */
  cookies(url: string): Promise<Cookie[]>;
  setCookie(url: string, cookie: NewCookie): Promise<void>;
  removeCookie(url: string, name: string): Promise<void>;
  onCookieChanged(listener: (cookie: Cookie, removed: boolean) => void): Cancel;
  /** A request that carries the partition's cookies and keeps those of the answer. */
  fetch(url: string, init?: RequestInit): Promise<Response>;
  /** Forgets every cookie, on disk too. */
  clear(): Promise<void>;
}

export interface FileFilter {
  name: string;
  /** Without the dot. None stands for any file. */
  extensions: string[];
}

interface DialogOptions {
  title?: string;
  /** The window that the dialog belongs to, where the host can attach one. */
  parent?: HostWindow | null;
}

export interface FolderDialog extends DialogOptions {
  defaultPath?: string;
}

export interface SaveDialog extends FolderDialog {
  filters?: FileFilter[];
}

export interface OpenDialog extends SaveDialog {
  multiple?: boolean;
}

export interface MessageDialog extends DialogOptions {
  message: string;
  detail?: string;
  /** The first is the default. Closing the box counts as the last. */
  buttons: string[];
}

export interface Dialogs {
  /** The chosen paths; none when cancelled. */
  openFiles(options: OpenDialog): Promise<string[]>;
  /** Null when cancelled. */
  saveFile(options: SaveDialog): Promise<string | null>;
  /** Null when cancelled. The person may make a new folder. */
  chooseFolder(options: FolderDialog): Promise<string | null>;
  /** The index of the button pressed. */
  message(options: MessageDialog): Promise<number>;
}

export interface Clipboard {
  readText(): Promise<string>;
  writeText(text: string): Promise<void>;
}

export interface DesktopNotification {
  title: string;
  body: string;
  urgent?: boolean;
  /** Never called on a system that does not report clicks. */
  onClick?(): void;
}

export interface Notifications {
  isSupported(): boolean;
  show(notification: DesktopNotification): void;
}

/** Each rejects with a sentence when the system could not be asked. */
export interface Shell {
  /** Hands a web or mail address to the system's browser or mail program. */
  openExternal(url: string): Promise<void>;
  /** Opens a file with its default application, or a folder in the file manager. */
  openPath(path: string): Promise<void>;
  showInFolder(path: string): Promise<void>;
  /** Quick Look, or the default application where there is none. */
  preview(path: string): Promise<void>;
}

/** Encryption under a key that the system's keychain holds. */
export interface SecureStorage {
  isAvailable(): boolean;
  /** Throws when unavailable. */
  encrypt(text: string): Buffer;
  /** Throws when unavailable, and when the bytes were changed or sealed under another key. */
  decrypt(sealed: Uint8Array): string;
}

export interface System {
  /** An id that stays behind when all data is moved to another computer. Null when it cannot be read. */
  computerId(): string | null;
  isOnline(): boolean;
  /** Seconds since the person last touched the computer; 0 when unknown. */
  idleSeconds(): number;
  canPromptTouchId(): boolean;
  /** True when the person passed; false when the prompt failed, was cancelled or cannot be shown. */
  promptTouchId(reason: string): Promise<boolean>;
}

export interface PrintJob {
  html: string;
  /** Repeated on every page, as a document of its own. The classes `pageNumber` and `totalPages` are filled in. */
  footerHtml: string;
  marginsInches: { top: number; right: number; bottom: number; left: number };
}

/** An item whose title, shortcut and action are the host's own. */
export type MenuRole =
  | 'about'
  | 'services'
  | 'hide'
  | 'hideOthers'
  | 'unhide'
  | 'quit'
  | 'close'
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'selectAll'
  | 'reload'
  | 'devTools'
  | 'resetZoom'
  | 'zoomIn'
  | 'zoomOut'
  | 'fullScreen'
  | 'minimize';

export interface MenuCommand {
  label: string;
  /** Such as "Mod+Shift+I", where Mod is Command on macOS and Control elsewhere. */
  shortcut?: string;
  run(): void;
}

export type MenuItem = MenuCommand | { role: MenuRole } | 'separator';

export interface Menu {
  label: string;
  items: MenuItem[];
}
