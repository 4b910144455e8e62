/** All that the dashboard of one company is drawn from. Amounts are in major units unless a name ends in `Cents`. */
import type { FullAccountProfile } from '#core/company/account-profile';
import type { OverviewExtras } from '#core/company/overview/extras';
import type { SyncAccountStatus, SyncLevel } from '#core/sync/overview/record';
import type { Balances } from '#shared/balances';
import type { PlanStatus } from '#shared/budget/plan/records';
import type { ReportBucket } from '#shared/budget/report/records';
import type { LinkKind } from '#shared/company/relations';
import type { CompanyKind } from '#shared/company-kind';
import type { JsonRecord } from '#shared/values';

export interface BudgetWidget {
  fiscalYear: number;
  currency: string;
  budgetCents: number;
  spentCents: number;
  expectedCents: number;
  projectedCents: number;
  /** How much of the year has passed, from 0 to 1. */
  elapsed: number;
  /** "Jan 2026". */
  monthLabels: string[];
  monthlyActualCents: number[];
  monthlyBudgetCents: number[];
  hasPlan: boolean;
  /** Cents that were not converted into the plan's currency. */
  otherCurrencies: Record<string, number>;
  /** Only for a budget by lines. */
  v2?: {
    status: PlanStatus;
    planToDateCents: number;
    committedCents: number;
    buckets: { bucket: ReportBucket['bucket']; deltaCents: number; leftCents: number; needsCents: number }[];
    /** Null without a reserve. */
    reserveBalanceCents: number | null;
    /** How many lines need a note. */
    needsNote: number;
    linesOver: number;
    movesWaiting: number;
  };
}

export interface VesselHeadline {
  name: string | null;
  /** The length overall. */
  loa: string | null;
  flag: string | null;
}

/** A company that this one owns or manages. */
export interface ChildSummary {
  recordId: string;
  mcId: number;
  label: string;
  relation: LinkKind;
  /** In basis points. */
  shareBp: number | null;
  roles: string[];
  entityType: CompanyKind | null;
  cashByCurrency: Balances;
  cashAsOf: string | null;
  /** Of its year's budget, as is `budgetExpected`; 1 is all of it. */
  budgetUsed: number | null;
  budgetExpected: number | null;
  budgetCurrency: string | null;
  undocumented: number | null;
  documentedTotal: number | null;
  syncLevel: SyncLevel | null;
  syncReason: string | null;
  vessel: VesselHeadline | null;
}

/** A company that owns or manages this one. */
export interface ParentLink {
  recordId: string;
  mcId: number;
  label: string;
  relation: LinkKind;
  shareBp: number | null;
  roles: string[];
}

/** A company that this one owns or manages, and that is not on this Mac. */
export interface ExternalLink {
  recordId: string;
  relation: LinkKind;
  toLabel: string | null;
  toUid: string | null;
  shareBp: number | null;
  roles: string[];
}

export interface RegisteredFacts {
  legalName: string | null;
  registrationNumber: string | null;
  vatNumber: string | null;
  country: string | null;
  address: string | null;
  incorporationDate: string | null;
  tolvikUid: string | null;
  /** Where each fact comes from, by the name of its column. */
  sources: Record<string, string>;
}

export interface DashboardSummary extends OverviewExtras {
  /** The company's primary managed client. */
  managedClientId: number;
  label: string;
  profile: FullAccountProfile & { mayChange: boolean; changeBlocked: string | null };
  generatedAt: string;
  /** This Mac does not know yet all that the network service holds of the company. */
  isArriving?: true;
  cash: { byCurrency: Balances; accounts: number; cards: number; asOf: string | null } | null;
  month: { from: string; inByCurrency: Balances; outByCurrency: Balances } | null;
  documentation: { undocumented: number; total: number } | null;
  budget: BudgetWidget | null;
  payroll: {
    period: string;
    status: string;
    dueOn: string | null;
    payslips: number;
    /** Of an approved run. */
    toPay: number;
    /** In the currency that costs the most. The crew may be paid in several, which are never added. */
    employerCostCents: number;
    currency: string | null;
    otherCurrencies: Record<string, number>;
  } | null;
  /** The earliest first. */
  expiring: { name: string; docType: string | null; expiresOn: string }[];
  company: RegisteredFacts;
  /** The vessel's particulars. */
  vessel: JsonRecord | null;
  assets: (JsonRecord & { recordId: string })[];
  relations: (JsonRecord & { recordId: string; fromMc: number })[];
  /** Of the bank that is worst off. */
  sync: SyncAccountStatus | null;
  /** What this quarter's tax records lack. */
  taxGaps: {
    period: string;
    from: string;
    undocumented: number;
    invoicesWithoutVatId: number;
    homeCountry: string | null;
  } | null;
  children: ChildSummary[];
  external: ExternalLink[];
  parents: ParentLink[];
}
