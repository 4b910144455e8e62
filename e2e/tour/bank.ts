/*
 * Leads the app to a set of named screens around the bank tab, plus one on the screen without a
 * company. The bank stops go through openBank, which picks the company, opens the tab and returns
 * only once a month block and a transaction row are on the page, so a later click meets a filled
 * list.
 */
import { openTab } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';

type App = Parameters<Stop['go']>[0];

async function openBank(app: App, company: 'aurelia' | 'boreas' = 'aurelia'): Promise<void> {
  await openTab(app, { company, tab: 'bank' });
  await app.page.locator('.ak-month').first().waitFor();
  await app.page.locator('.txn-row').first().waitFor();
}

export const stops: Stop[] = [
  { name: 'tab', go: (app) => openBank(app) },
  {
    name: 'account-drawer',
    async go(app) {
      await openBank(app);
      await app.page.locator('#bank-manage').click();
      await app.page.locator('#bank-compliance-line').waitFor();
    },
  },
  {
    name: 'several-banks',
    async go(app) {
      await openBank(app, 'boreas');
      await app.page.locator('.bank-chip').first().waitFor();
    },
  },
  {
    name: 'chip-menu',
    async go(app) {
      await openBank(app, 'boreas');
      await app.page.getByRole('button', { name: 'Revolut Business — actions' }).click();
    },
  },
  { name: 'view-only', as: 'accountant', go: (app) => openBank(app, 'boreas') },
  {
    name: 'overview',
    async go(app) {
      // Stored before the tab opens, so the choice is already there when the screen is drawn.
      await app.page.evaluate(() => localStorage.setItem('tc.home.view.v1', 'overview'));
      await openTab(app, { company: null });
      await app.page.getByText('Total position').waitFor();
    },
  },
];
