/** What the assistant's screen says, and the figures that it draws with. */
import type { AnswerBlock, AskAnswer, Bar } from '#core/ask/answer/record';
import type { AskDisplayRow } from '#core/ask/display';
import { chartLine, money, totalLine } from '#shared/ask-words';
import { unique } from '#shared/collections';
import { daysBetween, localDay, localTime } from '#shared/days';
import { joinPresent } from '#shared/text';
import { dayLong, nearDayText } from '#shared/written-days';

export const STARTERS = [
  { question: 'Where did the money go this month?', line: 'By category, with the biggest payments' },
  { question: 'Which payments have no receipt?', line: 'And who on board can send them' },
  { question: 'Are we on budget?', line: 'The year so far, and where it is heading' },
  { question: 'What VAT do we owe this quarter?', line: 'And what we can claim back' },
];

/**
 * Limits the whole note, with its heading and question, in JavaScript string units.
 */
const NOTE_MAX = 3900;
const MAX_NOTES = 20;
const TALLEST_BAR = 52;
const LOWEST_BAR = 3;

/** "5 May", with the year when it is not this one. */
export function shortDate(day: string | null): string {
  // Null and an empty day both become a dash, so the place of the date is not blank.
  return day ? nearDayText(day) : '—';
}

/**
 * A time that cannot be parsed gives an empty string and no invented date.
 */
export function lastUsedWords(at: string): string {
  const used = Date.parse(at);
  if (Number.isNaN(used)) return '';
  const day = localDay(used);
  // The number of days is the index: 0 is today and 1 is yesterday. Anything else, a later day
  // included, finds no word and is written as a full date.
  const recent = ['today', 'yesterday'][daysBetween(day, localDay())];
  return recent ? `${recent} ${localTime(used)}` : dayLong(day);
}

export function signedMoney({ amount, currency }: Pick<AskDisplayRow, 'amount' | 'currency'>): string {
  return money(amount, currency, { sign: true });
}

/**
 * Scales the bars to the largest one. Values of 200, 100, 1 and 0 give 52, 26, 3 and 0: the third
 * would round to nothing, so it is raised to the lowest height, which keeps a small amount
 * visible. Zero and negative values get no height, and so the division is reached only when the
 * largest is above zero.
 */
export function barHeights(bars: readonly Bar[]): number[] {
  const largest = Math.max(...bars.map(({ value }) => value));
  return bars.map(({ value }) => (value > 0 ? Math.max(LOWEST_BAR, Math.round((value / largest) * TALLEST_BAR)) : 0));
}

/**
 * Follows the order of the keys, not of the rows. A key without a row adds an empty list, which
 * flatMap drops.
 */
export function rowsNamed({ rows }: AskAnswer, keys: readonly string[]): AskDisplayRow[] {
  return keys.flatMap((key) => rows.find((row) => row.key === key) ?? []);
}

/** The payments that get the answer as a note. */
export function notedRows(answer: AskAnswer): AskDisplayRow[] {
  // Only payments listed in the answer count. Repeats are removed before the cut, or a payment
  // listed twice would use up two of the 20 places.
  const listed = answer.blocks.flatMap((block) => (block.type === 'txns' ? block.keys : []));
  return rowsNamed(answer, unique(listed)).slice(0, MAX_NOTES);
}

/**
 * The written form of one block. A list of payments gives a line for each row found, and the other
 * kinds give one line.
 */
function linesOf(answer: AskAnswer, block: AnswerBlock): string[] {
  switch (block.type) {
    case 'text':
      return [block.parts.map(({ text }) => text).join('')];
    case 'total':
      return [totalLine(block)];
    case 'chart':
      return [chartLine(block)];
    case 'question':
      return [joinPresent([block.text, block.chosen?.label], ' ')];
    case 'txns':
      return [
        ...rowsNamed(answer, block.keys).map((row) =>
          joinPresent([shortDate(row.date), row.name, signedMoney(row), row.doc.label]),
        ),
        block.more > 0 ? `… and ${block.more} more` : '',
      ];
  }
}

/**
 * Keeps the blocks in the order of the answer and puts the footer last.
 */
export function plainText(answer: AskAnswer): string {
  return joinPresent([...answer.blocks.flatMap((block) => linesOf(answer, block)), answer.footer], '\n');
}

/**
 * The cut falls at the end, so the heading and the question come through before the answer is
 * shortened.
 */
export function noteBody(answer: AskAnswer): string {
  return `Ask Tolvik — ${answer.question}\n\n${plainText(answer)}`.slice(0, NOTE_MAX);
}
