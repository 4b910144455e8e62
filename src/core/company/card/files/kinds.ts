/** The files that a card takes, known by their first bytes and never by their names. */
const SIGNATURES = [
  ['pdf', '25504446'],
  ['jpeg', 'ffd8ff'],
  ['png', '89504e470d0a1a0a'],
] as const;

export function fileKind(bytes: Buffer): 'pdf' | 'jpeg' | 'png' | null {
  const head = bytes.toString('hex', 0, 8);
  return SIGNATURES.find(([, signature]) => head.startsWith(signature))?.[0] ?? null;
}
