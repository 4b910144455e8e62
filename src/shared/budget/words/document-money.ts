/*
 * Writes an amount with the number marks and money pattern of a given language.
 */
import type { DocumentMarks } from '#shared/provisioning/words/languages';
import { MINUS, symbol, unitsAndCents } from '#shared/written-money';

/** Money for a document in its reader's language: "1.619,20 €". */
export function moneyIn(
  minor: number,
  currency: string,
  { number, money }: Pick<DocumentMarks, 'number' | 'money'>,
): string {
  const amount = `${minor < 0 ? MINUS : ''}${unitsAndCents(minor, number)}`;
  // A function supplies the symbol, since `$` can be special in a replacement string.
  return money.replaceAll('{amount}', amount).replaceAll('{symbol}', () => symbol(currency).trimEnd());
}
