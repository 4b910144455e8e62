const MEDIA_TYPES = new Map([
  ['.pdf', 'application/pdf'],
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.webp', 'image/webp'],
  ['.gif', 'image/gif'],
]);

/** The media type of a PDF or a photo, by the extension of its name. */
export function inferMime(fileName: string): string {
  const extension = /\.[^./\\]+$/.exec(fileName)?.[0].toLowerCase();
  return MEDIA_TYPES.get(extension ?? '') ?? 'application/octet-stream';
}
