import type { Browser, Page } from 'puppeteer-core';
import { after, type Cancel } from '#shared/clock';
import { errorText } from '#shared/errors';
import type { PrintJob } from '../host';
import { browserCommand, type LaunchedBrowser, launchBrowser } from './launch';

const IDLE_CLOSE_MS = 60_000;

export interface Printer {
  print(job: PrintJob): Promise<Uint8Array>;
  close(): Promise<void>;
}

/** Only a headless browser can print without showing a window, so one is started on first use and ended when idle. */
export function createPrinter(): Printer {
  let browser: Promise<LaunchedBrowser> | null = null;
  let printing = 0;
  let cancelIdleClose: Cancel | undefined;

  async function close(): Promise<void> {
    cancelIdleClose?.();
    const closing = browser;
    browser = null;
    // A launch that failed has already told the print that asked for it.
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
    async print(job) {
      cancelIdleClose?.();
      printing++;
      try {
        return await printIn(await connectedBrowser(), job);
      } finally {
        if (--printing === 0) cancelIdleClose = after(IDLE_CLOSE_MS, close);
      }
    },
  };
}

/** At some 30,000 transactions with their codes Chromium gives up, runs out of memory or needs over three minutes. */
const TOO_LARGE = /Printing failed|Page crashed|timed out/i;

function printingFailed(cause: unknown): never {
  if (!TOO_LARGE.test(errorText(cause))) throw cause;
  throw new Error('This document could not be printed. If it covers a long time, print it in parts.', { cause });
}

/** The statement of a busy year takes minutes, so the library's limit of half a minute is lifted. */
async function printPage(page: Page, { html, footerHtml, marginsInches }: PrintJob): Promise<Uint8Array> {
  // The page is built from what banks and suppliers wrote: it runs nothing and fetches nothing.
  await page.setJavaScriptEnabled(false);
  await page.setOfflineMode(true);
  await page.setContent(html, { timeout: 0 });
  const { top, right, bottom, left } = marginsInches;
  return page.pdf({
    timeout: 0,
    format: 'A4',
    printBackground: true,
    displayHeaderFooter: true,
    headerTemplate: '<span></span>',
    footerTemplate: footerHtml || '<span></span>',
    margin: { top: `${top}in`, right: `${right}in`, bottom: `${bottom}in`, left: `${left}in` },
  });
}

async function printIn(browser: Browser, job: PrintJob): Promise<Uint8Array> {
  const page = await browser.newPage();
  // A page that has crashed answers nothing more.
  const crash = new Promise<never>((_resolve, reject) => page.once('error', reject));
  try {
    return await Promise.race([printPage(page, job), crash]).catch(printingFailed);
  } finally {
    await page.close();
  }
}
