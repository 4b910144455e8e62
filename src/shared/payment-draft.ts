export type PaymentType = 'sepa' | 'swift' | 'internal' | 'card_topup' | 'fx' | 'standing_order';

export type ScheduleFrequency = 'once' | 'weekly' | 'monthly' | 'quarterly' | 'yearly';

/** A payment as the payment sheet sends it. Which of the optional fields it needs depends on its type. */
export interface PaymentDraft {
  type: PaymentType;
  /** The paying account as the bank connection names it: an IBAN or an account number. */
  fromAccount: string;
  /** The bank's own id of that account, when the screen knows it. */
  fromAccountId?: string | number | null;
  /** In major units. */
  amount: number;
  currency: string;
  /** The text that the payee sees. */
  reference?: string | null;
  beneficiaryName?: string | null;
  beneficiaryIban?: string | null;
  beneficiaryBic?: string | null;
  beneficiaryBank?: string | null;
  beneficiaryAddress?: string | null;
  beneficiaryCity?: string | null;
  beneficiaryZip?: string | null;
  /** The recipient of an internal transfer, or the buying account of a conversion. */
  toAccount?: string | null;
  toCardId?: string | null;
  sellCurrency?: string | null;
  buyCurrency?: string | null;
  quoteId?: string | null;
  rate?: number | null;
  scheduleFrequency?: ScheduleFrequency | null;
  scheduleStart?: string | null;
  scheduleEnd?: string | null;
  /** The document that the payment pays. */
  sourceInvoiceId?: number | null;
  /** The bill that it pays, when the service has not ordered it. */
  billId?: string | null;
  /** A file to hand to the bank as the supporting document. */
  documentPath?: string | null;
  payslipId?: number | null;
  settlementId?: number | null;
}

interface PayingBank {
  state: string;
  paymentTypes: readonly PaymentType[];
}

/** Whether a company's bank can pay at all, though perhaps only after a sign-in, or from another computer. */
export function sendsPayments({ state, paymentTypes }: PayingBank): boolean {
  return state !== 'disconnected' && paymentTypes.length > 0;
}
