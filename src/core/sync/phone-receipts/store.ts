/** Downloads a receipt's file and makes a document of it. */
import { writeFileAtomic } from '#core/base/files';
import { sha256Hex } from '#core/base/hash';
import { resolveDocRef } from '#core/documents/consolidate/identity';
import { removeKeptFile } from '#core/documents/files';
import { insertDocument } from '#core/documents/rows';
import { type FetchedFile, fetchImage, safeStem } from '#core/import/fetch-image';
import { getEndpoint } from '#core/network/endpoint';
import { type PhoneReceipt, readingOfReceipt } from '#core/reconcile/receipt-match/payload';
import { scopeIds, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { clientFolder, getOrThrow } from '#core/store/managed-clients';
import { NETWORK_DOMAIN } from '#shared/addresses';
import { docQzid } from '#shared/doc-qzid';
import { errorText } from '#shared/errors';
import { isPresent, parseJson } from '#shared/values';
import type { FinalState, ReceiptRow } from './queue';

/** Anyone who can post an event chooses the address, so only the network service's own are fetched. */
export function allowedUrl(address: string): boolean {
  const url = URL.parse(address);
  if (!url) return false;
  if (url.protocol === 'https:' && `.${url.hostname}`.endsWith(`.${NETWORK_DOMAIN}`)) return true;
  const endpoint = URL.parse(getEndpoint());
  return url.protocol === endpoint?.protocol && url.host === endpoint.host;
}

function alreadyImported(mcId: number, { externalRef }: PhoneReceipt): FinalState | null {
  const known = scopeIds(mcId)
    .map((id) => resolveDocRef(id, externalRef))
    .find(isPresent);
  return known ? { status: 'duplicate', invoice_id: known, reason: 'already imported' } : null;
}

function alreadyHeld(mcId: number, { file }: PhoneReceipt): FinalState | null {
  const scope = scopeSql(mcId);
  const twin = sql<number>(`
    SELECT id FROM parsed_invoices WHERE ${scope.sql} AND ? IN (file_hash, lower(content_sha256)) ORDER BY id
  `)
    .pluck()
    .get(...scope.args, file.sha256);
  // Its document may have been folded into another paper of the invoice.
  const held = twin ?? resolveDocRef(mcId, docQzid(file.sha256));
  return held
    ? { status: 'duplicate', invoice_id: held, reason: 'the same file is already in the invoice library' }
    : null;
}

async function download({ file }: PhoneReceipt): Promise<FetchedFile> {
  const options = { expectMime: file.mime, allowRedirect: allowedUrl, isPatient: true };
  const fetched = await fetchImage(file.url, options).catch((error) => {
    throw new Error(`download failed: ${errorText(error)}`);
  });
  if (sha256Hex(fetched.buf) !== file.sha256) {
    throw new Error('checksum mismatch — the downloaded file is not the one Mossbinder sent');
  }
  return fetched;
}

function keep(row: ReceiptRow, receipt: PhoneReceipt, { buf, ext, mime }: FetchedFile): number {
  const { file } = receipt;
  const name = `varnholt-${safeStem(receipt.receiptId ?? receipt.externalRef)}-${file.sha256.slice(0, 8)}${ext}`;
  const path = clientFolder(row.managed_client_id, 'invoices', name);
  try {
    writeFileAtomic(path, buf);
    return insertDocument({
      managed_client_id: row.managed_client_id,
      file_path: path,
      file_hash: file.sha256,
      file_name: file.name ?? `receipt${ext}`,
      mime_type: mime,
      ...readingOfReceipt(receipt, parseJson(row.payload)),
      vat_scheme: 'unknown',
      source: 'varnholt',
      external_ref: receipt.externalRef,
      source_image_url: file.url,
      download_status: 'ok',
      download_attempts: row.attempts + 1,
    });
  } catch (error) {
    removeKeptFile(path);
    throw new Error(`could not store the receipt: ${errorText(error)}`);
  }
}

/** The new document's id, or the state in which the receipt ends without one. What it throws is worth another try. */
export async function storeReceipt(row: ReceiptRow, receipt: PhoneReceipt): Promise<number | FinalState> {
  const mcId = row.managed_client_id;
  const imported = alreadyImported(mcId, receipt);
  if (imported) return imported;
  if (!allowedUrl(receipt.file.url)) {
    return { status: 'failed', last_error: `the file is not hosted on ${NETWORK_DOMAIN} — not downloaded` };
  }
  const fetched = await download(receipt);
  // Removed meanwhile, the company must leave no file behind.
  getOrThrow(mcId);
  // The sync log may have brought the same document while the file was on its way.
  return alreadyHeld(mcId, receipt) ?? alreadyImported(mcId, receipt) ?? keep(row, receipt, fetched);
}
