/** A payment that was made before, or is under way, as the person is told of it. */
import { isUnfunded } from '#shared/bank-records';
import { isSent } from '#shared/payment-states';
import { isoUtc } from '#shared/stamps';
import { declinedAt } from '../approval/decisions';
import { payingBankName } from '../intents';
import { isUnfounded } from '../payers';
import { mayBeAtBank, type PaymentRow } from '../records';
import type { BankIds, LedgerPayment } from './ledger';

export interface EarlierPayment {
  /** Another once the payment stands otherwise, since the person then decides on something else. */
  id: string;
  /**
   * "asked" waits for the owner, who has said no to what was "declined"; "unsure" was cancelled, and may have been made all
   * the same; "unheard" was begun on another device, from which nothing has come since, or by the word of people who may
   * not pay; "requested" is what these ask of the owner; "kept" is what the payee owes us and may have set off.
   */
  standing: 'paid' | 'open' | 'asked' | 'declined' | 'unsure' | 'unheard' | 'requested' | 'kept';
  amount: number;
  currency: string;
  /** The payee has credited it. */
  isCredit?: boolean;
  /** In ISO form, of what was paid from here. */
  begunAt?: string | null;
  /** "YYYY-MM-DD" */
  day: string | null;
  /** Such as "from Revolut Business". */
  how: string | null;
  /** Who got it, where that is another than is paid now. */
  to?: string | null;
  /** What was written on it, by which a person knows what it was for. */
  words?: string | null;
  /** Of one that is ready to be sent, as far as is known here: orders them alike on every device. */
  readySince?: string;
  /** Nothing but its likeness says that it is for the same thing, so it is told and stops nobody. */
  isMerelyAlike?: boolean;
  /** It was paid on a pro forma, of which no invoice has come that accounts for it. */
  isDeposit?: boolean;
  /** Of those, one that went to the payee without anything else that speaks for it. Only whoever pays is asked about it. */
  sharesOnlyPayee?: boolean;
  /** Of one that only the log tells of: by what its bank knows it. */
  atBank?: BankIds;
}

export const ELSEWHERE = 'from another device';

function fromBank(mcId: number): string | null {
  const name = payingBankName(mcId);
  return name && `from ${name}`;
}

function standingOf(row: PaymentRow): EarlierPayment['standing'] {
  const { status } = row;
  if (status === 'cancelled') return 'unsure';
  if (status === 'awaiting_owner') return 'asked';
  if (isSent(status)) return 'paid';
  return isUnfounded(row) ? 'unheard' : 'open';
}

export function readySinceOf({
  created_at,
  idempotency_key,
}: Pick<PaymentRow, 'created_at' | 'idempotency_key'>): string {
  return `${created_at} ${idempotency_key}`;
}

function dayOf({ executed_at, created_at }: PaymentRow): string {
  return (executed_at ?? created_at).slice(0, 10);
}

export function ofRow(row: PaymentRow): EarlierPayment {
  const { id, status, amount, currency } = row;
  const declined = declinedAt(row);
  if (declined !== null) {
    const day = declined.slice(0, 10) || null;
    return { id: `payment ${id} declined`, standing: 'declined', amount, currency, day, how: null };
  }
  const day = dayOf(row);
  const how = fromBank(row.managed_client_id);
  const standing = standingOf(row);
  const readySince = status === 'pending' && !mayBeAtBank(row) ? readySinceOf(row) : undefined;
  const begunAt = isoUtc(row.created_at);
  return { id: `payment ${id} ${status}`, standing, amount, currency, day, how, readySince, begunAt };
}

/** What waits in Wise to be paid for is in the ledger, and may be paid any moment. */
export function ofLedger({ mcId, key, amount, currency, day, txn }: LedgerPayment): EarlierPayment {
  const standing = isUnfunded(txn.state) ? 'unheard' : 'paid';
  return { id: `transaction ${mcId} ${key} ${standing}`, standing, amount, currency, day, how: fromBank(mcId) };
}
