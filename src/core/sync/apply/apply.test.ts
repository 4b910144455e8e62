import { generateKeyPairSync } from 'node:crypto';
import { expect, test } from 'vitest';
import { GENESIS_HASH } from '#core/network/chain';
import { publicKeyB64 } from '#core/network/ed25519';
import { deviceId } from '#core/network/installation';
import { loggedObject, priorState } from '#core/sharing/objects';
import { getSingleton, saveRecord } from '#core/sharing/records/local';
import { db } from '#core/store/db';
import { logOf, OTHER_DEVICE, startWithLog } from '#testing/fixtures/log';
import { addBank, COMPANY_UID, column, insertRow } from '#testing/fixtures/store';
import { outboxRows } from '#testing/outbox';
import { positionsOf } from '../appliers/records/positions';
import { applyHooks } from '../engine/deps';
import { applyEntry } from '.';
import { replayHeld } from './held';

const NOTE = 'qz:rec:n1';
const note = (body: string, transfer_id = 't-1') => ({ transfer_id, body });

test('the latest revision of a note wins, stays on its transaction, and is not shared again', async () => {
  const { receive, apply } = await startWithLog();
  receive('rec.note', NOTE, note('first'));
  const { entry } = receive('rec.note', NOTE, note('second', 't-2'), { rev: 3, seq: 10 });
  expect(apply(entry).result.note).toBe('already applied');
  expect(receive('rec.note', NOTE, note('old'), { rev: 2 }).result.note).toBe('rev 2 behind 3');
  expect(column("SELECT transfer_id || ' ' || body FROM transaction_notes")).toEqual(['t-1 second']);
  expect(receive('rec.note', NOTE, note('twin'), { rev: 3, seq: 9 }).result.note).toBe('rev 3: an earlier entry');

  receive('rec.note', NOTE, null);
  expect(column('SELECT body FROM transaction_notes WHERE deleted_at IS NOT NULL')).toEqual(['second']);
  expect(outboxRows()).toEqual([]);
});

test.each([{ body: { name: 'Theirs' } }, null])(
  'a later change that waits to be sent outlives theirs: %j',
  async (theirs) => {
    const { mcId, receive } = await startWithLog();
    const save = (name: string) => saveRecord(mcId, 'vessel_particulars', { body: { name } });
    const object = `qz:rec:${save('First').recordId}`;
    save('Second');
    const { result } = receive('rec.vessel_particulars', object, theirs, { rev: 1 });
    expect(result.note).toBe('rev 1 behind 2, which waits here to be sent');
    expect(getSingleton(mcId, 'vessel_particulars')).toMatchObject({ body: { name: 'Second' }, pending: true });
    receive('rec.vessel_particulars', object, theirs, { rev: 2 });
    expect(getSingleton(mcId, 'vessel_particulars')?.body).toEqual(theirs?.body);
  },
);

test('an immutable entry is not rewritten, not even by a later revision', async () => {
  const { receive } = await startWithLog();
  receive('stmt', 'qz:stmt:i', { total: 1 });
  const rewritten = receive('stmt', 'qz:stmt:i', { total: 2 }, { rev: 2 });
  expect(rewritten.result).toMatchObject({ applied: 'skipped', note: 'immutable: a different body for the same id' });
});

test('an entry that does not verify changes nothing and is not held', async () => {
  const { ctx, entry, apply } = await startWithLog();
  const genuine = entry('rec.note', NOTE, note('hello'));
  expect(apply({ ...genuine, body: '{}' }).result.note).toBe('id does not match the canonical form (2170)');
  const publicKeyOf = () => publicKeyB64(generateKeyPairSync('ed25519').privateKey);
  expect(applyEntry(ctx, genuine, GENESIS_HASH, { ...applyHooks(), publicKeyOf })).toMatchObject({
    applied: 'failed',
    note: 'signature does not verify (2171)',
  });
  expect(column('SELECT seq FROM sync_held UNION ALL SELECT seq FROM sync_objects')).toEqual([]);
});

test('what this device wrote is recorded but not applied', async () => {
  const { ctx, entry, receive } = await startWithLog();
  const hooks = { ...applyHooks(), ownDevice: () => OTHER_DEVICE };
  const own = entry('rec.category', 'qz:rec:c', { category: 'Fuel' }, { rev: 4 });
  expect(applyEntry(ctx, own, GENESIS_HASH, hooks).note).toBe('this device wrote it');
  expect(loggedObject(COMPANY_UID, 'qz:rec:c')).toMatchObject({ rev: 4, state: own.body });
  applyEntry(ctx, entry('rec.category', 'qz:rec:c', { category: 'Older' }, { rev: 3 }), GENESIS_HASH, hooks);
  expect(priorState(COMPANY_UID, 'qz:rec:c')).toEqual({ category: 'Fuel' });
  expect(receive('rec.note', NOTE, { ...note('x'), origin_device: deviceId() }).result.applied).toBe('skipped');
});

test('a payment never moves backwards, not even by way of a refused step', async () => {
  const { mcId, receive } = await startWithLog();
  const order = { managed_client_id: mcId, idempotency_key: 'k', status: 'pending', amount: 5, currency: 'EUR' };
  insertRow('outgoing_payments', order);
  const step = (state: string) => receive('pay', 'qz:pay:p', { state, idempotency_key: 'k' }).result.note;
  expect(['sent', 'draft', 'approved', 'posted', 'cancelled', 'paid'].map(step)).toEqual([
    null,
    'state draft is behind sent',
    'state approved is behind sent',
    null,
    'a posted order cannot become cancelled',
    'unknown state paid',
  ]);
  expect(column('SELECT status FROM outgoing_payments')).toEqual(['posted']);
});

test('a failing applier is undone and held, and tried at five launches', async () => {
  const { receive, apply } = await startWithLog();
  const replay = () => replayHeld(new Set([COMPANY_UID]), (_uid, entry) => apply(entry).result.applied);
  db().exec("CREATE TRIGGER full AFTER INSERT ON transaction_notes BEGIN SELECT RAISE(FAIL, 'no room'); END");
  expect(receive('rec.note', NOTE, note('a')).result).toMatchObject({ applied: 'failed', note: 'no room' });
  expect(receive('hull.scan', 'qz:scan:1', {}).result.note).toBe('unknown type (2180) — kept until the app knows it');
  for (let launch = 0; launch < 6; launch++) expect(replay()).toMatchObject({ applied: 0, kept: 2 });
  expect(column('SELECT attempts FROM sync_held ORDER BY seq')).toEqual([5, 0]);

  receive('rec.note', 'qz:rec:n2', note('b'));
  db().exec('DROP TRIGGER full');
  expect(replay()).toMatchObject({ applied: 1, kept: 2 });
  expect(column('SELECT body FROM transaction_notes')).toEqual(['b']);
  expect(column('SELECT applied FROM sync_entries ORDER BY seq')).toEqual(['failed', 'skipped', 'applied']);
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
  other.receive('rec.note', NOTE, note('theirs'), { rev: 9 });
  other.receive('rec.note', NOTE, null);
  other.receive('rec.asset', 'qz:rec:a1', { body: {} }, { rev: 9 });
  other.receive('pay', 'qz:pay:p', { state: 'cancelled', idempotency_key: 'k' });
  expect(column('SELECT body FROM transaction_notes WHERE deleted_at IS NULL')).toEqual(['ours']);
  expect(column("SELECT body FROM records WHERE kind = 'asset'")).toEqual(['{"name":"Tender"}']);
  expect(column('SELECT status FROM outgoing_payments')).toEqual(['pending']);
});

test('records keep their kind and last body through a delete, and a company has one profile', async () => {
  const { receive } = await startWithLog();
  receive('rec.relation', 'qz:rec:r1', { body: { kind: 'membership' } });
  receive('rec.relation', 'qz:rec:r1', null);
  receive('rec.payroll_person', 'qz:rec:r2', null);
  expect(column("SELECT kind || ' ' || body FROM records WHERE deleted_at IS NOT NULL")).toEqual([
    'membership {"kind":"membership"}',
    'payroll_employee {}',
  ]);
  receive('rec.account_profile', 'qz:rec:new', { body: {}, client_updated_at: '2026-06-02' });
  receive('rec.account_profile', 'qz:rec:old', { body: {}, client_updated_at: '2026-06-01' });
  expect(column('SELECT record_id FROM records WHERE deleted_at IS NULL')).toEqual(['new']);

  receive('bill', 'qz:bill:1', 42);
  expect(loggedObject(COMPANY_UID, 'qz:bill:1')?.state).toBe('42');
  receive('rec.company_rules', 'qz:rec:rules', { limit: 5 });
  expect(priorState(COMPANY_UID, 'qz:rec:rules')).toEqual({ limit: 5 });
});

test('positions are valid, in order and one for each time', () => {
  const at = (ts: string, fields = {}) => ({ ts: `2026-06-01T${ts}:00Z`, lat: 43.5, lon: '7.1', ...fields });
  const positions = [at('11:00'), at('10:00'), at('11:00', { nav_status: 16, sog: 9 }), at('12:00', { lat: 91 })];
  expect(positionsOf({ mmsi: 229000001, positions })).toMatchObject({
    mmsi: '229000001',
    list: [
      { ts: '2026-06-01T10:00:00.000Z', lon: 7.1 },
      { sog: 9, nav_status: null },
    ],
  });
});
