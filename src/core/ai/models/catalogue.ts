/** The task classes, the models that serve them, and what those are called and cost. */
import { maxBy } from '#shared/collections';
import { numberOr, record } from '#shared/values';

export const AI_TASKS = ['reader', 'quick', 'profile', 'ask'] as const;
export type AiTask = (typeof AI_TASKS)[number];

export const TASK_WORDS: Record<AiTask, string> = {
  reader: 'Reading documents',
  quick: 'Quick answers',
  profile: 'Company and supplier profiles',
  ask: 'Ask Tolvik',
};

/** Best first. The network service may replace them. */
export const DEFAULT_TASKS: Record<AiTask, readonly string[]> = {
  reader: ['claude-sonnet-5-5', 'claude-opus-5-5', 'claude-haiku-4-5'],
  quick: ['claude-haiku-4-5', 'claude-sonnet-5-5'],
  profile: ['claude-sonnet-5-5', 'claude-haiku-4-5'],
  ask: ['claude-opus-5-5', 'claude-sonnet-5-5'],
};

export const MODEL_RE = /^claude-[a-z0-9][a-z0-9.-]{2,62}$/;

/** The first prefix that fits wins. */
const MODEL_WORDS = [
  ['claude-fable-5-1', 'Claude Fable 5.1'],
  ['claude-fable-5', 'Claude Fable 5'],
  ['claude-opus-5-5', 'Claude Opus 5.5'],
  ['claude-opus-5', 'Claude Opus 5'],
  ['claude-sonnet-5-5', 'Claude Sonnet 5.5'],
  ['claude-sonnet-5', 'Claude Sonnet 5'],
  ['claude-haiku-4-5', 'Claude Haiku 4.5'],
] as const;

export function modelWords(model: string): string {
  return MODEL_WORDS.find(([prefix]) => model.startsWith(prefix))?.[1] ?? model;
}

/** US dollars per million tokens: input, output, cache write and cache read. */
export interface Price {
  in: number;
  out: number;
  cw: number;
  cr: number;
}

const PRICES: Record<string, Price> = {
  'claude-fable-5-1': { in: 10, out: 50, cw: 12.5, cr: 0.25 },
  'claude-fable-5': { in: 10, out: 50, cw: 12.5, cr: 1 },
  'claude-opus-5-5': { in: 4, out: 20, cw: 5, cr: 0.2 },
  'claude-opus-5': { in: 5, out: 25, cw: 6.25, cr: 0.5 },
  'claude-opus-4': { in: 5, out: 25, cw: 6.25, cr: 0.5 },
  'claude-sonnet-5-5': { in: 2, out: 10, cw: 2.5, cr: 0.2 },
  'claude-sonnet-5': { in: 2, out: 10, cw: 2.5, cr: 0.2 },
  'claude-sonnet-4': { in: 3, out: 15, cw: 3.75, cr: 0.3 },
  'claude-haiku-4-5': { in: 1, out: 5, cw: 1.25, cr: 0.1 },
};

function highest(column: keyof Price): number {
  return Math.max(...Object.values(PRICES).map((price) => price[column]));
}

/** An unknown model is priced at the top of each column, so that a spending cap errs on the safe side. */
const HIGHEST: Price = { in: highest('in'), out: highest('out'), cw: highest('cw'), cr: highest('cr') };

/** Whether the id is that family or one of its versions. */
export function isVersionOf(id: string, family: string): boolean {
  return id === family || id.startsWith(`${family}-`);
}

export function priceOf(model: string): Price {
  const fitting = Object.entries(PRICES).filter(([prefix]) => isVersionOf(model.toLowerCase(), prefix));
  return maxBy(fitting, ([prefix]) => prefix.length)?.[1] ?? HIGHEST;
}

/** The vendor's `usage`, counted under the columns of a price. */
export function tokensOf(usage: unknown): Record<keyof Price, number> {
  const counts = record(usage);
  return {
    in: numberOr(counts.input_tokens, 0),
    out: numberOr(counts.output_tokens, 0),
    cw: numberOr(counts.cache_creation_input_tokens, 0),
    cr: numberOr(counts.cache_read_input_tokens, 0),
  };
}

export function usdOf(model: string, usage: unknown): number {
  const price = priceOf(model);
  const tokens = tokensOf(usage);
  return (tokens.in * price.in + tokens.out * price.out + tokens.cw * price.cw + tokens.cr * price.cr) / 1_000_000;
}
