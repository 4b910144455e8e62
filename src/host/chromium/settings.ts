import { parseJson, texts } from '#shared/values';
import type { Desktop } from '../os/tools';

/** What the launcher may set in the environment. The README describes each variable. */
export interface HostSettings {
  headless: boolean;
  /** Further arguments for the browser, such as a proxy. */
  browserArgs: string[];
  desktop: Desktop;
  /** Web links open in a window of ours, which has the browser's proxy, in place of the system browser. */
  linksInWindow: boolean;
  /** Dialogs are small windows of ours even where the system has a tool for them. */
  dialogsInWindow: boolean;
  /** The origin of a development server that serves the pages in place of the build. */
  pageServer: string | null;
  /** Stands in for the folder in which the editions on one computer meet. */
  appData: string | null;
  /** Base64 of a key that stands in for the keychain's. */
  storageKey: string | null;
}

/** An installed app takes none of them: each would let whoever starts it reach the pages or the secrets. */
export function readSettings(isPackaged: boolean): HostSettings {
  const env = isPackaged ? {} : { ...process.env };
  // No program that the app starts may inherit the key.
  delete process.env.THISTLECOMB_STORAGE_KEY;
  return {
    headless: env.THISTLECOMB_HEADLESS === '1',
    browserArgs: texts(parseJson(env.THISTLECOMB_BROWSER_ARGS)),
    desktop: process.platform === 'darwin' && env.THISTLECOMB_DESKTOP !== 'freedesktop' ? 'macos' : 'freedesktop',
    linksInWindow: env.THISTLECOMB_LINKS === 'window',
    dialogsInWindow: env.THISTLECOMB_DIALOGS === 'window',
    pageServer: URL.parse(env.THISTLECOMB_PAGE_SERVER ?? '')?.origin ?? null,
    appData: env.THISTLECOMB_APP_DATA || null,
    storageKey: env.THISTLECOMB_STORAGE_KEY || null,
  };
}
