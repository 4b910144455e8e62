import type { AppWindow } from '#testing/window/app';
import { openTab } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';

async function ask(app: AppWindow, q: string): Promise<void> {
  await openTab(app, { tab: 'ask', params: { q } });
  await app.page.getByRole('button', { name: 'Copy' }).waitFor();
}

export const stops: Stop[] = [
  {
    name: 'fuel',
    async go(app) {
      await ask(app, 'What did we spend on fuel this year?');
      await app.page
        .getByRole('button', { name: /Invoice/ })
        .first()
        .click();
      await app.page.getByTitle(/click to open$/).waitFor();
    },
  },
  { name: 'by-category', go: (app) => ask(app, 'Where did the money go last month?') },
  { name: 'budget', go: (app) => ask(app, 'Are we on budget?') },
  {
    name: 'welcome',
    async go(app) {
      await openTab(app, { tab: 'ask' });
      await app.page.getByText(/^What would you like to know/).waitFor();
    },
  },
];
