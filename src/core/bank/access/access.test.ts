/*
 * These tests drive the app's bridge against a sandbox network, with a test clock and scripted
 * Touch ID answers. The first two cover a phone asking for bank access: how the ask is listed,
 * sealed and sent, and how polling slows, stops and resumes. The next four add a bank before its
 * company is known, then discard it, attach it, or merge it with a connection that exists already.
 * The last moves a stored login to the network service. Bank rows, grants and requests are checked
 * directly, not just the replies.
 */
import sodium from 'libsodium-wrappers';
import { expect, test } from 'vitest';
import { getBankCredentials, setBankCredentials } from '#core/store/bank-credentials';
import { get } from '#core/store/managed-clients';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { HOUR_MS, SECOND_MS } from '#shared/days';
import { parseJson, text } from '#shared/values';
import { startDevice } from '#testing/device';
import { addCompanyHolder, connectBank, signInToBank } from '#testing/fixtures/bank';
import { EUR_ACCOUNT, portalRows } from '#testing/fixtures/portal';
import { addCompanyBusiness, connectRevolut } from '#testing/fixtures/revolut';
import { sampleFile } from '#testing/fixtures/sample-files';
import { column } from '#testing/fixtures/store';
import { type SignedInCore, signIn, startSignedIn } from '#testing/sign-in';
import { pendingAdd } from './pending-add';

/**
 * Puts an ask straight into the sandbox network, as if from the manager's phone. The tests keep
 * the returned object, because its grant and state change as the app answers.
 */
function askFromPhone(core: SignedInCore, id: number, kind: 'revolut' | 'wise', publicKey: Uint8Array) {
  return core.sandbox.network.bankAccess.ask({
    person_uid: DEMO_PEOPLE.manager.uid,
    company_uid: DEMO_COMPANIES.aurelia.uid,
    connection_uid: get(id)?.connection_uid ?? '',
    kind,
    seal_pubkey: Buffer.from(publicKey).toString('base64url'),
  });
}

test('a phone’s ask appears within ten seconds, and libsodium opens the grant', async () => {
  await sodium.ready;
  const core = await startSignedIn({ as: 'manager' });
  const { bridge, host } = core;
  const { business } = addCompanyBusiness(core);
  const id = await connectRevolut(core, core.mcId, business);
  await bridge.bankAccessWatch(true);
  await core.clock.settle();

  const { publicKey, privateKey } = sodium.crypto_box_keypair();
  const ask = askFromPhone(core, id, 'revolut', publicKey);
  const unheld = askFromPhone(core, id, 'wise', publicKey);
  // Drops one byte, leaving 31 of the 32 that a libsodium box key has. The ask is still listed as
  // one that can be sent, and the key is refused at sending.
  const badKey = askFromPhone(core, id, 'revolut', publicKey.subarray(1));
  await core.clock.advance(10 * SECOND_MS);
  const listed = [
    { company: DEMO_COMPANIES.aurelia.name, canSend: true },
    { canSend: false, why: 'This Mac doesn’t hold that Wise connection.' },
    { canSend: true },
  ];
  // One event with one argument, the list of all three asks in the order they were made.
  expect(core.events('bankAccessChanged')).toMatchObject([[listed]]);
  await core.clock.advance(10 * SECOND_MS);
  // A further ten seconds bring no second event, because the list hasn't changed.
  expect(core.events('bankAccessChanged')).toHaveLength(1);

  expect(await bridge.bankAccessSend(badKey.grant_id)).toMatchObject({ error: expect.stringContaining('request key') });
  host.machine.hasTouchId = true;
  // Answers are used in order: the first send is declined and the second approved. The declined
  // one must leave the ask open, or the retry couldn't succeed.
  host.answers.touchId.push(false, true);
  expect(await bridge.bankAccessSend(ask.grant_id)).toEqual({ ok: false, cancelled: true, error: 'Not sent.' });
  expect(await bridge.bankAccessSend(ask.grant_id)).toEqual({ ok: true });
  // Opening the sealed box takes the phone's private key, which the app was never given, so this
  // shows that the grant was sealed to the right public key.
  const opened = sodium.crypto_box_seal_open(Buffer.from(text(ask.grant?.sealed), 'base64url'), publicKey, privateKey);
  expect(parseJson(Buffer.from(opened).toString())).toMatchObject({
    grant_id: ask.grant_id,
    refresh_token: business.state.clients[0]?.refreshToken,
    private_key_pem: expect.stringContaining('PRIVATE KEY'),
  });
  // A grant can be sent once; a second try is told that it has expired.
  expect(await bridge.bankAccessSend(ask.grant_id)).toMatchObject({ error: expect.stringContaining('expired') });

  expect(await bridge.bankAccessDecline(unheld.grant_id)).toEqual({ ok: true });
  expect(unheld.state).toBe('cancelled');
  expect(await bridge.bankAccessWatch(false)).toEqual([]);
});

test('failed polls slow down, and a refusal stops them until Banking opens again', async () => {
  const { bridge, clock, host, sandbox } = await startSignedIn();
  const pollsAfter = async (ms: number) => {
    await clock.advance(ms);
    return sandbox.requests('GET /bank-access').length;
  };
  sandbox.failNext('GET /bank-access', { status: 500, times: 3 });
  await bridge.bankAccessWatch(true);
  // At an even ten seconds there would have been 14 polls by now, from 0 to 130 seconds. Three
  // failures have stretched the gaps so that the fourth falls due at 140.
  expect(await pollsAfter(139 * SECOND_MS)).toBe(3);
  expect(await pollsAfter(SECOND_MS)).toBe(4);
  sandbox.failNext('GET /bank-access', { status: 403 });
  // The fourth poll succeeded, so the gap is back to ten seconds. This fifth one is refused, and
  // the hour that follows adds none.
  expect(await pollsAfter(10 * SECOND_MS)).toBe(5);
  expect(await pollsAfter(HOUR_MS)).toBe(5);
  // As after a reload, the window says a second time that it watches. One goodbye is enough.
  await bridge.bankAccessWatch(true);
  // Opening again polls at once and once more after ten seconds, taking 5 to 7. Had the second
  // watch started a timer of its own, the count would be higher.
  expect(await pollsAfter(10 * SECOND_MS)).toBe(7);
  await bridge.bankAccessWatch(false);
  expect(await pollsAfter(HOUR_MS)).toBe(7);

  await bridge.bankAccessWatch(true);
  expect(await pollsAfter(0)).toBe(8);
  // Closing the window ends the polling without a goodbye, so the count stays at 8.
  host.windows.pages()[0]?.close();
  expect(await pollsAfter(HOUR_MS)).toBe(8);
});

test('a bank added first joins the company that its holder matches, or leaves nothing', async () => {
  const core = await startSignedIn();
  const { bridge } = core;
  const { uid, name } = DEMO_COMPANIES.aurelia;
  // Throws with the app's own message, so that a failed adding shows up here and not as a puzzling
  // id further on.
  async function addFirst(): Promise<number> {
    const added = await bridge.bankAddFirst('tolvik', core.mcId);
    if (!added.ok) throw new Error(added.error);
    return added.managedClientId;
  }
  expect(await bridge.bankAddFirst('wise', null)).toMatchObject({ ok: false });

  const unwanted = await addFirst();
  expect(await bridge.bankAddDiscard(unwanted)).toEqual({ ok: true });
  expect([get(unwanted), pendingAdd(unwanted)]).toEqual([null, null]);

  // The holder's company name equals that of the demo company, which is why the offer below both
  // hints at it and preselects it.
  const { id, holder } = await addCompanyHolder(core, { id: await addFirst(), profile: { companyName: name } });
  await signInToBank(core, core, id, holder);
  expect(await bridge.bankIdentifyOffer(id)).toMatchObject({ pending: true, hint: uid, preselect: uid });
  expect(await bridge.bankIdentifyAttach(id, uid)).toMatchObject({ ok: true });
  expect(pendingAdd(id)).toBeNull();
  // Once attached, the bank is no longer pending, and discarding must refuse to remove it.
  expect(await bridge.bankAddDiscard(id)).toEqual({ ok: false });
});

test('what a quit leaves of an adding is gone after the next launch, unless somebody has worked in it', async () => {
  const core = await startSignedIn({ jobs: true, companies: ['aurelia'] });
  const { clock, mcId } = core;
  const banks = async () => (await core.bridge.listManagedClients()).map(({ id }) => id);
  const addFirst = async () => {
    const added = await core.bridge.bankAddFirst('tolvik', mcId);
    return added.ok ? added.managedClientId : -1;
  };
  // Nothing is done with this first bank, so it should vanish at the restart. The second gets an
  // invoice and has to stay.
  await addFirst();
  const used = await addFirst();
  await clock.run(core.bridge.invoiceParse(used, await sampleFile({ total: 120 })));
  await core.restart();
  expect(await banks()).toEqual([mcId, used]);
});

test('a bank that its company has already is signed in to there, and counts once', async () => {
  const core = await startSignedIn();
  const { bridge, clock } = core;
  const { uid, name } = DEMO_COMPANIES.aurelia;
  const accounts = [{ ...EUR_ACCOUNT, iban: 'GB82WEST12345698765432' }];
  const { id, holder } = await connectBank(core, { accounts, rows: portalRows(3) });
  // Signed out first, so that finding it logged in at the end shows that the new sign-in was
  // carried over to it.
  await clock.run(bridge.bankLogout(id));
  const added = await bridge.bankAddFirst('tolvik', id);
  if (!added.ok) throw new Error(added.error);
  // The same holder signs in to the newly added bank, so both connections lead to one account.
  await signInToBank(core, core, added.managedClientId, holder);
  holder.addRows(portalRows(2));

  expect(await clock.run(bridge.bankIdentifyAttach(added.managedClientId, uid))).toEqual({ ok: true, name });
  await clock.advance(10 * SECOND_MS);
  expect(get(added.managedClientId)).toBeNull();
  expect(await bridge.bankIsLoggedIn(id)).toBe(true);
  // The balance equals one account's amount; counting the bank twice would double it.
  expect(await bridge.bankEntityOverview(id)).toMatchObject({ totals: { EUR: EUR_ACCOUNT.amount } });
  // Three rows from the first connection and two added later make five, all under the old id.
  expect(column('SELECT managed_client_id FROM bank_transactions')).toEqual(Array(5).fill(id));
});

test('a bank that a colleague’s computer holds is added once it was taken over', async () => {
  const core = await startSignedIn();
  const { bridge, clock } = core;
  const { uid, name } = DEMO_COMPANIES.aurelia;
  const { id, holder } = await connectBank(core, { accounts: [{ ...EUR_ACCOUNT, iban: 'GB82WEST12345698765432' }] });
  await clock.run(bridge.bankLogout(id));
  const device = await startDevice(core);
  const colleague = await signIn(device, core.sandbox, 'operator');
  // The colleague's computer now holds the bank, which is what makes the first attach below fail.
  await device.bridge.bankLeaseTakeover(colleague.mcId);

  const added = await bridge.bankAddFirst('tolvik', id);
  if (!added.ok) throw new Error(added.error);
  await signInToBank(core, core, added.managedClientId, holder);
  // Kept as a function because it runs twice: refused while the other computer holds the bank,
  // then accepted. The refusal must leave the added bank in place for the second try.
  const attach = () => clock.run(bridge.bankIdentifyAttach(added.managedClientId, uid));
  expect(await attach()).toEqual({ ok: false, heldAt: id, error: expect.stringContaining('Take it over') });
  expect(await bridge.bankLeaseTakeover(id)).toMatchObject({ ok: true });
  expect(await attach()).toEqual({ ok: true, name });
});

test('a login leaves this Mac only when the network service has it', async () => {
  const core = await startSignedIn();
  const { bridge, host } = core;
  const { id } = await connectBank(core);
  const login = { username: 'aurelia', password: 'spring tide' };
  setBankCredentials(id, login);
  expect(await bridge.bankCredsMoveOffer(id)).toEqual({ offer: true, username: 'aurelia' });

  host.machine.hasTouchId = true;
  // One answer for each move: the first is declined, the second approved but fails at the network,
  // and the third goes through.
  host.answers.touchId.push(false, true, true);
  expect(await bridge.bankCredsMove(id)).toMatchObject({ cancelled: true });
  core.sandbox.failNext('PUT /login');
  expect(await bridge.bankCredsMove(id)).toMatchObject({ ok: false });
  // After a cancelled and a failed move the login is still here in full. It is gone only after the
  // move that succeeds.
  expect(getBankCredentials(id)).toEqual(login);
  expect(await bridge.bankCredsMove(id)).toEqual({ ok: true });
  expect(getBankCredentials(id)).toBeNull();
});
