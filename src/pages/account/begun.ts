/**
 * What the person has begun to write and not sent. They may look at another screen first, or close the window, and go on with it
 * later.
 */
import { readStoredJson, writeStored } from '#pages/kit/storage';
import { getStatus, isOwnPage } from './identity';

const keyOf = () => `tc.begun.v1 ${getStatus()?.person?.uid}`;

// Only this file writes them.
const begun = () => readStoredJson(keyOf()) as Partial<Record<string, string>> | null;

/** Empty where nothing was begun. */
export function begunWords(place: string): string {
  return begun()?.[place] ?? '';
}

/** Without words it is forgotten. */
export function keepBegun(place: string, words: string): void {
  // Whoever has signed out may have had it removed.
  if (isOwnPage()) writeStored(keyOf(), JSON.stringify({ ...begun(), [place]: words || undefined }));
}

/** Goes on in a field with what was begun at the place. Answers what forgets it, for when it was sent. */
export function writeOn(field: HTMLInputElement | HTMLTextAreaElement, place: string): () => void {
  field.value = begunWords(place) || field.value;
  field.dataset.letGo = '';
  field.addEventListener('input', () => keepBegun(place, field.value));
  return () => keepBegun(place, '');
}
