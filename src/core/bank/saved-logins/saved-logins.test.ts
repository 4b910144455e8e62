/*
 * Runs the saved-login flow against a sandbox bank and network service, mostly through the bridge,
 * from saving a login to signing in with it and forgetting it. Each flow test builds its own
 * signed-in device, then sets the sandbox's state or moves its clock to bring about lockouts,
 * outages, expiry and a colleague's takeover. Outcomes are read from the returned markers and from
 * what the sandbox recorded, such as request counts and stored logins. The last two tests call the
 * failure classifier and the log redaction directly, without a device.
 */
import { expect, test } from 'vitest';
import { hasBankCredentials, setBankCredentials } from '#core/store/bank-credentials';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { PORTAL_CODE } from '#sandbox/portal/records';
import { MINUTE_MS } from '#shared/days';
import { startDevice } from '#testing/device';
import { addCompanyHolder, signInToBank } from '#testing/fixtures/bank';
import { signIn, startSignedIn } from '#testing/sign-in';
import { saveLogin } from '.';
import { classifyFailure, LOCKED_WORDS, redactBankMessage } from './failures';

const { aurelia } = DEMO_COMPANIES;

/**
 * Common start for the flow tests: a signed-in person whose login the service already keeps.
 * `start` asks the bank for a code and `finish` hands one in, so a test calls them in that order.
 */
async function withSavedLogin() {
  const core = await startSignedIn();
  const { id, holder } = await addCompanyHolder(core);
  expect(await saveLogin(id, holder.state.username, holder.state.password)).toMatchObject({ ok: true });
  const start = () => core.clock.run(core.bridge.bankLoginSavedStart(id));
  const finish = (code: string) => core.clock.run(core.bridge.bankLoginSavedFinish(id, code));
  return { core, id, holder, start, finish };
}

test('a login saved from the form replaces this Mac’s own, signs in again, and can be forgotten', async () => {
  const core = await startSignedIn();
  const { bridge, clock } = core;
  const { id, holder } = await addCompanyHolder(core);
  setBankCredentials(id, { username: 'old', password: 'old' });
  expect(await bridge.bankCredentialsStatus(id)).toEqual({ saved: false, username: null });
  const result = await signInToBank(core, core, id, holder, { remember: true, rememberOnNetwork: true });
  expect(result).toMatchObject({ saved: { state: 'saved' } });
  // The service took the login, so doSave cleared the one this Mac had stored for itself.
  expect(hasBankCredentials(id)).toBe(false);
  await clock.run(bridge.bankLogout(id));
  await bridge.companiesRefresh();

  expect(await clock.run(bridge.bankLoginSavedStart(id))).toEqual({ status: 'needs_otp', channel: 'sms' });
  expect(await clock.run(bridge.bankLoginSavedFinish(id, PORTAL_CODE))).toEqual({ status: 'ok' });
  expect(await bridge.bankLoginsList(id)).toMatchObject([{ connection_uid: aurelia.connectionUid, state: 'active' }]);
  expect(await bridge.bankLoginRemove(id)).toEqual({ ok: true });
  // With the local state cleared by the removal, the start stops before it asks the service for a
  // release.
  expect(await bridge.bankLoginSavedStart(id)).toMatchObject({ none: true });
});

test('the code step allows three codes, and an empty one is not counted', async () => {
  const { core, id, start, finish } = await withSavedLogin();
  await start();
  // A blank code returns before the counter is raised, so 3 - 0 tries remain; the first real code
  // then leaves 3 - 1 = 2.
  expect(await finish(' ')).toMatchObject({ error: 'Enter the code.', triesLeft: 3 });
  expect(await finish('1')).toMatchObject({ error: 'That code was not accepted — try again.', triesLeft: 2 });
  await finish('2');
  expect(await finish('3')).toMatchObject({ error: expect.stringContaining('third code'), closed: true });
  // Closing the code step also gives up the lease, so colleagues aren't kept out by a sign-in that
  // failed.
  expect(await core.bridge.bankLeaseStatus(id)).toMatchObject({ status: 'free' });
  // Even the right code fails now: closing dropped the held login, and a missing one is reported
  // like an expired one.
  expect(await finish(PORTAL_CODE)).toMatchObject({ error: expect.stringContaining('timed out'), closed: true });
});

test('a third code that the bank left unanswered is not called a wrong one', async () => {
  const { core, start, finish } = await withSavedLogin();
  await start();
  for (const code of ['1', '2']) await finish(code);
  // A 503 is classed as unreachable, yet the code was sent and still counts. The counter reaches 3
  // and the step closes, but with the bank's failure text instead of the third-code words.
  core.sandbox.failNext('/api/client/token', { status: 503 });
  expect(await finish(PORTAL_CODE)).toMatchObject({
    error: expect.stringContaining('could not sign you in just now'),
    closed: true,
  });
});

test('a late code never reaches the bank', async () => {
  const { core, start, finish } = await withSavedLogin();
  await start();
  // Four minutes exceed the three that a held login may wait.
  await core.clock.advance(4 * MINUTE_MS);
  expect(await finish(PORTAL_CODE)).toMatchObject({ closed: true });
  // The single request is the password step made by `start`; the late code added none.
  expect(core.sandbox.requests('/api/client/token')).toHaveLength(1);
});

test('a colleague who took the bank over while the code was on its way keeps it until it is taken back', async () => {
  const { core, id, holder, start, finish } = await withSavedLogin();
  await start();
  const device = await startDevice(core);
  const colleague = await signIn(device, core.sandbox, 'operator');
  await device.bridge.bankLeaseTakeover(colleague.mcId);
  // The lease is checked before the held login is read, so this refusal uses up neither the login
  // nor a try. That is why the same code works below, once the bank is taken back.
  expect(await finish(PORTAL_CODE)).toMatchObject({ leaseHeld: true });
  expect(holder.state.tokens.size).toBe(0);
  await core.bridge.bankLeaseTakeover(id);
  expect(await finish(PORTAL_CODE)).toEqual({ status: 'ok' });
});

test('only a refusal of the password marks the login, for every device', async () => {
  const { core, holder, start } = await withSavedLogin();
  const kept = () => core.sandbox.network.bankLogins.of(aurelia)[0]?.state;
  holder.state.locked = true;
  // A lockout says nothing about the password, so the login stays active and can be used again
  // later.
  expect(await start()).toEqual({ status: 'failed', error: LOCKED_WORDS });
  expect(kept()).toBe('active');

  // The bank now knows another password than the saved one, which makes this a true refusal.
  Object.assign(holder.state, { locked: false, password: 'changed' });
  expect(await start()).toMatchObject({ reenter: true });
  expect(kept()).toBe('reenter');
  expect(await start()).toMatchObject({ reenter: true });
  // The locked start and the refused one each took a release. The third stopped at the local
  // "reenter" state, before any request.
  expect(core.sandbox.requests('login/release')).toHaveLength(2);
});

test('a colleague who may hold the bank is given nobody else’s login, nor told of it', async () => {
  const { core, id } = await withSavedLogin();
  const device = await startDevice(core);
  const { mcId } = await signIn(device, core.sandbox, 'operator');
  // The operator may hold the bank, hence available, but the login was saved by another person,
  // hence no state.
  expect(await device.bridge.bankLoginSavedStatus(mcId)).toEqual({ available: true, state: null });
  expect(await device.bridge.bankLoginsList(mcId)).toEqual([]);
  // Comes back ok though this person saved nothing, because removeLogin accepts the none-saved
  // answer. The owner's login must survive it, which the next check proves.
  expect(await device.bridge.bankLoginRemove(mcId)).toEqual({ ok: true });
  expect(await core.bridge.bankLoginsList(id)).toHaveLength(1);
});

test('a save that needs proof waits three minutes for it', async () => {
  const { core, id, start } = await withSavedLogin();
  const { bankLogins } = core.sandbox.network;
  bankLogins.asksProof = true;
  await core.clock.advance(11 * MINUTE_MS);
  expect(await start()).toEqual({ status: 'needs_proof' });
  expect(await saveLogin(id, 'late', 'secret')).toMatchObject({ needsProof: true });
  // Past the three-minute limit, so the retry finds the login expired and sends nothing.
  await core.clock.advance(4 * MINUTE_MS);
  expect(await core.bridge.bankLoginSaveRetry(id)).toMatchObject({ error: expect.stringContaining('timed out') });

  // The spaces show that the username is trimmed before it is held: the sandbox ends up with
  // "prompt".
  await saveLogin(id, ' prompt ', 'secret');
  bankLogins.asksProof = false;
  expect(await core.bridge.bankLoginSaveRetry(id)).toMatchObject({ ok: true });
  expect(bankLogins.of(aurelia)).toMatchObject([{ username: 'prompt' }]);
});

// The rows pin the order of the checks. A request never sent is unreachable whatever its status,
// and a 503 stays unreachable although its text says "locked". "Please wait 5min" matches the lock
// pattern, while "clock" doesn't, as the pattern wants "lock" to begin a word.
test.each([
  [{ httpStatus: 401 }, 'password', 'refused'],
  [{ httpStatus: 401 }, 'code', 'wrong-code'],
  [{ httpStatus: 423, notSent: true }, 'password', 'unreachable'],
  [{ httpStatus: 503, error: 'locked' }, 'password', 'unreachable'],
  [{ httpStatus: 429 }, 'code', 'locked'],
  [{ httpStatus: 400, error: 'Please wait 5min' }, 'password', 'locked'],
  [{ httpStatus: 400, error: 'Check your clock' }, 'password', 'refused'],
] as const)('%j on the %s step is %s', (failure, stage, expected) => {
  expect(classifyFailure(failure, stage)).toBe(expected);
});

test('a bank’s message is logged without personal data', () => {
  // Covers each replacement once: the line break collapses to a space, the username matches after
  // its own trailing space is trimmed, 26 letters pass the 20-character token limit, and six
  // digits pass the limit of four.
  expect(redactBankMessage(` marco (m@x.example)\n ${'k'.repeat(26)} ref 123456`, 'marco ')).toBe(
    '<user> (<email>) <token> ref ####',
  );
});
