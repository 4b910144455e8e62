/** What a statement or an official document is made from, and what comes out. Amounts are in major units. */
import type { LinkRole } from '#core/documents/rows';
import type { TransactionLinkRow } from '#core/documents/transaction-links';
import type { Delegation, StatementSigner } from '#core/identity/statement-keys';
import type { IssuerDetails } from '#core/identity/statement-keys/issuer';
import type { PeriodVatReport } from '#core/vat/summary';
import type { VatReport } from '#core/vat/summary/compute';
import type { BankTransaction, ComplianceStatus } from '#shared/bank-records';
import type { Contract, Payslip, Provider, Settlement } from '#shared/payroll/records';
import type { CategoryAmount } from '#shared/spending';
import type { PrintedTaxPack } from './tax-pack/records';
import type { VatReturnWorksheet } from './vat-return';

export type StatementFormat = 'pdf' | 'csv' | 'xlsx';

export type DocType =
  | 'bank'
  | 'company_statement'
  | 'vat'
  | 'vat_return'
  | 'account_certificate'
  | 'account_card'
  | 'payment_confirmation'
  | 'payslip'
  | 'payroll_settlement'
  | 'tax_pack';

export interface StatementTransaction extends BankTransaction {
  category?: string | null;
  categorySource?: string | null;
  /** In a company statement, the managed client that the row belongs to and that bank's name. */
  bankMc?: number;
  ownBankName?: string;
}

export interface AccountHolder {
  name: string;
  companyName?: string | null;
  /** Its lines are separated by line breaks. */
  address?: string | null;
  registrationNumber?: string | null;
  vatNumber?: string | null;
  customerId?: string | number | null;
  tolvikUid?: string | null;
  email?: string | null;
}

export interface StatementAccount {
  number: string;
  name: string;
  currency: string;
  balance: number | null;
  master?: boolean;
  /** In a company statement, which of the company's banks holds it. */
  bank?: string | null;
  iban?: string | null;
  bic?: string | null;
  /** The bank that a payer names. */
  bankName?: string | null;
  bankAddress?: string | null;
  bankCountry?: string | null;
  intermediaryBic?: string | null;
  beneficiaryName?: string | null;
  fundingHint?: string | null;
}

export interface CashBookMove {
  id: string;
  date: string;
  kind: string;
  what: string;
  category?: string | null;
  /** Only a posted move counts. */
  state: 'posted' | 'void' | 'pending';
  /** Negative for money out. */
  amount: number;
  balanceAfter?: number | null;
  voidReason?: string | null;
  /** The program id of the kept receipt. */
  doc?: string | null;
  rate?: number | null;
  detail?: string | null;
}

export interface CashBookSection {
  /** The box's id, which is never printed. */
  box: string;
  boxName: string;
  book: string;
  currency: string;
  /** The balance at the start of the period. */
  opening: number;
  /** The balance with which the box itself was opened. */
  boxOpening: number;
  boxOpenedAt: string | null;
  /** How many posted entries lie before the period. */
  movesBefore: number;
  closing: number;
  /** Every entry of the period, oldest first. */
  moves: CashBookMove[];
}

/** A payslip, with what its contract and its rule pack's verification add to the page. */
export interface PrintedPayslip
  extends Payslip,
    Pick<Contract, 'employerName' | 'employeeAddress' | 'employeeIban' | 'role'> {
  verifiedBy: string | null;
  verifiedAt: string | null;
}

export interface PrintedSettlement extends Settlement {
  provider: Provider;
  payslips: Payslip[];
  employerName: string | null;
}

export interface StatementRequest {
  /** For a company statement, the company's primary one. */
  managedClientId: number;
  /** Only bank, company and cash book statements honour it: every other document is a page. */
  format: StatementFormat;
  /** A bank statement when absent; with `cashBook`, a cash book statement. */
  docType?: DocType | null;
  /** For a cash book, its posted entries. */
  transactions: readonly StatementTransaction[];
  from: string;
  to: string;
  rangeLabel: string;
  clientLabel?: string | null;
  walletLabel?: string | null;
  /** Stands above the document number in place of the usual words. */
  title?: string | null;
  /** The one bank that the rows are in. */
  bankName?: string | null;
  accountHolder?: AccountHolder | null;
  accounts?: readonly StatementAccount[] | null;
  /** The last day of a past period, at whose end the balances then stand. They are as at the issue date otherwise. */
  balancesAt?: string;
  /** How far the banks' data reach, where the document speaks of later: a day, or a time. */
  dataUntil?: string;
  /** Banks that the company had left before the period. Their balances are those of their own last answer. */
  leftBanks?: readonly { name: string; dataUntil: string }[];
  /** A company statement's banks, in order. */
  banks?: readonly string[] | null;
  cashBook?: CashBookSection | null;
  vatReturnCountry?: string | null;
  payslip?: PrintedPayslip | null;
  settlement?: PrintedSettlement | null;
  taxPack?: PrintedTaxPack | null;
}

export type StatementLink = Pick<TransactionLinkRow, 'link_type' | 'display_name' | 'crm_invoice_number'>;

/** A document that supports a payment. */
export interface StatementDoc {
  invoiceId: number;
  role: LinkRole;
  vendorName: string | null;
  docNumber: string | null;
  docDate: string | null;
  total: number | null;
  currency: string | null;
  /** Only once the upload has succeeded. */
  capabilityUrl: string | null;
  /** The part of the document that this payment settles. */
  allocatedAmount: number | null;
}

/** What is gathered for one request. Its maps are keyed by `txnRef`. */
export interface StatementData {
  /** By link type, newest first. */
  linksByTransfer: ReadonlyMap<string, readonly StatementLink[]>;
  capabilityUrlByTransfer: ReadonlyMap<string, string>;
  /** In role order, and within a role oldest first. */
  docsByTransfer: ReadonlyMap<string, readonly StatementDoc[]>;
  complianceByTransfer: ReadonlyMap<string, ComplianceStatus>;
  /** The payments whose documents share them out over several categories, the largest part first. */
  partsByTransfer?: ReadonlyMap<string, readonly CategoryAmount[]>;
  /** A cash book's receipts have nothing self-assessed. */
  vat: (VatReport & Partial<PeriodVatReport>) | null;
  vatReturn: VatReturnWorksheet | null;
  issuer: IssuerDetails;
  /** An SVG picture; empty for none. */
  logoB64: string;
  /** As printed: "21/12/2025, 19:16:03". */
  issuedAt: string;
  refClientId: number;
  /** In a company statement, both sides of each move between the company's own banks. */
  ownTransfers?: readonly string[];
  /** What counts of the payments that came back, and of the rows by which they did. */
  returned?: ReadonlyMap<string, number>;
  /** Reading its `kid` may fail, which leaves the document unsigned. */
  signer: StatementSigner | null;
  /** Null when this installation's own key signs. */
  delegation: Delegation | null;
  /** UTC, to the second. */
  signedAt: string;
  /** Why the document goes out without the service's certificate. For the person; never printed. */
  notCertified?: string;
}

export interface StatementRow {
  txn: StatementTransaction;
  links: readonly StatementLink[];
  invoiceNumber: string | null;
  attachments: string;
  capabilityUrl: string | null;
  docs: readonly StatementDoc[];
  /** Its amount by category. */
  parts: readonly CategoryAmount[];
  /** A movement between the holder's own accounts. */
  internal: boolean;
  /** What the banks kept of a payment that came back, which alone is money spent. Null for any other row. */
  kept: number | null;
  compliance: ComplianceStatus | null;
}

export interface StatementMeta {
  issuer: IssuerDetails;
  /** The document number. */
  ref: string;
  /** The fingerprint: SHA-256 in hexadecimal. */
  hash: string;
  issuedAt: string;
}

/** `keyId`, `payload` and `signature` are empty when it is not signed. */
export interface VerifyLink {
  url: string;
  signed: boolean;
  keyId: string;
  /** The exact JSON text that was signed. */
  payload: string;
  signature: string;
}

/** `payload` and `sig` are null when it is not signed. */
interface Sealed {
  ref: string;
  hash: string;
  payload: string | null;
  sig: string | null;
}

export interface PageArtifact extends Sealed {
  kind: 'pdf-html';
  html: string;
  footerHtml: string;
  verifyUrl: string;
}

export type StatementArtifact =
  PageArtifact | (Sealed & { kind: 'csv'; text: string }) | (Sealed & { kind: 'xlsx'; bytes: Uint8Array });
