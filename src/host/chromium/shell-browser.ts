import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync, lstatSync, mkdirSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import type { CDPSession } from 'puppeteer-core';
import { sleep } from '#shared/clock';
import type { Size } from '../host';
import { centreOnScreen } from './bounds';
import { findBrowser } from './find-browser';
import { type BrowserCommand, browserCommand, type LaunchedBrowser, launchBrowser, unlessGone } from './launch';
import type { HostSettings } from './settings';

/** What a new profile starts with: the browser offers to keep nothing that is typed into the app. */
const PREFERENCES = {
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
};

const LOAD_POLL_MS = 20;

/** One of the browser's windows, and the session that drives its page. */
export interface Surface {
  /** Also the id of the page's top frame. */
  targetId: string;
  session: CDPSession;
}

export interface BlankWindow {
  title: string;
  size: Size;
  minSize: Size;
  background: string;
}

/** A page that does nothing, at an address by which its window can be found. */
function blankPage({ title, background }: BlankWindow): string {
  const html = `<title>${title.replaceAll('<', '&lt;')}</title><html style="background:${background}"><body hidden>`;
  return `data:text/html,${encodeURIComponent(html)}${randomUUID()}.${process.pid}`;
}

/** A second copy of the app finds the browser taken, and leaves the window that it asked for behind. */
export function isFromSecondCopy(url: string): boolean {
  return url.startsWith('data:text/html,') && !url.endsWith(`.${process.pid}`);
}

/**
 * The browser knows a page by its address before it has taken the page in. A page that opens a window until then brings
 * the whole browser down, and the app with it.
 */
async function untilLoaded(session: CDPSession, url: string): Promise<void> {
  const loadedUrl = async (): Promise<unknown> => {
    try {
      const expression = "document.readyState === 'complete' && location.href";
      return (await session.send('Runtime.evaluate', { expression })).result.value;
    } catch (error) {
      if (session.detached) throw error;
      // The empty page before it was just giving way.
      return null;
    }
  };
  while ((await loadedUrl()) !== url) await sleep(LOAD_POLL_MS);
}

/**
 * The browser locks its profile in the computer's name, and does not start while another computer seems to have it. A folder that
 * was copied while the app ran brings such a lock along. So does a crash, if the computer has another name since. Only one copy of
 * the app gets as far as this.
 */
function dropForeignLock(profile: string): void {
  const lock = join(profile, 'SingletonLock');
  if (!lstatSync(lock, { throwIfNoEntry: false })?.isSymbolicLink()) return;
  const [holder] = readlinkSync(lock).split(/-\d+$/);
  if (holder !== hostname()) rmSync(lock);
}

export interface RunningBrowser extends LaunchedBrowser {
  /** Speaks to the browser as a whole. */
  root: CDPSession;
}

export interface BrowserOwner {
  settings: HostSettings;
  profileFolder(): string;
  /** Runs before the first window is handed out. */
  onBrowserStarted(running: RunningBrowser): Promise<void>;
  onBrowserFailed(error: unknown): void;
}

/** The browser that shows the app's windows. It starts with the first of them. */
export class ShellBrowser {
  readonly #owner: BrowserOwner;
  #running: Promise<RunningBrowser> | null = null;

  constructor(owner: BrowserOwner) {
    this.#owner = owner;
  }

  running(): Promise<RunningBrowser> {
    this.#running ??= this.#launch(['--no-startup-window']);
    return this.#running;
  }

  /** A window without tabs or toolbar. Only the command line can ask for one, also of a browser that already runs. */
  async openAppWindow(blank: BlankWindow): Promise<Surface> {
    const url = blankPage(blank);
    const args = [`--app=${url}`];
    if (!this.#running) {
      // Chromium's headless shell knows no `--app`, and takes the address alone.
      this.#running = this.#launch(findBrowser()?.endsWith('headless-shell') ? [url] : args);
    } else if (this.#owner.settings.headless) {
      // A headless browser takes no second command line, and has no toolbar to hide.
      await (await this.#running).root.send('Target.createTarget', { url, newWindow: true });
    } else {
      await this.#running;
      const command = this.#command(args);
      spawn(command.executable, command.args, { stdio: 'ignore' });
    }
    const surface = await this.#surfaceAt(url);
    await centreOnScreen(surface.session, blank.size, blank.minSize);
    return surface;
  }

  /**
   * A window that shows nothing of the browser but the site's address. Only a page can ask for one, so a minimised page
   * is opened in the context for that moment.
   */
  async openPopupWindow(browserContextId: string, blank: BlankWindow): Promise<Surface> {
    const { root } = await this.running();
    const openerUrl = blankPage(blank);
    await root.send('Target.createTarget', {
      url: openerUrl,
      browserContextId,
      newWindow: true,
      windowState: 'minimized',
    });
    const opener = await this.#surfaceAt(openerUrl);
    await untilLoaded(opener.session, openerUrl);
    const url = `about:blank#${randomUUID()}`;
    const features = `popup,width=${blank.size.width},height=${blank.size.height}`;
    await opener.session.send('Runtime.evaluate', {
      expression: `void open('${url}', '', '${features}')`,
      userGesture: true,
    });
    const popup = await this.#surfaceAt(url);
    await this.closeTarget(opener.targetId);
    await centreOnScreen(popup.session, blank.size, blank.minSize);
    return popup;
  }

  async closeTarget(targetId: string): Promise<void> {
    const { root } = await this.running();
    await unlessGone(root.send('Target.closeTarget', { targetId }));
  }

  /** Lets the browser write its page storage before it goes. */
  async close(): Promise<void> {
    const running = await this.#running?.catch(() => null);
    if (running?.browser.connected) await running.close();
  }

  #command(args: string[]): BrowserCommand {
    const { headless, browserArgs } = this.#owner.settings;
    return browserCommand([
      `--user-data-dir=${this.#owner.profileFolder()}`,
      ...(headless ? ['--headless'] : []),
      ...browserArgs,
      ...args,
    ]);
  }

  async #launch(args: string[]): Promise<RunningBrowser> {
    const profile = this.#owner.profileFolder();
    const folder = join(profile, 'Default');
    if (!existsSync(folder)) {
      mkdirSync(folder, { recursive: true });
      writeFileSync(join(folder, 'Preferences'), JSON.stringify(PREFERENCES));
    }
    try {
      dropForeignLock(profile);
      // A page answers nothing while the browser asks the person whether to leave it, and that may last all night.
      const launched = await launchBrowser(this.#command(args), 0);
      const running = { ...launched, root: await launched.browser.target().createCDPSession() };
      await this.#owner.onBrowserStarted(running);
      return running;
    } catch (error) {
      this.#owner.onBrowserFailed(error);
      throw error;
    }
  }

  async #surfaceAt(url: string): Promise<Surface> {
    const { browser } = await this.running();
    const target = await browser.waitForTarget((candidate) => candidate.type() === 'page' && candidate.url() === url);
    const session = await target.createCDPSession();
    const { targetInfo } = await session.send('Target.getTargetInfo');
    return { targetId: targetInfo.targetId, session };
  }
}
