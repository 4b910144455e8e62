/*
 * Describes the application menu as plain data and hands it to the host. appMenu chooses and
 * orders the menus from two flags alone, which lets it be tested without a host; buildAppMenu
 * reads those flags from the host and sets the result. An item is a separator, a role, or a label
 * with a function to run.
 */
import { host } from '#core/base/host';
import { openImportWindow } from '#core/import/window';
import { checkForUpdates } from '#core/updater';
import type { Menu, MenuItem, MenuRole } from '#host/host';
import { DOWNLOADS_URL } from '#shared/addresses';
import { appDisplayName } from '#shared/edition';
import { openOutside } from './link-policy';

const CHECK_FOR_UPDATES: MenuItem = { label: 'Check for Updates…', run: () => checkForUpdates(true) };

function standard(...roles: MenuRole[]): MenuItem[] {
  return roles.map((role) => ({ role }));
}

function applicationMenu(): Menu {
  return {
    label: appDisplayName(),
    items: [
      { role: 'about' },
      CHECK_FOR_UPDATES,
      'separator',
      { role: 'services' },
      'separator',
      ...standard('hide', 'hideOthers', 'unhide'),
      'separator',
      { role: 'quit' },
    ],
  };
}

/**
 * On macOS quit is in the application menu, so File ends with close. Elsewhere File ends with
 * quit, and close is found under Window.
 */
function fileMenu(isMac: boolean): Menu {
  return {
    label: 'File',
    items: [
      { label: 'Import invoices & receipts…', shortcut: 'Mod+Shift+I', run: () => openImportWindow(null) },
      'separator',
      { role: isMac ? 'close' : 'quit' },
    ],
  };
}

function editMenu(): Menu {
  return {
    label: 'Edit',
    items: [...standard('undo', 'redo'), 'separator', ...standard('cut', 'copy', 'paste', 'selectAll')],
  };
}

/** An installed app has neither reload nor developer tools. */
function viewMenu(isPackaged: boolean): Menu {
  // The separator comes and goes with the developer items, so the View menu of an installed app
  // does not begin with a line.
  const forDevelopers: MenuItem[] = isPackaged ? [] : [...standard('reload', 'devTools'), 'separator'];
  return {
    label: 'View',
    items: [...forDevelopers, ...standard('resetZoom', 'zoomIn', 'zoomOut'), 'separator', { role: 'fullScreen' }],
  };
}

function helpMenu(isMac: boolean): Menu {
  const downloads: MenuItem = { label: 'Tolvik Downloads', run: () => openOutside(DOWNLOADS_URL) };
  return { label: 'Help', items: isMac ? [downloads] : [CHECK_FOR_UPDATES, downloads] };
}

export function appMenu({ isMac, isPackaged }: { isMac: boolean; isPackaged: boolean }): Menu[] {
  return [
    ...(isMac ? [applicationMenu()] : []),
    fileMenu(isMac),
    editMenu(),
    viewMenu(isPackaged),
    { label: 'Window', items: isMac ? standard('minimize') : standard('minimize', 'close') },
    helpMenu(isMac),
  ];
}

export function buildAppMenu(): void {
  const { platform, isPackaged } = host().app;
  host().setMenu(appMenu({ isMac: platform === 'darwin', isPackaged }));
}
