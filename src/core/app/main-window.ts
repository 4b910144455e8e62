import { host } from '#core/base/host';
import { appDisplayName } from '#shared/edition';

export const MAIN_PAGE = 'shell';

/** Returns without waiting for the page. A page that fails to load reaches the crash log. */
export function createWindow(): void {
  host().windows.openPage({
    page: MAIN_PAGE,
    title: appDisplayName(),
    size: { width: 1680, height: 1050 },
    minSize: { width: 1200, height: 760 },
    // The Night theme's window colour, for a host that cannot show the material behind the page.
    background: '#0e1015',
    frame: { buttonsAt: { x: 14, y: 18 }, vibrancy: 'sidebar' },
  });
}

/** What lies in any other window is the work of whoever opened it. */
export function closeOtherWindows(): void {
  const { windows } = host();
  const main = windows.pages().filter(({ page }) => page === MAIN_PAGE);
  for (const window of windows.all()) if (!main.some(({ id }) => id === window.id)) window.close();
}
