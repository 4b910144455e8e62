/** A change of a card: judged whole, and then made whole. */
import { BANK_DETAIL_KEYS, CARD_DOC_TYPES, type CardList } from '#shared/company/card/records';
import { ISO_A2 } from '#shared/countries';
import { isDay } from '#shared/days';
import { hasEmailShape } from '#shared/text';
import { isKeyOf, isOneOf, isRecord, type JsonRecord, record, records, text } from '#shared/values';
import type { Company } from '../directory';
import { refuse } from '../refusals';
import { addItem, type Item, lockedPaths, primaryOf, type StoredCard, variantOf } from './cards';

/** Answers what is wrong with a value. */
type Rule = (value: unknown) => string | null;

/**
 * Null passes, as it clears a field. Any other value must be a text that `holds` accepts, so a
 * number or undefined gets the message.
 */
const optional = (holds: (value: string) => boolean, message: string): Rule => {
  return (value) => (value === null || (typeof value === 'string' && holds(value)) ? null : message);
};
const words = optional((value) => value.length <= 500, 'At most 500 characters.');
/**
 * An empty text or null fails here, where `words` alone would let both through.
 */
const needed: Rule = (value) => (value ? words(value) : 'It is required.');
const day = optional(isDay, 'Not a valid date.');
/**
 * Lower case passes too; `stored` raises it before it is kept.
 */
const country = optional((value) => ISO_A2.has(value.toUpperCase()), 'Not a country’s two letters.');
const vatNumber = optional((value) => /^[a-z0-9 .-]{4,20}$/i.test(value), 'Not a VAT number.');
/**
 * Null does not pass: a mark is true or false and cannot be cleared.
 */
const mark: Rule = (value) => (typeof value === 'boolean' ? null : 'Yes or no.');
/**
 * A key that is left out counts as null and passes. One text of 501 characters under a known key
 * fails the whole value.
 */
const details: Rule = (value) =>
  value === null || (isRecord(value) && BANK_DETAIL_KEYS.every((key) => !words(value[key] ?? null)))
    ? null
    : 'Not a list of named texts.';

const ON_EVERY_CARD = {
  'identity.display_name': needed,
  'contact.billing_email': optional(hasEmailShape, 'Not a valid e-mail address.'),
  'contact.phone': optional((value) => /^\+?[\d ()./-]{5,25}$/.test(value), 'Not a phone number.'),
  'addresses.registered': words,
  'tax.tax_number': words,
  'tax.tax_country': country,
  'bank.details': details,
};

/**
 * The table also says what can be written, since `judge` reports a path without a rule as unknown.
 * So a personal card refuses `tax.vat_number`, and a new field needs its line here.
 */
const FIELD_RULES: Record<'company' | 'personal', Record<string, Rule>> = {
  company: {
    ...ON_EVERY_CARD,
    'identity.legal_name': words,
    'identity.registration_number': words,
    'identity.incorporation_date': day,
    'contact.website': words,
    'tax.vat_number': vatNumber,
  },
  personal: { ...ON_EVERY_CARD, 'identity.date_of_birth': day, 'identity.nationality': country },
};

/**
 * The keys also tell `patched` which paths hold lists. `documents` has no group before it, so it
 * comes at the top of the body and is handled apart.
 */
const ITEM_RULES: Record<CardList, Record<string, Rule>> = {
  'addresses.list': { address: needed, location: words, country, tax_name: words, tax_number: words, is_default: mark },
  'tax.registrations': {
    country,
    vat_number: vatNumber,
    tax_number: words,
    tax_scheme: words,
    local_legal_name: words,
    local_address: words,
    is_primary: mark,
    status: words,
    valid_from: day,
    valid_to: day,
  },
  documents: {
    name: needed,
    doc_type: (value) => (isOneOf(value, CARD_DOC_TYPES) ? null : 'Not a type of document.'),
    document_number: words,
    issue_date: day,
    expiry_date: day,
    fiscal_registration_ref: words,
  },
};

/** These single fields lie on the primary registration. */
const REGISTRATION_FIELDS = {
  'tax.vat_number': 'vat_number',
  'tax.tax_number': 'tax_number',
  'tax.tax_country': 'country',
};
/**
 * Names of two sorts: `country` is a field of an item, the others are paths of single fields.
 */
const COUNTRY_FIELDS = ['country', 'tax.tax_country', 'identity.nationality'];

interface Findings {
  unknown: string[];
  locked: string[];
  errors: Record<string, string[]>;
}

/**
 * Collects and goes on, so that one answer can name several faults of a sort. A faulty value may
 * still be written afterwards, since it lands on the copy that `patched` makes and then refuses.
 */
function judge(findings: Findings, path: string, rule: Rule | undefined, value: unknown): void {
  const message = rule?.(value);
  if (!rule) findings.unknown.push(path);
  if (message) findings.errors[path] = [message];
}

function stored(name: string, value: unknown): unknown {
  return COUNTRY_FIELDS.includes(name) && typeof value === 'string' ? value.toUpperCase() : value;
}

function setField(company: Company, card: StoredCard, findings: Findings, path: string, given: unknown): void {
  judge(findings, path, FIELD_RULES[variantOf(company)][path], given);
  const value = stored(path, given);
  if (!isKeyOf(path, REGISTRATION_FIELDS)) {
    // The lock on `identity.nationality_id` has to hold for `identity.nationality` as well, hence
    // the second comparison.
    const isLocked = lockedPaths(company, card).some((locked) => locked === path || locked === `${path}_id`);
    // Sending back the value that the card already has is no breach, so a client may return a
    // whole group. Null counts as equal to a field that is not set.
    if (isLocked && value !== (card.fields[path] ?? null)) findings.locked.push(path);
    card.fields[path] = value;
    return;
  }
  // On a card with no registration, a `tax.tax_country` of `nl` adds an active one with the
  // country `NL`. A null has nothing to clear there and adds none.
  const primary = primaryOf(card) ?? (value === null ? null : addItem(card, 'tax.registrations', {}));
  if (!primary) return;
  if (primary.locked && value !== primary[REGISTRATION_FIELDS[path]]) findings.locked.push(path);
  primary[REGISTRATION_FIELDS[path]] = value;
}

export function refuseVerifiedDocument(item: Item): void {
  if (item.locked) refuse(409, 2797, 'A verified document stays.');
}

/**
 * A sent item without a `ref` is added; one with a `ref` changes the item that bears it. The rest
 * of its keys are judged and written one by one, and `delete: true` takes the item out at the end.
 */
function changeItem(card: StoredCard, findings: Findings, list: CardList, sent: JsonRecord): void {
  const { ref, delete: removes, ...fields } = sent;
  const item = ref === undefined ? addItem(card, list, {}) : card.lists[list].find((each) => each.ref === ref);
  const path = `${list}[${text(ref ?? 'new')}]`;
  if (!item) {
    findings.errors[path] = ['It is not on the card.'];
    return;
  }
  // This refuses at once, whereas a lock on an item of another list joins the findings.
  if (list === 'documents') refuseVerifiedDocument(item);
  // The primary mark may still move to or from a locked registration, so `is_primary` alone is no
  // breach.
  if (item.locked && (removes || Object.keys(fields).some((field) => field !== 'is_primary')))
    findings.locked.push(path);
  for (const [field, value] of Object.entries(fields)) {
    judge(findings, `${path}.${field}`, ITEM_RULES[list][field], value);
    const takesTheMark = value === true && (field === 'is_default' || field === 'is_primary');
    // `settleMarks` takes the first marked item. With `a1` marked and `a2` sent as the default,
    // `a1` would win again if its mark were not cleared here.
    if (takesTheMark) for (const other of card.lists[list]) other[field] = false;
    item[field] = stored(field, value);
  }
  if (removes === true) card.lists[list] = card.lists[list].filter((each) => each !== item);
}

/** The fields and lists as the body would leave them. Refuses a body with anything wrong in it. */
export function patched(company: Company, held: StoredCard, body: JsonRecord, view: JsonRecord): Partial<StoredCard> {
  // The fields and lists are deep copies and the ref counter is a plain number, so a refusal
  // leaves the held card as it was. `files` is still the held card's own map, so do not change it
  // through this copy.
  const card = { ...held, ...structuredClone({ fields: held.fields, lists: held.lists }) };
  const findings: Findings = { unknown: [], locked: [], errors: {} };
  const { rev: _rev, documents, ...groups } = body;
  // One level is flattened: `{ contact: { phone: '12345' } }` gives `contact.phone` with `12345`.
  // What lies deeper, such as a list or `bank.details`, stays whole as the value.
  const changes = Object.entries(groups).flatMap(([group, fields]) =>
    Object.entries(record(fields)).map(([key, value]): [string, unknown] => [`${group}.${key}`, value]),
  );
  for (const [path, value] of changes) {
    // On a personal card a list's path goes to `setField`, which finds no rule for it and reports
    // it as unknown.
    if (isKeyOf(path, ITEM_RULES) && variantOf(company) === 'company') {
      for (const item of records(value)) changeItem(card, findings, path, item);
    } else {
      setField(company, card, findings, path, value);
    }
  }
  for (const item of records(documents)) changeItem(card, findings, 'documents', item);

  const { unknown, locked, errors } = findings;
  // Only the first sort of fault is answered: a body with an unknown field and a bad date hears of
  // the unknown field alone.
  if (unknown.length > 0) refuse(422, 2794, 'These fields cannot be written.', { top: { unknown } });
  if (locked.length > 0) refuse(409, 2792, 'These fields are locked.', { top: { locked, card: view } });
  if (Object.keys(errors).length > 0) refuse(422, 2793, 'The given data was invalid.', { top: { errors } });
  return card;
}
