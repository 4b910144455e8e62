/*
 * Drives passkeys through the bridge against a sandbox service, a software keychain and a test
 * clock, so that whole flows run without a real sheet or browser. The tests cover a passkey's life
 * from adding to removal, two devices with separate keychains, a route that is not open, the
 * browser hand-off on Windows, and the parsing of request options. Within a test the order
 * matters, because each step builds on the session, keychain and time left by the one before.
 */
import { expect, test } from 'vitest';
import { RP_ID, requestOptions } from '#core/identity/passkeys/webauthn';
import { DEMO_PEOPLE, seedPeople } from '#sandbox/demo/people';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { inKeychain } from '#testing/addon';
import { startCore } from '#testing/core';
import { startDevice } from '#testing/device';
import { signIn, startSignedIn } from '#testing/sign-in';

test('a passkey is added, signs in, renews the step-up and is removed', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { bridge, clock } = core;
  expect(await bridge.passkeyAdd('n'.repeat(80))).toMatchObject({ ok: true, passkey: { id: 1, name: 'n'.repeat(64) } });
  // The first passkey is still in this device's keychain, so a second one for the same account is
  // refused.
  expect(await bridge.passkeyAdd()).toMatchObject({ error: expect.stringContaining('already on your account') });
  // Lets the companies refresh started by `add` finish. Until then the session's step-up methods
  // lack 'passkey', and `stepUp` would still be 'hidden'.
  await clock.settle();
  expect(await bridge.passkeyCaps()).toMatchObject({ via: 'native', stepUp: 'ready', add: 'ready', note: null });

  await bridge.sessionSignOut();
  // One refusal is queued, so the first attempt is canceled and the second goes through.
  inKeychain(core, ({ refusals }) => refusals.push('canceled'));
  expect(await bridge.passkeySignIn()).toEqual({ ok: false, error: '', code: null, canceled: true });
  expect(await bridge.passkeySignIn()).toMatchObject({ ok: true, status: { person: { name: 'Marco Bellandi' } } });

  // Long enough for the step-up to lapse, so the removal below asks for proof first and succeeds
  // after the renewal.
  await clock.jump(11 * MINUTE_MS);
  // Refused locally, which is why the code is 2210 and not the step-up code that the valid id gets
  // next.
  expect(await bridge.passkeyRemove(1.5)).toMatchObject({ code: 2210 });
  expect(await bridge.passkeyRemove(1)).toMatchObject({ code: 2212, needsProof: true });
  expect(await bridge.passkeyStepUp()).toMatchObject({ ok: true });
  expect(await bridge.passkeyRemove(1)).toEqual({ ok: true });
  expect(await bridge.passkeyList()).toEqual({ ok: true, passkeys: [], max: 20, canChange: true });
});

test('a second device has a keychain of its own, and the service refuses a passkey with another key', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const other = await startDevice(core);
  await signIn(other, core.sandbox);
  await core.bridge.passkeyAdd();
  expect(await other.bridge.passkeyAdd()).toMatchObject({ ok: true });
  const privateKey = inKeychain(other, ({ passkeys }) => passkeys[0]?.privateKey);
  // Only the private key is replaced. The entry still names a passkey the service knows, so the
  // attempt fails at the signature.
  inKeychain(core, ({ passkeys }) => Object.assign(passkeys[0] ?? {}, { privateKey }));
  expect(await core.bridge.passkeySignIn()).toMatchObject({ error: expect.stringContaining('signature is wrong') });
});

test('a way of signing in that the service has not opened is hidden for the run', async () => {
  const { bridge, sandbox } = await startCore();
  // Nobody has signed in and no switches have been heard, so the way is offered as worth a try.
  expect((await bridge.passkeyCaps()).signIn).toBe('ready');
  sandbox.failNext('POST /passkey/options', { status: 405, body: {} });
  expect(await bridge.passkeySignIn()).toMatchObject({
    error: 'Tolvik Online does not take passkey sign-in yet — use your password for now.',
  });
  expect((await bridge.passkeyCaps()).signIn).toBe('hidden');
});

test('Windows signs in and steps up through the browser', async () => {
  const { bridge, clock, host, sandbox } = await startCore({ env: { TOLVIK_SOFTWARE_ADDON: '' } });
  seedPeople(sandbox, ['aurelia']);
  expect(await bridge.passkeyCaps()).toMatchObject({ platform: 'other', via: 'none', signIn: 'hidden' });
  // The platform is read anew on each call, so changing it in the middle of a run is enough to
  // turn 'other' into 'windows'.
  Object.assign(host.app, { platform: 'win32' });
  // Takes a call already under way, gives it two seconds to open its hand-off, allows that as the
  // owner, and then runs the clock until the call ends.
  async function allowed<Result>(ended: Promise<Result>): Promise<Result> {
    await clock.advance(2 * SECOND_MS);
    sandbox.network.handoffs.allow(DEMO_PEOPLE.owner);
    return clock.run(ended);
  }
  expect(await allowed(bridge.passkeySignIn())).toMatchObject({ ok: true });
  expect(await allowed(bridge.passkeyStepUp())).toMatchObject({ ok: true });
  // The renewal succeeded, yet the flag stays false because this session has no godmode.
  expect(await bridge.sessionStatus()).toMatchObject({ state: 'active', godmodeReady: false });
  expect(await bridge.passkeyCaps()).toMatchObject({ via: 'handoff', add: 'web' });
});

test('options for another relying party or with a short challenge are unusable', () => {
  const challenge = 'c'.repeat(22);
  expect(requestOptions({ publicKey: { challenge, rpId: 'evil.example' } })).toBeNull();
  // One character shorter than the 22 accepted below, so the length alone makes it unusable.
  expect(requestOptions({ challenge: challenge.slice(1) })).toBeNull();
  // Unusable entries in `allowCredentials` are left out rather than failing the request. `toEqual`
  // ignores keys that are undefined.
  expect(requestOptions({ challenge, publicKey: { allowCredentials: ['1234567', 12345678] } })).toEqual({
    rpId: RP_ID,
    challenge,
  });
});
