/*
 * Proposes a rule pack id, with a reason to show, from the answers read out of a contract. Signs
 * that the employer withholds nothing are weighed first, then the employer's country; a null id
 * leaves the choice open.
 */
import { type JsonRecord, text } from '#shared/values';
import { countryOf } from '../fields';
import { RULE_PACKS } from './packs';

/**
 * Tested against lowercased text, so the alternatives must stay in lower case.
 */
const NO_WITHHOLDING = /seafarer|mlc|no (statutory )?deduction|declares? (their|his|her) own|crew (is )?responsible/;

/** The pack that suits what the contract reader answered. */
export function suggestPack(extracted: JsonRecord): { id: string | null; reason: string } {
  // Comes before the country, so a seafarer whose employer sits in a country with a pack still
  // gets the gross one.
  if (extracted.isSeafarerAgreement === true || NO_WITHHOLDING.test(text(extracted.socialSecurity).toLowerCase())) {
    return { id: 'seafarer-gross', reason: 'Seafarer employment agreement / no employer withholding stated' };
  }
  const code = countryOf(extracted.employerJurisdiction);
  if (!code) return { id: null, reason: 'Jurisdiction not stated in the contract' };
  const pack = RULE_PACKS.find(({ jurisdiction }) => jurisdiction === code);
  return pack
    ? { id: pack.id, reason: `Employer jurisdiction ${code} has a rule pack (template — verify rates)` }
    : { id: null, reason: `No rule pack for ${code} — add one or choose the gross-only scheme` };
}
