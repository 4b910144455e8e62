/** The documents that the portal keeps with a transfer. */

import { readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import { isWebPage } from '#core/base/stray-page';
import type { BankDocument } from '#shared/bank-records';
import { withoutTimeStamp } from '#shared/file-names';
import { isKeyOf, isRecord, numberOrNull, record, records, text, textOrNull } from '#shared/values';
import { unreadable, WebbankError } from '../errors';
import type { AttachmentDownload, BankId } from '../records';
import { bankTransferId } from './combine';
import { apiPath, bankIdOf } from './paths';
import { call, enqueue, send, type Transport, write } from './session';

const DOWNLOAD_TIMEOUT_MS = 90_000;
const MAX_ATTACHMENT_STEM = 40;

const DOWNLOAD: Transport = {
  timeoutMs: DOWNLOAD_TIMEOUT_MS,
  timedOut: 'Bank: attachment download timed out',
};

/**
 * The keys are also the list of accepted extensions: `Extension` is derived from them, and
 * `cleanAttachmentName` checks a file's own extension against them.
 */
const ATTACHMENT_MIME = {
  pdf: 'application/pdf',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  webp: 'image/webp',
  heic: 'image/heic',
};
type Extension = keyof typeof ATTACHMENT_MIME;

/** The bytes that each kind of file begins with, in hexadecimal. */
const SIGNATURES: [Extension, string][] = [
  ['pdf', '25504446'],
  ['jpg', 'ffd8ff'],
  ['png', '89504e47'],
  ['webp', '52494646'],
];

export async function getTransferAttachments(mcId: number, transferId: BankId): Promise<BankDocument[]> {
  const answer = await call(mcId, apiPath`/api/client/transfers/${bankTransferId(transferId)}/attachments`);
  return records(record(answer).attachments).map(({ id, name, type }) => ({
    id: bankIdOf(id),
    name: text(name) || '(untitled)',
    type: textOrNull(type),
  }));
}

export async function downloadAttachment(mcId: number, attachmentId: BankId): Promise<AttachmentDownload> {
  const path = apiPath`/api/client/transfer_attachment/${attachmentId}`;
  // Takes the raw response, because the bytes and headers are needed and not a parsed body. The
  // status therefore has to be checked here.
  const { response, bytes } = await enqueue(mcId, () => send(mcId, path, {}, DOWNLOAD));
  if (!response.ok) throw new WebbankError(`HTTP ${response.status}`, response.status);
  // A web page can come with a good status, and would otherwise be handed on as the document.
  if (isWebPage(response, bytes)) throw unreadable();
  return {
    bytes,
    contentType: response.headers.get('content-type') ?? 'application/octet-stream',
    filename: fileNameOf(response.headers.get('content-disposition') ?? ''),
  };
}

function fileNameOf(disposition: string): string | null {
  // Takes the plain and the `UTF-8''` form and stops at a quote or semicolon:
  // `filename="a%20b.pdf"; size=3` gives `a%20b.pdf`, which is decoded to `a b.pdf`.
  const written = /filename\*?=(?:UTF-8''|")?([^";]+)/i.exec(disposition)?.[1];
  if (!written) return null;
  try {
    return decodeURIComponent(written);
  } catch {
    // A plain name may hold a per cent sign of its own.
    return written;
  }
}

/** A name and a type that the portal accepts: plain letters and digits, and one of its extensions. */
export function cleanAttachmentName(rawName: string, bytes: Buffer): { name: string; contentType: string } {
  const dot = rawName.lastIndexOf('.');
  // A dot in first place starts no extension, so `.pdf` is all stem and its type is then told from
  // the bytes.
  const [rawStem, rawExtension] =
    dot > 0 ? [rawName.slice(0, dot), rawName.slice(dot + 1).toLowerCase()] : [rawName, ''];
  // NFKD parts an accent from its letter, so the letter survives the replacement: `Café-menu`
  // becomes `Cafe menu`.
  const words = withoutTimeStamp(rawStem)
    .normalize('NFKD')
    .replace(/[^A-Za-z0-9]+/g, ' ')
    .trim();
  // Trimmed again, since the cut at 40 may fall just behind a space. A name without any plain
  // letter or digit becomes `invoice`.
  const stem = words.slice(0, MAX_ATTACHMENT_STEM).trim() || 'invoice';
  // An accepted extension is believed without a look at the bytes. They decide only for other
  // names, and `pdf` is the last resort.
  const extension = isKeyOf(rawExtension, ATTACHMENT_MIME) ? rawExtension : (sniffExt(bytes) ?? 'pdf');
  return { name: `${stem}.${extension}`, contentType: ATTACHMENT_MIME[extension] };
}

function sniffExt(bytes: Buffer): Extension | undefined {
  if (bytes.length < 4) return undefined;
  // Four bytes give eight hexadecimal digits. The comparison is by beginning because the JPEG
  // signature has only six.
  const start = bytes.toString('hex', 0, 4);
  return SIGNATURES.find(([, signature]) => start.startsWith(signature))?.[0];
}

const DOCUMENT_TYPE = 1;

/** Uploads the file, then registers it with the transfer. */
export async function uploadTransferAttachment(mcId: number, transferId: BankId, filePath: string): Promise<void> {
  const bytes = await readFile(filePath);
  const { name, contentType } = cleanAttachmentName(basename(filePath), bytes);
  const form = new FormData();
  form.append('file', new Blob([bytes], { type: contentType }), name);

  const path = apiPath`/api/client/transfers/${transferId}/attachments`;
  const answer = await call(mcId, path, { method: 'POST', body: form });
  // The id may come inside an object or as the bare answer.
  const id = numberOrNull(isRecord(answer) ? answer.id : answer);
  // Stops before the second step, which has nothing to register without an id. An id of 0 counts
  // as none.
  if (!id) throw new WebbankError('Bank: document upload returned no id', 0, 'NO_ATTACHMENT_ID');
  // Uses the path of the upload again, now to tie the file to the transfer under the same cleaned
  // name. If this fails, the upload itself has already been made.
  await write(mcId, 'PATCH', path, {
    attachments: [{ id, name, file: {}, attachment_type_id: DOCUMENT_TYPE, attachment_size: bytes.length }],
  });
}
