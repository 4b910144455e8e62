/** Which bank lines may be booked into a cash box, and the words for it. */
import type { CashBox } from '#core/cash/book/records';
import type { StoredTransaction } from '#shared/bank-records';
import type { BankLineKind } from '#shared/cash/move-kinds';
import { joinPresent } from '#shared/text';
import { mayWrite } from './words';

/**
 * The two English words may stand in either order, at most 24 characters apart and with no full
 * stop between them, so "Paid cash. Deposit" does not match. Plurals do, and so does the German
 * word inside a longer one.
 */
const CASH_DEPOSIT = /\bcash\b[^.]{0,24}\bdeposit|\bdeposit\b[^.]{0,24}\bcash\b|uplata gotovine|bareinzahlung/i;

type OfferLine = Pick<StoredTransaction, 'direction' | 'category' | 'currency' | 'typeLabel' | 'narrative'>;

export function bankLineOffer(line: OfferLine, boxes: readonly CashBox[]): { kind: BankLineKind; box: string } | null {
  const { direction, category, currency, typeLabel, narrative } = line;
  const isDeposit = direction === 'in' && CASH_DEPOSIT.test(joinPresent([typeLabel, narrative], ' '));
  // Money out needs the cash category; a deposit's wording counts only for money in. Neutral lines
  // are turned down even in that category.
  if (direction === 'neutral' || (category !== 'Cash & ATM' && !isDeposit)) return null;
  // The first open match wins, so the order of the boxes decides between two in one currency. The
  // line's code is raised to capitals before the comparison.
  const box = boxes.find((each) => mayWrite(each) && each.currency === currency.toUpperCase());
  return box ? { kind: direction === 'out' ? 'top_up' : 'return', box: box.id } : null;
}

/**
 * A top-up goes from the bank into the book; the other kind is worded as cash that came out of it.
 */
export function bankLineWords(kind: BankLineKind, book: string) {
  return kind === 'top_up'
    ? {
        action: `Move into ${book}`,
        done: `→ ${book}`,
        title: `This cash went into ${book}`,
        toast: `Moved into ${book}`,
      }
    : {
        action: `Came from ${book}`,
        done: `← ${book}`,
        title: `This cash came from ${book}`,
        toast: `Taken out of ${book}`,
      };
}
