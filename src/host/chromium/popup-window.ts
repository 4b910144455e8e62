import type { CDPSession } from 'puppeteer-core';
import { every } from '#shared/clock';
import type { PopupOptions } from '../host';
import { unlessGone } from './launch';
import type { Surface } from './shell-browser';
import type { WebSessions } from './web-session';
import { ChromiumWindow, type WindowContext } from './window';

/** No script of ours runs in somebody else's page, so its focus is asked for. */
const ASK_FOCUS_EVERY_MS = 1_000;

export class ChromiumPopup extends ChromiumWindow {
  readonly #sessions: WebSessions;
  readonly #options: PopupOptions;
  /** The targets of the windows that the page was allowed to open. */
  readonly #children = new Set<string>();
  #hasJoined = false;
  #hasStarted = false;
  #leaving: Promise<void> | undefined;

  constructor(context: WindowContext, sessions: WebSessions, options: PopupOptions) {
    super(context);
    this.#sessions = sessions;
    this.#options = options;
  }

  allowNavigation(url: string): boolean {
    if (this.#hasStarted) return this.#options.allowNavigation?.(url) ?? true;
    this.#hasStarted = true;
    return true;
  }

  hasChild(targetId: string): boolean {
    return this.#children.has(targetId);
  }

  /** Decides on a window that the page opened, when that window asks for its first address. */
  adoptChild(targetId: string, url: string): boolean {
    const { onNewWindow } = this.#options;
    if (!onNewWindow) this.context.linkPolicy().onNewWindow(url);
    if (onNewWindow?.(url) !== 'open') return false;
    this.#children.add(targetId);
    return true;
  }

  /** Whoever waits for the window to close may then read the cookies that its last page set. */
  override markClosed(): void {
    this.#leaving ??= this.#leave().finally(() => super.markClosed());
  }

  protected async createSurface(): Promise<Surface> {
    const { root } = await this.context.browser.running();
    this.#hasJoined = true;
    const webSession = await this.#sessions.join(root, this.#options.partition);
    return this.context.browser.openPopupWindow(webSession.id, { ...this.#options, background: 'white' });
  }

  protected async load({ session }: Surface): Promise<void> {
    this.keepAtLeast(session, this.#options.minSize);
    this.#watchFocus();
    const retitle = `document.title = ${JSON.stringify(this.#options.title)}`;
    session.on('Page.domContentEventFired', () => void this.withSession(() => evaluate(session, retitle)));
    await session.send('Page.enable');
    await this.navigate(session, this.#options.url);
  }

  async #leave(): Promise<void> {
    await Promise.all([...this.#children].map((targetId) => this.context.browser.closeTarget(targetId)));
    if (this.#hasJoined) await unlessGone(this.#sessions.leave(this.#options.partition));
  }

  #watchFocus(): void {
    const stop = every(ASK_FOCUS_EVERY_MS, async () => {
      const focused = await this.withSession((session) => evaluate(session, 'document.hasFocus()'));
      this.context.onFocusChanged(this, focused === true);
    });
    void this.closed.then(stop);
  }
}

/** Null while the window is between two documents. */
function evaluate(session: CDPSession, expression: string): Promise<unknown> {
  return session.send('Runtime.evaluate', { expression, returnByValue: true }).then(
    ({ result }) => result.value,
    () => null,
  );
}
