/**
 * Gives each document a capability link: an unguessable address, the same on every device, under which the network
 * service serves its file. The link can be printed at once, and opens when the file has been published.
 */

import { randomUUID } from 'node:crypto';
import { base64url, randomHex, sha256 } from '#core/base/hash';
import { renderQrSvg } from '#core/base/qr';
import { signals } from '#core/base/signals';
import { syncLogEnabled } from '#core/network/registry';
import { docKeySql } from '#core/sharing/outbox/hooks/documents';
import { sql, transaction } from '#core/store/db';
import { LABELS } from '#shared/labels';
import { stripTrailingSlashes } from '#shared/text';
import { type DocumentRow, documentRow, type HostStatus, updateDocument } from '../rows';
import { hostEndpoint, hostToken, serveBase } from './config';
import { canUploadDirectly, uploadFile } from './direct-upload';

export interface HostState {
  status: HostStatus | 'none';
  error: string | null;
  url: string | null;
}

/** The counts are over all companies. */
export interface DocHostStatus {
  endpoint: string;
  serveBase: string;
  hasToken: boolean;
  pending: number;
  uploaded: number;
  lastError: string | null;
}

export function capabilityIdFor(vaultUid: string): string {
  return base64url(sha256(`${LABELS.documentCapability}|v1|${vaultUid}`));
}

export function capabilityUrlFor(base: string, capabilityId: string): string {
  return `${stripTrailingSlashes(base)}/d.php?id=${capabilityId}`;
}

/** Null when another document has it: one keeps the link of a copy that was folded into it, and the copy may be there again. */
export function unlessTaken(capabilityId: string | null): string | null {
  const isTaken = sql('SELECT 1 FROM parsed_invoices WHERE capability_id = ?').get(capabilityId) !== undefined;
  return isTaken ? null : capabilityId;
}

/** Puts the documents' files back into the upload queue, and answers how many upload records that changed. */
export function archiveRequeued(invoiceIds: readonly number[]): number {
  const ids = invoiceIds.filter(Number.isInteger);
  if (ids.length === 0) return 0;
  const { changes } = sql(
    `UPDATE sync_blobs SET uploaded_at = NULL, next_at = NULL, attempts = 0, last_error = 're-upload'
     WHERE (company_uid, sha256) IN (
       SELECT lower(trim(bank.tolvik_uid)), ${docKeySql()}
       FROM parsed_invoices p JOIN managed_clients bank ON bank.id = p.managed_client_id
       WHERE p.id IN (SELECT value FROM json_each(?)))`,
  ).run(JSON.stringify(ids));
  signals().filesWaiting();
  return changes;
}

/** A file that went up before its document had this link is not served under it. Colleagues' files are theirs to publish. */
export function publishAgain(documents: readonly Pick<DocumentRow, 'id' | 'source'>[]): void {
  const own = documents.filter(({ source }) => source !== 'network' && source !== 'varnholt');
  if (syncLogEnabled()) archiveRequeued(own.map(({ id }) => id));
}

/** Gives a link and a place in the queue to each document whose file is here, and answers how many lacked them. */
export function ensureCapabilities(mcId?: number | null): number {
  const documents = sql<Pick<DocumentRow, 'id' | 'managed_client_id' | 'vault_uid' | 'source'>>(`
    SELECT id, managed_client_id, vault_uid, source FROM parsed_invoices
    WHERE capability_id IS NULL AND download_status = 'ok' AND (@mcId IS NULL OR managed_client_id = @mcId)
  `).all({ mcId: mcId ?? null });
  if (documents.length === 0) return 0;
  const base = serveBase();
  transaction(() => {
    for (const document of documents) {
      const vaultUid = document.vault_uid ?? randomUUID();
      const capabilityId = unlessTaken(capabilityIdFor(vaultUid)) ?? capabilityIdFor(randomUUID());
      updateDocument(document.id, {
        vault_uid: vaultUid,
        capability_id: capabilityId,
        capability_url: capabilityUrlFor(base, capabilityId),
        host_status: 'pending',
      });
      sql('INSERT OR IGNORE INTO hosted_documents (invoice_id, managed_client_id, capability_id) VALUES (?, ?, ?)').run(
        document.id,
        document.managed_client_id,
        capabilityId,
      );
    }
  });
  publishAgain(documents);
  return documents.length;
}

/** Empty for a document that has no link. */
export async function docQrSvg(invoiceId: number): Promise<string> {
  ensureCapabilities();
  const { url } = hostStateOf(invoiceId);
  return url ? renderQrSvg(url) : '';
}

export function hostStateOf(invoiceId: number): HostState {
  const document = documentRow(invoiceId);
  if (!document?.capability_url) return { status: 'none', error: null, url: null };
  return { status: document.host_status ?? 'pending', error: document.host_error, url: document.capability_url };
}

export function getDocHostStatus(): DocHostStatus {
  const count = sql<number>('SELECT count(*) FROM hosted_documents WHERE uploaded = ?').pluck();
  const lastError = sql<string>(`
    SELECT last_error FROM hosted_documents WHERE uploaded = 0 AND last_error IS NOT NULL
    ORDER BY created_at DESC, invoice_id DESC
  `).pluck();
  return {
    endpoint: hostEndpoint(),
    serveBase: serveBase(),
    hasToken: hostToken() !== null,
    pending: count.get(0) ?? 0,
    uploaded: count.get(1) ?? 0,
    lastError: lastError.get() ?? null,
  };
}

/** Uploads a file that is no document of the store, and answers its link. Null where direct uploads are not set up. */
export async function hostOneFile(filePath: string, mime?: string | null): Promise<string | null> {
  if (!canUploadDirectly()) return null;
  const capabilityId = randomHex(16);
  await uploadFile(capabilityId, filePath, mime);
  return capabilityUrlFor(serveBase(), capabilityId);
}
