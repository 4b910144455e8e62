/*
 * Runs the core against a simulated service and checks how a sign-in begins, how its token is
 * renewed and how it ends. A test usually starts signed in, arranges a failure, a refusal or a
 * held answer in the sandbox, and then compares what the bridge says with the stored session, the
 * database and the files on disk. Failures are queued before the call that is to meet them, and a
 * held request is awaited on arrival before the next step, because the order of events is what
 * these tests are about. Time comes from the test clock, so waits of a day or a year cost nothing.
 */
import fs, { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { putResult } from '#core/ai/results';
import { backgroundIdle } from '#core/base/background';
import { userDataPath, writeFileAtomic } from '#core/base/files';
import { log } from '#core/base/log';
import { temporaryPath } from '#core/base/temporary-files';
import { mayRead } from '#core/identity/access';
import { identityPath } from '#core/identity/sealed-files';
import { loadSession, sessionActive } from '#core/identity/session-store';
import { rememberMerchantCategory } from '#core/ledger/categorize/merchants';
import { runPass } from '#core/ledger/counterparties/resolve';
import { newestSafetyCopies, rowsInCopy } from '#core/ledger/repairs/safety-copies';
import { upsertTransactions } from '#core/ledger/transactions';
import { tellLost } from '#core/sharing/lost-changes';
import { writeBackup } from '#core/store/backups';
import { hasBankCredentials, setBankCredentials } from '#core/store/bank-credentials';
import { db, sql } from '#core/store/db';
import { clientFolder, list } from '#core/store/managed-clients';
import { loadConnectorSecrets, saveConnectorSecrets } from '#core/store/secret-files';
import { textSetting } from '#core/store/settings';
import { DEMO_COMPANIES, DEMO_PEOPLE, seedPeople } from '#sandbox/demo/people';
import { now } from '#shared/clock';
import { range } from '#shared/collections';
import { DAY_MS, HOUR_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import { startCore } from '#testing/core';
import { startDevice } from '#testing/device';
import { connectBank } from '#testing/fixtures/bank';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { pay } from '#testing/fixtures/payments';
import { MATE } from '#testing/fixtures/payroll';
import { addCompanyBusiness, connectRevolut } from '#testing/fixtures/revolut';
import { column, insertRow } from '#testing/fixtures/store';
import { signIn, startSignedIn } from '#testing/sign-in';
import { onSessionProblem, renew } from './session';

const { manager, owner } = DEMO_PEOPLE;

/**
 * The status alone does not decide what becomes of the session; the nested code does. With 2093 it
 * ends as revoked, while 2097 makes it fall back to the previous token if one is still kept.
 */
function refusedWith(code: number) {
  return { status: 401, body: { error: { innererror: { code } } } };
}

/**
 * Stops halfway through a sign-in: the password is accepted and the code not yet given. The spaces
 * around the email make each test that starts here depend on their being trimmed. A refused start
 * throws, so callers can use the challenge without checking for an error.
 */
async function startChallenge() {
  const core = await startCore();
  seedPeople(core.sandbox);
  const started = await core.bridge.sessionStart(` ${manager.email} `, manager.password);
  if (!started.ok) throw new Error(started.error);
  return { core, ...started };
}

describe('signing in with password and code', () => {
  test('brings the companies, survives a restart and leaves the token in no file', async () => {
    const { core, challenge, method, maskedDestination } = await startChallenge();
    expect([method, maskedDestination]).toEqual(['email', 'm•••@meridian.example']);
    const signedIn = await core.bridge.sessionVerify(challenge, core.sandbox.network.codes.last());
    expect(signedIn).toMatchObject({
      status: { state: 'active', person: { name: 'Marco Bellandi' } },
      companies: { ok: true, added: 4 },
    });
    // One event for the whole sign-in: finishSignIn announces the session once, after the
    // companies have been read or have failed to arrive.
    expect(core.events('sessionChanged')).toHaveLength(1);

    await core.restart();
    // After the restart the stored session must sign the call by itself. The four companies are
    // matched to those already here, hence 0 added and 4 updated; a second set would show up as
    // added.
    expect(await core.bridge.companiesRefresh()).toMatchObject({ ok: true, added: 0, updated: 4 });
    const token = loadSession()?.token ?? '';
    const files = readdirSync(core.userData, { recursive: true, withFileTypes: true }).filter((entry) =>
      entry.isFile(),
    );
    // Looks for the token as it stands and inside content that is base64 as a whole. Reading as
    // latin1 turns each byte into one character, so binary files can be searched without losing
    // bytes.
    const showsToken = (content: string) => content.includes(token) || Buffer.from(content, 'base64').includes(token);
    expect(files.filter(({ parentPath, name }) => showsToken(readFileSync(join(parentPath, name), 'latin1')))).toEqual(
      [],
    );
  });

  test('lets the person try again after a wrong code, with a new one', async () => {
    const { core, challenge } = await startChallenge();
    const { bridge, sandbox } = core;
    expect(await bridge.sessionVerify(challenge, 'wrong')).toMatchObject({
      error: 'That code isn’t right — check it and try again.',
    });
    expect(await bridge.sessionResend(challenge)).toEqual({ ok: true });
    // The resent code is given with spaces around it, which must not make it wrong.
    expect((await bridge.sessionVerify(challenge, ` ${sandbox.network.codes.last()} `)).ok).toBe(true);
  });

  test('asks for the password again once no code is taken any more', async () => {
    const { core, challenge } = await startChallenge();
    // Five wrong codes use up the challenge. The sixth try gives the right code and is still
    // refused, so only a new start with the password helps.
    for (let tries = 0; tries < 5; tries += 1) await core.bridge.sessionVerify(challenge, 'wrong');
    expect(await core.bridge.sessionVerify(challenge, core.sandbox.network.codes.last())).toMatchObject({ code: 2016 });
  });

  test('says what went wrong, and keeps nothing', async () => {
    const { core, challenge } = await startChallenge();
    const { bridge, sandbox, clock } = core;
    expect(await bridge.sessionStart(manager.email, 'guess')).toEqual({
      ok: false,
      error: 'Wrong email or password.',
      code: 2001,
    });
    expect(await bridge.sessionStart(' ', 'guess')).toMatchObject({ error: 'Enter your email and password.' });
    // Status 0 stands for a call that got no answer, which has to read as a connection problem and
    // not as a wrong password.
    sandbox.failNext('/auth/start', { status: 0 });
    expect(await bridge.sessionStart(manager.email, manager.password)).toMatchObject({
      error: expect.stringMatching(/^No internet/),
    });
    // One millisecond past ten minutes. The code given next is the right one, so the refusal can
    // come only from the time that has passed.
    await clock.jump(10 * MINUTE_MS + 1);
    expect(await bridge.sessionVerify(challenge, sandbox.network.codes.last())).toMatchObject({
      error: 'This sign-in has timed out — enter your password again.',
    });
    expect((await bridge.sessionStatus()).state).toBe('signed-out');
  });

  test('is not begun, and no session is active, without the keychain', async () => {
    const { bridge, host } = await startSignedIn();
    // The keychain goes away after a finished sign-in, so this covers the session that already
    // exists as well as the attempt to begin another.
    host.machine.hasKeychain = false;
    expect(sessionActive()).toBe(false);
    expect(await bridge.sessionStart(manager.email, manager.password)).toMatchObject({
      error: expect.stringContaining('secure storage (Keychain) is unavailable'),
    });
  });

  test('on a second device leaves the first signed in', async () => {
    const core = await startSignedIn();
    await signIn(await startDevice(core), core.sandbox);
    expect(core.sandbox.network.devices.of(manager)).toHaveLength(2);
    expect((await core.bridge.companiesRefresh()).ok).toBe(true);
  });

  test('anew outlives what the service still refuses to the earlier sign-in', async () => {
    const core = await startSignedIn();
    // The answer is kept back so that a request sent with the first token is still open while the
    // second sign-in replaces that token. onSessionProblem receives only a code and acts on
    // whatever session is stored, so a late refusal of the earlier token must not reach it.
    const held = core.sandbox.hold('/company-card');
    const asking = core.bridge.companyCardRefresh(core.mcId);
    // Without this wait the request might leave only after the new sign-in, carrying the new
    // token, and the test would prove nothing.
    await held.arrived;
    await signIn(core, core.sandbox);
    held.release();
    await asking;
    await backgroundIdle();
    expect(sessionActive()).toBe(true);
  });

  test('reads the companies soon after, when the service could not give them at once', async () => {
    const { core, challenge } = await startChallenge();
    // A failed read of the companies does not undo the sign-in: finishSignIn turns it into a
    // result with ok false and leaves refreshUntilRead to go on asking. The second failure shows
    // that it does not stop at the first one.
    core.sandbox.failNext('/me', { status: 503, body: {}, times: 2 });
    const signedIn = await core.bridge.sessionVerify(challenge, core.sandbox.network.codes.last());
    expect(signedIn).toMatchObject({ ok: true, companies: { ok: false } });
    await core.clock.advance(MINUTE_MS);
    expect(await core.bridge.accountAccessList()).toHaveLength(4);
  });

  test('as another person removes the first one’s key and keeps the companies', async () => {
    const core = await startSignedIn();
    await signIn(core, core.sandbox, 'owner');
    // The manager's key file is gone. storeSignIn saves the new key and session first and clears
    // the previous person's key last, so a failure on the way does not leave the earlier session
    // without its key.
    expect(readdirSync(identityPath()).sort()).toEqual([`device-${owner.uid}.bin`, 'session.bin']);
    // The manager's four companies stay, and the owner's sign-in adds one.
    expect(list()).toHaveLength(5);
  });

  test('opens none of the companies that a colleague’s sign-in brought, and closes their banks', async () => {
    const core = await startSignedIn({ companies: ['aurelia', 'supplier'] });
    const { bridge, clock, mcId } = core;
    await connectBank(core);
    // Leaves the session expired instead of signed out. No handOver runs, so the bank is still
    // open and the colleague's session still stored when the next person signs in.
    onSessionProblem(2090);
    const { mcIdOf } = await signIn(core, core.sandbox, 'supplier');
    const notHers = 'This company is not in your Tolvik Online access.';
    expect(await pay(core, core, mcId)).toMatchObject({ status: 'failed', error: notHers });
    expect(mayRead(mcId, 'payroll.read')).toBe(false);
    expect(await bridge.payreqTargets(mcIdOf('supplier'))).toEqual([]);

    // The banks of colleagues are closed in the background after the sign-in has answered, so that
    // work has to finish before the bank is asked.
    await clock.run(backgroundIdle());
    expect(await clock.run(bridge.bankIsLoggedIn(mcId))).toBe(false);
  });

  test('closes colleagues’ banks also when the service names the companies only later', async () => {
    const core = await startSignedIn({ companies: ['aurelia', 'supplier'] });
    await connectBank(core);
    onSessionProblem(2090);
    core.sandbox.failNext('/me', { status: 503, body: {} });
    // The helper rejects because no companies came with the sign-in, yet the session is stored by
    // then. Which companies belong to colleagues alone is known only once a later read succeeds,
    // within the minute that follows.
    await expect(signIn(core, core.sandbox, 'supplier')).rejects.toThrow('did not arrive');
    await core.clock.advance(MINUTE_MS);
    expect(await core.clock.run(core.bridge.bankIsLoggedIn(core.mcId))).toBe(false);
  });

  test('tells which companies are only colleagues’, but never while that is uncertain', async () => {
    const core = await startSignedIn({ companies: ['aurelia', 'supplier'] });
    const { bridge, mcId, sandbox } = core;
    // Added by hand and brought by no sign-in, so it must not be counted among the colleagues'
    // companies below.
    await bridge.addManagedClient({ label: 'On this Mac alone', crm_email: 'local@local.quendrill' });
    const theirs = async () => (await bridge.sessionStatus()).colleagues;
    await signIn(core, sandbox, 'supplier');
    expect(await theirs()).toEqual([mcId]);
    // After a failed read the list is empty instead of repeating the last answer, and the next
    // successful read fills it again. An empty list can therefore mean unknown as well as none.
    sandbox.failNext('/me', { status: 503 });
    await bridge.companiesRefresh();
    expect(await theirs()).toEqual([]);
    await bridge.companiesRefresh();
    expect(await theirs()).toEqual([mcId]);
    onSessionProblem(2090);
    expect(await theirs()).toEqual([]);

    // Holds the moment in which the owner's session may already be stored while the companies are
    // not yet read. The list must stay empty then, since the owner has a part in the very company
    // that was listed before.
    const held = sandbox.hold('/me');
    const signingIn = signIn(core, sandbox, 'owner');
    await held.arrived;
    expect(await theirs()).toEqual([]);
    held.release();
    await signingIn;
    expect(await theirs()).not.toContain(mcId);

    // Nobody has given this one a part in any company yet.
    const newcomer = sandbox.network.directory.person(DEMO_PEOPLE.admin.uid);
    newcomer.isAdmin = false;
    expect(await signIn(core, sandbox, 'admin').then(theirs)).toContain(mcId);

    // The service leaves out the company that the owner, who was here since, has too.
    sandbox.network.session.meOverrides = { memberships: [] };
    // Whether the helper rejects over the companies that did not arrive is of no interest here;
    // only the status afterwards is checked.
    await signIn(core, sandbox, 'manager').catch(() => undefined);
    expect(await theirs()).toEqual([]);
  });
});

describe('the token', () => {
  test('is renewed once a day', async () => {
    const { clock, sandbox } = await startSignedIn({ jobs: true, companies: ['aurelia'] });
    const first = loadSession()?.token;
    // At 23 hours the hourly check has run, but isRenewalDue still finds the sign-in recent. Two
    // hours later the age is 25 hours, past the limit of one day.
    await clock.jump(DAY_MS - HOUR_MS);
    expect(sandbox.requests('/session/renew')).toHaveLength(0);
    await clock.jump(2 * HOUR_MS);
    // That prevToken is null shows more than a new token: renew clears it only after a call to /me
    // with the new one was answered with 200.
    expect(loadSession()).toMatchObject({
      state: 'active',
      prevToken: null,
      token: expect.not.stringContaining(first ?? ''),
    });
  });

  test('is renewed also once a clock that was a year ahead is right again', async () => {
    const { clock, sandbox } = await startSignedIn({ jobs: true, companies: ['aurelia'] });
    // The sign-in time now lies a year in the future. Were a future time taken as recent, the
    // renewal would wait until the clock had caught up. One request is expected, because renewedAt
    // is then written with the corrected time.
    clock.putBack(365 * DAY_MS);
    await clock.jump(2 * HOUR_MS);
    expect(sandbox.requests('/session/renew')).toHaveLength(1);
  });

  test('falls back to the old one when the new one was never proven and is then refused', async () => {
    const { bridge, sandbox } = await startSignedIn();
    const first = loadSession()?.token;
    // This failure meets the probe inside renew, after the service has handed out the new token.
    // Neither 200 nor 401 came back, so both tokens are kept and renew answers false.
    sandbox.failNext('/me', { status: 0 });
    expect(await renew()).toBe(false);
    // The refusal now comes in an ordinary refresh. onSessionProblem finds the previous token,
    // puts it back and leaves the state active, and the refresh after that succeeds with it.
    sandbox.failNext('/me', refusedWith(2097));
    await bridge.companiesRefresh();
    expect(loadSession()).toMatchObject({ state: 'active', token: first, prevToken: null });
    expect((await bridge.companiesRefresh()).ok).toBe(true);
  });

  test('is not put back by a renewal during which the device was revoked', async () => {
    const { sandbox } = await startSignedIn();
    // The refusal arrives in renew's own probe. onSessionProblem marks the session revoked, and
    // isInForce then keeps renew from writing the old token back on the 401. A revoked device is
    // also looked at before the previous token, so there is no falling back.
    sandbox.failNext('/me', refusedWith(2093));
    await renew();
    expect(loadSession()).toMatchObject({ state: 'revoked', token: '', prevToken: null });
  });
});

// Only a revoked device loses its key and the device group. An ended one keeps both, and just the
// state changes to expired. In neither case are companies removed.
test.each([
  ['revoked', 'revoked', ['session.bin']],
  ['ended', 'expired', [`device-${manager.uid}.bin`, 'device-group.bin', 'session.bin']],
] as const)('a device that the service has %s leaves the session %s', async (deviceState, state, files) => {
  const core = await startSignedIn();
  for (const device of core.sandbox.network.devices.of(manager)) device.state = deviceState;
  expect((await core.bridge.companiesRefresh()).error).toBe('Sign in again to sync.');
  expect(core.events('sessionChanged').at(-1)).toMatchObject([{ state }]);
  expect(readdirSync(identityPath()).sort()).toEqual(files);
  expect(list()).toHaveLength(4);
});

test('with an expired sign-in each screen that needs the service asks for a new one, and blames no connection', async () => {
  const { bridge, mcId, sandbox } = await startSignedIn({
    prepare: ({ network }) => network.budgetPilot.turnOn(DEMO_COMPANIES.aurelia.uid),
  });
  await bridge.inbox();
  for (const device of sandbox.network.devices.of(manager)) device.state = 'ended';
  // The app learns that the device has ended only when a signed call is refused, so this refresh
  // is what turns the session to expired before the screens are read.
  await bridge.companiesRefresh();
  // The inbox reports errors per company, so the first company's error is lifted out to compare it
  // with the other answers. An answer without an error becomes null below and fails the match.
  const inbox = bridge.inbox().then(({ companies: [company] }) => ({ error: company?.error }));
  const reads = [inbox, bridge.toPayView(mcId), bridge.peopleMatrix(mcId), bridge.rules(mcId), bridge.invRead(mcId)];
  const said = (await Promise.all(reads)).map((answer) => ('error' in answer ? answer.error : null));
  expect(said).toEqual(reads.map(() => expect.stringMatching(/^Sign in/)));
});

test('signing a device out from elsewhere removes its bank sign-ins, though somebody quits at once, and no company', async () => {
  const core = await startSignedIn({ companies: ['aurelia'], jobs: true });
  const { id, holder } = await connectBank(core);
  // The stored credentials are kept apart from the open bank session, and both have to go.
  setBankCredentials(id, { username: holder.state.username, password: holder.state.password });
  for (const device of core.sandbox.network.devices.of(manager)) device.state = 'revoked';
  // Stops the removal in the middle of the bank's logout, so that the restart cuts it off. The
  // stored state is revoked by then, and startIdentity begins the removal again on finding it.
  const held = core.sandbox.hold('/logout');
  await core.bridge.companiesRefresh();
  await held.arrived;
  await core.restart();
  held.release();
  await core.clock.run(backgroundIdle());
  expect([await core.bridge.bankIsLoggedIn(id), hasBankCredentials(id)]).toEqual([false, false]);
  expect(list()).toHaveLength(1);
});

describe('signing out', () => {
  test('ends the device on the service and wipes keys and bank secrets, but keeps the companies', async () => {
    const { bridge, sandbox, mcId } = await startSignedIn();
    saveConnectorSecrets(mcId, { kind: 'wise' });
    await bridge.sessionSignOut();
    expect(sandbox.network.devices.of(manager)).toEqual([]);
    expect(readdirSync(identityPath())).toEqual([]);
    expect(loadConnectorSecrets(mcId)).toBeNull();
    expect(list()).toHaveLength(4);
  });

  test('locks the companies that the sign-in brought, and closes the windows in which they were open', async () => {
    const { bridge, clock, host, mcId } = await startSignedIn({ companies: ['aurelia'] });
    const windows = () => host.windows.pages().map(({ page }) => page);
    await bridge.importOpenWindow(mcId);
    expect(windows()).toEqual(['shell', 'import']);
    // Stands for a document left in the temporary folder. leaveToNext removes the folder and
    // closes the other windows, so that the next person finds neither.
    writeFileSync(temporaryPath('invoice.pdf'), '');
    await clock.run(bridge.sessionSignOut());
    expect(existsSync(userDataPath('temporary'))).toBe(false);

    // With each company here locked, there is nothing to import into, and no window opens. Once a
    // local company exists, the same call opens one.
    await bridge.importOpenWindow(null);
    expect(windows()).toEqual(['shell']);
    expect(mayRead(mcId, 'payroll.read')).toBe(false);
    await expect(bridge.payrollContractSave(mcId, MATE)).rejects.toThrow('locked until you sign in');
    await expect(bridge.deleteManagedClient(mcId)).rejects.toThrow('locked until you sign in');

    const local = await bridge.addManagedClient({ label: 'On this Mac alone', crm_email: 'a@b.example' });
    expect(await bridge.importCompanies()).toEqual([{ id: local.id, label: 'On this Mac alone' }]);
    await bridge.importOpenWindow(null);
    expect(windows()).toEqual(['shell', 'import']);
  });

  // The lease must be given up while the service still accepts the sign-in, which is why handOver
  // runs before the device is ended.
  test.each(['sessionSignOut', 'sessionSignOutDevice'] as const)('hands the bank back first (%s)', async (signOut) => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    await connectBank(core);
    const held = () => core.sandbox.network.bankLeases.held(DEMO_COMPANIES.aurelia);
    expect(held()).toHaveLength(1);
    await core.clock.run<unknown>(core.bridge[signOut]());
    expect(held()).toEqual([]);
  });

  test.each([
    ['sessionSignOut', 20],
    ['sessionSignOutDevice', 30],
  ] as const)('takes seconds, however many banks are open, when nobody answers (%s)', async (signOut, seconds) => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, clock, mcId, sandbox } = core;
    await connectBank(core);
    // A second open bank. Were the banks given up one after another, unanswered calls would add up
    // with their number; signOut starts them together and puts one limit on giving up all the
    // leases.
    await connectRevolut(core, mcId, addCompanyBusiness(core).business);
    for (const _ of range(20)) sandbox.hold('');
    const since = now();
    await clock.run<unknown>(bridge[signOut]());
    expect(now() - since).toBeLessThan(seconds * SECOND_MS);
    expect((await bridge.sessionStatus()).state).toBe('signed-out');
    await clock.advance(MINUTE_MS);
  });

  test('works without the service, and can remove the person’s companies but no others', async () => {
    const { bridge, mcId, sandbox } = await startSignedIn({ companies: ['aurelia'] });
    const { id } = await bridge.addManagedClient({ label: 'Local', crm_email: 'a@b.example' });
    // Both companies hold a transfer with the same id, so a removal that went by the transfer
    // alone would take the local company's row too.
    const keys = [id, mcId].map((bank) => ({ managed_client_id: bank, transfer_id: 'T1' }));
    for (const bank of [id, mcId]) upsertTransactions(bank, [bankTransaction({ id: 'T1' })]);
    writeBackup(db(), 'test');
    // Lists the wanted rows found in each safety copy, so a row that stands in two copies appears
    // twice.
    const copied = () => newestSafetyCopies().flatMap((copy) => [...rowsInCopy(copy, keys).keys()]);
    expect(copied()).toEqual(keys);
    sandbox.setOffline(true);
    await bridge.sessionSignOut({ removeData: true });
    expect((await bridge.sessionStatus()).state).toBe('signed-out');
    expect(list().map(({ label }) => label)).toEqual(['Local']);
    // In the earlier copy, and in a new one of all that stays.
    expect(copied()).toEqual([keys[0], keys[0]]);
  });

  test('leaves locked what could not be removed, and names it', async () => {
    const { bridge, clock, mcId } = await startSignedIn({ companies: ['aurelia'] });
    // Makes the database refuse to delete a company, as a full disk would. The failure is caught
    // for that company alone, its name stays among those not removed, and the sign-out goes on to
    // its end.
    sql(
      "CREATE TRIGGER full BEFORE DELETE ON managed_clients BEGIN SELECT raise(ABORT, 'the disk is full'); END",
    ).run();
    const signedOut = await clock.run(bridge.sessionSignOut({ removeData: true }));
    expect(signedOut.notRemoved).toEqual([DEMO_COMPANIES.aurelia.name]);
    expect(mayRead(mcId, 'payroll.read')).toBe(false);
  });

  test('removes a file that was in use with the company’s next removal', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, clock, mcId, sandbox } = core;
    const [folder, { rmSync }] = [clientFolder(mcId), fs];
    writeFileAtomic(join(folder, 'invoices', 'a.pdf'), 'open in another program');
    vi.spyOn(fs, 'rmSync').mockImplementation((path, options) => {
      if (path === folder) throw new Error('EBUSY');
      rmSync(path, options);
    });
    // Named imports from node:fs see a replaced function only after this call. It is needed again
    // after the restore, or those modules would keep the failing one.
    syncBuiltinESMExports();
    const signedOut = await clock.run(bridge.sessionSignOut({ removeData: true }));
    vi.mocked(fs.rmSync).mockRestore();
    syncBuiltinESMExports();
    expect(signedOut.notRemoved).toEqual([DEMO_COMPANIES.aurelia.name]);

    // Signing in brings the company back, so that it can be removed once more. The path checked at
    // the end is the one that could not be deleted the first time.
    await signIn(core, sandbox);
    await clock.run(bridge.sessionSignOut({ removeData: true }));
    expect(existsSync(folder)).toBe(false);
  });

  test('leaves nothing that the app knew of the companies when their data is removed', async () => {
    const core = await startSignedIn({
      companies: ['aurelia'],
      jobs: true,
      prepare: ({ network }) => network.budgetPilot.turnOn(DEMO_COMPANIES.aurelia.uid),
    });
    const { bridge, clock, mcId } = core;
    await clock.run(bridge.payrollContractSave(mcId, MATE));
    upsertTransactions(mcId, [bankTransaction({ partnerName: 'Callum Reid', partnerAccount: 'MT00BANK1' })]);
    // Derives the counterparty from the transaction just stored, so the name also lies in a table
    // that the removal of the company's own rows might not reach.
    await clock.run(runPass(mcId));
    rememberMerchantCategory('Callum Reid', 'Payroll & crew');
    textSetting('payroll_extract:1').set('{"employeeName":"Helena Voss"}');
    await bridge.addAccount({
      managed_client_id: mcId,
      label: 'Bank',
      username: 'helena',
      url: '',
      password: 'secret',
    });
    putResult({ companyKey: DEMO_COMPANIES.aurelia.uid, task: 'read.doc', subject: 'doc:1', gen: 1, state: 'ok' });
    await Promise.all(
      [bridge.toPayView(mcId), bridge.inbox(), bridge.invRead(mcId)].map((read) => clock.run<unknown>(read)),
    );
    const company_uid = DEMO_COMPANIES.aurelia.uid;
    // Filed under another key than the company's uid, so deleting by that uid would leave it. It
    // has to go because no company remains.
    insertRow('shared_merchants', { company_uid: 'mc 98', norm_key: 'BOREAS in', category: 'Owner funding' });
    // Records that bank 99 was merged into this one. The folder written for 99 below belongs to no
    // listed company and must still be found and removed.
    insertRow('bank_merge_log', { company_uid, kept_mc: mcId, dropped_mc: 99, reason: 'same bank', summary: '{}' });
    tellLost({ companyUid: company_uid, kind: 'txn.note', object: 'note:1', stands: null, wished: null });
    writeFileAtomic(clientFolder(99, 'invoices', 'a.pdf'), 'of a merged bank');
    writeBackup(db(), 'test');
    await clock.advance(5 * SECOND_MS);
    // Collects traces from each place filled above. Settings are searched by key and value for the
    // employee's name, and by key for the company's uid.
    const known = () =>
      column(`SELECT key FROM settings WHERE key || value LIKE '%Helena Voss%' OR key LIKE '%${DEMO_COMPANIES.aurelia.uid}%'
        OR key = 'me:banking'
        UNION SELECT type FROM entries_outbox UNION SELECT task FROM ai_results
        UNION SELECT name FROM counterparties UNION SELECT norm_key FROM merchant_categories
        UNION SELECT norm_key FROM shared_merchants
        UNION SELECT reason FROM bank_merge_log UNION SELECT object FROM lost_changes`);
    // Proves that the query finds the traces beforehand; without this, the empty list after the
    // sign-out would say little.
    expect(known()).toEqual(
      expect.arrayContaining([
        'rec.payroll_person',
        `topay:people:${mcId}`,
        'payroll_extract:1',
        'read.doc',
        'Callum Reid',
        'CALLUM REID',
        'BOREAS in',
        'same bank',
        'note:1',
      ]),
    );
    // Puts the name into the log just before the sign-out, so the check on the log text has
    // something to fail on if the log is kept.
    log.info('[counterparties] profiled Callum Reid');
    await clock.run(bridge.sessionSignOut({ removeData: true }));
    expect(known()).toEqual([]);
    expect(core.logText()).not.toMatch(/Callum|Aurelia/i);
    // No company stays on this Mac, so no safety copy does either, unlike in the test above where
    // a local company remains.
    expect([userDataPath('backups'), clientFolder(99)].filter(existsSync)).toEqual([]);
    // The next person could read its password.
    expect(await bridge.listAccounts(null)).toEqual([]);
  });
});
