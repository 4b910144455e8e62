/** A core that has the real host, bridge, menu and link policy, and lets the page call the host directly. */
import { emit } from '#bridge/events';
import type { Operations, Sender } from '#bridge/operations';
import { createBridgeEnd } from '#bridge/register';
import { installCrashLog } from '#core/app/crash-log';
import { installLinkPolicy } from '#core/app/link-policy';
import { createWindow } from '#core/app/main-window';
import { buildAppMenu } from '#core/app/menu';
import { host, setHost } from '#core/base/host';
import { createChromiumHost } from '#host/chromium';
import type { HostWindow, MessageDialog, NewCookie, OpenDialog, PopupOptions, SaveDialog } from '#host/host';

const SIZES = { size: { width: 520, height: 800 }, minSize: { width: 380, height: 560 } };

/**
 * The rules are spread last, so a caller can replace any of the defaults, the partition included.
 */
function openPopup(url: string, rules: Partial<PopupOptions> = {}): HostWindow {
  return host().windows.openPopup({ ...SIZES, title: 'Bank login', partition: 'persist:bank', url, ...rules });
}

/**
 * Each operation gets the sender first, which the page does not pass. Checking with satisfies
 * keeps the exact signatures, from which Probe is derived.
 */
const operations = {
  echo: (_sender: Sender, ...args: unknown[]) => args,
  refuse(): never {
    throw new Error('The bank said no.');
  },
  announce: () => emit('featuresChanged', { to_pay: true }),
  openSecondPage: () =>
    host().windows.openPage({ ...SIZES, page: 'second', query: { mc: '7' }, title: 'Second', background: '#000' })
      .loaded,
  reloadLastPage: () => host().windows.pages().at(-1)?.reload(),
  countWindows: () => host().windows.all().length,
  openPopup: (_sender: Sender, url: string) => openPopup(url).loaded,
  /** Answers the redirect to /done, from the window or from one that it opened. */
  async catchRedirect(_sender: Sender, url: string): Promise<string> {
    // For /consent, which redirects to /done?code=42, the hook keeps that address, closes the
    // window and refuses the load. If the window is closed before such a redirect, the result
    // stays empty.
    let caught = '';
    const window = openPopup(url, {
      onNewWindow: () => 'open',
      allowNavigation(to) {
        if (!to.includes('/done')) return true;
        caught = to;
        window.close();
        return false;
      },
    });
    await window.closed;
    return caught;
  },
  // The partition is the one that openPopup uses by default, so a cookie set during a visit in the
  // pop-up can be read here, and one set here is sent there.
  cookies: (_sender: Sender, url: string) => host().partition('persist:bank').cookies(url),
  setCookie: (_sender: Sender, url: string, cookie: NewCookie) =>
    host().partition('persist:bank').setCookie(url, cookie),
  fetchText: async (_sender: Sender, url: string) => (await host().partition('persist:bank').fetch(url)).text(),
  print: (_sender: Sender, html: string) =>
    host().printToPdf({ html, footerHtml: '', marginsInches: { top: 0.5, right: 0.5, bottom: 0.55, left: 0.5 } }),
  shrinkPicture: (_sender: Sender, path: string, longEdge: number) => host().shrinkPicture(path, longEdge),
  openFiles: (_sender: Sender, options: OpenDialog) => host().dialogs.openFiles(options),
  saveFile: (_sender: Sender, options: SaveDialog) => host().dialogs.saveFile(options),
  message: (_sender: Sender, options: MessageDialog) => host().dialogs.message(options),
  notify: (_sender: Sender, title: string, body: string) => host().notifications.show({ title, body }),
  holdBackOneQuit(): void {
    const cancel = host().on('will-quit', ({ holdBack }) => {
      // The listener removes itself first, so only one quit is held back. The line it prints is
      // what the test waits for.
      cancel();
      holdBack();
      console.log('quit held back');
    });
  },
} satisfies Operations;

/**
 * Turns each operation into what the page sees: the sender is dropped and the answer becomes a
 * promise, without nesting one that is a promise already. So shrinkPicture takes a path and a
 * number and gives a promise of the picture.
 */
export type Probe = {
  [Name in keyof typeof operations]: (typeof operations)[Name] extends (
    sender: Sender,
    ...args: infer Args
  ) => infer Answer
    ? (...args: Args) => Promise<Awaited<Answer>>
    : never;
};

// The order matters. The host must be set before host() is used, and the data folder is chosen
// before the crash log is installed and the app is ready. The bridge, the link policy and the menu
// are in place before the window opens, so its page finds them from the start.
setHost(createChromiumHost(import.meta.dirname));
host().app.setUserDataPath(process.env.QUENDRILL_USER_DATA ?? '');
installCrashLog();
await host().app.whenReady();
host().windows.connectBridge(createBridgeEnd([operations]));
installLinkPolicy();
buildAppMenu();
createWindow();
