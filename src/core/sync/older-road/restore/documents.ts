/** Turns the documents and links that a ledger pull hands over into rows, files and links on this device. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { background } from '#core/base/background';
import { writeFileAtomic } from '#core/base/files';
import { isSha, sha256Hex } from '#core/base/hash';
import { scheduleComplianceRecompute } from '#core/documents/compliance';
import { scheduleConsolidate } from '#core/documents/consolidate';
import { resolveDocRef, twinOf } from '#core/documents/consolidate/identity';
import { syncAliasColumns } from '#core/documents/links';
import { CONCURRENCY, capabilityIdOf, download, extensionFor, invoicesDir } from '#core/network/downloads';
import { sql, transaction } from '#core/store/db';
import { mapConcurrently } from '#shared/async';
import { errorText } from '#shared/errors';
import { numberOrNull, record, text, textOrNull, trimmedOrNull } from '#shared/values';

/**
 * Each document ends as added, already here or failed, so those three add up to `documentsSeen`.
 * Links have no such sum: one that cannot be matched is skipped without being counted.
 */
export interface RestoreCounts {
  documentsSeen: number;
  documentsAdded: number;
  documentsAlready: number;
  documentsFailed: number;
  linksAdded: number;
  linksAlready: number;
  errors: string[];
}

type NetworkDocument = ReturnType<typeof readDocument>;

/**
 * A downloaded file together with the hash computed from its own bytes, not the one that the
 * service named.
 */
interface HostedCopy {
  bytes: Buffer;
  hash: string;
  mime: string | null;
}

/**
 * Reads one untyped entry without throwing on missing fields, which become null. The hash is put
 * in lower case because it is later compared as text with the one computed here.
 */
function readDocument(value: unknown) {
  const sent = record(value);
  const url = trimmedOrNull(sent.capability_url);
  return {
    ref: trimmedOrNull(sent.external_ref),
    url,
    capabilityId: url && capabilityIdOf(url),
    sha256: trimmedOrNull(sent.sha256)?.toLowerCase() ?? null,
    name: textOrNull(sent.name),
    mime: textOrNull(sent.mime),
    vendor: textOrNull(sent.vendor_name),
    invoiceNumber: textOrNull(sent.doc_number),
    issueDate: textOrNull(sent.doc_date),
    total: numberOrNull(sent.total),
    currency: textOrNull(sent.currency_code),
    confidence: numberOrNull(sent.ocr_confidence),
    source: textOrNull(sent.source) ?? 'network',
  };
}

function byCapability(mcId: number, capabilityId: string): number | null {
  const own = sql<number>('SELECT id FROM parsed_invoices WHERE managed_client_id = ? AND capability_id = ?');
  // The row's own column comes first. The reference lookup then covers documents that are known
  // under this capability without having it in that column.
  return own.pluck().get(mcId, capabilityId) ?? resolveDocRef(mcId, `cap:${capabilityId}`);
}

/**
 * Either hash column may match, and `twinOf` is asked only when neither does.
 */
function byContent(mcId: number, hash: string): number | null {
  const own = sql<number>(
    'SELECT id FROM parsed_invoices WHERE managed_client_id = @mcId AND (file_hash = @hash OR content_sha256 = @hash)',
  );
  return own.pluck().get({ mcId, hash }) ?? twinOf(mcId, hash);
}

/**
 * Finds the row that already stands for a document. The capability id is tried first, and the hash
 * only when that gives nothing; a null key skips its lookup, so two nulls answer null.
 */
export function existingInvoiceId(mcId: number, capabilityId: string | null, hash: string | null): number | null {
  return (capabilityId ? byCapability(mcId, capabilityId) : null) ?? (hash ? byContent(mcId, hash) : null);
}

/** The vault's merge knows a row by this reading, and replaces it with a fuller copy. */
function thinReading({ vendor, invoiceNumber, issueDate, total, currency, confidence }: NetworkDocument): string {
  const facts = { invoiceNumber, issueDate, total, currency, confidence };
  return JSON.stringify({ restoredFromNetwork: true, vendor: { name: vendor }, ...facts });
}

/**
 * Writes the file first and the rows after it, so a row is not created for a file that could not
 * be written. The file is named after the capability id or, without one, after the first 32
 * characters of the hash.
 */
function store(mcId: number, document: NetworkDocument, { bytes, hash, mime }: HostedCopy): number {
  const { capabilityId, name } = document;
  const path = join(invoicesDir(mcId), `${capabilityId ?? hash.slice(0, 32)}${extensionFor(mime, name)}`);
  // A file already at this path is kept and not written again.
  if (!existsSync(path)) writeFileAtomic(path, bytes);
  // Both inserts succeed or fail together, so no invoice row is left without its hosted entry. The
  // row starts as downloaded and uploaded, because the copy came from the service and need not be
  // sent back.
  return transaction(() => {
    const { lastInsertRowid } = sql(`
      INSERT INTO parsed_invoices (managed_client_id, file_path, file_hash, file_name, mime_type, parsed_json,
        vendor_name, invoice_number, issue_date, total, currency, document_type, confidence, ai_confidence, source,
        external_ref, capability_id, capability_url, download_status, host_status, hosted_at)
      VALUES (@mcId, @path, @hash, @name, @mime, @reading,
        @vendor, @invoiceNumber, @issueDate, @total, @currency, 'unknown', @confidence, @confidence, @source,
        @ref, @capabilityId, @url, 'ok', 'uploaded', CURRENT_TIMESTAMP)
    `).run({ ...document, mcId, path, hash, mime, reading: thinReading(document) });
    // Only a capability id identifies a hosted copy, so a document without one gets no entry here.
    // An existing entry is left as it is.
    if (capabilityId) {
      sql(`
        INSERT OR IGNORE INTO hosted_documents (invoice_id, managed_client_id, capability_id, file_hash, uploaded, uploaded_at)
        VALUES (?, ?, ?, ?, 1, CURRENT_TIMESTAMP)
      `).run(lastInsertRowid, mcId, capabilityId, hash);
    }
    return Number(lastInsertRowid);
  });
}

async function restoreOne(mcId: number, document: NetworkDocument): Promise<{ id: number; isNew: boolean }> {
  // Looked up by what the service sent, before any download, so a document that is already here
  // costs no request and needs no address.
  const known = existingInvoiceId(mcId, document.capabilityId, document.sha256);
  if (known !== null) return { id: known, isNew: false };
  if (!document.url) throw new Error('no hosted copy on the network');

  const { bytes, mime } = await download(document.url);
  const hash = sha256Hex(bytes);
  // Compared only when the service sent a well-formed hash. On a mismatch nothing has been written
  // yet, and the document counts as failed.
  if (isSha(document.sha256) && document.sha256 !== hash) {
    throw new Error('the hosted copy does not match its fingerprint');
  }
  // No wait lies between this look and the insert, so two downloads of one file make one row.
  const twin = existingInvoiceId(mcId, null, hash);
  // Two entries may have different capability ids but the same bytes. The second then gets the
  // first one's id, so links that name either reference lead to one row.
  if (twin !== null) return { id: twin, isNew: false };
  // The type that the service stated wins over the one from the download.
  return { id: store(mcId, document, { bytes, hash, mime: document.mime ?? mime }), isNew: true };
}

function restoreLinks(mcId: number, links: readonly unknown[], idByRef: Map<string, number>, counts: RestoreCounts) {
  // A set, so that an invoice with three new links has its alias columns brought up to date once,
  // after the last of them.
  const linked = new Set<number>();
  for (const link of links.map(record)) {
    // Trimmed because the keys of the map were trimmed when the documents were read.
    const invoiceId = idByRef.get(text(link.document_external_ref).trim());
    const transferId = text(link.transaction_external_ref);
    // Leaves out links whose document failed or came without a reference, and those that name no
    // transaction.
    if (invoiceId === undefined || !transferId) continue;
    // An existing link between the same invoice and transfer blocks the insert whatever its role
    // or status, so a pull does not bring back a link that is no longer active here.
    const { changes } = sql(`
      INSERT OR IGNORE INTO document_links (managed_client_id, invoice_id, transfer_id, role, allocated_amount,
        allocated_currency, status, created_by, created_at)
      SELECT @mcId, @invoiceId, @transferId, @role, @amount, @currency, 'active', 'network', CURRENT_TIMESTAMP
      WHERE NOT EXISTS (SELECT 1 FROM document_links
        WHERE managed_client_id = @mcId AND invoice_id = @invoiceId AND transfer_id = @transferId)
    `).run({
      mcId,
      invoiceId,
      transferId,
      role: trimmedOrNull(link.role) ?? 'invoice',
      amount: numberOrNull(link.allocated_amount),
      currency: textOrNull(link.currency_code),
    });
    // A statement that inserts nothing reports 0 changes, and so counts as already linked.
    counts[changes > 0 ? 'linksAdded' : 'linksAlready'] += 1;
    if (changes > 0) linked.add(invoiceId);
  }
  for (const invoiceId of linked) syncAliasColumns(invoiceId);
}

/** Takes both lists as the service sent them. A document that fails is counted, and the others go on. */
export async function restoreDocuments(
  mcId: number,
  documents: readonly unknown[],
  links: readonly unknown[],
): Promise<RestoreCounts> {
  const counts: RestoreCounts = {
    documentsSeen: documents.length,
    documentsAdded: 0,
    documentsAlready: 0,
    documentsFailed: 0,
    linksAdded: 0,
    linksAlready: 0,
    errors: [],
  };
  const idByRef = new Map<string, number>();
  // Documents are handled several at a time, so the order of the errors may differ from that of
  // the list.
  await mapConcurrently(documents.map(readDocument), CONCURRENCY, async (document) => {
    try {
      const { id, isNew } = await restoreOne(mcId, document);
      // Noted for documents that were already here as well, so that their missing links can still
      // be added.
      if (document.ref) idByRef.set(document.ref, id);
      counts[isNew ? 'documentsAdded' : 'documentsAlready'] += 1;
    } catch (error) {
      counts.documentsFailed += 1;
      counts.errors.push(`${document.name || document.ref || 'document'}: ${errorText(error, 120)}`);
    }
  });
  // Runs after every document has been settled, since a link can be placed only once its document
  // has an id. The single transaction keeps a failure from leaving half of the links behind.
  transaction(() => restoreLinks(mcId, links, idByRef, counts));
  // A pull that added nothing starts no recomputing, so repeated pulls of the same data stay
  // cheap.
  if (counts.documentsAdded > 0 || counts.linksAdded > 0) {
    background('[restore] documentation status', () => scheduleComplianceRecompute(mcId));
    scheduleConsolidate(mcId);
  }
  return counts;
}
