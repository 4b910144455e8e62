/*
 * Opens the owner's edition of the budget at its different zooms and views. Plain stops come from
 * stop, which opens the page with the params and then presses the named buttons one after another;
 * stops that need a scroll or another company are written out. Each press waits for the budget to
 * be redrawn, so the next one acts on the new page.
 */
import { dayParts, localDay } from '#shared/days';
import type { AppWindow } from '#testing/window/app';
import { budgetDrawn, openOwnersBudget } from '#testing/window/budget';
import type { Stop } from '#testing/window/tour';

const nextYear = () => ({ fy: String(dayParts(localDay()).year + 1) });

function stop(name: string, params: Record<string, string>, ...presses: string[]): Stop {
  return {
    name,
    as: 'owner',
    async go(app) {
      await openOwnersBudget(app, { params });
      for (const each of presses) await press(app, each);
    },
  };
}

async function press(app: AppWindow, name: string): Promise<void> {
  // Looks only inside the budget, by exact name, and takes the last match.
  await app.page.locator('.b2').getByRole('button', { name, exact: true }).last().click();
  await budgetDrawn(app);
}

export const stops: Stop[] = [
  stop('proposed', nextYear()),
  stop('overview', {}),
  stop('season', {}, 'Season'),
  stop('half', {}, 'Half'),
  stop('quarter', {}, 'Quarter'),
  stop('month', {}, 'Month'),
  stop('week', {}, 'Week'),
  stop('grid', { view: 'grid' }),
  {
    name: 'committed',
    as: 'owner',
    async go(app) {
      await openOwnersBudget(app);
      await press(app, 'Month');
      // Runs on the element that the text matched, so waiting for it and scrolling to it are one
      // step.
      await app.page.getByText(/^Committed in /).evaluate((title) => title.scrollIntoView());
    },
  },
  {
    name: 'day-week',
    as: 'owner',
    async go(app) {
      await openOwnersBudget(app, { params: { view: 'grid' } });
      await app.page.getByText(/^Day × week · /).evaluate((title) => title.scrollIntoView());
    },
  },
  stop('planned', { view: 'planned' }),
  stop('calendar', { view: 'calendar' }),
  {
    name: 'asked',
    as: 'owner',
    go: (app) => openOwnersBudget(app, { company: 'boreas', params: nextYear() }),
  },
];
