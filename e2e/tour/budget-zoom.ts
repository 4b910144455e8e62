/*
 * Moves through the budget's zooms, grid and calendar by pressing tabs and buttons. Both stop and
 * inBoreasCalendar run visit, which opens the budget and hands the names to press; press waits for
 * a redraw after each, so 'Grid' is drawn before 'Day × week' is looked for. Stops that need a
 * scroll, a charter's band or a revision add those steps themselves.
 */
import { dayParts, localDay } from '#shared/days';
import type { AppWindow } from '#testing/window/app';
import { budgetDrawn, openBudget, reviseAfterCharter } from '#testing/window/budget';
import type { Place } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';

const nextYear = () => ({ fy: String(dayParts(localDay()).year + 1) });

/** Presses tabs and buttons in turn. */
async function press(app: AppWindow, ...names: string[]): Promise<void> {
  for (const name of names) {
    const named = { name, exact: true };
    // A name may be a tab inside the budget or a button anywhere on the page. The two lookups are
    // joined, and the last match in page order is pressed.
    await app.page.locator('.b2').getByRole('tab', named).or(app.page.getByRole('button', named)).last().click();
    await budgetDrawn(app);
  }
}

async function visit(app: AppWindow, presses: string[], place?: Place): Promise<void> {
  await openBudget(app, place);
  await press(app, ...presses);
}

function stop(name: string, ...presses: string[]): Stop {
  return { name, go: (app) => visit(app, presses) };
}

function inBoreasCalendar(app: AppWindow, action: string): Promise<void> {
  // The calendar has to be open before the action's button can be pressed, hence the fixed first
  // press.
  return visit(app, ['Calendar', action], { company: 'boreas', params: nextYear() });
}

export const stops: Stop[] = [
  stop('quarter', 'Quarter'),
  stop('month', 'Month'),
  {
    name: 'month-days',
    async go(app) {
      await visit(app, ['Month']);
      // Centred, so rows above the total stay in view with it.
      await app.page.locator('.b2-zoom-table tfoot').evaluate((total) => total.scrollIntoView({ block: 'center' }));
    },
  },
  stop('week', 'Week'),
  stop('day', 'Day'),
  {
    name: 'charter',
    async go(app) {
      await openBudget(app);
      await app.page
        .locator('.b2-ribbon-band', { hasText: /^Charter .* charter · / })
        .first()
        .click();
      await app.page.getByText('Week result').waitFor();
      await budgetDrawn(app);
    },
  },
  stop('grid', 'Grid'),
  stop('grid-days', 'Grid', 'Day × week'),
  stop('calendar', 'Calendar'),
  { name: 'seasons', go: (app) => inBoreasCalendar(app, 'Seasons…') },
  {
    name: 'shaping',
    async go(app) {
      await inBoreasCalendar(app, 'Shape the months from the calendar');
      await app.page.getByRole('dialog').waitFor();
    },
  },
  stop('move', 'Move money…'),
  {
    name: 'revising',
    async go(app) {
      // Done before the budget opens, so that the page is drawn with the revision in place.
      await reviseAfterCharter(app);
      await openBudget(app);
      await app.page.getByText('What moves · the calendar').waitFor();
    },
  },
];
