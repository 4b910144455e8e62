/**
 * What the home of each role is drawn from. Amounts are in major units unless a name ends in `Cents`, times are ISO 8601
 * in UTC, and days are local, written "YYYY-MM-DD".
 */
import type { FiledFigures } from '#core/vat/runs/record';
import type { FixState } from '#core/vessel/places/words';
import type { Balances } from '#shared/balances';
import type { ComplianceStatus } from '#shared/bank-records';
import type { LineState } from '#shared/budget/engine/figures';
import type { Values } from '#shared/chart-series/cash';
import type { CompanyKind } from '#shared/company-kind';
import type { CategoryAmount } from '#shared/spending';

/** Both days are included. */
export interface DaySpan {
  from: string;
  to: string;
}

/** A company that a home covers. */
export interface HomeCompany {
  /** Its primary managed client. */
  mcId: number;
  label: string;
  uid: string | null;
  /** All of its managed clients, the primary first. */
  ids: number[];
}

/** What each home says of a company. */
interface CompanyFacts {
  mcId: number;
  label: string;
  /** It is new on this Mac, and nothing of it is known yet. */
  isArriving?: true;
}

/** What a company's banks hold. */
export interface HomeCash {
  byCurrency: Balances;
  /** When the stalest of the banks last answered. */
  asOf: string | null;
}

/** A transaction. The names are short because a home reads thousands of them. */
export interface HomeTxn {
  /** The day. */
  d: string;
  /** The amount, without its sign. Of a payment that came back, what the banks kept. */
  a: number;
  /** The currency. */
  c: string;
  dir: 'in' | 'out';
  /** The category. */
  cat: string | null;
  /** Set where its documents say that it paid for others. */
  parts?: CategoryAmount[];
  /** The partner's name. */
  p: string | null;
  /** The money stayed in the company, or came back. */
  own?: true;
  /** How well it is documented. */
  doc?: ComplianceStatus;
  /** Paid by card. */
  card?: true;
}

export interface VatGlance extends DaySpan, FiledFigures {
  /** "Q2 2026". */
  period: string;
  /** Some of its documents have just come and are still being looked at, so nothing more is known of it. */
  isBeingJudged?: true;
  /** Documents that nobody has read or checked. */
  toCheck: number;
  /** An accountant's bundle was made for exactly this period. */
  prepared: boolean;
  kept: boolean;
  signed: boolean;
}

export interface PayrollGlance {
  /** "2026-06". */
  period: string;
  /** The day of the month on which most of the crew are paid. */
  payDay: number | null;
  crew: number;
  run: 'none' | 'draft' | 'approved' | 'paid';
  /** Payslips of an approved run that are still to be paid from here. */
  toPay: number;
}

export interface RenewalDue {
  name: string;
  expiresOn: string;
}

export interface BudgetLineUse {
  /** The line's name, or the category of a budget by category. */
  category: string;
  currency: string;
  actualCents: number;
  expectedCents: number;
  annualCents: number;
  /** These three only in the budget by lines. */
  line?: string;
  state?: LineState;
  projectedCents?: number;
}

/** A company's balance day by day, and what went in and out. */
export interface HomeSeries {
  /** Twelve weeks that end today. */
  days: string[];
  /** By currency, at the end of each of `days`; null before the history begins. */
  balance: Record<string, Values>;
  /** The last two weeks of `days`. */
  flowDays: string[];
  /** By currency, on each of `flowDays`. */
  flow: Record<string, { in: number[]; out: number[] }>;
  historyFrom: string | null;
}

/** What arrived since the person last looked. */
export interface SinceSummary {
  since: string;
  in: Balances;
  out: Balances;
  inCount: number;
  outCount: number;
  docsRead: number;
  receipts: number;
  decisions: number;
}

export interface HomePosition {
  mmsi: string | null;
  place: string | null;
  state: FixState | null;
  at: string | null;
  /** In knots. */
  sog: number | null;
  note: string | null;
}

export type SetupKey = 'tolvik' | 'bank' | 'mmsi' | 'invoices' | 'crew' | 'payroll' | 'vat' | 'budget';

export interface SetupStep {
  key: SetupKey;
  done: boolean;
}

export interface HomeExtra {
  entityType: CompanyKind | null;
  series: HomeSeries;
  position: HomePosition | null;
  /** Of this quarter's transactions that need documents. */
  docs: { quarter: string; filed: number; toCheck: number; total: number; readThisWeek: number };
  /** The last seven days. */
  week: { paidCount: number; paid: Balances; filed: number; decided: number };
  nextDue: { supplier: string | null; amount: number; currency: string; dueDate: string } | null;
  setup: SetupStep[];
  invoicesEver: number;
  crewTotal: number;
  /** Of the crew, those who use the phone app. */
  crewOnApp: number;
  since: SinceSummary | null;
  companyUid: string | null;
}

/** A payment that lies prepared at the bank, to be sent and approved there. */
export interface BankWait {
  paymentId: number;
  mcId: number;
  amount: number;
  currency: string;
  beneficiaryName: string | null;
  reference: string | null;
  bankName: string;
  bankKind: string;
  createdAt: string | null;
}

/** What an owner should know of a payment before deciding on it. */
export interface ApprovalFacts {
  invoiceNumber: string | null;
  invoiceChecked: boolean;
  /** `used` is what the line comes to with this payment: 1 is its whole budget. */
  budget: { category: string; used: number } | null;
  iban: string | null;
  /** How often this Mac has seen the IBAN paid. */
  ibanSeen: number;
}

export interface OwnerCompanyFacts extends CompanyFacts {
  cash: HomeCash | null;
  /** Of the banks that it had last month. */
  bankAt: string | null;
  ledgerFrom: string | null;
  txns: HomeTxn[];
  /** Null for a company that makes no VAT returns. */
  vat: VatGlance | null;
  bankWaits: BankWait[];
  /** How many of its budgets wait for this person's approval. */
  budgetWaits: number;
  extra?: HomeExtra;
}

export interface OwnerHomeFacts {
  generatedAt: string;
  companies: OwnerCompanyFacts[];
  /** By the payment's record id. */
  decide: Record<string, ApprovalFacts>;
  updatedAt: string | null;
}

export interface WaitingForOwner {
  amount: number;
  currency: string;
  beneficiaryName: string | null;
  reference: string | null;
  askedAt: string | null;
  askNote: string | null;
  /** This Mac has never seen the payee's IBAN paid. */
  firstToPayee: boolean;
}

/** Why a payment waits for the company’s people: by what the owner said of it, or as they have not finished it. */
export interface OwnerSaid extends Pick<WaitingForOwner, 'amount' | 'currency' | 'beneficiaryName' | 'reference'> {
  said: 'approved' | 'declined' | 'question' | 'unfinished';
  words: string | null;
}

export interface FleetCompanyFacts extends CompanyFacts {
  companyUid: string | null;
  cash: HomeCash | null;
  bankAt: string | null;
  /** Who else has one of its banks open. */
  bankHolder: string | null;
  /** This Mac has one of them open, so whoever looks can have it read. */
  holdsBank: boolean;
  waitingOwner: WaitingForOwner[];
  ownerSaid: OwnerSaid[];
  undocumented: { count: number; byCurrency: Balances; cards: number; oldest: string | null };
  budgets: BudgetLineUse[];
  renewals: RenewalDue[];
  payroll: PayrollGlance | null;
  /** Null for a company that makes no VAT returns. */
  vat: VatGlance | null;
  extra?: HomeExtra;
}

export interface FleetHomeFacts {
  generatedAt: string;
  companies: FleetCompanyFacts[];
}

/** Whether a supplier was never paid before, or never this amount. */
export type FirstTime = 'payee' | 'amount' | null;

export interface InvoiceToPay {
  invoiceId: number;
  supplier: string | null;
  number: string | null;
  dueDate: string | null;
  readAt: string | null;
  amount: number;
  currency: string;
  firstTime: FirstTime;
}

export interface CrewReceipt {
  /** The document made from it. */
  invoiceId: number | null;
  merchant: string | null;
  total: number | null;
  currency: string | null;
  date: string | null;
  matched: boolean;
  receivedAt: string | null;
}

export interface TodayCompanyFacts extends CompanyFacts {
  /** It has neither an owner nor another person to put a payment before. */
  hasNoDecider?: true;
  ownerSaid: OwnerSaid[];
  toPay: InvoiceToPay[];
  crew: CrewReceipt[];
  payroll: PayrollGlance | null;
  renewals: RenewalDue[];
  /** Null for a company that makes no VAT returns. */
  vat: VatGlance | null;
  cash: HomeCash | null;
  bankAt: string | null;
  extra?: HomeExtra;
  /** How many banks the company has. */
  banks: number;
}

export interface TodayHomeFacts {
  generatedAt: string;
  companies: TodayCompanyFacts[];
}

export interface CloseMonth extends DaySpan {
  /** "April". */
  name: string;
}

export interface CloseCompanyFacts extends CompanyFacts {
  bankAt: string | null;
  lastTxn: string | null;
  /** Of the month's transactions that need documents. */
  documents: { done: number; total: number; missing: number; cards: number };
  /** Null for a company that makes no VAT returns. */
  vat: VatGlance | null;
  /** Threads that end with a question from here. */
  openQuestions: number;
  /** The names of those that were disconnected before the month, and so were left out. */
  endedBanks?: string[];
  /** When the operators were last asked about this close. */
  askedAt: string | null;
  bankKind: string | null;
}

export interface NoteThread {
  /** The managed client that holds the transaction. Answers go there. */
  mcId: number;
  companyMcId: number;
  company: string;
  transferId: string;
  txn: { date: string | null; amount: number; currency: string; direction: string; partner: string | null };
  /** Oldest first. */
  notes: { own: boolean; author: string; body: string; at: string }[];
}

export interface CloseHomeFacts {
  generatedAt: string;
  month: CloseMonth;
  companies: CloseCompanyFacts[];
  /** Newest first. */
  threads: NoteThread[];
}

export interface HomeFactsOf {
  owner: OwnerHomeFacts;
  fleet: FleetHomeFacts;
  today: TodayHomeFacts;
  close: CloseHomeFacts;
}

export type HomeKind = keyof HomeFactsOf;

/** What a page may ask for. Each home reads those that it knows. */
export interface HomeOptions {
  /** The companies to cover, each by any of its managed clients. Without any, all. */
  mcIds?: number[];
  ranges?: DaySpan[];
  month?: CloseMonth;
  /** When the person last looked. */
  since?: string;
}
