/** The notes that people write on transactions. A change is stored together with its way to the network. */

import { randomUUID } from 'node:crypto';
import { emit } from '#bridge/events';
import { signals } from '#core/base/signals';
import { currentPersonUid } from '#core/identity/session-store';
import { deviceLabel, isOnline } from '#core/network/installation';
import { syncLogEnabled } from '#core/network/registry';
import { enqueue, notePayload } from '#core/sharing/annotations';
import { markDirtyLazy } from '#core/sharing/changed';
import { hooksActive, queueNote, revToStore } from '#core/sharing/outbox/hooks';
import { recQzid } from '#core/sharing/program-ids';
import { recordAuthorLabel } from '#core/sharing/records/kinds';
import { scopeSql } from '#core/store/companies';
import { localTransfer, transferResolver } from '#core/store/companies/connections';
import { sql, transaction } from '#core/store/db';
import { nowIso } from '#shared/clock';
import { integerOrNull, type JsonRecord, text, textOrNull } from '#shared/values';
import { DESKTOP_ACTOR } from './events/record';

const MAX_BODY = 4000;

export interface NoteRow {
  note_id: string;
  managed_client_id: number;
  /** The transaction's id at its own bank, never the network's form of it. */
  transfer_id: string;
  body: string;
  author_kind: string | null;
  author_label: string | null;
  device_label: string | null;
  /** 1 when written on this device. */
  own: number;
  /** Who wrote it. Null when nobody was signed in, and for what an earlier version or the older road brought. */
  author_uid: string | null;
  rev: number;
  client_created_at: string;
  client_updated_at: string | null;
  offline: number;
  received_at: string | null;
  /** Null as long as a change that was made here hasn't reached the network. */
  synced_at: string | null;
  deleted_at: string | null;
}

export interface TransactionNote {
  noteId: string;
  managedClientId: number;
  transferId: string;
  body: string;
  authorKind: string | null;
  authorLabel: string | null;
  deviceLabel: string | null;
  rev: number;
  clientCreatedAt: string;
  clientUpdatedAt: string | null;
  offline: boolean;
  receivedAt: string | null;
  syncedAt: string | null;
  deletedAt: string | null;
  own: boolean;
  pending: boolean;
}

/** Whether the signed-in person wrote it, on whichever device. A device alone doesn't tell, since colleagues may share one. */
export function isMine({ own, author_uid }: Pick<NoteRow, 'own' | 'author_uid'>): boolean {
  return author_uid === null ? own === 1 : author_uid === currentPersonUid();
}

/** Whether the person may change it here. A note can be changed only on the device on which it was written. */
function isOwn(note: NoteRow): boolean {
  return note.own === 1 && isMine(note);
}

function toNote(row: NoteRow): TransactionNote {
  return {
    noteId: row.note_id,
    managedClientId: row.managed_client_id,
    transferId: row.transfer_id,
    body: row.body,
    authorKind: row.author_kind,
    authorLabel: row.author_label,
    deviceLabel: row.device_label,
    rev: row.rev,
    clientCreatedAt: row.client_created_at,
    clientUpdatedAt: row.client_updated_at,
    offline: row.offline === 1,
    receivedAt: row.received_at,
    syncedAt: row.synced_at,
    deletedAt: row.deleted_at,
    own: isOwn(row),
    pending: !row.synced_at,
  };
}

export function getNoteRow(noteId: string): NoteRow | null {
  return sql<NoteRow>('SELECT * FROM transaction_notes WHERE note_id = ?').get(noteId) ?? null;
}

const LIVE_NOTES = 'SELECT * FROM transaction_notes WHERE deleted_at IS NULL AND managed_client_id = ?';
const NEWEST_FIRST = 'ORDER BY client_created_at DESC, rowid DESC';

export function listNotes(mcId: number, transferId: string): TransactionNote[] {
  return sql<NoteRow>(`${LIVE_NOTES} AND transfer_id = ? ${NEWEST_FIRST}`).all(mcId, transferId).map(toNote);
}

export function listAllNotes(mcId: number): TransactionNote[] {
  return sql<NoteRow>(`${LIVE_NOTES} ${NEWEST_FIRST}`).all(mcId).map(toNote);
}

/** Stores the note. One that is here already keeps its transaction, its writer and the time at which it was written. */
function writeNote(row: NoteRow): void {
  sql(`
    INSERT INTO transaction_notes (
      note_id, managed_client_id, transfer_id, body, author_kind, author_label, device_label, own, author_uid,
      rev, client_created_at, client_updated_at, offline, received_at, synced_at, deleted_at
    ) VALUES (
      @note_id, @managed_client_id, @transfer_id, @body, @author_kind, @author_label, @device_label, @own, @author_uid,
      @rev, @client_created_at, @client_updated_at, @offline, @received_at, @synced_at, @deleted_at
    ) ON CONFLICT (note_id) DO UPDATE SET
      body = @body, author_kind = @author_kind, author_label = @author_label, device_label = @device_label,
      rev = @rev, client_updated_at = @client_updated_at, offline = @offline, received_at = @received_at,
      synced_at = @synced_at, deleted_at = @deleted_at, updated_at = CURRENT_TIMESTAMP
  `).run(row);
}

function saveChange(change: Omit<NoteRow, 'offline' | 'synced_at'>): TransactionNote {
  const row: NoteRow = { ...change, offline: isOnline() ? 0 : 1, synced_at: null };
  const mcId = row.managed_client_id;
  markDirtyLazy(mcId, 'notes');
  transaction(() => {
    writeNote(row);
    if (hooksActive()) queueNote(row);
    else enqueue(mcId, 'note', row.note_id, notePayload(row));
  });
  emit('notesChanged', mcId, row.transfer_id);
  if (!syncLogEnabled()) signals().annotationQueued(mcId);
  return toNote(row);
}

function noteText(body: string): string {
  // The cut may fall inside an emoji, whose half would be stored differently from how it is sent.
  const kept = body.trim().slice(0, MAX_BODY).toWellFormed();
  if (!kept) throw new Error('A note needs some text');
  return kept;
}

function nextRevision(mcId: number, noteId: string, action: 'edited' | 'removed'): NoteRow {
  const row = getNoteRow(noteId);
  if (row?.managed_client_id !== mcId) throw new Error('Note not found');
  if (!row.own) throw new Error(`Only notes written on this device can be ${action} here`);
  if (!isOwn(row)) throw new Error(`A note can only be ${action} by the person who wrote it`);
  return { ...row, rev: revToStore(mcId, recQzid(noteId), row.rev), client_updated_at: nowIso() };
}

export function addNote(mcId: number, transferId: string, body: string): TransactionNote {
  const kept = noteText(body);
  if (!transferId) throw new Error('No transaction to attach the note to');
  return saveChange({
    note_id: randomUUID(),
    managed_client_id: mcId,
    transfer_id: transferId,
    body: kept,
    author_kind: DESKTOP_ACTOR,
    author_label: recordAuthorLabel(),
    device_label: deviceLabel(),
    own: 1,
    author_uid: currentPersonUid(),
    rev: 1,
    client_created_at: nowIso(),
    client_updated_at: null,
    received_at: null,
    deleted_at: null,
  });
}

export function editNote(mcId: number, noteId: string, body: string): TransactionNote {
  const kept = noteText(body);
  return saveChange({ ...nextRevision(mcId, noteId, 'edited'), body: kept });
}

/** Marks the note as deleted. Its row stays, so that the network can be told. */
export function deleteNote(mcId: number, noteId: string): void {
  saveChange({ ...nextRevision(mcId, noteId, 'removed'), deleted_at: nowIso() });
}

/** Stores the network's copy of a note, which wins over any change that is not yet confirmed. */
export function adoptServerNote(companyMcId: number, copy: JsonRecord): void {
  const noteId = text(copy.note_id).toLowerCase();
  const { mcId, transferId } = localTransfer(companyMcId, text(copy.transfer_id));
  if (!noteId || !transferId) return;
  const rev = integerOrNull(copy.rev) ?? 1;
  const local = getNoteRow(noteId);
  if (local?.synced_at && local.rev >= rev) return;

  const receivedAt = textOrNull(copy.received_at) ?? nowIso();
  const deletedAt = textOrNull(copy.deleted_at) || null;
  writeNote({
    note_id: noteId,
    managed_client_id: mcId,
    transfer_id: transferId,
    body: deletedAt ? '' : text(copy.body),
    author_kind: text(copy.author_kind) || 'network',
    author_label: textOrNull(copy.author_label),
    device_label: textOrNull(copy.device_label),
    own: copy.author_kind === DESKTOP_ACTOR && copy.device_label === deviceLabel() ? 1 : 0,
    author_uid: null,
    rev,
    client_created_at: textOrNull(copy.client_created_at) ?? receivedAt,
    client_updated_at: textOrNull(copy.client_updated_at),
    offline: copy.offline ? 1 : 0,
    received_at: receivedAt,
    synced_at: nowIso(),
    deleted_at: deletedAt,
  });
}

/**
 * Moves notes to the bank to which they belong. As long as that bank wasn't connected here, they were kept with another one, under
 * the network's ids of their payments.
 */
export function takeWaitingNotes(companyMcId: number): void {
  const resolve = transferResolver(companyMcId);
  const scope = scopeSql(companyMcId);
  const waiting = sql<NoteRow>(`SELECT * FROM transaction_notes WHERE ${scope.sql} AND transfer_id GLOB 'bc_*:*'`);
  const placed = waiting
    .all(...scope.args)
    .map(({ note_id, transfer_id }) => ({ note_id, transfer_id, ...resolve(transfer_id) }))
    .filter(({ transfer_id, transferId }) => transferId !== transfer_id);
  if (placed.length === 0) return;
  const move = sql('UPDATE transaction_notes SET managed_client_id = ?, transfer_id = ? WHERE note_id = ?');
  transaction(() => {
    for (const { mcId, transferId, note_id } of placed) move.run(mcId, transferId, note_id);
  });
  emit('notesChanged', companyMcId, null);
}
