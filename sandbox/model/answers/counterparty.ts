/** Says who a counterparty is. It knows the sample suppliers, and judges any other by telling words. */
import type { JsonRecord } from '#shared/values';
import { records } from '#shared/values';
import { citing, type ModelAnswer, type Prompt } from '../prompt';
import { SUPPLIERS, type Supplier } from '../samples/parties';
import { categoryByClues } from './merchants';

function fact(dossier: string, label: string): string | null {
  const value = new RegExp(`${label}: ([^·\\n]+)`).exec(dossier)?.[1]?.trim();
  return value && value !== '—' ? value : null;
}

function knownProfile({ name, address, countryCode, email, sells }: Supplier, website: string): JsonRecord {
  return {
    legalName: name,
    kind: 'company',
    industry: sells.description,
    description: `${name} serves yachts from ${address}. Its trade: ${sells.description.toLowerCase()}.`,
    defaultCategory: sells.category,
    country: countryCode,
    address,
    website,
    email,
    confidence: 0.85,
  };
}

function guessedProfile(dossier: string, name: string): JsonRecord {
  const category = categoryByClues(`${name} ${fact(dossier, 'Payment references')}`, dossier.includes('(0 out'));
  const isTelling = category !== 'Other';
  const city = fact(dossier, 'city');
  return {
    tradingName: name,
    kind: isTelling ? 'company' : 'unknown',
    industry: isTelling ? category : null,
    description: `${name} is known only from its payments${city ? `, made in ${city}` : ''}.`,
    defaultCategory: isTelling ? category : null,
    country: fact(dossier, 'country'),
    city,
    confidence: isTelling ? 0.7 : 0.3,
  };
}

function answer({ text, body }: Prompt): unknown {
  const name = fact(text, 'Bank shows name') ?? 'This party';
  const supplier = Object.values(SUPPLIERS).find(
    (known) => text.includes(known.iban) || text.toUpperCase().includes(known.name.toUpperCase()),
  );
  if (!supplier) return guessedProfile(text, name);
  const url = `https://www.${supplier.email.split('@')[1]}/`;
  const profile = knownProfile(supplier, url);
  if (!records(body.tools).some((tool) => tool.name === 'web_search')) return profile;
  return citing({ url, title: supplier.name }, profile);
}

export const counterpartyAnswer: ModelAnswer = {
  name: 'counterparty',
  matches: ({ system }) => system.includes('counterparty-intelligence analyst'),
  answer,
};
