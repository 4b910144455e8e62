import type { HomeExtra } from '#core/homes/records';

/** A person has to confirm the VAT profile before a return is kept. */
export function isProfileToConfirm(extra: HomeExtra | undefined): boolean {
  return extra?.setup.some(({ key, done }) => key === 'vat' && !done) ?? false;
}
