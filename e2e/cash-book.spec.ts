/*
 * Takes a cash box through its life on the page, from spending and refunds to advances, exchange,
 * printing, handover and closing, and then follows one box on two devices. The small helpers find
 * the open sheet, a ledger row or the balance, and fill in forms. Entries are looked up by their
 * words or amounts, so a voided row is still found by the amount it keeps. The sandbox's cash book
 * supplies the expected balance where the page alone couldn't prove it.
 */
import { expect, type Page } from '@playwright/test';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { balanceOf } from '#sandbox/network/cash-book/books';
import { localDay } from '#shared/days';
import { formatNumber } from '#shared/written-money';
import { readPdf } from '#testing/pdf';
import { test } from '#testing/window';
import { seriousAxeFindings } from '#testing/window/axe';
import { chooseMore, press, told } from '#testing/window/controls';
import { openTab } from '#testing/window/demo';

const AURELIA = DEMO_COMPANIES.aurelia.uid;

const sheet = (page: Page) => page.getByRole('dialog');
const entry = (page: Page, words: string) => page.locator('.cb-ledger tr', { hasText: words }).first();
const summary = (page: Page) => page.getByRole('region', { name: / balance$/ });

/**
 * Fills just the fields it is given and then confirms. Whatever an earlier refused attempt left in
 * the sheet stays there, and the tests use this to correct one field at a time.
 */
async function submit(page: Page, fields: Record<string, string>, confirm: string): Promise<void> {
  for (const [label, value] of Object.entries(fields)) await sheet(page).getByLabel(label, { exact: true }).fill(value);
  await press(sheet(page), confirm);
}

/**
 * Splits an amount in minor units into ones and hundredths: 123456 is entered as 1234 pieces of 1
 * and 56 of 0.01. The verdict is checked before saving, while the sheet is still open.
 */
async function count(page: Page, minor: number, verdict: string): Promise<void> {
  await press(page, 'Count');
  await sheet(page)
    .getByLabel('How many of 1', { exact: true })
    .fill(String(Math.floor(minor / 100)));
  await sheet(page)
    .getByLabel('How many of 0.01')
    .fill(String(minor % 100));
  await expect(sheet(page)).toContainText(verdict);
  await press(sheet(page), 'Save the count');
}

test('a box is spent from, exchanged, printed, handed over and closed', async ({ openDemo }) => {
  const { app } = await openDemo({ tab: 'cash' });
  const { page } = app;
  await expect(summary(page)).toContainText('kept by Callum Reid');
  expect(await seriousAxeFindings(page)).toEqual([]);

  await press(page, 'Spend');
  // A dot for thousands together with a decimal comma is refused, while the plain `12,50` below is
  // read as 12.50.
  await submit(page, { 'Amount · EUR': '1.234,50', What: 'Ice' }, 'Spend');
  await expect(sheet(page)).toContainText('Type the amount, e.g. 86.35');
  await submit(page, { 'Amount · EUR': '12,50', Date: '2099-01-01' }, 'Spend');
  await expect(sheet(page)).toContainText('This day is still to come');
  // Just the day is corrected. The amount and the words typed before are still in the sheet.
  await submit(page, { Date: localDay() }, 'Spend');
  await expect(entry(page, 'Ice')).toContainText('−€12.50');
  await chooseMore(page, 'Refund in…');
  await sheet(page).getByLabel('Category').selectOption('Provisions & supplies');
  await submit(page, { 'Amount · EUR': '2,50', What: 'Deposit on the crates' }, 'Add');
  await expect(entry(page, 'Deposit on the crates')).toContainText('€2.50');
  const { moves } = app.sandbox.network.cashBook.boxFor(AURELIA, 'EUR');
  // The screen has shown the refund by now, so the last move in the network's book should be that
  // refund, with its category.
  expect(moves.at(-1)).toMatchObject({ kind: 'refund_in', category: 'Provisions & supplies' });
  await chooseMore(page, 'Advance to crew…');
  await sheet(page).getByLabel('Crew member').selectOption('Luka Peric');
  await submit(page, { 'Amount · EUR': '200' }, 'Give the advance');
  await expect(entry(page, 'Luka Peric')).toContainText('−€200.00');
  await chooseMore(page, 'Advance returned…');
  await sheet(page).getByLabel('Crew member').selectOption('Odile Ferrand');
  // The warning depends on the crew member chosen. It goes away again for the one who was given
  // €200 above.
  await expect(sheet(page)).toContainText('Odile Ferrand has had no advance from this box.');
  await sheet(page).getByLabel('Crew member').selectOption('Luka Peric');
  await expect(sheet(page)).not.toContainText('has had no advance');
  // The connection drops while the sheet is open, so saving fails with a message and the sheet
  // stays until it is cancelled.
  app.sandbox.setOffline(true);
  await submit(page, { 'Amount · EUR': '50' }, 'Add');
  await expect(sheet(page)).toContainText('No connection to Tolvik Online — try again when you are online.');
  await press(sheet(page), 'Cancel');
  // Nor is anybody said to be missing in People.
  await chooseMore(page, 'Hand over to…');
  await told(page, 'No internet — try again when this Mac is back online.');
  app.sandbox.setOffline(false);

  await press(page, 'Exchange');
  await sheet(page).getByLabel('Paid out · EUR').fill('920');
  await sheet(page).getByLabel('Received · USD').fill('1,000');
  // The rate is what was received over what was paid out: 1,000 / 920 = 1.08696, shown with four
  // decimals as 1.0870.
  await expect(sheet(page)).toContainText('1 EUR = 1.0870 USD');
  await press(sheet(page), 'Exchange');
  await entry(page, '−€920.00').click();
  await submit(page, { Why: 'Wrong safe' }, 'Void');
  // Voiding doesn't remove the row or its amount, so the same search still finds it, now with the
  // reason.
  await expect(entry(page, '−€920.00')).toContainText('Void — Wrong safe');

  const path = app.file('month.pdf');
  // The answer to the save dialog is prepared first, because the dialog comes up as soon as the
  // sheet is confirmed.
  app.desktop.answerDialog(path);
  await chooseMore(page, 'Month-end PDF…');
  await sheet(page).getByLabel('Month').selectOption({ index: 0 });
  await press(sheet(page), 'Save the PDF');
  await told(page, /^Saved · \d+ entries$/);
  const balance = await summary(page).locator('.k-figure-value').innerText();
  const printed = (await readPdf(path)).pages.join(' ');
  // The balance is read after the void and loses its first character, the currency sign, so
  // €1,234.56 is searched for in the print as 1,234.56.
  for (const words of ['QCB-', 'VOID — WRONG SAFE', balance.slice(1)]) expect(printed).toContain(words);

  await page.getByRole('tab', { name: /Dollar wallet/ }).click();
  // The exchange wrote to both boxes, so voiding it in one must void the other half here with the
  // same reason.
  await expect(entry(page, 'US$1,000.00')).toContainText('Void — Wrong safe');
  await press(page, 'Decline');
  await submit(page, { Why: 'Count it again' }, 'Decline');
  // Declining a count voids its difference.
  await expect(entry(page, 'Count difference')).toContainText('Void — Count it again');
  await chooseMore(page, 'Rename the box…');
  await submit(page, { Name: 'Tender float' }, 'Save');
  await expect(page.getByRole('tab', { name: /Tender float/ })).toBeVisible();
  await chooseMore(page, 'Hand over to…');
  await sheet(page).getByLabel('New keeper').selectOption('Odile Ferrand');
  await press(sheet(page), 'Hand over');
  await expect(summary(page)).toContainText('kept by Odile Ferrand');
  await chooseMore(page, 'Close the box…');
  await press(sheet(page), 'Close the box');
  await expect(summary(page)).toContainText('closed');
  await expect(page.getByRole('button', { name: 'Spend' })).toBeHidden();
});

test('a withdrawal and a count reach the other device', async ({ openDemo }) => {
  const { app: manager } = await openDemo({ tab: 'bank' });
  const { app: captain } = await openDemo({ as: 'captain', tab: 'bank' });
  // Types the search each time it is called, so it has to be called again whenever the bank tab
  // has been opened anew.
  const withdrawal = async (page: Page) => {
    await page.locator('.txn-filters input[type="search"]').fill('ATM');
    return page.locator('.txn-row', { hasText: 'Riva' }).first();
  };
  const chipOf = (row: ReturnType<typeof entry>) => row.getByRole('button', { name: '→ Cash onboard' });

  const row = await withdrawal(manager.page);
  await expect(chipOf(manager.page.locator('#txn-list')).first()).toBeVisible();
  await row.hover();
  await press(row, 'Row actions');
  await manager.page.getByRole('menuitem', { name: 'Move into Cash onboard' }).click();
  await expect(chipOf(row)).toBeVisible();
  // Leaving the tab and coming back shows that the chip is still there once the list has been
  // opened again.
  await openTab(manager, { tab: 'topay' });
  await openTab(manager, { tab: 'bank' });
  await chipOf(await withdrawal(manager.page)).click();
  // The captain's device has to fetch the manager's move before its own row can carry the chip.
  await captain.bridge.syncLogNow(null);
  await chipOf(await withdrawal(captain.page)).click();

  const { page } = captain;
  await expect(page.getByText(/^View only/)).toBeHidden();
  await press(page, 'Count');
  await press(manager.page, 'Spend');
  await submit(manager.page, { 'Amount · EUR': '10', What: 'Oysters' }, 'Spend');
  await expect(entry(manager.page, 'Oysters')).toBeVisible();
  await captain.bridge.syncLogNow(null);
  // Taken after the €10 was spent and synced. The count sheet was already open, and its book
  // figure must follow.
  const held = balanceOf(captain.sandbox.network.cashBook.boxFor(AURELIA, 'EUR'));
  await expect(sheet(page)).toContainText(`The book says €${formatNumber(held / 100)}.`);
  await expect(sheet(page).getByRole('button', { name: 'Save the count' })).toBeDisabled();
  await submit(page, { 'How many of 500': '3.' }, 'Save the count');
  await expect(sheet(page)).toContainText('Type what the box holds');
  await press(sheet(page), 'Cancel');
  await count(page, held - 2000, 'by €20.00 — it posts.');
  await expect(summary(page)).toContainText('difference −€20.00');
  // The count before this was €20.00 short and posted, leaving held - 2000 in the book. This one
  // is 2001 short of that, €20.01, and one cent more is enough to need an approval.
  await count(page, held - 4001, 'an owner or manager approves it');
  await told(page, 'Someone else approves it');

  await manager.bridge.syncLogNow(null);
  await press(manager.page, 'Approve');
  // Once approved, the balance becomes what was counted, not what the book held before.
  await expect(summary(manager.page)).toContainText(formatNumber((held - 4001) / 100));
});
