/** A text that was cut may end in half a character, which cannot be encoded as it is. */
export function mailtoLink(to: string, subject: string, body?: string): string {
  const link = `mailto:${to}?subject=${encodeURIComponent(subject)}`;
  return body === undefined ? link : `${link}&body=${encodeURIComponent(body.toWellFormed())}`;
}
