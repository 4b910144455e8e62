/*
 * Spoils one page of a database file that is in use and checks that reads over it reject instead
 * of answering with partial figures. The helper asks the open database for the page number, page
 * size and path, then closes it and writes to the file directly. It must therefore run after the
 * rows exist, and the next query opens the file again.
 */
import { closeSync, openSync, writeSync } from 'node:fs';
import { expect, test } from 'vitest';
import { range } from '#shared/collections';
import { startOfflineCore } from '#testing/core';
import { addPayment } from '#testing/fixtures/documents';
import { addBank, column } from '#testing/fixtures/store';
import { startSignedIn } from '#testing/sign-in';
import { closeDb, db, sql } from './db';

/** Overwrites a page of the table, as a bad disk would. */
function damage(table: string): void {
  const [page] = column("SELECT max(pageno) FROM dbstat WHERE name = ? AND pagetype = 'leaf'", table);
  const size = Number(db().pragma('page_size', { simple: true }));
  const path = db().name;
  // The connection goes first, since its page cache could still answer with the good page.
  closeDb();
  const file = openSync(path, 'r+');
  // SQLite counts pages from 1: with pages of 4096 bytes, page 5 starts at byte 16384.
  writeSync(file, Buffer.alloc(size, 0xaa), 0, size, (Number(page) - 1) * size);
  closeSync(file);
}

test('a damaged ledger gives no good news: the read fails, and the person is told once how to restore it', async () => {
  const core = await startOfflineCore();
  const mcId = addBank();
  for (const index of range(60)) addPayment(mcId, `t${index}`);
  sql("UPDATE bank_transactions SET compliance_status = 'missing'").run();
  damage('bank_transactions');
  // The second look shows that a repeated failure still rejects but adds no second message.
  for (const _look of range(2)) await expect(core.bridge.roleHomeFacts('fleet')).rejects.toThrow('damaged');
  expect(core.host.shown.message).toMatchObject([{ detail: expect.stringContaining('backup') }]);
});

test('Sync does not say that all is up to date while it cannot read what waits', async () => {
  const { bridge, mcId } = await startSignedIn({ companies: ['aurelia'] });
  for (const index of range(60)) await bridge.recordsSave(mcId, 'asset', { body: { name: `Tender ${index}` } });
  damage('records');
  await expect(bridge.syncLogStatus()).rejects.toThrow('damaged');
});
