/*
 * Checks what must hold before the core uses its data folder: one holder at a time, stored paths
 * that point to real files, a database that opens, and company ids that no leftover file bears.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { issuedPath } from '#core/archive/statements';
import { removePath, writeFileAtomic } from '#core/base/files';
import { documentRow } from '#core/documents/rows';
import { closeDb, sql } from '#core/store/db';
import { startOfflineCore } from '#testing/core';
import { addDocument } from '#testing/fixtures/documents';
import { addBank, insertRow } from '#testing/fixtures/store';
import { claimDataFolder } from './data-folder';

test('one copy of the app has the folder at a time', async () => {
  const core = await startOfflineCore();
  // The second claim opens a connection of its own to the lock file and finds it busy, even within
  // one process.
  expect([claimDataFolder(), claimDataFolder()]).toEqual([true, false]);
  // Stopping closes the connection that holds the lock, so the next claim succeeds.
  await core.restart();
  expect(claimDataFolder()).toBe(true);
});

test('the files of a folder that was moved are found in their new place', async () => {
  const core = await startOfflineCore();
  const bank = addBank();
  const id = addDocument(bank, { bytes: 'an invoice' });
  const own = documentRow(id)?.file_path ?? '';
  insertRow('statement_archive', { hash: 'a tax pack', managed_client_id: bank, saved_to: own });
  // The files stay put and the stored paths change instead, which looks to the next start like a
  // folder that was moved.
  const move = () => {
    const places = [core.userData, '/Users/ana/Tolvik'];
    sql('UPDATE parsed_invoices SET file_path = replace(file_path, ?, ?)').run(...places);
    sql('UPDATE statement_archive SET saved_to = replace(saved_to, ?, ?)').run(...places);
  };
  move();
  await core.restart();
  expect([documentRow(id)?.file_path, issuedPath([bank], 'a tax pack')]).toEqual([own, own]);
  // An earlier release went on in the new place without them.
  move();
  // Now a row with a right path stands beside a stale one, which must be mended all the same.
  addDocument(bank, { bytes: 'a later one' });
  await core.restart();
  expect(documentRow(id)?.file_path).toBe(own);
});

test('a database that does not open is left as it is', async () => {
  const { userData } = await startOfflineCore();
  const [file, damaged] = [join(userData, 'quendrill.db'), 'not a database '.repeat(100)];
  // Closed first, so that the claim has to open the damaged file anew.
  closeDb();
  writeFileSync(file, damaged);
  expect(claimDataFolder).toThrow('not a database');
  expect(readFileSync(file, 'utf8')).toBe(damaged);
});

test.each(['managed-clients/7/invoices/a.pdf', 'bank-connectors/7.bin', 'bank-creds/7.bin', 'sessions/7.bin'])(
  'a new database beside %s does not deal that id again',
  async (left) => {
    const { userData } = await startOfflineCore();
    writeFileAtomic(join(userData, left), 'of an earlier company');
    // The leftover bears id 7, so the first company gets 8.
    expect(addBank()).toBe(8);
    removePath(join(userData, left));
    // With the leftover gone, counting still goes on from 8.
    expect(addBank()).toBe(9);
  },
);
