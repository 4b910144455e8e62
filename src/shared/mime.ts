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

function extensionOf(fileName: string): string {
  return /\.[^./\\]+$/.exec(fileName)?.[0].toLowerCase() ?? '';
}

/** The media type of a PDF or a photo, by the extension of its name. */
export function inferMime(fileName: string): string {
  return MEDIA_TYPES.get(extensionOf(fileName)) ?? 'application/octet-stream';
}

/** What to do with the files that people have, and the reader cannot open. */
const INSTEAD: [extensions: RegExp, advice: string][] = [
  [/^\.(tiff?|bmp|avif)$/, 'save it as a PDF or a JPEG, and add that'],
  [/^\.(eml|msg|mbox)$/, 'an e-mail: save the invoice that is attached to it, and add that'],
  [/^\.(zip|rar|7z)$/, 'an archive: unpack it, and add the files in it'],
  [/^\.(docx?|xlsx?|pages|numbers|odt|ods|rtf|html?)$/, 'save it as a PDF, and add that'],
  [/^\.(xml|p7m)$/, 'an electronic invoice: add the PDF that belongs to it'],
];

/** Why a file of that name cannot be read as a document, and what would help; null for one that can. */
export function unreadableKind(fileName: string): string | null {
  const extension = extensionOf(fileName);
  if (MEDIA_TYPES.has(extension)) return null;
  const advice = INSTEAD.find(([extensions]) => extensions.test(extension))?.[1];
  return advice ?? 'only PDFs and photos (JPG, PNG, HEIC, WebP, GIF) can be added';
}
