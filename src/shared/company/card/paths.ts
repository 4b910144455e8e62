/**
 * How the parts of a card are named. A single field is `contact.phone`, an item of a list `tax.registrations[r7]`, and
 * one of its fields `tax.registrations[r7].vat_number`.
 */
import { unique } from '../../collections';
import { stableStringify } from '../../stable-json';
import { isKeyOf, type JsonRecord, oneOf, record, text } from '../../values';
import { CARD_LISTS, type CardItem, type CardList, type CardRegistration, type CompanyCard } from './records';

/** The single fields that a person may change. */
export const CARD_FIELDS = [
  'identity.display_name',
  'identity.legal_name',
  'identity.registration_number',
  'identity.incorporation_date',
  'contact.billing_email',
  'contact.phone',
  'contact.website',
  'addresses.registered',
  'tax.vat_number',
  'tax.tax_number',
  'tax.tax_country',
  'bank.details',
  'identity.date_of_birth',
  'identity.nationality',
] as const;

/**
 * An entry hides its own path and everything below it, so `tax.registrations` also covers its
 * items and their fields once `onCard` has cut off the bracket.
 */
const HIDDEN_ON_PERSONAL = [
  'identity.legal_name',
  'identity.registration_number',
  'identity.incorporation_date',
  'identity.logo_url',
  'contact.website',
  'tax.vat_number',
  'tax.invoice_vat',
  'tax.registrations',
  'addresses.list',
];

/**
 * These are matched as whole paths only, so the name and the id of the nationality each need an
 * entry.
 */
const PERSONAL_ONLY = ['identity.date_of_birth', 'identity.nationality', 'identity.nationality_id'];

/**
 * Keyed by single fields and by list names. An id shares its label with the name beside it, which
 * lets `labelsOf` show the pair once.
 */
const CARD_LABELS = {
  'identity.display_name': 'Display name',
  'identity.legal_name': 'Legal name',
  'identity.kind': 'Kind',
  'identity.registration_number': 'Registration no.',
  'identity.incorporation_date': 'Incorporated',
  'identity.date_of_birth': 'Date of birth',
  'identity.nationality': 'Nationality',
  'identity.nationality_id': 'Nationality',
  'contact.billing_email': 'Billing email',
  'contact.phone': 'Phone',
  'contact.website': 'Website',
  'addresses.registered': 'Registered address',
  'addresses.list': 'Business address',
  'tax.vat_number': 'VAT number',
  'tax.tax_number': 'Tax number',
  'tax.tax_country': 'Tax country',
  'tax.tax_country_id': 'Tax country',
  'tax.registrations': 'Tax registration',
  'bank.details': 'Bank details',
  documents: 'Document',
};

/** Where a personal card says it differently. */
const PERSONAL_LABELS = {
  'identity.display_name': 'Full name',
  'contact.billing_email': 'E-mail',
  'addresses.registered': 'Home address',
  'tax.tax_number': 'Tax number (TIN)',
  'tax.tax_country': 'Tax residence',
  'tax.tax_country_id': 'Tax residence',
};

/**
 * The keys do more than give words: merging compares a sent item with the card's items by these
 * fields, less those in its `NOT_WRITTEN`. A key added here therefore also decides whether a new
 * item counts as arrived.
 */
export const ITEM_FIELD_WORDS = {
  address: 'address',
  location: 'place',
  country: 'country',
  country_id: 'country',
  tax_name: 'tax name',
  tax_number: 'tax number',
  is_default: 'default',
  vat_number: 'VAT number',
  tax_scheme: 'scheme',
  local_legal_name: 'local legal name',
  local_address: 'local address',
  is_primary: 'primary',
  status: 'status',
  valid_from: 'valid from',
  valid_to: 'valid to',
  doc_type: 'type',
  name: 'name',
  document_number: 'number',
  issue_date: 'issued',
  expiry_date: 'expires',
  fiscal_registration_ref: 'registration',
};

/** Each column of the company profile with its place on the card. */
export const PROFILE_PATH = {
  legal_name: 'identity.legal_name',
  registration_number: 'identity.registration_number',
  incorporation_date: 'identity.incorporation_date',
  registered_address: 'addresses.registered',
  billing_email: 'contact.billing_email',
  phone: 'contact.phone',
  website: 'contact.website',
  tax_country: 'tax.tax_country',
  vat_number: 'tax.vat_number',
} as const;

export type ProfileColumn = keyof typeof PROFILE_PATH;

/**
 * `Object.keys` is typed as plain strings; the `isKeyOf` check is there to narrow them to
 * `ProfileColumn`.
 */
export const PROFILE_COLUMNS = Object.keys(PROFILE_PATH).filter((column) => isKeyOf(column, PROFILE_PATH));

/** The service locks a country by its id. */
const LOCKED_AS = { 'tax.tax_country': 'tax.tax_country_id', 'identity.nationality': 'identity.nationality_id' };

/** The fields that tell an item from the others in its list, the best first. */
const HINT_FIELDS = {
  'addresses.list': ['location', 'address'],
  'tax.registrations': ['country'],
  documents: ['name'],
};
const LONGEST_HINT = 40;

export function isPersonalCard(card: CompanyCard | null | undefined): boolean {
  return card?.variant === 'personal';
}

/** Whether the path belongs on this kind of card. */
export function onCard(card: CompanyCard, path: string): boolean {
  // Leaves the list name of an item path: `tax.registrations[r7].vat_number` becomes
  // `tax.registrations`. A path without a bracket stays whole.
  const head = path.replace(/\[.*/s, '');
  if (!isPersonalCard(card)) return !PERSONAL_ONLY.includes(head);
  // The dot in the prefix test keeps a longer name that merely starts alike, such as
  // `tax.vat_number_x`, from being hidden with `tax.vat_number`.
  return !HIDDEN_ON_PERSONAL.some((hidden) => head === hidden || head.startsWith(`${hidden}.`));
}

/**
 * `parseItemPath` reads this back, which works only for a ref that is not empty and holds no `]`.
 */
export function itemKey(list: CardList, ref: string): string {
  return `${list}[${ref}]`;
}

/**
 * Edits keep the old values of item fields in their `base` under this key, so writing and looking
 * up must both go through here.
 */
export function baseKey(list: CardList, ref: string, field: string): string {
  return `${itemKey(list, ref)}.${field}`;
}

/** Null for the path of a single field. */
export function parseItemPath(path: string): { list: CardList; ref: string; field: string | null } | null {
  // `tax.registrations[r7].vat_number` gives the list name, `r7` and `vat_number`; without the
  // last part, `field` is null. When nothing matches, the empty array leaves `name` undefined, and
  // the list check below then yields null.
  const [, name, ref = '', field = null] = /^([\w.]+)\[([^\]]+)\](?:\.(\w+))?$/.exec(path) ?? [];
  const list = oneOf(name, CARD_LISTS);
  return list && { list, ref, field };
}

export function splitPath(path: string): [group: string, key: string] {
  // Parts after the second are dropped, and a path without a dot gets an empty key.
  const [group = '', key = ''] = path.split('.');
  return [group, key];
}

/**
 * For single fields only. An item path would look for a key like `registrations[r7]` and give
 * null, so items go through `findItem`. A card without a bank gives null for `bank.details`.
 */
export function valueAt(card: CompanyCard, path: string): unknown {
  const [group, key] = splitPath(path);
  return record(record(card)[group])[key] ?? null;
}

export function listOf(card: CompanyCard, list: CardList): CardItem[] {
  if (list === 'addresses.list') return card.addresses.list;
  // Documents that were not sent look like an empty list here, so a caller that must tell the two
  // apart has to read `card.documents` itself. Otherwise the card's own array is returned, and
  // changing it changes the card.
  return list === 'tax.registrations' ? card.tax.registrations : (card.documents ?? []);
}

export function findItem(card: CompanyCard, list: CardList, ref: string | null | undefined): JsonRecord | null {
  return (ref && listOf(card, list).find((item) => item.ref === ref)) || null;
}

/**
 * The flag wins, then the first active registration, then the first of whatever status. Merging
 * relies on this to find what `FIRST_REGISTRATION` stands for.
 */
export function primaryRegistration({ tax: { registrations } }: CompanyCard): CardRegistration | null {
  return (
    registrations.find(({ is_primary }) => is_primary) ??
    registrations.find(({ status }) => status === 'active') ??
    registrations[0] ??
    null
  );
}

/** "Tax registration (FR)". */
export function itemWords(list: CardList, item: JsonRecord | null): string {
  // Trimming comes before the choice, so an address whose `location` is blank falls through to its
  // `address`.
  const hint = HINT_FIELDS[list].map((field) => text(item?.[field]).trim()).find(Boolean);
  // Only the first line of the hint is kept, then at most 40 characters of it. The hint is already
  // trimmed, so that first line cannot be empty.
  return hint ? `${CARD_LABELS[list]} (${hint.replace(/\r?\n.*/s, '').slice(0, LONGEST_HINT)})` : CARD_LABELS[list];
}

/** What people call the path. With the card, an item is told from the others. */
export function labelOf(path: string, card?: CompanyCard | null): string {
  const place = parseItemPath(path);
  if (!place) {
    if (isPersonalCard(card) && isKeyOf(path, PERSONAL_LABELS)) return PERSONAL_LABELS[path];
    // An unlisted path is named by its last part: `tax.some_field` reads "some field".
    return isKeyOf(path, CARD_LABELS) ? CARD_LABELS[path] : path.slice(path.lastIndexOf('.') + 1).replaceAll('_', ' ');
  }
  const { list, ref, field } = place;
  // Without a card, or when the item is no longer on it, the words fall back to the bare list
  // label. With a French registration r7, its `vat_number` reads "Tax registration (FR) · VAT
  // number".
  const words = itemWords(list, card ? findItem(card, list, ref) : null);
  if (!field) return words;
  return `${words} · ${isKeyOf(field, ITEM_FIELD_WORDS) ? ITEM_FIELD_WORDS[field] : field.replaceAll('_', ' ')}`;
}

export function labelsOf(paths: readonly string[], card: CompanyCard | null): string[] {
  return unique(paths.map((path) => labelOf(path, card)));
}

export function isLocked(card: CompanyCard | null | undefined, path: string): boolean {
  if (!card) return false;
  if (card.locked.includes(path)) return true;
  const place = parseItemPath(path);
  // A lock on `tax.tax_country_id` thus also locks `tax.tax_country`, the path that a person
  // edits.
  if (!place) return isKeyOf(path, LOCKED_AS) && card.locked.includes(LOCKED_AS[path]);
  const { list, ref } = place;
  if (list === 'addresses.list') return false;
  // A lock on the item, by path or by its own flag, covers each of its fields. Addresses carry no
  // such flag and are locked only by an exact path, checked above.
  return card.locked.includes(itemKey(list, ref)) || findItem(card, list, ref)?.locked === true;
}

/** As a value is kept and sent: a text trimmed, and null for a blank or missing one. */
export function cleanValue(value: unknown): unknown {
  // Zero and false are values and stay. Texts inside a record are not trimmed.
  return typeof value === 'string' ? value.trim() || null : (value ?? null);
}

export function sameValue(one: unknown, other: unknown): boolean {
  const [left, right] = [cleanValue(one), cleanValue(other)];
  // Decided before the comparison as text, or an empty value would equal the word "null".
  if (left === null || right === null) return left === right;
  if (typeof left === 'object' || typeof right === 'object') return stableStringify(left) === stableStringify(right);
  // A country id may come as a number or a text, so 33 and "33" count as the same.
  return String(left) === String(right);
}
