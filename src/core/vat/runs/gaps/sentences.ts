/** What the sentences of a run have in common. */
import { plural } from '#shared/text';
import type { RunDocument } from '../record';

/** "3 documents have" and the rest of the sentence; nothing for a count of 0. */
export function counted(count: number, one: string, many: string, rest: string): string[] {
  return count > 0 ? [`${plural(count, one, many)} ${rest}`] : [];
}

export const namesOf = (documents: readonly RunDocument[]) =>
  documents.map(({ number, date }) => number || date).join(', ');
