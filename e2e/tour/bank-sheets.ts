/*
 * Takes the bank tab to its sheets for accounts, cards, logins and connectors. inBank opens the
 * tab for a company and waits until it is filled, and each stop then works through menus and forms
 * with the small helpers here. Stops around the login sheet first sign a bank out, since that
 * sheet is for a bank without a session.
 */
import { BANK_PASSWORD } from '#sandbox/demo/banks';
import { PORTAL_CODE } from '#sandbox/portal/records';
import { openTab } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';

/**
 * Derived from Stop itself, so the helpers accept just what a stop's go is given.
 */
type App = Parameters<Stop['go']>[0];

/**
 * A string matches part of a name here, and of several matches the last in the page is clicked.
 */
const press = ({ page }: App, name: string | RegExp) => page.getByRole('button', { name }).last().click();

function inBank(name: string, go: (app: App) => Promise<unknown>, company: 'aurelia' | 'boreas' = 'aurelia'): Stop {
  return {
    name,
    async go(app) {
      await openTab(app, { company, tab: 'bank' });
      // Waiting for the first month keeps go from clicking into a tab that is still loading.
      await app.page.locator('.ak-month').first().waitFor();
      await go(app);
    },
  };
}

async function fromCardMenu(app: App, item: string): Promise<void> {
  // The menu opens on a right click, and the card is found by the digits on its tile.
  await app.page.locator('.card-tile', { hasText: '4417' }).click({ button: 'right' });
  await app.page.getByRole('menuitem', { name: item }).click();
}

/**
 * Enter sends the form, so where two fields belong together the first is only filled and this is
 * used for the second, as with username and password in signInAs.
 */
async function enter({ page }: App, label: string, text: string): Promise<void> {
  await page.getByLabel(label, { exact: true }).fill(text);
  await page.keyboard.press('Enter');
}

async function addBank(app: App, bank?: RegExp): Promise<void> {
  await app.page.locator('#bank-manage').click();
  await app.page.locator('#bank-add-bank').click();
  await app.page.getByText('Choose the bank.').waitFor();
  // Without a bank the stop ends at the list. With one, the button is sought inside the dialog, so
  // a button of the same name on the tab behind is not clicked.
  if (bank) await app.page.getByRole('dialog').getByRole('button', { name: bank }).click();
}

async function signInAs(app: App, username: string): Promise<void> {
  await app.page.getByLabel('Username', { exact: true }).fill(username);
  await enter(app, 'Password', BANK_PASSWORD);
  // This field follows once the password is accepted, and fill waits for it to appear.
  await enter(app, 'Verification code', PORTAL_CODE);
}

/** Signs the first bank on screen out, and opens its login sheet. */
async function openLogin(app: App): Promise<void> {
  // The bank's number is read from the first tile, so the tab must already be showing, which
  // inBank sees to. Opening the tab again afterwards lets the page take up the ended session.
  await app.bridge.bankLogout(Number(await app.page.locator('.account-tile').first().getAttribute('data-bank')));
  await openTab(app, { tab: 'bank' });
  await app.page.locator('#bank-manage').click();
  await app.page.locator('#bank-signin').click();
  await app.page.getByText('Remember this bank login with Tolvik').waitFor();
}

async function openConnector({ page }: App, bank: string, shown: string): Promise<void> {
  await page.locator('.bank-chip-face', { hasText: bank }).click();
  // The chip has to be shown as chosen before the connect button is triggered, or the sheet could
  // open for the bank chosen before.
  await page.locator('.bank-chip-face[aria-pressed="true"]', { hasText: bank }).waitFor();
  // A connected bank keeps this button hidden.
  await page.locator('#bank-connect').dispatchEvent('click');
  await page.getByText(shown).waitFor();
}

// The stops that change the demo's banks come last.
export const stops: Stop[] = [
  inBank('account', async (app) => {
    await app.page.locator('.account-tile').first().click();
    await press(app, 'Show the details');
    await app.page.getByText('As the bank states them').waitFor();
    await app.page.getByTitle('Copy the IBAN').waitFor();
  }),
  inBank('card', async (app) => {
    await app.page.locator('.card-tile', { hasText: '4417' }).click();
    await press(app, /^Show number/);
    await enter(app, 'Code', PORTAL_CODE);
    await app.page.getByText('Hide now').waitFor();
  }),
  inBank('card-code', async (app) => {
    // Ends where the code is asked for; card-pin takes the same way and types it.
    await fromCardMenu(app, 'View PIN code');
    await app.page.getByText('Resend via:').waitFor();
  }),
  inBank('card-details', async (app) => {
    await fromCardMenu(app, 'View card details');
    await enter(app, 'Code', PORTAL_CODE);
    await app.page.getByText('VALID THRU').waitFor();
  }),
  inBank('card-pin', async (app) => {
    await fromCardMenu(app, 'View PIN code');
    await enter(app, 'Code', PORTAL_CODE);
    await app.page.locator('.card-pin').waitFor();
  }),
  inBank('card-new-pin', (app) => fromCardMenu(app, 'Change PIN code')),
  inBank('link-account', async (app) => {
    await fromCardMenu(app, 'Linked accounts');
    await press(app, '+ Add account');
    await app.page.getByText('None selected').waitFor();
  }),
  inBank('linked-accounts', async (app) => {
    await fromCardMenu(app, 'Linked accounts');
    await app.page.getByTitle('Unlink from card').first().waitFor();
  }),
  inBank('holder', async ({ page }) => {
    await page.locator('#bank-holder-line button').click();
    await page.locator('.wallet-qr img').waitFor();
  }),
  inBank('connector', (app) => openConnector(app, 'Revolut', 'Authorise again'), 'boreas'),
  inBank('connector-profiles', (app) => openConnector(app, 'Wise', 'In use'), 'boreas'),
  inBank('add-bank', (app) => addBank(app)),
  inBank('login', openLogin),
  inBank('login-code', async (app) => {
    await openLogin(app);
    // signInAs is not used here, because it would go on to type the code this stop wants to show
    // as still missing.
    await app.page.getByLabel('Username', { exact: true }).fill('aurelia');
    await enter(app, 'Password', BANK_PASSWORD);
    await app.page.getByText('Verify & connect').waitFor();
  }),
  inBank('mismatch', async (app) => {
    await openLogin(app);
    // Signing in as holding, and not as aurelia like the stop before, gives a login that does not
    // fit the bank, so an alert dialog opens.
    await signInAs(app, 'holding');
    await app.page.getByRole('alertdialog').waitFor();
  }),
  inBank('identify', async (app) => {
    await addBank(app, /^Tolvik/);
    // The same login raises no alert when a bank is being added; the window offers to link it
    // elsewhere.
    await signInAs(app, 'holding');
    await app.page.getByText('link it there?').waitFor();
  }),
  inBank('revolut-guide', async (app) => {
    await addBank(app, /^Revolut Business/);
    await press(app, 'Copy Title');
    await app.page.getByText('Copied').waitFor();
  }),
];
