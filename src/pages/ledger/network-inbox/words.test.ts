/*
 * Pins down two pure parts of the inbox: which state wins when several hold at once for the pill,
 * and how events are folded into entries. Both start from a quiet baseline, IDLE and SYNCED for
 * the status and event() for the events, and each case overrides just the fields it is about.
 */
import { expect, test } from 'vitest';
import type { NetworkEvent } from '#core/reconcile/events/record';
import type { NetworkStatus } from '#core/sync/annotation-sync';
import { inboxEntries } from './entries';
import { pillWords } from './pill-words';

/**
 * A push with nothing to do and nothing wrong. Cases spread it and change a field or two, since
 * overriding push replaces the whole object.
 */
const IDLE: NetworkStatus['push'] = {
  eligible: true,
  pushEnabled: true,
  publishEnabled: true,
  dirty: false,
  running: false,
  lastError: null,
  steps: [],
  reasons: [],
  lastOkAt: null,
  nextAt: null,
  checkedAt: null,
  needsSignIn: false,
  problem: null,
  needsUpdate: false,
};

/**
 * Configured, online and free of errors, so without overrides pillWords falls through to the
 * synced words.
 */
const SYNCED: NetworkStatus = {
  managedClientId: 1,
  online: true,
  pending: 0,
  lastFlushAt: null,
  lastPollAt: null,
  lastSeq: 0,
  lastError: null,
  unread: 0,
  push: IDLE,
  needsPassphrase: false,
  configured: true,
};

/**
 * By default a document added to transaction t1 of company 1; events that differ only in seq are
 * therefore alike and may fold.
 */
function event(seq: number, fields: Partial<NetworkEvent> = {}): NetworkEvent {
  return {
    seq,
    managedClientId: 1,
    transferId: 't1',
    kind: 'document.added',
    actorKind: null,
    actorLabel: 'Ines',
    entityId: null,
    payload: null,
    clientCreatedAt: null,
    offline: false,
    receivedAt: null,
    readAt: null,
    bankMc: 1,
    bankTransferId: 't1',
    ...fields,
  };
}

// Most rows set two states at once to fix their order: not set up beats offline, offline beats a
// required update, that beats a running push, and an error beats pending writes. The last row
// shows that a leftover "offline" error does not count while online.
test.each<[Partial<NetworkStatus>, string]>([
  [{ configured: false, online: false }, 'Network · not set up'],
  [{ online: false, pending: 3, push: { ...IDLE, needsUpdate: true } }, 'Network · offline · 3 pending'],
  [{ push: { ...IDLE, needsUpdate: true, running: true } }, 'Update required — sync paused'],
  [{ lastError: 'HTTP 502: bad gateway', pending: 1 }, 'Sync problem — HTTP 502'],
  [{ push: { ...IDLE, dirty: true, nextAt: '2026-06-15T10:00:00Z' } }, 'Network · syncing soon'],
  [{ lastError: 'offline' }, 'Network · synced'],
])('pill %#', (fields, text) => {
  expect(pillWords({ ...SYNCED, ...fields }).text).toBe(text);
});

test('like events fold into one entry; notes and phone receipts never do', () => {
  const receipt = { payload: { kind: 'varnholt.receipt', total: 12, currency: 'EUR' } };
  const note = { kind: 'note.added', payload: { body: 'Ask the yard' }, bankMc: 2, bankName: 'Wise' };
  // The stored event, 8, sits between 9 and 7 to show that it neither appears as an entry nor
  // breaks the fold.
  const events = [event(9), event(8, { kind: 'vault.stored' }), event(7), event(6), event(5, note), event(4, note)];
  // 360 characters, long enough to show that the body of a note is not shortened.
  const body = 'Add the receipts. '.repeat(20);
  const toCompany = event(1, { ...note, transferId: null, bankTransferId: null, payload: { body } });
  const entries = inboxEntries([...events, event(3, receipt), event(2, receipt), toCompany], 1);
  // Events 9, 7 and 6 fold into the entry of the newest, hence ×3 below. The two notes and the two
  // receipts are alike in pairs, yet each keeps its own entry.
  expect(entries.map((entry) => entry.event.seq)).toEqual([9, 5, 4, 3, 2, 1]);
  expect(entries[0]?.what).toBe('added a document · ×3 #t1');
  expect(entries[1]).toMatchObject({ what: expect.stringMatching(/#t1 · Wise$/), body: '“Ask the yard”' });
  // The receipt's event names transaction t1, but its entry has no transaction to jump to.
  expect(entries[3]).toMatchObject({ what: 'added a receipt', body: 'Supplier not read · €12.00', transaction: null });
  expect(entries[5]).toMatchObject({ body: `“${body}”`, transaction: null });
});
