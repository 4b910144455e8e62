import { MINUS } from '#shared/money';
import { symbol, unitsAndCents } from './formats';

/** How a language writes money. */
export interface DocumentWords {
  number: { thousands: string; decimal: string };
  /** A pattern with `{amount}` and `{symbol}`. */
  money: string;
}

/** Money for a document in its reader's language: "1.619,20 €". */
export function moneyIn(minor: number, currency: string, words: DocumentWords): string {
  const amount = `${minor < 0 ? MINUS : ''}${unitsAndCents(minor, words.number)}`;
  return words.money.replaceAll('{amount}', amount).replaceAll('{symbol}', () => symbol(currency).trimEnd());
}
