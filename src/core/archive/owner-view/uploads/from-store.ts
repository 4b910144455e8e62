/** Uploads that come through the encrypted store, with the older keys: an index, and a blob for each entry. */
import { deriveKey } from '#core/network/keys';
import * as managed from '#core/store/managed-clients';
import { uniqueBy } from '#shared/collections';
import { type JsonRecord, numberOrNull, records, text, textOrNull } from '#shared/values';
import { getEncBlob } from '../../encrypted-store';
import { companyPassphrase } from '../../encrypted-store/passphrases';
import { openEnvelope, uploadDocLocator, uploadIndexLocator } from '../format';
import { type Outcome, storeUpload, type Taken, takeEach } from './filing';
import { knownUpload, rejectUpload, type UploadClaim } from './rows';

/**
 * An entry whose id does not fit this pattern is dropped by the filter in `ingestFromOutbox`: it
 * gets no row and counts neither as ingested nor as skipped.
 */
const UPLOAD_ID = /^up_[0-9a-f]{16,64}$/;

function claimOf({ uploadId, transferId, name, mime }: JsonRecord): UploadClaim {
  return { uploadId: text(uploadId), transferId: text(transferId) || null, name: textOrNull(name), mime: text(mime) };
}

/** `blob` is null when it did not open. */
function fileBlob(companyId: number, entry: JsonRecord, blob: JsonRecord | null): Outcome {
  const listed = claimOf(entry);
  // Writes a row, which makes the id known, so later polls pass over this upload for good. By
  // default the row holds what the index entry says, including its byte count.
  function reject(reason: string, claim = listed, bytes = numberOrNull(entry.bytes)): Outcome {
    rejectUpload(companyId, claim, reason, bytes);
    return 'skipped';
  }
  if (!blob) return reject('undecryptable blob');
  // The blob has to repeat the id of the entry it was fetched for; otherwise content sealed for
  // one upload could be filed under another.
  if (blob.kind !== 'upload-doc' || blob.uploadId !== listed.uploadId) return reject('blob/upload mismatch');
  if (typeof blob.dataB64 !== 'string') return reject('undecodable data');

  const content = Buffer.from(blob.dataB64, 'base64');
  const sent = claimOf(blob);
  // Name and type come from the blob, the role hint only from the index. The index's transfer id
  // serves when the blob has none.
  const upload = { ...sent, transferId: sent.transferId ?? listed.transferId, roleHint: textOrNull(entry.roleHint) };
  const reason = storeUpload(companyId, upload, content, text(blob.sha256) || null);
  return reason ? reject(reason, { ...listed, mime: sent.mime }, content.length) : 'ingested';
}

export async function ingestFromOutbox(companyId: number): Promise<Taken> {
  const uid = managed.get(companyId)?.tolvik_uid?.trim();
  const passphrase = companyPassphrase(companyId);
  // A throw becomes `ok: false` in `receive`, while a missing index below is an ordinary result of
  // zeros.
  if (!uid || !passphrase) throw new Error('no-credentials');
  const sealedIndex = await getEncBlob(uploadIndexLocator(uid));
  if (!sealedIndex) return { ingested: 0, skipped: 0 };
  const key = deriveKey(uid, passphrase);
  const index = openEnvelope(key, sealedIndex);
  if (!index) throw new Error('undecryptable-index');
  if (index.kind !== 'upload-index' || !Array.isArray(index.uploads)) throw new Error('bad-index');

  const due = uniqueBy(records(index.uploads), ({ uploadId }) => uploadId).filter(
    ({ uploadId }) => typeof uploadId === 'string' && UPLOAD_ID.test(uploadId) && !knownUpload(companyId, uploadId),
  );
  return takeEach(due, async (entry) => {
    const sealed = await getEncBlob(uploadDocLocator(uid, text(entry.uploadId)));
    // Null leaves no row behind, so the id stays unknown and the next poll asks for the blob
    // again.
    return sealed ? fileBlob(companyId, entry, openEnvelope(key, sealed)) : null;
  });
}
