import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { SigningKey } from '#core/network/keys';
import { wipeLegacyKeys } from '#core/sign-in/wipe';
import { startOfflineCore } from '#testing/core';
import { COMPANY_UID } from '#testing/fixtures/store';
import { openSlot, readConfig, updateConfig } from './config';
import { deriveKeyringKey, keyringAccounts, keyringSigner } from './format';
import { operatorKeyringActive, publishOperatorKeyring } from './index';
import { putKeyring } from './rotation';

const OLDER_KEYS = { env: { QUENDRILL_LEGACY_KEYS: '1' } };

test('the keyring is refused unless older keys are allowed', async () => {
  const { bridge } = await startOfflineCore();
  // The three calls refuse in different ways: enabling throws, publishing answers with ok false,
  // and the QR comes back as an empty string.
  await expect(bridge.operatorKeyringEnable()).rejects.toThrow('no operator keyring to set');
  expect(await bridge.operatorKeyringPublish()).toMatchObject({
    ok: false,
    error: expect.stringContaining('not turned on'),
  });
  expect(await bridge.operatorKeyringQr()).toBe('');
});

test('master passphrases are kept sealed, five earlier ones at most, until a sign-in wipes them', async () => {
  const { bridge, userData } = await startOfflineCore(OLDER_KEYS);
  const { keyringId } = await bridge.operatorKeyringEnable();
  // Thirteen characters with the spaces but one without them, so padding does not count towards
  // the twelve.
  await expect(bridge.operatorKeyringSetPassphrase('      a      ')).rejects.toThrow('at least 12 characters');
  for (const n of [1, 2, 3, 4, 5, 6]) await bridge.operatorKeyringSetPassphrase(` anchors aweigh ${n} `);
  // Six changes leave nothing pending, because nothing has been published under an earlier
  // passphrase yet.
  expect(readConfig().rotationPending).toBe(false);
  updateConfig({ lastPublishedAt: '2026-06-01T00:00:00Z', lastAccounts: 2 });
  await bridge.operatorKeyringSetPassphrase(' anchors aweigh 7 ');

  expect(readConfig().rotationPending).toBe(true);
  // The seventh is the present one, so the earlier ones run from 6 down to 2 and the first has
  // dropped out. The outer spaces come back too: they belong to the passphrase.
  expect(readConfig().previous.map(openSlot)).toEqual([6, 5, 4, 3, 2].map((n) => ` anchors aweigh ${n} `));
  expect(readFileSync(join(userData, 'operator-keyring.json'), 'utf8')).not.toContain('anchors');
  expect(await publishOperatorKeyring()).toMatchObject({ ok: false, error: expect.stringContaining('left as it is') });

  expect(operatorKeyringActive()).toBe(true);
  expect(wipeLegacyKeys().wiped).toContain('operator keyring');
  // The wipe takes the passphrase and switches the keyring off, but the id stays the same.
  expect(await bridge.operatorKeyringStatus()).toMatchObject({ enabled: false, hasMasterPassphrase: false, keyringId });
});

test('a refused write is tried with each earlier passphrase, once', async () => {
  await startOfflineCore();
  const claimant = keyringSigner(deriveKeyringKey(COMPANY_UID, 'first')).pubKeyB64url;
  let writes = 0;
  // Plays a store claimed by the key of 'first'. The 401 has to count as a signature refusal,
  // since putKeyring passes other errors straight on.
  async function write(oldSigner?: SigningKey): Promise<void> {
    writes += 1;
    if (oldSigner?.pubKeyB64url !== claimant) throw new Error('Publish HTTP 401');
  }
  // The pending rotation makes 'second' the first try. The loop then skips it as already refused
  // and succeeds with 'first', which makes two writes.
  await putKeyring({ keyringId: COMPANY_UID, earlier: ['second', 'first'], rotationPending: true }, write);
  expect(writes).toBe(2);
  await expect(putKeyring({ keyringId: COMPANY_UID, earlier: [], rotationPending: false }, write)).rejects.toThrow(
    'different master passphrase',
  );
});

test('each company is listed once, and only with a passphrase', () => {
  const account = { uid: 'AB', passphrase: ' p ', label: ' First ', holderName: ' ' };
  // 'AB' and 'ab' are one company, as uids are compared in lower case. The label is trimmed, the
  // passphrase is not, and a blank holder name becomes null.
  expect(keyringAccounts([account, { ...account, uid: 'ab' }, { ...account, uid: 'cd', passphrase: '' }])).toEqual([
    { uid: 'ab', passphrase: ' p ', label: 'First', holderName: null },
  ]);
});
