/** A document's file as an address that a page can show. */
import { readUpTo } from '#core/base/files';
import { jpegOfHeic } from '#core/base/heic';
import { errorText } from '#shared/errors';
import { mimeFor } from './files';
import { documentRow } from './rows';

/**
 * In bytes, of the file as stored. Base64 adds a third, so a file of 24 MiB becomes a data URL of
 * about 32 MiB.
 */
const LARGEST_PREVIEW = 25 * 1024 * 1024;
const IMAGE_TYPES = ['image/jpeg', 'image/jpg', 'image/png', 'image/webp', 'image/gif'];

/** "other" is a file that a page cannot draw, or one too large to hand over. */
export type Preview =
  | { ok: true; mime: string; kind: 'pdf' | 'image'; dataUrl: string }
  | { ok: true; mime: string; kind: 'other' }
  | { ok: false; error: string };

/**
 * A failed read or conversion ends as "other" and not as an error, because the catch turns it into
 * null. On success the type reported is that of the converted picture.
 */
async function heicPreview(path: string): Promise<Preview> {
  const jpeg = await readUpTo(LARGEST_PREVIEW, path)
    .then((bytes) => bytes && jpegOfHeic(bytes))
    .catch(() => null);
  if (!jpeg) return { ok: true, mime: 'image/heic', kind: 'other' };
  return { ok: true, mime: 'image/jpeg', kind: 'image', dataUrl: `data:image/jpeg;base64,${jpeg.toString('base64')}` };
}

export async function previewFile(path: string, mime = mimeFor(path)): Promise<Preview> {
  if (!path) return { ok: false, error: 'no path' };
  const isPdf = mime === 'application/pdf';
  try {
    // The `await` matters: without it, a rejection would pass by the catch below.
    if (mime === 'image/heic') return await heicPreview(path);
    // Files of other types are not read at all, so a missing one still gives "other" and no error.
    const bytes = isPdf || IMAGE_TYPES.includes(mime) ? await readUpTo(LARGEST_PREVIEW, path) : null;
    if (!bytes) return { ok: true, mime, kind: 'other' };
    const dataUrl = `data:${mime};base64,${bytes.toString('base64')}`;
    return { ok: true, mime, kind: isPdf ? 'pdf' : 'image', dataUrl };
  } catch (error) {
    return { ok: false, error: errorText(error) };
  }
}

export async function previewDocument(invoiceId: number): Promise<Preview> {
  const document = documentRow(invoiceId);
  // A stored type comes before one derived from the path; `||` also passes over an empty one.
  return document?.file_path
    ? previewFile(document.file_path, document.mime_type || mimeFor(document.file_path, 'image/jpeg'))
    : { ok: false, error: 'no document on file' };
}
