/** A stored file can change: somebody writes on it, or the disk damages it. The network service still has it as it was. */
import { writeFileAtomic } from '#core/base/files';
import { isSha, sha256Hex } from '#core/base/hash';
import { log } from '#core/base/log';
import { networkTransport } from '#core/network/vault/transport';
import { docKeyOf } from '#core/sharing/outbox/hooks/documents';
import { withAbortAfter } from '#shared/async';
import { MINUTE_MS } from '#shared/days';
import { freeCopyPath } from './files';
import { type DocumentRow, updateDocument } from './rows';

const DOWNLOAD_TIMEOUT_MS = 2 * MINUTE_MS;

/** Whether the document's file is another one than was stored. A document that knows no hash of its file takes any. */
export function hasChanged(document: DocumentRow, sha256: string): boolean {
  const { content_sha256, file_hash } = document;
  return isSha(docKeyOf(document)) && ![content_sha256, file_hash].some((hash) => hash?.toLowerCase() === sha256);
}

async function publishedFile({ host_status, capability_url: url }: DocumentRow): Promise<Buffer | null> {
  if (host_status !== 'uploaded' || !url) return null;
  return withAbortAfter(DOWNLOAD_TIMEOUT_MS, async (signal) =>
    Buffer.from(await (await fetch(url, { signal })).arrayBuffer()),
  ).catch(() => null);
}

async function originalOf(document: DocumentRow, sha256: string): Promise<Buffer | null> {
  const published = await publishedFile(document);
  if (published && sha256Hex(published) === sha256) return published;
  const transport = networkTransport(document.managed_client_id);
  return (await transport.have([sha256])).length > 0 ? null : transport.get(sha256);
}

/** Gives the document its file back, beside the changed one. False when the service does not have it either. */
export async function fetchOriginal(document: DocumentRow): Promise<boolean> {
  const sha256 = docKeyOf(document);
  const bytes = await originalOf(document, sha256);
  if (!bytes) return false;
  const { id, managed_client_id: mcId, file_path: changed } = document;
  const path = freeCopyPath(mcId, changed);
  writeFileAtomic(path, bytes);
  updateDocument(id, { file_path: path });
  log.warn(`[documents] the file of document ${id} had changed, and was fetched back — the changed one is ${changed}`);
  return true;
}
