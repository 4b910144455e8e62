/** Tells the service which of the vault's files to serve under which capability id. */

import { isStorageFull, VaultError } from '#core/network/vault/errors';
import { isTransient } from '#core/network/vault/state';
import type { HostFile, VaultTransport } from '#core/network/vault/transport';
import { placeholders, sql } from '#core/store/db';
import { SERVICE_NAME } from '#shared/addresses';
import { errorText } from '#shared/errors';
import { markHosted, markHostFailed } from './marks';
import { SIGN_IN_REFUSED, STORAGE_FULL, UNREACHABLE } from './words';

interface Unpublished extends Omit<HostFile, 'sha256'> {
  id: number;
  path: string;
}

/** Newest first. Null takes every company's. */
export function unpublishedDocuments(mcIds: readonly number[] | null, limit: number): Unpublished[] {
  const scope = mcIds ? `AND h.managed_client_id IN (${placeholders(mcIds)})` : '';
  return sql<Unpublished>(`
    SELECT p.id, p.file_path AS path, h.capability_id, p.mime_type AS mime, p.file_name AS name
    FROM hosted_documents h JOIN parsed_invoices p ON p.id = h.invoice_id
    WHERE h.uploaded = 0 AND p.download_status = 'ok' AND p.file_path <> '' ${scope}
    ORDER BY h.created_at DESC, h.invoice_id DESC LIMIT ?
  `).all(...(mcIds ?? []), limit);
}

/** Answers the service's status for each capability id that it speaks of. */
export async function askToHost(transport: VaultTransport, files: readonly HostFile[]): Promise<Map<string, string>> {
  const lines = await transport.host(
    files.map(({ sha256, capability_id, mime, name }) => ({ sha256, capability_id, mime, name })),
  );
  return new Map(lines.map((line) => [line.capability_id, line.status]));
}

export function isServed(status: string | undefined): boolean {
  return status === 'hosted' || status === 'already';
}

/** Marks the document by its status in the answer. Null when it is served, else why it is not. */
export function takeStatus(invoiceId: number, digest: string, status: string | undefined): string | null {
  if (isServed(status)) {
    markHosted(invoiceId, digest);
    return null;
  }
  const words =
    status === undefined ? `${SERVICE_NAME} did not answer for this document` : `${SERVICE_NAME} answered "${status}"`;
  markHostFailed(invoiceId, words);
  return words;
}

export function hostFailureWords(failure: unknown): string {
  if (!(failure instanceof VaultError)) return isTransient(failure) ? UNREACHABLE : errorText(failure, 160);
  if (isStorageFull(failure)) return STORAGE_FULL;
  if (failure.status === 401 || failure.status === 403) return SIGN_IN_REFUSED;
  return failure.status >= 500 ? `${SERVICE_NAME} answered ${failure.status}` : failure.message;
}
