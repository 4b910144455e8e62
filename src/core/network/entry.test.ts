/*
 * Covers the way of a log entry from canonical JSON through signing to its place in the hash
 * chain. One generated key signs all entries, and the shared fields are chosen so that building an
 * entry has to normalise them. The chain tests link three entries by hand, each hashed over the
 * hash before it, then alter the middle one to see where the walk stops.
 */
import { generateKeyPairSync } from 'node:crypto';
import { describe, expect, test } from 'vitest';
import { canonicalJson } from './canonical-json';
import { entryHash, GENESIS_HASH, walkChain } from './chain';
import { publicKeyB64 } from './ed25519';
import {
  buildEntry,
  canonicalForm,
  type EntryFields,
  entryAt,
  entrySigner,
  entrySigValid,
  type LogEntry,
} from './entry';

const { privateKey } = generateKeyPairSync('ed25519');

/**
 * The revision is cut to 3, the 999 milliseconds are dropped, and the null body is hashed as empty
 * text.
 */
const FIELDS: EntryFields = {
  entity: 'qz:entity:e',
  object: 'qz:rec:r',
  type: 'rec.note',
  op: 'delete',
  rev: 3.9,
  body: null,
  blob: null,
  at: entryAt(Date.UTC(2026, 5, 15, 10, 0, 0, 999)),
  actor: 'qz:person:p',
  device: 'qz:device:d',
};

// Whole-number keys come first in numeric order, so 9 precedes 10, while "01" sorts as text. Other
// keys go by code point: the emoji follows U+FFFF, where plain UTF-16 order would put it before.
// An undefined property disappears, but in a list it becomes null to keep the positions.
test.each<[unknown, string]>([
  [{ b: 1, a: 2, 10: 3, 9: 4, '01': 5, '!': 6 }, '{"9":4,"10":3,"!":6,"01":5,"a":2,"b":1}'],
  [{ '😀': 1, '\uffff': 2, é: 3, z: 4, '\ud83d': 5 }, '{"z":4,"é":3,"\\ud83d":5,"\uffff":2,"😀":1}'],
  [
    { gone: undefined, kept: null, list: [undefined, -0, Number.NaN, 1e21] },
    '{"kept":null,"list":[null,0,null,1e+21]}',
  ],
  ['a\u2028/\n', '"a\\u2028/\\n"'],
  [undefined, 'null'],
])('canonical JSON %#', (value, json) => {
  expect(canonicalJson(value)).toBe(json);
});

test('an entry is signed over its canonical form', () => {
  const entry = buildEntry(FIELDS, entrySigner(privateKey));
  expect(canonicalForm(entry)).toBe(
    'tolvik-entry|v1|qz:entity:e|qz:rec:r|rec.note|delete|3|e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855|-|2026-06-15T10:00:00Z|qz:person:p|qz:device:d',
  );
  expect(entrySigValid(entry, publicKeyB64(privateKey))).toBe(true);
  expect(entrySigValid({ ...entry, rev: 4 }, publicKeyB64(privateKey))).toBe(false);
  expect(entrySigValid(entry, 'not a key')).toBe(false);
});

describe('walking a chain', () => {
  function link(seq: number, prev: string): LogEntry & { hash: string } {
    const entry = {
      ...buildEntry({ ...FIELDS, op: 'upsert', rev: seq, body: '{}' }, entrySigner(privateKey)),
      seq,
      prev,
    };
    return { ...entry, hash: entryHash(prev, entry) };
  }
  const first = link(1, GENESIS_HASH);
  const second = link(2, first.hash);
  const third = link(3, second.hash);

  test('passes from the genesis, and over entries that the reader is not shown', () => {
    const head = { ok: true, headSeq: 3, headHash: third.hash };
    expect(walkChain([{ ...first, prev: null }, second, third])).toMatchObject({ ...head, checked: 3 });
    // The walk resumes after entry 1 and is given only entry 3; the missing entry 2 does not stop
    // it.
    expect(walkChain([third], 1, first.hash)).toMatchObject(head);
  });

  // A changed body no longer fits its hash and a changed actor no longer fits the event id. The
  // signature is not part of that id, so a forged one shows only in the chain hash.
  test.each<[Partial<LogEntry>, string, number]>([
    [{ seq: 1 }, 'gap', 1],
    [{ seq: null }, 'gap', 2],
    [{ prev: null }, 'link', 2],
    [{ prev: GENESIS_HASH }, 'link', 2],
    [{ body: '{"a":1}' }, 'id', 2],
    [{ actor: 'qz:person:other' }, 'id', 2],
    [{ sig: 'forged' }, 'hash', 2],
  ])('stops at %j with %s and keeps the last good head', (change, reason, firstBadSeq) => {
    const walk = walkChain([first, { ...second, ...change }, third]);
    // The failing entry is counted as checked, hence 2, but the head stays at entry 1 and the
    // third entry is not reached.
    expect(walk).toEqual({ ok: false, checked: 2, firstBadSeq, reason, headSeq: 1, headHash: first.hash });
  });
});
