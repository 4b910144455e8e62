/*
 * Opens the app's windows, tracks which are open and which has the focus, and decides which
 * documents the browser may load. The windows share one context, through which they report focus
 * changes and their end and read the current link policy. Once the browser runs, `#prepare`
 * subscribes to its root session: target events close stray tabs and mark windows closed, while
 * paused requests go to `#answer`, which asks `#mayLoad` about documents and serves the app's own
 * pages from the build folder. Events are matched to windows by target id.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { CDPSession, Protocol } from 'puppeteer-core';
import type { BridgeEnd, HostWindow, LinkPolicy, PageOptions, PageWindow, PopupOptions, Windows } from '../host';
import type { CookieJar } from '../partitions';
import { unlessGone } from './launch';
import type { AppMenu } from './menu';
import { PAGE_ORIGIN, pageFile } from './page-files';
import { ChromiumPageWindow, type PageContext } from './page-window';
import { ChromiumPopup } from './popup-window';
import { type BrowserOwner, isFromSecondCopy, type RunningBrowser, ShellBrowser } from './shell-browser';
import { WebSessions } from './web-session';
import type { ChromiumWindow } from './window';

export interface WindowsOptions extends BrowserOwner {
  buildFolder: string;
  partition(name: string): CookieJar;
  menu: AppMenu;
  onEvent(name: 'window-all-closed' | 'activate' | 'focus'): void;
}

/** The tab that the browser opens by itself when its icon is clicked, or on its shortcut for a new window. */
const NEW_TAB = /^chrome:\/\/new-?tab/;

/** Keeps the list of windows, and stands between every one of them and the network. */
export class ChromiumWindows implements Windows {
  readonly pageOrigin: string;
  readonly browser: ShellBrowser;
  readonly #options: WindowsOptions;
  readonly #context: PageContext;
  readonly #sessions: WebSessions;
  readonly #open = new Set<ChromiumWindow>();
  #focused: ChromiumWindow | null = null;
  readonly #bridge = Promise.withResolvers<BridgeEnd>();
  /**
   * Holds until `setLinkPolicy` is called. An address that doesn't parse gives undefined and is
   * refused. `pageOrigin` is read at the call, after the constructor has set it.
   */
  #policy: LinkPolicy = { onNewWindow() {}, allowNavigation: (_from, to) => URL.parse(to)?.origin === this.pageOrigin };
  #lastId = 0;

  constructor(options: WindowsOptions) {
    this.#options = options;
    this.pageOrigin = options.settings.pageServer ?? PAGE_ORIGIN;
    // Replaces the caller's `onBrowserStarted`, which `#prepare` then calls itself, beside its own
    // setup.
    this.browser = new ShellBrowser({ ...options, onBrowserStarted: (running) => this.#prepare(running) });
    this.#sessions = new WebSessions(options.partition);
    this.#context = {
      browser: this.browser,
      pageOrigin: this.pageOrigin,
      menu: options.menu,
      nextId: () => ++this.#lastId,
      bridge: this.#bridge.promise,
      // A function and not the value, so that a policy set later also holds for windows already
      // open.
      linkPolicy: () => this.#policy,
      preloadSource: () => readFileSync(join(options.buildFolder, 'preload.js'), 'utf8'),
      onFocusChanged: (window, focused) => this.#noteFocus(window, focused),
      onClosed: (window) => this.#forget(window),
    };
  }

  connectBridge(end: BridgeEnd): void {
    this.#bridge.resolve(end);
  }

  setLinkPolicy(policy: LinkPolicy): void {
    this.#policy = policy;
  }

  openPage(options: PageOptions): PageWindow {
    return this.#add(new ChromiumPageWindow(this.#context, options));
  }

  openPopup(options: PopupOptions): HostWindow {
    return this.#add(new ChromiumPopup(this.#context, this.#sessions, options));
  }

  pages(): ChromiumPageWindow[] {
    return this.all().filter((window) => window instanceof ChromiumPageWindow);
  }

  all(): ChromiumWindow[] {
    // A copy in order of opening, so that a loop over it may call `markClosed`, which takes
    // windows out of the set.
    return [...this.#open];
  }

  focused(): HostWindow | null {
    return this.#focused;
  }

  async closeAll(): Promise<void> {
    await this.#sessions.copyBack();
    await this.browser.close();
  }

  #add<Window extends ChromiumWindow>(window: Window): Window {
    this.#open.add(window);
    return window;
  }

  #forget(window: ChromiumWindow): void {
    this.#open.delete(window);
    this.#noteFocus(window, false);
    if (this.#open.size === 0) this.#options.onEvent('window-all-closed');
  }

  #noteFocus(window: ChromiumWindow, focused: boolean): void {
    // Reports can come in either order. If B gains the focus before A reports its loss, A is no
    // longer the focused one, so false equals false and B stays.
    if (focused === (this.#focused === window)) return;
    this.#focused = focused ? window : null;
    if (focused) this.#options.onEvent('focus');
  }

  async #prepare(running: RunningBrowser): Promise<void> {
    const { root, browser } = running;
    // The listeners come before the commands below, because discovery at once reports the targets
    // that already exist.
    root.on('Fetch.requestPaused', (request) => void unlessGone(this.#answer(root, request)));
    root.on('Target.targetCreated', ({ targetInfo }) => this.#closeIfUnwanted(targetInfo));
    root.on('Target.targetInfoChanged', ({ targetInfo }) => this.#closeIfUnwanted(targetInfo));
    root.on('Target.targetDestroyed', ({ targetId }) => this.#windowOf(targetId)?.markClosed());
    browser.once('disconnected', () => {
      for (const window of this.all()) window.markClosed();
    });
    // From the web only documents are paused, but from `PAGE_ORIGIN` every request, since
    // `#answer` supplies those files itself.
    await Promise.all([
      root.send('Target.setDiscoverTargets', { discover: true }),
      root.send('Fetch.enable', {
        patterns: [{ urlPattern: `${PAGE_ORIGIN}/*` }, { urlPattern: 'http*', resourceType: 'Document' }],
      }),
      root.send('Browser.grantPermissions', {
        origin: this.pageOrigin,
        permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite'],
      }),
      this.#options.onBrowserStarted(running),
    ]);
  }

  #windowOf(targetId: string | undefined): ChromiumWindow | undefined {
    return this.all().find((window) => window.targetId === targetId);
  }

  #popupOf(targetId: string | undefined): ChromiumPopup | undefined {
    const popups = this.all().filter((window) => window instanceof ChromiumPopup);
    return popups.find((popup) => popup.targetId === targetId || popup.hasChild(targetId ?? ''));
  }

  #closeIfUnwanted({ targetId, type, url, openerId }: Protocol.Target.TargetInfo): void {
    if (type !== 'page') return;
    const isStray = (url.startsWith('chrome://') || isFromSecondCopy(url)) && !this.#windowOf(targetId);
    // A page opened by one of the app's pages is closed whatever its address. Without an opener,
    // `#windowOf` gets undefined, which doesn't equal the null id of a window still being made.
    if (isStray || this.#windowOf(openerId) instanceof ChromiumPageWindow) void this.browser.closeTarget(targetId);
    if (NEW_TAB.test(url)) this.#options.onEvent('activate');
  }

  async #answer(root: CDPSession, paused: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const { requestId, request, resourceType, frameId } = paused;
    // The protocol reports the fragment apart from the address; the navigation rules and the page
    // lookup get both joined.
    const url = new URL(request.url + (request.urlFragment ?? ''));
    if (resourceType === 'Document' && !(await this.#mayLoad(root, frameId, url))) {
      // Of all the reasons only this one leaves the page where it is, with no error page.
      await root.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    } else if (url.origin === PAGE_ORIGIN) {
      const file = await pageFile(join(this.#options.buildFolder, 'pages'), url);
      await root.send('Fetch.fulfillRequest', { requestId, ...file });
    } else {
      await root.send('Fetch.continueRequest', { requestId });
    }
  }

  async #mayLoad(root: CDPSession, frameId: string, url: URL): Promise<boolean> {
    const window = this.#windowOf(frameId) ?? this.#popupOf(frameId);
    // Comes before the origin check, which would otherwise refuse the app's own pages to their own
    // windows.
    if (window instanceof ChromiumPageWindow) return window.allowNavigation(url.href);
    if (url.origin === this.pageOrigin) return false;
    if (window) return window.allowNavigation(url.href);

    // A page's top frame has the same id as its target. An id without a page target is taken for
    // an inner frame's, and its document may load.
    const target = (await unlessGone(root.send('Target.getTargetInfo', { targetId: frameId })))?.targetInfo;
    const isInnerFrame = target?.type !== 'page';
    // A new page is kept only when the popup that opened it adopts it; otherwise it is closed and
    // its document refused.
    if (isInnerFrame || this.#popupOf(target.openerId)?.adoptChild(frameId, url.href)) return true;
    void this.browser.closeTarget(frameId);
    return false;
  }
}
