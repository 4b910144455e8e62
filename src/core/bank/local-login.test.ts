/*
 * Runs the sign-in form against a test portal to check when a login kept on this Mac is used, kept
 * or removed. Each test starts from `rememberLogin`, which signs in once with `remember` set, and
 * then submits again with typed or empty fields.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { hasBankCredentials } from '#core/store/bank-credentials';
import { startCore } from '#testing/core';
import { signInToBank } from '#testing/fixtures/bank';
import { connectPortal, PORTAL_PASSWORD } from '#testing/fixtures/portal';
import { setServerStop } from './request-budget';

/**
 * `submit` sends an empty user name, and by default an empty password, so the form must fill both
 * from the saved login.
 */
async function rememberLogin({ hasKeychain = true } = {}) {
  const core = await startCore();
  core.host.machine.hasKeychain = hasKeychain;
  const { id, holder } = await connectPortal(core, { signedIn: false });
  expect(await signInToBank(core, core, id, holder, { remember: true })).toEqual({ status: 'ok', standing: 'skipped' });
  const submit = (password = '') => core.clock.run(core.bridge.bankLoginProgrammatic(id, '', password));
  return { core, id, holder, submit };
}

// Reaching `needs_otp` with an empty form shows that the saved password was sent; without one the
// form stops before it calls the bank.
test('a login kept on this Mac is sealed, fills an empty form, and goes with its bank', async () => {
  const { core, id, holder, submit } = await rememberLogin();
  expect(readFileSync(join(core.userData, 'bank-creds', `${id}.bin`), 'utf8')).not.toContain(PORTAL_PASSWORD);
  expect(await core.bridge.bankCredentialsStatus(id)).toEqual({ saved: true, username: holder.state.username });
  expect(await submit()).toEqual({ status: 'needs_otp', channel: 'sms' });
  await core.bridge.deleteManagedClient(id);
  expect(hasBankCredentials(id)).toBe(false);
});

// Neither a mistyped password nor a stop from the network service says anything about the saved
// password, so both leave it in place.
test('it is forgotten only when the bank itself refuses it', async () => {
  const { id, holder, submit } = await rememberLogin();
  expect(await submit('a typing mistake')).toEqual({ status: 'failed', error: 'Incorrect username or password.' });
  setServerStop(id, 'Paused.');
  expect(await submit()).toEqual({ status: 'failed', error: 'Paused.' });
  expect(hasBankCredentials(id)).toBe(true);

  // Now the saved password itself is out of date. The first submit removes it and asks for it
  // again; the second finds nothing to fill the form with.
  setServerStop(id, null);
  holder.state.password = 'changed';
  expect(await submit()).toMatchObject({ reenter: true });
  expect(await submit()).toEqual({ status: 'failed', error: 'Enter your username and password.' });
});

// The saved password is filled in only when the user names match, so this attempt ends at the form
// and the saved login stays.
test('it is the login of its own user name only', async () => {
  const { core, id } = await rememberLogin();
  const submit = core.clock.run(core.bridge.bankLoginProgrammatic(id, 'someone.else', ''));
  expect(await submit).toEqual({ status: 'failed', error: 'Enter your username and password.' });
  expect(hasBankCredentials(id)).toBe(true);
});

// The helper itself expects the first sign-in to end in 'ok', so this also covers that a login
// which cannot be kept does not fail it.
test('without a keychain the sign-in goes on and nothing is written', async () => {
  const { id } = await rememberLogin({ hasKeychain: false });
  expect(hasBankCredentials(id)).toBe(false);
});

test('a code that the bank asks for again is named as wrong', async () => {
  const { core, id, holder } = await rememberLogin();
  core.sandbox.failNext('/api/client/token', { status: 401, body: { message: 'Invalid OTP' } });
  const { username, password } = holder.state;
  expect(await core.clock.run(core.bridge.bankLoginProgrammatic(id, username, password, '1'))).toEqual({
    status: 'failed',
    error: 'That code was not accepted — try again.',
  });
});
