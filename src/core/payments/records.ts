/** An outgoing payment as it is stored, and as the pages see it. Amounts are in major units. */
import type { BankChallenge } from '#core/bank/records';
import { isVoidState } from '#shared/bank-records';
import type { PaymentType, ScheduleFrequency } from '#shared/payment-draft';
import type { AppPayStatus } from '#shared/payment-states';

export interface PaymentRow {
  id: number;
  managed_client_id: number;
  source_invoice_id: number | null;
  payment_type: PaymentType;
  from_account: string;
  beneficiary_name: string | null;
  beneficiary_iban: string | null;
  beneficiary_bic: string | null;
  beneficiary_bank: string | null;
  to_account: string | null;
  to_card_id: string | null;
  amount: number;
  currency: string;
  reference: string | null;
  idempotency_key: string;
  status: AppPayStatus;
  bank_transfer_id: string | null;
  error: string | null;
  created_at: string;
  executed_at: string | null;
  sell_currency: string | null;
  buy_currency: string | null;
  quote_id: string | null;
  rate: number | null;
  schedule_frequency: ScheduleFrequency | null;
  schedule_start: string | null;
  schedule_end: string | null;
  document_path: string | null;
  /** Null unless the owner was asked. */
  approval_request_json: string | null;
  /** The owner's decisions as last read from the network service. */
  approval_json: string | null;
  /** The bank's own id of the payment while it waits there. */
  bank_ref: string | null;
  bank_state: string | null;
  bank_checked_at: string | null;
  /** The bill that it pays. */
  bill_id: string | null;
  /** The bank's transfer, when the bank named it to this Mac. */
  own_transfer_id: string | null;
  /** The payee's address, on the Mac where it was typed. A bank that is asked again takes only the very same payment. */
  beneficiary_address: string | null;
  beneficiary_city: string | null;
  beneficiary_zip: string | null;
}

export function toOutgoing(row: PaymentRow) {
  return {
    id: row.id,
    managedClientId: row.managed_client_id,
    type: row.payment_type,
    fromAccount: row.from_account,
    amount: row.amount,
    currency: row.currency,
    reference: row.reference,
    beneficiaryName: row.beneficiary_name,
    beneficiaryIban: row.beneficiary_iban,
    beneficiaryBic: row.beneficiary_bic,
    beneficiaryBank: row.beneficiary_bank,
    beneficiaryAddress: row.beneficiary_address,
    beneficiaryCity: row.beneficiary_city,
    beneficiaryZip: row.beneficiary_zip,
    toAccount: row.to_account,
    toCardId: row.to_card_id,
    sellCurrency: row.sell_currency,
    buyCurrency: row.buy_currency,
    quoteId: row.quote_id,
    rate: row.rate,
    scheduleFrequency: row.schedule_frequency,
    scheduleStart: row.schedule_start,
    scheduleEnd: row.schedule_end,
    sourceInvoiceId: row.source_invoice_id,
    documentPath: row.document_path,
    status: row.status,
    idempotencyKey: row.idempotency_key,
    bankTransferId: row.bank_transfer_id,
    bankState: row.bank_state,
    error: row.error,
    createdAt: row.created_at,
    executedAt: row.executed_at,
  };
}

/** Its bank gave the money back, perhaps before the payment had arrived and so counted as paid. */
export function wasReturned({ status, executed_at, bank_state }: PaymentRow): boolean {
  return status === 'failed' && (executed_at !== null || isVoidState(bank_state));
}

/** A retry then asks the bank what became of it, and is no second payment. */
export function mayBeAtBank({
  error,
  bank_transfer_id,
  bank_ref,
}: Pick<PaymentRow, 'error' | 'bank_transfer_id' | 'bank_ref'>): boolean {
  return (error ?? bank_transfer_id ?? bank_ref) !== null;
}

export function wasCancelledInDoubt({ status, error, bank_transfer_id }: PaymentRow): boolean {
  return status === 'cancelled' && (error ?? bank_transfer_id) !== null;
}

/** It is also a `PaymentDraft`: the one with which the payment is resumed. */
export type OutgoingPayment = ReturnType<typeof toOutgoing>;

export interface ListedPayment extends OutgoingPayment {
  /** Empty when the bank connection is gone. */
  bankName: string;
  /** What keeps it from being sent although it is ready: another that pays the same. */
  rival?: string | null;
  /** Which account payroll has for its payee, where that is another. */
  otherAccount?: string | null;
}

/** What the page sends to continue a payment. */
export interface PaymentResume {
  idempotencyKey?: string | null;
  /** What confirming the bank's one-time code answered. */
  verificationToken?: string | null;
  /** The earlier payments of which the person knows, and pays all the same. */
  told?: readonly string[];
}

/** A second payment can be meant: a rest, or money sent again on purpose. The person decides, and sends `told` back. */
export interface PaidBefore {
  /** What was paid and when, and what is still owed. */
  earlier: string;
  /** Nothing but their likeness says that these were for it. */
  isMerelyAlike: boolean;
  /** The sum that is still owed. */
  rest: number;
  /** Whether what may have been for it comes to all of it. */
  mayBeWhole: boolean;
  /** Whether that comes to less. Of several payments, each may be the one. */
  mayBePart: boolean;
  /** What would then be left; 0 where only the person can tell. */
  mayBeLeft: number;
  told: string[];
}

export type PaymentOutcome =
  | { status: 'failed'; error: string; paymentId: number | null }
  | { status: 'invalid'; problems: string[] }
  | ({ status: 'paid_before' } & PaidBefore)
  | {
      status: 'needs_verification';
      paymentId: number;
      idempotencyKey: string;
      challenge: BankChallenge;
      documentAttached: boolean | null;
      documentError: string | null;
    }
  | { status: 'awaiting_bank'; paymentId: number; where: string; detail: string }
  /** The bank is making it, and has not said yet that it is made. */
  | { status: 'on_its_way'; paymentId: number; where: string }
  | { status: 'executed'; payment: OutgoingPayment }
  /** With "not_paid" the bank has the transfer and certainly did not make it. With "indeterminate" it may have. */
  | { status: 'not_paid' | 'indeterminate'; paymentId: number; idempotencyKey: string; error: string };

export interface Refused {
  ok: false;
  error: string;
}

export function refused(error: string): Refused {
  return { ok: false, error };
}
