import type { HomeExtra, VatGlance } from '#core/homes/records';

/** A quarter that ended before the bank's history began has nothing to keep here. */
export function vatInScope(vat: VatGlance | null, extra: HomeExtra | undefined): VatGlance | null {
  const from = extra?.series.historyFrom;
  return !extra || (vat && from && from <= vat.to) ? vat : null;
}
