/** Who holds a bank relation, read from a profile record whose field names differ from bank to bank. */
import { isPresent, isRecord, type JsonRecord, record } from '#shared/values';
import type { HolderIdentity } from './records';

/**
 * Turns one loosely shaped profile into a `HolderIdentity` of plain strings. The record's own keys
 * are lower-cased once, and each field then goes through its candidate list in order and takes the
 * first usable value, so earlier keys win. The address may also come from a nested record, which
 * is joined into one line. A field that nothing matches stays undefined.
 */
const NAME_KEYS = [
  'companyName',
  'company_name',
  'legalName',
  'legal_name',
  'businessName',
  'business_name',
  'organisationName',
  'organizationName',
];
const REGISTRATION_KEYS = [
  'registrationNumber',
  'registration_number',
  'companyRegistrationNumber',
  'company_registration_number',
  'companyNumber',
  'company_number',
  'regNumber',
  'reg_number',
  'incorporationNumber',
  'incorporation_number',
];
const VAT_KEYS = [
  'vatNumber',
  'vat_number',
  'vatId',
  'vat_id',
  'vatRegistrationNumber',
  'vat_registration_number',
  'taxNumber',
  'tax_number',
  'taxId',
  'tax_id',
];
const CUSTOMER_KEYS = [
  'customerId',
  'customer_id',
  'customerNumber',
  'customer_number',
  'clientId',
  'client_id',
  'clientNumber',
  'client_number',
  'profileId',
  'profile_id',
];
const ADDRESS_KEYS = [
  'companyAddress',
  'company_address',
  'registeredAddress',
  'registered_address',
  'legalAddress',
  'legal_address',
  'fullAddress',
  'full_address',
  'address',
];

/** The parts of an address in the order in which they are written, each with its possible keys. */
const ADDRESS_PARTS = [
  ['line1', 'addressLine1', 'address_line_1', 'street', 'streetAddress', 'street_address'],
  ['line2', 'addressLine2', 'address_line_2'],
  ['city', 'town', 'locality'],
  ['region', 'state', 'province', 'county'],
  ['postalCode', 'postal_code', 'zip', 'zipCode', 'zip_code', 'postcode'],
  ['country', 'countryName', 'country_name', 'countryCode', 'country_code'],
];

type Fields = Map<string, unknown>;

export function extractHolderIdentity(profile: unknown): HolderIdentity {
  const fields = byLowerCaseKey(record(profile));
  return {
    companyName: pick(fields, NAME_KEYS),
    address: pickAddress(fields),
    registrationNumber: pick(fields, REGISTRATION_KEYS),
    vatNumber: pick(fields, VAT_KEYS),
    customerId: pick(fields, CUSTOMER_KEYS),
  };
}

function byLowerCaseKey(source: JsonRecord): Fields {
  // If two keys differ only in case, the later one wins, as a Map keeps the last value set for a
  // key.
  return new Map(Object.entries(source).map(([key, value]) => [key.toLowerCase(), value]));
}

function pick(fields: Fields, keys: string[]): string | undefined {
  for (const key of keys) {
    const value = fields.get(key.toLowerCase());
    if (typeof value === 'string' && value.trim()) return value.trim();
    // A blank string falls through to the next key, while 0 counts as a value and gives '0'. NaN
    // and infinities are passed over.
    if (Number.isFinite(value)) return String(value);
  }
  return undefined;
}

function pickAddress(fields: Fields): string | undefined {
  const inParts = ADDRESS_KEYS.map((key) => fields.get(key.toLowerCase())).filter(isRecord);
  // Text under any address key beats a nested record, even one under an earlier key. A record
  // without known parts joins to '' and is skipped.
  return pick(fields, ADDRESS_KEYS) ?? inParts.map(joinAddress).find(Boolean);
}

function joinAddress(address: JsonRecord): string {
  const fields = byLowerCaseKey(address);
  // { zip: 1010, city: 'Riga', street: '1 Quay' } gives '1 Quay, Riga, 1010', whatever the order
  // of its keys.
  return ADDRESS_PARTS.map((keys) => pick(fields, keys))
    .filter(isPresent)
    .join(', ');
}
