/** Uploads that come as network records, each naming a blob of the company's vault. */

import { isSha } from '#core/base/hash';
import { signedCall } from '#core/network/company-calls';
import { networkTransport, type VaultTransport } from '#core/network/vault/transport';
import { nowIso } from '#shared/clock';
import { uniqueBy } from '#shared/collections';
import { type JsonRecord, numberOr, record, records, text, textOrNull } from '#shared/values';
import { type IncomingUpload, MAX_INGEST_PER_POLL, type Outcome, storeUpload, type Taken, takeEach } from './filing';
import { hintsOf } from './payment';
import { knownUpload, rejectUpload } from './rows';

const LONGEST_NAME = 200;

export interface UploadRecord {
  record_id: string;
  rev: number;
  body: JsonRecord;
  deleted_at: string | null;
}

/**
 * Asks the local store as well as the record's status, because `writeBack` may have failed and
 * left an upload at `new` that was already taken. Deleted records and those without an id are
 * passed over.
 */
function isNew(companyId: number, { record_id, body, deleted_at }: UploadRecord): boolean {
  return !deleted_at && record_id !== '' && body.status === 'new' && !knownUpload(companyId, record_id);
}

/**
 * Missing or empty texts become null, except the type, which stays an empty string and is then
 * refused by `storeUpload`. An overlong name is cut, not refused.
 */
function incomingOf({ record_id, body }: UploadRecord): IncomingUpload {
  return {
    uploadId: record_id,
    transferId: text(body.transfer_id) || null,
    name: text(body.name).slice(0, LONGEST_NAME) || null,
    mime: text(body.mime),
    roleHint: textOrNull(body.role),
    pay: hintsOf(body),
  };
}

/** Tried once: the owner also learns the outcome from the snapshot. */
async function writeBack(companyId: number, { record_id, rev, body }: UploadRecord, reason: string | null) {
  const decided = { ...body, status: reason ? 'rejected' : 'imported', reason, decided_at: nowIso() };
  // The revision goes one up from the one received, so 3 is answered with 4. A revision of 0 is
  // treated as 1 and answered with 2.
  const sent = { record_id, kind: 'upload', rev: (rev || 1) + 1, body: decided };
  await signedCall(companyId, 'POST', 'records', 'records', { records: [sent] }).catch(() => null);
}

/**
 * The outcome is stored locally before it is sent back, so a failed answer cannot cause a second
 * filing. If the vault's `get` throws, nothing has been stored yet, and `takeEach` leaves the
 * upload for the next poll.
 */
async function take(companyId: number, vault: VaultTransport, sent: UploadRecord): Promise<Outcome> {
  const upload = incomingOf(sent);
  const sha256 = text(sent.body.sha256).toLowerCase();
  // Only a well-formed hash is looked up in the vault. The same hash goes along as the claim, so
  // content that does not match it is refused.
  const reason = isSha(sha256) ? storeUpload(companyId, upload, await vault.get(sha256), sha256) : 'no file named';
  const { bytes } = sent.body;
  if (reason) rejectUpload(companyId, upload, reason, typeof bytes === 'number' ? bytes : null);
  await writeBack(companyId, sent, reason);
  return reason ? 'skipped' : 'ingested';
}

export async function ingestUploadRecords(companyId: number, sent: readonly UploadRecord[]): Promise<Taken> {
  const vault = networkTransport(companyId);
  // Records from `ingestFromVault` were already checked there. The check is repeated because
  // callers may also pass records directly, and one sent twice must be taken once.
  const due = uniqueBy(sent, ({ record_id }) => record_id).filter((each) => isNew(companyId, each));
  return takeEach(due, (each) => take(companyId, vault, each));
}

function readRecord({ record_id, rev, body, deleted_at }: JsonRecord): UploadRecord {
  return { record_id: text(record_id), rev: numberOr(rev, 1), body: record(body), deleted_at: textOrNull(deleted_at) };
}

export async function ingestFromVault(companyId: number): Promise<Taken> {
  const due: UploadRecord[] = [];
  // Those that were taken before come first.
  for (let page = 1; due.length < MAX_INGEST_PER_POLL; page++) {
    const { status, data, message } = await signedCall(companyId, 'GET', 'records', `records?kind=upload&page=${page}`);
    // A 404 counts as nothing to take, whereas any other status but 200 throws and ends the poll.
    if (status === 404) return { ingested: 0, skipped: 0 };
    if (status !== 200) throw new Error(`HTTP ${status} ${message}`.trim());
    const answer = record(data);
    const listed = records(answer.records).map(readRecord);
    due.push(...listed.filter((each) => isNew(companyId, each)));
    // An empty page ends the loop even if the answer claims there are more, since it would
    // otherwise go on asking without gaining any.
    if (record(answer.meta).has_more !== true || listed.length === 0) break;
  }
  return ingestUploadRecords(companyId, due);
}
