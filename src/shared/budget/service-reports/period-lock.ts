/** A company's books, closed through a day, and the export that auditors get of them. */
import { isRecord, textOrNull } from '#shared/values';

export interface LockView {
  locked: boolean;
  /** The last locked day. */
  through: string | null;
  through_words: string | null;
  by: string | null;
  by_name: string | null;
  at: string | null;
  note: string | null;
  /** Two lines: what the lock refuses, and what it means for bills. */
  words: string | null;
}

export interface KnownLock {
  lock: LockView | null;
  /** When the service last confirmed it. */
  at: string | null;
  offline?: true;
}

export interface ExportAnswer {
  label: string;
  files: { name: string; kind: string; stored: boolean }[];
}

/** The lock as the service words it, with every field in place; null for anything that is no record. */
export function lockView(given: unknown): LockView | null {
  if (!isRecord(given)) return null;
  const word = (value: unknown) => textOrNull(value) || null;
  const through = word(given.through);
  return {
    locked: typeof given.locked === 'boolean' ? given.locked : through !== null,
    through,
    through_words: word(given.through_words),
    by: word(given.by),
    by_name: word(given.by_name) ?? word(given.by_label),
    at: word(given.at),
    note: word(given.note),
    words: word(given.words),
  };
}
