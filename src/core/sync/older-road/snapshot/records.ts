/** The entries of a ledger push, in the form in which they are sent. */
import type { CategoryShare, ComplianceStatus, Direction } from '#shared/bank-records';
import type { JsonRecord } from '#shared/values';

/** Stands for the title of a transaction that has no words at all. */
export const NO_DESCRIPTION = '(no description)';

export interface BankAccountEntry {
  app_wallet_id: string;
  type: 'bank' | 'credit_card';
  /** Null for a wallet that the bank no longer lists: it may be of a bank that the company left. */
  bank_name: string | null;
  account_name: string;
  currency_code: string;
  opening_balance: number;
  bank_balance: number;
  balance_as_of: string | null;
  balance_source: 'bank' | 'computed';
  qzid: string | null;
}

export interface ComplianceFacts {
  compliance_status: ComplianceStatus | null;
  /** The roles of the missing documents, joined by commas. */
  compliance_missing: string | null;
  own_funds: 0 | 1;
}

export interface TransactionEntry extends ComplianceFacts {
  external_ref: string;
  qzid: string | null;
  app_wallet_id: string;
  /** Without its sign. */
  amount: number;
  /** The account's, which may not be the transaction's. */
  currency: string;
  type: 'Cr' | 'Dr';
  direction: Direction;
  transaction_date: string | null;
  title: string;
  memo: string | null;
  partner_name: string | null;
  reference: string | null;
  category: string | null;
  category_split: CategoryShare[] | null;
  bank_balance: number | null;
  reconciled: boolean;
  expense_external_ref: string | null;
  relation: 'expense' | 'bank';
  related_to: string | null;
  /** The bank's own row. Null lets the service keep the one it has. */
  payload: JsonRecord | null;
}

export interface ExpenseEntry {
  external_ref: string;
  invoice_id: number;
  linked_transfer_id: string;
  item_name: string;
  price: number | null;
  currency_code: string;
  purchase_date: string | null;
  purchase_from: string | null;
  description: string | null;
  document_type: string;
  invoice_number: string | null;
  vat_amount: number | null;
  vat_rate: number | null;
  vat_scheme: string;
  subtotal: number | null;
  claimable_vat: number | null;
  claimable_eligible_vat: number | null;
  claimable_currency: string | null;
  vat_claim_status: string | null;
  vat_claim_flags: string[] | null;
  fiscal_valid: boolean | null;
  capability_url: string | null;
  ocr_confidence: number | null;
  source: string;
  linked_by: string | null;
}

export interface DocumentEntry {
  external_ref: string;
  /** That of its first link, as a hint for display. */
  role: string;
  capability_url: string | null;
  mime: string | null;
  name: string | null;
  sha256: string | null;
  qzid: string | null;
  doc_number: string | null;
  doc_date: string | null;
  total: number | null;
  currency_code: string | null;
  vendor_name: string | null;
  source: string;
  ocr_confidence: number | null;
}

export interface TxnDocumentEntry {
  external_ref: string;
  transaction_external_ref: string;
  document_external_ref: string;
  role: string;
  /** Null when the link takes the whole document. */
  allocated_amount: number | null;
  currency_code: string | null;
}

export interface ReconcileSnapshot {
  bankAccounts: BankAccountEntry[];
  transactions: TransactionEntry[];
  expenses: ExpenseEntry[];
  documents: DocumentEntry[];
  txnDocuments: TxnDocumentEntry[];
  /** How many accounts had their balance summed from their transactions, because the bank gave none. */
  fallbackAccounts: number;
}
