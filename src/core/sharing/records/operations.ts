/*
 * Offers the local records to pages as bridge operations. Arguments are converted from whatever
 * the page sent before they are used. Reads answer an empty list for a kind outside `LOCAL_KINDS`,
 * while writes first assert the ability that belongs to the kind and then hand over to the store
 * functions.
 */
import type { Operations, Sender } from '#bridge/operations';
import { assertCan } from '#core/identity/access';
import { perCompany } from '#core/store/per-company';
import { recordWriteAbility } from '#shared/abilities';
import { idOf, isOneOf, record, recordOrNull, text, trimmedOrNull } from '#shared/values';
import {
  deleteRecord,
  LOCAL_KINDS,
  type LocalKind,
  listAllRecords,
  listRecords,
  type RecordInput,
  saveRecord,
} from './local';
import { storedRecord } from './local/rows';

function recordInput(input: unknown): RecordInput {
  const { recordId, parentId, body, opened } = record(input);
  const ids = { recordId: trimmedOrNull(recordId), parentId: trimmedOrNull(parentId) };
  return { ...ids, body, opened: recordOrNull(opened) };
}

/** The table also holds what the log brought of pay and payments, which is not for everyone. */
export const recordOperations = {
  recordsList: perCompany((_sender: Sender, id: number, kind: string) =>
    isOneOf(kind, LOCAL_KINDS) ? listRecords(idOf(id), kind) : [],
  ),
  recordsListAll: (_sender: Sender, kind: string) => (isOneOf(kind, LOCAL_KINDS) ? listAllRecords(kind) : []),
  recordsSave: perCompany((_sender: Sender, id: number, kind: LocalKind, input: RecordInput) => {
    // Covers only the kind named in the call; a `recordId` that belongs to a record of another
    // kind is refused later, in `saveRecord`.
    assertCan(idOf(id), recordWriteAbility(text(kind)));
    return saveRecord(idOf(id), text(kind), recordInput(input));
  }),
  recordsDelete: perCompany((_sender: Sender, id: number, recordId: string) => {
    const mcId = idOf(id);
    const stored = storedRecord(text(recordId));
    // A page sends just an id, so the ability follows from the stored kind. An unknown id, or one
    // of another company, is checked as the plain kind `record`.
    assertCan(mcId, recordWriteAbility(stored?.managed_client_id === mcId ? stored.kind : 'record'));
    deleteRecord(mcId, text(recordId));
  }),
} satisfies Operations;
