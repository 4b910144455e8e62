import type { BankTransaction } from '#shared/bank-records';
import type { VatScope, VatType } from '#shared/vat-words';
import type { Citation } from '../law/citations';

export type TxnFacts = Partial<
  Pick<
    BankTransaction,
    | 'narrative'
    | 'reference'
    | 'typeLabel'
    | 'partnerName'
    | 'merchant'
    | 'partnerAccount'
    | 'feeName'
    | 'type'
    | 'sameProfile'
  >
>;

export interface LinkedVatDocument {
  type: string;
  issuedByCompany: boolean;
  /** The label of the group company that issued it. */
  issuedByGroup: string | null;
}

interface BankRow {
  /** The bank of the row, not the company's primary one. */
  mcId: number;
  transferId: string;
  date: string;
  amount: number;
  currency: string | null;
  direction: 'in' | 'out' | 'neutral' | null;
}

export interface TxnVatInput extends BankRow {
  category: string | null;
  categorySource: string | null;
  compliance: { status: string; rule: string | null; source: string | null } | null;
  txn: TxnFacts;
  documents: LinkedVatDocument[];
  payroll: 'payslip' | 'settlement' | null;
  pair: 'own-bank' | 'inter-company' | null;
  counterpartyIsEmployee: boolean;
  override: { type: VatType; reason: string | null; by: string | null } | null;
}

/** What a bank row is for VAT, and why. It is worked out afresh each time and never stored. */
export interface TxnVatReading extends BankRow {
  counterparty: string | null;
  narrative: string | null;
  type: VatType;
  scope: VatScope;
  confidence: 'certain' | 'strong' | 'probable';
  source:
    | 'override'
    | 'structural'
    | 'payroll'
    | 'document'
    | 'own-funds-list'
    | 'group'
    | 'words'
    | 'category'
    | 'fallback';
  /** Completes "Needs …". */
  evidenceNeeded: string | null;
  documented: boolean;
  reason: string;
  cite: Citation | null;
  signals: string[];
}

export interface TxnVatClassification extends TxnVatReading {
  /** The row's transfer id on the network, which is the same on every device. */
  ref: string;
}
