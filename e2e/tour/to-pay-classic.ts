/*
 * Lists the stops for the To pay screen of a person without the budget. `openClassic` takes the
 * budget away and opens the tab, `openBill` goes on to one bill, and the sheet and menu stops
 * press something on that bill and wait for a dialog. Bills are found by words in their row, such
 * as a number or an amount.
 */
import { DEMO_COMPANIES, DEMO_PEOPLE, type DemoCompanyName } from '#sandbox/demo/people';
import type { AppWindow } from '#testing/window/app';
import { openTab } from '#testing/window/demo';
import { withoutBudget } from '#testing/window/to-pay';
import type { Stop } from '#testing/window/tour';

/** Where the person has the budget, another screen takes its place. */
async function openClassic(app: AppWindow, company?: DemoCompanyName): Promise<void> {
  // The sandbox changes first and the refresh tells the app of it, so the tab opens on the screen
  // meant here.
  withoutBudget(app.sandbox);
  await app.bridge.companiesRefresh();
  await openTab(app, { company, tab: 'topay' });
}

async function openBill(app: AppWindow, words: string): Promise<void> {
  await openClassic(app);
  // The words may stand anywhere in the row, but they must single out one row with one button, or
  // Playwright refuses the click.
  await app.page.locator('.k-list-row', { hasText: words }).getByRole('button').click();
  // A preview is ready when it is marked empty or holds a frame, so a bill without a document does
  // not wait for one.
  await app.page.locator('.tp-preview:is([data-empty], :has(iframe))').waitFor();
  // The PDF viewer gives no sign of having drawn its page.
  await app.page.waitForTimeout(1500);
}

function billStop(name: string, bill: string): Stop {
  return { name, go: (app) => openBill(app, bill) };
}

function sheetStop(name: string, bill: string, label: string): Stop {
  return {
    name,
    async go(app) {
      await openBill(app, bill);
      // Playwright otherwise matches part of a name and ignores case, so Pay would also match a
      // longer name that contains it.
      await app.page.getByRole('complementary').getByRole('button', { name: label, exact: true }).click();
      await app.page.getByRole('dialog').waitFor();
    },
  };
}

function menuStop(name: string, entry: string): Stop {
  return {
    name,
    async go(app) {
      await openBill(app, 'KM-5144');
      // Only this entry is given a file, and the answer must be ready before the entry is pressed.
      if (entry === 'Already paid…') app.desktop.answerDialog(app.file('slip.pdf', 'a card slip'));
      await app.page.getByRole('button', { name: 'More…' }).click();
      await app.page.getByRole('menuitem', { name: entry }).click();
      await app.page.getByRole('dialog').waitFor();
    },
  };
}

export const stops: Stop[] = [
  billStop('board', 'KM-5144'),
  billStop('stopped', 'BP-2340'),
  billStop('one-press', '780.00'),
  billStop('unknown-sender', 'unknown sender'),
  sheetStop('pay', 'PSC-10482', 'Pay'),
  sheetStop('ask', 'KM-5144', 'Ask…'),
  sheetStop('needs-info', 'KM-5144', 'Needs info'),
  sheetStop('decline', '780.00', 'Decline…'),
  sheetStop('reject', 'BP-2340', 'Reject…'),
  menuStop('duplicate', 'A duplicate of…'),
  menuStop('already-paid', 'Already paid…'),
  menuStop('to-records', 'Move to Records'),
  {
    name: 'advice',
    as: 'accountant',
    async go(app) {
      const { network } = app.sandbox;
      // Each bill of the company is marked as put to the accountant. This comes before the bill is
      // opened, because the refresh on that way is what brings the change to the app.
      for (const { body } of network.bills.of(DEMO_COMPANIES.aurelia.uid)) {
        body.review.asked.push({ who: DEMO_PEOPLE.accountant.uid, at: network.nowIso(), note: null });
      }
      // The stop made here is used only for its `go`, which runs at once in this app; its name and
      // person play no part.
      await sheetStop('advice', 'KM-5144', 'Give advice…').go(app);
    },
  },
  {
    name: 'incoming',
    async go(app) {
      await openClassic(app);
      await app.page.getByRole('tab', { name: 'Incoming' }).click();
      await app.page.locator('.tp-qr img').waitFor();
    },
  },
  {
    name: 'empty',
    async go(app) {
      await openClassic(app, 'holding');
      await app.page.getByText('Nothing here').waitFor();
    },
  },
];
