import type { CDPSession } from 'puppeteer-core';
import { after, type Cancel } from '#shared/clock';
import type { HostWindow, LinkPolicy, Size } from '../host';
import { readBounds, setBounds } from './bounds';
import { unlessGone } from './launch';
import type { ShellBrowser, Surface } from './shell-browser';

const RESIZE_SETTLE_MS = 300;

/** What every window needs of the host around it. */
export interface WindowContext {
  browser: ShellBrowser;
  nextId(): number;
  linkPolicy(): LinkPolicy;
  onFocusChanged(window: ChromiumWindow, focused: boolean): void;
  onClosed(window: ChromiumWindow): void;
}

/** The life of a window: it can be used at once, while the browser is still making it. */
export abstract class ChromiumWindow implements HostWindow {
  readonly id: number;
  readonly loaded: Promise<void>;
  readonly closed: Promise<void>;
  protected readonly context: WindowContext;
  protected surface: Surface | null = null;
  readonly #closing = Promise.withResolvers<void>();
  #isClosed = false;
  #wantsClose = false;

  constructor(context: WindowContext) {
    this.context = context;
    this.id = context.nextId();
    this.closed = this.#closing.promise;
    // A turn later, when the subclass has its fields.
    this.loaded = Promise.resolve().then(() => this.#open());
  }

  protected abstract createSurface(): Promise<Surface>;
  protected abstract load(surface: Surface): Promise<void>;
  abstract allowNavigation(url: string): boolean;

  get targetId(): string | null {
    return this.surface?.targetId ?? null;
  }

  isClosed(): boolean {
    return this.#isClosed;
  }

  focus(): void {
    void this.withSession(async (session) => {
      if ((await readBounds(session)).windowState === 'minimized') await setBounds(session, { windowState: 'normal' });
      await session.send('Page.bringToFront');
    });
  }

  close(): void {
    this.#wantsClose = true;
    if (this.surface && !this.#isClosed) void this.context.browser.closeTarget(this.surface.targetId);
  }

  markClosed(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.#closing.resolve();
    this.context.onClosed(this);
  }

  /** Does nothing before the window exists or after it has gone. */
  protected async withSession<Value>(use: (session: CDPSession) => Promise<Value>): Promise<Value | null> {
    return this.surface && !this.#isClosed ? unlessGone(use(this.surface.session)) : null;
  }

  /** Chromium knows no smallest size, so a window that was dragged too small grows back. */
  protected keepAtLeast(session: CDPSession, smallest: Size): void {
    let cancel: Cancel | undefined;
    const grow = async (): Promise<void> => {
      const { width = 0, height = 0, windowState } = await readBounds(session);
      if (windowState !== 'normal' || (width >= smallest.width && height >= smallest.height)) return;
      await setBounds(session, {
        width: Math.max(width, smallest.width),
        height: Math.max(height, smallest.height),
      });
    };
    session.on('Page.frameResized', () => {
      cancel?.();
      cancel = after(RESIZE_SETTLE_MS, () => this.withSession(grow));
    });
  }

  /** Loads the first page and forgets the blank one before it, so that there is no way back. */
  protected async navigate(session: CDPSession, url: string): Promise<void> {
    const { errorText } = await session.send('Page.navigate', { url });
    // A navigation that the window's own rule stopped is no failure.
    if (errorText && errorText !== 'net::ERR_ABORTED') throw new Error(`The page could not be loaded (${errorText}).`);
    if (!errorText) session.once('Page.loadEventFired', () => void this.withSession(forgetHistory));
  }

  async #open(): Promise<void> {
    try {
      this.surface = await unlessGone(this.createSurface());
    } finally {
      if (!this.surface) this.markClosed();
    }
    if (!this.surface) return;
    if (this.#wantsClose) this.close();
    else await Promise.race([unlessGone(this.load(this.surface)), this.closed]);
  }
}

async function forgetHistory(session: CDPSession): Promise<void> {
  // The browser refuses while another navigation is under way, and then the history hardly matters.
  await session.send('Page.resetNavigationHistory').catch(() => {});
}
