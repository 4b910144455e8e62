/*
 * Opens the budget of the holding company and the cash rules in settings. openPlanned has lines
 * suggested from history and waits until one offers its payments in the ledger; the split stop
 * then continues on that open page. openFirstBudget both waits for the page and presses buttons,
 * so calling it again there only adds presses.
 */
import type { AppWindow } from '#testing/window/app';
import { openTab } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';

/** Halcyon is outside the pilot of the newer budget. */
async function openFirstBudget({ page }: AppWindow, ...presses: string[]): Promise<void> {
  await page.getByText('By category').waitFor();
  // With no presses the call is just the wait above; otherwise each name is clicked in turn, on
  // its first match.
  for (const name of presses) await page.getByRole('button', { name }).first().click();
}

async function openPlanned(app: AppWindow): Promise<void> {
  await openTab(app, { company: 'holding', tab: 'budget' });
  await openFirstBudget(app, 'Suggest from history');
  await app.page
    .getByRole('button', { name: /Open these payments in the ledger/ })
    .first()
    .waitFor();
}

export const stops: Stop[] = [
  {
    name: 'empty',
    async go(app) {
      await openTab(app, { company: 'holding', tab: 'budget' });
      await openFirstBudget(app);
    },
  },
  { name: 'planned', go: openPlanned },
  {
    name: 'split',
    async go(app) {
      await openPlanned(app);
      await openFirstBudget(app, 'Line actions');
      await app.page.getByRole('menuitem', { name: 'Set monthly split…' }).click();
      // Playwright waits for the button before it scrolls, so this also holds the stop until the
      // split form has opened.
      await app.page.getByRole('button', { name: 'Save split' }).scrollIntoViewIfNeeded();
    },
  },
  {
    name: 'rules',
    async go(app) {
      await openTab(app, { tab: 'settings' });
      await app.page.getByRole('heading', { name: 'Cash rules' }).waitFor();
    },
  },
  {
    name: 'cash-rules',
    async go(app) {
      await openTab(app, { tab: 'settings' });
      await app.page.getByRole('button', { name: 'Change the cash rules…' }).click();
    },
  },
  {
    name: 'reserve',
    async go(app) {
      await openTab(app, { tab: 'settings' });
      await app.page.getByRole('button', { name: 'Set your reserve' }).click();
    },
  },
];
