import { range } from '#shared/collections';
import type { AppWindow } from '#testing/window/app';
import { openTab } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';

async function openCentre(app: AppWindow): Promise<void> {
  await openTab(app);
  await app.page.locator('#bb-sync').click();
  await app.page.getByText('Details for Tolvik support').waitFor();
}

export const stops: Stop[] = [
  {
    name: 'refused',
    async go(app) {
      const [client] = await app.bridge.listManagedClients();
      const { guards } = app.sandbox.network.log;
      guards.push(() => ({ code: 2179, message: 'Not allowed.' }));
      for (const index of range(3)) await app.bridge.notesAdd(client?.id ?? 0, 'T1', `Note ${index}`);
      await app.bridge.syncLogNow(null);
      await openTab(app);
      await app.page.getByRole('button', { name: 'See what to do' }).click();
      await app.page.getByText('Every company').waitFor();
      guards.pop();
    },
  },
  {
    name: 'centre',
    async go(app) {
      // Later stops share this app, and should not show what the stop before had refused.
      await app.bridge.syncLogRetry('all');
      await openCentre(app);
    },
  },
  {
    name: 'support',
    async go(app) {
      await openCentre(app);
      await app.page.getByText('Details for Tolvik support').click();
      await app.page.getByRole('button', { name: 'Open logs folder' }).scrollIntoViewIfNeeded();
    },
  },
  {
    name: 'recent-messages',
    async go(app) {
      await openCentre(app);
      await app.page.getByText('Details for Tolvik support').click();
      await app.page.getByRole('button', { name: /^Share with/ }).click();
      await app.page.keyboard.press('Escape');
      await app.page.getByRole('button', { name: 'Recent messages' }).click();
    },
  },
  {
    name: 'on-its-way',
    as: 'owner',
    go: openCentre,
  },
  {
    name: 'notes',
    async go(app) {
      await app.open('gallery', { section: 'shell' });
      await app.page.getByRole('button', { name: 'Notes card' }).click();
      await app.page.getByRole('article').first().waitFor();
    },
  },
];
