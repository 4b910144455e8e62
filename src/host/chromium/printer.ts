import type { Page } from 'puppeteer-core';
import { errorText } from '#shared/errors';
import type { PrintJob } from '../host';
import type { HeadlessBrowser } from './headless';

/** At some 30,000 transactions with their codes Chromium gives up, runs out of memory or needs over three minutes. */
const TOO_LARGE = /Printing failed|Page crashed|timed out/i;

function printingFailed(cause: unknown): never {
  if (!TOO_LARGE.test(errorText(cause))) throw cause;
  throw new Error('This document could not be printed. If it covers a long time, print it in parts.', { cause });
}

/** The statement of a busy year takes minutes, so the library's limit of half a minute is lifted. */
async function printPage(page: Page, { html, footerHtml, marginsInches }: PrintJob): Promise<Uint8Array> {
  // The page is built from what banks and suppliers wrote: it runs nothing.
  await page.setJavaScriptEnabled(false);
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

export function printToPdf(browser: HeadlessBrowser, job: PrintJob): Promise<Uint8Array> {
  return browser.inPage((page) => printPage(page, job)).catch(printingFailed);
}
