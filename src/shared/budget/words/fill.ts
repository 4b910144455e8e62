/** Sentences from the first wording table. */
import { headInfo } from '#shared/budget/heads';
import { isKeyOf, record, texts } from '#shared/values';
import type { TimeZone } from '#shared/zones';
import { format } from './formats';
import { WORDS } from './table';
import { type Facts, fillTemplate, lookupIn, type WordPath } from './templates';

export type BudgetWord = WordPath<typeof WORDS>;

export const { word } = lookupIn(WORDS, 'budget-words.json');

export function fill(template: string, facts: Facts, currency = 'EUR', timeZone: TimeZone = 'UTC'): string {
  return fillTemplate('budget words', template, facts, (name, value) => format(name, value, currency, timeZone));
}

export function say(path: BudgetWord, facts: Facts = {}, currency = 'EUR', timeZone: TimeZone = 'UTC'): string {
  return fill(word(path), facts, currency, timeZone);
}

/** What a driver counts: "crew-days". */
export function keyWords(key: string): string {
  return key !== '*' && isKeyOf(key, WORDS.keys) ? WORDS.keys[key] : key.replaceAll('_', ' ');
}

/** The name of the plan's own line for a head, else the head's. */
export function headName(head: string, names?: object | null): string {
  const own = record(names)[head];
  return typeof own === 'string' && own ? own : (headInfo(head)?.name ?? head);
}

/** A movement's description from whatever is known of it. */
export function whatOf<Fallback>(parts: readonly unknown[], fallback: Fallback): string | Fallback {
  const known = texts(parts)
    .map((part) => part.trim())
    .filter(Boolean);
  return known.length > 0 ? known.join(' · ') : fallback;
}

/** Who approves an order, up to which amount. The limits are in euros. */
export function ruleWords(key: keyof typeof WORDS.rules, facts: Facts): string {
  return say(`rules.${key}`, facts, 'EUR');
}

interface CheckFacts {
  level: string;
  pct_after?: number | null;
  over_by_minor?: number | null;
}

/** What an order or a bill does to its line. */
export function checkWords(
  check: CheckFacts,
  line: string | null | undefined,
  currency = 'EUR',
  kind: 'order' | 'bill' | 'bill_order' = 'bill',
): string {
  const key = check.level === 'over' || check.level === 'unbudgeted' ? check.level : kind;
  const what = kind === 'order' ? 'order' : 'bill';
  return say(
    `check.${key}`,
    { line, pct_after: check.pct_after ?? 0, over_by_minor: check.over_by_minor, what },
    currency,
  );
}
