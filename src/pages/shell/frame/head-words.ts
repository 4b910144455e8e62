import type { Tone } from '#pages/kit/tone';
import { capitalize } from '#shared/text';

const WORD_MAX = 22;
const FACT_MAX = 28;

export function titleChipTone(text: string): Tone {
  if (text === 'Beta') return 'warn';
  return /confirmed|ready|kept|up to date/i.test(text) ? 'ok' : 'neutral';
}

/** A subtitle is shown as a word beside the title, as a chip for each fact, or as a line. */
export function classifySubtitle(subtitle?: string | null): { word?: string; facts?: string[]; line?: string } {
  const text = subtitle?.trim();
  if (!text) return {};
  const parts = text.split(' · ');
  if (parts.length === 1 && text.length <= WORD_MAX) return { word: text };
  if (parts.every((part) => /\d/.test(part) && part.length <= FACT_MAX)) return { facts: parts };
  return { line: capitalize(text) };
}
