/** A company's rules for its budget, provisioning and cash. Money is in minor units, and shares in basis points. */
import { DEFAULT_RULES } from '../budget/rules/approvals';
import { addDays, endOfMonth, startOfMonth } from '../days';
import { isRecord, type JsonRecord, oneOf, record, texts } from '../values';

const {
  hod_minor,
  hod_dept_minor,
  captain_minor,
  manager_minor,
  allowance_bp,
  move_captain_minor,
  move_captain_bp,
  ...thresholds
} = DEFAULT_RULES;

const MATRIX = {
  hod_minor,
  hod_dept_minor,
  captain_minor,
  manager_minor,
  allowance_bp,
  move_captain_minor,
  move_captain_bp,
};

export interface VatRule {
  kind: string;
  reclaim_bp: number;
  source: string;
}

export type Rules = typeof thresholds & {
  matrix: typeof MATRIX;
  /** Who approves with the captain's limits between two days. */
  cover: { name: string; from: string; to: string }[];
  /** A line projected this far over needs a note. */
  note_over_bp: number;
  will_be_over_bp: number;
  vat: VatRule;
  basis: { screens: string; accountant: string; report: string };
  market_for_owners: boolean;
  /** The older place of the cash rules' floor. */
  cash_floor_minor: number | null;
  currency: string;
  parts: { provisioning: boolean };
};

export const RULE_DEFAULTS: Rules = {
  matrix: MATRIX,
  cover: [],
  ...thresholds,
  note_over_bp: 1000,
  will_be_over_bp: 500,
  vat: { kind: 'private', reclaim_bp: 10_000, source: 'default' },
  basis: { screens: 'paid', accountant: 'incurred', report: 'incurred' },
  market_for_owners: true,
  cash_floor_minor: null,
  currency: 'EUR',
  parts: { provisioning: true },
};

export const CADENCES = ['monthly', 'quarterly', 'when_needed'] as const;

export interface CashRules {
  /** The least that the operating account should hold. */
  floor_minor: number | null;
  /** The rhythm of top-ups. */
  cadence: (typeof CADENCES)[number];
  /** How long before a due date the owner is asked. */
  lead_days: number;
  /** When a bill without a due date is taken to be due. */
  terms_days: number;
  /** The program ids of the accounts that hold charterers' advances. */
  apa_accounts: string[];
  apa_in_operating: boolean;
  charter_income: 'operating' | 'elsewhere';
}

export const CASH_DEFAULTS: CashRules = {
  floor_minor: null,
  cadence: 'monthly',
  lead_days: 10,
  terms_days: 30,
  apa_accounts: [],
  apa_in_operating: false,
  charter_income: 'operating',
};

/** The year's refit and survey reserve. */
export interface Reserve {
  target_annual_minor: number;
  monthly_minor: number;
  /** Null, as is the balance, where no plan's report tells it. */
  moved_minor: number | null;
  balance_minor: number | null;
  account: string | null;
  account_label: string | null;
  /** Null while nothing has been moved this year, and once the reserve has ended, which a target of 0 says. */
  last_on: string | null;
  /** Null once the reserve has ended. */
  next_on: string | null;
}

export interface RulesAnswer {
  rules: Rules;
  cash: CashRules;
  /** The keys of the rules that the company has not set. */
  defaults: string[];
  reserve: Reserve | null;
  vat: VatRule;
  parts: { provisioning: boolean; market_for_owners: boolean };
  canEdit: boolean;
  company: string;
  currency: string;
  at: string;
}

export interface AccountChoice {
  qzid: string;
  label: string;
  currency: string | null;
  /** Its name says that it holds a charterer's advance. */
  apa: boolean;
}

/** The service sends some numbers in digits. */
export function ruleNumber(value: unknown): number | null {
  if (typeof value === 'string') return /^-?\d+$/.test(value) ? Number(value) : null;
  return typeof value === 'number' && Number.isFinite(value) ? value : null;
}

/** The company's own rules over the defaults. A record is laid over its default one level deep. */
export function withDefaults(set: JsonRecord): Rules {
  const defaults = structuredClone(RULE_DEFAULTS);
  const laidOver = Object.entries(set).map(([key, value]): [string, unknown] => {
    const standard = record(defaults)[key];
    return [key, isRecord(value) && isRecord(standard) ? { ...standard, ...value } : value];
  });
  return { ...defaults, ...Object.fromEntries(laidOver) };
}

export function cashOf(rules: JsonRecord): CashRules {
  const cash = record(rules.cash);
  return {
    floor_minor: ruleNumber(cash.floor_minor) ?? ruleNumber(rules.cash_floor_minor),
    cadence: oneOf(cash.cadence, CADENCES) ?? CASH_DEFAULTS.cadence,
    lead_days: ruleNumber(cash.lead_days) ?? CASH_DEFAULTS.lead_days,
    terms_days: ruleNumber(cash.terms_days) ?? CASH_DEFAULTS.terms_days,
    apa_accounts: texts(cash.apa_accounts),
    apa_in_operating: cash.apa_in_operating === true,
    charter_income: cash.charter_income === 'elsewhere' ? 'elsewhere' : 'operating',
  };
}

/** Money moves to the reserve on the last day of each month. */
export function transferDays(today: string): { last: string; next: string } {
  const tomorrow = addDays(today, 1);
  return { last: addDays(startOfMonth(tomorrow), -1), next: endOfMonth(tomorrow) };
}
