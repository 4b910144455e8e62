/*
 * Opens the payroll tab at its different inner tabs, and in some stops goes on to a form, a
 * profile or a section further down. `openPayroll` is the common start; `openProfile` builds on
 * it, and `scrollTo` brings a section into view for the stops whose subject lies lower on the
 * page.
 */
import { contractPdf } from '#sandbox/model/samples/contract';
import type { AppWindow } from '#testing/window/app';
import { press } from '#testing/window/controls';
import { openTab } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';

/**
 * Only clicks the inner tab; a stop that needs its content waits for it itself.
 */
async function openPayroll(app: AppWindow, tab: string): Promise<void> {
  await openTab(app, { tab: 'payroll' });
  await app.page.getByRole('tab', { name: tab }).click();
}

function scrollTo({ page }: AppWindow, heading: RegExp): Promise<void> {
  const first = page.getByRole('heading', { name: heading }).first();
  // Scrolls the whole section around the heading, so that its top meets the top of the view. A
  // heading outside any section leaves the page where it is.
  return first.evaluate((element) => element.closest('section')?.scrollIntoView());
}

async function openProfile(app: AppWindow): Promise<void> {
  await openPayroll(app, 'People');
  await press(app.page, 'Open Luka Peric’s profile');
  await app.page.getByRole('table', { name: 'Certificates' }).waitFor();
}

export const stops: Stop[] = [
  { name: 'contracts', go: (app) => openPayroll(app, 'Contracts') },
  {
    name: 'contract-form',
    async go(app) {
      await openPayroll(app, 'Contracts');
      // Laid ready before the press, which opens the file dialog at once.
      app.desktop.answerDialog(app.file('Contract.pdf', await contractPdf()));
      await press(app.page, 'Add contract from PDF…');
      await app.page.getByText('Net pay', { exact: true }).first().waitFor();
    },
  },
  { name: 'runs', go: (app) => openPayroll(app, 'Pay runs') },
  {
    name: 'settlement',
    async go(app) {
      await openPayroll(app, 'Pay runs');
      await scrollTo(app, /^Final pay/);
    },
  },
  {
    name: 'people',
    async go(app) {
      await openPayroll(app, 'People');
      // Depends on the demo having exactly one person left to confirm.
      await app.page.getByText('1 to confirm').waitFor();
    },
  },
  { name: 'profile', go: openProfile },
  {
    name: 'certificates',
    async go(app) {
      await openProfile(app);
      await scrollTo(app, /^Certificates/);
    },
  },
  {
    name: 'provider-form',
    async go(app) {
      await openPayroll(app, 'Payroll companies');
      await press(app.page, 'Edit');
    },
  },
  { name: 'rule-packs', go: (app) => openPayroll(app, 'Rule packs') },
];
