/** An answer as it is returned, stored and drawn. */
import { chartLine, money, totalLine } from '#shared/ask-words';
import { nowIso } from '#shared/clock';
import { joinPresent, plural } from '#shared/text';
import { shortDayText } from '#shared/written-days';
import type { AskDisplayRow } from '../display';
import type { AskCoverage } from '../facts';
import type { AskFilter } from '../records/filter';

/**
 * `value` is in whole units of the currency, not in cents, and the bar carries no currency of its
 * own: that is on the block around it.
 */
export interface Bar {
  label: string;
  value: number;
}

/**
 * The parts are joined with nothing between them, so spaces between words must be inside the
 * parts.
 */
export interface TextBlock {
  type: 'text';
  parts: { text: string; bold?: true }[];
}

/**
 * `query` is null exactly when `computed` is false: then there are no records to show behind the
 * amount.
 */
export interface TotalBlock {
  type: 'total';
  label: string;
  amount: number;
  currency: string;
  sub: string;
  bars: Bar[];
  query: AskFilter | null;
  /** False for the model's own figure. */
  computed: boolean;
}

/**
 * Holds keys only; the rows themselves are in `AskAnswer.rows`. `more` counts the matches that
 * have no key here.
 */
export interface ListBlock {
  type: 'txns';
  keys: string[];
  more: number;
}

export interface ChartBlock {
  type: 'chart';
  title: string;
  currency: string;
  bars: Bar[];
}

export interface Choice {
  label: string;
  action: 'keep' | 'other';
}

/**
 * `chosen` is null until the person has answered. Its `category` can differ from the block's own,
 * as when "Not fuel" is followed by a pick of another category.
 */
export interface QuestionBlock {
  type: 'question';
  text: string;
  category: string;
  keys: string[];
  choices: Choice[];
  chosen: (Choice & { category: string }) | null;
}

/**
 * `keysOf` finds rows by the field name `keys`. A new kind of block that refers to payments must
 * use that name, or its rows will be missing from the answer.
 */
export type AnswerBlock = TextBlock | TotalBlock | ListBlock | ChartBlock | QuestionBlock;

export type AskErrorCode = 'empty' | 'busy' | 'failed' | 'not-set-up' | 'cap';

export interface AskAnswer {
  chatId: string;
  messageId: number;
  question: string;
  blocks: AnswerBlock[];
  rows: AskDisplayRow[];
  followUps: string[];
  sources: { lines: number; from: string | null; to: string | null; documents: number; attachment: string | null };
  footer: string;
  at: string;
  error?: AskErrorCode;
  errorText?: string;
}

export function sentenceBlock(text: string): TextBlock {
  return { type: 'text', parts: [{ text }] };
}

/**
 * A payment that is both in a list and in a question comes out twice.
 */
export function keysOf(blocks: readonly AnswerBlock[]): string[] {
  return blocks.flatMap((block) => ('keys' in block ? block.keys : []));
}

function footerOf({ lines, from, to, readUntil }: AskCoverage, attachment: string | null): string {
  // Only the day part of a stamp is used, and a missing end becomes a dash. `joinPresent` below
  // leaves out the parts that are null or empty.
  const span = [from, to].map((day) => (day ? shortDayText(day.slice(0, 10)) : '—')).join(' – ');
  return joinPresent([
    lines > 0 ? `Read all ${plural(lines, 'line')} · ${span}` : 'No bank lines on this Mac yet',
    readUntil && `the bank last answered ${shortDayText(readUntil)}`,
    attachment && 'read the document you attached',
    'nothing changed',
  ]);
}

/** An answer that says what was read, and nothing else yet. */
export function blankAnswer(
  chatId: string,
  question: string,
  coverage: AskCoverage | null,
  attachment: string | null = null,
): AskAnswer {
  // Without coverage the counts are zero but the footer stays empty, since "No bank lines" would
  // claim something that was not looked up.
  const { lines = 0, from = null, to = null, documents = 0 } = coverage ?? {};
  return {
    chatId,
    messageId: 0,
    question,
    blocks: [],
    rows: [],
    followUps: [],
    sources: { lines, from, to, documents, attachment },
    footer: coverage ? footerOf(coverage, attachment) : '',
    at: nowIso(),
  };
}

export function errorAnswer(
  chatId: string,
  question: string,
  code: AskErrorCode,
  sentence: string,
  coverage: AskCoverage | null = null,
): AskAnswer {
  // The sentence is given twice: as a block, so that the answer can be drawn like any other, and
  // as `errorText` for callers that check for a failure.
  return {
    ...blankAnswer(chatId, question, coverage),
    blocks: [sentenceBlock(sentence)],
    error: code,
    errorText: sentence,
  };
}

function linesOf(block: AnswerBlock, rows: readonly AskDisplayRow[]): string[] {
  switch (block.type) {
    case 'text':
      return [block.parts.map(({ text }) => text).join('')];
    case 'total':
      return [totalLine(block)];
    case 'chart':
      return [chartLine(block)];
    case 'question':
      return [joinPresent([block.text, block.chosen?.label], ' — ')];
    case 'txns': {
      // A key without a row is skipped. Lines therefore depend on `rows` being passed along with
      // the blocks.
      const listed = block.keys
        .flatMap((key) => rows.find((row) => row.key === key) ?? [])
        .map(({ date, name, amount, currency, doc }) => {
          return `- ${date ?? ''} ${name} ${money(amount, currency, { sign: true })} (${doc.label})`;
        });
      return block.more > 0 ? [...listed, `- and ${block.more} more`] : listed;
    }
  }
}

/** For the model, when a chat goes on. */
export function answerText({ blocks, rows }: Pick<AskAnswer, 'blocks' | 'rows'>): string {
  return blocks.flatMap((block) => linesOf(block, rows)).join('\n');
}
