/** What the payee may have kept back from our invoice or a charter's fee, as a broker does with the commission, and now bills. */
import { unique } from '#shared/collections';
import { toCents } from '#shared/money';
import { type Owed, wholeOf } from '../../owed';
import type { EarlierPayment } from '../../payment';
import { isCommissionOfPayer, keptOfCharters } from './commissions';
import { type Kept, keptOfFiled, keptOfIssued } from './invoices';

const sumsOf = (owed: Owed) => unique([owed.amount, wholeOf(owed)].map(toCents));

/**
 * Whether it is a charter's commission, which its payee has kept. The fee may have come with VAT or an advance, so what the calendar
 * tells of the commission counts as well, also where `vat` is charged on it.
 */
export function isKeptCommission(owed: Owed, vat: number): boolean {
  const sums = sumsOf(owed);
  return keptOfCharters(owed, sums) !== null || isCommissionOfPayer(owed, [...sums, toCents(owed.amount - vat)]);
}

/** By what the calendar or our invoices have for charters. Many weeks cost the same, so none is named. */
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
