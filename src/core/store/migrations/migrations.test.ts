/*
 * Runs the migrations on empty in-memory databases, on one with only the core tables, and on the
 * offline core's own, which is already migrated when a test begins. As there is no version number
 * to turn back, a test recreates an older state by hand: it drops an index, clears a marker or
 * swaps in an older table. It then calls `migrate` or restarts the core, and compares rows,
 * schema, log and backups.
 */
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { beforeEach, describe, expect, test } from 'vitest';
import { linkDocument } from '#core/documents/links';
import { type OfflineCore, startOfflineCore } from '#testing/core';
import { column, insertRow } from '#testing/fixtures/store';
import { db, sql } from '../db';
import { appMeta } from '../settings';
import { createCoreTables } from './core-tables';
import { documentLinksTable } from './core-tables/documents';
import { migrate } from './index';

let core: OfflineCore;
beforeEach(async () => {
  // The fixed time ends up in the name of the backup that a later test expects, with its colons
  // and point as dashes.
  core = await startOfflineCore({ now: '2025-03-01T09:30:05.123Z' });
});

function addDocument(fields: Record<string, string | number | null> = {}): number {
  return insertRow('parsed_invoices', { managed_client_id: 1, ...fields });
}

test('a second launch changes neither the schema nor a row', () => {
  addDocument({ file_hash: 'a'.repeat(64), file_path: '/a.pdf', download_status: 'ok', linked_transfer_id: 't1' });
  // SQLite raises `schema_version` with each schema change, and `total_changes()` counts even an
  // update that writes the value already there. A step that does needless work therefore shows up.
  const state = () => [db().pragma('schema_version', { simple: true }), column('SELECT total_changes()')];
  const before = state();
  migrate(db());
  expect(state()).toEqual(before);
});

test('a new computer has the whole schema at its first launch', () => {
  const first = new Database(':memory:');
  migrate(first);
  const schema = () => first.prepare('SELECT name, sql FROM sqlite_schema ORDER BY name').all();
  const atFirst = schema();
  // Whatever the first run missed, the second would add, and the two schemas would differ.
  migrate(first);
  expect(schema()).toEqual(atFirst);
  first.close();
});

test('a database of the first release gains its columns and keeps its rows', () => {
  const old = new Database(':memory:');
  createCoreTables(old);
  // The hash is in capitals to show that the program id comes out in lower case.
  old.exec(`
    INSERT INTO bank_transactions (managed_client_id, transfer_id, updated_at) VALUES (4, 't1', '2020-01-02 03:04:05');
    INSERT INTO parsed_invoices (managed_client_id, file_path, file_hash, total, linked_transfer_id)
    VALUES (4, '/a.pdf', '${'A'.repeat(64)}', 12.5, 't1');
  `);
  migrate(old);
  expect(old.prepare('SELECT first_seen_at FROM bank_transactions').pluck().get()).toBe('2020-01-02 03:04:05');
  expect(old.prepare('SELECT * FROM parsed_invoices').get()).toMatchObject({
    total: 12.5,
    download_status: 'ok',
    download_attempts: 0,
    linked_transfer_mc: 4,
    qzid: `qz:doc:${'a'.repeat(64)}`,
  });
  old.close();
});

test('documents that share a reference or a link, as they once could, stop no migration: the oldest keeps it', () => {
  // The indexes would refuse the duplicates below, and while they exist `addUniqueIndex` returns
  // before it settles anything.
  db().exec('DROP INDEX idx_parsed_invoices_extref; DROP INDEX idx_parsed_invoices_capid');
  const published = { capability_id: 'cap', capability_url: 'https://cap', host_status: 'uploaded' };
  // Documents 1 and 2 belong to company 1, document 3 to company 2. The reference is settled per
  // company, so 1 and 3 keep it; the link is settled across companies, so only 1 does.
  for (const managed_client_id of [1, 1, 2]) addDocument({ managed_client_id, external_ref: 'dext:7', ...published });
  for (const id of [1, 2, 3]) insertRow('hosted_documents', { invoice_id: id, managed_client_id: 1, uploaded: 1 });
  migrate(db());
  expect(column('SELECT external_ref FROM parsed_invoices ORDER BY id')).toEqual(['dext:7', null, 'dext:7']);
  for (const [field, value] of Object.entries(published)) {
    expect(column(`SELECT ${field} FROM parsed_invoices ORDER BY id`)).toEqual([value, null, null]);
  }
  expect(column('SELECT invoice_id FROM hosted_documents')).toEqual([1]);
  expect(() => addDocument({ managed_client_id: 1, external_ref: 'dext:7' })).toThrow('UNIQUE');
});

test("a document's program id follows its hashes", () => {
  const qzid = () => column('SELECT qzid FROM parsed_invoices')[0];
  // Neither hash can serve: one is a character short, the other is not hexadecimal.
  addDocument({ content_sha256: 'a'.repeat(63), file_hash: 'g'.repeat(64) });
  expect(qzid()).toBeNull();
  sql('UPDATE parsed_invoices SET file_hash = ?').run('b'.repeat(64));
  expect(qzid()).toBe(`qz:doc:${'b'.repeat(64)}`);
  // The content hash now takes precedence over the file hash.
  sql('UPDATE parsed_invoices SET content_sha256 = ?').run('C'.repeat(64));
  expect(qzid()).toBe(`qz:doc:${'c'.repeat(64)}`);
});

// Writing 10 over 10 is no change and keeps the stamp, whereas `vat_amount` going from null to 2
// is one.
test.each([
  ["file_path = '/moved.pdf'", 'checked'],
  ['total = 10', 'checked'],
  ['total = 11', null],
  ['vat_amount = 2', null],
])('after %s the fiscal check stamp is %s', (change, stamp) => {
  addDocument({ total: 10, fiscal_checked_at: 'checked' });
  db().exec(`UPDATE parsed_invoices SET ${change}`);
  expect(column('SELECT fiscal_checked_at FROM parsed_invoices')).toEqual([stamp]);
});

test('only a file that a person added counts as downloaded', () => {
  addDocument({ file_path: '/a.pdf', source: 'manual' });
  addDocument({ file_path: '/b.pdf', source: 'dext_csv' });
  addDocument({ file_path: '' });
  migrate(db());
  expect(column('SELECT download_status FROM parsed_invoices ORDER BY id')).toEqual(['ok', null, null]);
});

test('the one-time repairs run once', () => {
  // The source outranks the document type, so this credit note from the bank is linked as a
  // receipt.
  addDocument({ linked_transfer_id: 't1', source: 'bank_attachment', document_type: 'credit_note' });
  addDocument({ linked_transfer_id: 't2', document_type: 'credit_note', linked_by: 'manual' });
  addDocument({ linked_transfer_id: 't3', fiscal_valid: 0, fiscal_checked_at: 'first' });
  // With -125 and -25 both negative the document becomes a credit note. The two variants after it
  // have a VAT of 25 against the negative total, one in the column and one in `vatLines`, and stay
  // invoices.
  const takenBack = {
    total: -125,
    vat_amount: -25,
    document_type: 'invoice',
    parsed_json: '{"documentType":"invoice"}',
  };
  addDocument(takenBack);
  addDocument({ ...takenBack, vat_amount: 25 });
  addDocument({ ...takenBack, vat_amount: null, parsed_json: '{"documentType":"invoice","vatLines":[{"tax":25}]}' });
  // The core's start has set these markers already, so without clearing them no repair would run.
  for (const repair of ['document_links_migrated', 'links_of_people_marked', 'credit_notes_marked']) {
    appMeta(repair).clear();
  }
  appMeta('fiscal_recheck_zero_vat_v1').clear();
  const stamps = () => column('SELECT fiscal_checked_at FROM parsed_invoices WHERE fiscal_valid = 0');

  migrate(db());
  expect(column('SELECT role FROM document_links ORDER BY invoice_id')).toEqual(['receipt', 'credit_note', 'invoice']);
  expect(column('SELECT created_by FROM document_links ORDER BY invoice_id')).toEqual([
    'migration',
    'manual',
    'migration',
  ]);
  expect(stamps()).toEqual([null]);
  const types = "SELECT document_type || ' ' || (parsed_json ->> 'documentType') FROM parsed_invoices WHERE total < 0";
  expect(column(types)).toEqual(['credit_note credit_note', 'invoice invoice', 'invoice invoice']);

  db().exec("DELETE FROM document_links; UPDATE parsed_invoices SET fiscal_checked_at = 'again'");
  migrate(db());
  expect(column('SELECT id FROM document_links')).toEqual([]);
  expect(stamps()).toEqual(['again']);
});

describe('links with the older key', () => {
  const linkAtSecondBank = () => insertRow('document_links', { managed_client_id: 2, invoice_id: 1, transfer_id: 't' });
  const linkIds = () => column('SELECT id FROM document_links ORDER BY id');

  beforeEach(() => {
    // The odd spacing and lower case try the pattern that recognises the older key. Dropping NOT
    // NULL lets the last test store a null `transfer_id`.
    const olderTable = documentLinksTable('document_links')
      .replace(/UNIQUE \(.*\)/, 'unique( invoice_id ,transfer_id )')
      .replace('transfer_id TEXT NOT NULL', 'transfer_id TEXT');
    db().exec(`DROP TABLE document_links; ${olderTable}`);
    // The gap between ids 5 and 9 would reveal a copy that numbers the rows anew.
    insertRow('document_links', { id: 5, managed_client_id: 1, invoice_id: 1, transfer_id: 't' });
    insertRow('document_links', { id: 9, managed_client_id: 1, invoice_id: 2, transfer_id: 't' });
  });

  test('are rebuilt once, after a backup, with every id kept', async () => {
    await core.restart();
    // A second rebuild would write its backup under a later time, and the folder would hold two
    // files.
    await core.clock.jump(1000);
    await core.restart();

    const name = 'quendrill-before-links-per-bank-2025-03-01T09-30-05-123Z.db';
    expect(readdirSync(join(core.userData, 'backups'))).toEqual([name]);
    const backup = new Database(join(core.userData, 'backups', name));
    expect(backup.prepare('SELECT count(*) FROM document_links').pluck().get()).toBe(2);
    backup.close();
    expect(linkIds()).toEqual([5, 9]);
    expect(linkAtSecondBank()).toBe(10);
    expect(column("SELECT name FROM pragma_index_list('document_links')")).toContain('idx_doc_links_txn');
  });

  test('stay as they are when no backup can be written', () => {
    // A plain file takes the place of the backup folder.
    writeFileSync(join(core.userData, 'backups'), 'in the way');
    migrate(db());
    expect(core.logText()).toContain('backup failed, rebuild postponed');
    expect(linkAtSecondBank).toThrow('UNIQUE');
    addDocument({ id: 1 });
    // Links can still be written because the meanwhile index supplies the new key. Both calls
    // settle on the row with id 5, whose role ends as 'invoice'; the next one adds the second row.
    for (const role of ['receipt', 'invoice'] as const) expect(linkDocument(1, 't', { role })).toEqual({ ok: true });
    expect(linkDocument(1, 'another')).toEqual({ ok: true });
    expect(column('SELECT role FROM document_links WHERE invoice_id = 1')).toEqual(['invoice', 'invoice']);
  });

  test('keep no app from starting on a full disk', () => {
    createCoreTables(db());
    // SQLite does not set the limit below the present size, and after VACUUM no free page is left.
    // The meanwhile index is then refused the page it needs, before any backup. The core tables
    // run first, so that they have nothing left to create under the limit.
    db().exec('VACUUM; PRAGMA max_page_count = 1');
    migrate(db());
    expect(core.logText()).toContain('rebuild postponed — The disk is full');
  });

  test('stay as they are when the copy fails', () => {
    // The rebuilt table refuses the null, so the copy fails midway and the rollback also removes
    // the half-filled table.
    insertRow('document_links', { id: 11, managed_client_id: 1, invoice_id: 3, transfer_id: null });
    migrate(db());
    expect(core.logText()).toContain('rebuild rolled back');
    expect(linkIds()).toEqual([5, 9, 11]);
    expect(column("SELECT name FROM sqlite_schema WHERE name = 'document_links_per_bank'")).toEqual([]);
  });
});
