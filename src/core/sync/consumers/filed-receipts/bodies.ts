/** How to tell the receipts that the service files itself, and their documents and links, from all the others. */
import { hasFeature } from '#core/identity/features';
import { syncLogEnabled } from '#core/network/registry';
import { isOneOf, record, text } from '#shared/values';

export function serverFilesReceipts(): boolean {
  return syncLogEnabled() && hasFeature('server_receipts');
}

/** The document that a record names, as an indexed expression over `records`. */
export const NAMED_DOC_SQL = "iif(json_valid(body), lower(trim(body ->> 'doc')), NULL)";

/** The key of the document that a receipt or a link names. */
export function filedDocSha(body: unknown): string | null {
  const named = text(record(body).doc).trim().toLowerCase();
  return /^qz:doc:([0-9a-f]{64})$/.exec(named)?.[1] ?? null;
}

export function isReceiptLink(body: unknown): boolean {
  return text(record(body).by).trim() === 'tolvik' && filedDocSha(body) !== null;
}

export function isReceiptDoc(state: unknown): boolean {
  return isOneOf(text(record(state).source).toLowerCase(), ['mossbinder', 'varnholt']);
}
