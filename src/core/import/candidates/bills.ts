/** Bills in To Pay that an import line may already be. */
import { majorOf } from '#shared/bills/conversions';
import type { BillRow } from '#shared/bills/row';
import type { ImportLine } from '#shared/import/lines';
import type { BillCandidate } from '#shared/import/sessions';
import { mayBeOneSupplier } from '#shared/supplier-names';
import { isOneOf } from '#shared/values';
import { currenciesAgree, isSameAmount } from './amounts';
import { normNumber } from './numbers';

type Bill = Pick<BillRow, 'bill' | 'state' | 'amount' | 'currency' | 'due' | 'invoiceNumber' | 'payeeName'>;

/**
 * Counted in the order the bills are given, not by how well they fit.
 */
const MAX_BILLS = 3;
/**
 * Counted after normalising, where a missing number or a mere word has length 0 and so never
 * qualifies.
 */
const LEAST_NUMBER = 2;
const GONE_STATES = ['withdrawn', 'denied', 'duplicate'] as const;

function wordsFor(line: ImportLine, bill: Bill, amount: number | null): string | null {
  const isAmount = isSameAmount(line.total, amount) && currenciesAgree(line.currency, bill.currency);
  const [number, billNumber] = [normNumber(line.number), normNumber(bill.invoiceNumber)];
  const areNumbered = Math.min(number.length, billNumber.length) >= LEAST_NUMBER;
  // The looser comparison of names needs support from the amount and from a number on both sides,
  // though the numbers may still differ here.
  const isPayee = mayBeOneSupplier(line.supplier, bill.payeeName, { byMostWords: isAmount && areNumbered });
  // "KM-5109" and "km5109" both become "km5109". A name missing on either side doesn't stand in
  // the way, but two names that disagree do.
  if (areNumbered && number === billNumber && (isPayee || !line.supplier || !bill.payeeName)) {
    return `the same invoice number (${bill.invoiceNumber})${isAmount ? ' and amount' : ''}`;
  }
  // A berth's invoices are alike from month to month, but for their numbers.
  return isAmount && isPayee && !areNumbered ? 'the same amount, to the same payee' : null;
}

export function billCandidates(line: ImportLine, bills: readonly Bill[]): BillCandidate[] {
  if (line.side === 'sales') return [];
  const found = bills.flatMap((bill): BillCandidate[] => {
    if (isOneOf(bill.state, GONE_STATES)) return [];
    // Bill amounts are counted in hundredths, so "4500" is compared with the line as 45. A bill
    // without an amount can still match by its number.
    const amount = majorOf(bill.amount);
    const words = wordsFor(line, bill, amount);
    if (!words) return [];
    const { currency, due, invoiceNumber, state } = bill;
    return [{ bill: bill.bill, payee: bill.payeeName, amount, currency, due, invoiceNumber, state, words }];
  });
  return found.slice(0, MAX_BILLS);
}
