/*
 * Runs whole rechecks through the bridge against a sandboxed model and checks how they end, what
 * they count and what they leave alone. Each test signs in afresh, adds documents that an older
 * reader has read, and scripts the model only where its answer matters. Runs are wrapped in
 * `clock.run`, or begun first and awaited later where something has to happen while they are under
 * way.
 */
import { expect, test } from 'vitest';
import { setFigures } from '#core/documents/ingest/by-hand';
import { documentRow } from '#core/documents/rows';
import { invoicePdf } from '#sandbox/model/samples';
import { range } from '#shared/collections';
import { addDocument } from '#testing/fixtures/documents';
import { startSignedIn } from '#testing/sign-in';
import { rereadBatch } from '../reread/run';
import { bookRun } from '../reread/spending';
import { firstPassWords } from './first-pass';
import { recheckRun, recheckStop } from './index';

/**
 * The check stands before the reading here on purpose: the run reports `read.doc` first all the
 * same.
 */
const TASKS = ['check.doc', 'read.doc', 'cat.merchant'];
const CHECKED = { source: 'bank_attachment', ai_check_status: 'ok', reader_version: 'tolvik-reader/1' } as const;

test('the chosen jobs run in their own order, and a check that keeps failing does not hold the run', async () => {
  const { mcId, bridge, clock, sandbox } = await startSignedIn();
  addDocument(mcId, CHECKED);
  expect((await bridge.aiRecheckEstimate(mcId)).lines).toMatchObject([
    { words: 'document reading', count: 1, usd: 0.03, older: 1 },
    { words: 'document double-check', count: 1 },
  ]);
  // A cap below zero ends the run before any job begins, so there are no lines.
  expect(await bridge.aiRecheckRun(mcId, TASKS, -5)).toMatchObject({ why: 'cap', lines: [] });
  expect(await clock.run(bridge.aiRecheckRun(mcId, TASKS, 5))).toMatchObject({
    why: 'done',
    lines: [
      { task: 'read.doc', done: 1 },
      { task: 'check.doc', done: 1 },
    ],
  });
  // One reading and one check make 2. The reading is found both as a kept result and on its
  // document, and counts once.
  expect(await bridge.aiOnceStatus(mcId)).toMatchObject({ processed: 2, older: 0 });

  sandbox.model.script('document check', () => 'Sorry.');
  expect((await clock.run(bridge.aiRecheckRun(mcId, ['check.doc'], 5))).lines).toMatchObject([{ done: 0, of: 1 }]);
});

test('a stop ends the reading after the documents in hand, and skips the later jobs', async () => {
  const { mcId, bridge, clock } = await startSignedIn();
  for (const _ of range(5)) addDocument(mcId, CHECKED);
  // Not awaited, so that the stop and the second request meet a run under way.
  const run = recheckRun(mcId, TASKS, 5);
  recheckStop(mcId);
  expect((await bridge.aiRecheckRun(mcId, TASKS, 5)).why).toBe('busy');
  // Three documents are read at a time, so three of the five were in hand when the stop came. The
  // checks get no line.
  expect(await clock.run(run)).toMatchObject({ why: 'stopped', stopped: true, lines: [{ done: 3, of: 5 }] });
});

test('the documents are read again also if the background reader is at some of them', async () => {
  const { mcId, bridge, clock } = await startSignedIn();
  // Only the document without a version is due for the background reader. The run has to answer
  // for both.
  for (const reader_version of [null, 'tolvik-reader/1']) addDocument(mcId, { ...CHECKED, reader_version });
  const background = rereadBatch(mcId, 1, 'auto');
  const run = bridge.aiRecheckRun(mcId, ['read.doc'], 5);
  expect(await clock.run(run)).toMatchObject({ why: 'done', lines: [{ done: 2, of: 2 }] });
  await background;
});

test('what people type while all documents are read again stands, also of one that is in the reader’s hands', async () => {
  const { mcId, bridge, clock, sandbox } = await startSignedIn();
  const files = await Promise.all(range(9).map((index) => invoicePdf({ number: `N-${index}` })));
  const ids = files.map((bytes) => addDocument(mcId, { ...CHECKED, bytes }));
  const typed = { vendor: 'Port Vauban', issueDate: '2026-06-01', total: 77, currency: 'EUR' };
  // Typing happens during the first readings: `ids[8]` is then in the reader's hands, while
  // `ids[0]` still waits its turn.
  sandbox.model.script('reader', ({ files: [file] }) => {
    // The newest is read among the first, and the oldest last.
    if (file?.reading?.invoiceNumber === 'N-8') for (const id of [ids[0], ids[8]]) setFigures(id ?? 0, typed);
    return { ...file?.reading };
  });
  await clock.run(bridge.aiRecheckRun(mcId, ['read.doc'], 5));
  // The neighbours at 1180 prove that the run did read and replace figures, so the two at 77 were
  // spared.
  expect([0, 1, 7, 8].map((index) => documentRow(ids[index] ?? 0)?.total)).toEqual([77, 1180, 1180, 77]);
});

test('a run may reach the company’s monthly cap but not pass it', async () => {
  const { mcId, bridge, clock } = await startSignedIn({
    prepare({ network }) {
      for (const company of network.directory.companies.values())
        company.rules = { reading: { auto: true, monthly_cap_usd: 5 } };
    },
  });
  addDocument(mcId, CHECKED);
  // Booked under another reader, yet it counts towards the cap. One reading at 0.03 brings 4.97 to
  // exactly 5, and the double-check on top would pass it.
  bookRun(mcId, 'another-reader/1', { read: 1, failed: 0, input: 0, output: 0, usd: 4.97 });
  expect((await bridge.aiRecheckRun(mcId, TASKS, 5)).why).toBe('over-cap');
  expect((await clock.run(bridge.aiRecheckRun(mcId, ['read.doc'], 5))).why).toBe('done');
});

// Kinds with a count of zero are left out, and larger sums lose their cents: 12.6 becomes $13.
test.each([
  [
    { documents: 1, merchants: 1200, profiles: 0, usd: 0.5 },
    '1 document, 1,200 merchants for the first time — about $0.50.',
  ],
  [{ documents: 0, merchants: 0, profiles: 2, usd: 12.6 }, '2 counterparties for the first time — about $13.'],
])('the first pass %j is put into words', (plan, words) => {
  expect(firstPassWords(plan)).toContain(`Processing ${words}`);
});
