/** What a file is by its first bytes. Its name, or whoever sent it, may say otherwise. */

const PDF_HEADER_WITHIN = 512;

/** Each is tried on the first bytes, read one character to a byte. */
const SIGNATURES: [pattern: RegExp, mime: string][] = [
  [/^\xff\xd8\xff/, 'image/jpeg'],
  // biome-ignore lint/suspicious/noControlCharactersInRegex: the signature holds them
  [/^\x89PNG\r\n\x1a\n/, 'image/png'],
  [/^RIFF.{4}WEBP/s, 'image/webp'],
  [/^.{4}ftyp(heic|heix|hevc|hevx|heim|heis|mif1|msf1)/s, 'image/heic'],
  [/%PDF-/, 'application/pdf'],
];

export function sniffDocMime(bytes: Uint8Array): string | null {
  const head = Buffer.from(bytes.subarray(0, PDF_HEADER_WITHIN)).toString('latin1');
  return SIGNATURES.find(([pattern]) => pattern.test(head))?.[1] ?? null;
}
