/*
 * Plays the bank lease through against a sandbox that stands for both the bank and the network
 * service, with a clock that the tests move. Most tests sign in, connect a bank or add its holder,
 * and then disturb something: a second device, an expired sign-in, a dropped call, a restart. They
 * check the recorded lease state, and often also the sandbox's requests or tokens, since a refusal
 * has to come before the bank is asked. Work that goes on in the background is awaited before its
 * outcome is read.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { mayAutoProcessDefault } from '#core/ai/results/once';
import { backgroundIdle } from '#core/base/background';
import { writeFileAtomic } from '#core/base/files';
import { updateSession } from '#core/identity/session-store';
import { deviceId } from '#core/network/installation';
import { hasBankCredentials, setBankCredentials } from '#core/store/bank-credentials';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { MINUTE_MS } from '#shared/days';
import { startOfflineCore } from '#testing/core';
import { startDevice } from '#testing/device';
import { addCompanyHolder, connectBank } from '#testing/fixtures/bank';
import { addBank } from '#testing/fixtures/store';
import { type SignedInCore, signIn, startSignedIn } from '#testing/sign-in';
import { serverStopOf } from '../request-budget';
import { guardBankConnection, onBankLeaseEvent, reclaimLeases } from '.';
import { bankLeaseState, heldNetworkLeaseId, recordLeaseState } from './state';

const { aurelia } = DEMO_COMPANIES;

test('a second device is told to take the bank over, and after it does the first logs out, though nobody uses it', async () => {
  const core = await startSignedIn();
  const { id } = await connectBank(core);
  const device = await startDevice(core);
  const second = await signIn(device, core.sandbox, 'operator');

  // The refusal carries `leaseHeld` and names the holder, so the person can choose the takeover
  // that follows.
  expect(await device.bridge.bankOpenLogin(second.mcId)).toEqual({
    ok: false,
    leaseHeld: true,
    reason: expect.stringMatching(/is held by Tolvik Thistlecomb on .+\. Take it over/),
  });
  expect(await device.bridge.bankLeaseTakeover(second.mcId)).toMatchObject({
    ok: true,
    state: { connection: 'this Mac' },
  });

  core.host.machine.idleSeconds = 600;
  // Renewal runs every 15 minutes, so after 16 the first device has heard of its loss at the
  // latest from its own renewal, with nobody at the machine.
  await core.clock.advance(16 * MINUTE_MS);
  // A sign-in that is called off frees nothing that a colleague holds.
  await core.bridge.bankLoginSavedCancel(id);
  // This is the state that `lost` wrote. A release by the cancelled sign-in would have replaced it
  // with 'released'.
  expect(bankLeaseState(id)).toMatchObject({ status: 'held-elsewhere', note: 'Taken over — this Mac disconnected.' });
  // One logout only: `lost` clears the stored lease before it logs out, so a later renewal has no
  // lease id to send and returns early.
  expect(core.sandbox.requests('/api/client/logout')).toHaveLength(1);
  expect(core.host.shown.notifications.map(({ title }) => title)).toContain('Bank connection moved');
  expect(core.sandbox.network.accessEvents.of(aurelia).at(-1)?.detail).toMatchObject({ via: 'taken over' });
});

test('the bank login that a Mac keeps is not for strangers to the company, nor for the crew once their sign-in has expired', async () => {
  const core = await startSignedIn({ as: 'deckhand' });
  const { id, holder } = await addCompanyHolder(core);
  setBankCredentials(id, { username: holder.state.username, password: holder.state.password });
  const open = () => core.clock.run(core.bridge.bankLoginProgrammatic(id, '', ''));
  updateSession({ state: 'expired' });
  expect(await core.bridge.bankCredentialsStatus(id)).toEqual({ saved: false, username: null });
  // The guard asks `holdRefusal` before it looks at the expiry, so a deckhand hears about the role
  // and not about signing in again.
  expect(await open()).toMatchObject({ leaseHeld: true, error: expect.stringContaining('Your role') });
  await signIn(core, core.sandbox, 'supplier');
  expect(await open()).toMatchObject({ leaseHeld: true, error: expect.stringContaining('not in your') });
  // The guard comes before the bank, so neither attempt may have sent the saved login there.
  expect(core.sandbox.requests('/api/client/token')).toHaveLength(0);
  // Disconnecting forgets the login.
  expect(await core.clock.run(core.bridge.bankDisconnectConnection(id))).toMatchObject({ ok: false });
  // The refused disconnect must leave the login in the store, or somebody without the right could
  // delete it for the others.
  expect(hasBankCredentials(id)).toBe(true);
});

test('after a wrong password or code, or a sign-in that was called off, nobody holds the bank', async () => {
  const core = await startSignedIn();
  const { id, holder } = await addCompanyHolder(core);
  const { username, password } = holder.state;
  const signInWith = (typed: string, code?: string) =>
    core.clock.run(core.bridge.bankLoginProgrammatic(id, username, typed, code));
  // The lease is taken before the bank sees the password, so a failed attempt has something to
  // give back.
  expect(await signInWith('mistyped')).toMatchObject({ status: 'failed' });
  // Giving up the lease records 'released' here. 'free' is what `recordHolder` writes once the
  // service names no active holder, so the service has let go of it too.
  expect(await core.bridge.bankLeaseStatus(id)).toMatchObject({ status: 'free' });
  expect(await signInWith(password)).toMatchObject({ status: 'needs_otp' });
  expect(await signInWith(password, '1')).toMatchObject({ status: 'failed' });
  expect(await core.bridge.bankLeaseStatus(id)).toMatchObject({ status: 'free' });
  // Called off between the two steps: the password was accepted, the code is still due, and the
  // lease is held for a session that never opens.
  expect(await signInWith(password)).toMatchObject({ status: 'needs_otp' });
  await core.bridge.bankLoginSavedCancel(id);
  expect(await core.bridge.bankLeaseStatus(id)).toMatchObject({ status: 'free' });
});

test('whoever held the bank before a sign-in that came to nothing goes on holding it, and reading the company’s papers', async () => {
  const core = await startSignedIn();
  const { id, holder } = await connectBank(core);
  const { username } = holder.state;
  // After 31 minutes the bank session has lapsed, but renewals at 15 and 30 minutes have kept the
  // lease.
  await core.clock.advance(31 * MINUTE_MS);
  expect(await core.bridge.bankIsLoggedIn(id)).toBe(false);
  // `guardSignIn` finds the state 'held' already and does not mark the bank as taken for this
  // sign-in, so `giveUpSignIn` has nothing to free.
  expect(await core.clock.run(core.bridge.bankLoginProgrammatic(id, username, 'mistyped'))).toMatchObject({
    status: 'failed',
  });
  await core.bridge.bankLoginSavedCancel(id);
  expect(await core.bridge.bankLeaseStatus(id)).toMatchObject({ status: 'held' });
  expect(mayAutoProcessDefault(id)).toBe(true);
});

test('a computer that was opened before the line was there goes on reading the company’s papers', async () => {
  const core = await startSignedIn();
  const { id } = await connectBank(core);
  core.sandbox.dropNext('bank-lease');
  await core.clock.run(reclaimLeases());
  // A lost call makes the state 'unknown' without clearing the stored lease, and this computer may
  // go on processing.
  expect([bankLeaseState(id).status, mayAutoProcessDefault(id)]).toEqual(['unknown', true]);
  // Not once it has found the bank with a colleague.
  recordLeaseState(id, { status: 'held-elsewhere', safeguard: 'network' });
  core.sandbox.dropNext('bank-lease');
  await core.clock.run(reclaimLeases());
  // The status is 'unknown' as before, but the bank was last known to be with a colleague, and a
  // failed call must not undo that.
  expect([bankLeaseState(id).status, mayAutoProcessDefault(id)]).toEqual(['unknown', false]);
});

test('with an expired sign-in no bank is connected, as a colleague may hold it', async () => {
  const core = await startSignedIn();
  const { id, holder } = await addCompanyHolder(core);
  const device = await startDevice(core);
  const colleague = await signIn(device, core.sandbox, 'operator');
  await device.bridge.bankLeaseTakeover(colleague.mcId);

  updateSession({ state: 'expired' });
  const { username, password } = holder.state;
  // This role may hold the bank, so here it is the expiry alone that refuses. The password must
  // not reach the bank either, as a second session would lock the account.
  expect(await core.clock.run(core.bridge.bankLoginProgrammatic(id, username, password))).toMatchObject({
    error: 'Sign in again to Tolvik Online, then connect the bank.',
  });
  expect(core.sandbox.requests('/api/client/token')).toHaveLength(0);
});

test('a bank that was connected when the sign-in expired rests until the person is back', async () => {
  const core = await startSignedIn();
  const { id } = await connectBank(core);
  updateSession({ state: 'expired' });
  // The session at the bank is still open, yet a request through it is refused while the sign-in
  // is expired.
  await expect(core.clock.run(core.bridge.bankCardBlock(id, 1))).rejects.toThrow('Sign in again to Tolvik');

  // The lease lapsed meanwhile, and a colleague connected.
  await core.clock.advance(31 * MINUTE_MS);
  const device = await startDevice(core);
  const second = await signIn(device, core.sandbox, 'operator');
  await device.bridge.bankLeaseTakeover(second.mcId);
  await signIn(core, core.sandbox);
  // The lease check that follows a sign-in runs in the background, so the state is settled only
  // after this wait.
  await core.clock.run(backgroundIdle());
  // `reclaimLeases` skips a bank without a live session. For such a bank it is the `renewAll`
  // after it that hears of the colleague.
  expect(bankLeaseState(id)).toMatchObject({ status: 'held-elsewhere' });
  expect(await core.bridge.bankIsLoggedIn(id)).toBe(false);
});

test('a bank that was connected when the sign-in expired is left when a colleague signs in who may not hold it', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { id, holder } = await connectBank(core);
  updateSession({ state: 'expired' });
  await signIn(core, core.sandbox, 'captain');
  await core.clock.run(backgroundIdle());
  expect(holder.state.tokens.size).toBe(0);
  // 'released' and not 'held-elsewhere': `endColleaguesSession` logs out and then frees the lease,
  // so a colleague who may hold the bank can take it without a takeover.
  expect(bankLeaseState(id)).toMatchObject({ status: 'released' });
});

test.each([
  ['sign out', ({ bridge }: SignedInCore) => bridge.sessionSignOut()],
  ['sign out of every app', ({ bridge }: SignedInCore) => bridge.sessionSignOutDevice()],
  [
    'are signed out from elsewhere',
    ({ sandbox, bridge }: SignedInCore) => {
      // The revocation happens at the service only. This computer learns of it from the refresh
      // below.
      for (const device of sandbox.network.devices.of(DEMO_PEOPLE.manager)) device.state = 'revoked';
      return bridge.companiesRefresh();
    },
  ],
])('when people %s their session at the bank ends before the lease does', async (_how, leave) => {
  const core = await startSignedIn();
  const { holder } = await connectBank(core);
  // Marks where the log stands, so that requests made while connecting do not count.
  const { length } = core.sandbox.requests();
  await core.clock.run<unknown>(leave(core));
  await core.clock.run(backgroundIdle());
  // A colleague's session beside it would lock the account.
  expect(holder.state.tokens.size).toBe(0);
  const since = core.sandbox.requests().slice(length);
  // The first request of either kind has to be the logout. If neither was sent, the path is
  // undefined and the check fails as well.
  expect(since.find(({ path }) => /logout|bank-lease/.test(path))?.path).toContain('logout');
});

test('a takeover event counts only when it names our lease', async () => {
  const core = await startSignedIn();
  const { id } = await connectBank(core);
  function tell(lease_id: string | null) {
    // Device and app are our own in both events, so only the lease id can tell them apart.
    // Matching by device would wrongly log out on the first.
    const previous = { lease_id, device_id: deviceId(), app: 'thistlecomb' };
    return core.clock.run(onBankLeaseEvent(id, 'bank.lease.taken_over', { device_label: 'Bridge', previous }));
  }
  // As of the lease of the company's other bank.
  await tell('another');
  expect(await core.bridge.bankIsLoggedIn(id)).toBe(true);
  await tell(heldNetworkLeaseId(id));
  expect(await core.bridge.bankIsLoggedIn(id)).toBe(false);
  // The new holder's name comes from the event itself, while `previous` describes who lost the
  // lease.
  expect(core.events('bankLeaseChanged').at(-1)).toMatchObject([id, { connection: 'Bridge' }]);
});

test('a pause of the service stops bank requests until a renewal goes through', async () => {
  const core = await startSignedIn();
  const { id } = await connectBank(core);
  const { paused } = core.sandbox.network.bankLeases;
  paused.set(aurelia.uid, 'x'.repeat(201));
  // The service's pause refuses the guard and also sets a stop for this client, which is why the
  // card request below fails.
  expect(await guardBankConnection(id)).toMatchObject({ ok: false, message: expect.stringMatching(/^Tolvik paused /) });
  await expect(core.clock.run(core.bridge.bankCardBlock(id, 1))).rejects.toThrow('Tolvik paused');
  paused.clear();
  // Exactly one renewal period. The refusal left the stored lease in place, so `renew` has an id
  // to send, and its 200 lifts the stop.
  await core.clock.advance(15 * MINUTE_MS);
  expect(serverStopOf(id)).toBeNull();
});

test('a person is refused whenever the service does not confirm the lease', async () => {
  const { mcId, sandbox } = await startSignedIn();
  for (const [status, words] of [
    [403, 'did not allow this bank connection'],
    [404, 'does not know this company’s bank connection'],
    [500, 'answered HTTP 500 — the bank connection was not confirmed'],
  ] as const) {
    // Without a signed-in person, a 404 or 500 would fall back to the lock on this Mac. With one,
    // each of these answers refuses.
    sandbox.failNext('bank-lease', { status, body: {} });
    expect(await guardBankConnection(mcId)).toMatchObject({ ok: false, message: expect.stringContaining(words) });
  }
  sandbox.dropNext('bank-lease');
  expect(await guardBankConnection(mcId)).toMatchObject({ ok: false, state: { status: 'unknown' } });
  // A 200 is not yet a yes: 'shared' still refuses. With no `lease` in the answer, the holder is
  // read from `held_by`, and its app from `device_app`.
  sandbox.failNext('bank-lease', {
    status: 200,
    body: { data: { status: 'shared', held_by: { device_app: 'quendrill' } } },
  });
  expect((await guardBankConnection(mcId)).state).toMatchObject({
    shared: true,
    connection: 'Tolvik Quendrill on this Mac',
  });
});

test('without a sign-in the lock file decides, and quitting removes only our own', async () => {
  const { host } = await startOfflineCore();
  const id = addBank('Aurelia', { tolvik_uid: aurelia.uid });
  const lockFile = join(host.app.path('appData'), 'Tolvik', 'bank-locks', `${aurelia.uid}.json`);
  const lockAs = (pid: number) => writeFileAtomic(lockFile, JSON.stringify({ app: 'quendrill', pid }));
  const quit = () => host.fire('will-quit', { holdBack() {} });

  // The parent process is sure to be running, so this lock counts as held by another app.
  lockAs(process.ppid);
  expect(await guardBankConnection(id)).toMatchObject({
    ok: false,
    message: expect.stringContaining('Quendrill on this Mac'),
  });
  quit();
  // Quitting must leave the other app's lock, or a third app could connect beside it.
  expect(existsSync(lockFile)).toBe(true);

  // No process has an id this high, so the lock is stale and the guard replaces it with its own,
  // which quitting then removes.
  lockAs(2 ** 30);
  expect((await guardBankConnection(id)).state).toMatchObject({
    note: 'Not signed in to Tolvik — only this Mac is checked.',
    connection: 'this Mac, not yet confirmed',
  });
  quit();
  expect(existsSync(lockFile)).toBe(false);
});

test('a relaunch reclaims the lease of an open session', async () => {
  const core = await startSignedIn();
  const { id } = await connectBank(core);
  const leaseId = heldNetworkLeaseId(id);
  await core.restart();
  // The stored lease survives the restart, but 'unknown' says that the service has not confirmed
  // it in this run.
  expect(bankLeaseState(id)).toMatchObject({ status: 'held', safeguard: 'unknown' });
  expect(await reclaimLeases()).toEqual({ checked: 1, held: 1, elsewhere: 0 });
  // The stored lease id goes along with the new request, and the same lease comes back instead of
  // a second one.
  expect(bankLeaseState(id)).toMatchObject({ safeguard: 'network', heldBy: { leaseId } });
});

test('a bank that was taken over while the app was closed is logged out of', async () => {
  const core = await startSignedIn();
  const { id } = await connectBank(core);
  const device = await startDevice(core);
  const second = await signIn(device, core.sandbox, 'operator');
  await device.bridge.bankLeaseTakeover(second.mcId);
  await core.restart();
  // The bank is checked because its session outlived the restart. As this computer had held the
  // lease, `reclaim` treats it as lost and logs out, and still counts it as elsewhere.
  expect(await core.clock.run(reclaimLeases())).toEqual({ checked: 1, held: 0, elsewhere: 1 });
  expect(await core.bridge.bankIsLoggedIn(id)).toBe(false);
  expect(core.sandbox.requests('/api/client/logout')).toHaveLength(1);
});
