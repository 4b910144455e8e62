/** The reference that the service gives a payment request, and writes on its payment. */
const REFERENCE = /\bQZ-[0-9A-F]{6}\b/;

export function requestNamedIn(words: string | null | undefined): string | null {
  return REFERENCE.exec(words ?? '')?.[0] ?? null;
}
