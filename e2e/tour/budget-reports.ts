/*
 * Opens the budget's report, its export, the fleet's approvals and the maintenance pages.
 * openReport presses a button on the budget and waits for a heading; openSection adds a scroll to
 * it. openPrices builds on openFleet and fills in a set of price assumptions as far as its
 * preview.
 */
import type { AppWindow } from '#testing/window/app';
import { openBudget } from '#testing/window/budget';
import { openTab } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';

async function openReport(app: AppWindow, button: string, heading: string): Promise<void> {
  await openBudget(app);
  await app.page.getByRole('button', { name: button }).click();
  // Playwright's waitFor fails when several elements match, so only the first is awaited.
  await app.page.getByText(heading).first().waitFor();
}

async function openSection(app: AppWindow, heading: string): Promise<void> {
  await openReport(app, 'Owner report', heading);
  await scrollTo(app, heading);
}

function scrollTo({ page }: AppWindow, heading: string): Promise<void> {
  // Exact text keeps out longer texts that contain the heading. The scroll goes to the section
  // around it, so that the whole part comes into view from its top; a heading outside a section
  // leaves the page where it is.
  return page.getByText(heading, { exact: true }).evaluate((title) => title.closest('section')?.scrollIntoView());
}

async function openFleet(app: AppWindow): Promise<void> {
  await openTab(app, { company: null, tab: 'fleetbudget' });
  await app.page.getByText('Fleet approvals').waitFor();
}

async function openPrices(app: AppWindow): Promise<void> {
  await openFleet(app);
  await app.page.getByRole('button', { name: 'New assumption set…' }).click();
  // Every later lookup starts from the dialog, so equal labels on the page behind it can't match.
  const sheet = app.page.getByRole('dialog');
  await sheet.getByLabel('Name').fill('Spring prices');
  await sheet.getByRole('checkbox', { name: /Boreas/ }).check();
  await sheet.getByRole('checkbox', { name: /Aurelia/ }).check();
  await sheet.getByLabel('Fuel price a litre').fill('1.70');
  await sheet.getByRole('button', { name: 'Preview' }).click();
  // The stop ends on the preview's result, not on the press.
  await sheet.getByText('With the set').waitFor();
}

export const stops: Stop[] = [
  { name: 'report', go: (app) => openReport(app, 'Owner report', '01 · Where the year ends') },
  { name: 'report-lines', go: (app) => openSection(app, '02 · What is over and why') },
  { name: 'report-cash', go: (app) => openSection(app, '03 · Charters') },
  { name: 'report-months', go: (app) => openSection(app, '09 · Lines by month') },
  { name: 'export', go: (app) => openReport(app, 'Export…', 'Export · workbook and receipts') },
  {
    name: 'lock',
    async go(app) {
      await openReport(app, 'Export…', 'Export · workbook and receipts');
      await app.page.getByRole('button', { name: /^Lock the period/ }).click();
    },
  },
  {
    name: 'maintenance',
    async go(app) {
      await openTab(app, { tab: 'budget', params: { view: 'maintenance' } });
      await app.page.getByText('Calendar by system').waitFor();
    },
  },
  {
    name: 'maintenance-jobs',
    async go(app) {
      await openTab(app, { tab: 'company', params: { view: 'priced' } });
      await scrollTo(app, 'Every job · estimate, actual, difference');
    },
  },
  { name: 'fleet', go: openFleet },
  { name: 'prices', go: openPrices },
];
