/*
 * Simulates moving an installation's data to another computer by tampering with the device seal or
 * the reported computer id, then restarting. The restarts matter because the device id is cached
 * for a run and the seal is only compared when the id is first asked for. Each test first connects
 * a bank, so that a kept or lost identity also shows in who holds the bank's lease.
 */
import { randomBytes } from 'node:crypto';
import { expect, test, vi } from 'vitest';
import { heldNetworkLeaseId } from '#core/bank/lease/state';
import { sha256Hex } from '#core/base/hash';
import { readsBankHere } from '#core/ledger/repairs/reads-here';
import { deviceGroupStatus } from '#core/sign-in/device-group';
import { encryptText } from '#core/store/secret-files';
import { appMeta } from '#core/store/settings';
import { createSecureStorage } from '#host/secure-storage';
import { connectBank } from '#testing/fixtures/bank';
import { signIn, startSignedIn } from '#testing/sign-in';
import { deviceId } from './installation';

test('a folder copied to another computer gets an id of its own there, holds no bank and takes what the first one reads', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { id: bank } = await connectBank(core);
  const id = deviceId();
  await core.restart();
  expect([deviceId(), heldNetworkLeaseId(bank), readsBankHere(bank)]).toEqual([id, expect.any(String), true]);

  // Another computer's keychain is stood for by storage under a different random key, so this core
  // cannot open the seal and treats the stored id as foreign.
  const elsewhere = createSecureStorage(() => randomBytes(32));
  appMeta('device:seal').set(elsewhere.encrypt(id).toString('base64'));
  await core.restart();
  const own = deviceId();
  expect([own === id, heldNetworkLeaseId(bank), readsBankHere(bank)]).toEqual([false, null, false]);
  // The new id was sealed here in the run before, so it now stays, yet the bank is still read
  // elsewhere.
  await core.restart();
  expect([deviceId(), readsBankHere(bank)]).toEqual([own, false]);
});

test('so does one whose keychain came along, and whoever was signed in signs in anew there', async () => {
  const core = await startSignedIn({ companies: ['aurelia'], env: { COMPUTER_ID: 'old' } });
  const { id: bank } = await connectBank(core);
  const id = deviceId();
  await core.restart();
  expect([deviceId(), heldNetworkLeaseId(bank)]).toEqual([id, expect.any(String)]);
  expect(deviceGroupStatus()).not.toBeNull();

  // The seal still opens and its hash fits the id; only the computer named in it, "old" against
  // "new", gives the copy away.
  vi.stubEnv('COMPUTER_ID', 'new');
  await core.restart();
  expect([deviceId() === id, heldNetworkLeaseId(bank)]).toEqual([false, null]);
  expect(await core.bridge.sessionStatus()).toMatchObject({ state: 'expired' });
  // Signing out of the old one would end this one's sign-in as well.
  expect(deviceGroupStatus()).toBeNull();
  await signIn(core, core.sandbox);
  await core.restart();
  expect(await core.bridge.sessionStatus()).toMatchObject({ state: 'active' });
});

test('an older seal, and a hardware id that cannot be read for once, cost neither the sign-in nor the bank', async () => {
  const core = await startSignedIn({ companies: ['aurelia'], env: { COMPUTER_ID: '' } });
  const { id: bank } = await connectBank(core);
  const id = deviceId();
  // This seal holds the hash alone. The first run adds an empty computer id, the second reseals
  // with "this", the third falls back on the sealed "this" when none is reported, and the fourth
  // matches it. A missing id on either side is thus never taken for a different computer.
  appMeta('device:seal').set(encryptText(sha256Hex(id)));
  for (const computer of ['', 'this', '', 'this']) {
    vi.stubEnv('COMPUTER_ID', computer);
    await core.restart();
    expect([deviceId(), heldNetworkLeaseId(bank)]).toEqual([id, expect.any(String)]);
    expect(await core.bridge.sessionStatus()).toMatchObject({ state: 'active' });
  }
});
