/*
 * Checks how records of issued documents leave the archive. With the older keys they are posted to
 * a sandboxed endpoint in batches, with one failure along the way; without those keys nothing is
 * posted and the vault's marks alone count. The tests go through the bridge and compare the
 * pending and uploaded counts.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { wipeLegacyKeys } from '#core/sign-in/wipe';
import { writeConfigFile } from '#core/store/config-file';
import { range } from '#shared/collections';
import { startOfflineCore } from '#testing/core';
import { addBank } from '#testing/fixtures/store';
import { startWithOlderKeys } from '#testing/older-keys';
import { markArchivedInVault } from './flush';
import { recordExport } from './index';

/**
 * Parsing and serialising this again would drop the spaces and turn 1.50 into 1.5, so the later
 * comparison proves that the signed text travels unchanged.
 */
const PAYLOAD = '{"z": 1.50, "a": "é"}';

function issue(managedClientId: number, hash: string): void {
  const seal = { kid: 'k1', signature: 'sig', payload: PAYLOAD };
  recordExport({ hash, managedClientId, ref: `QZL-${hash}`, ...seal, format: 'pdf', issuedAt: '15/06/2026, 10:00' });
}

test('records are posted a batch at a time, and one that fails waits for the next flush', async () => {
  const { bridge, sandbox, mcId, userData } = await startWithOlderKeys();
  const { endpoint, token, statements } = sandbox.archive;
  for (const n of range(102)) issue(mcId, `h${n}`);
  expect(await bridge.statementsIssued(mcId)).toHaveLength(102);
  await bridge.archiveConfigSet({ token });
  sandbox.failNext('POST /statements', { status: 503, body: 'x'.repeat(500) });
  // Setting the endpoint starts a flush, whose first post meets the 503 prepared above.
  await bridge.archiveConfigSet({ endpoint: ` ${endpoint} `, token: '' });

  const lastError = expect.stringMatching(/^HTTP 503 .{200}$/);
  // The batch holds h0 to h99. h0 fails and 99 succeed, which leaves h0, h100 and h101 pending.
  expect(await bridge.archiveFlush()).toEqual({ endpoint, hasToken: true, pending: 3, uploaded: 99, lastError });
  expect(await bridge.archiveFlush()).toMatchObject({ pending: 0, lastError: null });
  expect([...statements.keys()].slice(-3)).toEqual(['h0', 'h100', 'h101']);
  expect(statements.get('h0')).toMatchObject({ source: 'quendrill', payload: PAYLOAD, managedClientId: mcId });

  expect(readFileSync(join(userData, 'statement-archive.json'), 'utf8')).not.toContain(token);
  expect(wipeLegacyKeys().wiped).toContain('archive token');
  expect(await bridge.archiveStatus()).toMatchObject({ endpoint, hasToken: false });
});

test('without older keys nothing is posted, and the vault marks what it carried', async () => {
  const { bridge } = await startOfflineCore();
  const mcId = addBank();
  await expect(bridge.archiveConfigSet({ token: 'secret' })).rejects.toThrow('archive token');
  await expect(bridge.archiveConfigSet({ endpoint: 'https://x.example' })).rejects.toThrow('archive address');
  // Written straight to the file, since the bridge refuses an address here.
  writeConfigFile('statement-archive.json', { endpoint: 'https://archive.example' });
  issue(mcId, 'carried');
  issue(mcId, 'later');
  // No record has the hash 'elsewhere', so only one is marked.
  expect(markArchivedInVault(['carried', 'elsewhere'])).toBe(1);
  // 'later' stays pending without an error: an endpoint is stored, but no post was tried.
  expect(await bridge.archiveFlush()).toMatchObject({ pending: 1, uploaded: 1, lastError: null });
});
