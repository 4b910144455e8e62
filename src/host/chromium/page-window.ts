/*
 * Shows one of the app's pages in a browser window and carries messages between that page and the
 * core. `load` waits for the bridge, listens to the session, installs the preload script and only
 * then navigates. From there the page posts texts through a binding, which `#hear` sorts by kind,
 * and the host answers by calling the page's `PageEnd` through `#call`. Both directions depend on
 * `#document`, which is set only while the top frame shows the app's origin.
 */
import type { CDPSession, Protocol } from 'puppeteer-core';
import { nextTurn } from '#shared/async';
import { isKeyOf } from '#shared/values';
import type { BridgeEnd, PageOptions, PageWindow } from '../host';
import { readBounds, setBounds } from './bounds';
import { unlessGone } from './launch';
import type { AppMenu, MenuTarget } from './menu';
import { pagePath } from './page-files';
import { PAGE_END_KEY, type PageBoot, type PageEnd, type PageMessageKind, POST_BINDING } from './page-protocol';
import type { Surface } from './shell-browser';
import { ChromiumWindow, type WindowContext } from './window';

const STYLE_WAIT_MS = 1000;
/** In characters. Sending a longer text at once would hold up every window. */
const LONGEST_PART = 1_000_000;

export interface PageContext extends WindowContext {
  pageOrigin: string;
  menu: AppMenu;
  /** A window can be opened while the core is still loading. Its page waits for the bridge. */
  bridge: Promise<BridgeEnd>;
  /** The bundled script that runs before each page's own; it defines `preload.start`. */
  preloadSource(): string;
}

/**
 * Looks the `PageEnd` up anew on each call. `method` is the first of the arguments that `#call`
 * passes.
 */
const CALL_PAGE_END = `function (method, ...args) { return globalThis[Symbol.for('${PAGE_END_KEY}')][method](...args); }`;

export class ChromiumPageWindow extends ChromiumWindow implements PageWindow, MenuTarget {
  readonly page: string;
  readonly #pages: PageContext;
  readonly #options: PageOptions;
  /** The script context of the top frame, while that shows one of our pages. No other is listened to. */
  #document: Protocol.Runtime.ExecutionContextDescription | null = null;
  /**
   * Numbers the replies from 1. Messages from `send` carry no number, which the page takes as 0,
   * so the two never share a held text.
   */
  #replies = 0;

  constructor(context: PageContext, options: PageOptions) {
    super(context);
    this.page = options.page;
    this.#pages = context;
    this.#options = options;
  }

  /**
   * Without a document of the app's own the message is dropped, not queued.
   */
  send(message: string): void {
    if (this.#document) void this.#call(this.#document.uniqueId, 'deliver', message);
  }

  showMenu(): void {
    if (this.#document) void this.#call(this.#document.uniqueId, 'setMenu', this.#pages.menu.sections());
  }

  allowNavigation(url: string): boolean {
    return this.context.linkPolicy().allowNavigation(this.#url(), url);
  }

  drive(use: (session: CDPSession) => Promise<unknown>): void {
    void this.withSession(use);
  }

  /** The values of these CSS properties at the page's root, as declarations. Empty when the page does not answer. */
  async rootStyle(properties: string[]): Promise<string> {
    // An unset property reads as an empty text, so `initial` takes its place and the declaration
    // stays valid: `--a:red;--b:initial`.
    const declare =
      "(name) => name + ':' + (getComputedStyle(document.documentElement).getPropertyValue(name) || 'initial')";
    const expression = `${JSON.stringify(properties)}.map(${declare}).join(';')`;
    const answer = await this.withSession((session) =>
      session.send('Runtime.evaluate', { expression }, { timeout: STYLE_WAIT_MS }).catch(() => null),
    );
    return answer?.result.value ?? '';
  }

  leave(): Promise<boolean> {
    return this.#endBy('Page.close');
  }

  reload(): Promise<boolean> {
    return this.#endBy('Page.reload');
  }

  minimize(): void {
    this.drive((session) => setBounds(session, { windowState: 'minimized' }));
  }

  toggleFullScreen(): void {
    // The present state has to be read first, since the browser is told a state and not to toggle.
    this.drive(async (session) => {
      const { windowState } = await readBounds(session);
      await setBounds(session, { windowState: windowState === 'fullscreen' ? 'normal' : 'fullscreen' });
    });
  }

  protected createSurface(): Promise<Surface> {
    return this.context.browser.openAppWindow(this.#options);
  }

  protected async load({ session, targetId }: Surface): Promise<void> {
    const bridge = await this.#pages.bridge;
    session.on('Runtime.executionContextCreated', ({ context }) => {
      // The top frame's id equals the id of its target. This leaves out the contexts of inner
      // frames and isolated worlds.
      if (context.auxData?.isDefault !== true || context.auxData.frameId !== targetId) return;
      this.#document = context.origin === this.#pages.pageOrigin ? context : null;
    });
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      // A call from a frame, or from a document that has since been replaced, has another context
      // id and is ignored.
      if (name === POST_BINDING && executionContextId === this.#document?.id)
        this.#hear(bridge, this.#document.uniqueId, payload);
    });
    // The page's script catches its own requests for a window; this catches those of frames, such as a link in a PDF.
    session.on('Page.windowOpen', ({ url }) => this.context.linkPolicy().onNewWindow(url));
    this.keepAtLeast(session, this.#options.minSize);
    // The listeners above come first because `Runtime.enable` also reports contexts that already
    // exist. Binding and script must be in place before the navigation below, or the page would
    // start without them.
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: POST_BINDING }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: this.#preload(bridge) }),
    ]);
    await this.navigate(session, this.#url());
  }

  /** The page may ask before it goes. */
  #endBy(step: 'Page.close' | 'Page.reload'): Promise<boolean> {
    // Settles on whichever comes first. A dismissed dialog means that the page stays, so the
    // answer is false. An accepted one decides nothing yet: the load event or the closing of the
    // window then gives true.
    const { promise: isGone, resolve } = Promise.withResolvers<boolean>();
    this.drive(async (session) => {
      session.once('Page.javascriptDialogClosed', ({ result }) => result || resolve(false));
      session.once('Page.loadEventFired', () => resolve(true));
      await session.send(step);
    });
    return Promise.race([this.closed.then(() => true), isGone]);
  }

  #url(): string {
    const url = new URL(pagePath(this.page), this.#pages.pageOrigin);
    url.search = new URLSearchParams(this.#options.query).toString();
    return url.href;
  }

  #preload(bridge: BridgeEnd): string {
    const boot: PageBoot = {
      origin: this.#pages.pageOrigin,
      greeting: bridge.greeting(),
      menu: this.#pages.menu.sections(),
      isMac: process.platform === 'darwin',
    };
    // The function keeps the bundle's names out of the page's global scope. The line break ends a
    // line comment that the bundle may close with.
    return `(() => {${this.#pages.preloadSource()}\npreload.start(${JSON.stringify(boot)});})();`;
  }

  #hear(bridge: BridgeEnd, documentId: string, payload: string): void {
    // Only the first colon divides, so the body may hold more of them: `menu:12` gives the kind
    // `menu` and the body `12`.
    const colon = payload.indexOf(':');
    const body = payload.slice(colon + 1);
    const actions: Record<PageMessageKind, () => void> = {
      // The reply is tied to the document that asked, so after a reload it is not delivered to the
      // new one.
      bridge: () => bridge.receive(this, body, (reply) => void this.#reply(documentId, reply)),
      'new-window': () => this.context.linkPolicy().onNewWindow(body),
      menu: () => this.#pages.menu.run(Number(body), this),
      focus: () => this.context.onFocusChanged(this, body === 'true'),
      files: () => void this.#answerPaths(documentId, body),
    };
    const kind = payload.slice(0, colon);
    if (isKeyOf(kind, actions)) actions[kind]();
  }

  /**
   * Sends a long reply in parts, giving way to other work after each. A text of 2,500,000
   * characters goes as two `hold` calls of 1,000,000 and a `deliver` of 500,000, if no surrogate
   * pair lies on a cut. The number keeps apart replies that are under way at the same time.
   */
  async #reply(documentId: string, text: string): Promise<void> {
    const number = ++this.#replies;
    let start = 0;
    while (text.length - start > LONGEST_PART) {
      // If a surrogate pair starts at this last place, the part ends one unit earlier, at 999,999,
      // and the whole pair opens the next part.
      const last = start + LONGEST_PART - 1;
      // No character may be cut in two.
      const end = (text.codePointAt(last) ?? 0) > 0xffff ? last : last + 1;
      void this.#call(documentId, 'hold', number, text.slice(start, end));
      start = end;
      await nextTurn();
    }
    void this.#call(documentId, 'deliver', text.slice(start), number);
  }

  async #answerPaths(documentId: string, batch: string): Promise<void> {
    const paths: string[] = [];
    for (;;) {
      // The count of paths so far is also the index of the next file. Past the last file the page
      // returns null, which has no object id, and the loop ends.
      const objectId = (await this.#call(documentId, 'fileAt', batch, paths.length))?.result.objectId;
      if (!objectId) break;
      const info = await this.withSession(async (session) => {
        const { path } = await session.send('DOM.getFileInfo', { objectId });
        // The handle would otherwise keep the file alive in the page. If the page has gone, the
        // path already read still counts.
        await unlessGone(session.send('Runtime.releaseObject', { objectId }));
        return path;
      });
      // An unknown path is stored as an empty text. The page matches paths to files by position,
      // and the index must move on for the loop to end.
      paths.push(info ?? '');
    }
    // Sent even when no path was found, since the page holds its drop or pick back until this
    // call.
    await this.#call(documentId, 'setPaths', batch, paths);
  }

  /**
   * Arguments travel as JSON values, but the result comes back as a handle, which `#answerPaths`
   * needs for a `File`. The unique id names one document, so a later one is never called by
   * mistake.
   */
  #call<Method extends keyof PageEnd>(documentId: string, method: Method, ...args: Parameters<PageEnd[Method]>) {
    return this.withSession((session) =>
      session.send('Runtime.callFunctionOn', {
        functionDeclaration: CALL_PAGE_END,
        uniqueContextId: documentId,
        arguments: [method, ...args].map((value) => ({ value })),
      }),
    );
  }
}
