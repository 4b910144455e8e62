import { collapseSpaces, stripAccents } from '#shared/text';

/** The text in the plain characters that the portal accepts in a payment's fields. */
export function bankSafeText(written: string | null | undefined, maxLen: number): string {
  const plain = stripAccents((written ?? '').normalize('NFKD')).replace(/[^A-Za-z0-9 .,-]/g, ' ');
  return collapseSpaces(plain).slice(0, maxLen).trimEnd();
}
