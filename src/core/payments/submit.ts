/** Hands a recorded payment to its bank, and keeps what the bank said. */

import { recordAccessEvent } from '#core/bank/access-events';
import { isPortalBank } from '#core/bank/capabilities';
import { bankErrorText, hasBankCode, isDefiniteRejection, WebbankError, wasHeldBack } from '#core/bank/errors';
import type { PaymentOrder, PaymentSubmitResult } from '#core/bank/records';
import { submitPayment } from '#core/bank/router';
import { bringToDisk } from '#core/store/on-disk';
import { maskIban } from '#shared/iban';
import type { PaymentDraft } from '#shared/payment-draft';
import { isSent } from '#shared/payment-states';
import {
  getOutgoing,
  markAwaitingBank,
  markCreated,
  markExecuted,
  markFailed,
  markInDoubt,
  noteBankState,
} from './intents';
import { linkDocumentOnce } from './link-document';
import type { OutgoingPayment, PaymentOutcome } from './records';

/**
 * "new" was recorded for this attempt, so it carries no approval or bill that failing would lose. "released" goes out for the
 * first time on the owner's word. With "retry", an earlier attempt may have reached the bank.
 */
export type AttemptKind = 'new' | 'released' | 'retry';

interface Attempt extends Pick<PaymentOrder, 'askedAt'> {
  kind: AttemptKind;
  /** As it stood before this attempt. */
  intent: OutgoingPayment;
  draft: PaymentDraft;
  verificationToken: string | null;
}

export async function submitIntent(attempt: Attempt): Promise<PaymentOutcome> {
  const { intent, draft, verificationToken } = attempt;
  let transferId = intent.bankTransferId;
  // Should the app stop now, the payment must not look like one of which the bank never heard.
  markInDoubt(intent.id, 'The bank has not answered.');
  await bringToDisk();
  try {
    const result = await submitPayment(intent.managedClientId, {
      draft,
      idempotencyKey: intent.idempotencyKey,
      verificationToken,
      existingTransferId: intent.bankTransferId,
      inDoubtSince: intent.error === null ? null : intent.createdAt,
      askedAt: attempt.askedAt,
    });
    transferId = result.bankTransferId ?? transferId;
    return keepAnswer(attempt, result, transferId);
  } catch (error) {
    return keepFailure(attempt, error, (error instanceof WebbankError && error.bankTransferId) || transferId);
  }
}

export function awaitingBankOutcome(paymentId: number, where: string): PaymentOutcome {
  const detail = /^Wise\b/.test(where)
    ? 'Prepared in Wise — the owner pays it there.'
    : `Prepared in ${where} — send and approve it there.`;
  return { status: 'awaiting_bank', paymentId, where, detail };
}

function keepAnswer(attempt: Attempt, result: PaymentSubmitResult, transferId: string | null): PaymentOutcome {
  const { id: paymentId, idempotencyKey } = attempt.intent;
  const { executed, challenge, awaitingBank, onItsWay, documentAttached = null, documentError = null } = result;
  if (!executed && challenge) {
    markInDoubt(paymentId, null);
    keepTransfer(attempt, transferId);
    return { status: 'needs_verification', paymentId, idempotencyKey, challenge, documentAttached, documentError };
  }
  if (awaitingBank) {
    markAwaitingBank(paymentId, awaitingBank.ref, awaitingBank.state);
    recordAccess(attempt, 'awaiting_bank');
    return awaitingBankOutcome(paymentId, awaitingBank.where);
  }
  if (onItsWay) {
    markInDoubt(paymentId, null);
    keepTransfer(attempt, transferId);
    noteBankState(paymentId, onItsWay.state);
    recordAccess(attempt, 'awaiting_bank');
    return { status: 'on_its_way', paymentId, where: onItsWay.where };
  }
  if (!executed) throw new Error('The bank did not say whether it took the payment.');

  markExecuted(paymentId, transferId);
  linkDocumentOnce(attempt.intent, transferId, attempt.draft);
  recordAccess(attempt, 'executed');
  const payment = getOutgoing(paymentId);
  return payment
    ? { status: 'executed', payment }
    : { status: 'failed', error: 'Payment record vanished after execution', paymentId };
}

/** The refusal is about the session or the set-up: the bank did not look at the payment. */
function isRefusedAtTheDoor(error: unknown): boolean {
  const isUnauthorised = error instanceof WebbankError && [401, 403, 407].includes(error.status);
  return isUnauthorised || hasBankCode(error, 'CONFIG', 'PAYMENTS_DISABLED');
}

/**
 * An API bank pays on a single request. When that one's answer was lost, a refusal of the retry may be the very result
 * of its having paid. A portal pays nothing before the transfer's id is known.
 */
function mayBePaidUnseen({ error, managedClientId }: OutgoingPayment): boolean {
  return error !== null && !isPortalBank(managedClientId);
}

/** Only a payment that certainly was not paid, by this attempt or an earlier one, may count as failed. */
function hasFailed({ intent, kind }: Attempt, error: unknown, transferId: string | null): boolean {
  if (hasBankCode(error, 'PAYMENT_DECLINED')) return true;
  // Nobody has authorised it yet, and the sheet takes a document only for a new payment.
  if (intent.error === null && hasBankCode(error, 'DOCUMENT_REQUIRED')) return true;
  if (transferId || mayBePaidUnseen(intent) || (kind === 'retry' && isRefusedAtTheDoor(error))) return false;
  return isDefiniteRejection(error);
}

function keepFailure(attempt: Attempt, cause: unknown, transferId: string | null): PaymentOutcome {
  const { id: paymentId, idempotencyKey } = attempt.intent;
  const error = bankErrorText(cause);
  // Another device may have finished it meanwhile, and "failed" would invite paying it anew.
  const payment = getOutgoing(paymentId);
  if (payment && isSent(payment.status)) return { status: 'executed', payment };
  const wasStopped = wasHeldBack(cause) || isRefusedAtTheDoor(cause);
  if (wasStopped && !transferId && attempt.intent.error === null) return keepUnsent(attempt, error);
  if (hasFailed(attempt, cause, transferId)) {
    markFailed(paymentId, error);
    return { status: 'failed', error, paymentId };
  }
  keepTransfer(attempt, transferId);
  // What is in doubt since an earlier attempt may be the very reason for which the bank refuses this one.
  const isUnpaid = attempt.intent.error === null && cause instanceof WebbankError && cause.isUnpaid;
  markInDoubt(paymentId, isUnpaid ? null : error);
  return { status: isUnpaid ? 'not_paid' : 'indeterminate', paymentId, idempotencyKey, error };
}

/**
 * Our own request budget refused, or the bank's session had ended, before the bank heard of the payment. One recorded
 * earlier stays ready to be sent.
 */
function keepUnsent({ intent, kind }: Attempt, reason: string): PaymentOutcome {
  const error = `The payment was not sent. ${reason}`;
  if (kind === 'new') {
    markFailed(intent.id, error);
    return { status: 'failed', error, paymentId: intent.id };
  }
  markInDoubt(intent.id, null);
  return { status: 'invalid', problems: [error] };
}

function keepTransfer(attempt: Attempt, transferId: string | null): void {
  if (!transferId) return;
  markCreated(attempt.intent.id, transferId);
  linkDocumentOnce(attempt.intent, transferId, attempt.draft);
}

function recordAccess({ intent, draft }: Attempt, status: 'awaiting_bank' | 'executed'): void {
  const { type, amount, currency } = draft;
  const beneficiary = maskIban(draft.beneficiaryIban);
  recordAccessEvent(intent.managedClientId, 'bank.payment', { status, type, amount, currency, beneficiary });
}
