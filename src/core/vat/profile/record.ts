import type { Activity } from '../law/activities';
import type { KnownNature } from '../natures';

export const DEDUCTION_RIGHTS = ['full', 'none', 'pro_rata', 'unknown'] as const;
export const REGISTRATION_KINDS = ['established', 'non_established', 'fiscal_representative', 'oss'] as const;
export const FILINGS = ['monthly', 'quarterly', 'annual'] as const;

/** How often a state takes returns. */
export type VatFiling = (typeof FILINGS)[number];

export interface VatRegistration {
  country: string;
  vatNumber: string | null;
  kind: (typeof REGISTRATION_KINDS)[number];
  validFrom: string | null;
  validTo: string | null;
  filing: VatFiling | null;
  primary: boolean;
  viesValid: boolean | null;
  viesCheckedAt: string | null;
  viesConsultation: string | null;
  /** Found in the company's records rather than entered. */
  derived: boolean;
}

/** What a person said that a supplier's lines pay for. */
export interface SupplierRule {
  vat: string | null;
  name: string;
  nature: KnownNature;
  note: string | null;
  setBy: string | null;
  setAt: string;
}

/** The facts about a company on which the VAT of its documents depends. */
export interface VatProfile {
  /** The company's primary managed client. */
  mcId: number;
  establishment: string | null;
  taxable: boolean;
  activity: Activity | null;
  deduction: (typeof DEDUCTION_RIGHTS)[number];
  proRataPct: number | null;
  /** Commercial use on the high seas; null until a person says. */
  vesselQualifiesArt148: boolean | null;
  registrations: VatRegistration[];
  source: 'derived' | 'operator';
  /** Where each derived fact came from. */
  derivedFrom: string[];
  notes: string | null;
  supplierRules?: SupplierRule[];
  updatedAt: string | null;
  updatedBy: string | null;
}

/** A profile as a page sends it; whatever is missing gets its default. */
export type VatProfileInput = Partial<Omit<VatProfile, 'registrations'>> & {
  registrations?: Partial<VatRegistration>[];
};
