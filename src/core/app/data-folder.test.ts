import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { removePath, writeFileAtomic } from '#core/base/files';
import { closeDb } from '#core/store/db';
import { startOfflineCore } from '#testing/core';
import { addBank } from '#testing/fixtures/store';
import { claimDataFolder } from './data-folder';

test('one copy of the app has the folder at a time', async () => {
  const core = await startOfflineCore();
  expect([claimDataFolder(), claimDataFolder()]).toEqual([true, false]);
  await core.restart();
  expect(claimDataFolder()).toBe(true);
});

test('a database that does not open is left as it is', async () => {
  const { userData } = await startOfflineCore();
  const [file, damaged] = [join(userData, 'quendrill.db'), 'not a database '.repeat(100)];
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
    expect(addBank()).toBe(8);
    removePath(join(userData, left));
    expect(addBank()).toBe(9);
  },
);
