/*
 * These tests run confirmations from the signed-in app through to the sandbox service's own check,
 * so both sides must agree on the signed text. Most start a core, prepare the fake keychain or the
 * sandbox, call `confirm` or the bridge, and then look at the result, the kept key and the events.
 * `verdict` joins the two halves: it hands a confirmation to the service and passes a refusal back
 * through `onRefusal`, which can forget the key. The order of steps within a test therefore
 * matters.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { HTTPException } from 'hono/http-exception';
import { expect, test } from 'vitest';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { requireConfirmation } from '#sandbox/network/confirmations';
import { MINUTE_MS } from '#shared/days';
import { isoSecond } from '#shared/stamps';
import { inKeychain, setUpPaymentKey } from '#testing/addon';
import type { TestCore } from '#testing/core';
import { temporaryFolder } from '#testing/folder';
import { startSignedIn } from '#testing/sign-in';
import { updateSession } from '../session-store';
import { type Confirmed, confirm, KEY_STEP_WORDS, onRefusal } from '.';
import { type Act, act, actMessage } from './act';
import { keyFp } from './keychain';

/**
 * The id is the only part that varies, so bills 7 and 8 differ in one signed field.
 */
const payBill = (id: number) => act('bill.pay', DEMO_COMPANIES.aurelia.uid, id, 'ab12', null, 'paid');

/** "accepted", or why the service refuses. */
async function verdict({ sandbox: { network } }: TestCore, expected: Act, confirmed: Confirmed) {
  const [device] = network.devices.of(DEMO_PEOPLE.manager);
  if (!device || !confirmed.ok) throw new Error('There is nothing to send.');
  try {
    requireConfirmation(network, { device }, expected, confirmed.confirm);
    return 'accepted';
  } catch (error) {
    if (!(error instanceof HTTPException)) throw error;
    const { innererror, details } = (await error.getResponse().json()).error;
    // `onRefusal` is called for its side effect as well: a `no_key` verdict also clears the kept
    // record.
    return onRefusal(innererror.code, details)?.why;
  }
}

test('the act message is normalised as the service does it', () => {
  // Only A to Z are lowered, so "É" stays as it is. The null fingerprint and the undefined
  // approval id both become empty, which leaves three bars in a row.
  const given = act('bill.decide', ' AB-É\n', 'R1', null, undefined, ' APPROVED ');
  expect(actMessage(given, isoSecond(Date.parse('2026-06-15T12:00:00.999Z')))).toBe(
    'tolvik-act|v1|approve|ab-É|r1|||approved|2026-06-15T12:00:00Z',
  );
  expect(() => act('bill.approve', '', '', '', '', 'paid')).toThrow('unknown act bill.approve');
  expect(() => act('bill.pay', '', '', '', '', 'Maybe')).toThrow('unknown decision Maybe');
  // The first value has the right leading byte but is 64 bytes long. The second has 65 bytes but
  // starts with 2 instead of 4.
  expect([Buffer.alloc(64, 4), Buffer.alloc(65, 2)].map((point) => keyFp(point.toString('base64url')))).toEqual([
    '',
    '',
  ]);
});

test('Touch ID confirms one act, at the service’s time, until the service forgets the key', async () => {
  const core = await startSignedIn({
    companies: ['aurelia'],
    // The service's clock differs from the device's by ten minutes. A confirmation stamped with
    // the device's own time would not carry the expected `at`.
    prepare: ({ network }) => Object.assign(network, { clockSkewMs: 10 * MINUTE_MS }),
  });
  await setUpPaymentKey(core);
  const confirmed = await confirm(payBill(7), 'x'.repeat(151));
  expect(confirmed).toMatchObject({ via: 'touch_id', confirm: { at: '2026-06-15T10:10:00Z' } });
  expect(inKeychain(core, ({ prompts }) => prompts)).toEqual([`${'x'.repeat(149)}…`]);
  // The signature covers bill 7, so the service refuses it for bill 8.
  expect(await verdict(core, payBill(8), confirmed)).toBe('signature');
  expect(await verdict(core, payBill(7), confirmed)).toBe('accepted');
  await core.clock.jump(6 * MINUTE_MS);
  expect(await verdict(core, payBill(7), confirmed)).toBe('clock');
  // An expired confirmation says nothing against the key, so Touch ID remains the way to confirm.
  expect((await core.bridge.paymentKeyStatus()).via).toBe('touch_id');

  // The service forgets the key while the Mac still holds it. The next refusal is what tells the
  // app.
  core.sandbox.network.paymentKeys.keys.clear();
  expect(await verdict(core, payBill(7), confirmed)).toBe('no_key');
  expect(await core.bridge.paymentKeyStatus()).toMatchObject({ key: null, via: 'passkey' });
  expect(core.events('paymentKeyWanted')).toHaveLength(1);
});

test('a failed prompt never falls back; without a key a passkey confirms once', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  await core.bridge.passkeyAdd();
  await setUpPaymentKey(core);
  // The prompts use these up in order: the first is cancelled, and the second finds no key.
  inKeychain(core, ({ refusals }) => refusals.push('canceled', 'none'));
  expect(await confirm(payBill(7), 'Pay')).toEqual({
    ok: false,
    error: 'Not confirmed — nothing was sent.',
    canceled: true,
  });
  expect(await confirm(payBill(7), 'Pay')).toEqual({ ok: false, error: KEY_STEP_WORDS.key, why: 'key' });

  // The `none` before this dropped the record, so this new attempt goes to the passkey. The failed
  // attempt itself did not.
  const confirmed = await confirm(payBill(7), 'Pay');
  expect(confirmed).toMatchObject({ via: 'passkey' });
  expect(await verdict(core, payBill(8), confirmed)).toBe('signature');
  expect(await verdict(core, payBill(7), confirmed)).toBe('accepted');
  // The proof is used up by being accepted, not by the mismatch with bill 8 before it.
  expect(await verdict(core, payBill(7), confirmed)).toBe('stale');
});

test('whoever can confirm nothing on this Mac yet is led to setting it up', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  // With neither a payment key nor a passkey, the answer asks for set-up and the event opens the
  // sheet for it.
  expect(await confirm(payBill(7), 'Pay')).toEqual({ ok: false, error: expect.stringContaining('then try again') });
  expect(core.events('paymentKeyWanted')).toHaveLength(1);
});

// The first add-on has no payment key functions, so only the iPhone is offered and no sheet opens.
// The second has them and a sensor, so set-up is offered too.
test.each([
  ['', /passkey — confirm it on your iPhone/, 0],
  [
    `Object.assign(module.exports, { paymentKeyCreate() {}, paymentKeySign() {}, biometry: () => ({ touchId: true }) });`,
    /passkey — set up Touch ID for payments here/,
    1,
  ],
])(
  'a Mac that cannot ask for the passkey sends nobody to their password (add-on: "%s")',
  async (more, words, opened) => {
    const addon = join(temporaryFolder(), 'addon.cjs');
    writeFileSync(addon, `module.exports = { available: () => false, assert() {}, register() {} };${more}`);
    const core = await startSignedIn({ companies: ['aurelia'], env: { TOLVIK_SOFTWARE_ADDON: addon } });
    // The account must appear to have a passkey. Otherwise `confirm` would stop earlier, at the
    // advice to add one.
    updateSession({ stepUpMethods: ['passkey'] });
    expect(await confirm(payBill(7), 'Pay')).toEqual({ ok: false, error: expect.stringMatching(words) });
    expect(core.events('paymentKeyWanted')).toHaveLength(opened);
  },
);

test('only a key that the service registered and the keychain still holds counts', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { bridge } = core;
  // The service answers 200 but names another fingerprint, so the set-up must fail and leave no
  // record.
  core.sandbox.failNext('POST /payment-key', { status: 200, body: { data: { key_fp: 'f'.repeat(64) } } });
  expect(await bridge.paymentKeySetUp()).toMatchObject({ error: expect.stringContaining('registered another key') });
  expect((await bridge.paymentKeyStatus()).key).toBeNull();

  await setUpPaymentKey(core);
  // The record is still there, but its key is gone from the keychain, and the record alone does
  // not count.
  inKeychain(core, (keychain) => Object.assign(keychain, { paymentKeys: {} }));
  expect((await bridge.paymentKeyStatus()).key).toBeNull();

  // By now the sign-in is too old for the service to register a key without fresh proof. The key
  // made during this try stays in the keychain, which gives the removal below something to delete.
  await core.clock.jump(11 * MINUTE_MS);
  expect(await bridge.paymentKeySetUp()).toMatchObject({ code: 2212, needsProof: true });
  expect(await bridge.paymentKeyRemove()).toEqual({ ok: true });
  expect(inKeychain(core, ({ paymentKeys }) => paymentKeys)).toEqual({});
  expect(core.sandbox.network.paymentKeys.keys.size).toBe(0);

  inKeychain(core, ({ biometry }) => Object.assign(biometry, { touchId: false }));
  expect(await bridge.paymentKeySetUp()).toMatchObject({ blocked: 'no_touch_id' });
});
