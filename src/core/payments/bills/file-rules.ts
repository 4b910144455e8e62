/** Which files may be a bill or travel with a payment request, where their copies lie, and how one is shown. */
import { basename, extname, join } from 'node:path';
import { readUpTo } from '#core/base/files';
import { sha256Hex } from '#core/base/hash';
import { MOST_BYTES } from '#core/documents/files';
import { isOnline } from '#core/network/installation';
import { networkTransport } from '#core/network/vault/transport';
import { clientFolder } from '#core/store/managed-clients';
import { SERVICE_NAME } from '#shared/addresses';
import { errorText } from '#shared/errors';

export const PDF = 'application/pdf';

export const BILL_MIME = new Map([
  ['.pdf', PDF],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.png', 'image/png'],
  ['.heic', 'image/heic'],
  ['.webp', 'image/webp'],
]);

const SHOWN_IMAGES = ['image/jpeg', 'image/png', 'image/webp'];
const DIGITS_IN_NAME = 16;

export const FILE_NOT_SENT = `The file could not reach ${SERVICE_NAME} — try again in a moment`;

export interface CheckedFile {
  name: string;
  mime: string;
  bytes: Buffer;
  sha256: string;
}

export interface FileProblem {
  name: string;
  error: string;
  /** The service has not answered, so it may take the file yet. */
  isUnsent?: true;
}

export interface ShownFile {
  mime: string;
  kind: 'pdf' | 'image' | 'other';
  /** Missing for a file that a page cannot show, or that is too large to. */
  dataUrl?: string;
}

export async function fileForBill(path: string): Promise<CheckedFile | FileProblem> {
  const name = basename(path);
  const mime = BILL_MIME.get(extname(name).toLowerCase());
  if (!mime) return { name, error: 'Add a PDF or a photo (JPEG, PNG, HEIC)' };
  try {
    const bytes = await readUpTo(MOST_BYTES, path);
    if (!bytes) return { name, error: 'The file is too large (25 MB at most)' };
    return bytes.length === 0 ? { name, error: 'The file is empty' } : { name, mime, bytes, sha256: sha256Hex(bytes) };
  } catch {
    return { name, error: 'The file could not be read' };
  }
}

/** Answers the file as a request to the service names it. Throws when it did not arrive, and at once without a network. */
export async function putInVault(mcId: number, { name, mime, bytes, sha256 }: CheckedFile) {
  if (!isOnline()) throw new Error('no network');
  await networkTransport(mcId).put(sha256, 'file', 'documents', bytes);
  return { blob: sha256, name, mime, bytes: bytes.length };
}

export function extensionOf(mime: string): string {
  return [...BILL_MIME].find(([, type]) => type === mime)?.[0] ?? '.pdf';
}

export function billFilePath(mcId: number, sha256: string, extension: string): string {
  return join(clientFolder(mcId, 'bills'), `${sha256.slice(0, DIGITS_IN_NAME)}${extension}`);
}

export function shownFile(mime: string, bytes: Buffer): ShownFile {
  if (mime !== PDF && !SHOWN_IMAGES.includes(mime)) return { mime, kind: 'other' };
  const kind = mime === PDF ? 'pdf' : 'image';
  if (bytes.length > MOST_BYTES) return { mime, kind };
  return { mime, kind, dataUrl: `data:${mime};base64,${bytes.toString('base64')}` };
}

export function notFetched(error: unknown): { ok: false; error: string } {
  return { ok: false, error: `The file could not be fetched — ${errorText(error, 80)}` };
}
