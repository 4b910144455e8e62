/*
 * Builds one uniform section from optional parts: an absent title or chip becomes null, and absent
 * lines or rows become empty arrays.
 */
import type { Chip, Fact } from '../records';

export interface Section {
  key: 'statement' | 'decisions' | 'history' | 'link' | 'budget' | 'payment';
  title: string | null;
  chip: Chip | null;
  lines: string[];
  rows: Fact[];
}

type Pieces = readonly (string | null | undefined | false)[];

/** Lines that are not there are left out. */
export function section(
  key: Section['key'],
  { title = null, chip = null, lines = [], rows = [] }: Partial<Omit<Section, 'key' | 'lines'>> & { lines?: Pieces },
): Section {
  // `[]` flattens to nothing, so null, undefined, false and '' vanish alike.
  return { key, title, chip, lines: lines.flatMap((line) => line || []), rows };
}
