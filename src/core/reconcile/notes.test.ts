/*
 * Drives notes and the inbox mostly through the bridge, as a window of the app would, then checks
 * the stored rows, the outbox, the notifications shown and what the sandbox network holds. Each
 * test starts its own core, either signed in with a sandbox to sync with, or offline with banks
 * put straight into the store. Notes made here pass through the note functions, while other
 * people's changes come in as made-up feed events, server copies or notes written into the
 * sandbox. The last group turns the sync log off, so that notes go through the annotation queue.
 * Time moves only as far as a test advances the clock, so the order of edits, syncs and clock
 * steps matters.
 */
import { describe, expect, test } from 'vitest';
import { denyReason } from '#core/identity/access';
import { deviceLabel } from '#core/network/installation';
import { recordAlias } from '#core/store/companies/aliases';
import { ensureConnectionUid, mintConnectionUid, networkTransferId } from '#core/store/companies/connections';
import { addNotice } from '#core/store/notices';
import { startAnnotationSync } from '#core/sync/annotation-sync';
import { enqueueReceiptsVisibly } from '#core/sync/phone-receipts/queue';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { now } from '#shared/clock';
import { range } from '#shared/collections';
import { DAY_MS, MINUTE_MS } from '#shared/days';
import { startOfflineCore } from '#testing/core';
import { addBank, addLocalBank, COMPANY_UID } from '#testing/fixtures/store';
import { outboxRows } from '#testing/outbox';
import { signIn, startSignedIn } from '#testing/sign-in';
import { applyEvent, mirrorLogEvents } from './events';
import type { FeedEvent } from './events/record';
import { addNote, adoptServerNote, getNoteRow } from './notes';

const AURELIA = DEMO_COMPANIES.aurelia.uid;
/** Wherever the test runs, its news is shown. */
const NEVER_QUIET = { quiet_hours_start: 0, quiet_hours_end: 0 };

describe('notes', () => {
  test('are written, edited and removed, each time with a log entry', async () => {
    const { bridge, mcId } = await startSignedIn();
    // The text is trimmed before it is checked, so blanks alone count as no text and nothing is
    // stored.
    await expect(bridge.notesAdd(mcId, 't', '  ')).rejects.toThrow('A note needs some text');
    const { noteId, body } = await bridge.notesAdd(mcId, 't', 'x'.repeat(5000));
    expect(body).toHaveLength(4000);
    // The text is fine and the note exists, but it belongs to another bank. A note is looked up by
    // its id and then compared with the bank, so a wrong bank gives the same error as an unknown
    // id.
    await expect(bridge.notesEdit(addLocalBank(), noteId, 'no')).rejects.toThrow('Note not found');
    // The first version was not sent yet, so the edit takes its place and the revision stays at 1.
    expect(await bridge.notesEdit(mcId, noteId, ' fuel ')).toMatchObject({ body: 'fuel', rev: 1, pending: true });
    expect(await bridge.notesCounts(mcId)).toEqual({ t: { count: 1, unread: 0 } });
    await bridge.notesDelete(mcId, noteId);
    expect(await bridge.notesList(mcId, 't')).toEqual([]);
    // Removal only sets the time of deletion. The list leaves the row out, but its text and
    // revision stay for the entry that tells the network.
    expect(getNoteRow(noteId)).toMatchObject({ body: 'fuel', rev: 1 });
    expect(outboxRows('rec.note').at(-1)?.op).toBe('delete');
  });

  test('belong to whoever wrote them, also among colleagues who share a computer', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    const { noteId } = await bridge.notesAdd(mcId, 't', 'Paid twice?');
    await signIn(core, core.sandbox, 'captain');
    // The row still says that it was written on this device, but its author is another person. So
    // the refusals below come from the check of the author, not from that of the device.
    expect(await bridge.notesList(mcId, 't')).toMatchObject([{ own: false }]);
    await expect(bridge.notesEdit(mcId, noteId, 'All is well')).rejects.toThrow('by the person who wrote it');
    await expect(bridge.notesDelete(mcId, noteId)).rejects.toThrow('by the person who wrote it');
    await signIn(core, core.sandbox, 'manager');
    // The first sign-in was the manager's, so the same person is back and may edit again.
    expect(await bridge.notesEdit(mcId, noteId, 'Paid once')).toMatchObject({ own: true, body: 'Paid once' });
  });

  test('need the right to add documents, and are also written after days offline', async () => {
    const { bridge, mcId, sandbox, clock } = await startSignedIn({ as: 'accountant' });
    await clock.jump(4 * DAY_MS);
    // This note goes on another transaction, so that the list of "t" at the end is empty only if
    // the refused note was not stored.
    expect(await bridge.notesAdd(mcId, 'u', 'At sea since Sunday')).toMatchObject({ pending: true });
    sandbox.network.directory.membership(DEMO_PEOPLE.accountant, DEMO_COMPANIES.aurelia).abilities = ['txn.read'];
    await bridge.companiesRefresh();
    // Without the fallback, a missing reason would make toThrow accept any error at all.
    await expect(bridge.notesAdd(mcId, 't', 'no')).rejects.toThrow(denyReason(mcId, 'docs.add') ?? 'a refusal');
    expect(await bridge.notesList(mcId, 't')).toEqual([]);
  });

  test('from the network win over a waiting change, but not over a confirmed one', async () => {
    const { bridge } = await startOfflineCore();
    const mcId = addLocalBank();
    const copy = { note_id: 'N1', transfer_id: 't', rev: 2, body: 'theirs' };
    adoptServerNote(mcId, copy);
    // The first copy is stored as confirmed with revision 2. This one has revision 2 as well, so
    // it is ignored and the text stays "theirs". The id "N1" is stored in lower case, which is why
    // the note is found as "n1".
    adoptServerNote(mcId, { ...copy, body: 'again' });
    expect(getNoteRow('n1')?.body).toBe('theirs');
    await expect(bridge.notesEdit(mcId, 'n1', 'no')).rejects.toThrow('Only notes written on this device');

    // The app's own kind of author together with this device's label makes the copy count as
    // written here. It has no author uid, so whoever uses the device may edit it.
    const restored = { ...copy, note_id: 'n2', author_kind: 'quendrill', device_label: deviceLabel() };
    adoptServerNote(mcId, restored);
    await bridge.notesEdit(mcId, 'n2', 'mine');
    // The edit cleared the time of syncing, so the comparison of revisions is skipped and the
    // network's copy replaces "mine", revision included.
    adoptServerNote(mcId, restored);
    expect(getNoteRow('n2')).toMatchObject({ body: 'theirs', rev: 2, own: 1 });
  });
});

describe('the inbox', () => {
  // The given fields are spread last, so a test can replace any default. Without them it is a note
  // added by another person, on no transaction.
  function event(seq: number, fields: Partial<FeedEvent> = {}): FeedEvent {
    const times = { client_created_at: null, received_at: '2026-06-15 09:00:00', offline: false };
    const actor = { actor_kind: 'lanternwick', actor_label: 'Ines' };
    return {
      seq,
      kind: 'note.added',
      transfer_id: null,
      entity_id: null,
      payload: null,
      ...actor,
      ...times,
      ...fields,
    };
  }

  test('holds each change once, and only what other people did is unread', async () => {
    const { bridge, host } = await startOfflineCore();
    await bridge.setSettings(NEVER_QUIET);
    const mcId = addLocalBank();
    applyEvent(mcId, event(1, { entity_id: 'n' }), true);
    const items = [
      { event: event(2), same: [{ sql: 'entity_id = ?', args: ['n'] }] },
      { event: event(3, { actor_kind: 'quendrill' }), same: [] },
      { event: event(4, { kind: 'bank.lease.acquired' }), same: [] },
      { event: event(5, { kind: 'budget.updated' }), same: [] },
    ];
    // Event 2 matches the stored event 1 by its entity id, so only 3, 4 and 5 are new. The second
    // call finds all of them present and adds none. The calls run from left to right, which the
    // expected 3 and 0 rely on.
    expect([mirrorLogEvents(mcId, items), mirrorLogEvents(mcId, items)]).toEqual([3, 0]);
    expect(host.shown.notifications).toMatchObject([{ title: 'Ines changed the budget' }]);
    // Event 3 was made by the app's own kind of actor and event 4 is only about a lease, so of the
    // new ones just the budget change is unread.
    expect(await bridge.networkEvents(mcId, { unreadOnly: true })).toMatchObject([{ seq: 5 }]);
    addNotice('app.error.caught', {});
    // The app's own notice has the sequence number -1 but comes first, and it takes one of the
    // three places, so event 3 drops out.
    expect((await bridge.networkEvents(mcId, { limit: 3 })).map(({ seq }) => seq)).toEqual([-1, 5, 4]);
    await bridge.networkEventsMarkRead(mcId, [5]);
    expect(await bridge.networkStatus(mcId)).toMatchObject({ unread: 0 });
  });

  test('keeps its news to itself in quiet hours', async () => {
    const { bridge, host } = await startOfflineCore();
    const mcId = addLocalBank();
    const hour = new Date(now()).getHours();
    // The quiet span is the current local hour. The remainder is needed at 23, when the span has
    // to end at 0 and not at 24.
    await bridge.setSettings({ quiet_hours_start: hour, quiet_hours_end: (hour + 1) % 24 });
    mirrorLogEvents(mcId, [{ event: event(1), same: [] }]);
    expect(host.shown.notifications).toEqual([]);
    // Quiet hours hold back the notification only. The event is still stored and counts as unread.
    expect(await bridge.networkStatus(mcId)).toMatchObject({ unread: 1 });
  });

  test('leads to a transaction of a second bank', async () => {
    const core = await startOfflineCore();
    const { bridge } = core;
    await bridge.setSettings(NEVER_QUIET);
    const primary = addBank();
    const second = addBank('Sea Holly Ltd', { bank_kind: 'wise' });
    // Called for its effect: the network's id for the transaction, made in the next line, contains
    // the uid of this bank's connection.
    ensureConnectionUid(second);
    const note = { transfer_id: networkTransferId(second, '1234567890'), payload: { body: 'Why?' }, offline: true };
    applyEvent(primary, event(1), true);
    mirrorLogEvents(primary, [{ event: event(2, note), same: [] }]);

    const [shown] = core.host.shown.notifications;
    expect(shown).toMatchObject({
      title: 'Ines added a note · #34567890',
      body: 'Sea Holly Ltd · “Why?” · written offline',
    });
    // The event came in by way of the first bank, but a click has to lead to the second one, with
    // the transaction's id as that bank knows it.
    shown?.onClick?.();
    expect(await bridge.networkEvents(second)).toMatchObject([{ bankMc: second, bankTransferId: '1234567890' }]);
    expect(core.events('focusTransaction')).toEqual([[second, '1234567890']]);
    expect(await bridge.notesCounts(primary)).toEqual({});
    // The count is of stored notes and the event brought none, so it is 0 while the news about the
    // note is unread.
    expect(await bridge.notesCounts(second)).toEqual({ 1234567890: { count: 0, unread: 1 } });
    await bridge.networkEventsMarkRead(second, { transferId: '1234567890' });
    expect(await bridge.notesCounts(second)).toEqual({});
  });

  test('shows and marks read what names the transaction by an older uid of its bank', async () => {
    const { bridge } = await startOfflineCore();
    const mcId = addBank();
    const [own, retired] = [ensureConnectionUid(mcId), mintConnectionUid()];
    // The alias ties the retired uid to the present one. Through it both events below, which
    // differ only in the uid before ":77", belong to the same transaction.
    recordAlias(COMPANY_UID, retired, own ?? '', 'same bank');
    const items = [own, retired].map((uid, index) => ({
      event: event(index + 1, { transfer_id: `${uid}:77` }),
      same: [],
    }));
    mirrorLogEvents(mcId, items);
    expect(await bridge.notesCounts(mcId)).toEqual({ 77: { count: 0, unread: 2 } });
    expect(await bridge.networkEvents(mcId, { transferId: '77' })).toHaveLength(2);
    await bridge.networkEventsMarkRead(mcId, { transferId: '77' });
    expect(await bridge.notesCounts(mcId)).toEqual({});
  });

  test('says what became of a phone receipt', async () => {
    const { bridge } = await startOfflineCore();
    const mcId = addLocalBank();
    const receipt = event(1, { kind: 'document.added', payload: { kind: 'varnholt.receipt' } });
    applyEvent(mcId, receipt, false);
    // There is nothing to tell until the receipt is queued. Its payload has no file URL, so
    // queuing it then fails for good, without another try.
    expect(await bridge.networkEvents(mcId)).toMatchObject([{ receipt: null }]);
    enqueueReceiptsVisibly(mcId, [receipt]);
    expect(await bridge.networkEvents(mcId)).toMatchObject([
      { receipt: { status: 'failed', reason: 'the event carries no file URL', retrying: false } },
    ]);
  });
});

describe('with the sync log off', () => {
  const start = () => startSignedIn({ companies: ['aurelia'], env: { SYNC_LOG: '0' } });

  test('a note is sent once however often it was edited, and an edit made meanwhile follows', async () => {
    const { bridge, mcId, sandbox, clock } = await start();
    const { noteId } = await bridge.notesAdd(mcId, 't', 'one');
    await bridge.notesEdit(mcId, noteId, 'two');
    // The round is deliberately not awaited, so that the next edit is made while it is under way.
    // Confirming the sent text must not mark "three" as synced, and the clock step below gives the
    // later edit time to follow.
    const round = bridge.annotationsSyncNow(mcId);
    await bridge.notesEdit(mcId, noteId, 'three');
    await round;
    await clock.advance(1500);
    // Two edits bring the revision from 1 to 3 here, whereas an unsent edit in the first test left
    // it at 1.
    expect(sandbox.network.annotations.of(AURELIA).notes.get(noteId)).toMatchObject({ body: 'three', rev: 3 });
    expect(await bridge.notesList(mcId, 't')).toMatchObject([{ body: 'three', pending: false, own: true }]);
    expect(await bridge.networkStatus(mcId)).toMatchObject({ pending: 0, lastError: null, unread: 0 });
  });

  test('a failed request or no connection loses nothing', async () => {
    const { bridge, mcId, sandbox, host, clock } = await start();
    // The notes are added directly, not over the bridge, and all wait in the queue before the
    // first attempt to sync.
    for (const index of range(150)) addNote(mcId, 't', `note ${index}`);
    host.machine.online = false;
    expect(await bridge.annotationsSyncNow(mcId)).toMatchObject({ pending: 150, lastError: 'offline' });
    host.machine.online = true;
    sandbox.failNext(/POST .*\/notes/, { status: 500 });
    expect((await bridge.annotationsSyncNow(mcId)).lastError).toMatch(/^Notes sync failed: HTTP 500/);
    // Both failures left the queue whole. The last sequence number equals the number of notes, so
    // the repeated attempts made no additional events.
    expect(await clock.run(bridge.networkSyncNow(mcId))).toMatchObject({ pending: 0, lastError: null, lastSeq: 150 });
  });

  test('the first poll is quiet, and four later notes give one notification', async () => {
    const { bridge, mcId, sandbox, host, clock } = await start();
    await bridge.setSettings(NEVER_QUIET);
    const write = (index: number) =>
      sandbox.network.annotations.putNote(AURELIA, { note_id: `n${index}`, transfer_id: 't', body: 'Hello' });
    // These notes are on the network before syncing starts, so the first poll takes them as
    // history: they are stored but neither announced nor unread. Only the four written after it
    // are news, which gives 254 notes with 4 unread.
    range(250).forEach(write);
    startAnnotationSync();
    await clock.advance(MINUTE_MS);
    expect(host.shown.notifications).toEqual([]);
    [250, 251, 252, 253].forEach(write);
    await clock.advance(2 * MINUTE_MS);
    expect(await bridge.notesCounts(mcId)).toEqual({ t: { count: 254, unread: 4 } });
    expect(host.shown.notifications).toMatchObject([{ title: expect.stringContaining('4 updates from the network') }]);
  });
});
