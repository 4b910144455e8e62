/** The company card: the network service's one record of who a company, or a person with an account, is. */
import type { PersonalAccessRow } from '../../personal-account';
import type { JsonRecord } from '../../values';

export const CARD_DOC_TYPES = ['vat_tax', 'incorporation', 'ubo', 'banking', 'other'] as const;
export const CARD_LISTS = ['addresses.list', 'tax.registrations', 'documents'] as const;
export const BANK_DETAIL_KEYS = ['holder', 'bank', 'iban', 'bic', 'notes'] as const;

export const DOC_MAX_BYTES = 15 * 1024 * 1024;
export const LOGO_MAX_BYTES = 2 * 1024 * 1024;

/** Begins the ref of a document that is kept only on this Mac. */
export const LOCAL_REF = 'local:';

export type CardList = (typeof CARD_LISTS)[number];

/** The service's own number for a country. */
type CountryId = string | number | null;

export type CardIdentity = {
  display_name: string | null;
  legal_name: string | null;
  kind: string | null;
  kind_source: string | null;
  company_type: string | null;
  registration_number: string | null;
  incorporation_date: string | null;
  logo_url: string | null;
  currency: string | null;
  date_of_birth: string | null;
  nationality: string | null;
  nationality_id: CountryId;
};

export type CardAddress = {
  ref: string;
  address: string | null;
  location: string | null;
  country_id: CountryId;
  country: string | null;
  tax_name: string | null;
  tax_number: string | null;
  is_default: boolean;
};

export type CardRegistration = {
  ref: string;
  country_id: CountryId;
  country: string | null;
  vat_number: string | null;
  tax_number: string | null;
  tax_scheme: string | null;
  local_legal_name: string | null;
  local_address: string | null;
  is_primary: boolean;
  status: string;
  valid_from: string | null;
  valid_to: string | null;
  verification_status: string | null;
  verified_source: string | null;
  verified_at: string | null;
  locked: boolean;
};

export type CardDocument = {
  ref: string;
  doc_type: string;
  name: string;
  document_number: string | null;
  issue_date: string | null;
  expiry_date: string | null;
  verification_status: string | null;
  source: string | null;
  fiscal_registration_ref: string | null;
  filename: string | null;
  size: number | null;
  sha256: string | null;
  has_file: boolean;
  /** Where a document that is kept on the document host opens. */
  external_url: string | null;
  download: string | null;
  locked: boolean;
  /** It is kept only on this Mac. */
  local?: boolean;
};

export type CardItem = CardAddress | CardRegistration | CardDocument;

export type CardConnection = {
  connection_uid: string | null;
  bank_kind: string | null;
  label: string | null;
  holder_name: string | null;
  status: string | null;
  is_legacy_alias: boolean;
  ownership: string | null;
};

export type CardTax = {
  vat_number: string | null;
  tax_number: string | null;
  tax_country_id: CountryId;
  tax_country: string | null;
  invoice_vat: string | null;
  registrations: CardRegistration[];
};

export type CardBank = {
  /** Named texts: `BANK_DETAIL_KEYS`, and any others that the service holds. */
  details: JsonRecord | null;
  connections: CardConnection[];
  /** Lists of accounts by connection uid, as the service sent them. */
  receiving_accounts: JsonRecord;
};

export type CompanyCard = {
  uid: string;
  entity: string;
  /** 0 for a card that was built here. */
  rev: number;
  variant: 'company' | 'personal';
  identity: CardIdentity;
  contact: { billing_email: string | null; phone: string | null; website: string | null };
  addresses: { registered: string | null; list: CardAddress[] };
  tax: CardTax;
  bank: CardBank | null;
  /** Null when the list was not sent, as in the sync log. That is not the same as having none. */
  documents: CardDocument[] | null;
  documents_count?: number;
  verification: { status: string | null; source: string | null; verified_at: string | null };
  /** The paths that come from a register or an identity check, and so cannot be changed. */
  locked: string[];
};

export interface SetOp {
  kind: 'set';
  path: string;
  /** A record only for `bank.details`. Null clears. */
  value: string | JsonRecord | null;
}

export interface ItemOp {
  kind: 'item';
  list: CardList;
  /** Null for a new item, which goes by `tmp` until the service has given it a ref. */
  ref: string | null;
  tmp?: string;
  fields: JsonRecord;
  delete?: boolean;
}

export type CardOp = SetOp | ItemOp;

export interface CardEdit {
  ops: CardOp[];
  /** The values that the ops were made against, by path. */
  base: JsonRecord;
}

/** Something that was changed both here and elsewhere. The card holds theirs until the person chooses. */
export interface CardConflict {
  path: string;
  label: string;
  /** Null for a removal; the item's fields for one that was removed elsewhere. */
  mine: unknown;
  /** Null when the item was removed there. */
  theirs: unknown;
  at: string;
}

export interface CardRefusal {
  words: string;
  code: number | null;
  at: string;
  paths: string[];
}

/**
 * `legacy`: the service keeps no card for it, so changes go into the company profile. `local`: the card has not been
 * read yet, and changes wait. `live`: a card that the service confirmed is stored.
 */
export type CardMode = 'legacy' | 'local' | 'live';

export interface CardView {
  managedClientId: number;
  uid: string | null;
  /** With the queued changes on top. */
  card: CompanyCard;
  mode: CardMode;
  pending: number;
  pendingPaths: string[];
  conflicts: CardConflict[];
  refusal: CardRefusal | null;
  can: { edit: boolean; editWhy: string | null; docs: boolean; docsWhy: string | null };
  fetchedAt: string | null;
  /** False while the card is one from the sync log, which lacks the documents and the bank. */
  full: boolean;
  /** A data URL. */
  logo: string | null;
  /** Who can see a personal account. */
  access: PersonalAccessRow[] | null;
}
