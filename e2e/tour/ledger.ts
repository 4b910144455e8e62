/*
 * Brings the bank tab to its list, filter, menus and opened transactions. `openLedger` opens the
 * tab and waits for its rows' document chips; `openDrawer` builds on it and returns the row, so
 * that a stop can press controls inside that transaction alone.
 */
import type { Locator } from '@playwright/test';
import { companiesOn } from '#testing/password-sign-in';
import { openTab } from '#testing/window/demo';
import { forgetRightToDeduct } from '#testing/window/tax';
import type { Stop } from '#testing/window/tour';

type App = Parameters<Stop['go']>[0];

async function openLedger(app: App): Promise<void> {
  await openTab(app, { tab: 'bank' });
  await app.page.locator('.docs-chip').first().waitFor();
}

/**
 * The amount is matched as part of the row's text, and has to single out one row for the clicks to
 * work.
 */
async function openDrawer(app: App, amount: string): Promise<Locator> {
  await openLedger(app);
  const row = app.page.locator('.txn-row', { hasText: amount });
  await row.getByRole('button', { name: /^Show details/ }).click();
  // Scrolling waits until the progress is marked as settled, so that the row is placed after its
  // details have come in.
  await row.locator('.cp-progress[data-settled]').waitFor();
  await row.evaluate((element) => element.scrollIntoView());
  return row;
}

export const stops: Stop[] = [
  { name: 'list', go: openLedger },
  {
    name: 'dates',
    async go(app) {
      await openLedger(app);
      await app.page.getByTitle('Filter by date').click();
    },
  },
  {
    name: 'drawer',
    async go(app) {
      await openDrawer(app, '2,950.00');
    },
  },
  {
    name: 'row-menu',
    async go(app) {
      await openTab(app, { company: 'boreas', tab: 'bank' });
      // Repeats the wait of `openLedger`, which can't be used here because it takes no company.
      await app.page.locator('.docs-chip').first().waitFor();
      await app.page.getByRole('button', { name: 'Row actions' }).first().click();
    },
  },
  {
    name: 'vat-chooser',
    async go(app) {
      // Awaited before the drawer opens, so the choice is offered as for a company with nothing
      // remembered.
      await forgetRightToDeduct(app, (await companiesOn(app)).mcId);
      const row = await openDrawer(app, '2,950.00');
      await row.getByRole('button', { name: 'Something else…' }).click();
    },
  },
  {
    name: 'invoice-picker',
    async go(app) {
      const row = await openDrawer(app, '1,864.40');
      await row.getByRole('button', { name: /Link a Tolvik Online invoice/ }).click();
      await app.page.getByText('Type a query.').waitFor();
    },
  },
  {
    name: 'inbox',
    as: 'owner',
    async go(app) {
      await openLedger(app);
      await app.page.getByRole('button', { name: 'Network inbox' }).click();
      await app.page.locator('#inbox-menu').waitFor();
    },
  },
];
