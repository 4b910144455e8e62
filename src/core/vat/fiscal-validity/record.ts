import type { JsonRecord } from '#shared/values';
import type { CompanyIdentity } from '../company-names';

export type FiscalVerdict = 'valid' | 'review' | 'invalid';

export type FiscalCheckCode =
  | 'not-read'
  | 'tax-document'
  | 'invoice-number'
  | 'issue-date'
  | 'issue-date-plausible'
  | 'supplier-name'
  | 'supplier-tax-number'
  | 'supplier-tax-number-source'
  | 'supplier-tax-number-valid'
  | 'supplier-vies'
  | 'customer-named'
  | 'customer-is-company'
  | 'amounts-add-up'
  | 'rates-of-country'
  | 'exemption-stated'
  | 'customer-vat-number';

export interface FiscalCheck {
  code: FiscalCheckCode;
  ok: boolean;
  /** What a failure makes of the document. */
  severity: 'invalid' | 'review' | 'info';
  /** A phrase for the person. */
  detail: string;
}

export interface FiscalAssessment {
  verdict: FiscalVerdict;
  checks: FiscalCheck[];
  /** The codes of the checks that failed. */
  flags: FiscalCheckCode[];
  /** The canonical number, only when it is valid. */
  supplierVatId: string | null;
  supplierCountry: string | null;
  simplified: boolean;
  rulesVersion: string;
}

export interface KnownViesAnswer {
  valid: boolean | null;
  checkedAt?: string | null;
}

export interface FiscalContext {
  /** False while the document has not been read from its file. */
  read?: boolean;
  /** By default the day on this computer. */
  today?: string;
  company?: CompanyIdentity | null;
  vies?: KnownViesAnswer | null;
  /** Asked with the canonical number, when `vies` is not given. */
  viesOf?: (vatId: string) => KnownViesAnswer | null;
}

/** Queries search the stored JSON text for `"code":…,"ok":…`, so every check is made here, in this order of keys. */
export function check(
  code: FiscalCheckCode,
  severity: FiscalCheck['severity'],
  ok: boolean,
  detail: string,
): FiscalCheck {
  return { code, ok, severity, detail };
}

/** Whether a document's stored checks found it addressed to the company; null when they left that open. */
export function addressedOf(checks: readonly JsonRecord[]): boolean | null {
  const ok = checks.find(({ code }) => code === 'customer-is-company')?.ok;
  return typeof ok === 'boolean' ? ok : null;
}
