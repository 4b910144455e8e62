/** The service opens a bill again when its payment is cancelled, also when that came too late to stop the bank. */
import { signals } from '#core/base/signals';
import { keptStates } from '#core/sharing/objects';
import { companyUidOf } from '#core/sharing/outbox';
import { isCancelledInLog } from '#core/sharing/outbox/hooks/payments';
import { billPaymentDraft } from '#shared/bills/conversions';
import type { BillDetail } from '#shared/bills/detail';
import { compactIban } from '#shared/iban';
import { isSent, machineStateOfBody } from '#shared/payment-states';
import { isOneOf, text } from '#shared/values';
import { cancelledInDoubtRefusal, paidWords } from '../cancelled';
import { companyPaymentRows, paymentRowOfKey } from '../intents';
import type { PaymentRow } from '../records';
import { filedDocumentId } from './filing/documents';

const ADVICE = 'mark it as paid instead';
const ELSEWHERE =
  'This bill’s payment was cancelled on another device and may have been made — pay it there, or try again once that device has synced';

/** A payment from before `bill_id` was kept is known by the bill's document. */
function paymentsOf(primary: number, bill: BillDetail): PaymentRow[] {
  const documentId = filedDocumentId(primary, bill);
  return companyPaymentRows(primary).filter(
    (row) => row.bill_id === bill.bill || (documentId !== null && row.source_invoice_id === documentId),
  );
}

function wasPaidDespiteCancelling(row: PaymentRow): boolean {
  return isSent(row.status) && isCancelledInLog(row);
}

/**
 * The log tells of another device's payment at once, but its row comes later, by the vault, and only the row names
 * the bill. Until then the payment is known by its payee and amount.
 */
function isInDoubtElsewhere(primary: number, bill: BillDetail): boolean {
  const draft = billPaymentDraft(bill);
  const companyUid = companyUidOf(primary);
  if (!draft || !companyUid) return false;
  return keptStates(companyUid, 'pay').some(
    ({ state: logged }) =>
      machineStateOfBody(logged) === 'cancelled' &&
      Boolean(logged.error || logged.bank_transfer_id) &&
      logged.amount === draft.amount &&
      logged.currency === draft.currency &&
      compactIban(text(logged.beneficiary_iban)) === compactIban(draft.beneficiaryIban) &&
      !paymentRowOfKey(text(logged.idempotency_key)),
  );
}

/** An invoice that is scanned and paid in Banking leaves its bill in To Pay. A part payment doesn't settle it. */
function paidFromBanking(earlier: readonly PaymentRow[], bill: BillDetail): string | null {
  const draft = billPaymentDraft(bill);
  const paysIt = ({ status, bill_id, amount, currency }: PaymentRow) =>
    bill_id === null &&
    !isOneOf(status, ['failed', 'cancelled']) &&
    draft &&
    amount >= draft.amount &&
    currency === draft.currency;
  const found = earlier.find(paysIt);
  if (!found) return null;
  return isSent(found.status)
    ? `This bill’s invoice has been paid from Banking already — ${ADVICE}`
    : 'A payment of this bill’s invoice is under way — finish or cancel it under “Payments…” in Banking first';
}

/** Why an earlier payment forbids paying the bill now; null when none does. */
export async function earlierPaymentRefusal(primary: number, bill: BillDetail): Promise<string | null> {
  if (bill.history.some(({ from }) => from === 'paying')) {
    await signals().syncWanted(primary);
    if (isInDoubtElsewhere(primary, bill)) return ELSEWHERE;
  }
  const earlier = paymentsOf(primary, bill);
  if (earlier.some(wasPaidDespiteCancelling)) return paidWords('bill', ADVICE);
  return paidFromBanking(earlier, bill) ?? cancelledInDoubtRefusal(earlier, 'bill', ADVICE);
}
