/** What the payroll operations take and answer. Amounts are in major units, periods "YYYY-MM". */
import type { PaymentDraft } from '../payment-draft';
import type { PayItemKind } from './pay-items';

/**
 * What a form sends: a new record has no id, and a field left out is empty. `opened` is the record as the form was opened
 * with it. Without it every field is saved, whatever others have changed meanwhile.
 */
type Input<Fields> = Partial<Nullable<Fields>> & { opened?: Partial<Nullable<Fields>> | null };
type Nullable<Fields> = { [Name in keyof Fields]: Fields[Name] | null };

export interface PackParameter {
  label: string;
  default: number;
  /** A percentage is written 23.6; an amount is monthly unless its label says otherwise. */
  unit: '%' | 'amount';
  hint?: string;
}

export interface PackLineInfo {
  code: string;
  label: string;
  side: 'employee' | 'employer';
  kind: 'percent' | 'fixed' | 'allowance' | 'brackets' | 'flat-minus';
  /** The legal source or tariff. */
  ref: string;
}

export interface PackVerification {
  by: string;
  at: string;
  note: string | null;
}

export interface RulePackInfo {
  id: string;
  version: string;
  /** A year that the pack was not made for. `params` then holds the latest figures that the company confirmed. */
  year: string | null;
  jurisdiction: string;
  title: string;
  summary: string;
  currency: string | null;
  requiresVerification: boolean;
  params: Record<string, PackParameter>;
  lines: PackLineInfo[];
  notes: string[];
  verified: PackVerification | null;
}

export interface NamedAmount {
  label: string;
  amount: number;
}

export interface Allowance extends NamedAmount {
  taxable: boolean;
}

export type ContractStatus = 'draft' | 'active' | 'ended';

export type PayBasis = 'gross' | 'net';

export interface Contract {
  id: number;
  managedClientId: number;
  employeeId: number | null;
  /** Null when the employee is paid directly. */
  providerId: number | null;
  employeeName: string;
  role: string | null;
  /** An IBAN, or another account number for a SWIFT payment. */
  employeeIban: string | null;
  employeeBic: string | null;
  employeeAddress: string | null;
  nationality: string | null;
  residenceCountry: string | null;
  employerName: string | null;
  employerJurisdiction: string | null;
  basis: PayBasis;
  monthlyAmount: number;
  currency: string;
  payDay: number | null;
  startDate: string;
  endDate: string | null;
  leaveDaysPerYear: number | null;
  allowances: Allowance[];
  deductions: NamedAmount[];
  rulePack: string | null;
  ruleVersion: string | null;
  ruleParams: Record<string, number>;
  contractFilePath: string | null;
  extractionConfidence: number | null;
  status: ContractStatus;
  notes: string | null;
  createdAt: string;
  updatedAt: string | null;
}

export type ContractInput = Input<Contract> & {
  /** Without an `employeeId`: nobody who is known yet, though they share somebody's account. */
  isForNewPerson?: boolean;
};

type ReadableField =
  | 'employeeName'
  | 'role'
  | 'employeeIban'
  | 'employeeBic'
  | 'employeeAddress'
  | 'nationality'
  | 'residenceCountry'
  | 'employerName'
  | 'employerJurisdiction'
  | 'basis'
  | 'monthlyAmount'
  | 'currency'
  | 'payDay'
  | 'startDate'
  | 'endDate'
  | 'leaveDaysPerYear'
  | 'allowances'
  | 'deductions';

export interface ContractExtraction {
  /** A field that the reader did not give is absent. */
  fields: { [Name in ReadableField]?: NonNullable<Contract[Name]> };
  /** By field name, from 0 to 1. */
  confidence: Record<string, number>;
  suggestedRulePack: string | null;
  suggestionReason: string;
  /** Clauses that the person must read. */
  flags: string[];
  overallConfidence: number;
  contractFilePath: string;
  contractFileHash: string;
}

export interface Employee {
  id: number;
  managedClientId: number;
  fullName: string;
  role: string | null;
  email: string | null;
  phone: string | null;
  dateOfBirth: string | null;
  nationality: string | null;
  residenceCountry: string | null;
  address: string | null;
  iban: string | null;
  bic: string | null;
  idDocument: string | null;
  taxId: string | null;
  socialSecurityNo: string | null;
  notes: string | null;
  status: 'active' | 'inactive';
  createdAt: string;
  updatedAt: string | null;
  /** The latest start first. */
  contracts: Pick<Contract, 'id' | 'status' | 'startDate' | 'endDate' | 'providerId'>[];
}

export type EmployeeInput = Input<Employee>;

/** A payroll company, which employs crew for the company and bills it once a period. */
export interface Provider {
  id: number;
  managedClientId: number;
  name: string;
  address: string | null;
  country: string | null;
  vatNumber: string | null;
  iban: string | null;
  bic: string | null;
  bankName: string | null;
  intermediaryBic: string | null;
  currency: string;
  feePerEmployee: number;
  managementFee: number;
  otherFees: NamedAmount[];
  /** For its contracts that name none. */
  rulePack: string | null;
  notes: string | null;
}

export type ProviderInput = Input<Provider>;

export interface PayItem {
  id: number;
  contractId: number;
  period: string;
  kind: PayItemKind;
  label: string;
  amount: number;
  taxable: boolean;
  notes: string | null;
}

export type PayItemInput = Input<PayItem>;

/** Paid, withheld, paid on top by the employer, only lowering the taxable base, or repeating a total. */
export type LineSide = 'earning' | 'employee' | 'employer' | 'allowance' | 'summary';

export interface PayslipLine {
  code: string;
  label: string;
  side: LineSide;
  base: number | null;
  ratePct: number | null;
  amount: number;
  ref?: string;
  detail?: string;
}

/** How far a payslip or a settlement has come. No status leads back. */
export interface IssueState {
  status: 'computed' | 'issued' | 'paid';
  /** The document number. */
  ref: string | null;
  pdfPath: string | null;
  documentId: number | null;
  paymentId: number | null;
  transferId: string | null;
}

export interface PayTotals {
  gross: number;
  net: number;
  employerCost: number;
}

/** The employee and the days are its contract's, as they are by now. */
export interface Payslip extends IssueState, PayTotals, Pick<Contract, 'employeeId' | 'startDate' | 'endDate'> {
  id: number;
  runId: number;
  contractId: number;
  employeeName: string;
  period: string;
  currency: string;
  rulePack: string;
  ruleVersion: string;
  daysWorked: number;
  daysInPeriod: number;
  lines: PayslipLine[];
  notes: string[];
  isFinal: boolean;
  /** The provider through which it is paid: the one that the contract names now. */
  providerId: number | null;
  settlementId: number | null;
  items: PayItem[];
}

export type PayslipPreview = { ok: true; payslip: Payslip } | { ok: false; error: string };

export interface SettlementLine extends NamedAmount {
  /** A recovery is below zero: the company paid it before, and the payroll company holds it back from the pay. */
  kind: 'employee' | 'recovery' | 'fee';
}

export interface Settlement extends IssueState {
  id: number;
  runId: number;
  providerId: number;
  providerName: string;
  period: string;
  currency: string;
  employees: number;
  payroll: number;
  fees: number;
  total: number;
  /** Less than the total once a part of it was paid from here. */
  toPay: number;
  lines: SettlementLine[];
}

/** Somebody who is under contract in a run's month, and has no payslip of it. */
export interface BlockedContract {
  contractId: number;
  employeeName: string;
  reason: string;
  /** Nothing keeps the payslip from being made now. */
  isReady?: boolean;
}

/** Its amount is 0 where the person must enter it. */
export interface FinalPaySuggestion extends NamedAmount {
  kind: PayItemKind;
  taxable: boolean;
  /** How the amount was found. */
  basis: string;
}

export interface FinalPay {
  contractId: number;
  employeeName: string;
  endDate: string;
  suggestions: FinalPaySuggestion[];
}

export interface PayRun {
  id: number;
  managedClientId: number;
  period: string;
  status: 'draft' | 'approved';
  createdAt: string;
  approvedAt: string | null;
  payslips: Payslip[];
  /** Only a computation's answer has any. */
  blocked: BlockedContract[];
  /** By currency. */
  totals: Record<string, PayTotals>;
  settlements: Settlement[];
  finalPay: FinalPay[];
}

export interface PayrollDraft {
  draft: PaymentDraft;
  documentPath: string | null;
}
