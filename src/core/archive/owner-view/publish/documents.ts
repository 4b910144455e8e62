/** Stores each document file at its own locator. Only what is new, has changed or has failed is sent. */
import { readFile } from 'node:fs/promises';
import { encryptJsonWithKey, type SigningKey } from '#core/network/keys';
import { errorText } from '#shared/errors';
import { putBlob } from '../../encrypted-store';
import { MAX_DOC_BYTES } from '../format';
import type { LanternwickDocFile } from '../snapshot/files';
import { documentStates, recordDocument } from './state';

/**
 * Kept as last_error and compared on later runs, so a row stored with another wording goes through
 * the size check again.
 */
const TOO_LARGE = 'too large';

/**
 * The field names double as the outcomes of publish, so each file adds one to exactly one count.
 */
export interface DocumentCounts {
  docsPublished: number;
  docsUnchanged: number;
  docsSkipped: number;
  docsFailed: number;
}

export async function publishDocuments(
  companyId: number,
  key: Uint8Array,
  docs: readonly LanternwickDocFile[],
  signer: SigningKey,
  oldSigner: SigningKey | undefined,
  onProgress: (index: number, total: number) => void,
): Promise<DocumentCounts> {
  const states = documentStates(companyId);

  async function send({ filePath, locator, docKey, mime, name }: LanternwickDocFile): Promise<void> {
    // The whole file is held in memory, and base64 makes it a third longer: 13 MiB becomes about
    // 17.3 MiB before sealing.
    const dataB64 = await readFile(filePath, 'base64');
    await putBlob(
      locator,
      encryptJsonWithKey(key, { v: 1, kind: 'doc', docKey, mime, name, dataB64 }),
      signer,
      oldSigner,
    );
  }

  async function publish(file: LanternwickDocFile): Promise<keyof DocumentCounts> {
    const last = states.get(file.docKey);
    // With the same content, a stored file is left alone and one that was too large is skipped
    // again. After any other failure the code falls through and the file is sent once more.
    if (last?.sha256 === file.sha256) {
      if (last.ok) return 'docsUnchanged';
      if (last.last_error === TOO_LARGE) return 'docsSkipped';
    }
    if (file.bytes > MAX_DOC_BYTES) {
      recordDocument(companyId, file, TOO_LARGE);
      return 'docsSkipped';
    }
    // The rejection becomes a text, so one failed document does not stop those after it.
    const failure = await send(file).then(
      () => null,
      (error) => errorText(error, 300),
    );
    recordDocument(companyId, file, failure);
    return failure === null ? 'docsPublished' : 'docsFailed';
  }

  const counts = { docsPublished: 0, docsUnchanged: 0, docsSkipped: 0, docsFailed: 0 };
  for (const [index, file] of docs.entries()) {
    // Called before the file is handled, so the index is the number already finished and never
    // reaches the total.
    onProgress(index, docs.length);
    const outcome = await publish(file);
    counts[outcome] += 1;
  }
  return counts;
}
