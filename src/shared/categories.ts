/** What a payment was for. The names are stored and shared between devices, so they never change. */
import { isOneOf } from './values';

export const CATEGORIES = [
  'Charter & revenue',
  'Owner funding',
  'Shareholder loan',
  'Refunds',
  'Payroll & crew',
  'Agency & management',
  'Professional services',
  'Fuel & bunkering',
  'Maintenance & repairs',
  'Provisions & supplies',
  'Berthing & port',
  'Insurance',
  'Utilities & telecom',
  'Subscriptions & software',
  'Travel & transport',
  'Food & dining',
  'Shopping & retail',
  'Taxes & duties',
  'Banking fees',
  'Cash & ATM',
  'FX',
  'Internal transfer',
  'Other',
] as const;

export type Category = (typeof CATEGORIES)[number];

/** Stands for the payments without a category, in the charts and in the ledger's filter. */
export const NOT_CATEGORISED = 'Not categorised yet';

/** Equity and loans, which are reported apart from trading income. */
export const FUNDING_CATEGORIES = ['Owner funding', 'Shareholder loan'] as const;

/** The bank's own charges and services, for which nobody issues an invoice. */
export const FEE_EXEMPT_CATEGORIES = ['Banking fees', 'FX', 'Cash & ATM'] as const;

/** What such a payment is called. Only some of them are fees. */
export function feeExemptWord(category: string | null | undefined): 'cash' | 'exchange' | 'fee' {
  if (category === 'Cash & ATM') return 'cash';
  return category === 'FX' ? 'exchange' : 'fee';
}

/** What the model may choose from. Only the row's own fields, or a person, can say that money stayed in the company. */
export const CLAUDE_CATEGORIES: readonly Category[] = CATEGORIES.filter((name) => name !== 'Internal transfer');

/** The version under which the model's merchant categories are kept. */
export const TAXONOMY_VERSION = '2026-06-02-purpose-v3';

/** A guess from a fuel station's name, which the assistant asks a person to confirm. */
export const STATION_SOURCE = 'rule:station';

/** Who set a category. No automatic step replaces "manual". */
export type CategorySource =
  'manual' | 'structural' | typeof STATION_SOURCE | 'cache' | 'ai' | 'invoice' | 'network' | 'rule';

export function isCategory(value: unknown): value is Category {
  return isOneOf(value, CATEGORIES);
}
