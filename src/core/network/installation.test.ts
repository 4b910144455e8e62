import { randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import { heldNetworkLeaseId } from '#core/bank/lease/state';
import { appMeta } from '#core/store/settings';
import { createSecureStorage } from '#host/secure-storage';
import { connectBank } from '#testing/fixtures/bank';
import { startSignedIn } from '#testing/sign-in';
import { deviceId } from './installation';

test('a folder copied to another computer gets an id of its own there, and holds no bank', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { id: bank } = await connectBank(core);
  const id = deviceId();
  await core.restart();
  expect([deviceId(), heldNetworkLeaseId(bank)]).toEqual([id, expect.any(String)]);

  const elsewhere = createSecureStorage(() => randomBytes(32));
  appMeta('device:seal').set(elsewhere.encrypt(id).toString('base64'));
  await core.restart();
  const own = deviceId();
  expect([own === id, heldNetworkLeaseId(bank)]).toEqual([false, null]);
  await core.restart();
  expect(deviceId()).toBe(own);
});
