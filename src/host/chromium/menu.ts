/*
 * Turns the app's menus into entries a page can draw, and the number of a chosen entry back into
 * an action. Pages get plain data, while the functions stay in `AppMenu`. `set` builds both lists
 * together, `sections` hands out the drawable one, and `run` looks up the other and applies the
 * action to the window the choice came from. Editing, zoom and reload then reach that window
 * through its DevTools session.
 */
import type { CDPSession } from 'puppeteer-core';
import type { Menu, MenuItem, MenuRole } from '../host';
import type { MenuEntry, MenuSection } from './page-protocol';

/** The window from whose button or keyboard an item was chosen. */
export interface MenuTarget {
  /** Closes the window, unless the person is asked about something typed, and stays. Answers whether it closed. */
  leave(): Promise<boolean>;
  minimize(): void;
  toggleFullScreen(): void;
  drive(use: (session: CDPSession) => Promise<unknown>): void;
}

export interface MenuApp {
  name(): string;
  showAbout(): void;
  quit(): void;
}

interface Action extends Omit<MenuEntry, 'id'> {
  run(target: MenuTarget): void;
}

const IS_MAC = process.platform === 'darwin';
/**
 * The modifier bit in DevTools key events: 4 is Command, 2 is Control.
 */
const MOD_KEY = IS_MAC ? 4 : 2;

/**
 * The event names no key. `commands` tells the browser which editing command to carry out where
 * the focus is.
 */
function editing(label: string, shortcut: string, command: string): Action {
  const run = (target: MenuTarget) =>
    target.drive((session) => session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] }));
  return { label, shortcut, native: true, run };
}

/** The browser offers no command for its zoom, so the item presses the keys. */
function zooming(label: string, key: string, code: string, keyCode: number, macKeyCode: number): Action {
  // For Zoom In the Windows code is 187 everywhere, while the native code is 24 on macOS and 187
  // elsewhere.
  const press = {
    key,
    code,
    modifiers: MOD_KEY,
    windowsVirtualKeyCode: keyCode,
    nativeVirtualKeyCode: IS_MAC ? macKeyCode : keyCode,
  };
  const run = (target: MenuTarget) =>
    target.drive((session) => session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...press }));
  return { label, shortcut: `Mod+${key}`, native: true, run };
}

/** Null for what belongs to the system's own menu bar, which on macOS is the browser's. */
function standardActions(app: MenuApp): Record<MenuRole, Action | null> {
  return {
    about: { label: `About ${app.name()}`, run: app.showAbout },
    services: null,
    hide: null,
    hideOthers: null,
    unhide: null,
    quit: { label: `Quit ${app.name()}`, shortcut: 'Mod+Q', run: app.quit },
    close: { label: 'Close Window', shortcut: 'Mod+W', run: (target) => void target.leave() },
    undo: editing('Undo', 'Mod+Z', 'undo'),
    redo: editing('Redo', 'Mod+Shift+Z', 'redo'),
    cut: editing('Cut', 'Mod+X', 'cut'),
    copy: editing('Copy', 'Mod+C', 'copy'),
    paste: editing('Paste', 'Mod+V', 'paste'),
    selectAll: editing('Select All', 'Mod+A', 'selectAll'),
    reload: {
      label: 'Reload',
      // The pages refresh their data on Mod+R.
      shortcut: 'Mod+Shift+R',
      run: (target) => target.drive((session) => session.send('Page.reload')),
    },
    devTools: { label: 'Developer Tools', shortcut: 'F12', run: (target) => target.drive(openDevTools) },
    resetZoom: zooming('Actual Size', '0', 'Digit0', 48, 29),
    zoomIn: zooming('Zoom In', '=', 'Equal', 187, 24),
    zoomOut: zooming('Zoom Out', '-', 'Minus', 189, 27),
    fullScreen: {
      label: 'Toggle Full Screen',
      shortcut: IS_MAC ? undefined : 'F11',
      run: (target) => target.toggleFullScreen(),
    },
    minimize: { label: 'Minimize', shortcut: 'Mod+M', run: (target) => target.minimize() },
  };
}

/**
 * The command goes over the whole connection and not the page's session, so the page's target id
 * is asked for first. A detached session has no connection, and then nothing opens.
 */
async function openDevTools(session: CDPSession): Promise<void> {
  const { targetInfo } = await session.send('Target.getTargetInfo');
  await session.connection()?.send('Target.openDevTools', { targetId: targetInfo.targetId });
}

/** The application menu: drawn by each page, acted on here. */
export class AppMenu {
  readonly #app: MenuApp;
  /**
   * An entry's `id` is its index here, counted on across all menus: after a first menu with two
   * actions, the second starts at 2.
   */
  #actions: Action[] = [];
  #sections: MenuSection[] = [];

  constructor(app: MenuApp) {
    this.#app = app;
  }

  set(menus: Menu[]): void {
    // Has to be emptied before `#entries` runs, which takes each new id from the length of this
    // list.
    this.#actions = [];
    this.#sections = menus.map(({ label, items }) => ({ label, entries: this.#entries(items) }));
  }

  sections(): MenuSection[] {
    return this.#sections;
  }

  run(id: number, target: MenuTarget): void {
    // An id without an action, `NaN` included, does nothing.
    this.#actions[id]?.run(target);
  }

  #entries(items: MenuItem[]): MenuEntry[] {
    const standard = standardActions(this.#app);
    const entries: MenuEntry[] = [];
    for (const item of items) {
      if (item === 'separator') {
        // A separator is kept only after a real entry. Separator, Copy, separator, a null role,
        // separator, Paste becomes Copy, separator, Paste.
        if (entries.at(-1)?.id !== undefined) entries.push({});
        continue;
      }
      // The app's own items are run without the target. A role that is null here is skipped and
      // uses up no id.
      const action: Action | null = 'role' in item ? standard[item.role] : { ...item, run: () => item.run() };
      if (!action) continue;
      entries.push({ id: this.#actions.length, label: action.label, shortcut: action.shortcut, native: action.native });
      this.#actions.push(action);
    }
    return entries;
  }
}
