/*
 * Drives the sync engine against a sandbox service and a clock moved by hand, from launch through
 * heads, pulls and pushes to the status the person sees. Tests that need the timers mostly go
 * through startEngine, whose pass moves the clock and then lets the background work end. Several
 * others call syncLogNow or checkHeads without starting the engine, so that no tick adds to what
 * they measure. Results are read from the company's cursor (what was read), the sandbox's log head
 * (what was sent) and the number of heads requests (when the engine asked).
 */
import { expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { updateSession } from '#core/identity/session-store';
import { setUpdateGate } from '#core/network/registry';
import { cursorOf, pulledOnce, pulledOnceNow } from '#core/sharing/cursors';
import { DEMO_PEOPLE } from '#sandbox/demo/people';
import { range } from '#shared/collections';
import { DAY_MS, HOUR_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import { column } from '#testing/fixtures/store';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA, EMPTY_LOGS, queueLayout, writeVessels } from '#testing/sync-log';
import { HEADS_EVERY_MS, startSyncLog } from '.';
import { setEngineDeps } from './deps';
import { checkHeads } from './heads';

async function startEngine(env?: Record<string, string>) {
  const core = await startSignedIn({ ...EMPTY_LOGS, companies: ['aurelia'], env });
  // With the focus held, each 15 s tick asks for the heads. Without it only every fourth would,
  // and the waits below would be too short.
  setEngineDeps({ focused: () => true });
  startSyncLog();
  async function pass(ms: number): Promise<void> {
    await core.clock.advance(ms);
    // Ticks leave their pulls to the background, so a check made before these end would still see
    // the old cursor.
    await backgroundIdle();
  }
  return { ...core, pass, headsAsked: () => core.sandbox.requests('GET /heads').length };
}

test('reads at launch, follows the heads, and sends a change a moment after it is made', async () => {
  const { sandbox, pass, mcId } = await startEngine();
  writeVessels(sandbox, AURELIA, 1);
  expect(pulledOnceNow(AURELIA)).toBe(false);
  // 1500 ms is the launch delay, so this first read comes from the launch pull, before any tick
  // has asked for heads.
  await pass(1500);
  expect([await pulledOnce(AURELIA), cursorOf(AURELIA).seq]).toEqual([true, 1]);

  writeVessels(sandbox, AURELIA, 1);
  // The clock goes from 1.5 s to 16.5 s and so passes the tick at 15 s, which finds head 2 ahead
  // of cursor 1.
  await pass(HEADS_EVERY_MS);
  expect(cursorOf(AURELIA).seq).toBe(2);
  queueLayout(mcId);
  await pass(1500);
  // Two vessel entries and the layout sent from here make 3. Queuing alone starts the push, as 1.5
  // s is too short to reach the next tick.
  expect(sandbox.network.log.head(AURELIA).seq).toBe(3);
});

test('finds a company that somebody gives the person, without being asked', async () => {
  const { bridge, sandbox, pass } = await startEngine();
  // This tick fills lastHeads without Skerry. The next answer names it for the first time, which
  // is what makes the engine read the person's access again.
  await pass(HEADS_EVERY_MS);
  const { directory } = sandbox.network;
  directory.addMember(DEMO_PEOPLE.manager, directory.addCompany({ name: 'Skerry Ltd' }), 'manager');
  await pass(HEADS_EVERY_MS);
  const skerry = (await bridge.accountAccessList()).find(({ companyName }) => companyName === 'Skerry Ltd');
  expect(skerry).toBeDefined();
  // Nobody has written in it yet, so its log never moves.
  await pass(HEADS_EVERY_MS);
  // Head and cursor are both 0, so comparing them finds nothing to read. isAnyBehind therefore
  // also counts a company that is new to the log.
  expect(pulledOnceNow(skerry?.companyUid ?? '')).toBe(true);
});

test('an administrator’s pass that has ended asks nobody else for a code', async () => {
  const core = await startSignedIn({ ...EMPTY_LOGS, as: 'admin', companies: ['aurelia', 'boreas'] });
  startSyncLog();
  await core.clock.jump(13 * HOUR_MS);
  await core.clock.run(core.bridge.syncLogNow(null));
  expect(await core.bridge.syncLogStatus()).toMatchObject({ state: 'needs_code', pausedCompanies: 2 });
  // Signing in clears the pause of both companies, since it may belong to the administrator who
  // left. The pull that follows runs in the background, hence the wait on the next line.
  await core.clock.run(signIn(core, core.sandbox, 'captain'));
  await core.clock.run(backgroundIdle());
  expect(await core.bridge.syncLogStatus()).toMatchObject({ state: 'uptodate', pausedCompanies: 0 });
});

test('reads nobody’s entries before it knows which are the service’s', async () => {
  const { sandbox, bridge, clock } = await startSignedIn({ companies: ['aurelia'] });
  const registry = sandbox.hold('GET /registry');
  const reading = clock.run(bridge.syncLogNow(null));
  // Waiting for the held request to arrive shows that the sync has really begun; otherwise a
  // cursor of 0 would prove nothing.
  await registry.arrived;
  await clock.settle();
  expect(cursorOf(AURELIA).seq).toBe(0);
  registry.release();
  await reading;
  expect(cursorOf(AURELIA).seq).toBeGreaterThan(0);
});

test('reads nothing while the service is too busy to say which entries are its own', async () => {
  const { sandbox, bridge, clock } = await startSignedIn({ companies: ['aurelia'] });
  // Nine refusals are meant to outlast any repeated attempts within the one sync.
  sandbox.failNext('GET /registry', { status: 429, times: 9 });
  await clock.run(bridge.syncLogNow(null));
  expect(cursorOf(AURELIA).seq).toBe(0);
});

test('takes no key for the service’s that does not fit its device', async () => {
  const { sandbox, bridge, clock } = await startSignedIn({ companies: ['aurelia'] });
  const { qzid } = sandbox.network.log.serviceDevice;
  const answer = { data: { server_device: { qzid, pubkey: 'k'.repeat(43) } } };
  sandbox.intercept('GET /registry', async () => Response.json(answer));
  for (const _try of range(2)) await clock.run(bridge.syncLogNow(null));
  expect(column("SELECT note FROM sync_entries WHERE applied = 'failed'")).toEqual([]);
  // An empty list of failures would also come from reading nothing, so the cursor has to have
  // moved as well.
  expect(cursorOf(AURELIA).seq).toBeGreaterThan(0);
});

test('asks once a minute without the focus, and at most every five seconds on gaining it', async () => {
  const { host, pass, headsAsked } = await startEngine();
  setEngineDeps({ focused: () => false });
  await pass(2 * MINUTE_MS);
  // Two minutes hold eight ticks, and without the focus only the fourth and the eighth ask.
  expect(headsAsked()).toBe(2);
  // The first focus asks. The second comes 4 s later and is ignored, the third comes at exactly 5
  // s and asks again: 2 + 2 = 4. The next tick is still to come.
  for (const gap of [4, 1, 1]) {
    host.fire('focus');
    await pass(gap * SECOND_MS);
  }
  expect(headsAsked()).toBe(4);
});

test('waits 15, 30, then 60 seconds after failures', async () => {
  const { sandbox, clock } = await startSignedIn({ companies: ['aurelia'] });
  sandbox.failNext('GET /heads', { status: 500, times: 5 });
  await checkHeads('tick');
  for (const [index, seconds] of [15, 30, 60, 60].entries()) {
    // Each wait is tried twice: 1 ms before its end the call must be held back, and at its end it
    // must go out. For 15 s that is at 14,999 and 15,000 ms.
    for (const ms of [seconds * SECOND_MS - 1, 1]) {
      expect(sandbox.requests('GET /heads')).toHaveLength(index + 1);
      await clock.advance(ms);
      await checkHeads('tick');
    }
  }
  expect(sandbox.requests('GET /heads')).toHaveLength(5);
});

test('goes on after a clock that was a year ahead is put right', async () => {
  const { sandbox, clock, pass } = await startEngine();
  sandbox.failNext('GET /heads', { status: 500 });
  await pass(HEADS_EVERY_MS);
  // The back-off counts on the steady clock. Had the failure been noted in wall time, it would now
  // lie a year ahead and hold back every call until then.
  clock.putBack(365 * DAY_MS);
  writeVessels(sandbox, AURELIA, 1);
  await pass(MINUTE_MS);
  expect(cursorOf(AURELIA).seq).toBe(1);
});

test.each([
  [403, 'uptodate'],
  [401, 'signin'],
])('stops its ticks after a %i from heads, until the person asks', async (status, state) => {
  const { bridge, sandbox, pass, headsAsked } = await startEngine();
  sandbox.failNext('GET /heads', { status });
  await pass(2 * MINUTE_MS);
  // Of eight ticks only the first asks. After a 403 headsRefusedUntil holds the others back, after
  // a 401 needsSignIn does.
  expect([headsAsked(), (await bridge.syncLogStatus()).state]).toEqual([1, state]);
  await bridge.syncLogNow(null);
  await pass(HEADS_EVERY_MS);
  // One refused tick, one request by the person and one tick that runs again make three.
  expect(headsAsked()).toBe(3);
});

test('knows after a restart that the sign-in is over', async () => {
  const core = await startEngine();
  updateSession({ state: 'expired' });
  await core.restart();
  // No call has been refused here, so the state has to come from the saved session and not from a
  // 401.
  expect((await core.bridge.syncLogStatus()).state).toBe('signin');
});

test('stands still while an update is required', async () => {
  const { bridge, sandbox, pass, mcId } = await startEngine();
  setUpdateGate(true);
  queueLayout(mcId);
  await pass(MINUTE_MS);
  expect(await bridge.syncLogStatus()).toMatchObject({ state: 'update', pending: 1 });
  setUpdateGate(false);
  // No time passes, so it is the lifted gate itself that starts the pull and push, not a tick.
  await pass(0);
  expect(sandbox.network.log.head(AURELIA).seq).toBe(1);
});

test('asks nothing with the log switched off', async () => {
  const { bridge, pass, headsAsked } = await startEngine({ SYNC_LOG: '0' });
  await pass(MINUTE_MS);
  expect((await bridge.syncLogNow(null)).state).toBe('off');
  // With the log off no first read will come, so the company counts as read although nothing was
  // asked.
  expect([headsAsked(), pulledOnceNow(AURELIA)]).toEqual([0, true]);
});

test('sends an unchanged status again only when the answer time has moved by 30 seconds', async () => {
  const { pass, events } = await startEngine();
  await pass(MINUTE_MS);
  const sent = events('syncLogChanged').length;
  await pass(4 * HEADS_EVERY_MS);
  // Four ticks move the answer time by 60 s in steps of 15 s, so every second one is sent.
  expect(events('syncLogChanged')).toHaveLength(sent + 2);
});

test('says nothing is on its way from a company that stays on this Mac', async () => {
  const { bridge } = await startEngine();
  const { id } = await bridge.addManagedClient({ label: 'Sea Holly', crm_email: 'a@example.com' });
  await bridge.recordsSave(id, 'asset', { body: { name: 'Tender' } });
  expect(await bridge.syncLogNow(null)).toMatchObject({ state: 'uptodate', waiting: 0 });
});

test.each([
  [{ TOLVIK_ALLOW_LOCAL: '1' }, { state: 'needs_code', pausedCompanies: 2, answeredAt: '2026-06-15T09:54:00.000Z' }],
  [{ TOLVIK_ALLOW_LOCAL: '' }, { state: 'checking', pausedCompanies: 0 }],
])('shows a demo state only in development: %j', async (env, expected) => {
  const { bridge } = await startEngine({ SYNC_LOG_DEMO_STATE: 'needs_code,stale', ...env });
  expect(await bridge.syncLogStatus()).toMatchObject(expected);
});
