/** Photos of a finished job. A page gets only their ids, so it can have no file sent that a person did not pick. */

import { basename, extname } from 'node:path';
import { readUpTo } from '#core/base/files';
import { sha256Hex } from '#core/base/hash';
import { host } from '#core/base/host';
import { perRun } from '#core/base/lifecycle';
import { refusal } from '#core/base/refusal';
import { isSuccess } from '#core/budget/network/transport';
import { refusalOf, type ServiceRefusal } from '#core/budget/service-reports/transport';
import { hashFile } from '#core/company/papers/files';
import { MOST_BYTES } from '#core/documents/files';
import { personRequest } from '#core/network/client';
import { companyUrl } from '#core/network/endpoint';
import { queueEntry } from '#core/sharing/outbox';
import { currentRev } from '#core/sharing/outbox/rows';
import { companyUidOf } from '#core/store/managed-clients';
import type { PageWindow } from '#host/host';
import { MINUTE_MS } from '#shared/days';
import { docQzid } from '#shared/doc-qzid';

/**
 * The keys serve twice: as the extensions that the picker offers and, lower-cased, as the lookup
 * for the type of a shared document. A type added here therefore reaches both.
 */
const MIME = new Map([
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['png', 'image/png'],
  ['heic', 'image/heic'],
  ['webp', 'image/webp'],
]);

/** Paths by document id. */
const picked = perRun(() => new Map<string, string>());

/**
 * Hashes each chosen file and makes the document id from that hash, while the path stays behind in
 * the map for uploadPicked. The same contents picked from two places give one id, and the later
 * path replaces the earlier one.
 */
export async function pickPhotos(parent: PageWindow): Promise<{ doc: string; name: string }[]> {
  const filters = [{ name: 'Photos', extensions: [...MIME.keys()] }];
  const paths = await host().dialogs.openFiles({ parent, filters, multiple: true });
  const photos = [];
  for (const path of paths) {
    // A file that cannot be hashed is left out, and the rest of the choice still comes back.
    const sha256 = await hashFile(path).catch(() => null);
    if (!sha256) continue;
    const doc = docQzid(sha256);
    picked().set(doc, path);
    photos.push({ doc, name: basename(path) });
  }
  return photos;
}

/**
 * Queues the photo as a company document, with its hash as both the blob name and the source of
 * the document id. Without a company uid nothing is queued.
 */
function shareAsDocument(mcId: number, name: string, sha256: string): void {
  const object = docQzid(sha256);
  const companyUid = companyUidOf(mcId);
  // The entry of a document that the company has already names the payments that it is linked to.
  if (!companyUid || currentRev(companyUid, object) > 0) return;
  // The name "Deck.JPG" gives ".JPG", then "jpg", then image/jpeg. An extension outside the map
  // falls back to plain bytes.
  const mime = MIME.get(extname(name).slice(1).toLowerCase()) ?? 'application/octet-stream';
  const state = { sha256, name, mime, document_type: 'photo', source: 'maintenance' };
  queueEntry({ mcId, object, type: 'doc', state, blob: sha256 });
}

/**
 * The address carries the hash of the bytes, so sending the same photo again goes to the same
 * place. The document entry is queued only after the service has taken the bytes; null means
 * success.
 */
async function uploadPhoto(mcId: number, uid: string, name: string, bytes: Buffer): Promise<ServiceRefusal | null> {
  const sha256 = sha256Hex(bytes);
  const url = companyUrl(uid, `vault/blobs/${sha256}?kind=file&area=documents`);
  const headers = { 'content-type': 'application/octet-stream' };
  const answer = await personRequest('PUT', url, uid, bytes, { headers, timeoutMs: MINUTE_MS });
  if (!isSuccess(answer)) return refusalOf(answer);
  shareAsDocument(mcId, name, sha256);
  return null;
}

/** Answers the first refusal. A photo that was not picked in this run is taken to be at the service already. */
export async function uploadPicked(mcId: number, uid: string, docs: readonly string[]): Promise<ServiceRefusal | null> {
  for (const doc of docs) {
    const path = picked().get(doc);
    if (!path) continue;
    const name = basename(path);
    // Undefined stands for a failed read and must be told apart from the other empty answer, which
    // means too large. An empty Buffer is truthy and passes both checks.
    const bytes = await readUpTo(MOST_BYTES, path).catch(() => undefined);
    if (bytes === undefined) return refusal(`${name} could not be read on this Mac — pick it again`);
    if (!bytes) return refusal(`The photo ${name} did not go up: ${name} is over 25 MB — pick a smaller photo`);
    // The id comes from the contents, so hashing again shows whether the file is still the one
    // that was picked. Otherwise the job would name an id that the uploaded bytes do not have.
    if (docQzid(sha256Hex(bytes)) !== doc)
      return refusal(`${name} changed on disk since it was picked — pick it again`);
    // Photos go up one at a time. When one is refused, the earlier ones stay uploaded, and the
    // picked paths remain, so a second attempt sends them again.
    const refused = await uploadPhoto(mcId, uid, name, bytes);
    if (refused) return { ...refused, error: `The photo ${name} did not go up: ${refused.error}` };
  }
  return null;
}
