/*
 * Drives a Wise connection through the app's bridge against a sandbox that plays Wise and the
 * network service, from typing a token to choosing a profile, reading accounts and cards, and
 * handing keys to a phone. Assertions look at three places: what the bridge answers, which
 * requests reached the sandbox, and what was stored. Time is simulated, so calls that wait on it
 * go through the clock's run, and work left in the background needs the clock advanced before its
 * results can be checked. Failures are queued in the sandbox just before the call that should meet
 * them.
 */
import sodium from 'libsodium-wrappers';
import { expect, test } from 'vitest';
import { refreshSetupKeys } from '#core/identity/provided-keys';
import { countStored } from '#core/ledger/transaction-lists';
import { loadWalletAccounts } from '#core/ledger/wallets';
import { sql } from '#core/store/db';
import { get } from '#core/store/managed-clients';
import { updateConnectorSecrets } from '#core/store/secret-files';
import { installBankHooks } from '#core/sync/bank-entries';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { now } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { parseJson, text } from '#shared/values';
import { addWiseConnection, registerScaKey, startWithWise, WISE_IBAN } from '#testing/fixtures/wise';
import { releaseBankConnection } from '../lease';
import { heldNetworkLeaseId, recordLeaseState } from '../lease/state';
import { ownershipRefused } from '../ownership/standing';
import { getCards, getFundingInstructions, getHolderIdentity } from '../router';

/** A connection without a token yet, and a token for the company's profile, a second one of its own and a stranger's. */
async function withThreeProfiles() {
  const { core, profile, euros } = await startWithWise();
  const { bridge, clock, sandbox } = core;
  // Gives the company's own profile one payment, the single row that later counts of stored
  // transactions expect.
  profile.addEntry(euros, { type: 'CARD', amount: -12, partner: 'Chandlery' });
  // Differs from the company's name in capitals only, and is still accepted as the company's own
  // further down.
  const second = sandbox.wise.addProfile(profile.state.name.toUpperCase());
  const stranger = sandbox.wise.addProfile('Quayside Holdings Ltd');
  stranger.addBalance({ currency: 'USD', value: 7 });
  // One token for three profiles, so that none can be picked without asking.
  const { secret } = sandbox.wise.addToken([profile, second, stranger]);
  const id = await addWiseConnection(bridge, core.mcId);

  async function choose(profileId: number) {
    const answer = await clock.run(bridge.bankUseProfile(id, String(profileId)));
    // Choosing sets off further work such as the first history read; the pause lets it finish
    // before a test looks at the lease or the ledger. A refused choice rejects on the line above
    // and skips it.
    await clock.advance(10 * SECOND_MS);
    return answer;
  }

  const ids = { own: profile.state.id, second: second.state.id, stranger: stranger.state.id };
  return { core, id, secret, choose, ids };
}

test('a chosen profile is admitted like any sign-in, and another only until payments are shared', async () => {
  const { core, id, secret, choose, ids } = await withThreeProfiles();
  const { bridge, clock } = core;
  await expect(choose(ids.own)).rejects.toThrow('Enter the Wise API token first.');
  // Both bad inputs must fail before the good token is entered, as the next status is expected to
  // be that of a first sign-in.
  await expect(bridge.bankConnectorConfigure(id, { apiToken: ' ' })).rejects.toThrow('token is required');
  await expect(bridge.bankConnectorConfigure(id, { apiToken: secret, scaPrivateKeyPem: 'x' })).rejects.toThrow('PEM');
  // The token works but no profile is chosen, which is a state of its own and not a failure.
  const unchosen = { connected: false, needsProfileChoice: true };
  expect(await clock.run(bridge.bankConnectorConfigure(id, { apiToken: secret }))).toMatchObject(unchosen);
  await expect(choose(7)).rejects.toThrow('That profile is not on this Wise token.');
  // A profile of another company is reported in the answer instead of thrown, and the connection
  // falls back to having no profile.
  expect(await choose(ids.stranger)).toMatchObject({ status: unchosen, refusal: { kind: 'mismatch' } });
  // The refused choice leaves neither a lease nor stored accounts behind.
  expect([heldNetworkLeaseId(id), loadWalletAccounts(id)]).toEqual([null, null]);

  expect(await choose(ids.own)).toMatchObject({ status: { connected: true, publicId: String(ids.own) }, cleared: 0 });
  // Now the lease is held, the one card payment is stored and ownership is not in doubt.
  expect([heldNetworkLeaseId(id), countStored(id), ownershipRefused(id)]).toEqual([expect.any(String), 1, false]);
  expect(loadWalletAccounts(id)).toHaveLength(1);
  const profiles = await clock.run(bridge.bankProfiles(id));
  expect(profiles.map(({ current }) => current)).toEqual([true, false, false]);

  // Colleagues have its payment too, and would count it beside those of the other profile.
  const refusal = expect.stringMatching(/^This account holds the payments of .+ as a bank of its own instead\.$/);
  expect(profiles.map((profile) => profile.refusal)).toEqual([null, refusal, refusal]);
  // Unlike the mismatch above, stored payments make the choice throw.
  await expect(choose(ids.second)).rejects.toThrow('as a bank of its own');
  expect([countStored(id), (await bridge.bankConnectorStatus(id)).publicId]).toEqual([1, String(ids.own)]);
  // Emptying the ledger directly removes the sole obstacle, so the same choice succeeds on the
  // next line.
  sql('DELETE FROM bank_transactions').run();
  expect(await choose(ids.second)).toMatchObject({ status: { publicId: String(ids.second) }, cleared: 0 });
  // The account of the former profile must be gone; the second profile was given no balance, so
  // nothing replaces it.
  expect(loadWalletAccounts(id)).toEqual([]);
});

test('a new token for the same profile keeps the ledger, with what people have said of it', async () => {
  const { core, id, secret, choose, ids } = await withThreeProfiles();
  const { bridge, clock } = core;
  await clock.run(bridge.bankConnectorConfigure(id, { apiToken: secret }));
  await choose(ids.own);

  const [row] = (await bridge.bankStoredTransactions(id, {})).transfers;
  // A category is set by a person and cannot be read again from Wise, which makes it the proof
  // that the row itself survived.
  await bridge.bankSetCategory(id, row?.id ?? '', 'Insurance');
  await clock.run(bridge.bankDisconnectConnection(id));
  await clock.run(bridge.bankConnectorConfigure(id, { apiToken: secret }));
  // A cleared count of 0 says that no stored row was dropped on the way back to the same profile.
  expect(await choose(ids.own)).toMatchObject({ status: { connected: true }, cleared: 0 });
  expect((await bridge.bankStoredTransactions(id, {})).transfers).toMatchObject([{ category: 'Insurance' }]);
});

test('a switch to a stranger’s profile, or one that cannot be checked, changes nothing', async () => {
  const { core, id, secret, choose, ids } = await withThreeProfiles();
  const { bridge, clock, sandbox } = core;
  await clock.run(bridge.bankConnectorConfigure(id, { apiToken: secret }));
  await choose(ids.own);
  // Without this the stored payment would refuse the switch first, and the ownership check would
  // not be what is tested.
  sql('DELETE FROM bank_transactions').run();
  const accounts = await clock.run(bridge.bankAccounts(id));
  const unchanged = { status: { connected: true, publicId: String(ids.own) }, cleared: 0 };

  expect(await choose(ids.stranger)).toMatchObject({ ...unchanged, refusal: { kind: 'mismatch' } });
  // The check itself fails this time. That is told apart from a mismatch, but it leaves the old
  // profile in place just the same.
  sandbox.failNext('/check', { status: 503 });
  expect(await choose(ids.stranger)).toMatchObject({ ...unchanged, refusal: { kind: 'unreachable' } });

  expect([heldNetworkLeaseId(id), countStored(id), ownershipRefused(id)]).toEqual([expect.any(String), 0, false]);
  // With Wise failing, the accounts have to come from what was stored, which shows that the two
  // refused switches did not wipe them.
  sandbox.failNext('/balances', { status: 503 });
  expect(await clock.run(bridge.bankAccounts(id))).toMatchObject(accounts.map(({ number }) => ({ number })));
});

test('a history read that a switch overtakes stores nothing', async () => {
  const { core, id, secret, choose, ids } = await withThreeProfiles();
  const { bridge, clock } = core;
  await clock.run(bridge.bankConnectorConfigure(id, { apiToken: secret }));
  await choose(ids.own);
  // Stored payments would block the switch that this test depends on.
  sql('DELETE FROM bank_transactions').run();
  // Deliberately not awaited: the read has to be under way when the profile changes. Attaching the
  // expectation at once also keeps the rejection from going unhandled.
  const overtaken = expect(bridge.bankSyncHistory(id)).rejects.toThrow('profile changed during the read');
  await choose(ids.second);
  await overtaken;
  expect(countStored(id)).toBe(0);
});

test('after a rejected token nothing leaves until a token is typed again', async () => {
  const { core, profile, secret, connect } = await startWithWise();
  const { bridge, clock, sandbox } = core;
  const id = await connect();
  // Makes the connection look set up by the network service, with payments approved in the bank's
  // app, so that the typed token below can be seen to change both.
  updateConnectorSecrets(id, (secrets) => Object.assign(secrets, { source: 'setup', paymentsMode: 'bank_app' }));
  sandbox.wise.tokens.delete(secret);
  // The first ping does reach Wise and learns of the rejection; requests are counted from after
  // it.
  expect(await clock.run(bridge.bankPingSession(id))).toBe(false);
  const sent = sandbox.requests('/profiles').length;
  expect(await clock.run(bridge.bankPingSession(id))).toBe(false);
  // Fails on the device, with an error that tells the person what to do, as the unchanged request
  // count confirms.
  await expect(clock.run(getCards(id))).rejects.toThrow('reconnect with a new token');
  expect(sandbox.requests('/profiles')).toHaveLength(sent);
  // The profile is still known, so a rejected token must not be shown as a missing choice.
  expect(await bridge.bankConnectorStatus(id)).toMatchObject({ connected: false, needsProfileChoice: false });

  const apiToken = sandbox.wise.addToken([profile]).secret;
  const status = await clock.run(bridge.bankConnectorConfigure(id, { apiToken }));
  // The SCA key was not typed again and is still there. The token has a single profile, so no
  // choice is needed either.
  expect(status).toMatchObject({ connected: true, hasScaKey: true, setupByTolvik: false });
  expect(await bridge.bankCapabilities(id)).toMatchObject({ paymentAuth: 'api' });
  expect(core.logText()).not.toContain(apiToken);

  // The wait Wise asks for is kept between 5 and 60 seconds: 0 becomes 5, and 120 becomes 60.
  for (const [retryAfter, seconds] of Object.entries({ 0: 5, 120: 60 })) {
    await clock.advance(SECOND_MS);
    sandbox.failNext('GET /v2/profiles', { status: 429, headers: { 'Retry-After': retryAfter } });
    const start = now();
    // The time is taken the moment the answer arrives, since the clock may run on before control
    // returns here.
    const answeredAt = await clock.run(bridge.bankProfiles(id).then(now));
    expect(answeredAt - start).toBe(seconds * SECOND_MS);
  }
});

test('a token from the network service takes the place of a rejected one', async () => {
  const { core, profile, secret, connect } = await startWithWise();
  const { bridge, clock, sandbox } = core;
  const id = await connect();
  sandbox.wise.tokens.delete(secret);
  // The rejection has to be noticed first, or the later success would not show that a new token
  // lifts it.
  expect(await clock.run(bridge.bankPingSession(id))).toBe(false);

  // The profile comes with the token, so nobody has to choose one on this path.
  const value = { api_token: sandbox.wise.addToken([profile]).secret, profile_id: profile.state.id };
  const connection_uid = get(id)?.connection_uid ?? '';
  sandbox.network.setupKeys.of(DEMO_COMPANIES.aurelia.uid).push({ kind: 'wise', connection_uid, value });
  await clock.advance(SECOND_MS);
  expect(await refreshSetupKeys(core.mcId, true)).toMatchObject({ applied: 1 });
  expect(await clock.run(bridge.bankPingSession(id))).toBe(true);
  expect(await bridge.bankConnectorStatus(id)).toMatchObject({ connected: true, setupByTolvik: true });
});

test('colleagues hear of a bank that keys from the network service connected, also of what was read before', async () => {
  const { core, profile, euros, secret } = await startWithWise();
  const { bridge, clock, mcId, sandbox } = core;
  installBankHooks();
  // The payment exists before the keys arrive, so it belongs to what was read before colleagues
  // were told.
  profile.addEntry(euros, { type: 'CARD', amount: -12, partner: 'Chandlery' });
  const id = await addWiseConnection(bridge, mcId);
  const connection_uid = get(id)?.connection_uid ?? '';
  const value = { api_token: secret, profile_id: profile.state.id };
  sandbox.network.setupKeys.of(DEMO_COMPANIES.aurelia.uid).push({ kind: 'wise', connection_uid, value });
  expect(await refreshSetupKeys(mcId, true)).toMatchObject({ applied: 1 });
  await clock.run(bridge.bankAccounts(id));
  await clock.run(bridge.bankSyncHistory(id));

  const { connections } = await clock.run(bridge.bankEntityOverview(mcId));
  // The overview is asked for by the company's own id, so the bank has to be found among its
  // connections.
  expect(connections.find((bank) => bank.mcId === id)).toMatchObject({ state: 'connected', lease: 'held' });
  await clock.advance(10 * SECOND_MS);
  const queued = sql<string>(
    "SELECT type FROM entries_outbox WHERE body ->> 'connection_uid' = ? ORDER BY type",
  ).pluck();
  // One entry each for the account, the bank and the payment. The order is alphabetical from the
  // query and says nothing about the order of sending.
  expect(queued.all(connection_uid)).toEqual(['account', 'bank', 'txn']);
});

test('a bank with keys here is taken up soon after the colleague who held it has disconnected', async () => {
  const { core, connect } = await startWithWise();
  const { bridge, clock } = core;
  const id = await connect();
  await releaseBankConnection(id);
  // Stands in for a colleague's device holding the lease, which this device has just given up.
  recordLeaseState(id, { status: 'held-elsewhere', safeguard: 'network' });
  await clock.run(bridge.bankEntityOverview(id));
  // An overview right after that must not take the lease.
  expect(heldNetworkLeaseId(id)).toBeNull();
  await clock.advance(15 * MINUTE_MS);
  await clock.run(bridge.bankEntityOverview(id));
  // The overview returns before the lease is taken, so the background work has to finish first.
  await clock.settle();
  expect(heldNetworkLeaseId(id)).not.toBeNull();
});

test('balances become accounts, and cards that may not be read are asked for once', async () => {
  const { core, profile, connect } = await startWithWise();
  const { bridge, clock, sandbox } = core;
  const jar = profile.addBalance({ currency: 'EUR', value: 50, name: 'Refit' });
  // Hidden in Wise, so it must not appear among the accounts below.
  profile.addBalance({ currency: 'USD', value: 1, visible: false });
  const id = await connect();
  expect(await clock.run(bridge.bankAccounts(id))).toMatchObject([
    { number: WISE_IBAN, name: 'EUR balance', amount: 10_000, master: true },
    { number: `WISE-${jar.id}`, name: 'Refit (EUR jar)', master: false },
  ]);
  // The account is asked for with spaces and a currency suffix, and still has to match the plain
  // IBAN.
  expect(await clock.run(getFundingInstructions(id, 'BE68 5390 0754 7034 - EUR'))).toMatchObject([
    {
      iban: WISE_IBAN,
      bic: 'TRWIBEB1XXX',
      bankName: 'Wise',
      bankAddress: 'Rue du Port 1, Brussels',
      bankCountry: 'BE',
    },
  ]);
  expect(await clock.run(getHolderIdentity(id))).toMatchObject({ companyName: profile.state.name });

  sandbox.failNext('/cards', { status: 401 });
  // The second call answers from the remembered refusal, which the single request on the next line
  // proves.
  expect([await clock.run(getCards(id)), await clock.run(getCards(id))]).toEqual([[], []]);
  expect(sandbox.requests('/spend/')).toHaveLength(1);
  // A 401 on the cards alone leaves the connection connected; the reason shows up in the detail
  // line.
  expect(await bridge.bankConnectorStatus(id)).toMatchObject({
    connected: true,
    detail: expect.stringMatching(/SCA key on file · Wise: statements read · cards: this API token may not read them$/),
  });
  profile.addCard('Jonas Lindqvist', '2958');
  // An empty input changes no credential but resets what was read, so the cards are asked for
  // again.
  await clock.run(bridge.bankConnectorConfigure(id, {}));
  expect(await clock.run(getCards(id))).toMatchObject([{ shortNumber: '2958', expiry: '04/31', cardTypeId: 2 }]);
});

test('the grant for a phone holds the token, the key and the profile', async () => {
  // The library loads asynchronously, and its functions cannot be used before this resolves.
  await sodium.ready;
  const { core, profile, secret, token, connect } = await startWithWise();
  const { bridge, clock, sandbox } = core;
  const id = await connect({ sca: false });
  // Trimmed because the grant is compared with this exact text at the end.
  const scaPrivateKeyPem = registerScaKey(token).trim();
  await clock.run(bridge.bankConnectorConfigure(id, { scaPrivateKeyPem }));
  // The phone's key pair: the public half goes into the request, the private half stays in the
  // test to open the answer.
  const { publicKey, privateKey } = sodium.crypto_box_keypair();
  const ask = sandbox.network.bankAccess.ask({
    person_uid: DEMO_PEOPLE.manager.uid,
    company_uid: DEMO_COMPANIES.aurelia.uid,
    connection_uid: get(id)?.connection_uid ?? '',
    kind: 'wise',
    seal_pubkey: Buffer.from(publicKey).toString('base64url'),
  });
  // The waiting request has to be picked up before it can be answered by its id.
  await bridge.bankAccessWatch(true);
  await clock.advance(10 * SECOND_MS);

  expect(await bridge.bankAccessSend(ask.grant_id)).toEqual({ ok: true });
  const opened = sodium.crypto_box_seal_open(Buffer.from(text(ask.grant?.sealed), 'base64url'), publicKey, privateKey);
  expect(parseJson(Buffer.from(opened).toString())).toMatchObject({
    kind: 'wise',
    env: 'production',
    api_token: secret,
    sca_private_key_pem: scaPrivateKeyPem,
    profile_id: profile.state.id,
  });
  // The token may travel only inside the sealed part, so it must not be readable anywhere in the
  // request or its grant.
  expect(JSON.stringify(ask)).not.toContain(secret);
});
