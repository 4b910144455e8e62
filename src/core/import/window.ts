/** The window in which the person goes through an export. There is one at most. */
import { emitTo } from '#bridge/events';
import { host } from '#core/base/host';
import { perRun } from '#core/base/lifecycle';
import { denyReason } from '#core/identity/access';
import { listEntities, primaryOf } from '#core/store/companies';
import type { PageWindow } from '#host/host';
import { SIGNED_OUT } from '#shared/abilities';

const slot = perRun<{ window: PageWindow | null }>(() => ({ window: null }));

function openWindow(): PageWindow | null {
  const { window } = slot();
  return window?.isClosed() ? null : window;
}

/** After a sign-out there may be no company left to import into. */
function isAllLocked(): boolean {
  const companies = listEntities();
  return companies.length > 0 && companies.every(({ id }) => denyReason(id, 'member') === SIGNED_OUT);
}

/**
 * Opens the window for a company, or for the one chosen last. A window that is open only comes to the front, as does the
 * main one with its sign-in while every company is locked.
 */
export function openImportWindow(mcId: number | null): void {
  if (isAllLocked()) {
    for (const window of host().windows.pages()) window.focus();
    return;
  }
  const primaryId = mcId ? primaryOf(mcId) : null;
  const open = openWindow();
  if (open) {
    open.focus();
    emitTo(open, 'importFocus', primaryId);
    return;
  }
  slot().window = host().windows.openPage({
    page: 'import',
    query: primaryId ? { mc: String(primaryId) } : {},
    title: 'Import invoices & receipts',
    size: { width: 1280, height: 860 },
    minSize: { width: 980, height: 640 },
    background: '#06080c',
    frame: { buttonsAt: { x: 14, y: 16 } },
  });
}

/** Opens the company's records in the main window, and closes the import's own. */
export function showRecords(mcId: number, asking: PageWindow): void {
  const own = openWindow();
  const main = host()
    .windows.pages()
    .find((window) => window !== asking && window !== own && !window.isClosed());
  if (main) {
    main.focus();
    emitTo(main, 'recordsWanted', primaryOf(mcId));
  }
  own?.close();
}
