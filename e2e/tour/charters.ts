/*
 * Shows charters from three sides: the trips list, a charter's closing steps and the budget's
 * charter weeks. close opens one party's charter and presses its way on, while openWeeks takes the
 * opening function as an argument, so the captain's and the owner's budgets share one path. The
 * closing stop in the budget calls endLately first, and only then opens the party's week and
 * presses its APA close.
 */
import { dayParts, localDay } from '#shared/days';
import type { AppWindow } from '#testing/window/app';
import { openBudget, openOwnersBudget } from '#testing/window/budget';
import { charterOf, endLately, openCharter } from '#testing/window/charters';
import { openProvisioning } from '#testing/window/provisioning';
import type { Stop } from '#testing/window/tour';

async function press({ page }: AppWindow, ...names: string[]): Promise<void> {
  // Names match loosely and the first hit is clicked. Between two presses there is only
  // Playwright's own wait for the next button.
  for (const name of names) await page.getByRole('button', { name }).first().click();
}

function close(name: string, party: string, ...presses: string[]): Stop {
  return {
    name,
    as: 'captain',
    async go(app) {
      await openCharter(app, party);
      await press(app, ...presses);
    },
  };
}

/** The budget's charters of the year in which the party sailed. */
async function openWeeks(app: AppWindow, open: typeof openBudget, party?: string): Promise<void> {
  // The year comes from the charter's first day: one that starts on 28 December 2024 is looked up
  // in fy 2024, even if it ends in January. With no party it is the current year.
  const fy = party ? dayParts(charterOf(app, party).body.starts_on).year : dayParts(localDay()).year;
  await open(app, { params: { view: 'charters', fy: String(fy) } });
  await app.page.getByRole('table', { name: 'Charter weeks' }).waitFor();
  // The party's name may stand anywhere in the row's accessible name.
  if (party) await app.page.getByRole('row', { name: new RegExp(party) }).click();
}

export const stops: Stop[] = [
  { name: 'trips', as: 'captain', go: (app) => openProvisioning(app, { params: { view: 'trips' } }) },
  {
    name: 'ask-for-a-top-up',
    as: 'manager',
    async go(app) {
      await openProvisioning(app, { params: { view: 'trips' } });
      await press(app, 'Ask for an APA top-up…');
      await app.page.getByRole('dialog').getByLabel('Amount to ask for').fill('2,500');
    },
  },
  close('close', 'Harcourt party'),
  close('send-the-statement', 'Harcourt party', 'Send the statement'),
  close('refund-in-to-pay', 'Adair family'),
  close('late-bill', 'Moreau family'),
  close('true-up', 'Moreau family', 'True-up for a late bill…'),
  close('top-up-due', 'Castellane party'),
  { name: 'weeks', as: 'captain', go: (app) => openWeeks(app, openBudget) },
  { name: 'week-open', as: 'captain', go: (app) => openWeeks(app, openBudget, 'Lindqvist family') },
  { name: 'week-ended', as: 'captain', go: (app) => openWeeks(app, openBudget, 'Harcourt party') },
  { name: 'weeks-owner', as: 'owner', go: (app) => openWeeks(app, openOwnersBudget) },
  {
    name: 'close-in-the-budget',
    async go(app) {
      await endLately(app, 'Moreau family');
      await openWeeks(app, openBudget, 'Moreau family');
      await press(app, 'Close APA · Moreau family');
      await app.page.getByRole('dialog').getByText('Step 1').waitFor();
    },
  },
];
