/** What people wrote while they might stands, what they write afterwards is the service's to judge, and nothing of it is lost. */
import { expect, test } from 'vitest';
import { updateSession } from '#core/identity/session-store';
import { cursorOf, saveCursor } from '#core/sharing/cursors';
import { pull } from '#core/sync/pull';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import type { Role } from '#shared/abilities';
import { MINUTE_MS } from '#shared/days';
import { startDevice } from '#testing/device';
import { signIn, startSignedIn } from '#testing/sign-in';
import { FROM_COLLEAGUE, writeVessels } from '#testing/sync-log';
import { startSyncLog } from './engine';

/**
 * The captain is the one whose role changes in the tests below, and the manager is the one who is
 * removed and added again. Both act in the same company, so its uid names the log whose cursor is
 * looked at.
 */
const { captain, manager } = DEMO_PEOPLE;
const { aurelia } = DEMO_COMPANIES;

test('a captain who becomes a deckhand, and then a captain again', async () => {
  const core = await startSignedIn({ companies: ['aurelia'], as: 'captain' });
  const { bridge, clock, mcId, sandbox } = core;
  const device = await startDevice(core);
  const colleague = await signIn(device, sandbox, 'manager');
  const { uid } = sandbox.network.directory.membership(captain, aurelia);
  // The order matters: this Mac first learns its present role, then exchanges its log, and only
  // then does the colleague's Mac read. With the last two swapped, a note sent in this round would
  // reach the colleague one round late.
  const sync = async () => {
    await clock.run(bridge.companiesRefresh());
    const status = await clock.run(bridge.syncLogNow(null));
    await device.bridge.syncLogNow(null);
    return status;
  };
  const setRole = async (role: Role) =>
    expect(await device.bridge.peopleCall('update', uid, { role })).toMatchObject({ ok: true });
  const seen = async () => (await device.bridge.notesList(colleague.mcId, 't-1')).map(({ body }) => body);

  await bridge.notesAdd(mcId, 't-1', 'Written as captain');
  await sync();
  // How far the log was read with a captain's rights. It is compared twice: the cursor must pass
  // it while he is a deckhand, and be back at or before it once he is captain again.
  const { seq: readAsCaptain } = cursorOf(aurelia.uid);
  await bridge.notesAdd(mcId, 't-1', 'Not sent yet');
  // No sync lies between the note above and this change, so the note is still unsent when the role
  // that allowed it ends.
  await setRole('crew');
  await device.bridge.notesAdd(colleague.mcId, 't-2', 'Not for deckhands');
  await device.bridge.syncLogNow(null);
  // His Mac reads on before it hears of his new role.
  await clock.run(pull('launch'));
  // Reading moves on past entries that his role hides, so the cursor alone does not show that
  // something was left out. That is why the way back below has to move it.
  expect(cursorOf(aurelia.uid).seq).toBeGreaterThan(readAsCaptain);
  const status = await sync();
  expect(await seen()).toEqual(['Written as captain']);
  // The sum leaves open whether the note still waits or has been refused already. Either way
  // exactly one change is kept: 0 would mean that it was lost.
  expect(status.pending + status.refused).toBe(1);
  // The sync above has told this Mac of the new role, so the note is turned down here at once
  // instead of being queued.
  await expect(bridge.notesAdd(mcId, 't-1', 'As a deckhand')).rejects.toThrow('Your role');

  await setRole('captain');
  await clock.run(bridge.companiesRefresh());
  // The refresh alone must move the cursor back, which is why this is checked before any sync.
  // Were it left where it was, entries passed over as a deckhand would never be read.
  expect(cursorOf(aurelia.uid).seq, 'where it is read again').toBeLessThanOrEqual(readAsCaptain);
  await sync();
  // The retry stands between two syncs, so that the second can carry what it puts back and let the
  // colleague's Mac read it.
  await clock.run(bridge.syncLogRetry('all'));
  await sync();
  expect(await seen()).toEqual(expect.arrayContaining(['Written as captain', 'Not sent yet']));
});

test('a captain who was a deckhand for so short a time that his Mac never heard of it', async () => {
  const core = await startSignedIn({ companies: ['aurelia'], as: 'captain' });
  const { bridge, clock, events, mcId, sandbox } = core;
  const device = await startDevice(core);
  const colleague = await signIn(device, sandbox, 'manager');
  const { uid } = sandbox.network.directory.membership(captain, aurelia);
  const setRole = (role: Role) => device.bridge.peopleCall('update', uid, { role });
  await clock.run(bridge.companiesRefresh());
  await clock.run(bridge.syncLogNow(null));

  await setRole('crew');
  await device.bridge.notesAdd(colleague.mcId, 't-1', 'Not for deckhands');
  await device.bridge.syncLogNow(null);
  // There is no refresh before this sync, so the Mac reads past the hidden note while it still
  // takes its person for a captain.
  await clock.run(bridge.syncLogNow(null));
  await setRole('captain');
  await clock.run(bridge.companiesRefresh());
  // Both roles that this Mac has seen are captain, yet the refresh must find that something is
  // still owed.
  expect(await bridge.isYetToArrive(mcId)).toBe(true);
  // Counted just before the sync, so that events from earlier ones cannot satisfy the check below.
  const told = events('networkSyncChanged').length;
  await clock.run(bridge.syncLogNow(null));
  expect(await bridge.isYetToArrive(mcId)).toBe(false);
  expect(events('networkSyncChanged').length, 'the windows hear that all is here').toBeGreaterThan(told);
  expect(await bridge.notesList(mcId, 't-1')).toMatchObject([{ body: 'Not for deckhands' }]);
});

test('a manager who was removed and is added again', async () => {
  // The second company leaves the manager a member somewhere once aurelia has removed him.
  const core = await startSignedIn({ companies: ['aurelia', 'boreas'], as: 'manager' });
  const { bridge, clock, mcId, sandbox } = core;
  const { directory } = sandbox.network;
  const device = await startDevice(core);
  const colleague = await signIn(device, sandbox, 'operator');
  const sync = async () => {
    await clock.run(bridge.companiesRefresh());
    await clock.run(bridge.syncLogNow(null));
    await device.bridge.syncLogNow(null);
  };
  const seen = async () => (await device.bridge.notesList(colleague.mcId, 't-1')).map(({ body }) => body);

  await bridge.notesAdd(mcId, 't-1', 'Before');
  await sync();
  await bridge.notesAdd(mcId, 't-1', 'Not sent yet');
  // The removal falls between writing and sending, as the change of role does in the first test.
  directory.removeMember(manager, aurelia);
  await sync();
  expect(await seen()).toEqual(['Before']);
  // The unsent note is not counted as pending while he is no member. That it was kept all the same
  // shows only at the end, when it reaches the colleague.
  expect(await bridge.syncLogStatus()).toMatchObject({ state: 'uptodate', pending: 0 });
  await expect(bridge.notesAdd(mcId, 't-1', 'Removed')).rejects.toThrow('read-only copy');

  await device.bridge.notesAdd(colleague.mcId, 't-1', 'Meanwhile');
  await device.bridge.syncLogNow(null);
  directory.addMember(manager, aurelia, 'manager');
  await sync();
  // After a refusal, the company's changes wait.
  await clock.advance(5 * MINUTE_MS);
  await sync();
  // Both lists are sorted before they are compared, so the order of arrival is not tested.
  // 'Removed' is absent because a note that is turned down leaves nothing behind to send later.
  const all = ['Before', 'Meanwhile', 'Not sent yet'];
  expect((await seen()).sort()).toEqual(all);
  expect((await bridge.notesList(mcId, 't-1')).map(({ body }) => body).sort()).toEqual(all);
});

test('what a captain typed before he was a deckhand for an hour reaches colleagues soon after he is captain again', async () => {
  // With the jobs running, this test never syncs or retries by hand: moving the clock has to be
  // enough on both Macs.
  const core = await startSignedIn({ companies: ['aurelia'], as: 'captain', jobs: true });
  const { bridge, clock, mcId, sandbox } = core;
  const device = await startDevice(core, { jobs: true });
  const colleague = await clock.run(signIn(device, sandbox, 'manager'));
  const { uid } = sandbox.network.directory.membership(captain, aurelia);
  await clock.advance(10 * MINUTE_MS);
  await bridge.taxesAccountantSet(mcId, { firm: 'Abacus' });
  // Twenty minutes pass in each role, 40 in all. The clock is not advanced between the write above
  // and the change to crew, so the write meets the lower role first.
  for (const role of ['crew', 'captain'] as const) {
    expect(await clock.run(device.bridge.peopleCall('update', uid, { role }))).toMatchObject({ ok: true });
    await clock.advance(20 * MINUTE_MS);
  }
  expect(await bridge.syncLogStatus()).toMatchObject({ state: 'uptodate', waiting: 0 });
  expect(await device.bridge.taxesAccountantGet(colleague.mcId)).toMatchObject({ firm: 'Abacus' });
});

test('a log still verifies for the next person on a Mac, who may not see its newest entry', async () => {
  const core = await startSignedIn({ companies: ['aurelia'], as: 'manager' });
  const { bridge, clock, sandbox } = core;
  const { log } = sandbox.network;
  await clock.run(bridge.syncLogNow(null));
  const note = { transfer_id: 't-1', body: 'Not for deckhands' };
  log.write(aurelia.uid, { ...FROM_COLLEAGUE, type: 'rec.note', object: 'qz:rec:n-1', state: note });
  // It is read before the heads tell of it.
  await clock.run(pull('launch'));
  // The next person signs in on the same Mac, so what the manager's reading left there meets a log
  // in which the note is hidden.
  updateSession({ state: 'expired' });
  await clock.run(signIn(core, sandbox, 'deckhand'));
  await clock.run(pull('signed in'));
  // A new entry behind the hidden one makes the sync carry on the chain across a place that the
  // deckhand cannot see.
  writeVessels(sandbox, aurelia.uid, 1);
  expect(await clock.run(bridge.syncLogNow(null))).toMatchObject({ brokenCompanies: 0 });
});

test('a place that an earlier version noted with another’s hash breaks no log', async () => {
  const core = await startSignedIn({ companies: ['aurelia'], as: 'manager' });
  const { clock, sandbox } = core;
  const { log } = sandbox.network;
  const sync = () => clock.run(core.bridge.syncLogNow(null));
  const change = async (as: 'deckhand' | 'manager') => {
    updateSession({ state: 'expired' });
    await clock.run(signIn(core, sandbox, as));
    await clock.run(pull('signed in'));
  };
  startSyncLog();
  await sync();
  // Taken before the note exists. Put back after the note was read, it pairs the hash of an
  // earlier entry with a later place in the log.
  const { head_hash } = cursorOf(aurelia.uid);
  const note = { transfer_id: 't-1', body: 'Not for deckhands' };
  log.write(aurelia.uid, { ...FROM_COLLEAGUE, type: 'rec.note', object: 'qz:rec:n-1', state: note });
  await clock.run(pull('launch'));
  // It took the place of the newest entry that it had read for that of the last head it had heard of.
  saveCursor(aurelia.uid, { head_hash });
  // Each person comes twice, and each round adds one entry. A cursor that was mended for one
  // reader must therefore also hold for the other, who sees a different set of entries.
  for (const as of ['deckhand', 'manager', 'deckhand', 'manager'] as const) {
    await change(as);
    writeVessels(sandbox, aurelia.uid, 1);
    expect(await sync()).toMatchObject({ brokenCompanies: 0 });
  }
  // The wrong hash must not merely be tolerated: after the last round the cursor agrees with the
  // log's own head.
  expect(cursorOf(aurelia.uid)).toMatchObject(log.head(aurelia.uid));
});
