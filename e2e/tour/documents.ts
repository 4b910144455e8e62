/*
 * Brings the documents tab to the states of its stops, from the plain library to an enlarged PDF.
 * `openPayment` opens one payment in the reconcile view, and `openQueue` builds on it to reach the
 * review of matches. Payments and documents are found by their amounts, so the stops depend on
 * those amounts in the demo's data.
 */
import { openTab } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';

type App = Parameters<Stop['go']>[0];

/** The browser's PDF viewer gives no sign that it has drawn its page. */
export const PDF_DRAWN_MS = 3000;

/**
 * The amount has to single out one row: Playwright's `click` throws when a locator matches several
 * elements.
 */
async function openPayment(app: App, amount: string): Promise<void> {
  await openTab(app, { tab: 'documents', params: { tab: 'reconcile' } });
  await app.page.locator('.recon-list .k-list-row', { hasText: amount }).getByRole('button').click();
  await app.page.locator('.chain').waitFor();
}

/**
 * Two amounts are at play: €1,864.40 finds the payment, and €1,260.00 the row whose best match is
 * opened. The wait is for the PDF's frame, not for its drawn page, so callers add their own pause.
 */
async function openQueue(app: App): Promise<void> {
  await openPayment(app, '€1,864.40');
  await app.page.getByRole('button', { name: 'Review matches…' }).click();
  await app.page.locator('.review-row', { hasText: '€1,260.00' }).getByText('Best match').click();
  await app.page.getByTitle('invoice PDF').waitFor();
}

export const stops: Stop[] = [
  {
    name: 'library',
    async go(app) {
      await openTab(app, { tab: 'documents' });
      await app.page.getByRole('radio', { name: /^All/ }).click();
    },
  },
  {
    name: 'picker',
    async go(app) {
      await openTab(app, { tab: 'documents' });
      await app.page.getByRole('radio', { name: /^Needs you/ }).click();
      await app.page.locator('.dl .k-list-row', { hasText: '€1,260.00' }).getByRole('button').click();
      await app.page.getByText('Suggested matches').waitFor();
    },
  },
  {
    name: 'reconcile',
    async go(app) {
      await openPayment(app, '€9,680.00');
      // `first` is needed because `check` accepts just one element.
      await app.page.locator('.recon-list').getByRole('checkbox').first().check();
    },
  },
  {
    name: 'attach',
    async go(app) {
      await openPayment(app, '€1,864.40');
      await app.page.getByRole('button', { name: '+ Add document' }).click();
    },
  },
  {
    name: 'review',
    async go(app) {
      await openQueue(app);
      await app.page.waitForTimeout(PDF_DRAWN_MS);
    },
  },
  {
    name: 'lightbox',
    async go(app) {
      await openQueue(app);
      await app.page.getByRole('button', { name: 'Enlarge' }).click();
      await app.page.waitForTimeout(PDF_DRAWN_MS);
    },
  },
];
