/*
 * Signs the owner in by QR code, adds a passkey and a payment key, then signs out and comes back
 * with the passkey alone. The calls go through the bridge, and each relies on the one before.
 */
import { expect } from '@playwright/test';
import { DEMO_PEOPLE, seedPeople } from '#sandbox/demo/people';
import { test } from '#testing/window';

test('the built app signs in by QR code, then adds a passkey and a payment key', async ({ app }) => {
  const { bridge, sandbox } = app;
  seedPeople(sandbox, ['aurelia']);
  expect(await bridge.signinQrStart()).toMatchObject({ ok: true });
  sandbox.network.handoffs.allow(DEMO_PEOPLE.owner);
  // A passkey can be added once the sign-in has come through, so this waits for the approval given
  // on the line above.
  await expect.poll(async () => (await bridge.passkeyCaps()).add).toBe('ready');

  expect(await bridge.passkeyAdd()).toMatchObject({ ok: true });
  expect(await bridge.paymentKeySetUp()).toMatchObject({ ok: true });
  await bridge.sessionSignOut();
  expect(await bridge.passkeySignIn()).toMatchObject({ ok: true });
  expect(await bridge.paymentKeyStatus()).toMatchObject({ via: 'touch_id' });
});
