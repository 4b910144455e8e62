/** How to tell the receipts that the service files itself, and their documents and links, from all the others. */
import { hasFeature } from '#core/identity/features';
import { syncLogEnabled } from '#core/network/registry';
import { shaOfDocQzid } from '#shared/doc-qzid';
import { isOneOf, record, text } from '#shared/values';

export function serverFilesReceipts(): boolean {
  return syncLogEnabled() && hasFeature('server_receipts');
}

/** The document that a record names, as an indexed expression over `records`. */
export const NAMED_DOC_SQL = "iif(json_valid(body), lower(trim(body ->> 'doc')), NULL)";

/** The key of the document that a receipt or a link names. */
export function filedDocSha(body: unknown): string | null {
  return shaOfDocQzid(text(record(body).doc).trim().toLowerCase());
}

export function isReceiptLink(body: unknown): boolean {
  return text(record(body).by).trim() === 'tolvik' && filedDocSha(body) !== null;
}

export function isReceiptDoc(state: unknown): boolean {
  return isOneOf(text(record(state).source).toLowerCase(), ['mossbinder', 'varnholt']);
}
