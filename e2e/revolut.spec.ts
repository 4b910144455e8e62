import { expect } from '@playwright/test';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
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
