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

/**
 * At home shops seldom print their state, or its letters before their number. Then it is the only one whose form the number has.
 * French numbers always bear theirs, and Italian and Croatian ones would pass for them.
 */
function numberIn(states: readonly string[], printed: TaxIdCheck): TaxIdCheck | undefined {
  if (!printed.present || printed.country) return undefined;
  const possible = states.filter((state) => state !== 'FR').map((state) => checkTaxId(printed.normalized, state));
  const [found, ...others] = possible.filter(({ valid }) => valid);
  return others.length === 0 ? found : undefined;
}

/** Whose VAT a seller or buyer falls under. Its number says more than its address. */
export function vatSystemOf(party: VatParty | null, likelyStates: readonly string[] = []): VatSystem {
  const printed = taxNumberOf(party);
  const number = numberIn(likelyStates, printed) ?? printed;
  const territory = vatTerritoryOf((number.present && number.country) || party?.countryCode, { text: party?.address });
  return { country: territory?.country ?? null, vatId: number.normalized, area: territory?.area ?? null };
}
