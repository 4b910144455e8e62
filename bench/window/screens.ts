/** What a person waits for in the window, timed by the page's own clock. */
import type { Locator, Page } from '@playwright/test';
import type { AppWindow } from '#testing/window/app';
import { openTab } from '#testing/window/demo';
import { untilRested } from './readings';

/** How long the rows are watched for further repaints, once the changed one shows. */
const AFTERMATH_MS = 3000;
const REST_SECONDS = 3;

/** Each of the yacht's tabs that has figures, with one of them. */
const TABS = new Map([
  ['Overview', '.db-figures'],
  ['Bank', '.txn-row'],
  ['To Pay', '#tc-body .k-list-row'],
  ['Invoices', '#tc-body .k-figure-value'],
  ['Provisioning', '.p6-tiles'],
  ['Records', '.dl .k-list-row'],
  ['VAT & tax', '#tc-body .k-amount'],
  ['Budget', '.b2-column'],
  ['Payroll', '#tc-body .k-tab-count'],
  ['Statements', '#tc-body .k-list-row'],
  ['The yacht', '.yp-where'],
  ['Voyage', '.vy-days'],
  ['People', '#tc-body .k-list-end'],
  ['Structure', '#tc-body .k-amount'],
  ['Assets', '#tc-body .k-amount'],
  ['Settings', '#tc-body .k-facts'],
]);

/** From the click on a tab to the first frame that shows its figures. */
export async function timeTab(app: AppWindow, name: string): Promise<number> {
  await openTab(app, { tab: 'ask' });
  await untilRested(app, REST_SECONDS);
  return timeClick(app.page.locator('.tcn-tab .tcn-name').getByText(name, { exact: true }), TABS.get(name) ?? '');
}

/** From a click to the first frame that shows what it asked for. */
export function timeClick(control: Locator, rowSelector: string): Promise<number> {
  return control.evaluate(async (element, selector) => {
    if (document.querySelector(selector)) throw new Error('The rows were there before the click.');
    const start = performance.now();
    element.dispatchEvent(new MouseEvent('click', { bubbles: true }));
    do await new Promise(requestAnimationFrame);
    while (!document.querySelector(selector));
    await new Promise(requestAnimationFrame);
    return performance.now() - start;
  }, rowSelector);
}

export async function timeTabs(app: AppWindow): Promise<Map<string, number>> {
  const times = new Map<string, number>();
  for (const name of TABS.keys()) times.set(name, await timeTab(app, name));
  return times;
}

/**
 * Collects the transfer id of each row that is touched, and "list" when the list itself is. What the tools above it say is no
 * repaint.
 */
function watchRows(page: Page) {
  return page.locator('#txn-list').evaluateHandle((list) => {
    const touched = new Set<string>();
    new MutationObserver((changes) => {
      for (const { target } of changes) {
        const element = target instanceof Element ? target : target.parentElement;
        if (element?.closest('.txn-filters')) continue;
        touched.add(element?.closest<HTMLElement>('.txn-row')?.dataset.txnId ?? 'list');
      }
    }).observe(list, { subtree: true, childList: true, attributes: true, characterData: true });
    return touched;
  });
}

/** On the Bank tab, sets one transaction's status by hand. Answers how long that took to show, and what else changed. */
export async function changeOneStatus(app: AppWindow, mcId: number): Promise<{ ms: number; otherRows: number }> {
  const { page } = app;
  // Opened anew, so that the refresh from the bank which a click starts is not taken for the change's doing.
  await openTab(app, { tab: 'bank' });
  const missing = page.locator('.txn-row', { has: page.locator('.docs-chip', { hasText: 'Missing' }) });
  const transferId = (await missing.first().getAttribute('data-txn-id')) ?? '';
  await untilRested(app, REST_SECONDS);
  const touched = await watchRows(page);

  const start = performance.now();
  await app.bridge.complianceOverride(mcId, transferId, 'exempt_fee');
  await page.waitForFunction(({ rows, id }) => rows.has(id) || rows.has('list'), { rows: touched, id: transferId });
  const ms = performance.now() - start;

  await page.waitForTimeout(AFTERMATH_MS);
  const others = (await touched.evaluate((rows) => [...rows])).filter((id) => id !== transferId);
  return { ms, otherRows: others.includes('list') ? await page.locator('.txn-row').count() : others.length };
}
