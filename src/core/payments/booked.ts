/** Whether a payment and a transaction that a bank has booked can be the same. */
import { transferReference } from '#core/bank/wise/ledger/rows';
import type { BankTransaction } from '#shared/bank-records';
import { compactIban, hasIbanShape } from '#shared/iban';
import { roundMoney } from '#shared/money';
import type { PaymentDraft } from '#shared/payment-draft';

type Paying = Pick<PaymentDraft, 'amount' | 'currency' | 'beneficiaryIban'>;
type Booked = Pick<BankTransaction, 'amount' | 'currency' | 'fee' | 'partnerAccount'>;

/** By what a bank's ledger may know a transfer: Wise writes its id within a reference. */
export function ledgerIdsOf(transferId: string): string[] {
  return [transferId, transferReference({ id: transferId })];
}

/** Not every bank names the payee's account in its ledger, and some write a number in place of the IBAN. */
function isPaidToAnother({ beneficiaryIban }: Paying, { partnerAccount }: Booked): boolean {
  const [wanted, paid] = [compactIban(beneficiaryIban), compactIban(partnerAccount)];
  return hasIbanShape(wanted) && hasIbanShape(paid) && wanted !== paid;
}

/**
 * Another device may have named the transaction's id, and could name any. So its bank must have paid that sum out, to
 * that payee. Some banks add their fee to the sum.
 */
export function canBePaidBy(payment: Paying, booked: Booked): boolean {
  const { amount, currency, fee } = booked;
  const wanted = roundMoney(payment.amount, currency);
  const isSum = [0, Math.abs(fee?.amount ?? 0)].some((part) => roundMoney(-amount - part, currency) === wanted);
  return currency === payment.currency && isSum && !isPaidToAnother(payment, booked);
}
