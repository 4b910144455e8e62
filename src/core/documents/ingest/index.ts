/** Takes a file, however it arrived, to exactly one row with its reading. Each content is read once for a company. */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import { AiWaiting } from '#core/ai/errors';
import { servedModel } from '#core/ai/models';
import { parseInvoiceFile, plainReadingError } from '#core/ai/reading';
import type { ParsedDocument } from '#core/ai/reading/record';
import { validate } from '#core/ai/reading/validate';
import { countsAsUnread, READER_VERSION } from '#core/ai/reading/version';
import { storedOf } from '#core/ai/results';
import { docSubject } from '#core/ai/results/jobs';
import { type Origin, once } from '#core/ai/results/once';
import { forgetBlob } from '#core/archive/file-uploads/blobs';
import { scheduleDocHostFlush } from '#core/archive/hosting';
import { attempt, background } from '#core/base/background';
import { removePath, writeFileAtomic } from '#core/base/files';
import { sha256Hex } from '#core/base/hash';
import { signals } from '#core/base/signals';
import { scheduleConsolidate } from '#core/documents/consolidate';
import { resolveDocRef } from '#core/documents/consolidate/identity';
import { afterReadAgain, notePaperReading, papersOf } from '#core/documents/consolidate/papers';
import { freeCopyPath, readPaper, removeKeptFile } from '#core/documents/files';
import { linkDocument, unlinkAllForInvoice } from '#core/documents/links';
import {
  type DocumentRow,
  documentRow,
  IMPORTED_SOURCES,
  insertDocument,
  readingOfRow,
  updateDocument,
} from '#core/documents/rows';
import { withCompany } from '#core/identity/company-context';
import { docKeyOf } from '#core/sharing/outbox/hooks/documents';
import { sql, transaction } from '#core/store/db';
import { hashFile } from '#core/store/file-hash';
import { get } from '#core/store/managed-clients';
import { docQzid } from '#shared/doc-qzid';
import { inferMime } from '#shared/mime';
import { isOneOf } from '#shared/values';
import { getInvoice, rowToStored, type StoredDocument } from './stored';
import { copyReadingFromSibling, readingColumns, writeReading } from './write-reading';

interface ReadOptions {
  /** "user" when absent; "auto" is background work, which may have to wait. */
  origin?: Origin;
  /** Reads anew even when a result is stored. */
  force?: boolean;
}

interface Reading {
  reading: ParsedDocument;
  version: string;
  /** Whether the model has just made it. */
  fresh: boolean;
}

/**
 * What the crew typed on the phone stays where the photo of their receipt does not show it, and so does what To Pay says of a
 * bill. Either may have come by a colleague's entry.
 */
function withToldFacts(reading: ParsedDocument, document: DocumentRow | undefined): ParsedDocument {
  const isTold = isOneOf(document?.source, ['varnholt', 'bill', 'network']) && countsAsUnread(document?.reader_version);
  if (!document || !isTold) return reading;
  return validate(readingOfRow({ ...document, parsed_json: JSON.stringify(reading) }));
}

/** A reader may make out nothing at all of a file. Then what another has read of it, or an import told, stands. */
function orAsBefore(reading: ParsedDocument, document: DocumentRow | undefined): ParsedDocument {
  const isBlank = ({ total, vendor }: ParsedDocument) => total === null && !vendor.name;
  const isKnown = !countsAsUnread(document?.reader_version) || isOneOf(document?.source, IMPORTED_SOURCES);
  if (!document || !isKnown || !isBlank(reading)) return reading;
  const before = validate(readingOfRow(document));
  return isBlank(before) ? reading : before;
}

/** Null when the file counts as read but no reading was kept. */
async function askReader(
  mcId: number,
  sha: string,
  path: string,
  options: ReadOptions = {},
  document?: DocumentRow,
): Promise<Reading | null> {
  const subject = docSubject(sha);
  const outcome = await withCompany(mcId, () =>
    once({ mcId, task: 'read.doc', subject, origin: options.origin, force: options.force }, async () => ({
      out: orAsBefore(withToldFacts(await parseInvoiceFile(path), document), document),
      model: servedModel('reader'),
    })),
  );
  if (outcome.status === 'waiting') throw new AiWaiting(outcome.why);
  if (outcome.status === 'ran') return outcome.out && { reading: outcome.out, version: READER_VERSION, fresh: true };
  if (!outcome.out) return null;
  const version = storedOf(mcId, 'read.doc', subject).row?.version ?? READER_VERSION;
  return { reading: validate(outcome.out), version, fresh: false };
}

async function readFileOnce(mcId: number, sha: string, path: string): Promise<Reading> {
  const read = (await askReader(mcId, sha, path)) ?? (await askReader(mcId, sha, path, { force: true }));
  if (!read) throw new Error('The reader returned nothing');
  return read;
}

/** The file's reading, without storing the file. */
export async function readDocumentOnce(mcId: number, path: string): Promise<ParsedDocument> {
  return (await readFileOnce(mcId, sha256Hex(await readPaper(path)), path)).reading;
}

/** The document into which the one of this file was folded. */
function standingFor(mcId: number, hash: string): StoredDocument | null {
  const id = resolveDocRef(mcId, docQzid(hash));
  return id === null ? null : getInvoice(id);
}

function heldDocument(mcId: number, hash: string): StoredDocument | null {
  const row = sql<DocumentRow>(
    `SELECT * FROM parsed_invoices
     WHERE (managed_client_id = @mcId AND file_hash = @hash) OR (managed_client_id = @mcId AND content_sha256 = @hash)`,
  ).get({ mcId, hash });
  return row ? rowToStored(row) : null;
}

/** Synchronous, so that no other store can take the name or the row in between. */
function storeCopy(mcId: number, picked: { path: string; bytes: Buffer; hash: string }, read: Reading): number {
  const path = freeCopyPath(mcId, picked.path);
  writeFileAtomic(path, picked.bytes);
  try {
    return insertDocument({
      managed_client_id: mcId,
      file_path: path,
      file_hash: picked.hash,
      file_name: basename(path),
      mime_type: inferMime(path),
      source: 'manual',
      download_status: 'ok',
      ...readingColumns(read.reading, read.version),
    });
  } catch (error) {
    removePath(path);
    throw error;
  }
}

/** The stored path may be another computer's or the person's own, so the copy gets a new place. */
function restoreFile(
  { id, managedClientId }: StoredDocument,
  pickedPath: string,
  bytes: Buffer,
): StoredDocument | null {
  const path = freeCopyPath(managedClientId, pickedPath);
  writeFileAtomic(path, bytes);
  updateDocument(id, { file_path: path, download_status: 'ok' });
  return getInvoice(id);
}

/** A file that the managed client already holds is answered as it is, read or not. A failed reading stores nothing. */
export async function parseAndStore(mcId: number, path: string): Promise<StoredDocument> {
  const bytes = await readPaper(path);
  const hash = sha256Hex(bytes);
  const held = heldDocument(mcId, hash);
  if (held) return existsSync(held.filePath) ? held : (restoreFile(held, path, bytes) ?? held);
  const standing = standingFor(mcId, hash);
  if (standing) return standing;

  const read = await readFileOnce(mcId, hash, path).catch((error) => {
    throw plainReadingError(error);
  });
  if (!get(mcId)) throw new Error('The company was removed from this Mac while the document was being read.');
  // The same file may have been stored while it was being read.
  const stored = heldDocument(mcId, hash) ?? getInvoice(storeCopy(mcId, { path, bytes, hash }, read));
  if (!stored) throw new Error('The document could not be stored.');
  background('[documents] scheduling the upload', () => scheduleDocHostFlush());
  scheduleConsolidate(stored.managedClientId);
  return stored;
}

/** What the papers that were folded into a document say is kept beside it. */
async function readFoldedAgain({ id, managed_client_id: mcId }: DocumentRow, options: ReadOptions): Promise<void> {
  for (const { file_path: path, ...paper } of papersOf(id).filter((each) => existsSync(each.file_path))) {
    await attempt('[documents] reading a folded paper again', async () => {
      const key = docKeyOf(paper);
      const read = await askReader(mcId, key, path, options);
      if (read?.fresh) notePaperReading(id, key, readingColumns(read.reading, read.version));
    });
  }
}

/**
 * Reads a stored document again; false when the row or its file is missing. Only a fresh run of the model replaces a
 * reading: a stored result, or else a twin's reading, fills a row that has none.
 */
export async function reparseRow(invoiceId: number, options: ReadOptions = {}): Promise<boolean> {
  const row = documentRow(invoiceId);
  const sha = row?.file_path && (await readFile(row.file_path).then(sha256Hex, () => null));
  if (!row || !sha) return false;

  if (options.force) await readFoldedAgain(row, options);
  const read = await askReader(row.managed_client_id, sha, row.file_path, options, row);
  const unread = countsAsUnread(row.reader_version);
  if (read && (read.fresh || unread)) {
    transaction(() => {
      const before = documentRow(invoiceId);
      writeReading(invoiceId, read.reading, read.version);
      if (before && options.force) afterReadAgain(before);
    });
  } else if (unread) copyReadingFromSibling(invoiceId, row.managed_client_id, sha);
  return true;
}

/** `txnMc` is the transaction's managed client, when that is not the document's. */
export function linkInvoice(invoiceId: number, transferId: string, by: 'manual' | 'auto' = 'manual', txnMc?: number) {
  return linkDocument(invoiceId, transferId, { by, txnMc });
}

export function unlinkInvoice(invoiceId: number): void {
  unlinkAllForInvoice(invoiceId);
}

/**
 * The bank's attachment stays listed and can be fetched again, but its kept copy would become a document once more.
 * Answers the paths of such copies.
 */
function forgetBankCopies({ id, file_path, content_sha256: sha }: DocumentRow): string[] {
  const attached = sql<{ id: number; path: string }>(`
    SELECT id, file_path AS path FROM transaction_links
    WHERE link_type = 'bank_attachment' AND file_path <> '' AND (
      file_path = ?
      OR (managed_client_id, transfer_id) IN (SELECT managed_client_id, transfer_id FROM document_links WHERE invoice_id = ?)
    )
  `).all(file_path, id);
  const copies = attached.filter(({ path }) => path === file_path || (sha && hashFile(path)?.sha256 === sha));
  for (const copy of copies) sql('UPDATE transaction_links SET file_path = NULL WHERE id = ?').run(copy.id);
  return copies.map(({ path }) => path);
}

/** Removes the document with its links and its hosting row. Its file goes too, if it is ours and nobody else's. */
export function deleteInvoice(invoiceId: number): void {
  const row = documentRow(invoiceId);
  if (!row) return;
  const bankCopies = transaction(() => {
    const copies = forgetBankCopies(row);
    // While the row is there: the payments and the other devices must hear of each link's end.
    unlinkAllForInvoice(invoiceId, { isDeleted: true });
    signals().documentDeleted(invoiceId);
    for (const table of ['document_links', 'hosted_documents', 'document_aliases', 'vat_doc_overrides']) {
      sql(`DELETE FROM ${table} WHERE invoice_id = ?`).run(invoiceId);
    }
    sql('DELETE FROM parsed_invoices WHERE id = ?').run(invoiceId);
    forgetBlob(row.managed_client_id, docKeyOf(row));
    return copies;
  });
  for (const path of [row.file_path, ...bankCopies]) removeKeptFile(path);
}
