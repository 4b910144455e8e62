/** The outside parties that payments go to and come from. The network service keeps each once and names it. */
import type { WaitReason } from '#core/ai/errors';
import type { GeoHit, ViesResult } from '../lookups';

/** What one transaction says of its party. */
export interface CounterpartyIdentity {
  kind: 'bank' | 'merchant';
  /** Equal for every transaction of the party, in every company. */
  localKey: string;
  iban: string | null;
  bic: string | null;
  name: string | null;
  country: string | null;
  city: string | null;
  address: string | null;
  merchantKey: string | null;
}

/** A row of `counterparties`. */
export interface CounterpartyRow {
  tolvik_uid: string;
  /** "bank" or "merchant", unless the network service names another. */
  kind: string | null;
  local_key: string | null;
  iban_norm: string | null;
  bic: string | null;
  name: string | null;
  country: string | null;
  city: string | null;
  address: string | null;
  merchant_key: string | null;
  /** The profile as JSON. */
  enrichment: string | null;
  enriched_at: string | null;
  synced_at: string | null;
  updated_at: string | null;
}

export const PROFILE_KINDS = ['company', 'person', 'public_body', 'marketplace', 'bank', 'unknown'] as const;

export interface ProfileEvidence {
  type: 'bank' | 'invoice' | 'vies' | 'web' | 'geo';
  label: string;
  url: string | null;
}

/** Where a fact was confirmed. One that rests on the model's word alone is absent. */
export interface VerifiedFacts {
  legalName?: 'vies' | 'invoice' | 'bank';
  address?: 'vies' | 'invoice';
  vatId?: 'vies' | 'invoice';
  email?: 'invoice';
  iban?: 'invoice' | 'bank';
}

export interface PaymentStats {
  payments: number;
  /** Absolute amounts by currency. */
  totals: Record<string, number>;
  first: string | null;
  last: string | null;
  companies: number;
}

export interface CounterpartyProfile {
  legalName: string | null;
  tradingName: string | null;
  kind: (typeof PROFILE_KINDS)[number];
  industry: string | null;
  parentGroup: string | null;
  defaultCategory: string | null;
  country: string | null;
  city: string | null;
  address: string | null;
  website: string | null;
  email: string | null;
  registrationNumber: string | null;
  /** From VIES or a document, never from the model. */
  vatId: string | null;
  summary: string | null;
  /** The same text as `summary`. */
  description: string | null;
  confidence: number;
  /** The labels of `evidence`. */
  sources: string[];
  evidence: ProfileEvidence[];
  verified: VerifiedFacts;
  vies: Omit<ViesResult, 'vatId'> | null;
  geo: GeoHit | null;
  stats: PaymentStats;
  inferred: true;
  model: string;
  webSearched: boolean;
  at: string;
  v: number;
}

/** As it is stored and shared. The payments are added when it is shown. */
export type MadeProfile = Omit<CounterpartyProfile, 'stats'>;

/** A profile from the network service, another device or an older version is kept as it came, and may lack anything. */
export type StoredProfile = Partial<CounterpartyProfile>;

export interface Counterparty {
  tolvikUid: string;
  kind: string | null;
  iban: string | null;
  bic: string | null;
  name: string | null;
  country: string | null;
  city: string | null;
  address: string | null;
  merchantKey: string | null;
  enrichment: StoredProfile | null;
  enrichedAt: string | null;
  syncedAt: string | null;
}

export interface CounterpartyPassResult {
  /** Transactions that got their counterparty. */
  assigned: number;
  /** Parties that the network service answered for, and how many of them were new to it. */
  resolved: number;
  created: number;
  enriched: number;
  /** Parties still without an answer. */
  pending: number;
  error: string | null;
  /** Why the profiles have to wait. */
  waiting?: WaitReason;
}

export interface CounterpartyRowResult {
  state: 'assigned' | 'unidentifiable' | 'needs-network' | 'error';
  counterparty: Counterparty | null;
  error: string | null;
}
