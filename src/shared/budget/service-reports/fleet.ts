/** The budgets of every yacht that a person manages, and the price sets that re-price their drafts. */
import type { OpeningBalance } from './owner-report';

interface FleetCompany {
  uid: string;
  name: string;
}

export interface BudgetedYacht extends FleetCompany {
  budget_on: true;
  loa_words: string | null;
  plan: { words: string };
  currency: string;
  budget_minor: number;
  paid_minor: number;
  committed_minor: number;
  projected_minor: number;
  delta_minor: number;
  /** The same in the fleet's reporting currency, where there is a rate. */
  budget_reporting_minor: number | null;
  paid_reporting_minor: number | null;
  committed_reporting_minor: number | null;
  projected_reporting_minor: number | null;
  delta_reporting_minor: number | null;
  per_metre_reporting_minor: number | null;
  paid_pct: number;
  projected_pct: number;
  lines_words: string | null;
  next_cash: { amount_minor: number; words: string } | null;
}

export interface UnbudgetedCompany extends FleetCompany {
  budget_on: false;
  kind: string;
  words: string | null;
}

export type FleetRow = BudgetedYacht | UnbudgetedCompany;

export interface FleetYear {
  fiscal_year: number | null;
  reporting_currency: string | null;
  count: number | null;
  title: string | null;
  managed_by: FleetCompany | null;
  words: string | null;
  holdings: { uid: string; name: string | null }[];
  holding_words: string | null;
  rows: FleetRow[];
}

export interface FleetItem {
  /** "bill", "move" or another. */
  kind: string;
  amount_minor: number | null;
  currency?: string | null;
  payee?: string | null;
  budget?: { note: string | null } | null;
  rule?: string | null;
  from_name?: string;
  to_name?: string;
  reason?: string | null;
  asked?: { at: string; who: string | null } | null;
  at?: string | null;
  asked_by_name?: string | null;
  ref?: string | null;
  number?: string | null;
  note?: string | null;
}

export interface FleetApprovals {
  words: string;
  /** `decide` counts what waits for the reader. */
  count: { decide: number };
  companies: (FleetCompany & { words: string; items: FleetItem[] })[];
}

export interface CompanyCash extends FleetCompany {
  budget_on: boolean;
  error: string | null;
  words: string | null;
  currency: string;
  opening: OpeningBalance | null;
  floor_minor: number | null;
  next_words: string | null;
  then_words: string | null;
  /** The first week that ends below the floor without top-ups. */
  first_below: { week: number; balance_minor: number; ends: string } | null;
}

export interface SetValues {
  fuel_l_minor?: number;
  berth_night_minor?: number;
  crew_day_minor?: number;
}

export interface AssumptionSet {
  set: string;
  name: string;
  version: number;
  fiscal_year: number;
  /** Its state in words. */
  chip: string;
  values: SetValues;
  applied: { name: string }[];
}

export interface FleetAssumptions {
  words: string | null;
  sets: AssumptionSet[];
  /** The companies that a set may be applied to. */
  fleet: (FleetCompany & { budget_on: boolean })[];
}

export interface FleetAnswer {
  fleet: FleetYear;
  approvals: FleetApprovals | null;
  cash: { companies: CompanyCash[] } | null;
  assumptions: FleetAssumptions | null;
}

/** What a person saves. Without a `set` it is a new one. */
export interface SetInput {
  set?: string | null;
  name: string;
  fiscal_year: number;
  currency: string;
  owner_company?: string | null;
  values: SetValues;
}

interface SetOutcome {
  uid: string;
  name?: string | null;
  /** "ok", or why the company's plan was left alone. */
  status: string;
  code?: number | null;
  words?: string | null;
}

export interface PreviewedCompany extends SetOutcome {
  plan?: { status: string | null; version: number } | null;
  delta_minor?: number;
  lines?: {
    line: string;
    head: string | null;
    name: string;
    chip: string | null;
    from_minor: number;
    to_minor: number;
    delta_minor: number;
  }[];
  currency?: string;
}

export interface AppliedCompany extends SetOutcome {
  /** It had been applied before. */
  existing?: boolean;
  /** How many lines were re-priced. */
  lines?: number;
}
