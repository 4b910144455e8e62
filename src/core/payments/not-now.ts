import { whyPayLater } from '#core/bank/portal/payments';
import { paymentLimitRefusal } from '#core/ledger/company-rules';
import type { PaymentDraft } from '#shared/payment-draft';
import { isOneOf } from '#shared/values';
import { problemIn } from './drafts';
import { paymentRowOfKey } from './intents';
import type { PaymentResume } from './records';

/**
 * Why the payment can't be made now: its draft, its account, the company's limit or the hour's requests. To Pay and the payment sheet
 * ask this before a person confirms anything, and each attempt to send it asks again. It costs no request.
 */
export async function whyNotNow(
  mcId: number,
  draft: PaymentDraft,
  { idempotencyKey, verificationToken }: PaymentResume = {},
): Promise<string | null> {
  const status = idempotencyKey ? paymentRowOfKey(idempotencyKey)?.status : undefined;
  // What has ended is not made any more, and whoever sends it is told how it ended.
  if (status && !isOneOf(status, ['pending', 'awaiting_owner'])) return null;
  return (
    // Of one that has begun, only its bank says how it ends.
    (status === 'pending' ? null : problemIn(mcId, draft)) ??
    paymentLimitRefusal(mcId, draft.amount, draft.currency) ??
    // There was room for what the code takes before it was asked for.
    (verificationToken ? null : whyPayLater(mcId, draft))
  );
}
