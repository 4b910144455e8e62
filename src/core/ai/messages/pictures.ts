/** The vendor refuses a picture above its limits, and many phones take larger ones. */
import { randomUUID } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { OWNER_ONLY } from '#core/base/files';
import { host } from '#core/base/host';
import { log } from '#core/base/log';
import { temporaryPath } from '#core/base/temporary-files';
import { errorText } from '#shared/errors';

/** In base64 they are the five megabytes that the vendor takes. */
const MAX_BYTES = (5 * 1024 * 1024 * 3) / 4;
const MAX_EDGE = 8000;

/** The vendor reads at some 1,600 points. With these, even a photo of gravel stays below its limit of bytes. */
const SENT_EDGE = 2400;

interface Picture {
  mediaType: string;
  bytes: Buffer;
}

async function isTooLarge(bytes: Buffer): Promise<boolean> {
  if (bytes.length > MAX_BYTES) return true;
  const { imageDimensionsFromData } = await import('image-dimensions');
  const { width = 0, height = 0 } = imageDimensionsFromData(bytes) ?? {};
  return Math.max(width, height) > MAX_EDGE;
}

/** A picture that the vendor takes is answered as it is, and so is one that cannot be drawn: the vendor then says no. */
export async function fittingPicture(picture: Picture): Promise<Picture> {
  if (!(await isTooLarge(picture.bytes))) return picture;
  const path = temporaryPath('pictures', randomUUID());
  try {
    await writeFile(path, picture.bytes, { mode: OWNER_ONLY });
    return { mediaType: 'image/jpeg', bytes: Buffer.from(await host().shrinkPicture(path, SENT_EDGE)) };
  } catch (error) {
    log.warn(`[ai] a large photo could not be made smaller: ${errorText(error, 200)}`);
    return picture;
  } finally {
    await rm(path, { force: true });
  }
}
