/*
 * Checks what rejoinWaiting does with a change that waits here when a colleague's newer entry of
 * the same object has been read. A first state is queued and answered so that both sides start
 * from it; then a change is queued here, theirs is noted, and the two are joined. The results are
 * read in three places: the rows still queued, the standing that is returned for the tables, and
 * the list of lost changes.
 */
import { expect, test } from 'vitest';
import { canonicalBody } from '#core/network/entry';
import { listLost } from '#core/sharing/lost-changes';
import { noteReadObject } from '#core/sharing/objects';
import type { JsonRecord } from '#shared/values';
import { startWithLog } from '#testing/fixtures/log';
import { COMPANY_UID } from '#testing/fixtures/store';
import { answerBatch, outboxRows, signBatch } from '#testing/outbox';
import { queueEntry } from './index';
import { rejoinWaiting } from './overtaken';

type State = JsonRecord | null;

/**
 * A field left out is checked as well: nothing queued, no standing returned, or nobody told. Null
 * differs from that, as it stands for a deletion.
 */
interface Outcome {
  /** What goes out now, with its revision. The last that both had seen was 1, and theirs is 2. */
  sent?: [rev: number, state: State];
  /** What the tables must hold; left out where they hold it. */
  written?: State;
  /** What the person wished for, where theirs stands. */
  told?: State;
}

const SEEN = { name: 'Tender', one: 1, two: 2 };
/**
 * One such field fits in an entry, but two make 80,000 bytes, over the limit of 64 KB.
 */
const LONG = 'x'.repeat(40_000);

test.each<[what: string, type: string, mine: State, theirs: State, outcome: Outcome]>([
  [
    'two fields are joined',
    'rec.asset',
    { ...SEEN, one: 10 },
    { ...SEEN, two: 20 },
    { sent: [3, { ...SEEN, one: 10, two: 20 }], written: { ...SEEN, one: 10, two: 20 } },
  ],
  [
    'of one field theirs stands',
    'rec.asset',
    { ...SEEN, one: 10 },
    { ...SEEN, one: 11 },
    { told: { ...SEEN, one: 10 } },
  ],
  ['the same change needs no second entry', 'rec.asset', { ...SEEN, one: 10 }, { ...SEEN, one: 10 }, {}],
  [
    'an edit here undoes their deletion',
    'rec.asset',
    { ...SEEN, one: 10 },
    null,
    { sent: [3, { ...SEEN, one: 10 }], written: { ...SEEN, one: 10 } },
  ],
  ['their edit undoes a deletion here', 'rec.asset', null, { ...SEEN, one: 10 }, { told: null }],
  [
    'an order is never joined',
    'prov.order',
    { ...SEEN, one: 10 },
    { ...SEEN, two: 20 },
    { written: { ...SEEN, two: 20 }, told: { ...SEEN, one: 10 } },
  ],
  [
    'what is too large when joined gives way',
    'rec.asset',
    { ...SEEN, one: LONG },
    { ...SEEN, two: LONG },
    { written: { ...SEEN, two: LONG }, told: { ...SEEN, one: LONG } },
  ],
  ['the vault tells of its own rows', 'rec.beneficiary', { ...SEEN, one: 10 }, { ...SEEN, one: 11 }, {}],
])('of a change and a colleague’s, %s', async (_what, type, mine, theirs, { sent, written, told }) => {
  const { mcId, entry } = await startWithLog();
  const object = 'qz:rec:one';
  queueEntry({ mcId, object, type, state: SEEN });
  // The first state must be answered before the next change is queued, or the two would merge into
  // one unsigned row with no common state beneath it.
  answerBatch();
  queueEntry({ mcId, object, type, state: mine });
  noteReadObject(COMPANY_UID, entry(type, object, theirs), true);

  const standing = rejoinWaiting(COMPANY_UID, object, true);
  const waiting = outboxRows().filter(({ status }) => status === 'queued');
  // Where something goes out, mine and theirs are both revision 2, so the joined row takes 3.
  expect(waiting.map(({ rev, body }) => [rev, body])).toEqual(sent ? [[sent[0], canonicalBody(sent[1])]] : []);
  expect(standing?.state).toEqual(written);
  expect(listLost().map(({ wished }) => wished)).toEqual(told === undefined ? [] : [told]);
});

test('a signed change and the one behind it go out as one, above a colleague’s', async () => {
  const { mcId, entry } = await startWithLog();
  const change = { mcId, object: 'qz:rec:one', type: 'rec.asset' };
  queueEntry({ ...change, state: SEEN });
  answerBatch();
  queueEntry({ ...change, state: { ...SEEN, one: 10 } });
  // Signing keeps the next edit from merging into this row, so two rows wait when the colleague's
  // entry arrives.
  signBatch();
  queueEntry({ ...change, state: { ...SEEN, one: 10, name: 'Jet' } });
  noteReadObject(COMPANY_UID, entry(change.type, change.object, { ...SEEN, two: 20 }), true);
  rejoinWaiting(COMPANY_UID, change.object, true);
  // The answered first state is skipped. The signed row is settled as stale, and the unsigned one
  // carries both edits made here along with theirs. It keeps revision 3, already above their 2,
  // and now counts as made on 2.
  expect(outboxRows().slice(1)).toMatchObject([
    { status: 'stale' },
    { status: 'queued', evt: null, rev: 3, made_on: 2, state: { name: 'Jet', one: 10, two: 20 } },
  ]);
});
