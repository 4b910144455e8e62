/*
 * Runs set-up keys end to end against the sandbox network, from the service's list through a
 * refresh to the stored secrets. startWith signs in, seeds Aurelia's list and applies it; the
 * array it returns is the sandbox's own, so a later push, replacement or emptying changes what the
 * next refresh is told. Refreshes are mostly forced, because an unforced one within 30 minutes of
 * the last does nothing. Results are read from the connector secrets and the model key lookups.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { credentialFor } from '#core/ai/credentials';
import { scopeIds } from '#core/store/companies';
import { recordAlias } from '#core/store/companies/aliases';
import { setConnectionUid } from '#core/store/managed-clients';
import { loadConnectorSecrets, saveConnectorSecrets, updateConnectorSecrets } from '#core/store/secret-files';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { sealTo } from '#sandbox/network/crypto';
import type { SetupKey } from '#sandbox/network/keys/setup-keys';
import { HOUR_MS } from '#shared/days';
import { record } from '#shared/values';
import { startDevice } from '#testing/device';
import { addCompanyBusiness, connectRevolut } from '#testing/fixtures/revolut';
import { sampleFile } from '#testing/fixtures/sample-files';
import { signIn, startSignedIn } from '#testing/sign-in';
import { withCompany } from '../company-context';
import { newDeviceKey } from '../device-key';
import { deviceEncKey, openSealed } from '../sealed-box';
import { bankSetupInfo, handBackBankToken } from './banks';
import { keysBeingFetched, refreshSetupKeys, setupClaudeKey } from './index';

const CONNECTION = `bc_${'a'.repeat(24)}`;
/**
 * The padded token and the profile id in digits check the clean-up on applying: ' w-1 ' is stored
 * as 'w-1' and '42' as the number 42.
 */
const WISE: SetupKey = { kind: 'wise', connection_uid: CONNECTION, value: { api_token: ' w-1 ', profile_id: '42' } };

/**
 * Each given key must be applied, or the set-up itself fails. The clone keeps changes to the
 * listed keys away from WISE and the tests' own `value` objects. `bankId` is the last id in the
 * company's scope, so it means the bank only when a bank key was passed.
 */
async function startWith(...setUp: SetupKey[]) {
  const core = await startSignedIn({ companies: ['aurelia', 'boreas'] });
  const keys = core.sandbox.network.setupKeys.of(DEMO_COMPANIES.aurelia.uid);
  keys.push(...structuredClone(setUp));
  expect(await refreshSetupKeys(core.mcId, true)).toEqual({ applied: setUp.length, error: null });
  return { core, keys, bankId: scopeIds(core.mcId).at(-1) ?? 0 };
}

test('sealed keys open here, serve their own company, outlive a restart and are gone after sign-out', async () => {
  const { core, bankId } = await startWith(
    { kind: 'claude', value: { api_key: 'own-key' } },
    { kind: 'claude', scope: 'tolvik', value: { api_key: 'wide-key' } },
    WISE,
  );
  // The restart makes the lookups below read the stored keys, not those in memory.
  await core.restart();
  expect(await withCompany(core.mcId, () => credentialFor())).toEqual({ kind: 'key', key: 'own-key' });
  // Boreas has no key of its own, and the second call runs outside withCompany, so both fall back
  // to the key with scope 'tolvik' that came in Aurelia's answer.
  expect([setupClaudeKey(core.mcIdOf('boreas')), setupClaudeKey()]).toEqual(['wide-key', 'wide-key']);
  expect(loadConnectorSecrets(bankId)).toMatchObject({
    source: 'setup',
    environment: 'production',
    wise: { apiToken: 'w-1', profileId: 42 },
  });
  expect(readFileSync(join(core.userData, 'secrets', 'setup-keys.bin'), 'utf8')).not.toContain('own-key');

  await core.bridge.sessionSignOut();
  // Restarting once more shows that the sign-out removed the stored copies too.
  await core.restart();
  expect([setupClaudeKey(core.mcId), loadConnectorSecrets(bankId)]).toEqual([null, null]);
});

test('what is sealed to the person’s other device does not open here', async () => {
  const { core } = await startWith(WISE);
  const { network } = core.sandbox;
  const other = await startDevice(core);
  await other.bridge.vaultFocus((await signIn(other, core.sandbox)).mcId);
  await core.clock.settle();

  const own = deviceEncKey(DEMO_PEOPLE.manager.uid);
  const boxes = [...network.encKeys.byDevice.values()].map((publicKey) => sealTo(publicKey, { secret: 1 }));
  // The map keeps insertion order, so the first box is sealed to this device and the second to the
  // other one, whose box openSealed answers with null.
  expect(boxes.map((box) => own && openSealed(box, own))).toEqual([{ secret: 1 }, null]);
});

test('a colleague’s device gets the keys: its model key works, and it knows that the bank is held elsewhere', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { model, network } = core.sandbox;
  network.features.delete('ai_federation');
  // The sandbox model's own key is listed, not an invented one, because the invoice read below has
  // to succeed with it.
  network.setupKeys.of(DEMO_COMPANIES.aurelia.uid).push({ kind: 'claude', value: { api_key: model.apiKey } });
  await connectRevolut(core, core.mcId, addCompanyBusiness(core).business);
  const other = await startDevice(core);
  const { mcId } = await signIn(other, core.sandbox, 'operator');
  await other.bridge.vaultFocus(mcId);
  await core.clock.settle();

  const path = await sampleFile({ number: 'KM-7', total: 99.6 }, 'KM-7.pdf');
  const read = await core.clock.run(other.bridge.invoiceParse(mcId, path));
  expect(read).toMatchObject({ invoiceNumber: 'KM-7' });
  const { connections } = await other.bridge.bankEntityOverview(mcId);
  expect(connections.find(({ kind }) => kind === 'revolut')).toMatchObject({
    state: 'connected',
    lease: 'held-elsewhere',
  });
});

test('keys still arrive after signing in again on a device that was revoked', async () => {
  const { core, keys } = await startWith();
  for (const device of core.sandbox.network.devices.all) device.state = 'revoked';
  await core.bridge.companiesRefresh();
  await signIn(core, core.sandbox);

  // Listed only after the second sign-in. A box sealed to a key that this device no longer holds
  // would not open, and applied would be 0.
  keys.push({ kind: 'claude', value: { api_key: 'own-key' } });
  expect(await refreshSetupKeys(core.mcId, true)).toEqual({ applied: 1, error: null });
});

test('a key replaces what was typed before a refresh, never what was typed during it, and goes when unlisted', async () => {
  const { core, keys, bankId } = await startWith(WISE);
  // Same fingerprint, and the secrets still carry the set-up source, so the bank is skipped.
  expect(await refreshSetupKeys(core.mcId, true)).toMatchObject({ applied: 0 });

  // Not awaited, so that the typing falls inside the refresh. The refresh is already registered as
  // running when the call returns, and the bank's id finds it through their shared primary
  // company.
  const refresh = refreshSetupKeys(core.mcId, true);
  expect(keysBeingFetched(bankId)).toBe(true);
  saveConnectorSecrets(bankId, { kind: 'wise', wise: { apiToken: 'typed' } });
  expect(await refresh).toMatchObject({ applied: 0 });
  // Typed secrets win when their time is equal to or later than the refresh's start, so the clock
  // must move on before the set-up key may replace them.
  await core.clock.advance(1);
  expect(await refreshSetupKeys(core.mcId, true)).toMatchObject({ applied: 1 });

  // Emptied in place, since a new array would not reach the sandbox.
  keys.length = 0;
  await refreshSetupKeys(core.mcId, true);
  expect([loadConnectorSecrets(bankId), bankSetupInfo(bankId)]).toEqual([null, null]);
});

test('a Revolut token is handed back, and is kept only for the same client', async () => {
  const value = { client_id: 'c-1', private_key_pem: 'pem', issuer: 'example.com' };
  const { core, keys, bankId } = await startWith({ kind: 'revolut', connection_uid: CONNECTION, value });
  updateConnectorSecrets(bankId, ({ revolut }) =>
    Object.assign(record(revolut), { accessToken: 'a', refreshToken: 'r' }),
  );
  await handBackBankToken(bankId);
  expect(keys[0]?.value.refresh_token).toBe('r');
  expect(await refreshSetupKeys(core.mcId, true)).toMatchObject({ applied: 1 });
  expect(loadConnectorSecrets(bankId)?.revolut).toMatchObject({ accessToken: 'a', refreshToken: 'r' });

  // `value` never received the handed-back token, so this box has none. The new client id stops
  // the stored tokens from being carried over, and both end as null.
  keys[0] = { kind: 'revolut', connection_uid: CONNECTION, value: { ...value, client_id: 'c-2' } };
  await refreshSetupKeys(core.mcId, true);
  expect(loadConnectorSecrets(bankId)?.revolut).toMatchObject({ accessToken: null, refreshToken: null });
});

test('a Revolut consent that a takeover ended comes back with the keys', async () => {
  const value = { client_id: 'c-1', private_key_pem: 'pem', issuer: 'example.com', refresh_token: 'r' };
  const { core, bankId } = await startWith({ kind: 'revolut', connection_uid: CONNECTION, value });
  // The service's key and its fingerprint are unchanged, so only the missing refresh token makes
  // the refresh apply the box again.
  updateConnectorSecrets(bankId, ({ revolut }) => Object.assign(record(revolut), { refreshToken: null }));
  await core.clock.run(core.bridge.bankLeaseTakeover(bankId));
  expect(loadConnectorSecrets(bankId)?.revolut).toMatchObject({ refreshToken: 'r' });
});

test('a bank keeps its key when its box does not open here, and when its connection uid was retired', async () => {
  const { core, keys, bankId } = await startWith(WISE);
  const { byDevice } = core.sandbox.network.encKeys;
  const registered = [...byDevice];
  // Boxes are now sealed to keys that nobody here holds. The bank is still listed, which is enough
  // to keep its secrets.
  for (const [device] of registered) byDevice.set(device, newDeviceKey().publicKey);
  await refreshSetupKeys(core.mcId, true);
  expect(loadConnectorSecrets(bankId)).toMatchObject({ wise: { apiToken: 'w-1' } });

  for (const [device, key] of registered) byDevice.set(device, key);
  const kept = `bc_${'b'.repeat(24)}`;
  recordAlias(DEMO_COMPANIES.aurelia.uid, CONNECTION, kept, 'same bank');
  setConnectionUid(bankId, kept);
  // The entry under the old uid goes, but the new uid's entry names the same bank, so the secrets
  // are not dropped with it.
  keys[0] = { ...WISE, connection_uid: kept };
  await refreshSetupKeys(core.mcId, true);
  expect(loadConnectorSecrets(bankId)).toMatchObject({ wise: { apiToken: 'w-1' } });
});

test('a refusal pauses unforced refreshes for six hours', async () => {
  const { core } = await startWith();
  core.sandbox.failNext('GET /secrets', { status: 403, body: { message: 'No.' } });
  expect(await refreshSetupKeys(core.mcId, true)).toEqual({ applied: 0, error: 'HTTP 403 No.' });
  // Five hours is well past the usual 30 minutes, so only the longer hold after a 403 explains
  // `ran: false`.
  await core.clock.jump(5 * HOUR_MS);
  expect(await refreshSetupKeys(core.mcId)).toMatchObject({ ran: false });
  await core.clock.jump(HOUR_MS);
  expect(await refreshSetupKeys(core.mcId)).toEqual({ applied: 0, error: null });
});

test('an answer that arrives after the sign-out brings no key back', async () => {
  const { core } = await startWith({ kind: 'claude', value: { api_key: 'own-key' } });
  const refresh = refreshSetupKeys(core.mcId, true);
  core.host.machine.online = false;
  await core.bridge.sessionSignOut();
  // The refresh must finish before the check, as a late save would happen here. It compares the
  // person it started for with the one signed in now.
  await refresh;
  expect(setupClaudeKey(core.mcId)).toBeNull();
});
