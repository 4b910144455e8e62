/** Whether a payment and a transaction that a bank has booked can be the same. */
import { transferReference } from '#core/bank/wise/ledger/rows';
import { type BankTransaction, isVoidState } from '#shared/bank-records';
import { compactIban, hasIbanShape } from '#shared/iban';
import { roundMoney } from '#shared/money';
import type { PaymentDraft } from '#shared/payment-draft';

type Paying = Pick<PaymentDraft, 'amount' | 'currency' | 'beneficiaryIban'>;
type Booked = Pick<BankTransaction, 'amount' | 'currency' | 'fee' | 'partnerAccount' | 'state'>;

/** By what a bank's ledger may know a transfer: Wise writes its id within a reference. */
export function ledgerIdsOf(transferId: string): string[] {
  return [transferId, transferReference({ id: transferId })];
}

/** The transfer's id in that of a ledger's row, where Wise writes the balance and the reference. */
export function transferOfRow(rowId: string): string {
  return rowId.replace(/^\d+:TRANSFER-/, '');
}

/** Not every bank names the payee's account in its ledger, and some write a number in place of the IBAN. */
function isPaidToAnother({ beneficiaryIban }: Paying, { partnerAccount }: Booked): boolean {
  const [wanted, paid] = [compactIban(beneficiaryIban), compactIban(partnerAccount)];
  return hasIbanShape(wanted) && hasIbanShape(paid) && wanted !== paid;
}

/**
 * Another device may have named the transaction's id, and could name any. So its bank must have paid that sum out, to
 * that payee. Some banks add their fee to the sum, and one that came to nothing may have none.
 */
export function canBePaidBy(payment: Paying, booked: Booked): boolean {
  const { amount, currency, fee, state } = booked;
  const wanted = roundMoney(payment.amount, currency);
  const isSum = [0, Math.abs(fee?.amount ?? 0)].some((part) => roundMoney(-amount - part, currency) === wanted);
  const isNothing = amount === 0 && isVoidState(state);
  return currency === payment.currency && (isSum || isNothing) && !isPaidToAnother(payment, booked);
}
