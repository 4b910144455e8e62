import type { VatProfile } from '../profile/record';

/** What a company does, as its VAT profile records it. Any other stored value counts as no activity. */
export const ACTIVITIES = [
  'commercial_charter',
  'private_use',
  'mixed',
  'management_services',
  'holding',
  'payroll_services',
  'other_taxable',
] as const;

export type Activity = (typeof ACTIVITIES)[number];

/** Whether a company buys and sells as a business. A private owner's deducts nothing. */
export function isBusiness({ taxable, activity }: { taxable: boolean; activity: Activity | null }): boolean {
  return taxable && activity !== 'private_use';
}

/** Whether a person saved the VAT profile, rather than it being read from the company's records. */
export function profileConfirmed(profile: { source: 'operator' | 'derived' }): boolean {
  return profile.source === 'operator';
}

/** Whether a person has said that the company is a private owner's, no taxable business, and has no VAT number. */
export function filesNothing(profile: VatProfile): boolean {
  const { activity, taxable, registrations } = profile;
  return profileConfirmed(profile) && activity === 'private_use' && !taxable && registrations.length === 0;
}
