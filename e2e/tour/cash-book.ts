/*
 * Opens the cash book, its sheets, a company without a cash box and the bank rows offered to the
 * cash on board. openBook returns once the keeper's line is shown; sheetStop builds on it,
 * pressing an action and filling in the dialog that follows.
 */
import type { AppWindow } from '#testing/window/app';
import { press } from '#testing/window/controls';
import { openTab } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';

async function openBook(app: AppWindow): Promise<void> {
  await openTab(app, { tab: 'cash' });
  await app.page.getByText('kept by Callum Reid').waitFor();
}

function sheetStop(name: string, action: string, typed: Record<string, string> = {}): Stop {
  return {
    name,
    async go(app) {
      await openBook(app);
      await press(app.page, action);
      const sheet = app.page.getByRole('dialog');
      await sheet.waitFor();
      // Fields are filled in the order they are written: for 'count', 12 goes under 'How many of
      // 200', then 25 under 'How many of 50'. With nothing typed, the sheet is left as it opened.
      for (const [label, value] of Object.entries(typed)) await sheet.getByLabel(label, { exact: true }).fill(value);
    },
  };
}

export const stops: Stop[] = [
  { name: 'book', go: openBook },
  {
    name: 'waiting',
    async go(app) {
      await openBook(app);
      await app.page.getByRole('tab', { name: /Dollar wallet/ }).click();
      // The click may return before the wallet is drawn, so the stop ends on its Approve button.
      await app.page.getByRole('button', { name: 'Approve' }).waitFor();
    },
  },
  {
    name: 'no-box',
    async go(app) {
      await openTab(app, { company: 'boreas', tab: 'cash' });
      await app.page.getByText('No cash box yet').waitFor();
    },
  },
  sheetStop('spend', 'Spend'),
  sheetStop('count', 'Count', { 'How many of 200': '12', 'How many of 50': '25' }),
  sheetStop('exchange', 'Exchange', { 'Paid out · EUR': '920', 'Received · USD': '1,000' }),
  sheetStop('top-up', 'Top up'),
  {
    name: 'bank-rows',
    async go(app) {
      await openTab(app, { tab: 'bank' });
      await app.page.locator('.txn-filters input[type="search"]').fill('ATM');
      await app.page.getByRole('button', { name: '→ Cash onboard' }).first().waitFor();
    },
  },
];
