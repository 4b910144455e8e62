import type { AppWindow } from '#testing/window/app';
import { openTab } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';

async function openBill(app: AppWindow, words: string): Promise<void> {
  await openTab(app, { tab: 'topay' });
  await app.page.locator('.k-list-row', { hasText: words }).getByRole('button').click();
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
      await app.page.getByRole('complementary').getByRole('button', { name: label, exact: true }).click();
      await app.page.getByRole('dialog').waitFor();
    },
  };
}

export const stops: Stop[] = [
  billStop('board', 'KM-5144'),
  billStop('stopped', 'BP-2340'),
  billStop('one-press', '780.00'),
  sheetStop('pay', 'PSC-10482', 'Pay'),
  sheetStop('ask', 'KM-5144', 'Ask…'),
  sheetStop('needs-info', 'KM-5144', 'Needs info'),
  sheetStop('decline', '780.00', 'Decline…'),
  {
    name: 'incoming',
    async go(app) {
      await openTab(app, { tab: 'topay' });
      await app.page.getByRole('tab', { name: 'Incoming' }).click();
      await app.page.locator('.tp-qr img').waitFor();
    },
  },
  {
    name: 'empty',
    async go(app) {
      await openTab(app, { company: 'holding', tab: 'topay' });
      await app.page.getByText('Nothing here').waitFor();
    },
  },
];
