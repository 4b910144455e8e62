/** A company's taxes of one period, jurisdiction by jurisdiction. Amounts are in major units. */
import type { VatInvoiceVerdict } from '#core/documents/links/verdict';
import type { LinkRole } from '#core/documents/rows';
import type { VatBucket, VatRow } from '#core/vat/summary/compute';
import type { ComplianceStatus, Direction } from '#shared/bank-records';
import type { ISSUE_LABEL } from '../print/vocabulary';
import type { VatReturnWorksheet } from '../vat-return';

export type IssueCode = keyof typeof ISSUE_LABEL;

/** Sales or purchases. `taxable` and `tax` add up over all currencies; `byRate` keeps them apart. */
export interface TaxPackVatSide {
  taxable: number;
  tax: number;
  /** Documents. */
  count: number;
  byRate: VatBucket[];
}

/** A jurisdiction's VAT in one currency. */
export interface VatPosition {
  currency: string;
  /** With what is self-assessed. */
  output: number;
  /** Owed on purchases under reverse charge, whose deduction is in `claimable`. */
  selfAssessed?: number;
  input: number;
  claimable: number;
  claimablePending: number;
}

/** The sums over all currencies are what is sealed. A reader is shown `positions`. */
export interface TaxPackVat {
  output: TaxPackVatSide;
  input: TaxPackVatSide;
  claimable: number;
  /** Input VAT that waits for the fiscal check. */
  claimablePending: number;
  currencies: string[];
  positions: VatPosition[];
}

export interface RegisterEntry
  extends Pick<
    VatRow,
    | 'bucket'
    | 'issueDate'
    | 'invoiceNumber'
    | 'documentType'
    | 'currency'
    | 'subtotal'
    | 'vatAmount'
    | 'vatRate'
    | 'total'
  > {
  invoiceId: number;
  /** The customer, when it is a sale. */
  vendorName: string | null;
  vendorCountry: string | null;
  supplierVatId: string | null;
  scheme: string | null;
  fiscal: VatInvoiceVerdict;
  claimStatus: string | null;
  claimable: number | null;
  /** The country in whose VAT return it is deducted, when that is another. */
  claimedIn: string | null;
  capabilityUrl: string | null;
  transferId: string | null;
  /** Null, like the amount, unless the payment lies in the period. */
  transactionDate: string | null;
  transactionAmount: number | null;
  issues: IssueCode[];
}

export interface MovementRow {
  transferId: string;
  date: string | null;
  /** Negative for money out. */
  amount: number;
  currency: string;
  direction: Direction;
  counterparty: string | null;
  narrative: string | null;
  category: string | null;
  country: string;
  compliance: ComplianceStatus | null;
  docs: { label: string; capabilityUrl: string | null; role: LinkRole }[];
  issues: IssueCode[];
  bank?: string;
}

export interface StatutoryLine {
  code: string;
  label: string;
  side: 'employee' | 'employer';
  amount: number;
  currency: string | null;
  /** The law that it rests on. */
  ref: string | null;
}

export interface PayrollTotals {
  gross: number;
  net: number;
  employerCost: number;
  currency: string | null;
}

/** Its own totals add up over all currencies and name the first; `byCurrency` keeps them apart. */
export interface TaxPackPayroll extends PayrollTotals {
  /** Left out, because whoever prepared the pack may not see pay. */
  withheld?: boolean;
  payslips: number;
  byCurrency: PayrollTotals[];
  lines: StatutoryLine[];
}

export interface TaxPackQuality {
  invoices: number;
  clean: number;
  withIssues: number;
  /** In the order in which they were first met. */
  issuesByKind: Partial<Record<IssueCode, number>>;
  missingTransactions: number;
}

export interface TaxPackCountry {
  /** "XX" for what belongs to no country that can be told. */
  country: string;
  countryName: string;
  isHome: boolean;
  euMember: boolean;
  vat: TaxPackVat;
  register: RegisterEntry[];
  /** The payments whose documents are missing, partial or unverified. */
  missing: MovementRow[];
  payroll: TaxPackPayroll;
  otherTaxes: MovementRow[];
  vatReturn: VatReturnWorksheet | null;
  quality: TaxPackQuality;
}

export interface TaxPack {
  managedClientId: number;
  from: string;
  to: string;
  rangeLabel: string;
  homeCountry: string | null;
  generatedAt: string;
  kbVersion: string;
  /** The month of the VAT rates, "YYYY-MM". */
  kbAsOf: string;
  /** The home country first and "XX" last. */
  countries: TaxPackCountry[];
}

/** One jurisdiction as it is printed. */
export type PrintedTaxPack = TaxPackCountry & Pick<TaxPack, 'from' | 'to' | 'kbVersion' | 'kbAsOf'>;
