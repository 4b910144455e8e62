import type { Browser, Page } from 'puppeteer-core';
import { after, type Cancel } from '#shared/clock';
import { browserCommand, type LaunchedBrowser, launchBrowser } from './launch';

const IDLE_CLOSE_MS = 60_000;

/** A browser without windows. It is started on first use and ended when idle. */
export interface HeadlessBrowser {
  /** Does the work in a page of its own, which reaches no network. */
  inPage<Answer>(work: (page: Page) => Promise<Answer>): Promise<Answer>;
  close(): Promise<void>;
}

export function createHeadlessBrowser(): HeadlessBrowser {
  let browser: Promise<LaunchedBrowser> | null = null;
  let working = 0;
  let cancelIdleClose: Cancel | undefined;

  async function close(): Promise<void> {
    cancelIdleClose?.();
    const closing = browser;
    browser = null;
    // A launch that failed has already told the caller that asked for it.
    await (await closing?.catch(() => null))?.close();
  }

  async function connectedBrowser(): Promise<Browser> {
    browser ??= launchBrowser(browserCommand(['--headless', '--no-startup-window']));
    const asked = browser;
    const forget = (): void => {
      if (browser === asked) browser = null;
    };
    try {
      const launched = await asked;
      if (launched.browser.connected) return launched.browser;
    } catch (error) {
      forget();
      throw error;
    }
    forget();
    return connectedBrowser();
  }

  return {
    close,
    async inPage(work) {
      cancelIdleClose?.();
      working++;
      try {
        return await workIn(await connectedBrowser(), work);
      } finally {
        if (--working === 0) cancelIdleClose = after(IDLE_CLOSE_MS, close);
      }
    },
  };
}

async function workIn<Answer>(browser: Browser, work: (page: Page) => Promise<Answer>): Promise<Answer> {
  const page = await browser.newPage();
  // A page that has crashed answers nothing more.
  const crash = new Promise<never>((_resolve, reject) => page.once('error', reject));
  try {
    await page.setOfflineMode(true);
    return await Promise.race([work(page), crash]);
  } finally {
    await page.close();
  }
}
