/*
 * Runs the import queue against importers that only note which record ids they were handed.
 * `startImports` sets up the log and those importers; the tests then pass applied entries or a
 * launch to the consumer and move the clock past its delays. Nothing is handed over until the
 * clock moves, so each expectation follows an `advance`.
 */
import { expect, test } from 'vitest';
import { ctxOf } from '#core/sharing/context';
import type { ReceivedRecord } from '#core/sharing/records/state';
import { companyUidOf } from '#core/store/managed-clients';
import { DAY_MS } from '#shared/days';
import { logOf, startWithLog } from '#testing/fixtures/log';
import { COMPANY_UID, insertRow } from '#testing/fixtures/store';
import { startSignedIn } from '#testing/sign-in';
import { importsAfterBatch, importsAtLaunch, registerImporters } from './imports';

async function startImports(busyTimes = 0) {
  const started = await startWithLog();
  const handed: string[] = [];
  // `push` answers the new length, which is the number of calls so far. With `busyTimes` 1, the
  // first call gives 1 <= 1 and is busy; the second gives 2 <= 1 and is not.
  const note = (records: ReceivedRecord[]) => handed.push(records.map(({ record_id }) => record_id).join());
  registerImporters({
    crew: (_mcId, records) => note(records),
    uploads: async (_mcId, records) => ({ busy: note(records) <= busyTimes, ingested: records.length, skipped: 0 }),
  });
  const upload = (id: string, status = 'new') => started.receive('rec.upload', `qz:rec:${id}`, { body: { status } });
  return { ...started, handed, upload };
}

test('new uploads are handed over together, and again while the importer is busy', async () => {
  const { core, ctx, handed, upload } = await startImports(1);
  importsAfterBatch(ctx, [upload('a'), upload('b', 'accepted')], null);
  // Shorter than the 1500 ms debounce, so c joins a before the run. The accepted b is not due.
  await core.clock.advance(1000);
  importsAfterBatch(ctx, [upload('c')], null);
  await core.clock.advance(1500);
  expect(handed).toEqual(['a,c']);
  // Long enough for the 5 second busy retry, too short for the 10 minute one that follows because
  // a is still not in the upload store.
  await core.clock.advance(60_000);
  expect(handed).toEqual(['a,c', 'a,c']);
});

test('a launch offers every crew record and the uploads not yet filed, once', async () => {
  const { core, mcId, handed, upload, receive } = await startImports();
  for (const id of ['filed', 'open']) upload(id);
  insertRow('lanternwick_uploads', { managed_client_id: mcId, upload_id: 'filed' });
  // A deletion is work too for crew records; only uploads are dropped when deleted.
  receive('rec.crew_profile', 'qz:rec:left', null);
  for (let call = 0; call < 2; call++) {
    importsAtLaunch([COMPANY_UID]);
    await core.clock.advance(1500);
  }
  expect(handed).toEqual(['left', 'open']);
});

test('what the owner has sent is taken in though the service has yet to confirm the access after days asleep', async () => {
  const { clock, mcId } = await startSignedIn({ companies: ['aurelia'] });
  const uid = companyUidOf(mcId) ?? '';
  let taken = 0;
  registerImporters({ uploads: async () => ({ ingested: ++taken, skipped: 0 }) });
  // Were the `docs.add` role lost after this jump, `importUploads` would clear the waiting upload
  // and `taken` would stay 0.
  await clock.jump(4 * DAY_MS);
  importsAfterBatch(ctxOf(uid), [logOf(uid).receive('rec.upload', 'qz:rec:a', { body: { status: 'new' } })], null);
  await clock.advance(1500);
  expect(taken).toBe(1);
});
