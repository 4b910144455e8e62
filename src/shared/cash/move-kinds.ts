/** What can happen to the money in a cash box. */
import { isKeyOf } from '../values';

const KIND_WORDS = {
  top_up: 'Cash from the bank',
  expense: 'Cash spent',
  refund_in: 'Refund',
  return: 'Cash into the bank',
  exchange_out: 'Exchange',
  exchange_in: 'Exchange',
  advance: 'Advance to crew',
  advance_back: 'Advance returned',
  adjust: 'Count difference',
  sale: 'Cash sale',
};

export type CashMoveKind = keyof typeof KIND_WORDS;

/** The kinds that mirror a bank line. */
export const BANK_LINE_KINDS = ['top_up', 'return'] as const;

export type BankLineKind = (typeof BANK_LINE_KINDS)[number];

export function isMoveKind(value: unknown): value is CashMoveKind {
  return isKeyOf(value, KIND_WORDS);
}

export function kindWords(kind: CashMoveKind): string {
  return KIND_WORDS[kind];
}
