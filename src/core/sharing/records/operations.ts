import type { Operations, Sender } from '#bridge/operations';
import { assertCan } from '#core/identity/access';
import { perCompany } from '#core/store/per-company';
import { recordWriteAbility } from '#shared/abilities';
import { idOf, record, text, trimmedOrNull } from '#shared/values';
import { deleteRecord, type LocalKind, listAllRecords, listRecords, type RecordInput, saveRecord } from './local';
import { storedRecord } from './local/rows';

function recordInput(input: unknown): RecordInput {
  const { recordId, parentId, body } = record(input);
  return { recordId: trimmedOrNull(recordId), parentId: trimmedOrNull(parentId), body };
}

export const recordOperations = {
  recordsList: perCompany((_sender: Sender, id: number, kind: string) => listRecords(idOf(id), text(kind))),
  recordsListAll: (_sender: Sender, kind: string) => listAllRecords(text(kind)),
  recordsSave: perCompany((_sender: Sender, id: number, kind: LocalKind, input: RecordInput) => {
    assertCan(idOf(id), recordWriteAbility(text(kind)));
    return saveRecord(idOf(id), text(kind), recordInput(input));
  }),
  recordsDelete: perCompany((_sender: Sender, id: number, recordId: string) => {
    const mcId = idOf(id);
    const stored = storedRecord(text(recordId));
    assertCan(mcId, recordWriteAbility(stored?.managed_client_id === mcId ? stored.kind : 'record'));
    deleteRecord(mcId, text(recordId));
  }),
} satisfies Operations;
