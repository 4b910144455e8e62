/*
 * Lists the stops for a company's tax tab: the VAT view with its full report, and the tax packs
 * with what is prepared for the accountant. The openers form a chain, in which `openReport` starts
 * from `openVat` and the report's stops start from `openReport`. Each opener waits for words of
 * its own screen before anything is pressed, and `toTop` then brings one part of a long page into
 * view.
 */
import type { DemoCompanyName } from '#sandbox/demo/people';
import type { AppWindow } from '#testing/window/app';
import { openTab } from '#testing/window/demo';
import { prepareForMalta } from '#testing/window/tax';
import type { Stop } from '#testing/window/tour';

function press({ page }: AppWindow, name: string | RegExp): Promise<void> {
  return page.getByRole('button', { name }).first().click();
}

async function openVat(app: AppWindow, company?: DemoCompanyName): Promise<void> {
  // An undefined company is passed on as it is, which leaves the choice to `openTab`.
  await openTab(app, { company, tab: 'tax', params: { view: 'vat' } });
  await app.page.getByText('Before it goes').waitFor();
}

async function openReport(app: AppWindow): Promise<void> {
  await openVat(app);
  await press(app, 'Full report');
  await app.page.getByText('VAT by country').waitFor();
}

async function openPacks(app: AppWindow, company?: DemoCompanyName): Promise<void> {
  await openTab(app, { company, tab: 'tax', params: { view: 'tax' } });
  await app.page.getByText(/^VAT rates as of/).waitFor();
}

function toTop({ page }: AppWindow, text: string | RegExp): Promise<void> {
  // Scrolling by `scrollIntoView` puts the element at the top of its scroller where there is room,
  // while Playwright's own scrolling would leave a visible element where it is.
  return page
    .getByText(text)
    .first()
    .evaluate((element) => element.scrollIntoView());
}

export const stops: Stop[] = [
  {
    name: 'profile',
    async go(app) {
      await openVat(app);
      await press(app, /^Profile/);
      // The button has one of two names, and the anchors keep out longer names that only contain
      // the word Edit.
      await press(app, /^(Review and confirm|Edit)$/);
      await app.page.getByText('VAT registrations').waitFor();
    },
  },
  { name: 'vat', go: openVat },
  {
    name: 'document',
    async go(app) {
      await openVat(app, 'boreas');
      await app.page.locator('.tax-to-check button').first().click();
      await app.page.getByRole('heading', { name: 'What the law says' }).waitFor();
    },
  },
  { name: 'report', go: openReport },
  {
    name: 'report-countries',
    async go(app) {
      await openReport(app);
      await toTop(app, 'VAT by country');
    },
  },
  {
    name: 'what-changed',
    async go(app) {
      await openReport(app);
      await press(app, 'What changed');
      await toTop(app, /^Read again: /);
    },
  },
  {
    name: 'report-invoices',
    async go(app) {
      await openReport(app);
      await toTop(app, /^Invoices in this period/);
    },
  },
  {
    name: 'run-card',
    async go(app) {
      await openReport(app);
      await press(app, 'Prepare the run');
      // The run's card fills in after the press. Scrolling before these words are there could
      // leave the wrong part in view once the card grows.
      await app.page.getByText(/^Bank movements \(/).waitFor();
      await toTop(app, 'Runs the fiscal-invoice check');
    },
  },
  { name: 'packs', go: (app) => openPacks(app, 'boreas') },
  {
    name: 'accountant',
    async go(app) {
      await openPacks(app, 'boreas');
      // With both anchors only a button named just Add matches, not one whose name goes on after
      // it.
      await press(app, /^Add$/);
    },
  },
  {
    name: 'prepare',
    async go(app) {
      await openPacks(app);
      await press(app, 'Prepare for accountant…');
    },
  },
  {
    name: 'prepared',
    async go(app) {
      await openPacks(app);
      await prepareForMalta(app.page);
    },
  },
  { name: 'home-pack', go: openPacks },
];
