/*
 * Holds the wording of the VAT profile: labels for the stored values, and the lines that sum up a
 * profile or a VIES answer. Tables typed as a Record over a union do not compile while one of its
 * values lacks a label.
 */
import type { Activity } from '#core/vat/law/activities';
import type { VatProfile, VatRegistration } from '#core/vat/profile/record';
import { joinPresent } from '#shared/text';

export const ACTIVITY: Record<Activity, string> = {
  commercial_charter: 'Commercial — chartering / commercial navigation',
  private_use: 'Private use (not a taxable business)',
  mixed: 'Private and commercial',
  management_services: 'Yacht management / agency services',
  holding: 'Holding (no activity of its own)',
  payroll_services: 'Payroll / crew services',
  other_taxable: 'Other taxable business',
};

export const DEDUCTION: Record<VatProfile['deduction'], string> = {
  full: 'Full',
  none: 'None',
  pro_rata: 'Pro-rata',
  unknown: 'Not known',
};

export const REGISTRATION_KIND: Record<VatRegistration['kind'], string> = {
  established: 'Established here',
  non_established: 'Registered, not established',
  fiscal_representative: 'Through a fiscal representative',
  oss: 'OSS',
};

/**
 * The empty key is the option for a filing period that is not set.
 */
export const FILING = { '': 'Filing —', monthly: 'Monthly', quarterly: 'Quarterly', annual: 'Annual' };

export const ARTICLE_148 = {
  '': 'Not confirmed',
  yes: 'Yes — used on the high seas for chartering / commercial activity',
  no: 'No',
};

/**
 * A registration without a number is named by its country. The share is tested against null, so 0
 * still shows: pro_rata with 0 gives "deduction pro-rata 0%", with null just "deduction pro-rata".
 */
export function profileLine({ establishment, registrations, activity, deduction, proRataPct }: VatProfile): string {
  const share = deduction === 'pro_rata' && proRataPct !== null ? ` ${proRataPct}%` : '';
  return joinPresent([
    establishment ? `Established in ${establishment}` : 'Establishment not set',
    registrations.map(({ vatNumber, country }) => vatNumber || country).join(', ') || 'no VAT registration',
    activity ? ACTIVITY[activity] : 'activity not set',
    `deduction ${DEDUCTION[deduction].toLowerCase()}${share}`,
  ]);
}

/**
 * Null reads as "not valid" too, so a number that was never checked must not get this far;
 * storedViesLine returns early for it.
 */
function viesVerdict(valid: boolean | null): string {
  return valid ? 'VIES: valid' : 'VIES: not valid';
}

export function storedViesLine({ viesValid, viesCheckedAt, viesConsultation }: VatRegistration): string {
  if (!viesCheckedAt) return '';
  // The first ten characters of an ISO time are its day: a valid number checked at
  // 2025-02-03T09:30 under consultation A1 gives "VIES: valid (2025-02-03, no. A1)".
  return `${viesVerdict(viesValid)} (${viesCheckedAt.slice(0, 10)}${viesConsultation ? `, no. ${viesConsultation}` : ''})`;
}

export function freshViesLine(answer: { valid: boolean; name: string | null; consultation: string | null }): string {
  const { valid, name, consultation } = answer;
  return joinPresent([viesVerdict(valid), name && `— ${name}`, consultation && `(no. ${consultation})`], ' ');
}
