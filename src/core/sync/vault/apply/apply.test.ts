/*
 * Runs vault parts through a real offline store and checks which rows are written, set aside, sent
 * on or refused. Most cases seed local rows, feed portable rows through `applyParts`, then read
 * the outcome with plain SQL or from the parts that a new version would carry. They share one bank
 * under a fixed connection uid, set up afresh before each test, and the order of merges within a
 * case matters, since a later one builds on what an earlier one left. The table of conflict rules
 * at the end calls the resolver directly, on rows that are never stored.
 */
import { randomUUID } from 'node:crypto';
import { beforeEach, expect, test } from 'vitest';
import { requireCtx } from '#core/network/vault/state';
import * as managed from '#core/store/managed-clients';
import { range } from '#shared/collections';
import type { JsonRecord } from '#shared/values';
import { startOfflineCore } from '#testing/core';
import { addBank, column, insertRow } from '#testing/fixtures/store';
import { buildVersion } from '../build';
import { decodePart, keyOf, partName } from '../parts';
import { specOf } from '../tables';
import { resolveRowConflict } from './conflicts';
import { applyParts } from './index';

const BANK = `bc_${'a'.repeat(24)}`;
let mcId: number;

beforeEach(async () => {
  await startOfflineCore();
  mcId = addBank();
  managed.setConnectionUid(mcId, BANK);
});

/**
 * The bank defaults to the shared one for bank-level tables and to null for the others; pass it to
 * pose as another bank. `__bank` is added before the key is computed, so the key is taken from the
 * row as it arrives. A table without a spec fails the test at once.
 */
function merge(table: string, incoming: JsonRecord[], bank = specOf(table)?.level === 'bank' ? BANK : null) {
  const spec = specOf(table) ?? expect.unreachable();
  const rows = incoming.map((row) => (bank ? { ...row, __bank: bank } : row)).map((v) => ({ k: keyOf(spec, v), v }));
  const body = { area: spec.area, table, bank, rows };
  return applyParts(requireCtx(mcId), [{ name: partName(body, 'all'), body }]);
}

async function built(table: string) {
  return (await buildVersion(requireCtx(mcId), { tables: (name) => name === table })).parts;
}

test.each([
  ['document_links', { transfer_id: 't1' }],
  ['vat_doc_overrides', { deductible_pct: 50 }],
])('a row of %s waits for its document, travels on meanwhile, and is placed when it has come', async (table, row) => {
  // The reference is still the document's vault uid, not a local id, so the row cannot be written
  // and counts as foreign.
  expect(merge(table, [{ ...row, invoice_id: 'doc-1' }]).foreign).toBe(1);
  expect(await built(table)).toMatchObject([{ rows: 1 }]);
  // Once the document has a local id, the waiting row is written with that id and its set-aside
  // copy goes.
  merge('parsed_invoices', [{ vault_uid: 'doc-1', file_hash: 'x' }]);
  expect(column(`SELECT invoice_id FROM ${table}`)).toEqual(column('SELECT id FROM parsed_invoices'));
  expect(column('SELECT 1 FROM vault_foreign')).toEqual([]);
});

test('another company’s rows are out of reach, by bank and by key', () => {
  const other = addBank('Other', { tolvik_uid: randomUUID() });
  const otherBank = `bc_${'b'.repeat(24)}`;
  managed.setConnectionUid(other, otherBank);
  const note = { note_id: 'n1', transfer_id: 't1' };
  insertRow('transaction_notes', { ...note, managed_client_id: other, body: 'Theirs', rev: 1 });

  // `merge` works in the context of the first company, so a part that names the other's bank has
  // nowhere to land.
  expect(merge('saved_beneficiaries', [{ name: 'Thief', iban: 'XX' }], otherBank).inserted).toBe(0);
  // Revision 9 is above the stored 1, so losing on the revision cannot be what keeps the other
  // note intact.
  expect(merge('transaction_notes', [{ ...note, body: 'Ours', rev: 9 }]).foreign).toBe(1);
  expect(column('SELECT body FROM transaction_notes')).toEqual(['Theirs']);
});

test('what has no place here travels on unchanged, and no path is taken from outside', async () => {
  const row = { hash: 'h1', issued_at: '2025-03-01', saved_to: '/etc/passwd', newer_column: 7 };
  merge('statement_archive', [row]);
  // The path is withheld from the local row, yet the version built next still carries it, along
  // with the column that this table lacks.
  expect(column('SELECT saved_to FROM statement_archive')).toEqual([null]);
  expect((await built('statement_archive')).flatMap(({ body }) => decodePart(body).rows)).toMatchObject([{ v: row }]);

  const file_path = { sha256: 'c'.repeat(64), bytes: 1, ext: './../../x' };
  const { filesWanted } = merge('parsed_invoices', [{ vault_uid: 'doc-1', file_hash: 'x', file_path }]);
  // The destination comes from the first 32 characters of the hash, and nothing of the incoming
  // `ext` reaches it.
  expect(filesWanted).toMatchObject([{ dest: managed.clientFolder(mcId, 'invoices', 'c'.repeat(32)) }]);
});

test('what a document is called under one device’s own ids neither travels nor is taken in', async () => {
  const invoice_id = insertRow('parsed_invoices', { managed_client_id: mcId, vault_uid: 'doc-1', file_hash: 'x' });
  for (const ref of ['bank-att:1', 'bankatt:1', 'cap:1']) {
    insertRow('document_aliases', { managed_client_id: mcId, ref, invoice_id, reason: 'the bank holds the same file' });
  }
  const carried = (await built('document_aliases')).flatMap(({ body }) => decodePart(body).rows);
  // The array has to match in length too, so this also shows that the two `bank` refs stayed
  // behind.
  expect(carried).toMatchObject([{ v: { ref: 'cap:1' } }]);

  merge('document_aliases', [
    { ref: 'bank-att:2', invoice_id: 'doc-1' },
    { ref: 'cap:2', invoice_id: 'doc-1' },
  ]);
  // The refs inserted above end in `:1`, so the pattern finds only what the merge brought in.
  expect(column("SELECT ref FROM document_aliases WHERE ref LIKE '%:2'")).toEqual(['cap:2']);
});

test('an employee made on two devices becomes one row under the vault’s uid', () => {
  const person = { full_name: 'Ines Marlow', date_of_birth: null };
  insertRow('payroll_employees', { ...person, managed_client_id: mcId });
  merge('payroll_employees', [{ ...person, vault_uid: 'from-vault' }]);
  // A single value also proves that no second row was inserted beside the local one.
  expect(column('SELECT vault_uid FROM payroll_employees')).toEqual(['from-vault']);
});

test('a payment stays with its payslip when the document that another device made of it stands', () => {
  const ofCompany = { managed_client_id: mcId, period: '2026-06' };
  const contract_id = insertRow('payroll_contracts', { managed_client_id: mcId, employee_name: 'Ines Marlow' });
  const file = (vault_uid: string) =>
    insertRow('parsed_invoices', { managed_client_id: mcId, vault_uid, file_hash: vault_uid });
  const ours = file('ours');
  const theirs = file('theirs');
  const run_id = insertRow('payroll_runs', ofCompany);
  const issued = { run_id, contract_id, document_id: ours, status: 'issued', vault_uid: 'slip' };
  insertRow('payroll_payslips', { ...ofCompany, ...issued });
  const payment = { payment_type: 'sepa', amount: 4500, currency: 'EUR', idempotency_key: 'k' };
  insertRow('outgoing_payments', { managed_client_id: mcId, ...payment, source_invoice_id: ours });
  // `paid` is a later stage than `issued`, so the incoming payslip stands and its document
  // replaces ours. The payment that pointed at ours has to follow it, or it would lose its
  // payslip.
  merge('payroll_payslips', [{ vault_uid: 'slip', document_id: 'theirs', status: 'paid' }]);
  expect(column('SELECT source_invoice_id FROM outgoing_payments')).toEqual([theirs]);
});

test('a bucket is cut in two above 3000 rows, and a new row then changes one slice', async () => {
  const probes = (ids: number[]) => ids.map((id) => ({ transfer_id: `t${id}` }));
  // Exactly 3000 rows, t0 to t2999, still fit in one part; t3000 is the one that forces the cut.
  merge('network_txn_balance', probes(range(3000)));
  expect(await built('network_txn_balance')).toMatchObject([{ name: `ledger/network_txn_balance/${BANK}/all` }]);
  merge('network_txn_balance', probes([3000]));
  const before = await built('network_txn_balance');
  expect(before.map(({ name }) => name.split('/').at(-1))).toEqual(['all.0-of-2', 'all.1-of-2']);
  merge('network_txn_balance', probes([3001]));
  // Slices are compared by position. If a new row moved others between slices, more than one hash
  // would differ and far more would have to be uploaded.
  expect(
    (await built('network_txn_balance')).filter(({ sha256 }, index) => sha256 !== before[index]?.sha256),
  ).toHaveLength(1);
});

// Each case gives the table, the local row, the incoming row and the fields that must stand. Equal
// revisions keep the local row, and a missing `updated_at` loses to any date. A filled local field
// stays while an empty one is filled. A wallet with no cards is a placeholder, so it yields even
// to an older row. The reader's rank is compared before the reading's date. A transaction is
// mixed: the amount comes from the newer row, the manual category and the counterparty from the
// local one, and the earliest first sighting is kept.
test.each<[string, JsonRecord, JsonRecord, JsonRecord]>([
  ['records', { rev: 2, body: 'local' }, { rev: 2, body: 'incoming' }, { body: 'local' }],
  ['merchant_categories', { category: 'local' }, { category: 'new', updated_at: '2026' }, { category: 'new' }],
  ['vessel_track', { mmsi: '1', latest_json: '' }, { mmsi: '2', latest_json: '{}' }, { mmsi: '1', latest_json: '{}' }],
  ['bank_wallets', { cards: '[]', updated_at: '2026' }, { cards: '[1]', updated_at: '2025' }, { cards: '[1]' }],
  [
    'parsed_invoices',
    { reader_version: 'tolvik-reader/1', vision_parsed_at: '2026', total: 1 },
    { reader_version: 'tolvik-reader/2', total: 2 },
    { total: 2 },
  ],
  [
    'bank_transactions',
    { updated_at: '1', category: 'Fuel', category_source: 'manual', counterparty_uid: 'c', first_seen_at: '1' },
    { updated_at: '2', category: 'Other', category_source: 'ai', amount: 5, first_seen_at: '2' },
    { amount: 5, category: 'Fuel', counterparty_uid: 'c', first_seen_at: '1' },
  ],
])('a conflict in %s is settled by its rule', (table, local, incoming, standing) => {
  expect(resolveRowConflict(table, local, incoming)).toMatchObject(standing);
});
