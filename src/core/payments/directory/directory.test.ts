/*
 * Runs publication and lookup of receiving accounts against a simulated service and simulated
 * banks. Most tests go through the bridge as the windows do: they publish, read the status, then
 * resolve the uid and compare the accounts that come back. The last two call the modules directly,
 * for the older passphrase keys and for the sealed entry. Together they cover a signed-in person,
 * a role without the right, a company that changed banks, and a passphrase that changed.
 */
import { expect, test } from 'vitest';
import { saveWalletAccounts } from '#core/ledger/wallets';
import { jsonSetting } from '#core/store/settings';
import { startOfflineCore } from '#testing/core';
import { connectBank } from '#testing/fixtures/bank';
import { walletAccount } from '#testing/fixtures/bank-records';
import { EUR_ACCOUNT, USD_ACCOUNT } from '#testing/fixtures/portal';
import { addCompanyBusiness, connectRevolut, REVOLUT_IBAN } from '#testing/fixtures/revolut';
import { addBank, COMPANY_UID } from '#testing/fixtures/store';
import { startWithOlderKeys } from '#testing/older-keys';
import { startSignedIn } from '#testing/sign-in';
import { AURELIA, HOLDING } from '#testing/sync-log';
import { publishPayDirectory } from '.';
import { openOwnEntry, sealOwnEntry } from './own-entry';

const IBAN = 'MT84MALT011000012345MTLCAST001S';
const NEW_IBAN = 'DE02120300000000202051';

test('what a company publishes, another finds by its uid', async () => {
  const core = await startSignedIn({ companies: ['aurelia', 'boreas'] });
  // Both wallets have the same IBAN, one in lower case with spaces, so the directory must end up
  // with a single account. The EUR wallet comes first and gives it its currency and label.
  const accounts = [
    { ...EUR_ACCOUNT, iban: 'mt84 malt 0110 0001 2345 mtlc ast0 01s' },
    { ...USD_ACCOUNT, iban: IBAN },
  ];
  const { id, holder } = await connectBank(core, { accounts });
  const publish = () => core.clock.run(core.bridge.payDirectoryPublish(id));
  const resolve = (uid: string) => core.bridge.payDirectoryResolve(core.mcIdOf('boreas'), uid);
  // Three ways of not being found: 'nobody' is no UUID, so `external` is not even set; HOLDING is
  // none of this Mac's companies; AURELIA is one, but has published nothing yet.
  expect(await resolve('nobody')).toEqual({ found: false });
  expect(await resolve(HOLDING)).toEqual({ found: false, external: true });
  expect(await resolve(AURELIA)).toEqual({ found: false, external: false });

  // Status 0 stands for no answer and reads as "offline" in the refusal. The publication time is
  // set only after a 200, so the status must still say unpublished.
  core.sandbox.failNext('POST /directory', { status: 0 });
  expect(await publish()).toEqual({ ok: false, error: expect.stringContaining('receiving details (offline)') });
  expect(await core.bridge.payDirectoryStatus(id)).toMatchObject({ published: false, canPublish: true });

  expect(await publish()).toEqual({ ok: true });
  expect(await core.bridge.payDirectoryStatus(id)).toMatchObject({ published: true });
  // The uid is trimmed but keeps its case in the answer, while the lookup finds the entry in
  // either case.
  expect(await resolve(` ${AURELIA.toUpperCase()} `)).toMatchObject({
    found: true,
    source: 'directory',
    holderName: 'Aurelia Yachting Ltd',
    tolvikUid: AURELIA.toUpperCase(),
    accounts: [{ iban: IBAN, currency: 'EUR', label: EUR_ACCOUNT.name }],
  });

  // The IBAN changes at the bank alone, so the second publication shows that accounts are read
  // afresh and replace the earlier entry.
  for (const account of holder.state.accounts) account.iban = NEW_IBAN;
  expect(await publish()).toEqual({ ok: true });
  expect(await resolve(AURELIA)).toMatchObject({ accounts: [{ iban: NEW_IBAN }] });
  await core.clock.run(core.bridge.bankLogout(id));
  expect(await publish(), 'it may have changed again').toMatchObject({ ok: false });
});

test('a company that has left its first bank publishes the accounts of the next', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { bridge, clock, mcId } = core;
  // The second bank has to be connected before the first is left, since publishing for `mcId` then
  // passes to the company's remaining banks. The status is still read under `mcId`.
  await connectRevolut(core, mcId, addCompanyBusiness(core).business);
  expect(await bridge.bankDisconnectConnection(mcId)).toEqual({ ok: true });
  expect(await clock.run(bridge.payDirectoryPublish(mcId))).toEqual({ ok: true });
  expect(await bridge.payDirectoryStatus(mcId)).toMatchObject({ published: true });
  expect(await bridge.payDirectoryResolve(mcId, AURELIA)).toMatchObject({ accounts: [{ iban: REVOLUT_IBAN }] });
});

test('a role that does not hold the bank does not publish', async () => {
  const { bridge, mcId } = await startSignedIn({ as: 'captain', companies: ['aurelia'] });
  expect(await bridge.payDirectoryStatus(mcId)).toMatchObject({ canPublish: false });
  expect(await bridge.payDirectoryPublish(mcId)).toEqual({
    ok: false,
    error: 'Your role does not publish this company’s receiving details.',
  });
});

test('with older keys the entry moves to a new passphrase, signed over by the one before', async () => {
  const { mcId, sandbox } = await startWithOlderKeys();
  // A claim sends no accounts, so no bank is needed here. The first call gives no passphrase and
  // relies on the one already stored; the second replaces it, and the owner's key must change with
  // it.
  const claim = (passphrase?: string) => publishPayDirectory(mcId, passphrase, { claimOnly: true });
  const holder = () => sandbox.network.companyKeys.owners.get(COMPANY_UID);
  expect(await claim()).toEqual({ ok: true, locator: expect.any(String) });
  const first = holder();
  expect(await claim('another light')).toEqual({ ok: true, locator: expect.any(String) });
  expect(holder()).not.toEqual(first);
});

test('the sealed entry adds the other banks’ accounts, and opens with the uid in either case', async () => {
  await startOfflineCore();
  const [first, second] = [addBank(), addBank('Second')];
  const funding = [{ iban: IBAN }, { iban: 'de89 3704 0044 0532 0130 00', currency: 'EUR' }];
  saveWalletAccounts(second, [walletAccount({ number: '1' })]);
  // Only wallet 1 of the second bank was saved above, so the funding of wallet 2 must stay out.
  // Wallet 1 repeats the first bank's IBAN, which may appear once, leaving two accounts in the
  // opened entry.
  jsonSetting(`lanternwick_funding:${second}`).set({ 1: funding, 2: [{ iban: 'NL91ABNA0417164300' }] });
  const sealed = sealOwnEntry(first, COMPANY_UID, { holderName: 'Aurora', accounts: [{ iban: IBAN }] });
  expect(openOwnEntry(COMPANY_UID.toUpperCase(), sealed)).toMatchObject({
    holderName: 'Aurora',
    accounts: [{ iban: IBAN }, { iban: 'DE89370400440532013000', currency: 'EUR' }],
  });
});
