/*
 * Lists the stops for the statements tab, from checking a document before it is issued to the
 * document once issued. `start` opens a document by its button and waits until the app has looked
 * through its papers; `change` goes on from there to one step of the check. Stops that show the
 * tab itself skip both.
 */
import { openTab } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';

type App = Parameters<Stop['go']>[0];

const press = (app: App, name: string | RegExp) => app.page.getByRole('button', { name }).first().click();

async function start(app: App, document: RegExp, company: 'aurelia' | 'boreas' = 'aurelia'): Promise<void> {
  await openTab(app, { company, tab: 'statements' });
  await press(app, document);
  await app.page.locator('.st-open').waitFor();
  // Waiting for hidden also succeeds when the text is already gone or was never drawn, so a quick
  // look at the documents does not hang the stop.
  await app.page.getByText('Looking at the documents…').waitFor({ state: 'hidden' });
}

async function change(app: App, step: string, company?: 'boreas'): Promise<void> {
  // Without a company this passes undefined, and the default in `start` then picks aurelia.
  await start(app, /^Bank statement:/, company);
  await press(app, `Change ${step}`);
}

export const stops: Stop[] = [
  { name: 'check', go: (app) => start(app, /^Bank statement:/) },
  { name: 'accounts', go: (app) => change(app, 'Accounts', 'boreas') },
  { name: 'period', go: (app) => change(app, 'Period') },
  { name: 'account-card', go: (app) => start(app, /^Account card:/) },
  { name: 'close-pack', go: (app) => start(app, /^Close pack:/, 'boreas') },
  { name: 'certificate', go: (app) => start(app, /^Account certificate:/) },
  {
    name: 'done',
    async go(app) {
      await start(app, /^VAT statement:/);
      // The answer to the file dialog is laid ready before the press that leads to it.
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
  {
    name: 'issued',
    async go(app) {
      await openTab(app, { tab: 'statements' });
      await press(app, /^VAT statement · /);
      await app.page.getByText('Issued document').waitFor();
    },
  },
  {
    name: 'export',
    async go(app) {
      await openTab(app, { company: 'boreas', tab: 'bank' });
      // The export window stands in only where the core issues nothing.
      await app.page.evaluate(() => Reflect.deleteProperty(quendrill, 'statementsIssue'));
      // The tab opened on the bank, so Statements is first opened after the function has been
      // taken away.
      await app.page.locator('nav').getByText('Statements', { exact: true }).first().click();
      await app.page.getByText(/ undocumented$/).waitFor();
    },
  },
  {
    name: 'issuing',
    async go(app) {
      await start(app, /^Bank statement:/);
      await app.page.getByRole('checkbox', { name: /^The other bank’s details/ }).click();
      await press(app, /^Sign & issue/);
      // The digit must be 1 to 9, so a count such as 12 ends the wait while a count of 0 does not.
      await app.page.getByText(/details of each transfer — [1-9]/).waitFor();
    },
  },
];
