/*
 * Checks when a prepared session file is accepted and what a sign-in from it leaves behind. The
 * table calls testSessionFrom with a reader that returns JSON from memory, and expects no session
 * and a telling reason for each row. The last test writes a real file and runs applyTestSession
 * against an offline core, then looks at the person and the log.
 */
import { generateKeyPairSync } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { newDeviceKey } from '#core/identity/device-key';
import { startOfflineCore } from '#testing/core';
import { temporaryFolder } from '#testing/folder';
import { applyTestSession } from './session';
import { testSessionFrom } from './test-session';

const UID = 'AAAAAAAA-5E1F-4A00-8000-0000000000AA';
const LOOPBACK = 'http://[::1]:1/api';
/**
 * The three e-mail entries are a plain string, an object with an address and an empty object. The
 * last gives no address, so two are expected below.
 */
const FILE = {
  token: 'prepared',
  person: { uid: UID, emails: ['a@example.com', { email: 'b@example.com' }, {}] },
  device_key_pkcs8_b64: newDeviceKey().pkcs8.toString('base64'),
};
/**
 * A well-formed PKCS#8 key of another type, so it can be parsed and is refused for its type alone.
 */
const P256 = generateKeyPairSync('ec', { namedCurve: 'P-256' }).privateKey.export({ type: 'pkcs8', format: 'der' });

test.each([
  ['an installed app never', LOOPBACK, true, {}],
  ['does not point at 127.0.0.1', 'http://localhost/api', false, {}],
  ['needs token', LOOPBACK, false, { person: { uid: UID.replaceAll('-', '') } }],
  ['not Ed25519', LOOPBACK, false, { device_key_pkcs8_b64: P256.toString('base64') }],
])('is ignored: %s', (reason, base, installed, change) => {
  const read = () => JSON.stringify({ ...FILE, ...change });
  expect(testSessionFrom({ QUENDRILL_TEST_SESSION: 'file' }, base, installed, read)).toEqual({
    session: null,
    reason: expect.stringContaining(reason),
  });
});

test('signs in once from the prepared file', async () => {
  const file = join(temporaryFolder(), 'session.json');
  writeFileSync(file, JSON.stringify(FILE));
  const env = { QUENDRILL_TEST_SESSION: file, QUENDRILL_SYNC_ENDPOINT: 'http://127.0.0.1:1/api/quendrill/sync' };
  const core = await startOfflineCore({ env });
  await applyTestSession();
  // The second call must not sign in again, which the count of one log line proves.
  await applyTestSession();
  expect((await core.bridge.sessionStatus()).person).toMatchObject({
    uid: UID.toLowerCase(),
    emails: [{ email: 'a@example.com' }, { email: 'b@example.com' }],
  });
  expect(core.logText().match(/test session for .*: signed in/g)).toHaveLength(1);
});
