import { expect } from '@playwright/test';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { DEMO_WISE_TOKEN } from '#sandbox/demo/wise';
import { test } from '#testing/window';

test('the consent window authorises Revolut through the relay, and the demo has a second bank', async ({
  openDemo,
}) => {
  const { app, mcId, mcIdOf } = await openDemo({
    tab: 'bank',
    prepare: ({ network }) => void network.features.add('revolut_relay'),
  });
  const { bridge, sandbox } = app;
  expect(JSON.stringify(await bridge.bankEntityOverview(mcIdOf('boreas')))).toContain('Revolut Business');
  // Set up for the company elsewhere, a bank joins those on the open tab.
  const { bankConnections } = sandbox.network.directory.company(DEMO_COMPANIES.aurelia);
  const uid = `bc_${'b'.repeat(24)}`;
  bankConnections.push({ connection_uid: uid, bank_kind: 'wise', status: 'active', is_legacy_alias: false });
  await bridge.companiesRefresh();
  await expect(app.page.getByRole('button', { name: 'Wise Business — actions' })).toBeVisible();
  await expect(app.page.getByRole('button', { name: 'Connect…' })).toBeVisible();

  const started = await bridge.bankRevolutStart(mcId);
  if (!started.ok) throw new Error(started.error);
  const prepare = () => bridge.bankRevolutPrepare(started.managedClientId);
  await expect.poll(prepare).toHaveProperty('certificatePem');
  const setup = await prepare();
  if ('checking' in setup) throw new Error('The certificate has gone.');
  const clientId = sandbox.revolut.business(DEMO_COMPANIES.aurelia.name).addCertificate(setup);

  const connecting = bridge.bankRevolutConnect(started.managedClientId, clientId);
  const consent = await app.window('app-confirm');
  await consent.getByRole('button', { name: 'Authorise' }).click({ noWaitAfter: true });
  expect(await connecting).toMatchObject({ ok: true, status: { connected: true } });
  expect(sandbox.requests('/auth/token').at(-1)?.isRelayed).toBe(true);
});

test('a bank that the company’s keys have connected is read when somebody first looks at it', async ({ openDemo }) => {
  const { app } = await openDemo({
    tab: 'bank',
    prepare({ network, wise }) {
      const { uid, name } = DEMO_COMPANIES.aurelia;
      const connection = { connection_uid: `bc_${'b'.repeat(24)}`, bank_kind: 'wise' };
      const value = { api_token: DEMO_WISE_TOKEN, profile_id: wise.profile(name).state.id };
      network.directory.company(uid).bankConnections.push({ ...connection, status: 'active', is_legacy_alias: false });
      network.setupKeys.of(uid).push({ kind: 'wise', connection_uid: connection.connection_uid, value });
    },
  });
  await app.page.locator('#tc-main').getByText('Wise', { exact: true }).first().click();
  await expect(app.page.locator('#tc-main')).toContainText('€1,500.00');
});
