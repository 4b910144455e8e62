/*
 * Walks a captain through drafting a budget: starting the year after next, then editing next
 * year's draft, its lines and its sheets. openDraft first makes the sandbox owner ask for changes
 * if next year is still proposed, and openLine and sheet build on it. Buttons are pushed through
 * press, which waits for the budget to be drawn after each one, so names must be given in the
 * order the buttons appear.
 */
import { dayParts, localDay } from '#shared/days';
import { AURELIA } from '#testing/sync-log';
import type { AppWindow } from '#testing/window/app';
import { budgetDrawn, openBudget } from '#testing/window/budget';
import type { Stop } from '#testing/window/tour';

const yearAhead = (years: number) => dayParts(localDay()).year + years;

async function press(app: AppWindow, ...names: (string | RegExp)[]): Promise<void> {
  for (const name of names) {
    // The last match wins: of several buttons with this name, the one latest in the page is
    // pressed.
    await app.page.getByRole('button', { name }).last().click();
    await budgetDrawn(app);
  }
}

async function startYear(app: AppWindow, ...presses: string[]): Promise<void> {
  await openBudget(app, { params: { fy: String(yearAhead(2)) } });
  await press(app, /market/i, ...presses);
  await app.page.locator('.b2-aside .b2-sheet-end').waitFor();
}

/** Next year, sent back by the owner with a total €20,000 lower. */
async function openDraft(app: AppWindow): Promise<void> {
  const { budget } = app.sandbox.network;
  const fy = yearAhead(1);
  // The owner answers only a year that is still proposed; otherwise the budget is opened as it is.
  if (budget.year(AURELIA, fy).plan.body.status === 'proposed') {
    const total = budget.reportOf(AURELIA, fy)?.totals.budget_minor ?? 0;
    // Amounts are in cents: the total is rounded to the nearest €1,000, then €20,000 comes off. A
    // total of 123,456,789 is rounded to 123,500,000 and gives a target of 121,500,000.
    const target_total_minor = Math.round(total / 100_000) * 100_000 - 2_000_000;
    budget.ownersPhone(AURELIA, fy).askChanges({ comment: 'A little less, please.', target_total_minor });
    await app.bridge.syncLogNow(null);
  }
  await openBudget(app, { params: { fy: String(fy), view: 'planned' } });
  await app.page.locator('.b2-range').first().waitFor();
}

async function openLine(app: AppWindow, head: string, ...presses: string[]): Promise<void> {
  await openDraft(app);
  // Only rows with a tabindex are searched, and the head must match exactly, so O07 can't hit a
  // longer text that contains it.
  await app.page.locator('.b2-draft-lines tr[tabindex]').getByText(head, { exact: true }).click();
  await press(app, ...presses);
}

function sheet(name: string, opener: string, drawn: string): Stop {
  return {
    name,
    as: 'captain',
    async go(app) {
      await openDraft(app);
      await press(app, opener);
      await app.page.getByText(drawn).waitFor();
    },
  };
}

export const stops: Stop[] = [
  { name: 'start-yacht', as: 'captain', go: (app) => startYear(app) },
  { name: 'start-use', as: 'captain', go: (app) => startYear(app, 'Next: the use') },
  { name: 'start-lines', as: 'captain', go: (app) => startYear(app, 'Next: the use', 'Next: the lines') },
  { name: 'editor', as: 'captain', go: openDraft },
  { name: 'line', as: 'captain', go: (app) => openLine(app, 'O07', 'Pin a month…') },
  {
    name: 'what-if',
    as: 'captain',
    async go(app) {
      await openLine(app, 'P09', 'Pin a month…');
      await app.page.getByLabel('Typed by hand').fill('60,000');
      await press(app, 'Try it');
    },
  },
  { name: 'driver', as: 'captain', go: (app) => openLine(app, 'O01', 'Set its use or its rate…') },
  sheet('set-total', 'Set the total', 'When the open lines are not enough'),
  sheet('add-line', 'Add line', 'Choose a head first'),
  sheet('propose', 'Propose to the owner…', 'Who decides'),
  {
    name: 'period',
    as: 'captain',
    async go(app) {
      await openBudget(app, { params: { fy: String(yearAhead(1)), view: 'calendar' } });
      // Matches a text ending in a day, a three-letter month and a year in brackets, such as '3
      // May (2025)'.
      await app.page.getByText(/\d \w{3} \(\d{4}\)$/).click();
      await app.page.getByText('The period', { exact: true }).waitFor();
    },
  },
];
