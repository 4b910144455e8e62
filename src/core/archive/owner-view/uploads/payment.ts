/** An upload can name the payment that its document belongs to. */
import { log } from '#core/base/log';
import { linkDocument } from '#core/documents/links';
import { documentRow } from '#core/documents/rows';
import { nameSourceDocument, paymentRow, paymentRowOfKey } from '#core/payments/intents';
import type { PaymentRow } from '#core/payments/records';
import { holderOf } from '#core/sharing/records/state';
import { scopeIds } from '#core/store/companies';
import { errorText } from '#shared/errors';
import { isUuid, type JsonRecord, trimmedOrNull } from '#shared/values';

const LONGEST_PAYMENT_KEY = 80;

export interface PaymentHints {
  paymentRecordId: string | null;
  /** The payment's idempotency key. */
  paymentKey: string | null;
}

export function hintsOf(body: JsonRecord): PaymentHints {
  const recordId = trimmedOrNull(body.payment_record_id)?.replace(/^qz:pay:/, '');
  const key = trimmedOrNull(body.payment_key);
  return {
    paymentRecordId: isUuid(recordId) ? recordId.toLowerCase() : null,
    paymentKey: key && key.length <= LONGEST_PAYMENT_KEY ? key : null,
  };
}

/** Only among the company's own: the hints come from outside, and this Mac holds other companies' payments too. */
function paymentRowFor(mcId: number, { paymentRecordId, paymentKey }: PaymentHints): PaymentRow | null {
  const held = paymentRecordId ? holderOf(paymentRecordId) : null;
  const named = [
    held?.kind === 'payment' ? paymentRow(Number(held.local_id)) : null,
    paymentKey ? paymentRowOfKey(paymentKey) : null,
  ];
  return named.find((payment) => payment && scopeIds(mcId).includes(payment.managed_client_id)) ?? null;
}

/** "named": the payment has the document as its source. "linked": so has its bank transfer. */
export function linkFiledUpload(documentId: number, hints: PaymentHints): 'none' | 'named' | 'linked' {
  const document = documentRow(documentId);
  const payment = document && paymentRowFor(document.managed_client_id, hints);
  if (!payment || (payment.source_invoice_id ?? documentId) !== documentId) return 'none';
  nameSourceDocument(payment.id, documentId);
  if (!payment.bank_transfer_id) return 'named';
  try {
    const { ok } = linkDocument(documentId, payment.bank_transfer_id, { by: 'auto', txnMc: payment.managed_client_id });
    return ok ? 'linked' : 'named';
  } catch (error) {
    log.warn(`[bills] the filed document ${documentId} could not be linked to its payment: ${errorText(error, 100)}`);
    return 'named';
  }
}
