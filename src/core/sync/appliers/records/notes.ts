/** Notes on transactions. A note never moves to another transaction, and keeps its author's kind and device. */
import type { LogEntry } from '#core/network/entry';
import type { CompanyContext } from '#core/sharing/context';
import { recordIdOf } from '#core/sharing/objects';
import { type LocalTransfer, localTransfer } from '#core/store/companies/connections';
import { sql } from '#core/store/db';
import { bareUid } from '#shared/provisioning/ids';
import { type JsonRecord, text } from '#shared/values';
import type { EntryState } from '../../apply/result';
import { authorName } from '../signer';
import { isOtherCompanys, OTHER_COMPANY } from '.';

/**
 * What applyNote needs to know of a note before it writes: the company that holds it, for the
 * ownership check, and the revision it has reached.
 */
interface StoredNote {
  managed_client_id: number;
  transfer_id: string;
  rev: number;
}

/**
 * Looks the note up by its id alone, without the company and without leaving out deleted ones. So
 * a row of another company comes back too, and applyNote can refuse the entry.
 */
export function storedNote(noteId: string): StoredNote | null {
  const query = 'SELECT managed_client_id, transfer_id, rev FROM transaction_notes WHERE note_id = ?';
  return sql<StoredNote>(query).get(noteId) ?? null;
}

/**
 * The first deletion time stays, and the revision never falls: a note at rev 5 that gets a delete
 * of rev 3 stays at 5. The body is left as it was. For an id that is not stored, no row matches
 * and nothing happens.
 */
function markDeleted(noteId: string, { at, rev }: LogEntry): void {
  sql(
    `UPDATE transaction_notes
     SET deleted_at = coalesce(deleted_at, ?), rev = max(rev, ?), synced_at = CURRENT_TIMESTAMP,
         updated_at = CURRENT_TIMESTAMP
     WHERE note_id = ?`,
  ).run(at, rev, noteId);
}

function writeNote(
  noteId: string,
  transfer: LocalTransfer,
  { at, rev, seq, actor }: LogEntry,
  state: JsonRecord,
  authorLabel: string | null,
): void {
  // The update leaves out the company and the creation time as well, so these stand as first
  // written. A null label keeps the old name, while the first known author_uid wins over later
  // ones. An entry without a seq gets a null synced_at, in an update too, through `excluded`. An
  // update that does not say `deleted: true` clears deleted_at and so brings the note back.
  sql(
    `INSERT INTO transaction_notes
       (note_id, managed_client_id, transfer_id, body, author_kind, author_label, device_label, own, author_uid, rev,
        client_created_at, client_updated_at, offline, received_at, synced_at, deleted_at)
     VALUES
       (@noteId, @mcId, @transferId, @body, @authorKind, @authorLabel, @deviceLabel, 0, @authorUid, @rev,
        @createdAt, @updatedAt, @offline, @at, iif(@isWaiting, NULL, CURRENT_TIMESTAMP), @deletedAt)
     ON CONFLICT (note_id) DO UPDATE SET
       body = @body, author_label = coalesce(@authorLabel, author_label),
       author_uid = coalesce(author_uid, @authorUid), rev = @rev, client_updated_at = @updatedAt,
       offline = @offline, received_at = @at, synced_at = excluded.synced_at, deleted_at = @deletedAt,
       updated_at = CURRENT_TIMESTAMP`,
  ).run({
    ...transfer,
    noteId,
    rev,
    at,
    isWaiting: seq === null ? 1 : 0,
    body: text(state.body),
    authorKind: text(state.author_kind) || 'network',
    authorLabel,
    authorUid: bareUid(actor) || null,
    deviceLabel: text(state.device_label) || null,
    createdAt: text(state.client_created_at) || at,
    updatedAt: text(state.client_updated_at) || null,
    offline: state.offline ? 1 : 0,
    deletedAt: state.deleted === true ? at : null,
  });
}

export function applyNote(ctx: CompanyContext, entry: LogEntry, state: EntryState): string | null {
  if (ctx.primaryId === null) return null;
  const noteId = recordIdOf(entry.object);
  const stored = storedNote(noteId);
  // This must come before both writes, since they find their row by the note id alone.
  if (isOtherCompanys(ctx, stored)) return OTHER_COMPANY;
  const networkId = text(state?.transfer_id);
  // A delete is not held against the stored revision here. A write is: with rev 3 stored, rev 3 or
  // 4 is written and rev 2 is passed over without a note.
  if (entry.op === 'delete') markDeleted(noteId, entry);
  else if (state && networkId && (stored?.rev ?? 0) <= entry.rev) {
    const author = authorName(ctx, entry, state.author_label);
    writeNote(noteId, localTransfer(ctx.primaryId, networkId), entry, state, author);
  }
  return null;
}
