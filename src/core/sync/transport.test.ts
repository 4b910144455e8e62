/*
 * Checks how cursors, entries and whole answers are read when they are malformed. The first two
 * tests call the readers directly; the last one plants odd answers in the sandbox and goes through
 * the real transport.
 */
import { expect, test } from 'vitest';
import { startSignedIn } from '#testing/sign-in';
import { decodeCursor, encodeCursor, entryOf, networkSyncTransport } from './transport';

test('a cursor has one text, and an unreadable one names no company', () => {
  expect([encodeCursor({ b: 2.7, a: 1 }), encodeCursor({})]).toEqual(['eyJhIjoxLCJiIjoyfQ', 'e30']);
  // The uid is lower-cased, and 1.5 and "2" are dropped because only whole numbers count.
  expect(decodeCursor(Buffer.from('{"A":1,"b":1.5,"c":"2"}').toString('base64url'))).toEqual({ a: 1 });
  expect([null, '', '%%'].map(decodeCursor)).toEqual([{}, {}, {}]);
});

test('an entry is read with safe defaults, and its body as it was sent', () => {
  expect(entryOf('entry')).toBeNull();
  // The body's spaces must survive, since its hash covers the exact text.
  const read = entryOf({ seq: '12', op: 'remove', prev: 'AB', blob: '', body: '{ "a": 1 }' });
  expect(read).toMatchObject({ seq: 12, op: 'upsert', prev: 'ab', blob: null, rev: 0, body: '{ "a": 1 }' });
  expect(entryOf({ seq: 12.5 })).toMatchObject({ seq: null, prev: null, body: null });
});

test('answers of an unexpected shape are read, never thrown', async () => {
  const { sandbox } = await startSignedIn({ companies: ['aurelia'] });
  const transport = networkSyncTransport();
  sandbox.failNext('GET /changes', { status: 200, body: { companies: { AB: { has_more: 'yes' } } } });
  expect((await transport.changes('e30', null, 500, { snapshot: false })).companies).toEqual({
    ab: { entries: [], has_more: false, paused: null, denied: null, snapshot: false },
  });
  // These results are wrapped in `data`, unlike the answer above, and both forms are read. An
  // unknown status counts as refused.
  sandbox.failNext('POST /entries', { status: 200, body: { data: { results: [{ status: 'rejected' }] } } });
  expect((await transport.entries([])).results).toMatchObject([{ evt: '', status: 'refused' }]);
});
