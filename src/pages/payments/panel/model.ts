import type { ApprovalItem } from '#core/payments/approval';
import type { ListedPayment } from '#core/payments/records';
import type { ChipWords } from '#pages/kit/chip';
import { type AppPayStatus, isSent } from '#shared/payment-states';
import { capitalize, joinPresent } from '#shared/text';

export type Bucket = 'toDo' | 'withOwner' | 'atBank' | 'history';
export type Buckets = Record<Bucket, ListedPayment[]>;

/** What the words about cancelling read of a payment. */
export type PaymentStanding = Pick<
  ListedPayment,
  | 'id'
  | 'status'
  | 'error'
  | 'bankTransferId'
  | 'bankState'
  | 'bankName'
  | 'amount'
  | 'currency'
  | 'type'
  | 'beneficiaryName'
  | 'toAccount'
>;

export interface CancelNote {
  ok: boolean;
  note: string;
}

/** What the core can cancel. A scheduled payment is called off at its bank, not here. */
const OPEN_STATUSES: readonly AppPayStatus[] = ['draft', 'pending', 'awaiting_owner', 'awaiting_bank'];

export function isCancellable({ status }: PaymentStanding): boolean {
  return OPEN_STATUSES.includes(status);
}

/** A send was started, and this Mac does not know how it ended. */
export function maybeAtBank({ status, bankTransferId, error }: PaymentStanding): boolean {
  return status === 'pending' && Boolean(bankTransferId || error);
}

/** The bank has taken it and is still making it. */
export function isOnItsWay({ status, bankTransferId, bankState, error }: PaymentStanding): boolean {
  return status === 'pending' && Boolean(bankTransferId && bankState && !error);
}

/** Asked of the owner and not yet taken to the bank, also when a first attempt to send it never left this Mac. */
export function isShownAsAsked(payment: PaymentStanding): boolean {
  return payment.status === 'awaiting_owner' || (payment.status === 'pending' && !maybeAtBank(payment));
}

export function payBucket(payment: PaymentStanding, approval: ApprovalItem['state'] | null): Bucket {
  const { status } = payment;
  if (status === 'awaiting_owner' || (approval && isShownAsAsked(payment))) {
    return approval === 'approved' ? 'toDo' : 'withOwner';
  }
  if (isOnItsWay(payment)) return 'atBank';
  if (status === 'draft' || status === 'pending') return 'toDo';
  return status === 'awaiting_bank' || status === 'scheduled' ? 'atBank' : 'history';
}

export function payBuckets(
  payments: readonly ListedPayment[],
  approvals: readonly Pick<ApprovalItem, 'paymentId' | 'state'>[],
): Buckets {
  const states = new Map(approvals.map(({ paymentId, state }) => [paymentId, state]));
  const buckets: Buckets = { toDo: [], withOwner: [], atBank: [], history: [] };
  for (const payment of payments) buckets[payBucket(payment, states.get(payment.id) ?? null)].push(payment);
  return buckets;
}

/** What the owner declined stays with what they were asked, but waits for nobody's decision. */
export function withoutDeclined(
  payments: readonly ListedPayment[],
  approvals: readonly Pick<ApprovalItem, 'paymentId' | 'state'>[],
): ListedPayment[] {
  return payments.filter(
    ({ id }) => !approvals.some(({ paymentId, state }) => paymentId === id && state === 'declined'),
  );
}

/** `onlyDecides` is for an owner, who neither prepares nor sends. */
export function paymentsHeadline(
  { toDo, withOwner, atBank }: Record<Exclude<Bucket, 'history'>, readonly unknown[]>,
  onlyDecides = false,
): string {
  if (toDo.length > 0 && !onlyDecides) return `${toDo.length} to approve or send`;
  // Whoever reads this may be the owner, or the one who finishes a payment in the bank.
  const waiting = [
    withOwner.length > 0 && `${withOwner.length} asked of the owner`,
    toDo.length > 0 && `${toDo.length} to send`,
    atBank.length > 0 && `${atBank.length} at the bank`,
  ];
  return joinPresent(waiting) || 'nothing waiting';
}

export function statusWords(status: AppPayStatus, bankName: string, checking: boolean): ChipWords {
  if (checking) return { text: 'Checking with the bank', tone: 'warn' };
  const text = capitalize(status);
  switch (status) {
    case 'awaiting_bank':
      return { text: bankName ? `Waiting in ${bankName}` : 'Waiting at the bank', tone: 'warn' };
    case 'awaiting_owner':
      return { text: 'Waiting for the owner', tone: 'warn' };
    case 'executed':
    case 'posted':
      return { text, tone: 'ok' };
    case 'failed':
      return { text, tone: 'bad' };
    case 'cancelled':
      return { text, tone: 'neutral' };
    default:
      return { text, tone: 'warn' };
  }
}

export function bankWords({ bankName }: PaymentStanding): string {
  return bankName || 'the bank';
}

function payeeWords({ beneficiaryName, type, toAccount }: PaymentStanding): string {
  if (beneficiaryName) return beneficiaryName;
  if (type === 'card_topup') return 'your card';
  return toAccount ? `account ${toAccount}` : 'the payee';
}

function whereItIs(payment: PaymentStanding): string {
  const bank = bankWords(payment);
  if (payment.status === 'awaiting_bank') {
    return `Tolvik asks ${bank} to stop it. It waits there and nothing has moved yet; if ${bank} has already sent it, it cannot be stopped.`;
  }
  if (maybeAtBank(payment)) {
    return `It may already be at ${bank}: cancelling here does not stop it there. Check ${bank} before you cancel.`;
  }
  return payment.status === 'awaiting_owner'
    ? 'Nothing has reached the bank. The owner’s request is withdrawn with it.'
    : 'Nothing has reached the bank.';
}

export function cancelConfirm(payment: PaymentStanding, money: (amount: number, currency: string) => string) {
  return {
    title: 'Cancel this payment?',
    message: `${money(payment.amount, payment.currency)} to ${payeeWords(payment)}. ${whereItIs(payment)}`,
    confirmLabel: 'Cancel payment',
    cancelLabel: 'Keep it',
    danger: true,
  };
}

/** Judged by what the payment is now, not by whether the call was answered. */
export function cancelOutcome(
  before: PaymentStanding,
  after: readonly PaymentStanding[] | null,
  error: string | null,
): CancelNote {
  const found = after?.find(({ id }) => id === before.id);
  const status = found?.status;
  const notCancelled = (why: string) => ({ ok: false, note: `Not cancelled — ${why}` });
  if (status === 'cancelled') {
    const isStopped = before.status === 'awaiting_bank' && !found?.error;
    return { ok: true, note: isStopped ? `Cancelled — ${bankWords(before)} stopped it` : 'Cancelled' };
  }
  if (error) return notCancelled(error);
  if (!status) return notCancelled('the payment could not be found');
  return notCancelled(isSent(status) ? 'it is already sent' : `it is now ${status.replaceAll('_', ' ')}`);
}
