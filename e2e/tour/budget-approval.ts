/*
 * Takes the app to the budget's approval and version screens, with or without next year chosen.
 * Stops build their params with coming, and openVersions adds a wait for the text of a recorded
 * version before a stop scrolls. What a stop changes on the sandbox network has to be synced
 * before the page is opened.
 */
import { dayParts, localDay } from '#shared/days';
import { AURELIA } from '#testing/sync-log';
import type { AppWindow } from '#testing/window/app';
import { openBudget } from '#testing/window/budget';
import type { Stop } from '#testing/window/tour';

const nextYear = () => dayParts(localDay()).year + 1;
/**
 * Both values are strings for the page's params: during 2025, coming('approval') gives view
 * 'approval' and fy '2026'.
 */
const coming = (view: string) => ({ view, fy: String(nextYear()) });

async function press({ page }: AppWindow, name: string, shown: string | RegExp): Promise<void> {
  await page.getByRole('button', { name }).click();
  await page.getByText(shown).first().waitFor();
}

async function openVersions(app: AppWindow, params = {}): Promise<void> {
  // Params are spread last, so a caller can add fy, or even another view, over the default.
  await openBudget(app, { params: { view: 'versions', ...params } });
  await app.page
    .getByText(/with Face ID|Proposed again/)
    .first()
    .waitFor();
}

export const stops: Stop[] = [
  { name: 'approval-page', go: (app) => openBudget(app, { params: coming('approval') }) },
  {
    name: 'changes-asked',
    async go(app) {
      await openBudget(app, { company: 'boreas', params: coming('approval') });
      await press(app, 'what they sent', 'Which line?');
    },
  },
  { name: 'running-versions', go: (app) => openVersions(app) },
  {
    name: 'running-moves',
    async go(app) {
      await openVersions(app);
      await app.page.evaluate(() => document.querySelector('.b2')?.lastElementChild?.scrollIntoView());
    },
  },
  { name: 'coming-versions', go: (app) => openVersions(app, coming('versions')) },
  { name: 'shore-versions', go: (app) => openBudget(app, { company: 'management', params: { view: 'versions' } }) },
  {
    name: 'owner-card',
    as: 'owner',
    async go(app) {
      await openBudget(app, { params: coming('overview') });
      await press(app, 'Comment on a line', /^Thread · /);
    },
  },
  {
    name: 'approved-versions',
    as: 'owner',
    async go(app) {
      const { budget } = app.sandbox.network;
      // Approves only while the year is still proposed, so coming here twice doesn't approve a
      // settled year.
      if (budget.year(AURELIA, nextYear()).plan.body.status === 'proposed')
        budget.ownersPhone(AURELIA, nextYear()).approve();
      await app.bridge.syncLogNow(null);
      await openVersions(app, coming('versions'));
      await app.page.getByText(/outturn to the \d+ approved/).waitFor();
      // Counts from the end: the card must be third from last among its siblings, or nothing
      // scrolls.
      await app.page.evaluate(() => document.querySelector('.b2 > .k-card:nth-last-child(3)')?.scrollIntoView());
    },
  },
];
