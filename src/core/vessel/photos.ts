/** The vessel's photos. They are company documents, so they travel with those, but the model never reads them. */
import { readFile, stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { jpegOfHeic } from '#core/base/heic';
import {
  documentOfFile,
  listCompanyDocuments,
  readColumns,
  upsertCompanyDocument,
} from '#core/company/papers/documents';
import {
  defaultDocName,
  docRefFor,
  hashFile,
  isOnThisMac,
  keepCompanyFile,
  LONGEST_DOC_NAME,
} from '#core/company/papers/files';
import { markProfileDirty } from '#core/company/profile/facts';
import { jsonSetting } from '#core/store/settings';
import { type JsonRecord, recordOrNull } from '#shared/values';
import { factValue } from '#shared/vessel/facts';
import { PHOTO_DOC_TYPE } from '#shared/vessel/papers';

const MAX_PHOTO_BYTES = 15 * 1024 * 1024;

/** As phones take them. No page can draw one. */
const HEIC = 'image/heic';

const MIME = new Map([
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.png', 'image/png'],
  ['.webp', 'image/webp'],
  ['.gif', 'image/gif'],
  ['.heic', HEIC],
]);

export interface VesselPhoto {
  ref: string;
  sha256: string | null;
  name: string | null;
  addedAt: string;
  /** False while only its row has come from another device. */
  onThisMac: boolean;
}

function mimeOf(path: string): string | undefined {
  return MIME.get(extname(path).toLowerCase());
}

function photoDocuments(mcId: number) {
  return listCompanyDocuments(mcId).filter(({ docType }) => docType === PHOTO_DOC_TYPE);
}

/** Newest first. */
export function listPhotos(mcId: number): VesselPhoto[] {
  return photoDocuments(mcId).map(({ externalRef, fileHash, name, addedAt, filePath }) => ({
    ref: externalRef,
    sha256: fileHash,
    name,
    addedAt,
    onThisMac: isOnThisMac(filePath),
  }));
}

/** Null for a photo that is not here, cannot be opened, or is too large to hand to a page. */
export async function photoBytes(mcId: number, ref: string): Promise<{ mime: string; base64: string } | null> {
  const path = photoDocuments(mcId).find(({ externalRef }) => externalRef === ref)?.filePath ?? null;
  if (!isOnThisMac(path)) return null;
  const mime = mimeOf(path);
  if (!mime || (await stat(path)).size > MAX_PHOTO_BYTES) return null;
  if (mime !== HEIC) return { mime, base64: await readFile(path, 'base64') };
  const jpeg = await jpegOfHeic(await readFile(path)).catch(() => null);
  return jpeg && { mime: 'image/jpeg', base64: jpeg.toString('base64') };
}

export async function addPhoto(mcId: number, path: string): Promise<VesselPhoto | null> {
  const mimeType = mimeOf(path);
  if (!mimeType) throw new Error('A photo is a JPEG, PNG, WebP or HEIC image.');
  const fileHash = await hashFile(path);
  const held = documentOfFile(mcId, fileHash);
  // One file has one row, and as a photo the paper would lose its type, its dates and its reading.
  if (held && held.docType !== PHOTO_DOC_TYPE) throw new Error('That file is already kept as one of her documents.');
  const externalRef = held?.externalRef ?? docRefFor(mcId, fileHash);
  upsertCompanyDocument({
    ...readColumns(null),
    externalRef,
    managedClientId: mcId,
    docType: PHOTO_DOC_TYPE,
    name: `Photo · ${defaultDocName(path)}`.slice(0, LONGEST_DOC_NAME),
    filePath: await keepCompanyFile(mcId, path, fileHash),
    fileHash,
    mimeType,
    source: 'quendrill',
  });
  markProfileDirty(mcId);
  return listPhotos(mcId).find(({ ref }) => ref === externalRef) ?? null;
}

/** Her picture at the source that the settings name; null when she lacks a number that its address needs. */
export function licensedPhotoUrl(particulars: JsonRecord | null): string | null {
  const { enabled, template } = jsonSetting('vessel_photo_source', recordOrNull).get() ?? {};
  if (enabled !== true || typeof template !== 'string' || !template.startsWith('https://')) return null;
  let address = template;
  for (const key of ['mmsi', 'imo'] as const) {
    const number = factValue(particulars, key);
    if (number) address = address.replace(`{${key}}`, encodeURIComponent(number));
    else if (template.includes(`{${key}}`)) return null;
  }
  return address;
}
