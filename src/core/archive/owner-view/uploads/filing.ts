/** Checks an upload and files it as a document of the company, by whichever route it came. */
import { OWNER_ONLY, writeFileAtomic } from '#core/base/files';
import { sha256Hex } from '#core/base/hash';
import { log } from '#core/base/log';
import { documentsOfFiles } from '#core/documents/consolidate/identity';
import { insertDocument } from '#core/documents/rows';
import { transaction } from '#core/store/db';
import { clientFolder } from '#core/store/managed-clients';
import { errorText } from '#shared/errors';
import { isKeyOf } from '#shared/values';
import { MAX_DOC_BYTES } from '../format';
import { linkFiledUpload, type PaymentHints } from './payment';
import { receiveUpload, type UploadClaim } from './rows';

export const MAX_INGEST_PER_POLL = 50;

const ALLOWED_MIME = {
  'application/pdf': 'pdf',
  'image/jpeg': 'jpg',
  'image/png': 'png',
  'image/webp': 'webp',
  'image/heic': 'heic',
  'image/gif': 'gif',
};

export interface IncomingUpload extends UploadClaim {
  roleHint: string | null;
  pay?: PaymentHints;
}

/** How many uploads were filed, and how many refused. */
export interface Taken {
  ingested: number;
  skipped: number;
}

/** Null leaves the upload for a later poll. */
export type Outcome = keyof Taken | null;

/** Takes as many as one poll may, in turn. An upload that fails does not hold up the others. */
export async function takeEach<Item>(items: Item[], take: (item: Item) => Promise<Outcome>): Promise<Taken> {
  const taken = { ingested: 0, skipped: 0 };
  for (const item of items.slice(0, MAX_INGEST_PER_POLL)) {
    try {
      const outcome = await take(item);
      if (outcome) taken[outcome] += 1;
    } catch (error) {
      log.warn(`[uploads] an upload waits for the next poll — ${errorText(error, 160)}`);
    }
  }
  return taken;
}

/** Answers why the upload is refused; null when it was filed. */
export function storeUpload(
  companyId: number,
  upload: IncomingUpload,
  content: Uint8Array,
  claimedSha256: string | null,
): string | null {
  const { uploadId, mime, roleHint, pay } = upload;
  if (!isKeyOf(mime, ALLOWED_MIME)) return `mime not allowed (${mime})`;
  if (content.length === 0 || content.length > MAX_DOC_BYTES) return `size out of bounds (${content.length})`;
  const sha256 = sha256Hex(content);
  if (claimedSha256 && claimedSha256 !== sha256) return 'sha256 mismatch';

  const extension = ALLOWED_MIME[mime];
  const path = clientFolder(companyId, 'uploads', `${uploadId.replace(/[^\w-]/g, '_')}.${extension}`);
  writeFileAtomic(path, content, OWNER_ONLY);
  const name = upload.name || `${uploadId}.${extension}`;
  transaction(() => {
    const documentId =
      documentsOfFiles(companyId, [sha256])[0]?.id ??
      insertDocument({
        managed_client_id: companyId,
        file_path: path,
        file_hash: sha256,
        file_name: name,
        mime_type: mime,
        parsed_json: '{}',
        document_type: roleHint === 'proforma' ? 'proforma' : 'unknown',
        confidence: 0,
        source: 'lanternwick_upload',
        external_ref: uploadId,
        download_status: 'ok',
      });
    receiveUpload(companyId, { ...upload, name }, { path, sha256, bytes: content.length }, documentId);
    if (pay) linkFiledUpload(documentId, pay);
  });
  return null;
}
