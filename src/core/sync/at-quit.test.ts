/*
 * Runs the whole app against a sandbox service and a clock the tests move by hand, to check that a
 * change not yet shared survives a quit, a sign-out, an expired sign-in or days offline. Many
 * tests begin with startWithFirm, which leaves one fresh change on this computer and hands back a
 * function that reads it on a colleague's. The usual course is to break or hold the service, quit
 * or sign out, move the clock, and then compare the exit status, the counts of unshared work and
 * what the colleague sees. Time passes only where a test moves or runs the clock, so the order of
 * those calls is part of each case.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { pushPendingDocs } from '#core/archive/file-uploads';
import { updateSession } from '#core/identity/session-store';
import { payrollDir } from '#core/payroll/files';
import { HOUR_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import { startDevice } from '#testing/device';
import { connectBank } from '#testing/fixtures/bank';
import { MATE } from '#testing/fixtures/payroll';
import { sampleFile } from '#testing/fixtures/sample-files';
import { signIn, startSignedIn } from '#testing/sign-in';
import { markDirty } from './pass/dirty';

/** The firm that a manager has just named, which only the vault carries, and a colleague's computer. */
async function startWithFirm() {
  const core = await startSignedIn({ companies: ['aurelia'], jobs: true });
  const { bridge, clock, mcId, sandbox } = core;
  const device = await startDevice(core, { jobs: true });
  // The colleague's device gives the same company an id of its own, so firmOfColleague has to ask
  // with theirId and not with mcId.
  const { mcId: theirId } = await clock.run(signIn(device, sandbox, 'accountant'));
  await clock.advance(6 * MINUTE_MS);
  expect(await bridge.syncLogStatus()).toMatchObject({ state: 'uptodate' });

  // Two edits are made so that the late one can be told from the early one: a colleague who sees
  // 'Abacus' has missed the second. It is 20 seconds old when a test takes over, and the first
  // test below finds it still waiting.
  await clock.run(bridge.taxesAccountantSet(mcId, { firm: 'Abacus' }));
  await clock.advance(45 * SECOND_MS);
  await clock.run(bridge.taxesAccountantSet(mcId, { firm: 'Ledger & Co' }));
  await clock.advance(20 * SECOND_MS);
  async function firmOfColleague() {
    // The colleague's computer is made to read the log now, so the answer shows what has been sent
    // by this moment and does not hang on that computer's own schedule.
    await clock.run(device.bridge.syncLogNow(null));
    await clock.advance(5 * SECOND_MS);
    return (await device.bridge.taxesAccountantGet(theirId))?.firm;
  }
  return { core, firmOfColleague };
}

test('what is typed just before quitting counts as unshared, and is sent before the app ends', async () => {
  const { core, firmOfColleague } = await startWithFirm();
  const { bridge, clock, host } = core;
  // The change counts under waiting while pending is still 0, so a check of pending alone would
  // let the app quit without it.
  expect(await bridge.syncLogStatus()).toMatchObject({ state: 'sending', pending: 0, waiting: 1 });
  // Whoever removes this computer's data is warned by this figure.
  expect(await bridge.syncOverview()).toMatchObject({ accounts: [{ network: { waiting: 1 } }] });
  host.app.quit();
  // The quit is held back at once, in the same call. The exit status comes only from the exit(0)
  // that follows the sending.
  expect(host.exitStatus).toBeNull();
  await clock.settle();
  expect(host.exitStatus).toBe(0);
  expect(await bridge.syncLogStatus()).toMatchObject({ state: 'uptodate' });
  expect(await firmOfColleague()).toBe('Ledger & Co');
});

test('what is typed just before quitting does not wait for a contract’s scan that is on its way', async () => {
  const { core, firmOfColleague } = await startWithFirm();
  const { bridge, clock, host, mcId, sandbox } = core;
  await clock.advance(3 * MINUTE_MS);
  const contractFilePath = join(payrollDir(mcId), 'contract.pdf');
  writeFileSync(contractFilePath, 'contract');
  // The upload of the scan is held and never released in this test, so a quit that waited for it
  // to finish could not send the firm in time.
  const scan = sandbox.hold(({ query }) => query.kind === 'file');
  await bridge.payrollContractSave(mcId, { ...MATE, contractFilePath });
  await clock.run(scan.arrived);
  // The firm is typed while the scan is still under way, which makes it the later of the two
  // pieces of work.
  await clock.advance(30 * SECOND_MS);
  await clock.run(bridge.taxesAccountantSet(mcId, { firm: 'Abacus & Co' }));
  host.app.quit();
  await clock.advance(4 * SECOND_MS);
  expect(host.exitStatus).toBe(0);
  expect(await firmOfColleague()).toBe('Abacus & Co');
});

test('a service that does not answer holds no quit up for long, and has the work after the next launch', async () => {
  const { core, firmOfColleague } = await startWithFirm();
  const { clock, host, sandbox } = core;
  // With this request unanswered the sending can't finish, so only the time limit around it lets
  // the app end. Four seconds are enough for that limit to pass.
  const { release } = sandbox.hold('/vault/latest');
  host.app.quit();
  await clock.advance(4 * SECOND_MS);
  expect(host.exitStatus).toBe(0);
  await core.restart();
  // The answer is let through only after the restart, so what the colleague sees in the end was
  // finished by the second run. The count of 1 right after the launch shows that the change
  // outlived the first.
  release();
  expect(await core.bridge.syncLogStatus()).toMatchObject({ waiting: 1 });
  await clock.advance(MINUTE_MS);
  expect(await firmOfColleague()).toBe('Ledger & Co');
});

test.each(['sessionSignOut', 'sessionSignOutDevice'] as const)(
  'what is typed just before signing out is sent while the person still can (%s)',
  async (signOut) => {
    const { core, firmOfColleague } = await startWithFirm();
    // The sign-out is run to its end before the colleague looks, and this person does not sign in
    // again, so the change must have left during the sign-out itself.
    await core.clock.run<unknown>(core.bridge[signOut]());
    expect(await firmOfColleague()).toBe('Ledger & Co');
  },
);

test('what could not be sent at the sign-out goes out once the person is back, whoever has signed in between', async () => {
  const { core, firmOfColleague } = await startWithFirm();
  const { bridge, clock, sandbox } = core;
  // The service is out of reach just for the sign-out, so the attempt to send fails while the
  // later sign-ins work.
  sandbox.setOffline(true);
  await clock.run(bridge.sessionSignOut());
  sandbox.setOffline(false);
  await clock.run(signIn(core, sandbox, 'crew'));
  await clock.advance(5 * MINUTE_MS);
  // Who could remove it with this computer's data is told.
  expect(await bridge.syncOverview()).toMatchObject({ accounts: [{ network: { waiting: 0, left: 1 } }] });
  // The crew member has to leave first: five minutes with them signed in did not send the change,
  // which was counted as left and not as waiting.
  await clock.run(bridge.sessionSignOut());
  await clock.run(signIn(core, sandbox, 'manager'));
  await clock.advance(MINUTE_MS);
  expect(await firmOfColleague()).toBe('Ledger & Co');
});

test('pay that could not be sent at the sign-out waits for who typed it, and not for who is next', async () => {
  const { core } = await startWithFirm();
  const { bridge, clock, mcId, sandbox } = core;
  await clock.advance(5 * MINUTE_MS);
  sandbox.setOffline(true);
  await bridge.payrollContractSave(mcId, MATE);
  await clock.run(bridge.sessionSignOut());
  sandbox.setOffline(false);
  await clock.run(signIn(core, sandbox, 'captain'));
  await clock.advance(10 * MINUTE_MS);
  // Here the work left by somebody else is contained in the other two figures. With one such
  // change, pending and waiting add up to 1 and left is 1, which gives 0: nothing is open that the
  // captain could send.
  const { state, pending, waiting, left } = await bridge.syncLogStatus();
  expect([state, pending + waiting - left]).toEqual(['uptodate', 0]);
  expect(left).toBeGreaterThan(0);
});

test('a file that was just kept beside a payment outlives the removal of this computer’s data', async () => {
  const core = await startSignedIn({ companies: ['aurelia'], jobs: true });
  const { bridge, clock, host, mcId, sandbox } = core;
  await clock.advance(6 * MINUTE_MS);
  host.answers.openFiles.push([await sampleFile({ total: 120 }, 'quote.pdf')]);
  expect(await bridge.linksAttachLocal(mcId, 't-1')).toMatchObject({ ok: true });
  await clock.advance(SECOND_MS);
  // The file is counted as unshared before the removal, so the sign-out below has something to
  // lose.
  expect(await bridge.syncOverview()).toMatchObject({ accounts: [{ network: { waiting: 1 } }] });
  await clock.run(bridge.sessionSignOut({ removeData: true }));
  // The local data is gone by now, so the link and its file can only come back from the service.
  // The company's id is taken from this new sign-in, not from before the removal.
  const back = await clock.run(signIn(core, sandbox, 'manager'));
  await clock.advance(5 * MINUTE_MS);
  expect(await bridge.linksList(back.mcId, 't-1')).toMatchObject([{ display_name: 'quote.pdf', file_exists: true }]);
});

test('a file that is still to be uploaded is known to be here only, though the log tells of its document', async () => {
  const { bridge, clock, mcId, sandbox } = await startSignedIn({ companies: ['aurelia'], as: 'operator' });
  await bridge.syncLogNow(null);
  // Only the upload of the file fails. The entry about its document still goes out, which is why
  // waiting falls to 0 while onlyHere stays at 1.
  sandbox.failNext(/PUT .*\/vault\/blobs/, { status: 507 });
  await clock.run(bridge.invoiceParse(mcId, await sampleFile({ total: 120 })));
  await clock.run(bridge.syncLogNow(null));
  expect(await bridge.syncOverview()).toMatchObject({
    accounts: [{ network: { waiting: 0 }, documents: { onlyHere: 1 } }],
  });
  // An hour later the upload is tried again and goes through, and only then does the file stop
  // counting as kept here alone.
  await clock.advance(HOUR_MS);
  await clock.run(pushPendingDocs(null));
  expect(await bridge.syncOverview()).toMatchObject({ accounts: [{ documents: { onlyHere: 0 } }] });
});

test('a crew certificate that an accountant’s Mac takes in is no colleague’s change left there', async () => {
  const { bridge, clock, mcId } = await startSignedIn({ as: 'accountant', companies: ['aurelia'], jobs: true });
  await clock.advance(MINUTE_MS);
  // The area is marked as changed although the accountant typed nothing. Such a mark must count
  // neither as waiting nor as left by somebody else.
  markDirty(mcId, 'payroll');
  expect(await bridge.syncLogStatus()).toMatchObject({ waiting: 0, left: 0 });
});

test('what is typed once the sign-in has expired counts as unshared, and goes out after the next one', async () => {
  const core = await startSignedIn({ companies: ['aurelia'], jobs: true });
  const { bridge, clock, mcId, sandbox } = core;
  await clock.advance(6 * MINUTE_MS);
  // The session is set to expired directly, without a sign-out, so the change still belongs to the
  // same person: it counts as waiting and not as left.
  updateSession({ state: 'expired' });
  await clock.run(bridge.taxesAccountantSet(mcId, { firm: 'Abacus' }));
  expect(await bridge.syncOverview()).toMatchObject({ accounts: [{ network: { waiting: 1, left: 0 } }] });
  await clock.run(signIn(core, sandbox, 'manager'));
  await clock.advance(3 * MINUTE_MS);
  expect(await bridge.syncOverview()).toMatchObject({ accounts: [{ network: { waiting: 0, left: 0 } }] });
});

test('whoever signs out while the app is ending finds nobody signed in afterwards', async () => {
  const { core } = await startWithFirm();
  const { bridge, clock, host, sandbox } = core;
  const { release } = sandbox.hold('/vault/latest');
  host.app.quit();
  await clock.advance(3 * SECOND_MS);
  // The sign-out is started but not awaited, as the app may end before it settles. The catch keeps
  // a rejection from failing the test.
  void bridge.sessionSignOut().catch(() => undefined);
  await clock.advance(2 * SECOND_MS);
  // Five seconds after the quit the app is still there, whereas without a sign-out it has ended
  // after four in the test of the silent service. The exit waits a second time for work begun
  // while it was sending.
  expect(host.exitStatus).toBeNull();
  await clock.advance(MINUTE_MS);
  expect(host.exitStatus).toBe(0);
  await core.restart();
  release();
  expect(await core.bridge.sessionStatus()).toMatchObject({ state: 'signed-out' });
});

test.each(['sessionSignOut', 'sessionSignOutDevice'] as const)(
  'whoever quits during a sign-out finds nobody signed in afterwards (%s)',
  async (signOut) => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, clock, host, sandbox } = core;
    await connectBank(core);
    const held = sandbox.hold('/logout');
    void bridge[signOut]().catch(() => undefined);
    // Waiting for the request to arrive puts the quit in the middle of the sign-out, not before or
    // after it.
    await held.arrived;
    host.app.quit();
    expect(host.exitStatus).toBeNull();
    held.release();
    await clock.settle();
    expect(host.exitStatus).toBe(0);
    // The state is read after a restart, so it shows what was kept on disk and not what the ended
    // run had in memory.
    await core.restart();
    expect(await core.bridge.sessionStatus()).toMatchObject({ state: 'signed-out' });
  },
);

test('what is typed before days offline goes out once the service has confirmed the access again', async () => {
  const { core, firmOfColleague } = await startWithFirm();
  const { bridge, clock, sandbox } = core;
  sandbox.setOffline(true);
  await clock.advance(MINUTE_MS);
  // Four days, or 96 hours, pass in one jump, with a minute of ordinary time on either side in
  // which the app runs offline.
  await clock.jump(4 * 24 * HOUR_MS);
  await clock.advance(MINUTE_MS);
  sandbox.setOffline(false);
  await clock.advance(10 * MINUTE_MS);
  expect(await bridge.syncLogStatus()).toMatchObject({ state: 'uptodate', waiting: 0 });
  expect(await firmOfColleague()).toBe('Ledger & Co');
});
