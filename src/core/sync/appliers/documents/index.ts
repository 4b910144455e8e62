/** Documents from other devices. The row arrives here; its file is fetched later, and its reading has its own entry. */

import { validate } from '#core/ai/reading/validate';
import { defer } from '#core/base/background';
import { scheduleConsolidate } from '#core/documents/consolidate';
import { programIdsOf } from '#core/documents/consolidate/identity';
import { undoFoldOf } from '#core/documents/consolidate/separate';
import { capabilityIdFor, capabilityUrlFor } from '#core/documents/hosting';
import { serveBase } from '#core/documents/hosting/config';
import { type DocumentRow, documentRow, updateDocument } from '#core/documents/rows';
import type { LogEntry } from '#core/network/entry';
import { mayBeService, serverDevice } from '#core/network/registry';
import type { CompanyContext } from '#core/sharing/context';
import { priorState } from '#core/sharing/objects';
import { lastOwnBody } from '#core/sharing/outbox';
import { docKeyOf, queueDoc } from '#core/sharing/outbox/hooks/documents';
import { rowNow } from '#core/sharing/outbox/overtaken';
import { databaseNow, placeholders, sql } from '#core/store/db';
import { clientFolder } from '#core/store/managed-clients';
import { uniqueBy } from '#shared/collections';
import { docQzid } from '#shared/doc-qzid';
import { isOneOf, type JsonRecord, numberOrNull, record, records, text } from '#shared/values';
import type { EntryState } from '../../apply/result';
import { receiptDocArrived } from '../../consumers/filed-receipts';
import { isReceiptDoc, serverFilesReceipts } from '../../consumers/filed-receipts/bodies';
import { bankAccountFor } from '../bank';
import { adoptEarlierReading } from '../readings';
import { mayMatch, onlySendsReceipts } from '../signer';
import { applyDocDecisions, isNamedSeparate } from './decisions';
import { addDocLinksOnly, applyDocLinks } from './links';
import { docKeyOfEntry, docRowOf, hasExternalRef, keeperOf } from './rows';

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
function blobOnNetwork(companyUid: string, sha: string, object: string, dest: string | null): void {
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

function capabilityIdOf(state: JsonRecord): string | null {
  const vaultUid = text(state.vault_uid);
  const named = /^[\w-]+$/.exec(text(state.capability_id))?.[0];
  return named ?? (vaultUid ? capabilityIdFor(vaultUid) : null);
}

/** Papers print it, so an entry never gives the address itself. */
function linkOf(capabilityId: string | null): string | null {
  return capabilityId && capabilityUrlFor(serveBase(), capabilityId);
}

function markPublished(document: DocumentRow, state: JsonRecord): void {
  const capabilityId = document.capability_id ?? capabilityIdOf(state);
  updateDocument(document.id, {
    host_status: 'uploaded',
    host_error: null,
    capability_id: capabilityId,
    capability_url: document.capability_url ?? linkOf(capabilityId),
  });
  if (!document.capability_id) return;
  sql(
    `UPDATE hosted_documents SET uploaded = 1, uploaded_at = coalesce(uploaded_at, CURRENT_TIMESTAMP), last_error = NULL
     WHERE invoice_id = ?`,
  ).run(document.id);
}

/** A document that collides with another row on one of its unique keys is left out. */
function insertPending(mcId: number, key: string, path: string, state: JsonRecord, reading: object): void {
  const isReceipt = isReceiptDoc(state) && serverFilesReceipts();
  const capabilityId = capabilityIdOf(state);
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
    parsed: JSON.stringify(reading),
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
    storedAt: text(state.parsed_at),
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

function addDocument(
  ctx: CompanyContext,
  mcId: number,
  key: string,
  entry: LogEntry,
  state: JsonRecord,
): number | null {
  const path = clientFolder(mcId, 'documents', `${key}${extOf(text(state.mime), text(state.name))}`);
  const known = fillIn(ctx, key, path, state);
  if (known === undefined) insertPending(mcId, key, path, state, readingOf(entry, state));
  blobOnNetwork(ctx.companyUid, key, entry.object, path);
  // It may be a copy of what is here, and not every document has a reading that arrives and would tell.
  scheduleConsolidate(mcId);
  const query = 'SELECT id FROM parsed_invoices WHERE managed_client_id = ? AND file_hash = ?';
  return known ?? sql<number>(query).pluck().get(mcId, key) ?? null;
}

function bankOfDocument(ctx: CompanyContext, state: JsonRecord): number | null {
  return isOneOf(state.managed_client_id, ctx.mcIds) ? state.managed_client_id : bankAccountFor(ctx, state);
}

/**
 * A document stands for the papers that were folded into it, and is linked to whatever the entry of any of them names. A
 * device that has not folded them yet may take one paper off a payment because another is there.
 */
function withOtherPapers(state: EntryState, others: readonly JsonRecord[]): EntryState {
  if (others.length === 0 || (state && !Array.isArray(state.links))) return state;
  const links = [state, ...others].flatMap((paper) => records(paper?.links));
  const ofOthers = others
    .flatMap((paper) => records(paper.decisions))
    .filter(({ decision }) => decision !== 'separate');
  const decisions = [...records(state?.decisions), ...ofOthers].filter(({ decision, transfer_id }) => {
    if (decision === 'dismissed') return links.length === 0;
    return decision === 'separate' || !links.some((link) => link.transfer_id === transfer_id);
  });
  return { ...state, links: uniqueBy(links, (link) => text(link.transfer_id)), decisions };
}

function applyMatches(
  ctx: CompanyContext,
  document: DocumentRow,
  { object }: LogEntry,
  state: JsonRecord,
  previous: EntryState,
): void {
  const others = programIdsOf([document.id]).flatMap(({ qzid }) => {
    const said = qzid === object ? null : rowNow(ctx.companyUid, qzid);
    // The document's own entry repeats the links of the folded papers.
    return said ? [qzid === document.qzid ? { decisions: said.decisions } : said] : [];
  });
  const [now, before] = [withOtherPapers(state, others), withOtherPapers(previous, others)];
  applyDocDecisions(ctx, document, now, before);
  applyDocLinks(ctx, document.id, now, before);
}

/** Of a document that is here, only the hosting and the links follow the entry: never its reading or amounts. */
export function applyDoc(ctx: CompanyContext, entry: LogEntry, state: EntryState): null {
  const key = docKeyOfEntry(entry, state);
  if (ctx.primaryId === null || !state || !key) return null;
  const isReceiptOnly = onlySendsReceipts(ctx, entry);
  if (isNamedSeparate(state) && !isReceiptOnly) {
    for (const id of undoFoldOf(ctx.mcIds, key)) adoptEarlierReading(ctx, docKeyOf(documentRow(id) ?? {}), id);
  }
  const existing = docRowOf(ctx, key);
  const keeper = existing || isReceiptOnly || mayBeService(entry) ? null : keeperOf(ctx, key);
  if (keeper) {
    applyMatches(ctx, keeper, entry, state, priorState(ctx.companyUid, entry.object));
    // What this device has said of the document, or is about to say, may still name a link that the copy has lost.
    if (lastOwnBody(ctx.companyUid, docQzid(docKeyOf(keeper))) !== null) {
      defer('[sync] a folded copy was changed', () => queueDoc(keeper.id));
    }
    return null;
  }
  if (existing && state.published === true) markPublished(existing, state);
  if (existing?.source === 'network') blobOnNetwork(ctx.companyUid, key, entry.object, null);
  const invoiceId = existing?.id ?? addDocument(ctx, bankOfDocument(ctx, state) ?? ctx.primaryId, key, entry, state);
  if (invoiceId === null) return null;
  if (isReceiptOnly) {
    addDocLinksOnly(ctx, entry, state);
  } else if (mayMatch(ctx, entry)) {
    const document = documentRow(invoiceId);
    if (document) applyMatches(ctx, document, entry, state, existing && priorState(ctx.companyUid, entry.object));
  }
  if (!existing) adoptEarlierReading(ctx, key, invoiceId);
  if (serverFilesReceipts() && (!existing || mayBeService(entry))) receiptDocArrived(ctx, key, state);
  return null;
}
