/*
 * Works through the sheets that open over the bank tab: card codes and PINs, bank logins, the
 * guide for a further bank, and a bank added before its company is known. The tests act on the
 * page through press and enter, then compare the result with the sandbox's own records or with the
 * app's bridge, so a sheet that merely looks finished does not pass. Failures are arranged in the
 * sandbox just before the step that meets them, which makes the order of those lines matter.
 */
import { expect, type Page } from '@playwright/test';
import { ACCOUNTS } from '#sandbox/demo/books/accounts';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { PORTAL_CODE } from '#sandbox/portal/records';
import { test } from '#testing/window';
import { seriousAxeFindings } from '#testing/window/axe';
import { fromDrawer, typeBankLogin, typeBankLoginCode } from '#testing/window/bank';

/**
 * The exact match keeps 'Block' from also finding 'Block the card'; it has no effect on a regular
 * expression, which is why those are anchored with ^. Where a sheet repeats a name used on the tab
 * behind it, last() takes the button later in the document.
 */
const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true }).last().click();
const expectToast = (page: Page, words: string | RegExp) => expect(page.locator('.toast')).toContainText(words);

/**
 * Enter goes to whatever has the focus, which fill has just given to the field, so the form is
 * sent without naming its button.
 */
async function enter(page: Page, label: string, text: string): Promise<void> {
  await page.getByLabel(label, { exact: true }).fill(text);
  await page.keyboard.press('Enter');
}

test('a card is worked through the bank’s codes, and an account shows how it is paid', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ tab: 'bank' });
  const { page, sandbox } = app;
  const side = page.locator('.bank-side-sheet');
  // Looks the card up in the bank's state at each call, so that a check made after a change
  // compares with the new PIN or block and not with an earlier reading.
  const atBank = () => sandbox.portal.holder('aurelia').state.cards.find(({ last4 }) => last4 === '4417');

  await page.locator('.card-tile', { hasText: '4417' }).click();
  await press(page, /^View the PIN/);
  await enter(page, 'Code', '000001');
  await expectToast(page, 'OTP verification failed');
  // A wrong code ends the attempt, so the PIN has to be asked for again before another code can be
  // typed.
  await press(page, /^View the PIN/);
  await enter(page, 'Code', PORTAL_CODE);
  await expect(page.locator('.card-pin')).toHaveText(atBank()?.pin ?? '');
  await press(page, 'Close');
  // This third opening shows the PIN with no code typed.
  await press(page, /^View the PIN/);
  await page.locator('.card-pin').click();
  await expectToast(page, 'PIN copied');
  expect(app.desktop.clipboard).toBe(atBank()?.pin);
  // Three openings made two challenges: one for the wrong code, one for the right code, and none
  // for the last.
  expect(sandbox.requests('pin/request-challenge')).toHaveLength(2);
  await press(page, 'Close');

  await press(page, /^Set a new PIN/);
  await page.getByLabel('New PIN', { exact: true }).fill('7391');
  await enter(page, 'Confirm', '7392');
  await expect(page.getByText('PINs do not match')).toBeVisible();
  // Only the confirmation is typed again: 7391 in the first field has outlasted the mismatch with
  // 7392.
  await enter(page, 'Confirm', '7391');
  await enter(page, 'Code', PORTAL_CODE);
  await expectToast(page, 'PIN changed');
  expect(atBank()?.pin).toBe('7391');

  // A lost card is blocked whether or not somebody is signed in to the bank.
  await app.bridge.bankLogout(mcId);
  await press(page, /^Block the card/);
  await typeBankLogin(page, 'aurelia');
  await typeBankLoginCode(page);
  // After the logout the press on the card led to the login first. The sheet then returns to the
  // block that was asked for, which still waits for this confirmation.
  await press(page, 'Block');
  await expect(side.getByText('Unblock the card')).toBeVisible();
  expect(atBank()?.blocked).toBe(true);
  await press(page, /^Unblock the card/);
  // Lifting the block takes a code of its own, even though the login just above was confirmed with
  // one.
  await enter(page, 'Code', PORTAL_CODE);
  await expect(side.getByText('Active', { exact: true })).toBeVisible();
  expect(atBank()?.blocked).toBe(false);

  await press(page, /^Show number, expiry and CVC/);
  await enter(page, 'Code', PORTAL_CODE);
  await expect(side).toContainText('4111 1100 0000 4417');
  // The pattern accepts 10 s to 59 s. The countdown must therefore have left 60, and the check
  // must come before it falls to 9.
  await expect(side.locator('.wallet-seconds')).toHaveText(/^[1-5]\d s$/);
  expect(await seriousAxeFindings(page)).toEqual([]);
  await press(page, 'Hide now');
  // A count of zero asks for the number to be gone from the page altogether, where a hidden check
  // would pass with it still in the document.
  await expect(page.getByText('4111 1100 0000 4417')).toHaveCount(0);

  await press(page, /^Which account it spends from/);
  await press(page, '+ Add account');
  await page.getByRole('checkbox', { name: ACCOUNTS.aurelia.dollars.name }).check();
  await press(page, 'Link selected');
  await expectToast(page, 'Linked 1 account');
  await press(page, 'Done');

  await page.locator(`.account-tile[data-acct-num="${ACCOUNTS.aurelia.dollars.number}"]`).click();
  // The failure is spent on one request: the first press meets the 404 and shows the message, and
  // the second press gets the details.
  sandbox.failNext('funding_instructions', { status: 404 });
  await press(page, 'Show the details');
  await expect(side).toContainText('The bank gave no payment details');
  await press(page, 'Show the details');
  await expect(side).toContainText('MT97 TLVK 2201');
  await expect(side).toContainText('Intermediary SWIFT');
  await press(page, 'Close');

  // The locator is resolved anew at each use, so it means whichever row is first at that moment.
  // The check after the menu relies on the chosen row keeping its place.
  const line = page.locator('.txn-row').first();
  await line.locator('.cat-chip').click();
  await page.getByRole('menuitemradio', { name: 'Banking fees' }).click();
  await expect(line.locator('.cat-chip.cat-manual')).toHaveText('Banking fees');

  await page.locator('#bank-holder-line button').click();
  await press(page, 'Publish to directory');
  await expect(page.getByRole('button', { name: 'Re-publish' })).toBeVisible();
  // The changed button shows what the sheet believes; the status read through the bridge confirms
  // it apart from the sheet.
  expect(await app.bridge.payDirectoryStatus(mcId)).toMatchObject({ published: true });
  await press(page, 'Done');

  await fromDrawer(page, 'Fetch bank documents');
  // The text is part of the locator, so the click waits until the button offers to stop, which is
  // while the batch is running.
  await page.locator('#bank-fetch-docs', { hasText: 'click to stop' }).click();
  // It ends with the batch, or earlier, where the hour's last requests are kept for payments.
  await expectToast(page, /Bank documents: \d+ checked/);
});

test('another holder’s login is refused, the right one is kept, and serves after a takeover', async ({ openDemo }) => {
  const { app } = await openDemo({ empty: true, company: 'boreas', tab: 'bank' });
  const { page } = app;
  await press(page, 'Connect bank');
  // Sent with both fields empty, to see the prompt for them before any login is tried.
  await press(page, 'Connect');
  await expect(page.getByText('Enter your username and password.')).toBeVisible();
  await typeBankLogin(page, 'holding');
  await enter(page, 'Verification code', PORTAL_CODE);
  await expect(page.getByRole('alertdialog')).toContainText('Details for support');
  expect(await seriousAxeFindings(page)).toEqual([]);
  await press(page, 'Try another login');
  // The password of the refused login must not be left in the form for the next attempt.
  await expect(page.getByLabel('Password', { exact: true })).toHaveValue('');

  // The box has to be ticked first, because typeBankLogin also sends the form: the next thing
  // asked for is the verification code.
  await page.getByRole('checkbox', { name: /^Remember this bank login with Tolvik/ }).check();
  await typeBankLogin(page, 'boreas');
  await enter(page, 'Verification code', PORTAL_CODE);
  await expect(page.locator('.txn-row').first()).toBeVisible();
  // Attached is enough here, since a status region may exist for screen readers without being
  // visible.
  await expect(page.getByRole('status').getByText('your login is saved with Tolvik')).toBeAttached();

  // A second app for the same company, opened while the first still holds the bank connection.
  // That is what makes the takeover below come up.
  const { app: second } = await openDemo({ empty: true, company: 'boreas', tab: 'bank' });
  await fromDrawer(second.page, 'Sign in to the bank…');
  await press(second.page, 'Use a different login');
  await typeBankLogin(second.page, 'boreas');
  await press(second.page, 'Take over the bank connection…');
  await expect(second.page.getByText('open it first or wait half an hour')).toBeVisible();
  await press(second.page, 'Take over');
  await press(second.page, '‹ Back');
  await press(second.page, 'Cancel');

  // The sign-in starts afresh after the takeover was cancelled out of, and this time no username
  // or password is typed, just a code.
  await fromDrawer(second.page, 'Sign in to the bank…');
  await press(second.page, 'Sign in with a code');
  await enter(second.page, 'Verification code', '000001');
  await expect(second.page.locator('.sheet-error')).toBeVisible();
  // Unlike the PIN sheet, this one keeps its field after a wrong code, so the right one follows
  // without another press.
  await enter(second.page, 'Verification code', PORTAL_CODE);
  await expect(second.page.locator('#bank-pay')).toBeVisible();
});

test('the Revolut guide runs to its end, and the phone’s ask for that bank is declined', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ tab: 'bank' });
  const { page, sandbox, bridge } = app;
  await fromDrawer(page, 'Add a bank…');
  await press(page, /^Revolut Business/);
  await press(page, 'Copy X509 public key');
  await expect(page.locator('.bank-guide > [aria-current]')).toContainText('Paste the Client ID');
  await page.getByLabel('Revolut Client ID').fill('no id');
  await expect(page.getByText('That does not look like a Client ID.')).toBeVisible();
  expect(await seriousAxeFindings(page)).toEqual([]);

  // The guide has already added the connection by this point. It is found by bank kind and
  // company, and its id and connection uid are needed again further down.
  const roster = await bridge.listManagedClients();
  const added = roster.find((client) => client.bank_kind === 'revolut' && client.entity_primary_id === mcId);
  const setup = await bridge.bankRevolutPrepare(added?.id ?? 0);
  // Besides stopping the test, the throw narrows the type: after it, setup is the form that
  // addCertificate takes.
  if ('checking' in setup) throw new Error('The certificate has gone.');
  const clientId = sandbox.revolut.business(DEMO_COMPANIES.aurelia.name).addCertificate(setup);
  // Emptied so that the value found after the focus event can have come from the clipboard alone.
  await page.getByLabel('Revolut Client ID').clear();
  // Only an id with a digit in it is taken from the clipboard, which the stand-in's may lack.
  app.desktop.clipboard = `${clientId}7`;
  // The clipboard must be filled before this event, because regaining the focus is what makes the
  // page look at it.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await expect(page.getByLabel('Revolut Client ID')).toHaveValue(`${clientId}7`);
  // With the added 7 the pasted id is not the one the sandbox registered, so the field is
  // overwritten with the real id before it is sent.
  await enter(page, 'Revolut Client ID', clientId);
  const consent = await app.window('app-confirm');
  await consent.getByRole('button', { name: 'Authorise' }).click({ noWaitAfter: true });
  await expect(page.getByText('Revolut Business is connected — its accounts')).toBeVisible();
  await press(page, 'Done');
  await expect(page.locator(`.account-tile[data-bank="${added?.id}"]`)).toBeVisible();

  // Opening the tab looks for asks at once; a window without the focus would otherwise wait a minute.
  await press(page, 'All companies');
  // The returned object is kept because the sandbox changes its state in place, and the end of the
  // test reads the outcome from it.
  const ask = sandbox.network.bankAccess.ask({
    person_uid: DEMO_PEOPLE.manager.uid,
    company_uid: DEMO_COMPANIES.aurelia.uid,
    connection_uid: added?.connection_uid ?? '',
    kind: 'revolut',
    seal_pubkey: Buffer.alloc(32, 9).toString('base64url'),
  });
  await page.locator('nav').getByRole('button', { name: 'Aurelia Yachting Ltd' }).click();
  await page.locator('nav').getByRole('button', { name: 'Bank', exact: true }).click();
  await expect(page.locator('#bank-access-asks')).toContainText('asks for Revolut access');
  await press(page, 'Not now');
  await expect(page.locator('#bank-access-asks')).toBeHidden();
  // The notice can disappear before the answer has reached the sandbox, so the state is polled.
  await expect.poll(() => ask.state).toBe('cancelled');
});

test('a bank added first goes when its login is left, and otherwise joins its holder’s company', async ({
  openDemo,
}) => {
  const { app, mcIdOf } = await openDemo({ empty: true, tab: 'bank' });
  const { page, bridge, sandbox } = app;
  const countBanks = async () => (await bridge.listManagedClients()).length;
  const before = await countBanks();
  // The way in can be passed, as the first call does with the button on the empty tab; otherwise
  // the drawer is used. Waiting for the username field ensures the new bank is in the roster,
  // which lets the count be read at once afterwards.
  const addPortal = async (open = () => fromDrawer(page, 'Add a bank…')) => {
    await open();
    await page
      .getByRole('dialog')
      .getByRole('button', { name: /^Tolvik/ })
      .click();
    await page.getByLabel('Username', { exact: true }).waitFor();
  };
  await addPortal(() => press(page, 'Another bank…'));
  expect(await countBanks()).toBe(before + 1);
  await press(page, 'Cancel');
  // Leaving the login takes the bank away again, but the removal may finish after the sheet has
  // closed.
  await expect.poll(countBanks).toBe(before);

  sandbox.failNext('/banks/identify', { status: 500 });
  await addPortal();
  await typeBankLogin(page, 'boreas');
  await enter(page, 'Verification code', PORTAL_CODE);
  await expectToast(page, 'Could not add the bank');
  // Measured against the count from the very start, so a bank left over from either abandoned
  // attempt would show.
  await expect.poll(countBanks).toBe(before);

  await addPortal();
  await typeBankLogin(page, 'boreas');
  await enter(page, 'Verification code', PORTAL_CODE);
  // The login belongs to a company other than the one the tab was opened on. The offer therefore
  // names its holder, and accepting it moves the window there.
  await press(page, `Link to ${DEMO_COMPANIES.boreas.name}`);
  await expect(page.locator('.account-tile').first()).toBeVisible();
  // Without a stored route this gives an empty object, and the match below fails plainly.
  const route = await page.evaluate(() => JSON.parse(localStorage.getItem('tc.route.v1') ?? '{}'));
  expect(route).toMatchObject({ mcId: mcIdOf('boreas'), module: 'bank' });
});
