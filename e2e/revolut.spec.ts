/*
 * Drives the demo's bank features end to end with more than one bank. The first test adds a Wise
 * connection to the sandbox's directory, then walks the Revolut consent through bridge calls that
 * each need what the step before gave: the start gives a managed client id, preparing with it
 * gives a certificate, and registering that in the sandbox gives the client id for connecting. The
 * second starts with a Wise connection and its setup key in place, and prepares two payments that
 * then wait at the bank. Both tests change the sandbox's own objects directly.
 */
import { expect } from '@playwright/test';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { DEMO_WISE_TOKEN } from '#sandbox/demo/wise';
import { test } from '#testing/window';
import { press } from '#testing/window/controls';
import { openTab } from '#testing/window/demo';
import { confirmAmount, fillPayment, payFromBank } from '#testing/window/payments';
import { openBill } from '#testing/window/to-pay';

test('the consent window authorises Revolut through the relay, and the demo has a second bank', async ({
  openDemo,
}) => {
  const { app, mcId, mcIdOf } = await openDemo({
    tab: 'bank',
    // The braces-free arrow function would hand back what add returns; void drops it.
    prepare: ({ network }) => void network.features.add('revolut_relay'),
  });
  const { bridge, sandbox } = app;
  // The overview is turned into text so that the bank's name is found at whatever depth it stands.
  expect(JSON.stringify(await bridge.bankEntityOverview(mcIdOf('boreas')))).toContain('Revolut Business');
  // Set up for the company elsewhere, a bank joins those on the open tab.
  const { bankConnections } = sandbox.network.directory.company(DEMO_COMPANIES.aurelia);
  const uid = `bc_${'b'.repeat(24)}`;
  bankConnections.push({ connection_uid: uid, bank_kind: 'wise', status: 'active', is_legacy_alias: false });
  // The push changed only the sandbox's list, so the app has to read its companies again before
  // the new bank can show.
  await bridge.companiesRefresh();
  await expect(app.page.getByRole('button', { name: 'Wise Business — actions' })).toBeVisible();
  await expect(app.page.getByRole('button', { name: 'Connect…' })).toBeVisible();

  const started = await bridge.bankRevolutStart(mcId);
  if (!started.ok) throw new Error(started.error);
  // Kept as a function because poll calls it again until the answer has a certificate. Poll does
  // not hand that answer back, hence the one further call.
  const prepare = () => bridge.bankRevolutPrepare(started.managedClientId);
  await expect.poll(prepare).toHaveProperty('certificatePem');
  const setup = await prepare();
  // Narrows the type as well: past this line the compiler knows that setup is the answer with the
  // certificate.
  if ('checking' in setup) throw new Error('The certificate has gone.');
  const clientId = sandbox.revolut.business(DEMO_COMPANIES.aurelia.name).addCertificate(setup);

  // Not awaited yet, because the call waits for the consent window that the next lines answer.
  // Awaiting it here would block the test before it could press Authorise.
  const connecting = bridge.bankRevolutConnect(started.managedClientId, clientId);
  const consent = await app.window('app-confirm');
  await consent.getByRole('button', { name: 'Authorise' }).click({ noWaitAfter: true });
  expect(await connecting).toMatchObject({ ok: true, status: { connected: true } });
  expect(sandbox.requests('/auth/token').at(-1)?.isRelayed).toBe(true);
});

test('a bank that the company’s keys have connected is read when looked at, and shows where a payment waits in it', async ({
  openDemo,
}) => {
  const { app, mcId } = await openDemo({
    tab: 'bank',
    prepare({ network, wise }) {
      const { uid, name } = DEMO_COMPANIES.aurelia;
      // The directory entry and the setup key below must carry the same connection_uid, as that is
      // what ties the key to the bank.
      const connection = { connection_uid: `bc_${'b'.repeat(24)}`, bank_kind: 'wise' };
      const profile_id = wise.profile(name).state.id;
      const value = { api_token: DEMO_WISE_TOKEN, profile_id, payments: 'bank_app' };
      network.directory.company(uid).bankConnections.push({ ...connection, status: 'active', is_legacy_alias: false });
      network.setupKeys.of(uid).push({ kind: 'wise', connection_uid: connection.connection_uid, value });
    },
  });
  await app.page.locator('#tc-main').getByText('Wise', { exact: true }).first().click();
  await expect(app.page.locator('.account-tile', { hasText: '€1,500.00' })).toBeVisible();

  const { page } = app;
  await openTab(app, { tab: 'topay' });
  const bill = await openBill(page, 'KM-5121');
  await press(bill, 'Pay €251.40…');
  const accounts = page.getByLabel('Pay from');
  // Choosing an option by label needs its whole text, while hasText is content with a part. So the
  // option is found by the bank's name and then chosen by its value.
  await accounts.selectOption(await accounts.locator('option', { hasText: 'Wise' }).getAttribute('value'));
  await press(page, 'Pay €251.40 with Touch ID');
  await press(page, 'Prepare in Wise Business');
  await expect(page.getByRole('list', { name: 'Steps' }).last()).not.toContainText('Bank code');
  await confirmAmount(page, '251.40');
  await press(page, 'Done');
  await press(bill, 'Open the payment');
  await expect(page.locator('.pay-row', { hasText: 'KM-5121' })).toContainText('Waiting in Wise Business');

  const sheet = await fillPayment(page, '60');
  await payFromBank(page, 'Wise');
  await sheet.getByLabel('Save this payee for next time').check();
  await press(page, 'Prepare in Wise Business');
  await confirmAmount(page, '60');
  await press(page, 'Done');
  const payees = async () => (await app.bridge.beneficiariesList(mcId)).map(({ name }) => name);
  await expect.poll(payees).toContain('Zammit Audit & Advisory Ltd');

  await openTab(app, { tab: 'bank' });
  await press(page, 'Wise Business — actions');
  await page.getByRole('menuitem', { name: 'Disconnect…' }).click();
  // The two are the €251.40 for KM-5121 and the €60 typed by hand; neither was released at the
  // bank in this test.
  await expect(page.getByRole('dialog')).toContainText(
    '2 payments wait at Wise Business and can still be released there.',
  );
});
