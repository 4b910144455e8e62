import type { DocumentMarks } from '#shared/provisioning/words/languages';
import { MINUS } from '#shared/written-money';
import { symbol, unitsAndCents } from './formats';

/** Money for a document in its reader's language: "1.619,20 €". */
export function moneyIn(
  minor: number,
  currency: string,
  { number, money }: Pick<DocumentMarks, 'number' | 'money'>,
): string {
  const amount = `${minor < 0 ? MINUS : ''}${unitsAndCents(minor, number)}`;
  return money.replaceAll('{amount}', amount).replaceAll('{symbol}', () => symbol(currency).trimEnd());
}
