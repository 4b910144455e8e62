/** Makes a card of what the network service or its sync log sent. */
import { flag, listOf, optional, type Reader, type Shape, shaped } from '../../shapes';
import { isRecord, type JsonRecord, list, numberOr, numberOrNull, record, recordOrNull, text } from '../../values';
import type {
  CardAddress,
  CardBank,
  CardConnection,
  CardDocument,
  CardIdentity,
  CardRegistration,
  CardTax,
  CompanyCard,
} from './records';

/**
 * An empty text becomes null, so a card has one form for "nothing there".
 */
const words = (value: unknown) => text(value) || null;
/**
 * A numeric id keeps its type instead of becoming text; `sameValue` still matches it with the same
 * id sent as text.
 */
const countryId = (value: unknown) => (typeof value === 'number' ? value : words(value));

/** A key that a newer service adds stays on the record. */
function openShape<Fields>(shape: Shape<Fields>): Reader<Fields> {
  // The order matters: the read fields come last and replace the raw ones, while keys outside the
  // shape pass through unchecked. So `{ phone: '', fax: '1' }` read as a contact gives a null
  // phone and keeps `fax`.
  return (value) => ({ ...record(value), ...shaped(shape)(value) });
}

const readIdentity = openShape<CardIdentity>({
  display_name: words,
  legal_name: words,
  kind: words,
  kind_source: words,
  company_type: words,
  registration_number: words,
  incorporation_date: words,
  logo_url: words,
  currency: words,
  date_of_birth: words,
  nationality: words,
  nationality_id: countryId,
});

const readContact = openShape<CompanyCard['contact']>({ billing_email: words, phone: words, website: words });

const readAddress = openShape<CardAddress>({
  ref: text,
  address: words,
  location: words,
  country_id: countryId,
  country: words,
  tax_name: words,
  tax_number: words,
  is_default: flag,
});

const readRegistration = openShape<CardRegistration>({
  ref: text,
  country_id: countryId,
  country: words,
  vat_number: words,
  tax_number: words,
  tax_scheme: words,
  local_legal_name: words,
  local_address: words,
  is_primary: flag,
  // A registration sent without a status counts as active, so `primaryRegistration` can pick it
  // ahead of one with another status.
  status: (value) => words(value) ?? 'active',
  valid_from: words,
  valid_to: words,
  verification_status: words,
  verified_source: words,
  verified_at: words,
  locked: flag,
});

export const readDocument = openShape<CardDocument>({
  ref: text,
  // Only a missing type becomes `other`. A type outside `CARD_DOC_TYPES` is kept as sent.
  doc_type: (value) => words(value) ?? 'other',
  name: text,
  document_number: words,
  issue_date: words,
  expiry_date: words,
  verification_status: words,
  source: words,
  fiscal_registration_ref: words,
  filename: words,
  size: numberOrNull,
  sha256: words,
  has_file: flag,
  external_url: words,
  download: words,
  locked: flag,
  local: optional(flag),
});

const readConnection = openShape<CardConnection>({
  connection_uid: words,
  bank_kind: words,
  label: words,
  holder_name: words,
  status: words,
  is_legacy_alias: flag,
  ownership: words,
});

/**
 * The group itself is not an open shape, but each address in its list is, so new keys survive on
 * the items.
 */
const readAddresses = shaped<CompanyCard['addresses']>({ registered: words, list: listOf(readAddress) });
const readVerification = shaped<CompanyCard['verification']>({ status: words, source: words, verified_at: words });

const readTax = shaped<CardTax>({
  vat_number: words,
  tax_number: words,
  tax_country_id: countryId,
  tax_country: words,
  invoice_vat: words,
  registrations: listOf(readRegistration),
});

/**
 * `details` is null when the service sent none, which differs from the whole bank being null. The
 * accounts are passed on without a check of what they hold.
 */
const readBank = shaped<CardBank>({
  details: recordOrNull,
  connections: listOf(readConnection),
  receiving_accounts: record,
});

/** Whatever is missing, or of the wrong kind, is empty. */
export function cardOf(sent: JsonRecord): CompanyCard {
  // Lower case here keeps `uid` uniform, and the `entity` built from it when none was sent.
  // Without a uid, that fallback is empty too.
  const uid = text(sent.uid).toLowerCase();
  // Bank and documents keep "not sent" apart from "empty": anything but a record or an array gives
  // null, while an empty array stays a list. A missing `rev` becomes 0, and a fraction is cut off,
  // so 3.7 gives 3.
  return {
    uid,
    entity: text(sent.entity) || (uid && `qz:entity:${uid}`),
    rev: Math.trunc(numberOr(sent.rev, 0)),
    variant: sent.variant === 'personal' ? 'personal' : 'company',
    identity: readIdentity(sent.identity),
    contact: readContact(sent.contact),
    addresses: readAddresses(sent.addresses),
    tax: readTax(sent.tax),
    bank: isRecord(sent.bank) ? readBank(sent.bank) : null,
    documents: Array.isArray(sent.documents) ? sent.documents.map(readDocument) : null,
    ...(typeof sent.documents_count === 'number' && { documents_count: sent.documents_count }),
    verification: readVerification(sent.verification),
    locked: list(sent.locked).map(text),
  };
}

/** Null for what is not a card. */
export function normalizeCard(sent: unknown): CompanyCard | null {
  // The identity is the one part that must be there; the other parts may be missing and are then
  // read as empty.
  return isRecord(sent) && isRecord(sent.identity) ? cardOf(sent) : null;
}

/** The log carries a card without its documents and bank, and may leave out the business addresses. Those held stay. */
export function cardFromEntry(held: CompanyCard | null, state: JsonRecord): CompanyCard | null {
  // The log entry may leave out the uid when a card is held. With neither, there is nothing to
  // attach the state to.
  const uid = text(state.uid) || held?.uid;
  if (!uid) return null;
  const addresses = recordOrNull(state.addresses) ?? held?.addresses;
  // With a count above zero, the registered address still comes from the entry, and just the list
  // is taken from the held card.
  const lacksAddresses = numberOr(state.addresses_omitted, 0) > 0;
  // Held parts are read again together with the new ones. Identity and `rev` have no fallback to
  // the held card: an entry without an identity gives null, and one without a `rev` gives 0. If
  // the entry has no document count, the number of held documents is used.
  return normalizeCard({
    ...state,
    uid,
    variant: state.variant === 'personal' || state.variant === 'company' ? state.variant : held?.variant,
    contact: recordOrNull(state.contact) ?? held?.contact,
    tax: recordOrNull(state.tax) ?? held?.tax,
    verification: recordOrNull(state.verification) ?? held?.verification,
    addresses: lacksAddresses ? { ...addresses, list: held?.addresses.list } : addresses,
    bank: held?.bank,
    documents: held?.documents,
    documents_count: typeof state.documents_count === 'number' ? state.documents_count : held?.documents?.length,
    locked: Array.isArray(state.locked) ? state.locked : held?.locked,
  });
}
