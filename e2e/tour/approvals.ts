/*
 * Shows the approvals inbox without a company chosen, also as the captain, and opens one move from
 * it.
 */
import type { AppWindow } from '#testing/window/app';
import { openTab } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';

async function openInbox(app: AppWindow): Promise<void> {
  await openTab(app, { company: null, tab: 'approvals' });
  await app.page.getByText(/^You decide/).waitFor();
}

export const stops: Stop[] = [
  { name: 'inbox', go: openInbox },
  {
    name: 'move',
    async go(app) {
      await openInbox(app);
      // The button's name goes on with an amount, so only its start is matched.
      await app.page
        .getByRole('button', { name: /^Move €/ })
        .first()
        .click();
      await app.page.getByText('Versions & moves').waitFor();
    },
  },
  { name: 'captain', as: 'captain', go: openInbox },
];
