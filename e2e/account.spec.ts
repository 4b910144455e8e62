/*
 * Takes a person through sign-in, the Settings rooms and sign-out in a real window, while the
 * sandbox plays the network: it hands out codes, scans QR codes, ends sessions and goes offline on
 * demand. A test given a bare `app` passes the welcome first; one that calls `openDemo` starts
 * inside the demo. State is often changed behind the window's back, in the sandbox or through the
 * bridge, and the window must then catch up by a refresh or a fresh request. The steps of a test
 * build on one another, so moving one changes what the later ones find.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Page } from '@playwright/test';
import { DEMO_COMPANIES, DEMO_PEOPLE, seedPeople } from '#sandbox/demo/people';
import { test } from '#testing/window';
import { passWelcome, signInByPassword, typePassword } from '#testing/window/account';
import { seriousAxeFindings } from '#testing/window/axe';
import { press } from '#testing/window/controls';
import { openTab, shellBooted } from '#testing/window/demo';
import { importWindows, openImport } from '#testing/window/import';

const { manager, owner, admin, captain } = DEMO_PEOPLE;
const AURELIA = DEMO_COMPANIES.aurelia.name;

/**
 * Playwright matches a name given as a string anywhere in the entry's name, whatever the case. It
 * must fit a single entry, because a click on two matches fails.
 */
async function chooseInMenu(page: Page, name: string): Promise<void> {
  await page.locator('#tc-account').click();
  await page.getByRole('menuitem', { name }).click();
}

/**
 * Resolves once the click is done, not once the room is drawn. Callers wait by expecting something
 * in the room.
 */
function showRoom(page: Page, name: string): Promise<void> {
  return page.getByRole('navigation', { name: 'Settings rooms' }).getByText(name, { exact: true }).click();
}

test('a password signs in and sets up; after signing out, so do a passkey and the QR code', async ({ app }) => {
  const { page, sandbox } = app;
  // With one company seeded, the set-up further down ends at "All 1 company ready".
  seedPeople(sandbox, ['aurelia']);
  await passWelcome(app);
  await page.getByLabel('Email', { exact: true }).fill('marco@meridian');
  await page.keyboard.press('Enter');
  await expect(page.getByRole('alert')).toContainText('doesn’t look like an email address');
  // The right address with a wrong password: the refusal must bring the offer of a reset.
  await typePassword(app, { ...manager, password: 'foul winds' });
  await expect(page.getByRole('button', { name: 'Reset my password' })).toBeVisible();
  expect(await seriousAxeFindings(page)).toEqual([]);
  await press(page, 'Change');
  // The next request to `/me` fails with a 503, so the sign-in that follows has to get over one
  // failed answer and still end with the company ready.
  sandbox.failNext('/me', { status: 503, body: {} });
  await signInByPassword(app, manager);
  await expect(page.getByText('All 1 company ready')).toBeVisible();
  await press(page, `Open ${AURELIA}`);
  await expect(page.locator('#tc-account')).toContainText(manager.name);

  // A screen that opens late takes no menu of the sidebar's away.
  await page.locator('#tc-account').click();
  // The event goes straight to the button, without the pointer. A real click would land outside
  // the open menu and could close it, and the menu has to stay open for this check.
  await page
    .getByRole('group', { name: /^Tabs of / })
    .getByRole('button', { name: 'Payroll' })
    .dispatchEvent('click');
  // Waits until the late screen has arrived; pressing the menu's entry sooner would prove nothing.
  await expect(page.locator('#tc-title')).toContainText('Payroll');
  await page.getByRole('menuitem', { name: 'My profile' }).click();
  // Puts the last second proof at the start of the epoch, long out of date, so that adding a
  // passkey asks for the password and a code.
  for (const device of sandbox.network.devices.of(manager)) device.twoFactorAt = 0;
  await press(page, 'Add a passkey');
  const proof = page.getByRole('dialog', { name: 'Confirm it’s you' });
  await proof.getByLabel('Password').fill(manager.password);
  await page.keyboard.press('Enter');
  await expect(proof.getByText('Now the code we sent to')).toBeVisible();
  // Read after the dialog has said that the code was sent, since the sandbox may have none for
  // this address before.
  await proof.getByLabel('6-digit code').fill(sandbox.network.codes.last(manager.email) ?? '');
  await page.keyboard.press('Enter');
  await expect(page.getByText('not used yet')).toBeVisible();

  await press(page, 'Sign out…');
  await press(page, 'Sign out this Mac');
  await expect(page.getByText('locked until you sign in again')).toBeVisible();
  await expect(page.getByLabel('Email', { exact: true })).toHaveValue(manager.email);
  // The wait for the load begins before the press. Begun afterwards, it could miss a quick load
  // and hang until the timeout.
  await Promise.all([page.waitForEvent('load'), press(page, 'Passkey')]);
  await shellBooted(app);

  await chooseInMenu(page, 'Sign out…');
  await press(page, 'Sign out this Mac');
  await page.locator('.tca-qr img').waitFor();
  // The phone's two steps are kept apart, so that the window's state between the scan and the
  // consent can be seen.
  sandbox.network.handoffs.scan();
  await expect(page.getByText('Check your phone')).toBeVisible();
  // Another person than the one who signed out gives the consent, so the name shown next proves
  // whose session this is.
  sandbox.network.handoffs.allow(owner);
  await expect(page.locator('#tc-account')).toContainText(owner.name);
  // She does not go on where he was.
  await expect(page.locator('#tc-title')).toContainText('All companies');
});

test('with an expired sign-in the person reads on, and an order they write outlives the new one', async ({
  openDemo,
}) => {
  const { app } = await openDemo({ as: 'captain', tab: 'provisioning', params: { view: 'orders' } });
  const { page, sandbox } = app;
  // This ends the sessions on the network's side. The window learns of it from its next request,
  // hence the refresh.
  for (const device of sandbox.network.devices.of(captain)) device.state = 'ended';
  await chooseInMenu(page, 'Refresh my companies');
  const banner = page.locator('#tc-session-banner');
  await expect(banner).toContainText('Your sign-in has expired');
  await openTab(app, { tab: 'budget' });
  await expect(page.getByText('Annual budget')).toBeVisible();
  await openTab(app, { tab: 'bank' });
  await page.locator('#bank-manage').click();
  // The banner covers no drawer's head.
  await page.locator('.bank-drawer').getByRole('heading', { name: AURELIA }).click();

  // The order is written while the session is expired. It must be kept on this computer until the
  // new sign-in lets it through.
  await openTab(app, { tab: 'provisioning', params: { view: 'orders' } });
  await press(page, 'New order');
  await page.getByRole('radio', { name: 'Free text' }).click();
  await page.getByLabel('What to order').fill('Ice for the tender');
  await page.keyboard.press('Enter');
  const refreshed = page.locator('#tc-refresh');
  // The refresh cannot succeed yet: it has to name the missing sign-in as the reason, and leave
  // the order alone.
  await refreshed.getByRole('button').click();
  await expect(refreshed).toContainText('Sign in again to sync');
  // An open sheet leaves the banner within reach.
  await page.locator('#btn-settings').click();
  await banner.getByRole('button', { name: 'Sign in…' }).click();
  await signInByPassword(app, captain);
  await expect(banner).toBeHidden();
  // The sheet opened before the sign-in is still there, and now shows who signed in. It is closed
  // before the order behind it is looked for.
  await expect(page.getByRole('dialog')).toContainText(captain.email);
  await press(page, 'Done');
  await expect(page.getByRole('cell', { name: 'Ice for the tender', exact: true })).toBeVisible();
  await expect(refreshed).toContainText('Up to date');
});

test('signing out closes the import, and its menu entry leads back to the sign-in', async ({ openDemo }) => {
  const { app, mcId } = await openDemo({ empty: true });
  await openImport(app);
  // At sea nobody could come back.
  app.setUnplugged(true);
  // Written without a connection, the note is a change that has not been sent, which the sign-out
  // must mention.
  await app.bridge.notesAdd(mcId, 't-1', 'Ask the yard');
  await chooseInMenu(app.page, 'Sign out…');
  await expect(app.page.getByText('Nobody can sign in on it again until it has a connection')).toBeVisible();
  await expect(app.page.getByText('is sent once you sign in here again')).toBeVisible();
  // Backs out while offline, so the session is still there for the real sign-out once the
  // connection returns.
  await press(app.page, 'Cancel');
  app.setUnplugged(false);
  await chooseInMenu(app.page, 'Sign out…');
  await press(app.page, 'Sign out this Mac');
  await expect(app.page.getByText('Your data on this Mac is locked until you sign in again.')).toBeVisible();
  expect(importWindows(app)).toEqual([]);

  await press(app.page, 'Application menu');
  await app.page.getByRole('menuitem', { name: 'Import invoices & receipts…' }).click();
  // Signed out, the core offers the import no company, and the menu entry has opened no window for
  // it.
  expect(await app.bridge.importCompanies()).toEqual([]);
  expect(importWindows(app)).toEqual([]);
  await expect(app.page.locator('#tc-main')).toBeHidden();
});

test('a new account ends at its welcome, after a sign-in in the browser was called off', async ({ app }) => {
  const { page, sandbox } = app;
  const email = 'nora@skerry.example';
  await passWelcome(app);
  await press(page, 'Google');
  await expect(page.getByText(/Waiting for your browser · \d+:\d\d left/)).toBeVisible();
  await press(page, 'Cancel');
  await expect(page.getByRole('heading', { name: 'Welcome back' })).toBeVisible();
  // Calling the browser off is the person's own choice, so it leaves no error behind.
  await expect(page.locator('.tcs-error')).toBeHidden();

  await press(page, 'Create account');
  await page.getByLabel('Email').fill(email);
  await page.keyboard.press('Enter');
  await page.getByLabel('Name').fill('Nora Lind');
  // A code such as 123456 is typed as "1 x2 x3 x4 x5 x6", key by key. The field must drop the
  // spaces and letters as they come and still end with the six digits.
  await page.getByLabel('6-digit code').pressSequentially([...(sandbox.network.codes.last(email) ?? '')].join(' x'));
  // The address in capitals is refused as well, so the comparison must not depend on case.
  await page.getByLabel('Password').fill(email.toUpperCase());
  await page.keyboard.press('Enter');
  await expect(page.locator('.tcs-error')).toHaveText('Your password can’t be your email address.');
  // Ten characters, counting the space and the full stop, are enough.
  await page.getByLabel('Password').fill('ten chars.');
  await page.keyboard.press('Enter');
  await expect(page.getByRole('heading', { name: 'Welcome — you’re in' })).toBeVisible();
  await press(page, 'Continue');
  await shellBooted(app);
  await expect(page.locator('#tc-account')).toBeVisible();
  await expect(page.locator('#tc-nav')).toContainText('No companies yet');
  await expect(page.locator('#tc-main')).toContainText(`once one of its managers invites ${email}`);
});

test('the rooms show live data, another device is signed out, and removed data comes back', async ({ openDemo }) => {
  // Triples the timeout: two apps are opened, and one of them loses its data and fetches it again.
  test.slow();
  const { app, mcId, mcIdOf } = await openDemo({ company: null });
  const other = (await openDemo()).app;
  const { page } = app;
  const room = page.locator('.tc-room');
  // Asks the core for the number of stored transactions. The count taken now is compared with the
  // one after the data was removed and fetched again.
  const stored = async (id: number) => (await app.bridge.bankStoredTransactions(id, { scope: 'company' })).total;
  const before = await stored(mcId);
  expect(before).toBeGreaterThan(0);

  await page.locator('#btn-settings').click();
  await expect(room).toContainText('signed in on 2 devices');
  await expect(room).toContainText('Yacht manager');
  expect(await seriousAxeFindings(page)).toEqual([]);
  await showRoom(page, 'Companies & people');
  await expect(room).toContainText('Callum Reid');
  await room.getByLabel('Company').selectOption({ label: DEMO_COMPANIES.boreas.name });
  await showRoom(page, 'Banks');
  // The company chosen in the previous room carries over to this one.
  await expect(room.locator('option:checked')).toHaveText(DEMO_COMPANIES.boreas.name);
  await expect(room).toContainText('Connected on this Mac');
  await app.bridge.bankLogout(mcIdOf('holding'));
  // Changes the company by keyboard. The room then shows one whose bank was signed out just above,
  // and the focus must stay on the list so that the next key still works.
  await room.getByLabel('Company').focus();
  await page.keyboard.press('ArrowDown');
  await expect(room.getByRole('button', { name: 'Sign in to the bank' })).toBeVisible();
  await expect(room.getByLabel('Company')).toBeFocused();
  await press(page, 'Sign in to the bank');
  await expect(page.getByRole('dialog')).toContainText('Remember this bank login');
  await page.keyboard.press('Escape');
  await page.locator('#tc-nav').getByText('All companies').click();

  await page.locator('#btn-settings').click();
  await showRoom(page, 'Documents & AI');
  await expect(room).toContainText(/\d+ items? processed/);
  await showRoom(page, 'Notifications');
  await room.getByRole('switch', { name: 'Morning summary' }).click();
  await press(page, '22:00 – 07:00');
  // Quiet hours from 22:00 until 22:00 last no time at all, so this choice switches them off.
  await room.getByLabel('Quiet until').selectOption('22');
  await expect(page.locator('.toast')).toHaveText('Quiet hours off');
  // Asks the core, since a switch that moved on the screen does not prove that the setting was
  // stored.
  expect(await app.bridge.getSettings()).toMatchObject({ notify_digest: false, quiet_hours_end: 22 });
  await showRoom(page, 'About');
  await expect(room).toContainText('a development build');

  await showRoom(page, 'This Mac');
  await press(page, 'Sign out this device');
  // Escape must meet the question, not come before it. It calls the sign-out off, so the button
  // has to be pressed again.
  await page.getByRole('button', { name: 'Sign it out' }).waitFor();
  await page.keyboard.press('Escape');
  await press(page, 'Sign out this device');
  await press(page, 'Sign it out');
  await expect(page.locator('.toast')).toHaveText('Signed out');
  // The other app finds out that it was signed out when it next asks the network.
  await chooseInMenu(other.page, 'Refresh my companies');
  await expect(other.page.locator('#tc-session-banner')).toContainText('This Mac was signed out on');
  await press(other.page, 'Sign in…');
  await press(other.page, "Continue offline with this Mac's data");
  await expect(other.page.locator('#tc-account')).toBeVisible();

  // A company with two banks has one drop folder.
  const { bankConnections } = app.sandbox.network.directory.company(DEMO_COMPANIES.aurelia);
  const wise = { connection_uid: `bc_${'b'.repeat(24)}`, bank_kind: 'wise' };
  bankConnections.push({ ...wise, status: 'active', is_legacy_alias: false });
  // Makes the app read the second connection. With two banks, the one letter dropped below must
  // still count as 1 file.
  await app.bridge.companiesRefresh();

  await expect(room).toContainText('Everything is shared with your team');
  // Keeps the note from being sent, so that the room and the later question have something unsent
  // to count.
  app.sandbox.setOffline(true);
  await app.bridge.notesAdd(mcId, 'T1', 'Only on this Mac');
  await expect(room).toContainText(/1 change kept/);
  await expect(room).not.toContainText('Everything is shared');
  // Written straight into the company's folder, past the app, as when a person drops a file there.
  writeFileSync(join(app.userData, 'managed-clients', String(mcId), 'inbox', 'letter.docx'), 'a letter');
  const file = app.file('export.csv', 'Date,Supplier,Number,Total,Currency\n2027-10-01,Kalkara,KM-1,60,EUR');
  const { platform, mapping, options } = await app.bridge.importRead(file);
  // Started while offline, the import is still unfinished when the removal asks about it.
  await app.bridge.importStart(file, mcId, platform, mapping, options);
  await press(page, 'Remove my data…');
  await press(page, 'Sign out this Mac');
  const question = page.getByRole('dialog').last();
  // Fits both "1 change has not" and "2 changes have not".
  await expect(question).toContainText(/changes? ha(s|ve) not reached the network service yet/);
  await expect(question).toContainText('1 dropped file has not');
  await expect(question).toContainText('1 unfinished import has not');
  app.sandbox.setOffline(false);
  await press(page, 'Remove and sign out');
  await expect(page.getByText("this Mac's data was removed")).toBeVisible();
  // So was what only the page keeps, such as a half-written invoice.
  expect(await page.evaluate(() => Object.keys(localStorage).join())).not.toContain(manager.uid);
  expect(await app.bridge.listManagedClients()).toEqual([]);
  await Promise.all([page.waitForEvent('load'), signInByPassword(app, manager)]);
  await shellBooted(app);
  await expect(page.locator('#tc-nav')).toContainText(AURELIA);
  // Looked up by name, because the company may come back under another local id than `mcId`.
  const again = (await app.bridge.accountAccessList()).find(({ companyName }) => companyName === AURELIA);
  // The transactions return over time, so the count is asked for until it equals the one from the
  // start.
  await expect.poll(() => stored(again?.managedClientId ?? 0)).toBe(before);
  await press(page, 'Every company at a glance →');
  await expect(page.locator('.overview-company', { hasText: AURELIA })).toContainText(/[1-9] accounts/);
});

test('an administrator renews their access, after a wrong code', async ({ openDemo }) => {
  const { app } = await openDemo({ as: 'admin', empty: true, company: null });
  const { page } = app;
  // An outdated second proof pauses an administrator's access, which the app notices at the
  // refresh.
  for (const device of app.sandbox.network.devices.of(admin)) device.twoFactorAt = 0;
  await app.bridge.companiesRefresh();
  await expect(page.locator('#tc-account')).toHaveAttribute('data-state', 'paused');
  const notice = page.getByRole('status', { name: 'Sync paused' });
  await notice.getByRole('button', { name: 'Enter code' }).click();
  await expect(page.getByRole('dialog')).toContainText(/Sync is paused for \d companies \(.* and \d more\)/);
  await page.getByLabel('Digit 1').click();
  // The x is dropped, so 0, 0, 0 and 1 fill the first four boxes. Backspace leads back to the
  // fourth, and 001 then completes 000001, a wrong code that is sent without a press on any
  // button.
  await page.keyboard.type('00x01');
  await page.keyboard.press('Backspace');
  await expect(page.getByLabel('Digit 4')).toBeFocused();
  await page.keyboard.type('001');
  await expect(page.locator('.sheet-error')).toContainText('That code isn’t right');
  // The whole code goes into the first box, as when pasted, and must spread over the others.
  await page.getByLabel('Digit 1').fill(app.sandbox.network.directory.person(admin.uid).authenticatorCode);
  await expect(page.locator('.toast')).toContainText('Tolvik admin access renewed until');
  await expect(page.locator('#tc-account')).toHaveAttribute('data-state', 'active');
  await expect(notice).toBeHidden();
});
