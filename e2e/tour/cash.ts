/*
 * Shows the cash forecast, its sheets and its funding requests. fromCash makes a stop that opens
 * the cash page and then hands the page to a short lead function, which may press, scroll or wait;
 * small helpers such as requests, shown and draft are reused between leads. The last stops start
 * from another page and are written out in full.
 */
import type { Page } from '@playwright/test';
import { openBudget } from '#testing/window/budget';
import { openAtmYear, openCash } from '#testing/window/cash';
import { press } from '#testing/window/controls';
import type { Stop } from '#testing/window/tour';

/**
 * Without a role, as stays undefined in the stop.
 */
function fromCash(name: string, lead: (page: Page) => Promise<unknown>, as?: Stop['as']): Stop {
  return {
    name,
    as,
    async go(app) {
      await openCash(app);
      await lead(app.page);
    },
  };
}

const requests = (page: Page) => page.getByRole('button', { name: 'Requests' }).first().click();
const shown = (page: Page, words: string | RegExp) => page.getByText(words).first().waitFor();
/**
 * The region is found by its accessible name, so a pattern like /^Balance by week/ allows for a
 * name that goes on.
 */
const toTop = (page: Page, region: string | RegExp) =>
  page.getByRole('region', { name: region }).evaluate((card) => card.scrollIntoView());

/**
 * Either label leads to the dialog, so this works whether or not a draft exists already. The
 * 'send' stop relies on the dialog being open when it returns.
 */
async function draft(page: Page): Promise<void> {
  await page
    .getByRole('button', { name: /^(Prepare top-up|Open the draft)$/ })
    .first()
    .click();
  await page.getByRole('dialog').waitFor();
}

export const stops: Stop[] = [
  { name: 'forecast', go: (app) => openCash(app) },
  fromCash('top-ups', async (page) => {
    await toTop(page, /^Balance by week/);
    // Playwright focuses the element first, then sends it the End key.
    await page.getByRole('application').press('End');
  }),
  fromCash('weeks', (page) => toTop(page, /^Funded and needed/)),
  fromCash('days', async (page) => {
    // Exact, since 'Day' would otherwise match any button name that contains it.
    await page.getByRole('button', { name: 'Day', exact: true }).first().click();
    await shown(page, /^Balance by day/);
  }),
  fromCash('owner', (page) => shown(page, /^Rules: floor/), 'owner'),
  { name: 'no-floor', go: (app) => openCash(app, 'boreas') },
  fromCash('rules', async (page) => {
    await press(page, 'Rules…');
    await page.getByRole('dialog').waitFor();
  }),
  fromCash('requests', requests),
  fromCash('cancel', async (page) => {
    await requests(page);
    await press(page, 'Cancel the request…');
  }),
  fromCash('request', (page) => page.getByRole('region', { name: 'Top-ups' }).getByText(/QZ-/).first().click()),
  fromCash('draft', draft),
  fromCash('send', async (page) => {
    await draft(page);
    await page.getByRole('button', { name: /^Send to / }).click();
  }),
  {
    name: 'atm',
    async go(app) {
      const { page } = app;
      await openAtmYear(app);
      await press(page, 'Record it');
      await page.getByLabel('Line 1 · amount').fill('900');
      await press(page, 'Add a line');
    },
  },
  {
    name: 'next-top-up',
    async go(app) {
      await openBudget(app);
      await app.page.getByRole('region', { name: 'Next top-up' }).getByText(/^due /).waitFor();
      await toTop(app.page, 'Next top-up');
    },
  },
  {
    name: 'owners-edition',
    fullPage: true,
    async go(app) {
      await app.open('gallery', { section: 'cash' });
      await shown(app.page, 'Funding requests · asked and received');
    },
  },
];
