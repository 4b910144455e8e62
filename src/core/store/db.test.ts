/*
 * Exercises the database layer on a real file: cached statements, results kept until the next
 * write, nested transactions, migration at opening, and the write-ahead log. Each test gets its
 * own offline core with the clock set to a fixed time. Where a test needs a new launch it calls
 * `closeDb`, after which the next query opens the file and migrates it again. Snapshots are
 * generators stepped by hand, so a test decides which writes fall between two reads.
 */
import Database from 'better-sqlite3';
import { beforeEach, expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { type OfflineCore, startOfflineCore } from '#testing/core';
import { addDocument } from '#testing/fixtures/documents';
import { addBank, column } from '#testing/fixtures/store';
import { closeDb, dataVersion, db, fromSnapshot, sql, transaction } from './db';
import { hashFile } from './file-hash';
import { hasFired, recordFired } from './notifications-log';
import { untilWritten } from './until-written';

let core: OfflineCore;
beforeEach(async () => {
  core = await startOfflineCore({ now: '2026-03-01T09:30:05.123Z' });
});

test('a cached statement carries nothing over from its last use', () => {
  addBank('A');
  addBank('B');
  const query = 'SELECT label FROM managed_clients';
  // Both calls give the same object, so the `pluck` mode set next would still hold for the plain
  // `get` after it if it were not reset.
  expect(sql(query)).toBe(sql(query));
  expect(sql(query).pluck().get()).toBe('A');
  expect(sql(query).get()).toEqual({ label: 'A' });
  // better-sqlite3 refuses to run a statement that is still being iterated, so the same text asked
  // for inside the loop must yield one that is free.
  for (const _row of sql(query).iterate()) expect(sql(query).all()).toHaveLength(2);
});

test('what was worked out from a snapshot is kept for no later data', () => {
  const counted = untilWritten(() => column('SELECT count(*) FROM managed_clients'));
  const inSnapshot = fromSnapshot(
    (function* () {
      yield;
      return counted(1);
    })(),
  );
  // The first step runs up to the `yield` and fixes what the snapshot sees. The bank added next
  // stays invisible to the second step, which counts 0.
  inSnapshot.next();
  addBank('Added meanwhile');
  expect(inSnapshot.next().value).toEqual([0]);
  // The argument is 1 in both calls, so a count kept from the snapshot would come back here as 0.
  expect(counted(1)).toEqual([1]);
});

test('what was worked out within a transaction that failed is not kept', () => {
  const counted = untilWritten(() => column('SELECT count(*) FROM managed_clients'));
  const failing = () => {
    addBank('A');
    // Counting here gives the helper a result of 1 to keep, which the rollback then makes untrue.
    expect(counted(1)).toEqual([1]);
    throw new Error('refused');
  };
  expect(() => transaction(failing)).toThrow('refused');
  expect(counted(1)).toEqual([0]);
});

test('what was worked out is kept while files are hashed', () => {
  const version = dataVersion();
  expect(hashFile(import.meta.filename)).not.toBeNull();
  // The path proves that hashing did write a row; the equal version proves that this write does
  // not count as a change of data.
  expect([column('SELECT path FROM vault_file_hash'), dataVersion()]).toEqual([[import.meta.filename], version]);
});

test('a failed inner transaction takes back only its own writes', () => {
  transaction(() => {
    addBank('Kept');
    // The blank label throws after "Lost" was inserted, so there is a write to take back. The
    // error is caught inside the outer transaction, which goes on to commit "Kept".
    expect(() => transaction(() => [addBank('Lost'), addBank(' ')])).toThrow('Label is required');
  });
  expect(column('SELECT label FROM managed_clients')).toEqual(['Kept']);
});

test("rows are stamped by the core's clock", async () => {
  addBank();
  await core.clock.jump(60_000);
  addBank();
  expect(column('SELECT created_at FROM managed_clients')).toEqual(['2026-03-01 09:30:05', '2026-03-01 09:31:05']);
});

test('a failed migration is logged, leaves the database usable, and is completed by a later launch', () => {
  // A view under the table's name makes the migration fail when it adds a column, before
  // `prov_items` is created again.
  db().exec('DROP TABLE prov_items; DROP TABLE document_merge_log; CREATE VIEW document_merge_log AS SELECT 1');
  closeDb();

  // Only the first opening throws. The query below gets as far as its missing table, so the
  // database itself is usable.
  expect(db).toThrow('view');
  expect(core.logText()).toContain('[db] migration failed — Cannot add a column to a view');
  expect(() => column('SELECT 1 FROM prov_items')).toThrow('no such table');

  db().exec('DROP VIEW document_merge_log');
  closeDb();
  expect(column('SELECT 1 FROM prov_items')).toEqual([]);
});

test('no work is done on a database that a full disk has left half migrated', () => {
  const bank = addBank();
  addDocument(bank, { linked_transfer_id: 't1' });
  const path = db().name;
  // A connection of its own changes the file without `db()`, which would migrate it on opening.
  const inFile = (text: string) => {
    closeDb();
    const file = new Database(path);
    file.exec(text);
    file.close();
  };
  // A table that has given out its last id answers like a full disk.
  inFile(`
    DELETE FROM app_meta WHERE key = 'document_links_migrated';
    UPDATE sqlite_sequence SET seq = 9223372036854775807 WHERE name = 'document_links';
  `);
  // The second try must fail as well: here, unlike after the failure in the test above, a later
  // call may not go on with the half-filled tables.
  for (const _try of ['the start', 'whatever comes next']) expect(() => addBank('Aurora')).toThrow('disk is full');
  expect(core.logText()).toContain('[db] migration failed — The disk is full.');

  // With its counter gone the table can give out ids again, and the next opening carries the
  // document's `t1` into `document_links`.
  inFile("DELETE FROM sqlite_sequence WHERE name = 'document_links'");
  expect(column('SELECT transfer_id FROM document_links')).toEqual(['t1']);
});

test('a notification key keeps its first record', () => {
  recordFired('due_today', 7, 'due:7');
  recordFired('digest', null, 'due:7');
  expect(column('SELECT kind FROM notifications_log')).toEqual(['due_today']);
  // `due:70` begins with the recorded key, so this also shows that whole keys are compared.
  expect([hasFired('due:7'), hasFired('due:70')]).toEqual([true, false]);
});

test('a long log is carried into the database as far as no snapshot reads it, and not by the write itself', async () => {
  const waiting = () => {
    // NOOP reports the state of the log without carrying anything over, so measuring does not
    // alter what is measured.
    const [{ log, checkpointed }] = db().pragma('wal_checkpoint(NOOP)') as [{ log: number; checkpointed: number }];
    return log - checkpointed;
  };
  const write = (bytes: number) => transaction(() => sql('INSERT INTO files (bytes) VALUES (zeroblob(?))').run(bytes));
  const snapshot = () => {
    const steps = fromSnapshot(
      (function* () {
        yield;
      })(),
    );
    steps.next();
    return steps;
  };
  db().exec('CREATE TABLE files (bytes BLOB)');
  const first = snapshot();
  // With pages of 4096 bytes this is about 9,766 frames, all held back by the snapshot taken
  // before it.
  write(40_000_000);
  await backgroundIdle();
  expect(waiting()).toBeGreaterThan(9000);

  const second = snapshot();
  write(20_000_000);
  first.next();
  write(1);
  expect(waiting()).toBeGreaterThan(14_000);
  await backgroundIdle();
  // The first snapshot has ended, so the log can be carried up to where the second began. What
  // remains is the 20 MB written since, about 4,900 frames.
  expect(waiting()).toBeLessThan(6000);

  write(20_000_000);
  second.next();
  write(1);
  // Were its thread never to end, the log must still not fill the disk.
  expect(db().pragma('wal_autocheckpoint', { simple: true })).toBeGreaterThan(0);
  await backgroundIdle();
  expect(waiting()).toBe(0);
});
