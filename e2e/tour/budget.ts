/*
 * Shows the budget's overview and some of its cards, the season, the shore company and two coming
 * years. openBudget brings the page up before a stop scrolls or presses, and scrollTo then finds a
 * card by the start of its heading.
 */
import { dayParts, localDay } from '#shared/days';
import type { AppWindow } from '#testing/window/app';
import { openBudget } from '#testing/window/budget';
import type { Stop } from '#testing/window/tour';

/**
 * During 2025, inYears(2) gives fy '2027'.
 */
const inYears = (count: number) => ({ fy: String(dayParts(localDay()).year + count) });

/** The card is looked up in the page, where no repaint can come between finding it and scrolling to it. */
function scrollTo({ page }: AppWindow, title: string): Promise<void> {
  return page.evaluate((start) => {
    // The first heading that begins with the title wins, so 'The year' also fits 'The year ·
    // projected'.
    const heading = [...document.querySelectorAll('.b2 h3')].find((each) => each.textContent.startsWith(start));
    // Nothing is awaited here: if no heading fits, the optional calls do nothing and the stop goes
    // on.
    heading?.closest('section')?.scrollIntoView();
  }, title);
}

async function openSeason(app: AppWindow): Promise<void> {
  await openBudget(app);
  // Group and button share a name, so the button is looked up inside the group.
  await app.page.getByRole('group', { name: 'Season' }).getByRole('button', { name: 'Season', exact: true }).click();
  await app.page.getByText('The year · projected').waitFor();
}

export const stops: Stop[] = [
  { name: 'overview', go: (app) => openBudget(app) },
  {
    name: 'overview-lines',
    async go(app) {
      await openBudget(app);
      await scrollTo(app, 'Lines to watch');
    },
  },
  {
    name: 'overview-months',
    async go(app) {
      await openBudget(app);
      await scrollTo(app, 'Spend through the year');
    },
  },
  { name: 'season', go: openSeason },
  {
    name: 'side-panel',
    async go(app) {
      await openBudget(app);
      await app.page.getByRole('button', { name: 'Move money…' }).click();
    },
  },
  { name: 'shore', go: (app) => openBudget(app, { company: 'management' }) },
  {
    name: 'shore-lines',
    async go(app) {
      await openBudget(app, { company: 'management' });
      await scrollTo(app, 'The year');
    },
  },
  { name: 'draft', go: (app) => openBudget(app, { company: 'boreas', params: inYears(1) }) },
  { name: 'first-day', go: (app) => openBudget(app, { params: inYears(2) }) },
];
