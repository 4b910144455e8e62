/** Makes a linked, published document of the file that was sent with a payment. No step can fail the payment. */

import { readFileSync } from 'node:fs';
import { basename } from 'node:path';
import { publishDocumentNow } from '#core/archive/hosting';
import { attempt, background } from '#core/base/background';
import { removePath } from '#core/base/files';
import { sha256Hex } from '#core/base/hash';
import { log } from '#core/base/log';
import { markDirtyLazy } from '#core/sharing/changed';
import { sql } from '#core/store/db';
import { list } from '#core/store/managed-clients';
import { errorText } from '#shared/errors';
import { mimeFor } from './files';
import { ensureCapabilities } from './hosting';
import { putInInbox } from './inbox-watcher';
import { parseAndStore } from './ingest';
import { linkDocument } from './links';
import { insertDocument } from './rows';
import { attachLocalFile, listClientLinks, type TransactionLink } from './transaction-links';
import { keptMeanwhile, leftUnfinished } from './unfinished';

export interface AttachedDocument {
  /** The file's link beside the payment; null when it could not be copied. */
  linkId: number | null;
  /**
   * Null when no record could be made. A document that was recorded but could not be linked still
   * has its id here.
   */
  invoiceId: number | null;
}

function tag(mcId: number): string {
  return `[payment-document] mc=${mcId}:`;
}

/**
 * A failed copy is logged and answered with null; the caller then goes on with the source file.
 */
function keepBeside(mcId: number, transferId: string, srcPath: string): TransactionLink | null {
  try {
    return attachLocalFile(mcId, transferId, srcPath);
  } catch (error) {
    log.warn(`${tag(mcId)} the file could not be kept beside the payment — ${errorText(error, 120)}`);
    return null;
  }
}

/** A document without a reading, which the background reader takes up later. */
function plainRecord(mcId: number, path: string): number | null {
  try {
    // The hash is looked up in both columns, within this client only. A file whose bytes are on
    // record gives the id of that row, so filing it a second time adds none.
    const sha = sha256Hex(readFileSync(path));
    const query = 'SELECT id FROM parsed_invoices WHERE managed_client_id = ? AND ? IN (file_hash, content_sha256)';
    return (
      sql<number>(query).pluck().get(mcId, sha) ??
      insertDocument({
        managed_client_id: mcId,
        file_path: path,
        file_hash: sha,
        content_sha256: sha,
        file_name: basename(path),
        mime_type: mimeFor(path, 'application/pdf'),
        document_type: 'invoice',
        confidence: 0,
        source: 'payment',
        download_status: 'ok',
      })
    );
  } catch (error) {
    log.warn(`${tag(mcId)} no document record — ${errorText(error, 120)}`);
    return null;
  }
}

/**
 * A reading that fails, for whatever reason, falls back to a record without one. The answer is
 * null when that fails too.
 */
async function documentOf(mcId: number, path: string): Promise<number | null> {
  try {
    return (await parseAndStore(mcId, path)).id;
  } catch (error) {
    log.info(`${tag(mcId)} not read now (${errorText(error, 100)}) — kept as a plain document`);
    return plainRecord(mcId, path);
  }
}

/**
 * A refusal comes as an answer, a fault as an exception. Both end in the log, so the document
 * stays on record without its link and the caller goes on.
 */
function link(mcId: number, transferId: string, invoiceId: number): void {
  try {
    const { ok, error = 'refused' } = linkDocument(invoiceId, transferId, { by: 'auto', txnMc: mcId, isSentFor: true });
    if (!ok) log.warn(`${tag(mcId)} document ${invoiceId} not linked to ${transferId} — ${error}`);
  } catch (error) {
    log.warn(`${tag(mcId)} link failed — ${errorText(error, 120)}`);
  }
}

/**
 * Reading and linking run inside `keptMeanwhile`, under the label by which `attachUnfinished`
 * looks for what was cut off. Both must stay in there, or an end of the app between them would
 * leave a document without its payment.
 */
async function fileAndLink(mcId: number, transferId: string, path: string): Promise<number | null> {
  const invoiceId = await keptMeanwhile(mcId, 'payments', [path], async () => {
    const id = await documentOf(mcId, path);
    if (id !== null) link(mcId, transferId, id);
    return id;
  });
  if (invoiceId !== null) {
    // Awaited, so that it is over before publishing starts. Publishing itself runs in the
    // background, and the caller has the id without waiting for it.
    await attempt(`${tag(mcId)} capability`, () => ensureCapabilities(mcId));
    markDirtyLazy(mcId, 'documents');
    background(`${tag(mcId)} publishing`, () => publishDocumentNow(invoiceId));
  }
  return invoiceId;
}

export async function attachPaymentDocument(
  mcId: number,
  transferId: string,
  srcPath: string,
): Promise<AttachedDocument> {
  // Comes first, because the document is then made of the copy and records its path. Without a
  // copy it is made of the source file where it lies.
  const kept = keepBeside(mcId, transferId, srcPath);
  return { linkId: kept?.id ?? null, invoiceId: await fileAndLink(mcId, transferId, kept?.file_path ?? srcPath) };
}

/** Files and links what the end of the app has cut off. The file beside the payment says which it was sent with. */
export async function attachUnfinished(): Promise<void> {
  // A leftover copy is matched by file name alone: `a.pdf` belongs to the link whose path ends in
  // `a.pdf`, and that link names the transfer. A copy without such a link goes to the inbox.
  for (const { id } of list()) {
    for (const copy of leftUnfinished(id, 'payments')) {
      const kept = listClientLinks(id).find(({ file_path }) => basename(file_path ?? '') === basename(copy));
      if (kept?.file_path) {
        await fileAndLink(id, kept.transfer_id, kept.file_path);
        // Removed only after the filing has returned. Should the app end before this, the copy is
        // still there for the next run.
        removePath(copy);
      } else putInInbox(id, copy);
    }
  }
}
