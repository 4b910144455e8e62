/** What can happen to the money in a cash box, and what that means for the budget. */
import { isKeyOf } from '../values';

interface MoveMeaning {
  words: string;
  /** Which way the cash goes. A count finds more or less than the book says, and its difference has a sign of its own. */
  way: 'in' | 'out' | 'either';
  /** A refund lowers what was spent. A transfer only changes box, currency or pocket. */
  is: 'spending' | 'refund' | 'income' | 'transfer';
}

const KINDS = {
  top_up: { words: 'Cash from the bank', way: 'in', is: 'transfer' },
  expense: { words: 'Cash spent', way: 'out', is: 'spending' },
  refund_in: { words: 'Refund', way: 'in', is: 'refund' },
  return: { words: 'Cash into the bank', way: 'out', is: 'transfer' },
  exchange_out: { words: 'Exchange', way: 'out', is: 'transfer' },
  exchange_in: { words: 'Exchange', way: 'in', is: 'transfer' },
  advance: { words: 'Advance to crew', way: 'out', is: 'transfer' },
  advance_back: { words: 'Advance returned', way: 'in', is: 'transfer' },
  adjust: { words: 'Count difference', way: 'either', is: 'spending' },
  sale: { words: 'Cash sale', way: 'in', is: 'income' },
} as const satisfies Record<string, MoveMeaning>;

export type CashMoveKind = keyof typeof KINDS;

/** The kinds that mirror a bank line. */
export const BANK_LINE_KINDS = ['top_up', 'return'] as const;

export type BankLineKind = (typeof BANK_LINE_KINDS)[number];

export function isMoveKind(value: unknown): value is CashMoveKind {
  return isKeyOf(value, KINDS);
}

export function kindWords(kind: CashMoveKind): string {
  return KINDS[kind].words;
}

/** The amount as it changes the box. */
export function changeOfBox(kind: CashMoveKind, amount: number): number {
  return KINDS[kind].way === 'out' ? -amount : amount;
}

export function isCashTransfer(kind: string | null | undefined): boolean {
  return isMoveKind(kind) && KINDS[kind].is === 'transfer';
}

export function isCashRefund(kind: string | null | undefined): boolean {
  return isMoveKind(kind) && KINDS[kind].is === 'refund';
}

/** What the budget counts of a move that changed its box by this amount. Null for income, which is no cost of any line. */
export function countedInBudget(kind: CashMoveKind, change: number): number | null {
  const { is } = KINDS[kind];
  if (is === 'income') return null;
  // What a count found too much was not spent after all. A refund stays above zero here: the budget takes it off by its kind.
  return is === 'spending' ? -change : Math.abs(change);
}
