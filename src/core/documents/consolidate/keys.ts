/** Which of a document's copies to keep, and how others know it. */
import { isSha } from '#core/base/hash';
import { docKeyOf } from '#core/sharing/outbox/hooks/documents';
import { isOneOf } from '#shared/values';
import { type DocumentRow, OPERATOR_SOURCES } from '../rows';

/** Why copies of one file are folded. They are one document, whatever anybody says. */
export const SAME_FILE = 'the same file';

/** The name by which the network service knows the document. */
export function networkDocRef(row: Pick<DocumentRow, 'capability_id' | 'file_hash'>): string | null {
  if (row.capability_id) return `doc:${row.capability_id}`;
  return row.file_hash ? `doc:pi:${row.file_hash}` : null;
}

function sourceRank({ source, external_ref: ref }: DocumentRow): number {
  if (ref?.startsWith('doc:')) return 0;
  if (isOneOf(source, [...OPERATOR_SOURCES, 'network'])) return 4;
  if (source === 'dext_csv') return 3;
  return source === 'bank_attachment' ? 2 : 1;
}

/**
 * Whatever brought a file here, it is from the network on every other device. So among files the hash decides: every device
 * then keeps the same copy, and hears of its changes. What has no file, such as the line of an export, is on this device alone.
 */
export function isBetterCopy(row: DocumentRow, than: DocumentRow): boolean {
  const hashOf = (copy: DocumentRow) => (isSha(docKeyOf(copy)) ? docKeyOf(copy) : '~');
  if (hashOf(row) !== hashOf(than)) return hashOf(row) < hashOf(than);
  const lead = sourceRank(row) - sourceRank(than);
  return lead === 0 ? String(row.vault_uid ?? row.id) < String(than.vault_uid ?? than.id) : lead > 0;
}
