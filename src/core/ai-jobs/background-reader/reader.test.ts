/*
 * Runs the background reader against a started core with a simulated model and a clock that the
 * tests move by hand. Most tests add documents, call `tick` directly and compare `readerState`
 * afterwards; what is still `remaining` shows whether a batch ran. The first goes through the
 * timer instead, and the later ones use the bridge to cover the switches, the lock and forced
 * jobs. Ticks are awaited through `clock.run`, and background work through `backgroundIdle`,
 * before anything is expected.
 */
import { expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { documentRow, updateDocument } from '#core/documents/rows';
import { setSettings } from '#core/store/settings';
import { invoicePdf } from '#sandbox/model/samples';
import { range } from '#shared/collections';
import { DAY_MS, HOUR_MS, SECOND_MS } from '#shared/days';
import { startCore } from '#testing/core';
import { addDocument } from '#testing/fixtures/documents';
import { addLocalBank } from '#testing/fixtures/store';
import { startSignedIn } from '#testing/sign-in';
import { bookRun } from '../reread/spending';
import { readerState, startAutoReader, tick } from './index';

/** A company without a uid, which never waits for another device. */
async function startWithDocuments(count: number) {
  const core = await startCore();
  await core.bridge.claudeSetKey(core.sandbox.model.apiKey);
  const mcId = addLocalBank();
  return { ...core, mcId, ids: range(count).map(() => addDocument(mcId)) };
}

/**
 * Raises the month's spending without a call to the model, so a test can still expect the list of
 * calls to be empty.
 */
function spend(mcId: number, usd: number): void {
  bookRun(mcId, 'another-reader/1', { read: 0, failed: 1, input: 0, output: 0, usd });
}

test('the first tick comes after 90 seconds and reads one batch of the first company', async () => {
  // One more than a batch of 20, so a single document is left over. The second company keeps its
  // one document because a tick serves one company.
  const { clock } = await startWithDocuments(21);
  addDocument(addLocalBank('Second'));
  startAutoReader();
  await clock.advance(90 * SECOND_MS);
  await backgroundIdle();
  expect(readerState().companies.map(({ remaining }) => remaining)).toEqual([1, 1]);
});

test('nothing is read when a batch would pass the cap, until the next month', async () => {
  const { mcId, clock, sandbox } = await startWithDocuments(1);
  // One document is due, but the reader reckons with a full batch of twenty, and on top of 99.5
  // that passes the cap.
  spend(mcId, 99.5);
  await clock.run(tick());
  expect(sandbox.model.calls).toEqual([]);
  expect(readerState().note).toMatch(/cap is reached/);

  // The jump has to cross the end of the month, since the spending is counted by month. The same
  // tick then reads the document and the note goes.
  await clock.jump(16 * DAY_MS);
  await clock.run(tick());
  expect(readerState()).toMatchObject({ remaining: 0, note: null });
});

/**
 * Sent with a status of 400, this body makes the failure one of the service. The same status
 * without it counts against the file.
 */
const OUT_OF_CREDIT = {
  type: 'error',
  error: { type: 'invalid_request_error', message: 'Your credit balance is too low to access the API.' },
};

/** Only what the service refuses holds up the other files. */
test.each([
  { failures: 2, of: 'service', note: null },
  { failures: 3, of: 'service', note: 'paused for an hour — 3 of 10 documents could not be read' },
  { failures: 9, of: 'files', note: null },
])('$failures failures in ten of the $of leave the note $note', async ({ failures, of, note }) => {
  // Ten documents fit into one batch, so the failures are judged together: 2 of 10 pass without a
  // pause, 3 of 10 bring one.
  const { clock, sandbox } = await startWithDocuments(10);
  sandbox.failNext('POST /v1/messages', {
    status: 400,
    times: failures,
    ...(of === 'service' && { body: OUT_OF_CREDIT }),
  });
  await clock.run(tick());
  expect(readerState()).toMatchObject({ note, remaining: failures });
  await clock.run(tick());
  // With a note the reader is paused and the second tick returns at once, leaving the failed
  // documents due. Without one they are tried again, now successfully.
  expect(readerState().remaining).toBe(note ? failures : 0);
  // Exactly the length of the pause. The reader waits only while the time is below the end, so
  // this is just enough.
  await clock.jump(HOUR_MS);
  await clock.run(tick());
  expect(readerState()).toMatchObject({ remaining: 0, note: null, pausedUntil: null });
});

test('a photo of which the model makes nothing does not hold up the next document', async () => {
  const { mcId, clock, sandbox } = await startWithDocuments(1);
  // A file without a prepared reading gets an answer that is no reading. The first document has
  // none, the PDF added later does.
  sandbox.model.script('reader', ({ files }) => files[0]?.reading ?? 'Sorry.');
  await clock.run(tick());
  addDocument(mcId, { bytes: await invoicePdf() });
  await clock.run(tick());
  // The photo counts as unreadable and no longer as remaining, which is why the PDF gets its turn
  // without a pause.
  expect(readerState()).toMatchObject({ remaining: 0, unreadable: 1, note: null });
});

test.each(['connection', 'answer', 'credit'])('hours without %s give up no document', async (lacking) => {
  const { clock, sandbox } = await startWithDocuments(2);
  let isSilent = lacking === 'answer';
  // Queues delays of a day for the case without an answer and none for the others. The flag is
  // looked at when a request comes in, so setting it to false later disarms the delays that are
  // left.
  for (const _ of range(isSilent ? 20 : 0)) sandbox.delay(({ path }) => isSilent && path.startsWith('/v1/'), DAY_MS);
  if (lacking === 'connection') sandbox.setOffline(true);
  // Six refusals cover two documents in each of the three rounds below.
  if (lacking === 'credit') sandbox.failNext('POST /v1/messages', { status: 400, times: 6, body: OUT_OF_CREDIT });
  for (const _ of [1, 2, 3]) {
    await clock.run(tick());
    // Both documents fail in each round, so the reader pauses each time, yet neither is counted as
    // unreadable.
    expect(readerState()).toMatchObject({ remaining: 2, pausedUntil: expect.any(String) });
    await clock.jump(HOUR_MS);
  }
  sandbox.setOffline(false);
  isSilent = false;
  await clock.run(tick());
  expect(readerState()).toMatchObject({ remaining: 0, unreadable: 0 });
});

test('a company’s choice stands over the general switch, and a device without the bank waits', async () => {
  const { mcId, bridge, clock, sandbox } = await startSignedIn({ companies: ['aurelia'] });
  // Stored under the key that the reader itself uses for this company. As it is the only company,
  // its choice alone decides `auto`.
  setSettings({ reader_auto_companies: { [`mc:${mcId}`]: false } });
  expect(readerState().auto).toBe(false);
  addDocument(mcId);
  expect((await bridge.readerCompanySet(mcId, true)).auto).toBe(true);
  // Switching on started a tick in the background, which has to end before its note can be read.
  await clock.run(backgroundIdle());
  expect(readerState()).toMatchObject({ remaining: 1, note: expect.stringMatching(/^(Waiting|Another device)/) });
  expect(sandbox.model.calls).toEqual([]);
  expect(await bridge.readerSet({ auto: false, capUsd: 1200.4 })).toMatchObject({ auto: false, capUsd: 1000 });
});

test('the maker’s lock cannot be switched on', async () => {
  const { mcId, bridge } = await startSignedIn({
    companies: ['aurelia'],
    // The rules are put into the simulated directory during preparation, so that they are there
    // when the company's state is asked for.
    prepare({ network }) {
      for (const company of network.directory.companies.values())
        company.rules = { reading: { auto: false, monthly_cap_usd: 5 } };
    },
  });
  expect((await bridge.readerCompanySet(mcId, true)).companies).toMatchObject([
    { auto: false, lockedByTolvik: true, capUsd: 5 },
  ]);
});

test('a forced job says why it did nothing', async () => {
  const { mcId, ids, bridge } = await startWithDocuments(1);
  // Gives the document an earlier finding, without which the last expectation could not show that
  // a failed check puts it back.
  updateDocument(ids[0] ?? 0, { ai_check_status: 'ok' });
  // One case for each way to fail: a document that does not exist, a check that cannot run, a
  // counterparty that is not found, and a task name that objects inherit but that is no job.
  for (const [input, message] of [
    [{ task: 'check.doc', invoiceId: 999 }, 'Unknown document'],
    [{ task: 'check.doc', invoiceId: ids[0] }, 'The document could not be checked again (its file or its source)'],
    [{ task: 'intel.counterparty', mcId, uid: 'nobody' }, 'No profile could be made'],
    [{ task: 'constructor', mcId }, 'Unknown task'],
  ] as const) {
    expect(await bridge.aiForce(input)).toEqual({ ok: false, message });
  }
  expect(documentRow(ids[0] ?? 0)?.ai_check_status).toBe('ok');
});
