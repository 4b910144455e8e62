/** The files that a card takes, known by their first bytes and never by their names. */
import { readFile, stat } from 'node:fs/promises';
import { unreadableWords } from '#core/base/files';

const SIGNATURES = [
  ['pdf', '25504446'],
  ['jpeg', 'ffd8ff'],
  ['png', '89504e470d0a1a0a'],
] as const;

export function fileKind(bytes: Buffer): 'pdf' | 'jpeg' | 'png' | null {
  const head = bytes.toString('hex', 0, 8);
  return SIGNATURES.find(([, signature]) => head.startsWith(signature))?.[0] ?? null;
}

/** Null for a file that is larger. Throws a sentence when it cannot be read. */
export async function readUpTo(maxBytes: number, path: string): Promise<Buffer | null> {
  try {
    const facts = await stat(path);
    // A device or a pipe would be read for ever.
    if (!facts.isFile()) throw new Error('Not a regular file');
    return facts.size > maxBytes ? null : await readFile(path);
  } catch (error) {
    throw new Error(unreadableWords(error), { cause: error });
  }
}
