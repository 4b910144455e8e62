/*
 * Runs entries of the log through the whole way of applying them and checks what is answered,
 * stored, held and still to be sent. `receive` makes an entry and applies it at once, while
 * `entry` only makes one, so that a test can alter it or apply it with hooks of its own. A null
 * state stands for a deletion. answerBatch plays the service that accepts what waits in the
 * outbox, so whether a test calls it before or after an incoming entry decides if there is a
 * conflict. The notes are compared word for word.
 */
import { generateKeyPairSync } from 'node:crypto';
import { expect, test } from 'vitest';
import { GENESIS_HASH } from '#core/network/chain';
import { publicKeyB64 } from '#core/network/ed25519';
import { deviceId } from '#core/network/installation';
import { rememberServerDevice } from '#core/network/registry';
import { listLost } from '#core/sharing/lost-changes';
import { loggedObject, priorState } from '#core/sharing/objects';
import { queueEntry } from '#core/sharing/outbox';
import { deleteRecord, getSingleton, listRecords, saveRecord } from '#core/sharing/records/local';
import { db, sql } from '#core/store/db';
import { logOf, OTHER_DEVICE, startWithLog } from '#testing/fixtures/log';
import { addBank, COMPANY_UID, column, insertRow } from '#testing/fixtures/store';
import { answerBatch, outboxRows } from '#testing/outbox';
import { positionsOf } from '../appliers/records/positions';
import { applyHooks } from '../engine/deps';
import { applyEntry } from '.';
import { replayHeld } from './held';

const NOTE = 'qz:rec:n1';
const note = (body: string, transfer_id = 't-1') => ({ transfer_id, body });

test('the latest revision of a note wins, stays on its transaction, and is not shared again', async () => {
  const { receive, apply } = await startWithLog();
  receive('rec.note', NOTE, note('first'));
  // The revision skips 2, which is no obstacle. The entry also names another transaction, but only
  // its body is taken over.
  const { entry } = receive('rec.note', NOTE, note('second', 't-2'), { rev: 3, seq: 10 });
  expect(apply(entry).result.note).toBe('already applied');
  // Two entries can lose in two ways: by a lower revision, as here, or by an equal one with a
  // lower seq, as the twin below with 9 against 10.
  expect(receive('rec.note', NOTE, note('old'), { rev: 2 }).result.note).toBe('rev 2 behind 3');
  expect(column("SELECT transfer_id || ' ' || body FROM transaction_notes")).toEqual(['t-1 second']);
  expect(receive('rec.note', NOTE, note('twin'), { rev: 3, seq: 9 }).result.note).toBe('rev 3: an earlier entry');

  receive('rec.note', NOTE, null);
  expect(column('SELECT body FROM transaction_notes WHERE deleted_at IS NOT NULL')).toEqual(['second']);
  // What came from the log must not be queued to go back to it.
  expect(outboxRows()).toEqual([]);
});

test('a change that waits to be sent is joined with what others wrote first, here as in the log', async () => {
  const { mcId, receive } = await startWithLog();
  const save = (body: object) => saveRecord(mcId, 'vessel_particulars', { body });
  const theirs = (body: object) => receive('rec.vessel_particulars', object, { body });
  const object = `qz:rec:${save({ name: 'Aurelia' }).recordId}`;
  // The first save is accepted as rev 1, which makes it the common base for the two saves and the
  // foreign entry that follow.
  answerBatch();
  save({ name: 'Aurelia II' });
  save({ name: 'Aurelia II', flag: 'MT' });
  // Both sides changed the name, so the one that reached the log first stands. The port comes from
  // them and the flag from here. The joined change is now made on their rev 2 and waits as rev 3.
  theirs({ name: 'Aurora', port: 'Valletta' });
  const joined = { body: { name: 'Aurora', port: 'Valletta', flag: 'MT' }, rev: 3, pending: true };
  expect(getSingleton(mcId, 'vessel_particulars')).toMatchObject(joined);
  expect(outboxRows().at(-1)).toMatchObject({ status: 'queued', rev: 3, made_on: 2, state: { body: joined.body } });
  // Only the name is lost, since the flag found its place in the joined body.
  expect(listLost()).toMatchObject([
    { stands: { body: { name: 'Aurora' } }, wished: { body: { name: 'Aurelia II' } } },
  ]);

  // What the log held before is no news to a change that was made on it.
  const older = receive('rec.vessel_particulars', object, { body: {} }, { rev: 2 });
  expect(older.result.note).toBe('rev 2: a change that waits here knew of it');
  answerBatch();
  expect(getSingleton(mcId, 'vessel_particulars')).toMatchObject({ ...joined, pending: false });
});

test('the first conflict after the update finds the state that both had seen', async () => {
  const { core, mcId, receive, entry } = await startWithLog();
  const [tender, item] = [`qz:rec:${saveRecord(mcId, 'asset', { body: { name: 'Tender' } }).recordId}`, 'qz:prov:1'];
  answerBatch();
  receive('prov.item', item, { name: 'Flour', unit: 'kg' });
  // Takes the store back to what it was before the update: no states with the objects, an empty
  // outbox, and no columns for what a change was made on. The restart then has to bring all of it
  // back.
  sql('UPDATE sync_objects SET state = NULL').run();
  sql('DELETE FROM entries_outbox').run();
  db().exec('ALTER TABLE entries_outbox DROP COLUMN made_on; ALTER TABLE entries_outbox DROP COLUMN base');
  await core.restart();

  // One change is to a record, the other to an object that is only queued, because the two have
  // their earlier state in different places.
  saveRecord(mcId, 'asset', { recordId: tender.slice('qz:rec:'.length), body: { name: 'Tender', notes: 'New' } });
  queueEntry({ mcId, object: item, type: 'prov.item', state: { name: 'Flour', unit: 'kg', dept: 'galley' } });
  const { apply } = logOf();
  apply(entry('rec.asset', tender, { body: { name: 'Jet' } }));
  apply(entry('prov.item', item, { name: 'Rye', unit: 'kg' }));
  // With the common base known, the name is seen as changed by them alone, and the notes and the
  // department as added here. Without it, the unchanged "Tender" and "Flour" would look like
  // wishes that lost, and listLost would not be empty.
  expect(outboxRows().map(({ state }) => state.body ?? state)).toEqual([
    { name: 'Jet', notes: 'New' },
    { name: 'Rye', unit: 'kg', dept: 'galley' },
  ]);
  expect(listLost()).toEqual([]);
});

test('an edit undoes a deletion, and whoever deleted is told', async () => {
  const { mcId, receive } = await startWithLog();
  const save = () => saveRecord(mcId, 'asset', { body: { name: 'Tender' } }).recordId;
  // One deletion is accepted before the edit arrives, the other still waits in the outbox. Both
  // have to give way.
  const [waiting, sent] = [save(), save()];
  answerBatch();
  deleteRecord(mcId, sent);
  answerBatch();
  deleteRecord(mcId, waiting);
  for (const id of [waiting, sent]) receive('rec.asset', `qz:rec:${id}`, { body: { name: 'Tender', notes: 'Sold' } });
  expect(listRecords(mcId, 'asset').map(({ body }) => body.notes)).toEqual(['Sold', 'Sold']);
  // The vault tells of its own rows.
  const payee = { mcId, object: 'qz:rec:payee', type: 'rec.beneficiary' };
  // Written first and then deleted, each step accepted on its own, so that the edit below meets a
  // deletion that the log already has.
  for (const state of [{ name: 'Fuel' }, null]) {
    queueEntry({ ...payee, state });
    answerBatch();
  }
  receive(payee.type, payee.object, { name: 'Fuel dock' });
  // A null wish is a deletion. There are two, for the assets, and none for the payee.
  expect(listLost().map(({ wished }) => wished)).toEqual([null, null]);
});

test('of two edits that undo a deletion, each takes only what it changed', async () => {
  const { mcId, receive } = await startWithLog();
  const body = { name: 'Tender', valueCents: 100 };
  const { recordId } = saveRecord(mcId, 'asset', { body });
  answerBatch();
  // This waits while a deletion and then an edit arrive. Against the base of "Tender" and 100, it
  // changed only the name and the later edit only the value, so the result has both and nothing is
  // lost.
  saveRecord(mcId, 'asset', { recordId, body: { ...body, name: 'Chase boat' } });
  receive('rec.asset', `qz:rec:${recordId}`, null, { rev: 2 });
  receive('rec.asset', `qz:rec:${recordId}`, { body: { ...body, valueCents: 200 } }, { rev: 3 });
  expect(listRecords(mcId, 'asset')).toMatchObject([{ body: { name: 'Chase boat', valueCents: 200 } }]);
  expect(listLost()).toEqual([]);
});

test('an immutable entry is not rewritten, not even by a later revision', async () => {
  const { receive } = await startWithLog();
  receive('stmt', 'qz:stmt:i', { total: 1 });
  const rewritten = receive('stmt', 'qz:stmt:i', { total: 2 }, { rev: 2 });
  expect(rewritten.result).toMatchObject({ applied: 'skipped', note: 'immutable: a different body for the same id' });
  // Even with the service's device known, a deletion by somebody else does not remove what was
  // first written.
  rememberServerDevice({ qzid: `qz:device:${'5'.repeat(64)}`, pubkey: 'k'.repeat(43) });
  receive('stmt', 'qz:stmt:i', null, { rev: 3 });
  expect(priorState(COMPANY_UID, 'qz:stmt:i')).toEqual({ total: 1 });
});

test('an entry that does not verify changes nothing and is not held', async () => {
  const { ctx, entry, apply } = await startWithLog();
  const genuine = entry('rec.note', NOTE, note('hello'));
  // The body no longer fits the id, so the entry fails before its signature matters. The next case
  // leaves the entry whole and hands out a foreign public key, so only the signature can fail.
  expect(apply({ ...genuine, body: '{}' }).result.note).toBe('id does not match the canonical form (2170)');
  const publicKeyOf = () => publicKeyB64(generateKeyPairSync('ed25519').privateKey);
  expect(applyEntry(ctx, genuine, GENESIS_HASH, { ...applyHooks(), publicKeyOf })).toMatchObject({
    applied: 'failed',
    note: 'signature does not verify (2171)',
  });
  // Neither table has a row: nothing to try again at a later launch and no state to build on.
  expect(column('SELECT seq FROM sync_held UNION ALL SELECT seq FROM sync_objects')).toEqual([]);
});

test('what this device wrote is recorded but not applied', async () => {
  const { ctx, entry } = await startWithLog();
  // Lets the device that signs the fixture's entries count as this one.
  const hooks = { ...applyHooks(), ownDevice: () => OTHER_DEVICE };
  const own = entry('rec.category', 'qz:rec:c', { category: 'Fuel' }, { rev: 4 });
  const { object, type, op, rev, body, body_sha, at, evt } = own;
  insertRow('entries_outbox', { company_uid: COMPANY_UID, object, type, op, rev, body, body_sha, at, evt });
  expect(applyEntry(ctx, own, GENESIS_HASH, hooks).note).toBe('this device wrote it');
  // The object's state and revision must be kept even so, because later entries are compared with
  // them. The rev 3 that follows does not replace rev 4.
  expect(loggedObject(COMPANY_UID, 'qz:rec:c')).toMatchObject({ rev: 4, state: own.body });
  applyEntry(ctx, entry('rec.category', 'qz:rec:c', { category: 'Older' }, { rev: 3 }), GENESIS_HASH, hooks);
  expect(priorState(COMPANY_UID, 'qz:rec:c')).toEqual({ category: 'Fuel' });
});

test('only the service can say that an entry came from this device', async () => {
  const { ctx, entry } = await startWithLog();
  const copy = entry('rec.note', NOTE, { ...note('x'), origin_device: deviceId() });
  const outcome = (service: string | null) =>
    applyEntry(ctx, copy, GENESIS_HASH, { ...applyHooks(), serviceDevice: () => service }).applied;
  // The body names this device as its origin both times. Without a known service that claim is
  // ignored and the note is applied. Once the signing device is the service, the claim is believed
  // and the entry skipped.
  expect([null, OTHER_DEVICE].map(outcome)).toEqual(['applied', 'skipped']);
});

test('a payment never moves backwards, not even by way of a refused step', async () => {
  const { mcId, receive } = await startWithLog();
  const order = { managed_client_id: mcId, idempotency_key: 'k', status: 'pending', amount: 5, currency: 'EUR' };
  insertRow('outgoing_payments', order);
  const step = (state: string) => receive('pay', 'qz:pay:p', { state, idempotency_key: 'k' }).result.note;
  // A refused step does not become the new measure: after "draft" is turned down, "approved" is
  // still compared with "sent". "posted" goes forward, and after it neither a cancellation nor an
  // unknown state changes the row.
  expect(['sent', 'draft', 'approved', 'posted', 'cancelled', 'paid'].map(step)).toEqual([
    null,
    'state draft is behind sent',
    'state approved is behind sent',
    null,
    'a posted order cannot become cancelled',
    'unknown state paid — kept until the app knows it',
  ]);
  expect(column('SELECT status FROM outgoing_payments')).toEqual(['posted']);
});

test('a failing applier is undone and held, and tried at each launch', async () => {
  const { receive, apply } = await startWithLog();
  const replay = () => replayHeld(new Set([COMPANY_UID]), (_uid, entry) => apply(entry).result.applied);
  // FAIL in SQLite stops the statement but leaves the row that it has already inserted. So the
  // note is gone only if the applying code itself undoes it.
  db().exec("CREATE TRIGGER full AFTER INSERT ON transaction_notes BEGIN SELECT RAISE(FAIL, 'no room'); END");
  expect(receive('rec.note', NOTE, note('a')).result).toMatchObject({ applied: 'failed', note: 'no room' });
  expect(receive('hull.scan', 'qz:scan:1', {}).result.note).toBe('unknown type (2180) — kept until the app knows it');
  receive('pay', 'qz:pay:p', { state: 'recalled' });
  // Three are held: the failed note, the unknown type and the unknown payment state. Six rounds
  // show that none is given up after some number of tries.
  for (let launch = 0; launch < 6; launch++) expect(replay()).toMatchObject({ applied: 0, kept: 3 });

  receive('rec.note', 'qz:rec:n2', note('b'));
  db().exec('DROP TRIGGER full');
  // With the trigger gone both notes go in. The other two stay held, since the app still does not
  // know them.
  expect(replay()).toMatchObject({ applied: 2, kept: 2 });
  expect(column('SELECT body FROM transaction_notes')).toEqual(['a', 'b']);
  expect(column('SELECT applied FROM sync_entries ORDER BY seq')).toEqual(['applied', 'skipped', 'skipped', 'applied']);
});

test("one company's log cannot touch another company's note, record or payment", async () => {
  const { mcId, receive } = await startWithLog();
  receive('rec.note', NOTE, note('ours'));
  receive('rec.asset', 'qz:rec:a1', { body: { name: 'Tender' } });
  const order = { managed_client_id: mcId, idempotency_key: 'k', status: 'pending', amount: 5, currency: 'EUR' };
  insertRow('outgoing_payments', order);

  const otherUid = '11111111-2222-4333-8444-555555555555';
  addBank('Other', { tolvik_uid: otherUid });
  const other = logOf(otherUid);
  // Rev 9 is far ahead of what is stored, so the revision cannot be what turns the entry away.
  // Only the owner of the row can.
  other.receive('rec.note', NOTE, note('theirs'), { rev: 9 });
  other.receive('rec.note', NOTE, null);
  other.receive('rec.asset', 'qz:rec:a1', { body: {} }, { rev: 9 });
  // Names the same key as the first company's order, which must still be pending afterwards.
  other.receive('pay', 'qz:pay:p', { state: 'cancelled', idempotency_key: 'k' });
  expect(column('SELECT body FROM transaction_notes WHERE deleted_at IS NULL')).toEqual(['ours']);
  expect(column("SELECT body FROM records WHERE kind = 'asset'")).toEqual(['{"name":"Tender"}']);
  expect(column('SELECT status FROM outgoing_payments')).toEqual(['pending']);
});

test('records keep their kind and last body through a delete, and a company has one profile', async () => {
  const { receive } = await startWithLog();
  receive('rec.relation', 'qz:rec:r1', { body: { kind: 'membership' } });
  // The delete brings no body, so both the kind and the body come from the stored row. r2 was
  // never stored, so its deletion leaves a row with an empty body.
  receive('rec.relation', 'qz:rec:r1', null);
  receive('rec.payroll_person', 'qz:rec:r2', null);
  expect(column("SELECT kind || ' ' || body FROM records WHERE deleted_at IS NOT NULL")).toEqual([
    'membership {"kind":"membership"}',
    'payroll_employee {}',
  ]);
  // The newer profile arrives first. The one that stays is chosen by client_updated_at and not by
  // the order of arrival.
  receive('rec.account_profile', 'qz:rec:new', { body: {}, client_updated_at: '2026-06-02' });
  receive('rec.account_profile', 'qz:rec:old', { body: {}, client_updated_at: '2026-06-01' });
  expect(column('SELECT record_id FROM records WHERE deleted_at IS NULL')).toEqual(['new']);

  // A body that is not an object is kept as its text.
  receive('bill', 'qz:bill:1', 42);
  expect(loggedObject(COMPANY_UID, 'qz:bill:1')?.state).toBe('42');
  receive('rec.company_rules', 'qz:rec:rules', { limit: 5 });
  expect(priorState(COMPANY_UID, 'qz:rec:rules')).toEqual({ limit: 5 });
});

test('positions are valid, in order and one for each time', () => {
  const at = (ts: string, fields = {}) => ({ ts: `2026-06-01T${ts}:00Z`, lat: 43.5, lon: '7.1', ...fields });
  // The second position for 11:00 replaces the first. Its nav_status of 16 becomes null while the
  // rest of it stays, but a latitude of 91 costs the whole position. That leaves two, with 10:00
  // in front.
  const positions = [at('11:00'), at('10:00'), at('11:00', { nav_status: 16, sog: 9 }), at('12:00', { lat: 91 })];
  expect(positionsOf({ mmsi: 229000001, positions })).toMatchObject({
    mmsi: '229000001',
    list: [
      { ts: '2026-06-01T10:00:00.000Z', lon: 7.1 },
      { sog: 9, nav_status: null },
    ],
  });
});
