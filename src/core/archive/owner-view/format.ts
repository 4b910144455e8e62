/** What this app and the view-only edition agree on, beside the snapshot itself. */
import { sha256Hex } from '#core/base/hash';
import { decryptJsonWithKey, normUid } from '#core/network/keys';
import { LABELS } from '#shared/labels';
import { type JsonRecord, record } from '#shared/values';

/** The largest file that travels, in either direction. */
export const MAX_DOC_BYTES = 13 * 1024 * 1024;

export function docLocator(uid: string, docKey: string): string {
  return sha256Hex([LABELS.documentLocator, normUid(uid), docKey].join('|'));
}

export function uploadIndexLocator(uid: string): string {
  return sha256Hex([LABELS.uploadIndexLocator, normUid(uid)].join('|'));
}

export function uploadDocLocator(uid: string, uploadId: string): string {
  return sha256Hex([LABELS.uploadDocumentLocator, normUid(uid), uploadId].join('|'));
}

/** Null when the key does not open it. */
export function openEnvelope(key: Uint8Array, envelope: unknown): JsonRecord | null {
  try {
    return record(decryptJsonWithKey(key, envelope));
  } catch {
    return null;
  }
}
