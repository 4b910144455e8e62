/** What kind of company a company is, and the profile that says who decided so. */
import { isKeyOf, oneOf } from './values';

export const COMPANY_KINDS = ['vessel', 'shore', 'holding', 'personal'] as const;

export type CompanyKind = (typeof COMPANY_KINDS)[number];

const KIND_OF_TYPE = { yacht_spv: 'vessel', shore_based: 'shore', holding: 'holding', personal: 'personal' } as const;

export function asKind(value: unknown): CompanyKind | null {
  return oneOf(value, COMPANY_KINDS);
}

/** The kind for one of the network service's company types. */
export function kindOfCompanyType(type: unknown): CompanyKind | null {
  return isKeyOf(type, KIND_OF_TYPE) ? KIND_OF_TYPE[type] : null;
}

/** Every company makes VAT returns, except a personal account without the tax tab. */
export function hasVatRun(kind: CompanyKind | null, personalTabs: readonly string[] | null): boolean {
  return kind !== 'personal' || (personalTabs?.includes('tax') ?? false);
}

export interface KindSuggestion {
  entityType: CompanyKind;
  /** From 0 to 1. */
  confidence: number;
  reasons: string[];
  at: string | null;
}

export interface AccountProfile {
  managedClientId: number;
  entityType: CompanyKind | null;
  /** Chosen by a person, held by the network service, or read by the app. */
  source: 'set' | 'network' | 'inferred' | null;
  /** Who set the kind on the network service, and when. */
  by?: string | null;
  at?: string | null;
  suggestion: KindSuggestion | null;
  /** Whether the signed-in person may change the kind, and the sentence why not. */
  mayChange?: boolean;
  changeBlocked?: string | null;
}
