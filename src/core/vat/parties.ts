import type { VatParty } from './document';
import { type VatArea, vatTerritoryOf } from './law/territories';
import { checkTaxId, supplierTaxNumber, type TaxIdCheck } from './tax-numbers';

export interface VatSystem {
  country: string | null;
  vatId: string | null;
  area: VatArea | null;
}

function taxNumberOf(party: VatParty | null): TaxIdCheck {
  return checkTaxId(supplierTaxNumber(party).raw, party?.countryCode);
}

export function canonicalNumberOf(party: VatParty | null): string | null {
  return taxNumberOf(party).normalized;
}

/** Whose VAT a seller or buyer falls under. Its number says more than its address. */
export function vatSystemOf(party: VatParty | null): VatSystem {
  const number = taxNumberOf(party);
  const territory = vatTerritoryOf((number.present && number.country) || party?.countryCode, { text: party?.address });
  return { country: territory?.country ?? null, vatId: number.normalized, area: territory?.area ?? null };
}
