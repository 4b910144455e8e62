/** What the payee bills now, but may have kept back already from what they paid us. Brokers do so with their commission on a charter. */
import { unique } from '#shared/collections';
import { toCents } from '#shared/money';
import { type Owed, wholeOf } from '../../owed';
import type { EarlierPayment } from '../../payment';
import { isCommissionOfPayer, keptOfCharters } from './commissions';
import { type Kept, keptOfFiled, keptOfIssued } from './invoices';

const sumsOf = (owed: Owed) => unique([owed.amount, wholeOf(owed)].map(toCents));

/**
 * Whether this is a charter's commission, which its payee has kept. The fee may have come with VAT or an advance, and then doesn't tell. So
 * it is enough that the calendar has a commission of that sum, with `vat` or without.
 */
export function isKeptCommission(owed: Owed, vat: number): boolean {
  const sums = sumsOf(owed);
  return keptOfCharters(owed, sums) !== null || isCommissionOfPayer(owed, [...sums, toCents(owed.amount - vat)]);
}

/** What is missing of the money for a charter. Many weeks cost the same, so the charter isn't named. */
function ofCharter(owed: Owed, sums: readonly number[]): Kept[] {
  const less = keptOfCharters(owed, sums);
  if (!less) return [];
  const { day, payer } = less.payment;
  return [{ id: `charter ${day}`, paidFor: 'a charter', amount: less.kept / 100, day, payer }];
}

export function keptBackBy(owed: Owed): EarlierPayment[] {
  const sums = sumsOf(owed);
  const ofInvoices = [...keptOfIssued(owed, sums), ...keptOfFiled(owed, sums)];
  const kept = ofInvoices.length > 0 ? ofInvoices : ofCharter(owed, sums);
  return kept.map(({ id, paidFor, amount, day, payer }) => ({
    id: `kept ${id} ${toCents(amount)}`,
    standing: 'kept',
    amount,
    currency: owed.currency,
    day,
    how: `from what ${payer} paid for ${paidFor}`,
    isMerelyAlike: true,
  }));
}
