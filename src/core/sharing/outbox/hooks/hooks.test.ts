/*
 * Checks how local changes to notes, categories, documents and payments become rows of the outbox,
 * and how a payment from the log moves the local row. Tests change the store or call a hook, then
 * compare `outboxRows()` with the expected revision and state. `answerBatch()` between two changes
 * decides the outcome: a row still waiting is rewritten under its revision, while a change after
 * the answer gets a new row with the next one. All tests share `mcId`, set anew before each.
 */
import { beforeEach, expect, test } from 'vitest';
import { sql } from '#core/store/db';
import { startOfflineCore } from '#testing/core';
import { addBank, COMPANY_UID, insertRow } from '#testing/fixtures/store';
import { answerBatch, outboxRows } from '#testing/outbox';
import { noteSentObject } from '../../objects';
import { queueDoc } from './documents';
import { hooksActive, queueCategoryChoice, queueEachIfChanged, queueNote, withoutHooks } from './index';
import { loggedPayState, moveOrderRow, queuePayment } from './payments';

let mcId: number;

beforeEach(async () => {
  await startOfflineCore();
  mcId = addBank();
});

/**
 * The upper-case `N1` comes out as `qz:rec:n1`, and `offline: 1` as `created_offline` on the
 * queued row.
 */
function note(rev: number, body: string) {
  const authorship = { author_kind: 'thistlecomb', author_label: 'Mara', device_label: 'Desk', offline: 1 };
  const times = { client_created_at: null, client_updated_at: null, deleted_at: null };
  return { note_id: 'N1', managed_client_id: mcId, transfer_id: '501', body, rev, ...authorship, ...times };
}

/**
 * `document_path` and `approval_request_json` are there to show what leaves this Mac: the path is
 * not in the shared state, while the approval is, parsed into `approval_request`.
 */
function addPayment(status: string): number {
  const local = { document_path: '/private/bill.pdf', approval_request_json: '{"by":"Mara"}' };
  return insertRow('outgoing_payments', {
    managed_client_id: mcId,
    amount: 120,
    currency: 'EUR',
    idempotency_key: 'k1',
    status,
    ...local,
  });
}

test('two offline edits of one note leave one row', () => {
  // The note's own `rev` of 1, then 2, does not set the entry's: the log has taken nothing yet, so
  // the merged row stays at revision 1.
  queueNote(note(1, 'Fuel'));
  queueNote(note(2, 'Fuel, Split'));
  expect(outboxRows()).toMatchObject([
    {
      object: 'qz:rec:n1',
      rev: 1,
      created_offline: 1,
      state: { transfer_id: '501', body: 'Fuel, Split', deleted: false },
    },
  ]);
});

test('a batch merges repeats and queued objects, and goes on from the revision in the log', () => {
  const txn = (object: string, amount: number) => ({ object, type: 'txn', state: { amount } });
  const sent = { company_uid: COMPANY_UID, type: 'txn', evt: 'e', seq: 1, body_sha: 's', deleted: 0 };
  noteSentObject({ ...sent, object: 'logged', rev: 4 });
  queueEachIfChanged(mcId, [txn('queued', 1)]);
  // `twice` keeps the place of its first mention but the amount of its last, 4. `logged` was noted
  // at revision 4, so its row gets 5.
  queueEachIfChanged(mcId, [txn('twice', 1), txn('logged', 2), txn('queued', 3), txn('twice', 4)]);
  expect(outboxRows()).toMatchObject([
    { object: 'queued', rev: 1, state: { amount: 3 } },
    { object: 'twice', rev: 1, state: { amount: 4 } },
    { object: 'logged', rev: 5, state: { amount: 2 } },
  ]);
});

test('a refused change that a person dropped is queued again only once it has changed', () => {
  const share = (amount: number) => queueEachIfChanged(mcId, [{ object: 'dropped', type: 'txn', state: { amount } }]);
  share(1);
  sql('DELETE FROM entries_outbox').run();
  // The same amount queues nothing although the outbox is empty, so the comparison cannot rest on
  // the outbox rows alone.
  share(1);
  expect(outboxRows()).toEqual([]);
  share(2);
  expect(outboxRows()).toMatchObject([{ rev: 1, state: { amount: 2 } }]);
});

test('hooks stay off until the outermost suppression ends, even by a throw', () => {
  withoutHooks(() => {
    // The inner suppression ends by a throw while the outer still runs. If its end simply switched
    // the hooks on, the next `queueNote` would return a row.
    expect(() => withoutHooks(() => JSON.parse(''))).toThrow();
    expect(queueNote(note(1, 'Received'))).toBeNull();
  });
  expect(hooksActive()).toBe(true);
});

test('clearing a category choice deletes its object', () => {
  queueCategoryChoice(mcId, '501', 'Insurance');
  answerBatch();
  queueCategoryChoice(mcId, '501', null);
  const [chosen, cleared] = outboxRows();
  expect(chosen?.state).toMatchObject({ category: 'Insurance', category_source: 'manual' });
  expect(cleared).toMatchObject({ object: chosen?.object, op: 'delete', rev: 2 });
});

test('a document is shared once its file is, and a change undone is withdrawn', () => {
  const sha = 'ab'.repeat(32);
  // The hash is stored in upper case because the document's key is lower-cased: object and blob
  // must both carry the lower-case form.
  const id = insertRow('parsed_invoices', { managed_client_id: mcId, file_hash: sha.toUpperCase() });
  expect(queueDoc(id)).toBeNull();
  insertRow('hosted_documents', { invoice_id: id, managed_client_id: mcId, uploaded: 1 });
  queueDoc(id);
  expect(outboxRows()).toMatchObject([{ object: `qz:doc:${sha}`, blob: sha, rev: 1 }]);
  answerBatch();

  insertRow('document_links', { managed_client_id: mcId, invoice_id: id, transfer_id: '501', status: 'active' });
  const rowId = queueDoc(id);
  // The row at revision 2 is unsigned, so `queueDocEntry` rewrites it and returns the same id.
  sql("UPDATE document_links SET transfer_id = '502'").run();
  expect(queueDoc(id)).toBe(rowId);
  expect(outboxRows()[1]).toMatchObject({ rev: 2, state: { links: [{ transfer_id: '502' }] } });
  // Without links the body hashes to what the log already holds, so the waiting row is withdrawn
  // and only the answered one is left.
  sql('DELETE FROM document_links').run();
  expect(queueDoc(id)).toBeNull();
  expect(outboxRows()).toHaveLength(1);
});

test('a payment never falls below what the log carried, but may end', () => {
  const id = addPayment('executed');
  // Each status is queued and answered before the next, so every step is measured against what the
  // log last carried.
  const states = ['executed', 'pending', 'failed'].map((status) => {
    sql('UPDATE outgoing_payments SET status = ?').run(status);
    queuePayment(id);
    answerBatch();
    return outboxRows().at(-1)?.state;
  });
  expect(states).toMatchObject([{ state: 'sent' }, { state: 'sent', app_status: 'pending' }, { state: 'failed' }]);
  expect(states[0]).toMatchObject({ amount: 120, approval_request: { by: 'Mara' } });
  expect(states[0]).not.toHaveProperty('document_path');
  expect(loggedPayState(COMPANY_UID, outboxRows()[0]?.object ?? '')).toBe('failed');
});

test('a received payment moves the row forwards only', () => {
  addPayment('pending');
  const receive = (fields: object) => moveOrderRow({ idempotency_key: 'k1', ...fields });
  const executed = {
    state: 'sent',
    app_status: 'executed',
    bank_transfer_id: 77,
    executed_at: '2026-06-01',
    error: 'old',
  };
  expect(receive(executed)).toEqual({ moved: true, from: 'pending', to: 'executed' });
  // `app_status` counts beside `state`: `sent` with `pending` ranks as `approved`, behind the
  // executed row.
  expect(receive({ state: 'sent', app_status: 'pending' })).toMatchObject({
    moved: false,
    why: 'state approved is behind sent',
  });
  expect(receive({ state: 'posted', bank_transfer_id: 'other' }).moved).toBe(true);
  expect(receive(executed)).toMatchObject({ moved: false, why: 'state sent is behind posted' });
  const row = sql('SELECT status, bank_transfer_id, executed_at, error FROM outgoing_payments').get();
  // The bank's id is stored as text and the later `other` does not replace it. The date outlasts
  // an entry that names none, and the error sent with an executed payment is not kept.
  expect(row).toEqual({ status: 'posted', bank_transfer_id: '77', executed_at: '2026-06-01', error: null });
});
