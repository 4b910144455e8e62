/*
 * Follows the bank tab between its stored copy and the bank itself. Most of the tests change the
 * sandbox's records behind the app, press Refresh or sign in, and then look for the change in
 * rows, tiles or toasts; counted requests show when the bank was asked. The stored rows have to
 * outlast a disconnect, while paying and refreshing depend on a live session. Several tests set an
 * account filter first, simply so that a later step has something to keep or clear.
 */
import { expect, type Page } from '@playwright/test';
import { BANK_PASSWORD } from '#sandbox/demo/banks';
import { ACCOUNTS } from '#sandbox/demo/books/accounts';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { PORTAL_CODE } from '#sandbox/portal/records';
import { MAKER_PORTAL_HOST } from '#shared/addresses';
import { localDay } from '#shared/days';
import { test } from '#testing/window';
import { seriousAxeFindings } from '#testing/window/axe';
import { fromDrawer, typeBankLogin, typeBankLoginCode } from '#testing/window/bank';
import { openTab } from '#testing/window/demo';

const { main, dollars } = ACCOUNTS.aurelia;

const tileOf = (page: Page, number: string) => page.locator(`.account-tile[data-acct-num="${number}"]`);
const rows = (page: Page) => page.locator('.txn-row');

test('the tab shows the stored copy, asks the bank only on Refresh, and keeps the order of its tiles', async ({
  openDemo,
}) => {
  const { app, mcId } = await openDemo({ tab: 'bank' });
  const { page, sandbox } = app;
  // Each read of the accounts at the bank passes through this request, so its count tells whether
  // the tab has gone to the bank.
  const walletReads = () => sandbox.requests('customer_accounts').length;
  const readsAtStart = walletReads();
  await expect(page.locator('#bank-status-chip')).toContainText('accounts');
  await expect(tileOf(page, main.number).locator('.ak-month')).toBeVisible();
  await expect(rows(page)).toHaveCount(100);
  expect(await seriousAxeFindings(page)).toEqual([]);

  // Rows are drawn a hundred at a time, and reaching the last one brings the next hundred: 100,
  // then 200.
  await rows(page).last().scrollIntoViewIfNeeded();
  await expect(rows(page)).toHaveCount(200);

  await tileOf(page, dollars.number).click();
  await expect(page.locator('.scope-chip')).toHaveText(`${dollars.name} · ${dollars.number}`);
  // The expected number comes from the stored copy under the same filter. No scroll is made, so
  // the account's rows have to fit in what is drawn at first.
  const { total } = await app.bridge.bankStoredTransactions(mcId, { filter: { accountNumber: dollars.number } });
  await expect(rows(page)).toHaveCount(total);
  // Escape closes what the tile opened but leaves the filter on. It takes the click on the chip to
  // lift it, which brings the list back to its first 100 rows.
  await page.keyboard.press('Escape');
  await page.locator('.scope-chip').click();
  await expect(rows(page)).toHaveCount(100);

  // Dropped 20 pixels from the left edge of the main tile, so that the dollar tile lands before
  // it.
  await tileOf(page, dollars.number).dragTo(tileOf(page, main.number), { targetPosition: { x: 20, y: 40 } });
  await expect(page.locator('.account-tile').first()).toHaveAttribute('data-acct-num', dollars.number);
  // The tile moves on the screen before the layout is stored, hence the poll. Dragging turns the
  // sort to manual; picking a sort below replaces that order and puts the main account first
  // again.
  await expect.poll(async () => (await app.bridge.walletGetLayout(mcId)).sort).toBe('manual');
  await fromDrawer(page, 'Sort wallet…');
  await page.getByRole('menuitemradio', { name: 'Amount, high → low' }).click();
  await expect(page.locator('.account-tile').first()).toHaveAttribute('data-acct-num', main.number);
  await page.getByRole('button', { name: 'Done' }).click();
  // Nothing up to here, be it scrolling, filtering, dragging or sorting, may have sent a further
  // read to the bank.
  expect(walletReads()).toBe(readsAtStart);

  const payment = { account: main.number, date: localDay(), amount: -77.7, partnerName: 'Harbour Laundry' };
  sandbox.portal.holder('aurelia').addRows([payment]);
  // A row is opened before the refresh to see that it stays open when a new row is put into the
  // list.
  await rows(page).nth(1).locator('.txn-amount').first().click();
  await expect(page.locator('.txn-row.txn-open')).toBeVisible();
  await page.keyboard.press('Control+r');
  await expect(rows(page).filter({ hasText: 'Harbour Laundry' })).toBeVisible();
  await expect(page.locator('.txn-row.txn-open')).toBeVisible();
  // The refresh may read the accounts more than once, so the check asks for an increase and not
  // for a number.
  expect(walletReads()).toBeGreaterThan(readsAtStart);

  // The tab is kept alive behind other screens, and follows what their Refresh brings.
  sandbox.portal.holder('aurelia').addRows([{ ...payment, partnerName: 'Quayside Divers' }]);
  await page.locator('nav').getByRole('button', { name: 'Statements' }).click();
  await page.locator('#tc-refresh').getByRole('button').click();
  await page.locator('nav').getByRole('button', { name: 'Bank', exact: true }).click();
  await expect(rows(page).filter({ hasText: 'Quayside Divers' })).toBeVisible();
});

test('a figure of the Overview leads to all of its payments', async ({ openDemo }) => {
  const { app } = await openDemo({ tab: 'bank' });
  const { page } = app;
  // The filter is set on purpose. The figure in the Overview counts the whole company, so
  // following it has to clear the filter, or part of its payments would be left out.
  await tileOf(page, dollars.number).click();
  await page.keyboard.press('Escape');
  await expect(page.locator('.scope-chip')).toBeVisible();

  await page.locator('nav').getByRole('button', { name: 'Overview' }).click();
  await page.getByRole('button', { name: /^Payroll & crew: .*Press to open these payments/ }).click();
  await expect(rows(page).first()).toContainText('Payroll & crew');
  await expect(page.locator('.scope-chip')).toBeHidden();
});

test('Refresh renews what is looked at, and once the bank has ended the session the tab leads to a new one', async ({
  openDemo,
}) => {
  const { app } = await openDemo({ tab: 'bank' });
  const { page, sandbox } = app;
  const holder = sandbox.portal.holder('aurelia');
  // Cards without a balance are passed over. The entry found is the bank's own record, so
  // assigning to it here and further down changes what the next refresh brings.
  const [prepaid] = holder.state.cards.filter(({ balance }) => balance !== undefined);
  Object.assign(prepaid ?? {}, { blocked: false });
  await tileOf(page, main.number).click();
  await page.keyboard.press('Escape');
  await expect(page.locator('.scope-chip')).toBeVisible();

  // A bank that is added or renamed has the company opened anew under the refresh.
  holder.addRows([{ account: main.number, date: localDay(), amount: -77.7, partnerName: 'Harbour Laundry' }]);
  // The hold has to be in place before the refresh starts. Once the request has arrived, the
  // refresh is certainly under way, and the roster event falls in the middle of it; without the
  // hold the refresh could finish first and the case would go untested.
  const accounts = sandbox.hold('customer_accounts');
  await page.keyboard.press('Control+r');
  await accounts.arrived;
  await page.evaluate(() => window.dispatchEvent(new CustomEvent('tc:roster-changed')));
  // The filter is gone because the company was opened anew. Only then is the bank's answer let
  // through, and it still has to reach the newly opened tab.
  await expect(page.locator('.scope-chip')).toBeHidden();
  accounts.release();
  await expect(rows(page).filter({ hasText: 'Harbour Laundry' })).toBeVisible();
  await expect(page.getByText('€1,250.00 left on it')).toBeVisible();

  await tileOf(page, main.number).click();
  await page.keyboard.press('Escape');
  holder.addRows([{ account: main.number, date: localDay(), amount: -12, partnerName: 'Quayside Divers' }]);
  // The balance falls from 1,250 to 40 at the bank, so the card text shows that the refresh
  // renewed cards as well as rows.
  Object.assign(prepaid ?? {}, { balance: 40 });
  await page.keyboard.press('Control+r');
  await expect(rows(page).filter({ hasText: 'Quayside Divers' })).toBeVisible();
  await expect(page.getByText('€40.00 left on it')).toBeVisible();

  holder.endSessions();
  await page.keyboard.press('Control+r');
  await expect(page.locator('#bank-pay')).toBeHidden();
  // With the session over, the line about freshness becomes the way to the login.
  await page.locator('#bank-fresh').click();
  await expect(page.getByRole('textbox', { name: 'Username' })).toBeVisible();
});

test('the overview leads to a company, whose banks are picked, refreshed and disconnected one by one', async ({
  openDemo,
}) => {
  const { app, mcIdOf } = await openDemo({ company: null });
  const { page, sandbox } = app;
  // Added without signing in, which is why this bank has no accounts and is named in the toasts
  // below as not signed in.
  await app.bridge.bankAddConnection(mcIdOf('boreas'), 'corvane');
  // The stored view has to be set before openTab brings up the home screen that reads it.
  await page.evaluate(() => localStorage.setItem('tc.home.view.v1', 'overview'));
  await openTab(app, { company: null });
  const boreas = page.locator('.overview-company', { hasText: DEMO_COMPANIES.boreas.name });
  await boreas.getByTitle('Open Corvane Money').click();

  const faces = page.locator('.bank-chip-face');
  await expect(faces.filter({ hasText: 'Corvane Money' })).toHaveAttribute('aria-pressed', 'true');
  await expect(page.getByText('No bank accounts or cards found.')).toBeVisible();
  await expect(page.locator('#bank-pay')).toBeHidden();

  // A second click on the picked bank lets go of it, and the tab returns to all banks.
  await faces.filter({ hasText: 'Corvane Money' }).click();
  await expect(faces.filter({ hasText: 'All banks' })).toHaveAttribute('aria-pressed', 'true');
  await expect(rows(page).first()).toBeVisible();
  await page.locator('#bank-refresh').click();
  await expect(page.locator('.toast')).toHaveText(
    'Asked Tolvik and Revolut Business and Wise Business · Corvane Money not signed in',
  );
  // This failure lasts until recover is called, unlike failNext. One silent bank moves to its own
  // part of the toast while the others are still asked.
  sandbox.portal.failWith(503);
  await page.locator('#bank-refresh').click();
  await expect(page.locator('.toast')).toHaveText(
    'Asked Revolut Business and Wise Business · Tolvik did not answer · Corvane Money not signed in',
  );
  await expect(faces.filter({ hasText: 'Tolvik' }).getByRole('img', { name: /did not answer/ })).toBeVisible();
  sandbox.portal.recover();

  await page.getByRole('button', { name: 'Tolvik — actions' }).click();
  await page.getByRole('menuitem', { name: 'Disconnect…' }).click();
  await page.getByRole('button', { name: 'Disconnect', exact: true }).click();
  await expect(page.locator('#bank-chips').getByText('Disconnected')).toBeVisible();
  // With all banks shown, Refresh remains because others are still connected. Once the
  // disconnected bank alone is picked there is nothing to ask, yet its stored rows stay.
  await expect(page.locator('#bank-refresh')).toBeVisible();
  await faces.filter({ hasText: 'Tolvik' }).click();
  await expect(page.locator('#bank-refresh')).toBeHidden();
  await expect(rows(page).first()).toBeVisible();

  await faces.filter({ hasText: 'Revolut' }).click();
  await page.locator('#bank-manage').click();
  await expect(page.getByText('Tolvik cannot fetch documents from Revolut Business.')).toBeVisible();
  await expect(page.locator('#bank-fetch-docs')).toBeHidden();
});

test('signing in fills an empty tab, and disconnecting leaves the stored copy', async ({ openDemo }) => {
  const { app } = await openDemo({ empty: true, tab: 'bank' });
  const { page, sandbox } = app;
  await expect(page.locator('#bank-status-chip')).toHaveText('not connected');
  // The login itself succeeds and the first load of transactions fails, so the retry needs no new
  // sign-in.
  sandbox.failNext('/api/client/transactions', { status: 500 });
  await page.getByRole('button', { name: 'Connect bank' }).click();
  await typeBankLogin(page, 'aurelia');
  await typeBankLoginCode(page);
  await expect(page.getByText('Failed to load: ')).toBeVisible();
  await page.getByRole('button', { name: 'Try again' }).click();
  await expect(rows(page).first()).toBeVisible();
  await expect(page.locator('#bank-fresh')).toContainText('From the bank');

  await fromDrawer(page, 'Disconnect');
  await page.getByRole('button', { name: 'Disconnect', exact: true }).click();
  await expect(page.locator('#bank-pay')).toBeHidden();
  await expect(page.locator('.account-tile').first()).toBeVisible();
  await expect(rows(page).first()).toBeVisible();
});

test('the bank’s own window closes itself once the person has signed in there', async ({ openDemo }) => {
  const { app } = await openDemo({ empty: true, tab: 'bank' });
  const { page } = app;
  await page.getByRole('button', { name: 'Connect bank' }).click();
  await page.getByRole('button', { name: 'Use the bank’s own window' }).click();
  // The bank's window is found by its host. Its Sign in button is pressed twice, first for the
  // password and then for the one-time code.
  const portal = await app.window(MAKER_PORTAL_HOST);
  await portal.getByLabel('Username').fill('aurelia');
  await portal.getByLabel('Password').fill(BANK_PASSWORD);
  await portal.getByRole('button', { name: 'Sign in' }).click();
  await portal.getByLabel('One-time code').fill(PORTAL_CODE);
  await portal.getByRole('button', { name: 'Sign in' }).click();
  // No line here closes the window; the app has to do it after the login, and the rows then appear
  // in the main one.
  await expect.poll(() => portal.isClosed()).toBe(true);
  await expect(rows(page).first()).toBeVisible();
});
