/** Makes a linked, published document of the file that was sent with a payment. No step can fail the payment. */

import { readFileSync } from 'node:fs';
import { basename } from 'node:path';
import { publishDocumentNow } from '#core/archive/hosting';
import { attempt, background } from '#core/base/background';
import { sha256Hex } from '#core/base/hash';
import { log } from '#core/base/log';
import { markDirtyLazy } from '#core/sharing/changed';
import { sql } from '#core/store/db';
import { errorText } from '#shared/errors';
import { mimeFor } from './files';
import { ensureCapabilities } from './hosting';
import { parseAndStore } from './ingest';
import { linkDocument } from './links';
import { insertDocument } from './rows';
import { attachLocalFile, type TransactionLink } from './transaction-links';
import { keptMeanwhile } from './unfinished';

export interface AttachedDocument {
  /** The file's link beside the payment; null when it could not be copied. */
  linkId: number | null;
  invoiceId: number | null;
}

function tag(mcId: number): string {
  return `[payment-document] mc=${mcId}:`;
}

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

async function documentOf(mcId: number, path: string): Promise<number | null> {
  try {
    return (await keptMeanwhile(mcId, 'documents', [path], () => parseAndStore(mcId, path))).id;
  } catch (error) {
    log.info(`${tag(mcId)} not read now (${errorText(error, 100)}) — kept as a plain document`);
    return plainRecord(mcId, path);
  }
}

function link(mcId: number, transferId: string, invoiceId: number): void {
  try {
    const { ok, error = 'refused' } = linkDocument(invoiceId, transferId, { by: 'auto', txnMc: mcId, isSentFor: true });
    if (!ok) log.warn(`${tag(mcId)} document ${invoiceId} not linked to ${transferId} — ${error}`);
  } catch (error) {
    log.warn(`${tag(mcId)} link failed — ${errorText(error, 120)}`);
  }
}

export async function attachPaymentDocument(
  mcId: number,
  transferId: string,
  srcPath: string,
): Promise<AttachedDocument> {
  const kept = keepBeside(mcId, transferId, srcPath);
  const invoiceId = await documentOf(mcId, kept?.file_path ?? srcPath);
  if (invoiceId !== null) {
    link(mcId, transferId, invoiceId);
    await attempt(`${tag(mcId)} capability`, () => ensureCapabilities(mcId));
    markDirtyLazy(mcId, 'documents');
    background(`${tag(mcId)} publishing`, () => publishDocumentNow(invoiceId));
  }
  return { linkId: kept?.id ?? null, invoiceId };
}
