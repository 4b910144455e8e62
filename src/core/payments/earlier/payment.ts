/** A payment that was made before or is under way, in the form in which people are told of it. */
import { isUnfunded } from '#shared/bank-records';
import { isSent } from '#shared/payment-states';
import { isoUtc } from '#shared/stamps';
import { declinedAt } from '../approval/decisions';
import { payingBankName } from '../intents';
import { isUnfounded } from '../payers';
import { mayBeAtBank, type PaymentRow } from '../records';
import type { BankIds, LedgerPayment } from './ledger';

export interface EarlierPayment {
  /** It changes with the payment's standing, so that people who were told of it before are told again. */
  id: string;
  /**
   * "asked" waits for the owner, who has said no to what was "declined"; "unsure" was cancelled, and may have been made all
   * the same; "unheard" was begun on another device, from which nothing has come since, or by the word of people who may
   * not pay; "requested" is what these ask of the owner; "kept" is what the payee owes us and may have set off.
   */
  standing: 'paid' | 'open' | 'asked' | 'declined' | 'unsure' | 'unheard' | 'requested' | 'kept';
  amount: number;
  currency: string;
  /** It is a credit note of the payee's, and no payment. */
  isCredit?: boolean;
  /** When this app began it, in ISO form. Missing for what was paid by hand. */
  begunAt?: string | null;
  /** "YYYY-MM-DD" */
  day: string | null;
  /** Such as "from Revolut Business". */
  how: string | null;
  /** Who got it, where that is another than is paid now. */
  to?: string | null;
  /** What was written on it, by which a person knows what it was for. */
  words?: string | null;
  /** Only for a payment that is ready to be sent. Of two, each device picks the same one as the first by this. */
  readySince?: string;
  /** Nothing but its likeness says that it is for the same thing. People are told of it, and may pay all the same. */
  isMerelyAlike?: boolean;
  /** It was paid on a pro forma, of which no invoice has come that accounts for it. */
  isDeposit?: boolean;
  /** Nothing but the payee speaks for it, not even the sum. Only whoever pays is asked about it, and nobody who approves. */
  sharesOnlyPayee?: boolean;
  /** The ids by which its bank knows a payment of which only the log tells. */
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

/** Wise lists a transfer before anybody has put money into it. That may still happen at any moment. */
export function ofLedger({ mcId, key, amount, currency, day, txn }: LedgerPayment): EarlierPayment {
  const standing = isUnfunded(txn.state) ? 'unheard' : 'paid';
  return { id: `transaction ${mcId} ${key} ${standing}`, standing, amount, currency, day, how: fromBank(mcId) };
}
