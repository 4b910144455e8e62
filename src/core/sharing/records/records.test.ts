/*
 * Checks how rows of the payroll and payment tables become shared records. Staging compares the
 * rows with what was shared before, and the changes then leave through the sync log's outbox or
 * over the records route. Records can also be adopted from the vault or the network, after which
 * they must not go back as changes. Each test gets a fresh sign-in as manager, which the helpers
 * reach through `core` and `mcId`.
 */
import { beforeEach, expect, test } from 'vitest';
import { sql } from '#core/store/db';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { HOUR_MS } from '#shared/days';
import { insertRow } from '#testing/fixtures/store';
import { answerBatch, outboxRows } from '#testing/outbox';
import { startSignedIn } from '#testing/sign-in';
import { adoptNetworkRecord, adoptVaultRecord } from './adopt';
import { queueRecordRows, stageRecords, withRecordEntries } from './index';
import { recordIdOfRow } from './kinds';
import { skippedRecords } from './skipped';
import { holderOf, pendingRecords } from './state';
import { syncRecords, syncRecordsUnderLog } from './sync';

const POST_RECORDS = /POST .*\/records$/;

let core: Awaited<ReturnType<typeof startSignedIn>>;
let mcId: number;

beforeEach(async () => {
  core = await startSignedIn({ as: 'manager' });
  ({ mcId } = core);
});

/**
 * Inserts without making entries, so the row is shared only once a test queues, stages or syncs.
 */
function add(table: string, row: Record<string, string | number>): number {
  return insertRow(table, { managed_client_id: mcId, ...row });
}

/** Runs a write, and answers the entries that it made. */
function entriesOf(statement: string): string[] {
  withRecordEntries(mcId, () => sql(statement).run());
  // Read before the batch is answered, because afterwards the entries are no longer queued.
  // Answering them also keeps them out of the next call's result.
  const made = outboxRows().filter(({ status }) => status === 'queued');
  answerBatch();
  return made.map(({ type, op, rev }) => `${type} ${op} ${rev}`);
}

test('an employee is shared with a profile that holds no pay data and follows only what it shows', () => {
  add('payroll_employees', { full_name: ' Ana Horvat ', iban: 'HR12 1001 0051 8630 0016 0', tax_id: '123' });
  // One row makes two records, the payroll person and the crew profile.
  expect(queueRecordRows(mcId)).toBe(2);
  // An exact match, so a tax id or a full IBAN in the profile would fail here. The name is
  // trimmed, and the IBAN keeps its first four and last four characters without the spaces, HR12
  // and 0160.
  expect(outboxRows('rec.crew_profile')[0]?.state.body).toEqual({
    employee_record_id: recordIdOfRow(mcId, 'payroll_employees', 1),
    name: 'Ana Horvat',
    qzid: outboxRows('rec.crew_profile')[0]?.object,
    iban_masked: 'HR12 •••• 0160',
    local_id: '1',
  });
  answerBatch();
  expect(queueRecordRows(mcId)).toBe(0);
  // The tax id is not part of the profile, so only the payroll person moves to revision 2.
  expect(entriesOf("UPDATE payroll_employees SET tax_id = '456'")).toEqual(['rec.payroll_person upsert 2']);
  expect(entriesOf("UPDATE payroll_employees SET status = 'inactive'")).toEqual([
    'rec.payroll_person upsert 3',
    'rec.crew_profile delete 2',
  ]);
});

test('a payee deleted and saved again is the same record', () => {
  const save = `INSERT INTO saved_beneficiaries (managed_client_id, name, iban) VALUES (${mcId}, 'Marina', 'HR1')`;
  // The new row continues at revision 3, so the deleted record's id and count of revisions were
  // still known.
  expect([save, 'DELETE FROM saved_beneficiaries', save].flatMap(entriesOf)).toEqual([
    'rec.beneficiary upsert 1',
    'rec.beneficiary delete 2',
    'rec.beneficiary upsert 3',
  ]);
});

test('a second row with a record id that is taken is left out, and warned of once', () => {
  // Each odd value has a fallback to check: the blank name becomes the label of the type, the
  // unknown status becomes confirmed, and the hash is put in lower case.
  add('payroll_certificates', {
    name: ' ',
    type: 'medical',
    status: 'odd',
    vault_uid: 'v1',
    file_sha256: 'AB'.repeat(32),
  });
  queueRecordRows(mcId);
  const qzid = `qz:doc:${'ab'.repeat(32)}`;
  expect(outboxRows()[0]?.state.body).toMatchObject({ name: 'Medical (ENG1)', status: 'confirmed', qzid, uid: 'v1' });
  // The twin claims the id that the first row already goes by.
  add('payroll_certificates', {
    name: 'Twin',
    network_record_id: recordIdOfRow(mcId, 'payroll_certificates', 1) ?? '',
  });
  // Staged twice on purpose: the row is left out both times, but the log may carry only one
  // warning.
  stageRecords(mcId);
  stageRecords(mcId);
  expect(skippedRecords(mcId)).toMatchObject([{ localId: '2', heldBy: { kind: 'crew_certificate', localId: '1' } }]);
  expect(core.logText().match(/left out of sharing/g)).toHaveLength(1);
});

test('adopted rows are not sent back', () => {
  add('payroll_rule_verifications', { rule_pack: 'mt', rule_version: '2026', verified_by: 'Mara' });
  adoptVaultRecord(mcId, 'payroll_rule_verifications', 'mt@2026', 'from-vault');
  const id = add('payroll_certificates', { name: 'Visa', network_record_id: 'from-phone' });
  // Adopted at revision 4, so the first change made here goes out as 5.
  adoptNetworkRecord(mcId, 'payroll_certificates', 'crew_certificate', id, 'from-phone', 4);
  expect(stageRecords(mcId)).toBe(0);
  expect(entriesOf("UPDATE payroll_certificates SET name = 'Schengen visa'")).toEqual([
    'rec.crew_certificate upsert 5',
  ]);
});

test('an employee from the vault brings the crew profile, which ends when they leave', () => {
  const [ana, left] = ['active', 'inactive'].map((status) => add('payroll_employees', { full_name: status, status }));
  const adopt = () => {
    // Only the employee is adopted by name. That staging then finds nothing to send shows that the
    // profile was brought along.
    for (const id of [ana, left]) adoptVaultRecord(mcId, 'payroll_employees', id ?? 0);
    return stageRecords(mcId);
  };
  expect(adopt()).toBe(0);
  // Changed without entries, as if the vault had brought it. Adopting again ends the profile here
  // too, instead of queueing its deletion.
  sql("UPDATE payroll_employees SET status = 'inactive'").run();
  expect(adopt()).toBe(0);
  expect(entriesOf("UPDATE payroll_employees SET status = 'active' WHERE full_name = 'active'")).toEqual([
    'rec.payroll_person upsert 2',
    'rec.crew_profile upsert 2',
  ]);
});

test('kinds that the log lacks take the route; a change made meanwhile stays pending, and a stale one yields', async () => {
  const held = core.sandbox.network.records.of(DEMO_COMPANIES.aurelia.uid);
  // The path must stay on this device, and the JSON text must arrive at the service as a real
  // array; both are checked below.
  add('payroll_contracts', { employee_name: 'Ana', contract_file_path: '/private/c.pdf', allowances_json: '[1]' });
  add('outgoing_payments', { amount: 5, currency: 'EUR', idempotency_key: 'k1' });
  add('payroll_runs', { period: '2026-05' });
  const underWay = syncRecordsUnderLog(mcId);
  // Falls while the contract is on its way, so the revision that was sent is accepted and the
  // newer one remains pending.
  withRecordEntries(mcId, () => sql("UPDATE payroll_contracts SET role = 'Chef'").run());
  expect(await underWay).toEqual({ queued: 1, sent: 1, pending: 1, error: null });
  expect([...held.values()]).toMatchObject([
    { kind: 'payroll_contract', body: { allowances_json: [1], local_id: '1' } },
  ]);
  expect(JSON.stringify([...held.values()])).not.toContain('/private');

  // Raises the service's copy above the pending one, so the next sync is answered as stale and
  // takes over revision 7.
  for (const record of held.values()) record.rev = 7;
  expect(await syncRecords(mcId)).toEqual({ sent: 0, pending: 0, stale: 1, error: null });
  expect([...held.keys()].map(holderOf)).toMatchObject([{ rev: 7, synced_rev: 7 }]);
});

test('a service without the route is left alone for six hours', async () => {
  add('payroll_providers', { name: 'Crew Pay Ltd' });
  core.sandbox.failNext(POST_RECORDS, { status: 404 });
  expect((await syncRecords(mcId)).error).toBe('Tolvik Online does not store these records yet');
  // The route is paused by now, so the record waits and the error is not repeated.
  expect(await syncRecords(mcId)).toEqual({ sent: 0, pending: 1, stale: 0, error: null });
  // Reaches the end of the pause exactly, and the waiting record goes out without being saved
  // again.
  await core.clock.jump(6 * HOUR_MS);
  expect((await syncRecords(mcId)).sent).toBe(1);
});

test('records that the person may not write wait without an error', async () => {
  // Leaves the person without the right to write these kinds. Both rows must then be counted as
  // pending, neither sent nor reported as failed.
  sql(`UPDATE account_access SET abilities = '["txn.read"]'`).run();
  add('payroll_providers', { name: 'Crew Pay Ltd' });
  add('payroll_runs', { period: '2026-05' });
  expect(await syncRecordsUnderLog(mcId)).toMatchObject({ queued: 0, sent: 0, error: null });
  expect(pendingRecords(mcId)).toBe(2);
});
