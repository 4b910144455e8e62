/*
 * Shows the budget line by line: planned and operational views, a drawer, a group, a department
 * and the editor. Stops open the budget with a view in the params and then act on the drawn page;
 * those that need other data change the sandbox before opening it. openLine expands one row and
 * waits for its drawer.
 */
import { dayParts, localDay } from '#shared/days';
import { AURELIA } from '#testing/sync-log';
import type { AppWindow } from '#testing/window/app';
import { budgetDrawn, draftBoreasYear, openBudget } from '#testing/window/budget';
import type { Stop } from '#testing/window/tour';

async function openLine({ page }: AppWindow, name: string): Promise<void> {
  // Takes the first expandable row whose text contains the name, in any letter case.
  await page.locator('.b2 tr[aria-expanded]', { hasText: name }).first().click();
  // A drawer that still shows "Reading" doesn't count, so the scroll below waits for its content.
  await page.locator('.b2-drawer:not(:has-text("Reading"))').waitFor();
  await page.evaluate(() => document.querySelector('.b2-drawer')?.scrollIntoView());
}

/** In the demo the captain has written every note that a planned line needs. */
function removeNotes({ sandbox: { network } }: AppWindow): void {
  const { lines } = network.budget.year(AURELIA, dayParts(localDay()).year);
  for (const { qzid, body } of lines) {
    // Each changed line keeps the rest of its body and loses only the note. Lines without a note
    // aren't written, so a second run writes nothing.
    if (body.bucket === 'planned' && body.variance_note)
      network.budget.write(AURELIA, 'rec.budget_line', qzid, { ...body, variance_note: null });
  }
}

export const stops: Stop[] = [
  { name: 'planned', go: (app) => openBudget(app, { params: { view: 'planned' } }) },
  {
    name: 'months',
    async go(app) {
      await openBudget(app, { params: { view: 'planned' } });
      // False lines up the bottom of the budget with the bottom of the window, which brings its
      // end into view.
      await app.page.evaluate(() => document.querySelector('.b2')?.scrollIntoView(false));
    },
  },
  { name: 'operational', go: (app) => openBudget(app, { params: { view: 'operational' } }) },
  {
    name: 'drawer',
    async go(app) {
      await openBudget(app, { params: { view: 'operational' } });
      await openLine(app, 'O01');
    },
  },
  {
    name: 'note-sheet',
    as: 'captain',
    async go(app) {
      removeNotes(app);
      // The notes were removed on the network, so the window has to sync before the page is opened
      // and a note can be asked for.
      await app.bridge.syncLogNow(null);
      await openBudget(app, { params: { view: 'planned' } });
      await app.page.getByRole('button', { name: 'Add a note…' }).first().click();
    },
  },
  {
    name: 'coming-year',
    go: (app) => openBudget(app, { params: { view: 'planned', fy: String(dayParts(localDay()).year + 1) } }),
  },
  {
    name: 'group',
    async go(app) {
      await openBudget(app);
      await app.page
        .getByRole('button', { name: /^Maintenance & repairs/ })
        .first()
        .click();
      await budgetDrawn(app);
    },
  },
  { name: 'department', as: 'crew', go: (app) => openBudget(app) },
  { name: 'shore', go: (app) => openBudget(app, { company: 'management', params: { view: 'lines' } }) },
  {
    name: 'use',
    async go(app) {
      await draftBoreasYear(app);
      await openBudget(app, { company: 'boreas', params: { view: 'operational' } });
    },
  },
  {
    name: 'editor',
    async go(app) {
      await draftBoreasYear(app);
      await openBudget(app, { company: 'boreas', params: { view: 'planned' } });
      await app.page.getByRole('button', { name: 'Change the curve' }).click();
      await openLine(app, 'P12');
    },
  },
];
