/*
 * Checks that what a device leaves in its user-data folder shows no secret in readable form. The
 * first two tests drive a core through sign-ins, payments, stored tokens and passphrases, then
 * expect secretsInTheClear to come back empty. The third plants secrets in many encodings and
 * expects the search to name exactly those files, without which an empty result would prove
 * little. The search looks at the folder as it stands when called, so the work of a test has to be
 * finished first. Secrets made up within a test are handed over as the second argument.
 */
import { generateKeyPairSync } from 'node:crypto';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { writeFileAtomic } from '#core/base/files';
import { sha256Hex } from '#core/base/hash';
import { loadDeviceKey } from '#core/identity/device-key';
import { textSetting } from '#core/store/settings';
import { DEMO_PEOPLE } from '#sandbox/demo/people';
import { PORTAL_CODE } from '#sandbox/portal/records';
import { MINUTE_MS } from '#shared/days';
import { text } from '#shared/values';
import { setUpPaymentKey } from '../addon';
import { addCompanyHolder, signInToBank } from '../fixtures/bank';
import { pay } from '../fixtures/payments';
import { addCompanyBusiness, connectRevolut } from '../fixtures/revolut';
import { startWithWise } from '../fixtures/wise';
import { PASSPHRASE, startWithOlderKeys } from '../older-keys';
import { startSignedIn } from '../sign-in';
import { secretsInTheClear } from '.';

test('signing in, three banks, saved logins, a model key and a payment leave no secret in the clear', async () => {
  const { core, connect } = await startWithWise();
  const { bridge, clock, sandbox } = core;
  await setUpPaymentKey(core);
  await bridge.passkeyAdd('Office');
  const { id, holder } = await addCompanyHolder(core);
  // Both remember flags are set because the later bankLoginSavedStart gets only the bank's id:
  // after the logout, the login has to come from what was saved here.
  await signInToBank(core, core, id, holder, { remember: true, rememberOnNetwork: true });
  await clock.run(bridge.bankLogout(id));
  await bridge.companiesRefresh();
  await clock.run(bridge.bankLoginSavedStart(id));
  expect(await clock.run(bridge.bankLoginSavedFinish(id, PORTAL_CODE))).toEqual({ status: 'ok' });
  expect(await pay(core, core, id)).toMatchObject({ status: 'executed' });
  await connectRevolut(core, core.mcId, addCompanyBusiness(core).business);
  await connect();
  await bridge.claudeSetKey(sandbox.model.apiKey);
  expect(await bridge.claudeVerifyKey()).toEqual({ ok: true });
  // No bank of the sandbox is signed in to with this password, so the last line hands it to the
  // search explicitly.
  await bridge.addAccount({ managed_client_id: id, label: 'Port', username: 'office', url: '', password: 'low water' });
  // Delayed work due within a minute runs now, followed by a sync, so that whatever these write is
  // on disk before the search.
  await clock.advance(MINUTE_MS);
  await clock.run(bridge.syncLogNow(null));
  expect(secretsInTheClear(core, ['low water'])).toEqual([]);
});

test('nor do the older keys and passphrases', async () => {
  const core = await startWithOlderKeys();
  // Both values are invented here, so the expectation below has to list them along with
  // PASSPHRASE.
  const [master, token] = ['the lighthouse keeper sleeps', 'token-of-the-archive'];
  await core.bridge.operatorKeyringEnable();
  await core.bridge.operatorKeyringSetPassphrase(master);
  await core.bridge.archiveConfigSet({ token });
  await core.bridge.docHostConfigSet({ token });
  await core.bridge.lanternwickPublishConfigSet({ token });
  await core.clock.run(core.bridge.lanternwickPublishRun(core.mcId));
  expect(secretsInTheClear(core, [PASSPHRASE, master, token])).toEqual([]);
});

test('the search finds each kind of secret, however it is written down', async () => {
  const core = await startSignedIn();
  const { id, holder } = await addCompanyHolder(core);
  await signInToBank(core, core, id, holder);
  const { password } = holder.state;
  const [bankToken = ''] = holder.state.tokens.keys();
  // The last request to /me carries the token now in use. The scheme is cut off, since a leak may
  // hold the token without it.
  const sessionToken = text(core.sandbox.requests('/me').at(-1)?.headers.authorization).replace('Bearer ', '');
  const deviceKey = text(loadDeviceKey(DEMO_PEOPLE.manager.uid)?.key.export({ format: 'jwk' }).d);
  // Neither the sandbox nor the device ever holds this key, so it can't be found by comparing with
  // known values, only by the look of a private key.
  const { privateKey: unknownKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const inBase64 = (content: string | Buffer) => Buffer.from(content).toString('base64');
  // No file name may contain a space, because leakingPlaces cuts each finding at the first one.
  // The three base64 files put zero, one or two bytes before the token: base64 encodes three bytes
  // at a time, so each shift spells the same token in different letters.
  const leaks: Record<string, string | Buffer> = {
    'logs/leak.log': `signing in with ${password}`,
    'browser/Default/Cookies': Buffer.from(`COToken=${bankToken}`, 'utf16le'),
    'hex.txt': Buffer.from(sessionToken).toString('hex'),
    'base64-0.txt': inBase64(`${sessionToken}.`),
    'base64-1.txt': inBase64(`:${sessionToken}.`),
    'base64-2.txt': inBase64(`::${sessionToken}.`),
    'backups/part.gz': gzipSync(JSON.stringify({ key: core.sandbox.model.apiKey })),
    'part.json': JSON.stringify({ part: inBase64(gzipSync(password)) }),
    'digest.txt': text(core.sandbox.requests('POST /token').at(-1)?.headers['x-password']),
    'code.json': JSON.stringify({ otp: PORTAL_CODE }),
    'device.bin': Buffer.from(deviceKey, 'base64url'),
    'storage-key.txt': core.storageKey,
    'unknown.pem': unknownKey.export({ type: 'pkcs8', format: 'pem' }),
    'unknown.jwk': JSON.stringify(unknownKey.export({ format: 'jwk' })),
  };
  // A finding begins with the name of its place, so a hit in "backups/part.gz (gzip)" counts as
  // backups/part.gz, and several hits in one file count once.
  const leakingPlaces = () => new Set(secretsInTheClear(core).map((finding) => finding.split(' ')[0]));

  for (const [name, content] of Object.entries(leaks)) writeFileAtomic(join(core.userData, name), content);
  // A digest doesn't give the token away, so this file must not be reported.
  writeFileAtomic(join(core.userData, 'harmless.txt'), sha256Hex(sessionToken));
  // Equality works both ways: a planted leak that is missed fails, and so does any other file that
  // is reported.
  expect(leakingPlaces()).toEqual(new Set(Object.keys(leaks)));

  for (const name of Object.keys(leaks)) rmSync(join(core.userData, name));
  textSetting('leak').set(sessionToken);
  expect(secretsInTheClear(core)).toContainEqual(expect.stringContaining('quendrill.db (settings) holds'));
  textSetting('leak').clear();
  // Clearing the setting takes it out of the table, but SQLite's write-ahead log still holds the
  // page written before, so the search must still report that file.
  expect(leakingPlaces()).toEqual(new Set(['quendrill.db-wal']));
});
