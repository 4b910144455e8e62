/** Counts and names, cut to fit one line. */
import { unique } from '#shared/collections';
import { collapseSpaces, joinWords } from '#shared/text';
import { counted, formatCount } from '#shared/written-money';

export interface Noun {
  one: string;
  many: string;
}

export const COMPANIES: Noun = { one: 'company', many: 'companies' };
export const CHANGES: Noun = { one: 'change', many: 'changes' };

const MAX_NAME = 24;

/** "1 change", "1,200 changes". */
export function countOf(count: number, { one, many }: Noun): string {
  return counted(count, one, many);
}

export function fitName(name: string, max = MAX_NAME): string {
  const whole = collapseSpaces(name);
  return whole.length <= max ? whole : `${whole.slice(0, max - 1).trimEnd()}…`;
}

export function possessive(name: string, max?: number): string {
  return `${fitName(name, max)}’s`;
}

const MOST_NAMED = 2;

/** One further bank is still named, since "and 1 more" would be no shorter. */
export function bankNames(names: readonly string[]): string {
  const distinct = unique(names);
  if (distinct.length <= MOST_NAMED + 1) return joinWords(distinct);
  return joinWords([...distinct.slice(0, MOST_NAMED), `${formatCount(distinct.length - MOST_NAMED)} more`]);
}
