import type { HomeExtra, VatGlance } from '#core/homes/records';

/** A quarter that ended before the bank's history began has nothing to keep here. */
export function vatInScope(vat: VatGlance | null, extra: HomeExtra | undefined): VatGlance | null {
  const from = extra?.series.historyFrom;
  return !extra || (vat && from && from <= vat.to) ? vat : null;
}

/** A person has to confirm the VAT profile before a return is kept. */
export function isProfileToConfirm(extra: HomeExtra | undefined): boolean {
  return extra?.setup.some(({ key, done }) => key === 'vat' && !done) ?? false;
}
