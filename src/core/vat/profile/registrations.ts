/** Where the company is registered for VAT on a day. */
import type { DeterminationInput } from '../determinations';
import { isEuVatArea, vatCountryOf } from '../law/territories';
import { checkTaxId } from '../tax-numbers';
import type { VatProfile, VatRegistration } from './record';

export interface ActiveRegistration {
  country: string;
  vatNumber: string | null;
}

/** The registrations valid on a day, by country; of two in one country the first. Without a day, all count. */
export function activeRegistrations(profile: VatProfile, date: string | null): Map<string, ActiveRegistration> {
  const active = new Map<string, ActiveRegistration>();
  for (const { country: given, vatNumber, validFrom, validTo } of profile.registrations) {
    const country = vatCountryOf(given);
    const lapsed = date && ((validFrom && date < validFrom) || (validTo && date > validTo));
    if (country && !lapsed && !active.has(country)) active.set(country, { country, vatNumber });
  }
  return active;
}

/** It takes the VAT of one member state under the number of another, whatever kind of registration a person took it for. */
function isOneStopShop({ kind, country, vatNumber }: VatRegistration): boolean {
  const number = checkTaxId(vatNumber, country);
  const isOfOtherState = number.valid === true && vatCountryOf(number.country) !== vatCountryOf(country);
  return kind === 'oss' || (isOfOtherState && isEuVatArea(number.country) && isEuVatArea(country));
}

/** A one-stop shop takes the VAT of sales to other states, but what was paid there is reclaimed. */
export function registrationsFor({ profile, issuedByCompany }: DeterminationInput, date: string | null) {
  const home = vatCountryOf(profile.establishment);
  const registrations = profile.registrations.filter(
    (each) => issuedByCompany || !isOneStopShop(each) || vatCountryOf(each.country) === home,
  );
  return activeRegistrations({ ...profile, registrations }, date);
}
