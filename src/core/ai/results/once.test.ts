import { beforeEach, expect, test, vi } from 'vitest';
import { ClaudeError } from '#core/ai/errors';
import { validate } from '#core/ai/reading/validate';
import { TYPED_VERSION } from '#core/ai/reading/version';
import { nextTurn } from '#shared/async';
import { range } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';
import { startOfflineCore } from '#testing/core';
import { addBank, addLocalBank, insertRow } from '#testing/fixtures/store';
import { fitForEntry } from './entry';
import { companyKeyOf, olderCounts, putResult, storedOf } from './index';
import { docSubject } from './jobs';
import { lastWaitingNote, type OnceKey, once, onceBatch } from './once';

let core: Awaited<ReturnType<typeof startOfflineCore>>;
let key: OnceKey;

const answering = (out: unknown) => vi.fn(async () => ({ out }));
/**
 * A plain error counts as a failed attempt, unlike the network errors tested further down.
 */
const failing = () => Promise.reject(new Error('no luck'));
/**
 * The default is evaluated at each call, so it follows the key that `beforeEach` has just set.
 */
const row = (subject = key.subject) => storedOf(key.mcId, key.task, subject).row;

beforeEach(async () => {
  core = await startOfflineCore();
  // The capitals are deliberate: `docSubject` lowers them, and the subject then matches the
  // lower-case file hash used further down.
  key = { mcId: addBank(), task: 'check.doc', subject: docSubject('A'.repeat(64)) };
});

test('an item runs once for the whole company, also when asked for twice at a time', async () => {
  const run = answering({ fine: true });
  // Both calls start before either has ended, so the second has to join the run under way, not
  // find a stored row.
  const [first, second] = await Promise.all([once(key, run), once(key, run)]);
  expect(second).toEqual(first);
  // Results belong to the company, so its second bank finds the one made through the first.
  expect(await once({ ...key, mcId: addBank('Second bank') }, run)).toEqual({
    status: 'stored',
    out: { fine: true },
    gen: 1,
    older: false,
  });
  expect(run).toHaveBeenCalledOnce();
});

test('two failures settle an item until it is forced, and no failure replaces a result', async () => {
  await expect(once(key, failing)).rejects.toThrow('no luck');
  await expect(once(key, failing)).rejects.toThrow('no luck');
  // The third call no longer rejects, which shows that the job was not called: the item is settled
  // and has no output.
  expect(await once(key, failing)).toMatchObject({ status: 'stored', out: null });
  await once({ ...key, force: true }, answering(null));
  await expect(once({ ...key, force: true }, failing)).rejects.toThrow('no luck');
  // The forced failure reached its caller, but the row is still the empty success before it, at
  // generation 2.
  expect(row()).toMatchObject({ state: 'none', gen: 2 });
});

// An undefined state means that no row was written, so the item stays open. The timeout has status
// 0 like the network error and yet settles, so the status alone does not decide.
test.each([
  ['Network error: fetch failed', 0, undefined],
  ['Overloaded', 529, undefined],
  ['Claude request timed out', 0, 'failed:2'],
  ['Could not process PDF', 400, 'failed:2'],
])('after "%s" (%i) twice, the item stands as %s', async (message, status, state) => {
  const ask = () => Promise.reject(new ClaudeError(message, status));
  for (const _ of [1, 2]) await expect(once(key, ask)).rejects.toThrow(message);
  expect(row()?.state).toBe(state);
});

test('a run that fails late leaves the result that came meanwhile', async () => {
  const slow = Promise.withResolvers<never>();
  // Not awaited, so that the forced run can start and finish while this one hangs.
  const first = once(key, () => slow.promise);
  await once({ ...key, force: true }, answering('good'));
  slow.reject(new Error('late'));
  await expect(first).rejects.toThrow('late');
  expect(row()).toMatchObject({ state: 'ok', out: '"good"' });
});

test('a run that ends after another device’s counts as the later one everywhere', async () => {
  const other = {
    companyKey: companyKeyOf(key.mcId),
    task: key.task,
    subject: key.subject,
    gen: 1,
    state: 'ok',
  } as const;
  // The other device's result arrives during the run, as generation 1. This run ends later and
  // must take 2, not the 1 it would have had when it began.
  await once(key, async () => {
    putResult({ ...other, out: 'theirs' });
    return { out: 'ours' };
  });
  expect(row()).toMatchObject({ gen: 2, out: '"ours"' });
});

test('what is typed while the model is at it stands, until the item is read again', async () => {
  await once(key, answering('read'));
  const typed = { task: key.task, subject: key.subject, gen: 1, state: 'ok', version: TYPED_VERSION } as const;
  // The typed row arrives after the forced run has begun. What that run brings is dropped, and the
  // row keeps generation 1; only a run forced after the typing replaces it, with generation 2.
  await once({ ...key, force: true }, async () => {
    // A colleague's, which the log has in the place of this device's reading.
    putResult({ ...typed, companyKey: companyKeyOf(key.mcId), out: 'typed' });
    return { out: 'read again' };
  });
  expect(row()).toMatchObject({ gen: 1, out: '"typed"' });
  await once({ ...key, force: true }, answering('read again'));
  expect(row()).toMatchObject({ gen: 2, out: '"read again"' });
});

test('a strict fingerprint runs the job again for another input', async () => {
  await once({ ...key, fp: 'a' }, answering(1));
  // By itself another fingerprint changes nothing, and the result for 'a' is returned. Only
  // `fpStrict` makes the difference count.
  expect(await once({ ...key, fp: 'b' }, answering(2))).toMatchObject({ status: 'stored' });
  expect(await once({ ...key, fp: 'b', fpStrict: true }, answering(2))).toMatchObject({ status: 'ran', gen: 2 });
});

test('without the bank lease automatic work waits, while a person’s request runs', async () => {
  const automatic = { ...key, origin: 'auto' } as const;
  expect(await once(automatic, answering(1))).toEqual({ status: 'waiting', why: 'off-lease' });
  expect(lastWaitingNote()).toMatch(/^Another device/);
  // The note about waiting lapses with time; ten minutes are enough for it to be gone.
  await core.clock.jump(10 * MINUTE_MS);
  expect(lastWaitingNote()).toBeNull();

  // The automatic call comes first but must not hold the item while it waits, or the person's
  // request would be held up too.
  const both = await Promise.all([once(automatic, answering(1)), once(key, answering(1))]);
  expect(both.map((outcome) => outcome.status)).toEqual(['waiting', 'ran']);
  // A bank kept only on this device needs no lease.
  const local = addLocalBank('Only here');
  expect(await once({ ...automatic, mcId: local }, answering(1))).toMatchObject({ status: 'ran' });
});

test('a batch does only what is left, and gives single callers their item’s outcome', async () => {
  const single = (subject: string) => once({ ...key, subject }, answering('single'));
  await single('done');
  const answers = Promise.withResolvers<Map<string, { out: string }>>();
  const run = vi.fn((_subjects: string[]) => answers.promise);
  const items = ['done', 'under way', 'answered', 'forgotten'].map((subject) => ({ subject }));
  // The batch is called first, yet the single call gets its item, which the batch then reports as
  // skipped.
  const [batch, underWay] = [onceBatch(key, items, run), single('under way')];
  await underWay;
  // Lets the batch reach its job, so that the next two single calls find their items under way in
  // it.
  await nextTurn();
  const joined = Promise.allSettled([single('answered'), single('forgotten')]);
  // 'forgotten' is left out on purpose: its caller gets an error, and the item counts one failure,
  // while the rest of the batch succeeds.
  answers.resolve(new Map([['answered', { out: 'batch' }]]));

  expect(await batch).toEqual({ status: 'ran', ran: new Map([['answered', 'batch']]), skipped: ['done', 'under way'] });
  expect(run).toHaveBeenCalledExactlyOnceWith(['answered', 'forgotten']);
  expect(await joined).toMatchObject([{ value: { out: 'batch' } }, { reason: { message: 'no answer for this item' } }]);
  expect(row('forgotten')?.state).toBe('failed:1');
});

test('work from before the table counts as done, and older versions are counted, not run', async () => {
  const { mcId, subject } = key;
  const file = { managed_client_id: mcId, file_hash: 'a'.repeat(64), parsed_json: '{}' };
  // Two failures settle a document, so this one is not read again. Without its suffix the version
  // is 'tolvik-reader/1', which differs from the current one and so counts as older.
  insertRow('parsed_invoices', { ...file, reader_version: 'tolvik-reader/1:failed:2' });
  insertRow('merchant_categories', { norm_key: 'port cafe', category: 'Other' });
  insertRow('counterparties', { tolvik_uid: 'known', enrichment: '{}' });
  // `failing` would reject if it were called, so an answer proves that the earlier store was
  // enough. The generation is null because the table has no row.
  expect(await once({ mcId, task: 'read.doc', subject }, failing)).toMatchObject({ gen: null, older: true });
  expect(await once({ mcId, task: 'cat.merchant', subject: 'merchant:port cafe' }, failing)).toMatchObject({
    out: null,
  });
  expect(await once({ mcId, task: 'intel.counterparty', subject: 'cp:known' }, failing)).toMatchObject({ out: null });

  // Three rows have an old version, but `olderCounts` takes only successes, which leaves 2. The
  // check made below has the current version and is not counted.
  for (const state of ['ok', 'none', 'failed:2'] as const) {
    putResult({ companyKey: companyKeyOf(mcId), task: 'read.doc', subject: state, version: 'old', gen: 1, state });
  }
  await once(key, answering(1));
  expect(olderCounts(mcId)).toEqual({ 'read.doc': 2 });
});

test('a long reading is shared without its empty members, and a huge one is only kept here', async () => {
  const reading = (lines: number) =>
    validate({ lineItems: range(lines).map((total) => ({ description: 'Rope', total })) });
  // With 600 lines the reading is too large whole but fits without its empty members. Validating
  // it again puts them back, so nothing is lost on the way.
  const shared = fitForEntry('read.doc', reading(600));
  expect(JSON.stringify(shared)).not.toContain('null');
  expect(validate(shared?.out)).toEqual(reading(600));

  // With 3000 lines even the shrunk form is too large. The table still keeps the full reading, and
  // the log says why it was not shared.
  await once({ ...key, task: 'read.doc' }, answering(reading(3000)));
  expect(storedOf(key.mcId, 'read.doc', key.subject).out).toEqual(reading(3000));
  expect(core.logText()).toContain('the result is over 48 KB even shrunk');
});
