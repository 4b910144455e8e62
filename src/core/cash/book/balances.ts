/** A box holds its opening and its posted moves. A pending or a void move never counts. */
import { sumBy } from '#shared/collections';
import type { CashBook, CashMove } from './records';

export function postedMinor({ state, amountMinor }: CashMove): number {
  return state === 'posted' ? amountMinor : 0;
}

function balanceOf(openingMinor: number, moves: readonly CashMove[]): number {
  return openingMinor + sumBy(moves, postedMinor);
}

/** Gives the running balance to each move that the service sent without one. */
export function withBalances(openingMinor: number, moves: readonly CashMove[]): CashMove[] {
  let balance = openingMinor;
  return moves.map((move) => {
    balance += postedMinor(move);
    return { ...move, balanceAfterMinor: move.balanceAfterMinor ?? balance };
  });
}

/** `month` is "YYYY-MM". Its `moves` are those of every state; a move without a date lies `before` every month. */
export function monthOf(openingMinor: number, all: readonly CashMove[], month: string) {
  const before = all.filter(({ date }) => date.slice(0, 7) < month);
  const moves = all.filter(({ date }) => date.slice(0, 7) === month);
  const opening = balanceOf(openingMinor, before);
  return { opening, closing: balanceOf(opening, moves), before, moves };
}

/** What the open boxes hold, by currency. */
export function bookTotals({ boxes }: CashBook): Record<string, number> {
  const totals: Record<string, number> = {};
  for (const { status, currency, balanceMinor } of boxes) {
    if (status === 'open') totals[currency] = (totals[currency] ?? 0) + balanceMinor;
  }
  return totals;
}
