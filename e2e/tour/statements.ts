import { openTab } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';

type App = Parameters<Stop['go']>[0];

const press = (app: App, name: string | RegExp) => app.page.getByRole('button', { name }).first().click();

async function start(app: App, document: RegExp, company: 'aurelia' | 'boreas' = 'aurelia'): Promise<void> {
  await openTab(app, { company, tab: 'statements' });
  await press(app, document);
  await app.page.locator('.st-open').waitFor();
  await app.page.getByText('Looking at the documents…').waitFor({ state: 'hidden' });
}

async function change(app: App, step: string, company?: 'boreas'): Promise<void> {
  await start(app, /^Bank statement:/, company);
  await press(app, `Change ${step}`);
}

export const stops: Stop[] = [
  { name: 'check', go: (app) => start(app, /^Bank statement:/) },
  { name: 'accounts', go: (app) => change(app, 'Accounts', 'boreas') },
  { name: 'period', go: (app) => change(app, 'Period') },
  { name: 'account-card', go: (app) => start(app, /^Account card:/) },
  {
    name: 'done',
    async go(app) {
      await start(app, /^VAT statement:/);
      app.desktop.answerDialog(app.file('VAT statement.pdf'));
      await press(app, 'Sign & issue the VAT statement');
      await app.page.getByText('Anyone can check it').waitFor();
    },
  },
  {
    name: 'home',
    async go(app) {
      await openTab(app, { company: 'aurelia', tab: 'statements' });
      await app.page.getByText('Before you issue').waitFor();
    },
  },
];
