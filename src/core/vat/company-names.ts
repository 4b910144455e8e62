/** Whether a party named on a document is the company itself. */
import type { DocumentParty } from '#core/ai/reading/record';
import { isOneTaxNumber, vatKey } from '#shared/papers/tax-numbers';
import { LEGAL_FORMS } from '#shared/supplier-names';
import { stripAccents } from '#shared/text';
import { SHORTEST_TAX_NUMBER } from './tax-numbers';

/** A company's legal names and labels, and its VAT numbers as entered. */
export interface CompanyIdentity {
  names: string[];
  vatIds: string[];
}

/** `vat-differs`: the name is the company's, but the party shows another VAT number. */
export type CompanyMatch = 'vat' | 'name' | 'vat-differs' | false;

/** Legal forms, vessel prefixes, titles and filler. */
const NAME_NOISE = new Set([
  ...LEGAL_FORMS,
  ...`the and of my sy mv mty yacht yachts motor sailing vessel care attn captain master owners owner mr mrs ms miss dr sir
  messrs`.split(/\s+/),
]);

/** A yacht's owner is often named only at the head of the address, under the captain or an agent. */
const ADDRESS_WORDS_SEARCHED = 12;
const SHORTEST_WORD_WITH_TYPO = 5;
const SHORTEST_COMPACT_NAME = 4;

function words(name: string | null | undefined): string[] {
  return stripAccents((name ?? '').normalize('NFKD'))
    .toLowerCase()
    .replace(/\b([a-z])\/([a-z])\b/g, '$1$2')
    .split(/[^a-z0-9]+/)
    .filter((word) => word && !NAME_NOISE.has(word));
}

/** The words of a name that take part in matching: "M/Y Sea Breeze Ltd." gives sea, breeze. */
export function nameTokens(name: string | null | undefined): string[] {
  return words(name).filter((word) => word.length > 1);
}

/** Whether two words are equal, or long enough and apart by one changed, added or dropped character. */
export function oneTypo(a: string, b: string): boolean {
  if (a === b) return true;
  const [shorter, longer] = a.length <= b.length ? [a, b] : [b, a];
  if (shorter.length < SHORTEST_WORD_WITH_TYPO || longer.length - shorter.length > 1) return false;
  let position = 0;
  while (shorter[position] === longer[position]) position++;
  return longer.slice(position + 1) === shorter.slice(shorter.length === longer.length ? position + 1 : position);
}

type NamedParty = Partial<Pick<DocumentParty, 'name' | 'vatId' | 'address'>>;

export function isCompany(party: NamedParty | null | undefined, company: CompanyIdentity): CompanyMatch {
  if (!party) return false;
  const partyKey = vatKey(party.vatId);
  const companyKeys = company.vatIds.map(vatKey).filter((key) => key.length >= SHORTEST_TAX_NUMBER);
  const bothHaveNumbers = partyKey.length >= SHORTEST_TAX_NUMBER && companyKeys.length > 0;
  if (bothHaveNumbers && companyKeys.some((key) => isOneTaxNumber(key, partyKey))) return 'vat';
  if (!bearsAnyName(party, company.names)) return false;
  return bothHaveNumbers ? 'vat-differs' : 'name';
}

function bearsAnyName(party: NamedParty, names: readonly string[]): boolean {
  const partyWords = [...nameTokens(party.name), ...nameTokens(party.address).slice(0, ADDRESS_WORDS_SEARCHED)];
  const compactParty = words(party.name).join('');
  return names.some((name) => {
    const tokens = nameTokens(name);
    if (tokens.length === 0) return false;
    if (tokens.every((token) => partyWords.some((word) => oneTypo(token, word)))) return true;
    const compact = words(name).join('');
    return compact.length >= SHORTEST_COMPACT_NAME && compactParty.includes(compact);
  });
}
