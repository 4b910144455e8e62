/**
 * What a payment must pass before it goes to the bank.
 *
 * A payment is one row under one idempotency key, recorded before the bank hears of it. Every retry carries that key,
 * and the bank's transfer id once there is one, so that the bank never makes a second transfer.
 */

import { guardBankConnection } from '#core/bank/lease';
import { asUser } from '#core/bank/request-budget';
import { perRun } from '#core/base/lifecycle';
import { denyReason } from '#core/identity/access';
import { markDirtyLazy } from '#core/sharing/changed';
import { scopeIds } from '#core/store/companies';
import * as managed from '#core/store/managed-clients';
import { bringToDisk } from '#core/store/on-disk';
import { now } from '#shared/clock';
import { errorText } from '#shared/errors';
import type { PaymentDraft } from '#shared/payment-draft';
import type { AppPayStatus } from '#shared/payment-states';
import { isOneOf } from '#shared/values';
import { readAfterPaying } from './after-paying';
import { approvedSend, needsApproval, resumedSend } from './approval/send-checks';
import { validateDraft } from './drafts';
import { begunMeanwhile, cancelledBefore, type EarlierVerdict, paidBefore } from './earlier';
import { asBilled } from './earlier/billed';
import { endAtBank } from './earlier/cancelled';
import { declinedRefusal } from './earlier/declined';
import type { Owed } from './earlier/owed';
import {
  markFailed,
  markReleased,
  newIdempotencyKey,
  payingBankName,
  paymentRow,
  paymentRowOfKey,
  recordIntent,
} from './intents';
import { whyNotNow } from './not-now';
import {
  mayBeAtBank,
  type OutgoingPayment,
  type PaymentOutcome,
  type PaymentResume,
  type PaymentRow,
  toOutgoing,
  wasCancelledInDoubt,
} from './records';
import { type AttemptKind, awaitingBankOutcome, submitIntent } from './submit';
import { whyUnheard } from './unheard';

const BEGUN_AT_ONCE =
  'A colleague began to pay this at the same moment, so nothing was sent from here — look under “Payments…” in Banking in a few minutes, before you pay it again';

const ENDED: readonly AppPayStatus[] = ['failed', 'cancelled'];

/** The managed clients with a payment on its way. */
const paymentInFlight = perRun(() => new Set<number>());

export function isPaymentInFlight(mcId: number): boolean {
  return paymentInFlight().has(mcId);
}

function failed(error: string, paymentId: number | null = null): PaymentOutcome {
  return { status: 'failed', error, paymentId };
}

function invalid(...problems: string[]): PaymentOutcome {
  return { status: 'invalid', problems };
}

function toOutcome(verdict: EarlierVerdict): PaymentOutcome {
  return 'refusal' in verdict ? invalid(verdict.refusal) : { status: 'paid_before', ...verdict };
}

function resumedRow({ idempotencyKey }: PaymentResume): PaymentRow | null {
  return idempotencyKey ? paymentRowOfKey(idempotencyKey) : null;
}

/**
 * After "failed" the sheet drops its key, and its next press makes a new payment. A recorded payment that cannot go on
 * just now has not failed, and may even have been paid: it is answered "invalid", which keeps the key.
 */
function turnedAway(mcId: number, resume: PaymentResume, reason: string): PaymentOutcome {
  const row = resumedRow(resume);
  const isOpen = row && !ENDED.includes(row.status) && scopeIds(mcId).includes(row.managed_client_id);
  return isOpen ? invalid(reason) : failed(reason);
}

export async function executePayment(
  mcId: number,
  form: PaymentDraft,
  resume: PaymentResume = {},
): Promise<PaymentOutcome> {
  const inFlight = paymentInFlight();
  if (inFlight.has(mcId)) {
    return turnedAway(mcId, resume, 'Another payment for this client is already being processed.');
  }
  inFlight.add(mcId);
  try {
    return await asUser(async () => (await refusalOf(mcId, form, resume)) ?? (await sendOrResume(mcId, form, resume)));
  } finally {
    inFlight.delete(mcId);
  }
}

async function refusalOf(mcId: number, form: PaymentDraft, resume: PaymentResume): Promise<PaymentOutcome | null> {
  if (!managed.get(mcId)) return invalid('Unknown managed client');
  const denied = denyReason(mcId, 'payments.execute');
  if (denied) return turnedAway(mcId, resume, denied);
  const problems = validateDraft(form);
  if (problems.length > 0) return invalid(...problems);
  const lease = await guardBankConnection(mcId);
  if (!lease.ok) return turnedAway(mcId, resume, lease.message);
  const refusal = await whyNotNow(mcId, form, resume);
  if (refusal) return invalid(refusal);
  // A colleague may be paying the same from another bank, or have cancelled this, also while its code was on the way.
  const unheard = await whyUnheard(mcId);
  const status = resumedRow(resume)?.status;
  if (status && !isOneOf(status, ['pending', 'awaiting_owner'])) return null;
  if (unheard) return invalid(unheard);
  if (resume.verificationToken) return null;
  const owed = owedBy(mcId, form, resume);
  const declined = resumedRow(resume) ? null : await declinedRefusal(owed);
  if (declined) return invalid(declined);
  const verdict = await cancelledBefore(owed, resume.told);
  return verdict && toOutcome(verdict);
}

function owedBy(mcId: number, draft: PaymentDraft, { idempotencyKey }: PaymentResume): Owed {
  return asBilled({ ...draft, mcId, key: idempotencyKey });
}

async function sendOrResume(mcId: number, form: PaymentDraft, resume: PaymentResume): Promise<PaymentOutcome> {
  const row = resumedRow(resume);
  if (!row) return send(mcId, form, resume, 'new');
  // Another bank has never seen the key, and would pay again.
  if (row.managed_client_id !== mcId) {
    return turnedAway(mcId, resume, 'This payment was started at another bank — it can only be sent from there.');
  }
  if (needsApproval(row)) return sendApproved(row, form, resume);
  if (row.status !== 'pending') return storedOutcome(row);
  const resumed = resumedSend(row.id, form);
  return resumed.ok ? send(mcId, resumed.draft, resume, 'retry') : invalid(resumed.error);
}

async function sendApproved(asked: PaymentRow, form: PaymentDraft, resume: PaymentResume): Promise<PaymentOutcome> {
  const approved = await approvedSend(asked.id, form);
  // While the decisions were read, it may have been cancelled here or sent from another device.
  const row = resumedRow(resume);
  if (!row) return failed('Unknown payment');
  if (!needsApproval(row)) return sendOrResume(asked.managed_client_id, form, resume);
  if (mayBeAtBank(row)) {
    return approved.ok ? send(row.managed_client_id, approved.draft, resume, 'retry') : invalid(approved.error);
  }
  if (!approved.ok) return failed(approved.error, row.id);
  return send(row.managed_client_id, approved.draft, resume, 'released');
}

/** The answer for a payment that must not go to the bank again. */
function storedOutcome(row: PaymentRow): PaymentOutcome {
  switch (row.status) {
    case 'executed':
    case 'posted':
      return { status: 'executed', payment: toOutgoing(row) };
    case 'awaiting_bank':
      return awaitingBankOutcome(row.id, payingBankName(row.managed_client_id) ?? 'the bank');
    case 'cancelled':
      return failed(
        wasCancelledInDoubt(row)
          ? 'This payment was cancelled, but the bank may have paid it — check there before you start a new one.'
          : 'This payment was cancelled — start a new one.',
        row.id,
      );
    case 'failed':
      return failed(`This payment has failed${row.error ? ` (${row.error})` : ''} — start a new one.`, row.id);
    case 'scheduled':
      return invalid('This payment is already scheduled.');
    default:
      return invalid('This payment is still a draft on another device — it cannot be sent from here.');
  }
}

/** A colleague who cancelled the payment while the bank prepared it could not withdraw it there. */
async function unlessCancelled(paymentId: number, outcome: PaymentOutcome): Promise<PaymentOutcome> {
  const row = paymentRow(paymentId);
  if (row?.status !== 'cancelled') return outcome;
  await endAtBank(row);
  return storedOutcome(paymentRow(paymentId) ?? row);
}

/**
 * Two people may begin to pay one thing at two banks before either is in the log. So the log hears of a payment, and is
 * read once more, before the bank does. Where both see each other, neither pays.
 */
async function stoppedMeanwhile(
  { id, managedClientId: mcId, idempotencyKey }: OutgoingPayment,
  draft: PaymentDraft,
  told: PaymentResume['told'],
  kind: AttemptKind,
): Promise<PaymentOutcome | null> {
  const unheard = await whyUnheard(mcId, id);
  const row = paymentRow(id);
  if (row && row.status !== 'pending') return storedOutcome(row);
  if (unheard) {
    if (kind === 'new') markFailed(id, 'It was not sent: the log did not answer.');
    return invalid(unheard);
  }
  const verdict = begunMeanwhile(owedBy(mcId, draft, { idempotencyKey }), told);
  if (!verdict) return null;
  // One that was recorded before keeps its approval, and stays ready to be sent.
  if (kind !== 'new') return toOutcome(verdict);
  markFailed(id, 'It was not sent: a colleague was paying the same.');
  return 'refusal' in verdict ? invalid(BEGUN_AT_ONCE) : toOutcome(verdict);
}

/** Everything that goes to a bank passes here, and nothing waits between the look at earlier payments and the record. */
async function send(
  mcId: number,
  draft: PaymentDraft,
  resume: PaymentResume,
  kind: AttemptKind,
): Promise<PaymentOutcome> {
  const { idempotencyKey, verificationToken = null, told } = resume;
  const verdict = paidBefore(owedBy(mcId, draft, resume), told);
  if (verdict) return toOutcome(verdict);
  let intent: OutgoingPayment;
  try {
    const released = kind === 'released' && resumedRow(resume);
    if (released) markReleased(released.id);
    intent = recordIntent(mcId, draft, idempotencyKey || newIdempotencyKey());
  } catch (error) {
    markDirtyLazy(mcId, 'payments');
    return failed(errorText(error));
  }
  try {
    const askedAt = now();
    const stopped = await stoppedMeanwhile(intent, draft, told, kind);
    if (stopped) return stopped;
    const outcome = await submitIntent({ kind, intent, draft, verificationToken, askedAt });
    await bringToDisk();
    if (isOneOf(outcome.status, ['executed', 'on_its_way'])) readAfterPaying(mcId);
    return outcome.status === 'awaiting_bank' ? await unlessCancelled(intent.id, outcome) : outcome;
  } catch (error) {
    // What the bank said could not be stored. Without its key, the next press would pay a second time.
    const { id: paymentId, idempotencyKey: key } = intent;
    return { status: 'indeterminate', paymentId, idempotencyKey: key, error: errorText(error) };
  } finally {
    markDirtyLazy(mcId, 'payments');
  }
}
