/** What a sample says travels inside its file, as a text among the metadata that can be found in the bytes. */

export function markOf(label: string, content: unknown): string {
  return `${label}${Buffer.from(JSON.stringify(content)).toString('base64')};`;
}

/** Null for a file that carries no such mark. */
export function markInside<Content>(label: string, bytes: Buffer): Content | null {
  const start = bytes.indexOf(label);
  if (start < 0) return null;
  const encoded = bytes.toString('latin1', start + label.length, bytes.indexOf(';', start));
  return JSON.parse(Buffer.from(encoded, 'base64').toString());
}
