/** Gives a document that another device has added its row here. Its file is fetched later. */
import { validate } from '#core/ai/reading/validate';
import { scheduleConsolidate } from '#core/documents/consolidate';
import { capabilityIdFor, capabilityUrlFor, unlessTaken } from '#core/documents/hosting';
import { serveBase } from '#core/documents/hosting/config';
import type { LogEntry } from '#core/network/entry';
import { serverDevice } from '#core/network/registry';
import type { CompanyContext } from '#core/sharing/context';
import { databaseNow, placeholders, sql } from '#core/store/db';
import { clientFolder } from '#core/store/managed-clients';
import { type JsonRecord, numberOrNull, record, text } from '#shared/values';
import { isReceiptDoc, serverFilesReceipts } from '../../consumers/filed-receipts/bodies';
import { hasExternalRef } from './rows';

const EXTENSIONS = new Map([
  ['image/jpeg', '.jpg'],
  ['image/png', '.png'],
  ['image/webp', '.webp'],
  ['image/heic', '.heic'],
]);

function extOf(mime: string, name: string): string {
  return /\.[a-z0-9]{2,5}$/i.exec(name)?.[0].toLowerCase() ?? EXTENSIONS.get(mime) ?? '.pdf';
}

/** With a `dest`, the file is fetched to that place, also when an earlier copy has left this Mac with its company. */
export function blobOnNetwork(companyUid: string, sha: string, object: string, dest: string | null): void {
  sql(
    `INSERT INTO sync_blobs (company_uid, sha256, object, kind, dest, uploaded_at)
     VALUES (?, ?, ?, 'file', ?, CURRENT_TIMESTAMP)
     ON CONFLICT (company_uid, sha256) DO UPDATE SET
       uploaded_at = coalesce(uploaded_at, excluded.uploaded_at), dest = coalesce(excluded.dest, dest),
       fetched_at = iif(excluded.dest IS NULL, fetched_at, NULL), next_at = iif(excluded.dest IS NULL, next_at, NULL)`,
  ).run(companyUid, sha, object, dest);
}

/** Null when the bank already has a document of that receipt. */
function receiptRef(mcId: number, state: JsonRecord): string | null {
  const receiptId = text(state.receipt_id).trim().toLowerCase();
  const reference = `varnholt:${receiptId}`;
  return /^[0-9a-f-]{8,64}$/.test(receiptId) && !hasExternalRef(mcId, reference) ? reference : null;
}

export function capabilityIdOf(state: JsonRecord): string | null {
  const vaultUid = text(state.vault_uid);
  const named = /^[\w-]+$/.exec(text(state.capability_id))?.[0];
  return named ?? (vaultUid ? capabilityIdFor(vaultUid) : null);
}

/** Papers print it, so an entry never gives the address itself. */
export function linkOf(capabilityId: string | null): string | null {
  return capabilityId && capabilityUrlFor(serveBase(), capabilityId);
}

/** A document that collides with another row on one of its unique keys is left out. */
function insertPending(mcId: number, key: string, path: string, entry: LogEntry, state: JsonRecord): void {
  const isReceipt = isReceiptDoc(state) && serverFilesReceipts();
  const capabilityId = unlessTaken(capabilityIdOf(state));
  sql(
    `INSERT OR IGNORE INTO parsed_invoices
       (managed_client_id, file_path, file_hash, content_sha256, file_name, mime_type, parsed_json, vendor_name,
        invoice_number, issue_date, total, currency, confidence, document_type, source, download_status, vault_uid,
        capability_id, capability_url, host_status, external_ref, parsed_at)
     VALUES
       (@mcId, @path, @key, @key, @name, @mime, @parsed, @vendor,
        @number, @issueDate, @total, @currency, @confidence, @type, @source, 'pending', @vaultUid,
        @capabilityId, @url, @hostStatus, @reference, min(coalesce(datetime(@storedAt), @now), @now))`,
  ).run({
    mcId,
    path,
    key,
    name: text(state.name) || null,
    mime: text(state.mime) || null,
    parsed: JSON.stringify(readingOf(entry, state)),
    vendor: text(state.vendor) || null,
    number: text(state.invoice_number) || null,
    issueDate: text(state.issue_date) || null,
    total: numberOrNull(state.total),
    currency: text(state.currency) || null,
    confidence: numberOrNull(state.confidence),
    type: text(state.document_type) || (isReceipt ? 'receipt' : 'unknown'),
    source: isReceipt ? 'varnholt' : 'network',
    vaultUid: text(state.vault_uid) || null,
    capabilityId,
    url: linkOf(capabilityId),
    hostStatus: state.published === true ? 'uploaded' : 'pending',
    reference: (isReceipt && receiptRef(mcId, state)) || `sync:${key}`,
    // The service names no time for what it files. All devices must still know which paper came first.
    storedAt: text(state.parsed_at) || entry.at,
    now: databaseNow(),
  });
}

/** A document that was imported without a file has come by the vault, and in the log since it has one. */
function fillIn({ mcIds }: CompanyContext, key: string, path: string, state: JsonRecord): number | undefined {
  const query = `
    UPDATE parsed_invoices SET content_sha256 = ?, file_path = ?, file_name = ?, mime_type = ?, download_status = 'pending'
    WHERE vault_uid = ? AND managed_client_id IN (${placeholders(mcIds)})
      AND coalesce(content_sha256, '') = '' AND instr(file_hash, ':') AND file_path = '' RETURNING id`;
  const file = [key, path, text(state.name) || null, text(state.mime) || null];
  return sql<number>(query).pluck().get(file, text(state.vault_uid), mcIds);
}

/** Anyone may send a document, and with it could name the account that it is paid to. Only the service is believed unread. */
function readingOf({ device }: LogEntry, { parsed }: JsonRecord): object {
  const isService = device === serverDevice()?.qzid;
  return isService && Object.keys(record(parsed)).length > 0 ? validate(parsed) : {};
}

export function addDocument(
  ctx: CompanyContext,
  mcId: number,
  key: string,
  entry: LogEntry,
  state: JsonRecord,
): number | null {
  const path = clientFolder(mcId, 'documents', `${key}${extOf(text(state.mime), text(state.name))}`);
  const known = fillIn(ctx, key, path, state);
  if (known === undefined) insertPending(mcId, key, path, entry, state);
  blobOnNetwork(ctx.companyUid, key, entry.object, path);
  // It may be a copy of what is here, and not every document has a reading that arrives and would tell.
  scheduleConsolidate(mcId);
  const query = 'SELECT id FROM parsed_invoices WHERE managed_client_id = ? AND file_hash = ?';
  return known ?? sql<number>(query).pluck().get(mcId, key) ?? null;
}
