/** Two people change one thing on two devices, and neither's work is lost or goes untold. */
import { expect, test } from 'vitest';
import { queueEntry } from '#core/sharing/outbox';
import { SYNC_TYPES, writeAbilities } from '#shared/log-types';
import { parseJson, record } from '#shared/values';
import { startSignedIn } from '#testing/sign-in';
import { AURELIA, EMPTY_LOGS, FROM_COLLEAGUE } from '#testing/sync-log';

/** Only the service takes their steps, or it guards them by what else the company has. */
const GUARDED = ['rec.budget_version', 'rec.budget_move', 'rec.budget', 'apa.charter', 'prov.order'];
/** Of these, one person's change stands whole. */
const ASKED_ABOUT = ['rec.budget_line', 'rec.period'];
/** The vault tells of these. */
const TOLD_BY_VAULT = /payroll|beneficiary|crew/;

/**
 * Taken from the table of types, so a type added there with last-write-wins, a tombstone and
 * someone who may write it is tested without a change here. The types in the two lists above are
 * left out because they follow other rules.
 */
const TYPES = Object.keys(SYNC_TYPES).filter((type) => {
  const rules = SYNC_TYPES[type];
  const isWritten = rules?.conflict === 'lww' && rules.tombstone && writeAbilities(rules).length > 0;
  return isWritten && ![...GUARDED, ...ASKED_ABOUT].includes(type);
});

/** The guests' sheets are not for the office. */
const ABOARD = /prefs|allergens/;

const start = (as: 'manager' | 'captain' = 'manager') => startSignedIn({ ...EMPTY_LOGS, companies: ['aurelia'], as });

// Starting from one 1, two 2 and same 0, the colleague makes one 10 and same 1, while this device
// makes two 20 and same 2. The outcome is one 10 and two 20, since one person changed each of
// them, and same 1, since the colleague's entry was in the log first.
test.each(TYPES)('%s: both people’s fields stand, and whoever lost one is told', async (type) => {
  const { bridge, sandbox, mcId } = await start(ABOARD.test(type) ? 'captain' : 'manager');
  const object = `qz:rec:${type}`;
  const write = (state: object) =>
    sandbox.network.log.write(AURELIA, { ...FROM_COLLEAGUE, type, object, state: { ...state } });
  const seen = { name: 'Stern', one: 1, two: 2, same: 0 };
  write(seen);
  // This pass gives the device the state that both people start from. Without it, there would be
  // nothing to tell a changed field from one that was merely sent along.
  await bridge.syncLogNow(null);

  write({ ...seen, one: 10, same: 1 });
  // Saved twice before it is sent, which must not count for more.
  for (const two of [19, 20]) queueEntry({ mcId, object, type, state: { ...seen, two, same: 2 } });
  await bridge.syncLogNow(null);
  await bridge.syncLogNow(null);
  const { pending, refused, lostEntries } = await bridge.syncLogStatus();
  expect(parseJson(sandbox.network.log.current(AURELIA, object)?.body)).toEqual({ ...seen, one: 10, two: 20, same: 1 });
  expect([pending, refused]).toEqual([0, 0]);
  // The array must match in length, so same is the one field that may be reported. One and two had
  // no rival change, and naming them would be a false alarm.
  const told = { type, name: 'Stern', fields: [{ path: ['same'], yours: 2, stands: 1 }] };
  expect(lostEntries).toMatchObject(TOLD_BY_VAULT.test(type) ? [] : [told]);
});

// Here even changes to different fields are not merged: the colleague's one 10 stands whole and
// this device's two 20 is held back as lost. Sending it again puts two 20 on top of the
// colleague's state and leaves one at 10, although the entry was queued with one at 1.
test.each(ASKED_ABOUT)('%s: whoever changed it second is asked, and sends only their own change', async (type) => {
  const { bridge, sandbox, mcId } = await start();
  const object = `qz:rec:${type}`;
  const { log } = sandbox.network;
  const colleagueSaves = (state: object) =>
    log.write(AURELIA, { ...FROM_COLLEAGUE, type, object, state: { ...state } });
  const seen = { name: 'Stern', one: 1, two: 2 };
  colleagueSaves(seen);
  await bridge.syncLogNow(null);
  const theirs = { ...seen, one: 10 };
  colleagueSaves(theirs);
  queueEntry({ mcId, object, type, state: { ...seen, two: 20 } });
  await bridge.syncLogNow(null);
  const shared = () => parseJson(log.current(AURELIA, object)?.body);
  expect(shared()).toEqual(theirs);
  const { lostEntries } = await bridge.syncLogStatus();
  expect(lostEntries).toMatchObject([{ type, name: 'Stern', fields: [{ path: ['two'], yours: 20, stands: 2 }] }]);
  await bridge.syncLostAgain(lostEntries[0]?.id ?? 0);
  await bridge.syncLogNow(null);
  expect(shared()).toEqual({ ...theirs, two: 20 });
});

test('what a newer version of the app has added to a thing outlives a change that is made here', async () => {
  const { bridge, sandbox, mcId } = await start();
  const { log } = sandbox.network;
  // The same list runs twice, with First and then Second. The note has no fixed id to save under,
  // so its step adds a note when there is none and edits the existing one the second time.
  const changes: ((text: string) => Promise<unknown>)[] = [
    (name) => bridge.recordsSave(mcId, 'asset', { recordId: 'a1b2c3d4-0000-4000-8000-00000000000a', body: { name } }),
    (role) => bridge.accountProfileSet(mcId, { entityType: 'vessel', role }),
    async (body) => {
      const [note] = await bridge.notesList(mcId, 't-1');
      return note ? bridge.notesEdit(mcId, note.noteId, body) : bridge.notesAdd(mcId, 't-1', body);
    },
  ];
  for (const change of changes) await change('First');
  await bridge.syncLogNow(null);
  const things = log.entries(AURELIA).map(({ object, type }) => ({ object, type }));
  const stateOf = (object: string) => record(parseJson(log.current(AURELIA, object)?.body));
  // The colleague's entry repeats the state and adds a key that this device has no use for. The
  // device hears of it before it makes its second change.
  for (const { object, type } of things) {
    log.write(AURELIA, { ...FROM_COLLEAGUE, type, object, state: { ...stateOf(object), newer: 1 } });
  }
  await bridge.syncLogNow(null);
  for (const change of changes) await change('Second');
  await bridge.syncLogNow(null);
  expect(things.map(({ object }) => stateOf(object))).toEqual(things.map(() => expect.objectContaining({ newer: 1 })));
  // The colleague's own entry would satisfy the check for the newer key, so this one shows that
  // the second change really replaced it in the log.
  expect(things.map(({ object }) => JSON.stringify(stateOf(object)))).toEqual(
    things.map(() => expect.stringContaining('Second')),
  );
});

test.each(['refused', 'let go'])('made anew, a change that was %s passes over nobody else’s', async (how) => {
  const { bridge, sandbox, mcId } = await start();
  const { log } = sandbox.network;
  const recordId = 'a1b2c3d4-0000-4000-8000-00000000000b';
  const seen = { name: 'Tender', identifier: 'HIN-1' };
  const colleagueSaves = (body: object) =>
    log.write(AURELIA, { ...FROM_COLLEAGUE, type: 'rec.asset', object: `qz:rec:${recordId}`, state: { body } });
  // The whole body is sent, with the identifier as first seen. After the colleague has changed it
  // to HIN-2, a rename to Launch still carries HIN-1, and that stale value must not count as a
  // change.
  const rename = async (name: string) => {
    const saved = await bridge.recordsSave(mcId, 'asset', { recordId, body: { ...seen, name } });
    expect(saved.pending).toBe(true);
    return bridge.syncLogNow(null);
  };
  colleagueSaves(seen);
  await bridge.syncLogNow(null);

  // The guard turns down the first rename and is taken away again before the second, which has to
  // succeed.
  log.guards.push(() => ({ code: 2179, message: 'Not in this role.' }));
  expect(await rename('Jet')).toMatchObject({ refused: 1 });
  log.guards.pop();
  if (how === 'let go') await bridge.syncLogDropAll();
  // There is no sync after this save, so the device makes its next rename without knowing of
  // HIN-2.
  colleagueSaves({ ...seen, identifier: 'HIN-2' });
  const status = await rename('Launch');
  const both = { name: 'Launch', identifier: 'HIN-2' };
  // The log and the local list must both hold the two people's changes, and the name Jet from the
  // failed attempt must not come back in either.
  expect(parseJson(log.current(AURELIA, `qz:rec:${recordId}`)?.body)).toMatchObject({ body: both });
  expect(await bridge.recordsList(mcId, 'asset')).toMatchObject([{ body: both, pending: false }]);
  expect(status).toMatchObject({ pending: 0, refused: 0, lostEntries: [] });
});
