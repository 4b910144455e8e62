/** Uploads what the service lacks of a version. A manifest names a file only once the service holds it. */
import { readFile } from 'node:fs/promises';
import { sha256Hex } from '#core/base/hash';
import type { Manifest } from '#core/network/vault/manifest';
import type { VaultTransport } from '#core/network/vault/transport';
import { SERVICE_NAME } from '#shared/addresses';
import { unique } from '#shared/collections';
import type { BuiltFile, BuiltVersion } from '../build';
import { filesPerPass } from '../downloads';

export interface Upload {
  /** Ready to be committed. */
  manifest: Manifest;
  uploaded: { parts: number; files: number };
  /** Files of this device that wait for a later push. */
  pending: number;
}

/** Null when the file has changed or gone since it was hashed. */
async function readUnchanged({ path, sha256 }: BuiltFile): Promise<Buffer | null> {
  const bytes = await readFile(path).catch(() => null);
  return bytes && sha256Hex(bytes) === sha256 ? bytes : null;
}

export async function upload(transport: VaultTransport, built: BuiltVersion, draft: Manifest): Promise<Upload> {
  const digests = unique([...draft.parts, ...draft.files].map(({ sha256 }) => sha256));
  const lacking = new Set(await transport.have(digests));
  const uploaded = { parts: 0, files: 0 };

  for (const { sha256, area, body } of built.parts) {
    if (!lacking.delete(sha256)) continue;
    await transport.put(sha256, 'part', area, body);
    uploaded.parts += 1;
  }
  for (const file of built.files) {
    if (uploaded.files >= filesPerPass()) break;
    const bytes = lacking.has(file.sha256) ? await readUnchanged(file) : null;
    if (!bytes) continue;
    await transport.put(file.sha256, 'file', file.area, bytes);
    lacking.delete(file.sha256);
    uploaded.files += 1;
  }

  const pending = new Set(built.files.map(({ sha256 }) => sha256)).intersection(lacking);
  const leftOut = draft.files
    .filter(({ sha256 }) => lacking.has(sha256))
    .map(({ area, sha256 }) => ({
      area,
      sha256,
      reason: pending.has(sha256) ? 'upload pending' : `not on this Mac or ${SERVICE_NAME}`,
    }));
  const files = draft.files.filter(({ sha256 }) => !lacking.has(sha256));
  return { manifest: { ...draft, files, skipped: [...draft.skipped, ...leftOut] }, uploaded, pending: pending.size };
}
