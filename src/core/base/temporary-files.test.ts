/*
 * Follows one temporary file from its creation through a restart of the core.
 */
import { existsSync, statSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { startOfflineCore } from '#testing/core';
import { userDataPath } from './files';
import { temporaryPath } from './temporary-files';

test('nobody but the owner can open a temporary copy, and the next start removes it', async () => {
  const core = await startOfflineCore();
  const path = temporaryPath('invoices', 'A-1.pdf');
  // The mask drops the file-type bits and keeps the permissions.
  expect(statSync(userDataPath('temporary')).mode & 0o777).toBe(0o700);
  writeFileSync(path, '');
  await core.restart();
  // Polled, so the removal may finish after the restart has resolved.
  await expect.poll(() => existsSync(path)).toBe(false);
});
