/*
 * Follows a change through the outbox, from queueing and signing to the service's answer and what
 * is sent again. The queue helper writes rows through queueEntry, takeBatch picks the ones to go,
 * signing gives them an evt, and answerBatch feeds in answers whose effect is read back with
 * outboxRows. Apart from the first test, they run on an offline core that is started anew
 * beforehand with one bank, so a test may count on its first row having id 1.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { entryIdValid, entrySigValid } from '#core/network/entry';
import { NotSignedIn } from '#core/network/errors';
import { range } from '#shared/collections';
import { DAY_MS, MINUTE_MS } from '#shared/days';
import { type OfflineCore, startOfflineCore } from '#testing/core';
import { addBank, addLocalBank, COMPANY_UID } from '#testing/fixtures/store';
import { answerBatch, outboxRows, signBatch } from '#testing/outbox';
import { startSignedIn } from '#testing/sign-in';
import { loggedObject, noteSentObject } from '../objects';
import { takeBatch } from './batch';
import { type EntryInput, queueEntry } from './index';
import { requeueStoppedLane } from './lanes';
import { refuseStale } from './receipts';
import { dropOutboxRow, listRefused, requeueRefused, requeueRefusedAiReads } from './refused';
import { onQueued, pendingCount, pruneOutbox } from './rows';
import { entryIdentity, signRows } from './signing';

const OTHER_UID = '0b1f6a52-3c0e-4d5a-9a51-6f2f0c1d7e33';

let core: OfflineCore;
let mcId: number;

/**
 * Called twice without input it describes the same object with the same text, so tests that need
 * separate rows must pass another object, state or type. The answer is the row's id, or null where
 * nothing was queued.
 */
function queue(input: Partial<EntryInput> = {}): number | null {
  return queueEntry({ mcId, object: 'qz:rec:one', type: 'rec.note', state: { text: 'first' }, ...input });
}

/** A state whose canonical JSON has that many bytes. */
function stateOf(bytes: number) {
  // The empty wrapper takes 8 bytes, so 65,536 bytes need 65,528 letters. Fewer than 8 would make
  // repeat throw.
  return { t: 'x'.repeat(bytes - '{"t":""}'.length) };
}

test('the signed-in person signs a row once, so that a resend has the same id', async () => {
  ({ mcId } = await startSignedIn());
  queue();
  const entries = signRows(takeBatch());
  const publicKey = entryIdentity()?.publicKey ?? '';
  expect(entries.map((entry) => entryIdValid(entry) && entrySigValid(entry, publicKey))).toEqual([true]);
  // Signing leaves the row queued, so it is taken again here and must come back with the signature
  // that it already has.
  expect(signRows(takeBatch())).toEqual(entries);
});

describe('with nobody signed in', () => {
  beforeEach(async () => {
    core = await startOfflineCore();
    mcId = addBank();
  });

  test('rows wait unsigned', () => {
    queue();
    expect(() => signRows(takeBatch())).toThrow(NotSignedIn);
    expect(outboxRows()).toMatchObject([{ status: 'queued', evt: null }]);
  });

  /** An object's rows, each as its revision and text. A star marks one that the service may have. */
  function rowsOf(type: string): string[] {
    // For example, "1 a*, 2 b" is a signed first revision with an unsigned second one behind it.
    return outboxRows(type).map(({ rev, evt, state }) => `${rev} ${state.text}${evt ? '*' : ''}`);
  }

  // With "a* c" waiting, the signed "a" is out of reach. Where the latest counts, "b" replaces the
  // unsigned "c" within revision 2; where each entry counts, "c" stays and "b" becomes revision 3.
  // With "b*" waiting, the first kind queues nothing more, as the signed row says the same.
  test.each<[waiting: string, latestCounts: string, eachCounts: string]>([
    ['', '1 b', '1 b'],
    ['a', '1 b', '1 a, 2 b'],
    ['b', '1 b', '1 b, 2 b'],
    ['a*', '1 a*, 2 b', '1 a*, 2 b'],
    ['b*', '1 b*', '1 b*, 2 b'],
    ['a* c', '1 a*, 2 b', '1 a*, 2 c, 3 b'],
  ])('with "%s" waiting, a change to "b" leaves %s, or %s where each entry counts', (waiting, latest, each) => {
    for (const type of ['rec.asset', 'txn', 'pay', 'stmt', 'cash.move']) {
      const change = (text: string) => queue({ type, object: type, state: { text } });
      for (const text of waiting.split(' ').filter(Boolean)) {
        change(text.charAt(0));
        if (text.endsWith('*')) signBatch();
      }
      change('b');
      // The type is compared too, so that a failure in this loop names the type that caused it.
      expect([type, rowsOf(type).join(', ')]).toEqual([type, ['stmt', 'cash.move'].includes(type) ? each : latest]);
    }
  });

  test('a further revision of the writer’s table goes out, although it says the same', () => {
    queue({ type: 'rec.asset' });
    signBatch();
    // Without the explicit revision this would be the "b*" case above, which adds no row.
    queue({ type: 'rec.asset', rev: 2 });
    expect(rowsOf('rec.asset')).toEqual(['1 first*', '2 first']);
  });

  test('edits merge into an unsigned row, and follow a signed one', async () => {
    // A listener that throws must not keep a change from being queued: the calls below still
    // answer the row's id.
    onQueued(() => {
      throw new Error('listener');
    });
    const id = queue({ offline: true });
    expect(queue()).toBe(id);
    await core.clock.advance(MINUTE_MS);
    expect(queue({ state: { text: 'second' }, rev: 4 })).toBe(id);
    // The merged row keeps revision 1 although 4 was asked for, and stays marked as created
    // offline although the later edits were not. Its text and time are those of the last edit.
    expect(outboxRows()).toMatchObject([
      { rev: 1, made_on: 0, created_offline: 1, at: '2026-06-15T10:01:00Z', state: { text: 'second' } },
    ]);

    signBatch();
    expect(queue({ state: { text: 'second' } })).toBe(id);
    queue({ state: null, rev: 2 });
    expect(outboxRows()).toMatchObject([{ rev: 1 }, { rev: 2, made_on: 1, op: 'delete', body: null }]);
    // Two rows of this object are waiting, but a batch takes one of them at a time.
    expect(takeBatch()).toHaveLength(1);
  });

  test('appended entries never merge, and what cannot be shared is not queued', () => {
    queue({ type: 'cash.move' });
    queue({ type: 'cash.move' });
    // Exactly 64 KB still fits; the next line goes one byte over.
    queue({ object: 'qz:rec:full', state: stateOf(65_536) });
    expect(queue({ state: stateOf(65_537) })).toBeNull();
    expect(core.logText()).toContain('not queued: body over 64 KB');
    expect(queue({ type: 'rec.unheard_of' })).toBeNull();
    expect(queue({ type: 'pay', state: null })).toBeNull();
    expect(queue({ mcId: addLocalBank('Local') })).toBeNull();
    // This comes last because it turns queueing off for whatever follows. The three rows left are
    // the two cash moves and the full-sized note.
    vi.stubEnv('SYNC_LOG', '0');
    expect(queue()).toBeNull();
    expect(outboxRows().map(({ rev }) => rev)).toEqual([1, 2, 1]);
  });

  test('payments go first, then records; the company on screen leads within each class', () => {
    const other = addBank('Boreas', { tolvik_uid: OTHER_UID });
    // Types are queued in nearly the reverse of the expected order, and the other company before
    // this one, so the order of queueing can't give the right result by chance.
    for (const type of ['doc', 'txn', 'rec.note', 'pay']) {
      queue({ mcId: other, type, object: `other ${type}` });
      queue({ type, object: type });
    }
    const objects = (options: Parameters<typeof takeBatch>[0]) => takeBatch(options).map(({ object }) => object);
    expect(objects({ prefer: COMPANY_UID }).join()).toBe(
      'pay,other pay,rec.note,other rec.note,txn,doc,other txn,other doc',
    );
    // Holding a company outweighs preferring it: none of its rows are taken.
    expect(objects({ prefer: OTHER_UID, hold: new Set([OTHER_UID]) })).toEqual(['pay', 'rec.note', 'txn', 'doc']);
  });

  // The first case stops at the number of rows. The second stops at size, with 68 bodies of 30,000
  // bytes making 2,040,000.
  test.each([
    [250, 20, 200],
    [80, 30_000, 68],
  ])('of %i rows of %i bytes a batch takes %i', (rows, bytes, taken) => {
    // Separate objects are needed, as edits of one object would merge into a single row.
    for (const index of range(rows)) queue({ object: `qz:rec:${index}`, state: stateOf(bytes) });
    expect(takeBatch()).toHaveLength(taken);
  });

  test('a stopped lane holds back only its own facts, and is put back when it opens', () => {
    queue({ type: 'txn', object: 'stopped', state: {} });
    queue({ type: 'txn', object: 'deletion', state: null });
    queue({ type: 'txn', object: 'other bank', state: { connection_uid: 'c2' } });
    // The first row's body names no connection, so json_extract gives NULL, which the lane's IS
    // comparison matches with a null conn. The deletion has no body either, but goes out because
    // of its op.
    const batch = takeBatch({ lanes: [{ uid: COMPANY_UID, conn: null }] });
    expect(batch.map(({ object }) => object)).toEqual(['deletion', 'other bank']);
    answerBatch({ status: 'refused', code: 2280 });
    // Only the row whose body names c2 is put back; refused rows of the lane without a connection
    // stay as they are.
    expect(requeueStoppedLane(COMPANY_UID, 'c2')).toBe(1);
  });

  // The same answer ends differently by type. A stale txn is settled, while a stale budget stays
  // queued to be joined. Code 2174 makes a derived ai.read a duplicate, but a doc is refused. A
  // null row means that the entry was deleted.
  test.each([
    ['txn', { status: 'applied', seq: 9 }, { status: 'sent', seq: 9, code: null }],
    ['txn', { status: 'stale' }, { status: 'stale', code: 2173 }],
    ['rec.budget', { status: 'stale' }, { status: 'queued' }],
    ['ai.read', { status: 'refused', code: 2174 }, { status: 'duplicate', code: 2174 }],
    ['doc', { status: 'refused', code: 2174 }, { status: 'refused', error: 'refused (2174)' }],
    ['rec.link', { status: 'refused', code: 2800 }, null],
  ] as const)('a %s row answered %j', (type, answer, row) => {
    queue({ type });
    answerBatch(answer);
    expect(outboxRows()).toMatchObject(row ? [row] : []);
  });

  test('an unrecognised signature is renewed three times, and a late answer to an old one is ignored', () => {
    queue();
    const first = signBatch();
    const unrecognised = { status: 'refused', code: 2171 } as const;
    expect(answerBatch(unrecognised, first).resign).toBe(1);
    // The refusal above cleared the row's evt, so this answer no longer finds the row that it was
    // meant for.
    expect(answerBatch({ status: 'applied' }, first).applied).toBe(0);
    // The row has 1 attempt by now. Refusals at 1 and 2 attempts still renew it, and at 3 it is
    // refused for good.
    expect(range(3).map(() => answerBatch(unrecognised).resign)).toEqual([1, 1, 0]);
    expect(outboxRows()).toMatchObject([{ status: 'refused', code: 2171 }]);
  });

  test('a change sent again after a conflict lands above the newer revision', () => {
    queue({ type: 'rec.budget' });
    // A stale budget is still queued after its answer, so it must be refused explicitly before it
    // can be listed and sent again.
    for (const { row } of answerBatch({ status: 'stale' }).stale) refuseStale(row);
    const newer = {
      company_uid: COMPANY_UID,
      object: 'qz:rec:one',
      type: 'rec.budget',
      evt: 'e',
      seq: 3,
      body_sha: 's',
      deleted: 0,
    };
    noteSentObject({ ...newer, rev: 7 });
    // An older revision noted later must not replace revision 7, since the resent change takes its
    // number from there: 7 + 1 = 8.
    noteSentObject({ ...newer, rev: 2, evt: 'older' });
    expect(loggedObject(COMPANY_UID, 'qz:rec:one')).toMatchObject({ rev: 7, evt: 'e' });
    expect(requeueRefused(Number(listRefused()[0]?.id))).toBe(1);
    expect(outboxRows()).toMatchObject([{ status: 'queued', rev: 8, evt: null, attempts: 0 }]);
    // The row is queued again, and dropping does not remove it in that state.
    dropOutboxRow(1);
    expect(pendingCount(COMPANY_UID)).toBe(1);
  });

  test.each(['refused', 'dropped'])('a refused change is sent again behind the %s one that it was made on', (how) => {
    const write = (text: string) => queue({ type: 'rec.asset', state: { text } });
    write('first');
    signBatch();
    write('second');
    // Two rounds are needed, because the second row can't be taken until the first has been
    // answered.
    for (const _each of range(2)) answerBatch({ status: 'refused', code: 2179 });
    if (how === 'dropped') dropOutboxRow(1);
    requeueRefused(Number(listRefused()[0]?.id));
    // Sending the newest refused change again brings back the one beneath it, even if that was
    // dropped.
    expect(rowsOf('rec.asset')).toEqual(['1 first', '2 second']);
    expect([listRefused().length, takeBatch().length]).toEqual([0, 1]);
    // Neither waits for a colleague who had signed it.
    expect(outboxRows().map(({ actor }) => actor)).toEqual([null, null]);
  });

  test('a change chosen over a newer one is sent again without the one that it was made on', () => {
    const write = (text: string) => queue({ type: 'rec.asset', state: { text } });
    write('first');
    signBatch();
    write('second');
    for (const _each of range(2)) {
      for (const { row } of answerBatch({ status: 'stale' }).stale) refuseStale(row);
    }
    requeueRefused(Number(listRefused()[0]?.id));
    // Unlike after a plain refusal, the first change stays refused, and the second goes out
    // without it.
    expect([listRefused(), takeBatch()]).toMatchObject([[{ rev: 1 }], [{ id: 2 }]]);
  });

  test('AI results refused by an older service are sent again only once', () => {
    queue({ type: 'ai.read' });
    const counts = range(2).map(() => {
      answerBatch({ status: 'refused', code: 2288 });
      return requeueRefusedAiReads();
    });
    expect(counts).toEqual([1, 0]);
  });

  // The rows are answered on days 0, 2 and 4, and pruning runs on day 10. The applied ones are
  // then 8 and 6 days old, so the first of them goes; the refused one stays at 10 days.
  test('pruning keeps a week of settled rows, and every refused one', async () => {
    for (const [object, status] of [
      ['refused', 'refused'],
      ['old', 'applied'],
      ['recent', 'applied'],
    ] as const) {
      queue({ object });
      answerBatch({ status });
      await core.clock.jump(2 * DAY_MS);
    }
    await core.clock.jump(4 * DAY_MS);
    pruneOutbox();
    expect(outboxRows().map(({ object }) => object)).toEqual(['refused', 'recent']);
  });
});
