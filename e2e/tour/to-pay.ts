/*
 * Lists the stops for the To pay board, the supplier's side of it and the records. `openBoard`
 * opens the tab and then one bill, and both kinds of bill stop begin with it: one stays on the
 * bill, the other presses a button beside it and waits for the sheet. The remaining stops open a
 * tab directly and wait for something that belongs to it.
 */
import type { DemoPersonName } from '#sandbox/demo/people';
import type { AppWindow } from '#testing/window/app';
import { openTab } from '#testing/window/demo';
import { openBill } from '#testing/window/to-pay';
import type { Stop } from '#testing/window/tour';

async function openBoard(app: AppWindow, bill: string): Promise<void> {
  await openTab(app, { tab: 'topay' });
  await openBill(app.page, bill);
}

function billStop(name: string, bill: string): Stop {
  return { name, go: (app) => openBoard(app, bill) };
}

function sheetStop(name: string, bill: string, label: string | RegExp, as?: DemoPersonName): Stop {
  return {
    name,
    as,
    async go(app) {
      await openBoard(app, bill);
      // A string matches any part of the button's name. The pattern for paying is stricter: the
      // name must begin with Pay and a space, with more words allowed after it.
      await app.page.getByRole('complementary').getByRole('button', { name: label }).click();
      await app.page.getByRole('dialog').waitFor();
    },
  };
}

export const stops: Stop[] = [
  billStop('board', 'KM-5144'),
  billStop('apa', 'Azure Coast'),
  sheetStop('approve', 'F-0811', 'Approve', 'owner'),
  sheetStop('ask', 'KM-5144', 'Ask…', 'owner'),
  sheetStop('reject', 'KM-5144', 'Reject…', 'owner'),
  sheetStop('pay', 'PSC-10482', /^Pay /, 'operator'),
  {
    name: 'links',
    async go(app) {
      await openTab(app, { tab: 'topay' });
      await app.page.getByRole('button', { name: 'Every link state' }).click();
      await app.page.getByRole('table', { name: 'Bills and their orders' }).waitFor();
    },
  },
  {
    name: 'supplier',
    as: 'supplier',
    async go(app) {
      await openTab(app, { company: 'supplier', tab: 'topay' });
      await app.page.getByText('owes you').first().waitFor();
    },
  },
  {
    name: 'records',
    async go(app) {
      await openTab(app, { tab: 'records' });
      await app.page.locator('.dl-day').first().waitFor();
    },
  },
];
