/*
 * Runs publishing end to end against a test core and reads the results back from the store and
 * over HTTP. The first test follows documents and company papers through a push, the second a
 * batch that the service cuts short, the third a flush with nobody signed in. Work that waits on
 * time goes through clock.run, and ensureCapabilities comes before the steps that need a
 * document's capability id.
 */
import { rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { userDataPath, writeFileAtomic } from '#core/base/files';
import { ensureCapabilities } from '#core/documents/hosting';
import { documentRow } from '#core/documents/rows';
import { pushVault } from '#core/sync/vault/push';
import { range } from '#shared/collections';
import { startOfflineCore } from '#testing/core';
import { addDocument } from '#testing/fixtures/documents';
import { addBank, column, insertRow } from '#testing/fixtures/store';
import { startSignedIn } from '#testing/sign-in';
import { flushDocHost, publishDocumentNow, publishPendingNow } from '.';

/**
 * The words expected below come from the vault route, which publishDocumentNow takes only while
 * the sync log is off.
 */
const LOG_OFF = { SYNC_LOG: '0' };

async function served(url: unknown): Promise<string> {
  return (await fetch(String(url))).text();
}

test('a push publishes the documents and company papers that its version holds', async () => {
  const { mcId, clock } = await startSignedIn({ as: 'manager', env: LOG_OFF });
  const [kept, gone] = [addDocument(mcId, { bytes: 'kept' }), addDocument(mcId, { bytes: 'gone' })];
  ensureCapabilities();
  // The row stays while its file goes, so that hashing fails and the document ends as failed.
  rmSync(documentRow(gone)?.file_path ?? '');
  const paper = userDataPath('registry.pdf');
  writeFileAtomic(paper, 'a paper');
  const filed = { managed_client_id: mcId, file_path: paper };
  // Fifty papers with foreign addresses equal one full batch. Were the batch cut before the
  // addresses are checked, paper-1 would not be reached.
  for (const index of range(50)) {
    insertRow('company_documents', { ...filed, external_ref: `old-${index}`, hosted_url: 'https://elsewhere.example' });
  }
  insertRow('company_documents', { ...filed, external_ref: 'paper-1' });
  expect(await clock.run(publishDocumentNow(kept))).toMatchObject({
    status: 'pending',
    error: 'goes up with the next sync — a minute or two',
  });

  await clock.run(pushVault(mcId));
  expect(await served(documentRow(kept)?.capability_url)).toBe('kept');
  expect(await served(column("SELECT hosted_url FROM company_documents WHERE external_ref = 'paper-1'")[0])).toBe(
    'a paper',
  );
  expect(documentRow(gone)).toMatchObject({ host_status: 'failed', host_error: 'the file is not on this Mac' });
});

test("a batch ends at the first document for which the service's storage is full", async () => {
  const { mcId, clock, sandbox } = await startSignedIn({ as: 'manager', env: LOG_OFF });
  for (const bytes of ['one', 'two']) addDocument(mcId, { bytes });
  ensureCapabilities();
  // The newest document goes first, so 'two' meets the 507. Its words match ENDS_BATCH, the loop
  // stops, and 'one' stays pending without being tried.
  sandbox.failNext(/PUT .*\/vault\/blobs/, { status: 507 });
  expect(await clock.run(publishPendingNow(mcId))).toEqual({ published: 0, failed: 1 });
  expect(column('SELECT host_status FROM parsed_invoices ORDER BY id')).toEqual(['pending', 'failed']);
});

test('a flush does not wait for itself when nobody is signed in for the company', async () => {
  await startOfflineCore({ env: LOG_OFF });
  const id = addDocument(addBank());
  // A flush that waited for itself would hang here until the test timed out.
  await flushDocHost();
  expect(documentRow(id)?.host_status).toBe('pending');
});
