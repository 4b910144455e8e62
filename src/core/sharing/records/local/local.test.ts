/*
 * Drives the local records both through the signed-in bridge and by calling the store functions
 * directly, against a sandbox service. With the sync log on, a save or delete lands in the outbox
 * and `answerBatch` plays the log's answer. With the log off, the push and pull functions carry
 * the same records over the records route. Rows that a test seeds with `addRecord` skip the save,
 * so they leave nothing in the outbox.
 */
import { expect, test } from 'vitest';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { range } from '#shared/collections';
import { pad2 } from '#shared/days';
import { addBank, insertRow } from '#testing/fixtures/store';
import { answerBatch, outboxRows } from '#testing/outbox';
import { startSignedIn } from '#testing/sign-in';
import { getSingleton, listRecords, pendingLocalRecords, saveRecord, singletonId } from './index';
import { collapseSingletons, relabelMemberships } from './repairs';
import { pullLocalRecords, pushLocalRecords, syncLocalRecords } from './sync';

/**
 * The sandbox service files its records under this uid, while the local table uses the managed
 * client's number, so the tests of push and pull need both.
 */
const AURELIA = DEMO_COMPANIES.aurelia.uid;
const POST_RECORDS = /POST .*\/records$/;

/**
 * Writes the row as already synced at revision 1 and with no outbox entry, so that what a test
 * later finds pending or queued comes from the code it calls.
 */
function addRecord(mcId: number, record_id: string, kind: string, body = '{}', day = '2026-01-01'): void {
  insertRow('records', { record_id, managed_client_id: mcId, kind, body, client_created_at: day, synced_rev: 1 });
}

/**
 * Push and pull over the records route are for the time when the log is off, so their tests start
 * here.
 */
function startWithoutLog() {
  return startSignedIn({ as: 'owner', env: { SYNC_LOG: '0' } });
}

test('a record is pending from its save until the log has it, and comes back after a delete', async () => {
  const { bridge, mcId, events } = await startSignedIn({ as: 'owner' });
  const save = (name: string) => bridge.recordsSave(mcId, 'account_profile', { body: { name } });
  const saved = await save('Aurelia');
  expect(saved).toMatchObject({ recordId: singletonId(mcId, 'account_profile'), rev: 1, pending: true });
  // Saving an unchanged body answers the same revision, and the single applied entry below shows
  // that it queued nothing more.
  expect(await save('Aurelia')).toEqual(saved);
  expect(answerBatch().applied).toBe(1);
  expect(await bridge.recordsListAll('account_profile')).toMatchObject([{ pending: false }]);

  await bridge.recordsDelete(mcId, saved.recordId);
  expect(await bridge.recordsList(mcId, 'account_profile')).toEqual([]);
  expect(outboxRows()[1]).toMatchObject({ type: 'rec.account_profile', op: 'delete', rev: 2 });
  // The delete at revision 2 has not been answered yet, and the save that revives the record takes
  // over that number instead of going on to 3.
  expect(await save('Aurelia')).toMatchObject({ recordId: saved.recordId, rev: 2, deletedAt: null });
  expect(events('recordsChanged').filter(([id, kind]) => id === mcId && kind === 'account_profile')).toHaveLength(3);
});

test('a form changes only what the person changed in it', async () => {
  const { bridge, mcId } = await startSignedIn({ as: 'owner' });
  const opened = { name: 'Tender', notes: 'Old', identifier: null };
  const { recordId } = await bridge.recordsSave(mcId, 'asset', { body: opened });
  await bridge.recordsSave(mcId, 'asset', { recordId, body: { ...opened, name: 'Jet', identifier: 'HIN-1' } });
  // Three versions meet here. The name was changed both in the store (Jet) and in the form (Chase
  // boat), so the stored one stands. The notes were changed only in the form, so New is taken. The
  // identifier was left alone in the form, so its null must not wipe out HIN-1.
  const typed = { ...opened, name: 'Chase boat', notes: 'New' };
  const saved = await bridge.recordsSave(mcId, 'asset', { recordId, body: typed, opened });
  expect(saved.body).toEqual({ name: 'Jet', notes: 'New', identifier: 'HIN-1' });
  const { lostEntries } = await bridge.syncLogStatus();
  expect(lostEntries).toMatchObject([{ name: 'Jet', fields: [{ yours: 'Chase boat', stands: 'Jet' }] }]);

  const [lost] = lostEntries;
  // Applying the lost entry again puts Chase boat over Jet, leaves the other fields as they were
  // merged, and takes the entry off the list.
  const { lostEntries: left } = await bridge.syncLostAgain(lost?.id ?? 0);
  expect(left).toEqual([]);
  expect(await bridge.recordsList(mcId, 'asset')).toMatchObject([{ body: { ...saved.body, name: 'Chase boat' } }]);
});

test('a refused save writes nothing', async () => {
  const { bridge, mcId } = await startSignedIn({ as: 'captain' });
  addRecord(mcId, 'profile', 'account_profile');
  // This row belongs to a second company, for the check that an id from elsewhere cannot be saved
  // over.
  addRecord(addBank(), 'foreign', 'dashboard_layout');
  const saveLayout = (input: object) => bridge.recordsSave(mcId, 'dashboard_layout', { body: { a: 1 }, ...input });
  await expect(bridge.recordsSave(mcId, 'asset', {})).rejects.toThrow('manage people');
  await expect(bridge.recordsDelete(mcId, 'profile')).rejects.toThrow('manage people');
  // A captain may save layouts, so the kind that is passed gets through. The refusal comes from
  // the kind of the stored record, without which a permitted kind would open the way to
  // overwriting any record by its id.
  await expect(saveLayout({ recordId: 'profile' })).rejects.toThrow('manage people');
  await expect(saveLayout({ recordId: 'foreign' })).rejects.toThrow('Record belongs to another account');
  await expect(saveLayout({ body: { a: 'x'.repeat(200_000) } })).rejects.toThrow('Record too large');
  // This body is under the limit for a record, which the one before broke, but over the lower
  // limit for sharing.
  await expect(saveLayout({ body: { a: 'x'.repeat(66_000) } })).rejects.toThrow('too large to share with the company');
  // Called directly, `saveRecord` throws at once instead of rejecting, hence the arrow function.
  expect(() => saveRecord(mcId, 'note', {})).toThrow('Unknown record kind: note');
  expect(outboxRows()).toEqual([]);
});

test('the records of pay and payments that the log brought are not handed to a page', async () => {
  const { bridge, mcId } = await startSignedIn({ as: 'captain' });
  addRecord(mcId, 'pay', 'payroll_employee', '{"iban":"HR12"}');
  // The row is in the table, so the empty answer comes from the check of the kind and not from a
  // lack of data.
  expect(await bridge.recordsList(mcId, 'payroll_employee')).toEqual([]);
  expect(await bridge.recordsListAll('payroll_employee')).toEqual([]);
});

test("a person sees their own layout, else the company's older one, and never a colleague's", async () => {
  const { mcId } = await startSignedIn({ as: 'captain' });
  // The third argument gives the id of one person's layout; without it the id is the company's.
  addRecord(mcId, singletonId(mcId, 'dashboard_layout', 'colleague'), 'dashboard_layout');
  expect(getSingleton(mcId, 'dashboard_layout')).toBeNull();
  addRecord(mcId, singletonId(mcId, 'dashboard_layout'), 'dashboard_layout', '{"of":"company"}');
  expect(getSingleton(mcId, 'dashboard_layout')?.body).toEqual({ of: 'company' });
  saveRecord(mcId, 'dashboard_layout', { body: { of: 'mine' } });
  // The own layout now stands alone in the list, and the company's is no longer shown beside it.
  expect(listRecords(mcId, 'dashboard_layout')).toMatchObject([{ body: { of: 'mine' }, rev: 1 }]);
});

test('repairs put memberships and older singletons aside without sending anything', async () => {
  const { mcId } = await startSignedIn();
  addRecord(mcId, 'member', 'relation', '{"kind":"membership"}');
  // Text that is not valid JSON must not make the relabelling fail for the rows around it.
  addRecord(mcId, 'damaged', 'relation', '{');
  addRecord(mcId, 'newer', 'vessel_particulars', '{}', '2026-02-01');
  addRecord(mcId, 'older', 'vessel_particulars');
  // Even before the repair runs, the list leaves the membership out, and it shows the damaged body
  // as an empty one.
  expect(listRecords(mcId, 'relation')).toMatchObject([{ recordId: 'damaged', body: {} }]);
  expect([relabelMemberships(), collapseSingletons()]).toEqual([1, 1]);
  expect(listRecords(mcId, 'vessel_particulars')).toMatchObject([{ recordId: 'newer' }]);
  // Relabelling leaves the revision alone, and collapsing sets `synced_rev` to it, so neither
  // repair makes anything pending.
  expect(pendingLocalRecords(mcId)).toBe(0);
});

test('a save during a push stays pending, and on equal revisions the service wins', async () => {
  const { mcId, sandbox } = await startWithoutLog();
  const save = (name: string) => saveRecord(mcId, 'vessel_particulars', { body: { name } });
  const { recordId, kind } = save('First');
  // The push reads its batch before it first waits, so it carries First at revision 1, and the
  // save on the next line makes revision 2 while the request is under way.
  const underWay = pushLocalRecords(mcId);
  save('Second');
  expect(await underWay).toEqual({ sent: 1, stale: 0, error: null });
  expect(pendingLocalRecords(mcId)).toBe(1);

  // Both sides now hold revision 2 with different bodies. The push is answered as stale, and the
  // service's copy replaces the pending one.
  sandbox.network.records.put(AURELIA, { record_id: recordId, kind, rev: 2, body: { name: 'Theirs' } });
  expect(await pushLocalRecords(mcId)).toEqual({ sent: 0, stale: 1, error: null });
  sandbox.network.records.put(AURELIA, { record_id: recordId, kind, rev: 1, body: { name: 'Older' } });
  expect((await pullLocalRecords(mcId)).adopted).toBe(0);
  expect(getSingleton(mcId, kind)).toMatchObject({ body: { name: 'Theirs' }, pending: false });
});

test('the cursor stops short of pages that were not read', async () => {
  const { mcId, sandbox } = await startWithoutLog();
  const { records } = sandbox.network;
  records.pageSize = 1;
  // With one record to a page and at most 20 pages to a kind, the first pull reads r0 to r19 and
  // the asset, which makes 21. The cursor stays before the last relation read, so the second pull
  // still finds r20, r21 and r22. Copies that it reads again have an unchanged revision and are
  // not counted.
  for (const day of range(23)) {
    records.put(AURELIA, { record_id: `r${day}`, kind: 'relation', updated_at: `2026-05-${pad2(day + 1)}` });
  }
  records.put(AURELIA, { record_id: 'latest', kind: 'asset' });
  expect((await pullLocalRecords(mcId)).adopted).toBe(21);
  expect((await pullLocalRecords(mcId)).adopted).toBe(3);
});

test('a failed push is reported; a missing route only pauses both directions', async () => {
  const { mcId, sandbox } = await startWithoutLog();
  saveRecord(mcId, 'asset', { body: { name: 'Tender' } });
  sandbox.failNext(POST_RECORDS, { status: 500 });
  expect((await syncLocalRecords(mcId)).error).toMatch(/^HTTP 500/);
  // The asset is still pending after the failure, so this sync has something to post and meets the
  // missing route.
  sandbox.failNext(POST_RECORDS, { status: 404 });
  const before = sandbox.requests().length;
  expect(await syncLocalRecords(mcId)).toEqual({ error: null });
  await syncLocalRecords(mcId);
  // The one request is the post that got the 404. It paused the route, so neither the pull of that
  // sync nor the whole next sync sent anything.
  expect(sandbox.requests()).toHaveLength(before + 1);
});
