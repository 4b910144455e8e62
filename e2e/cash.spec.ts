/*
 * Follows the cash forecast from its chart and rules to money asked for and paid. The first test
 * compares the same balances across week, month and day views, then records withdrawn cash on
 * budget lines. The second uses a manager's and an owner's window: the manager asks, the owner
 * pays from the bank, and bank and log syncs bring the result back. Requests are read from the
 * sandbox network to show that a queued draft is sent just once.
 */
import { expect, type Page } from '@playwright/test';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { invoicePdf } from '#sandbox/model/samples';
import { setUpPaymentKey } from '#testing/addon';
import { connectBanks } from '#testing/demo/banks';
import { test } from '#testing/window';
import { seriousAxeFindings } from '#testing/window/axe';
import { openBudget } from '#testing/window/budget';
import { openAtmYear, openCash } from '#testing/window/cash';
import { listRow, press, told } from '#testing/window/controls';
import { openTab } from '#testing/window/demo';
import { confirmAmount, enterBankCode } from '#testing/window/payments';
import { billAside } from '#testing/window/to-pay';

const AURELIA = DEMO_COMPANIES.aurelia.uid;

/**
 * Sheets can lie on top of one another, and the last dialog on the page is taken as the one in
 * use.
 */
const sheet = (page: Page) => page.getByRole('dialog').last();
const region = (page: Page, name: string | RegExp) => page.getByRole('region', { name });
const tile = (page: Page, label: string | RegExp) => page.locator('.cf-figures .k-figure', { hasText: label }).first();
const figure = (page: Page, label: string | RegExp) => tile(page, label).locator('> .k-figure-value');
const zoom = (page: Page, name: string) => press(page.getByRole('group', { name: 'Zoom' }).first(), name);
/**
 * Looks at the first row of the chosen part. Columns count from zero, and -1 takes the last one,
 * where the closing balance stands.
 */
const cell = (page: Page, row: 'tfoot tr' | 'tbody tr', column: number) =>
  page.locator(`.cf-table ${row}`).first().locator('td').nth(column);

test('the forecast agrees with itself, follows its rules, and takes ATM cash', async ({ openDemo }) => {
  const { app } = await openDemo({ blank: true });
  const { page } = app;
  await openCash(app);
  await expect(page.locator('.cf-table tbody tr')).toHaveCount(13);
  await told(page, /^Without a top-up the balance falls below the €[\d,]+ floor in week \d+$/);
  expect(await seriousAxeFindings(page)).toEqual([]);
  // Two closing balances are kept from the weekly table, the first week's and the final one, to be
  // compared with the other zooms further down.
  const [firstWeek, lastWeek] = [
    await cell(page, 'tbody tr', -1).innerText(),
    await cell(page, 'tfoot tr', -1).innerText(),
  ];
  const nextTopUp = await figure(page, 'Next top-up').innerText();

  const [chart, tip] = [page.getByRole('application'), page.locator('.qzc-tip')];
  // News of the cash book may draw the chart anew between two keys.
  await expect(async () => {
    for (const key of ['Escape', 'ArrowLeft', 'ArrowRight']) await chart.press(key);
    await expect(tip).toContainText(`${lastWeek}Balance with the top-ups`, { timeout: 1000 });
  }).toPass();
  await chart.press('Home');
  await expect(tip).toContainText(`${firstWeek}Balance with the top-ups`);
  await chart.press('Escape');
  await expect(tip).toBeHidden();

  await zoom(page, 'Month');
  await told(page, 'Month by month · EUR');
  // Grouping by month must not change where the forecast ends.
  await expect(cell(page, 'tfoot tr', -1)).toHaveText(lastWeek);
  await zoom(page, 'Day');
  await press(region(page, /^Balance by day/), 'Show as table');
  // The daily table closes where the first week does, so its footer is compared with that week's
  // balance and not with the last one.
  await expect(cell(page, 'tfoot tr', -1)).toHaveText(firstWeek);
  await page.getByRole('tab', { name: 'Overview' }).click();
  await expect(region(page, 'Next top-up')).toContainText(nextTopUp);
  await press(region(page, 'Next top-up'), 'Cash');
  await zoom(page, 'Week');

  await press(page, 'Rules…');
  const floor = sheet(page).getByLabel('Floor of the operating account, in euros');
  await expect(sheet(page).getByRole('button', { name: 'Save' })).toBeDisabled();
  // The shorthand is refused and nothing is saved; the full amount below goes through and is shown
  // without its decimals.
  await floor.fill('900k');
  await press(sheet(page), 'Save');
  await expect(sheet(page)).toContainText('Write the floor as an amount');
  await floor.fill('900,000.00');
  await press(sheet(page), 'Save');
  await expect(figure(page, 'Floor')).toHaveText('€900,000');
  // A higher floor is reached at another point, so the next top-up has to differ from the one read
  // at the start.
  await expect(figure(page, 'Next top-up')).not.toHaveText(nextTopUp);

  // Reads the cash still to be recorded out of the footer text: `€2,500 of ATM cash` gives 2500,
  // in whole euros. When the sentence is gone it gives 0, so a fully recorded year can still be
  // compared.
  const waiting = async () => {
    const words = await page.locator('.b2-foot').innerText();
    return Number(/€([\d,.]+) of ATM cash/.exec(words)?.[1]?.replaceAll(',', '') ?? 0);
  };
  await openAtmYear(app);
  const before = await waiting();
  await press(page, 'Record it');
  await press(sheet(page), 'Add a line');
  // The lines add up to 1,500.50 against a withdrawal of 1,500, so half a euro too much is split
  // and Save stays off. Changing the second line to 600 makes them meet.
  for (const [index, amount] of ['900', '600,50'].entries()) {
    const line = sheet(page).getByRole('group', { name: `Line ${index + 1}` });
    await line.getByLabel(/amount$/).pressSequentially(amount);
    // The first option is passed over, and the two lines get different budget lines.
    await line.getByLabel(/budget line$/).selectOption({ index: index + 1 });
    // The dialog's answer has to be ready before the file button is pressed, and each line gets
    // its own receipt.
    app.desktop.answerDialog(app.file(`receipt-${index}.pdf`, await invoicePdf({ number: `R-${index}` })));
    await press(line, 'Choose a file');
    await expect(line).toContainText(`receipt-${index}.pdf`);
  }
  await expect(sheet(page)).toContainText('left to split −€0.50');
  await expect(sheet(page).getByRole('button', { name: 'Save' })).toBeDisabled();
  await sheet(page).getByLabel('Line 2 · amount').fill('600');
  await press(sheet(page), 'Save');
  await told(page, 'Recorded on 2 lines');
  // Exactly the recorded 1,500 leaves the waiting amount, measured against the reading taken
  // before.
  await expect.poll(waiting).toBe(before - 1500);

  await openCash(app, 'boreas');
  await expect(figure(page, 'Floor')).toHaveText('Not set');
});

test('one request is cancelled, and the next is drafted offline, sent and paid by the owner', async ({ openDemo }) => {
  const { app: manager, mcId } = await openDemo();
  const { app: owner, mcIdOf } = await openDemo({ as: 'owner' });
  // The owner needs the payment key and a connected bank for the signing steps at the end.
  await setUpPaymentKey(owner);
  await connectBanks({ bridge: owner.bridge, mcIdOf }, ['personal'], { takeOver: true });
  // A function and not a value, so each call reads the network's present list.
  const requests = () => manager.sandbox.network.cashForecast.calls.of(AURELIA);
  const fundingBills = owner.page.locator('.k-list-row', { hasText: 'Aurelia' });
  await openCash(owner);
  await expect(tile(owner.page, 'Next top-up').getByRole('button', { name: 'Prepare top-up' })).toBeDisabled();
  await openTab(owner, { company: 'personal', tab: 'topay' });
  // A request is already open at the start and shows as one bill with the owner. Cancelling it
  // below must take this bill away.
  await expect(fundingBills).toHaveCount(1);

  await openCash(manager);
  await press(manager.page.locator('#tc-actions'), 'Requests');
  await press(manager.page, 'Cancel the request…');
  // Spaces alone don't count as a reason.
  await sheet(manager.page).getByLabel('Reason').fill('   ');
  await expect(sheet(manager.page).getByRole('button', { name: 'Cancel the request' })).toBeDisabled();
  await sheet(manager.page).getByLabel('Reason').fill('The yard has moved its invoice');
  await press(sheet(manager.page), 'Cancel the request');
  for (const words of [/cancelled · €[\d,.]+ request, part paid$/, / · stays$/, 'No longer asked']) {
    await told(manager.page, words);
  }
  await openTab(owner, { company: 'personal', tab: 'topay' });
  await expect(fundingBills).toHaveCount(0);

  // Counted after the cancellation and before the new draft, so the queued draft must add exactly
  // one.
  const known = requests().length;
  await openBudget(manager);
  await expect(region(manager.page, 'Next top-up')).toContainText('due');
  manager.setUnplugged(true);
  await openCash(manager);
  await press(tile(manager.page, 'Next top-up'), 'Prepare top-up');
  await expect(sheet(manager.page)).toContainText('Sends when online · 1 queued');
  // The draft hasn't left the device yet. The restart shows that the queue is kept and not just
  // held in the open window.
  await manager.restart();
  // Taken after the restart, so the steps below use the page the app has now.
  const { page } = manager;
  await openCash(manager);
  await told(page, /^Cash as read .* Sends when online · 1 queued\.$/);
  manager.setUnplugged(false);
  // The draft is sent, and the page reads by itself.
  await expect(page.getByText(/^Cash as read/)).toHaveCount(0);
  expect(requests()).toHaveLength(known + 1);
  // One request at the service means that the draft was not sent a second time on reconnecting.
  expect(manager.sandbox.requests(/^POST .*\/budget\/cashcalls$/)).toHaveLength(1);

  await press(tile(page, 'Next top-up'), 'Open the draft');
  await press(sheet(page), 'See the funding request (PDF)');
  await expect(sheet(page).locator('iframe')).toBeVisible();
  await press(sheet(page), 'Done');
  await press(sheet(page), 'Send to Helena…');
  await press(sheet(page), 'Send');
  await told(page, /^Sent · QZ-/);
  await told(page, /^Sent to Helena Voss · /);
  await expect(page.getByRole('dialog')).toHaveCount(0);

  // Read once the request has been sent. The later poll looks at this same object, so it relies on
  // the sandbox changing the state in place.
  const sent = requests().at(-1);
  await openTab(owner, { company: 'personal', tab: 'topay' });
  await listRow(owner.page, 'Aurelia').getByRole('button').click();
  await press(billAside(owner.page), 'Approve');
  await press(sheet(owner.page), 'Approve with Touch ID');
  await billAside(owner.page)
    .getByRole('button', { name: /^Pay €/ })
    .click();
  await sheet(owner.page)
    .getByRole('button', { name: /^Pay €.* with Touch ID$/ })
    .click();
  await press(owner.page, 'Sign & pay');
  // The confirmation takes whole units, so 250000 minor is typed as 2500.
  await confirmAmount(owner.page, String((sent?.amount_minor ?? 0) / 100));
  await enterBankCode(owner.page);
  await press(owner.page, 'Done');

  // The bank line has to come in before it can be matched to the request, and the log is synced
  // after it. The poll then waits for the request to count as received.
  await manager.bridge.bankSyncHistory(mcId);
  await manager.bridge.syncLogNow(null);
  await expect.poll(() => sent?.state).toBe('received');
  await openCash(manager);
  await press(page.locator('#tc-actions'), 'Requests');
  await told(page, `Received in full · the bank line with ${sent?.reference} matched`);
});
