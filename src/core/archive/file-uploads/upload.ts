/** Sends one document's file. A log entry names its file only by hash, so the file goes up before the entry. */
import { existsSync, readFileSync } from 'node:fs';
import { emit } from '#bridge/events';
import { sha256Hex } from '#core/base/hash';
import { signals } from '#core/base/signals';
import { capabilityIdFor, unlessTaken } from '#core/documents/hosting';
import { fetchOriginal, hasChanged } from '#core/documents/original-file';
import { type DocumentRow, documentRow, updateDocument } from '#core/documents/rows';
import { http, personHeaders, resendingOnClockRefusal } from '#core/network/client';
import { companyUrl } from '#core/network/endpoint';
import { NeedsSignIn } from '#core/network/errors';
import { VaultError } from '#core/network/vault/errors';
import { isTransient } from '#core/network/vault/state';
import { docKeyOf, queueDoc } from '#core/sharing/outbox/hooks/documents';
import { sql, transaction } from '#core/store/db';
import { hashFile } from '#core/store/file-hash';
import { companyUidOf } from '#core/store/managed-clients';
import { SERVICE_NAME } from '#shared/addresses';
import { MINUTE_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { record, textOrNull } from '#shared/values';
import { markHostFailed } from '../hosting/marks';
import {
  NO_COMPANY_UID,
  NO_DOCUMENT,
  NO_FILE_YET,
  NOT_ON_THIS_MAC,
  notPublished,
  PUBLISHED,
  type Publication,
  SIGN_IN_REFUSED,
  STORAGE_FULL,
  TOO_LARGE,
  UNREACHABLE,
} from '../hosting/words';
import { markFailed, markUnsendable, markUploaded } from './blobs';

const TIMEOUT_MS = 2 * MINUTE_MS;

interface Stored {
  published: boolean;
  url: string | null;
}

/**
 * Puts the bytes under their own hash. Any status but 200 and 201 becomes a `VaultError` whose
 * text holds `HTTP <status>`. `failureWords` and the upload pass read the status back out of that
 * text, so its form must stay.
 */
async function put(uid: string, sha256: string, bytes: Buffer<ArrayBuffer>, capabilityId: string | null) {
  const publish = capabilityId ? `&publish=${encodeURIComponent(capabilityId)}` : '';
  const url = companyUrl(uid, `vault/blobs/${sha256}?kind=file&area=documents${publish}`);
  const { status, message, data, code } = await resendingOnClockRefusal(() => {
    // Made inside the callback, so that a resend gets headers of its own; made outside, the
    // refused ones would go again.
    const headers = { ...personHeaders(uid, 'PUT', url, bytes), 'content-type': 'application/octet-stream' };
    return http(url, { method: 'PUT', headers, body: bytes }, TIMEOUT_MS);
  });
  if (status !== 200 && status !== 201)
    throw new VaultError(`vault put: HTTP ${status} ${message}`.trim(), status, code);
  // Unless `published` is exactly true, the file counts as stored but not published.
  return { published: record(data).published === true, url: textOrNull(record(data).url) };
}

/**
 * Without a url the `capability_url` that the document has stays, and a repeated upload keeps the
 * first `uploaded_at`.
 */
function markPublished(invoiceId: number, url: string | null): void {
  updateDocument(invoiceId, { host_status: 'uploaded', host_error: null, ...(url ? { capability_url: url } : {}) });
  sql(`
    UPDATE hosted_documents SET uploaded = 1, uploaded_at = coalesce(uploaded_at, CURRENT_TIMESTAMP), last_error = NULL
    WHERE invoice_id = ?
  `).run(invoiceId);
}

/**
 * Runs within the transaction of `watchingHostState`, so the marks, the hash and the publication
 * are kept together or not at all.
 */
function recordUpload(uid: string, document: DocumentRow, sha256: string, { published, url }: Stored): void {
  markUploaded(uid, sha256, sha256);
  if (document.content_sha256?.toLowerCase() !== sha256) updateDocument(document.id, { content_sha256: sha256 });
  const key = docKeyOf(document);
  // The passes look for unsent files by the document's key. When that key is not the hash of the
  // bytes, it is marked too, or whatever still goes by it would look unsent.
  if (key && key !== sha256) markUploaded(uid, key, sha256);
  if (published) markPublished(document.id, url);
  queueDoc(document.id);
}

/** Runs the write, and tells the windows when it has changed how the document is hosted. */
function watchingHostState(invoiceId: number, write: () => void): void {
  function hostState(): string {
    const document = documentRow(invoiceId);
    return JSON.stringify([document?.host_status, document?.host_error, document?.capability_url]);
  }
  const before = hostState();
  transaction(write);
  // Not reached when the write throws, so the windows hear only of changes that went through.
  if (hostState() !== before) emit('docHostChanged');
}

/** False when there is no file to send. Throws when the service does not take it. */
export async function uploadDoc(uid: string, document: DocumentRow): Promise<boolean> {
  const path = document.file_path;
  // A file that cannot be hashed is marked as unsendable and nothing goes up; `existsSync` only
  // chooses the words.
  if (!hashFile(path)) {
    const words = existsSync(path) ? 'the file could not be read on this Mac' : 'file missing on this Mac';
    markUnsendable(uid, docKeyOf(document), words);
    return false;
  }
  const bytes = readFileSync(path);
  // Taken from the bytes just read, not from `hashFile`, so that the address, the body and the
  // later records agree even if the file changed in between.
  const sha256 = sha256Hex(bytes);
  if (hasChanged(document, sha256) && (await fetchOriginal(document))) {
    // Starts over with the row read again, as the fetch may have changed it. If nothing could be
    // fetched, the bytes at hand go up as they are.
    return uploadDoc(uid, documentRow(document.id) ?? document);
  }
  // An ID already on the document wins over one worked out from its `vault_uid`. If neither gives
  // one, `put` leaves out `publish` and the file is only stored.
  const capabilityId =
    document.capability_id ?? unlessTaken(document.vault_uid ? capabilityIdFor(document.vault_uid) : null);
  const stored = await put(uid, sha256, bytes, capabilityId);
  // Comes after `put` has returned, so a refused upload marks nothing as sent.
  watchingHostState(document.id, () => recordUpload(uid, document, sha256, stored));
  // The vault's last version was written without the file.
  signals().dataChanged(document.managed_client_id, 'log');
  return true;
}

/**
 * The order matters: 507 has words of its own and must be tried before the general rule for 5xx,
 * by which `HTTP 503` gives "answered 503".
 */
export function failureWords(error: unknown): string {
  const message = errorText(error);
  if (message.includes('HTTP 507')) return STORAGE_FULL;
  if (message.includes('HTTP 413')) return TOO_LARGE;
  if (/HTTP 40[13]/.test(message)) return SIGN_IN_REFUSED;
  const status = /HTTP (5\d\d)/.exec(message)?.[1];
  if (status) return `${SERVICE_NAME} answered ${status}`;
  // Tried after the statuses above, so that a 503 whose text mentions the network still counts as
  // an answer.
  const noAnswer = /abort|timed out|fetch failed|ECONN|ENOTFOUND|network|refused/i.test(message);
  return noAnswer || error instanceof NeedsSignIn ? UNREACHABLE : message.slice(0, 160);
}

/** Answers the words that it recorded. */
export function uploadFailed(uid: string, invoiceId: number, error: unknown): string {
  const words = failureWords(error);
  // Read again: the attempt may have given the document its content hash, by which it is known from now on.
  const document = documentRow(invoiceId);
  if (!document) return words;
  watchingHostState(invoiceId, () => {
    // To ask again soon would take the whole file up the line each time.
    if (words === TOO_LARGE) markUnsendable(uid, docKeyOf(document), words);
    else markFailed(uid, docKeyOf(document), words, { willPass: isTransient(error) });
    // Shares the transaction with the blob's mark, so that the file and the document fail
    // together.
    markHostFailed(invoiceId, words);
  });
  return words;
}

/**
 * Sends one document at once, outside the passes. A failed upload is recorded by `uploadFailed`
 * and answered as 'failed' instead of being thrown to the caller.
 */
export async function publishDocNow(invoiceId: number): Promise<Publication> {
  const document = documentRow(invoiceId);
  if (!document) return notPublished('none', NO_DOCUMENT);
  if (!document.file_path) return notPublished('none', NO_FILE_YET);
  const uid = companyUidOf(document.managed_client_id);
  if (!uid) return notPublished('pending', NO_COMPANY_UID);
  try {
    if (!(await uploadDoc(uid, document))) return notPublished('failed', NOT_ON_THIS_MAC);
  } catch (error) {
    return notPublished('failed', uploadFailed(uid, invoiceId, error));
  }
  // Read again because the upload writes `host_status`. A file that was taken but not published
  // ends as 'pending', with the recorded error if there is one.
  const sent = documentRow(invoiceId);
  if (sent?.host_status === 'uploaded') return PUBLISHED;
  return notPublished('pending', sent?.host_error ?? `stored on ${SERVICE_NAME} — its QR address follows`);
}
