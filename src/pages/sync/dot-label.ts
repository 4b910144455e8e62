import { isKeyOf } from '#shared/values';

const LEVEL_WORDS = { ok: 'Up to date', warn: 'Needs attention', bad: 'Problem', busy: 'Working' };

/** What a screen reader says for a status dot: its level, then its own words when they add something. */
export function dotLabel(level: string | null | undefined, said: string | null | undefined): string {
  const word = isKeyOf(level, LEVEL_WORDS) ? LEVEL_WORDS[level] : 'Not checked yet';
  const detail = (said ?? '').trim().replace(/\.$/, '');
  const isSaidAgain = detail.toLowerCase().startsWith(word.toLowerCase());
  return `${word}${isSaidAgain ? detail.slice(word.length) : detail && `: ${detail}`}`;
}
