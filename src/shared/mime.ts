const MEDIA_TYPES = new Map([
  ['.pdf', 'application/pdf'],
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.jfif', 'image/jpeg'],
  ['.webp', 'image/webp'],
  ['.gif', 'image/gif'],
  ['.heic', 'image/heic'],
  ['.heif', 'image/heic'],
]);

const mediaTypeOf = (fileName: string) => MEDIA_TYPES.get(/\.[^./\\]+$/.exec(fileName)?.[0].toLowerCase() ?? '');

/** The media type of a PDF or a photo, by the extension of its name. */
export function inferMime(fileName: string): string {
  return mediaTypeOf(fileName) ?? 'application/octet-stream';
}

export function isDocumentFile(fileName: string): boolean {
  return mediaTypeOf(fileName) !== undefined;
}
