/** What the portal stand-in keeps, and what tests and the demo fill it with. */
import type { JsonRecord } from '#shared/values';

/** The one-time code that the portal "sends", for logins, cards and payments alike. */
export const PORTAL_CODE = '123456';

export interface NewAccount {
  number: string;
  name: string;
  currency: string;
  amount: number;
  iban?: string;
  master?: boolean;
}

export interface Account extends NewAccount {
  id: number;
}

export interface NewCard {
  /** The cardholder. */
  name: string;
  last4: string;
  currency: string;
  scheme?: 'Visa' | 'Mastercard';
  /** A card with a balance of its own is prepaid; one without is a debit card. */
  balance?: number;
  blocked?: boolean;
}

export interface Card extends NewCard {
  id: number;
  uuid: string;
  pin: string;
  /** The default account first. */
  accountIds: number[];
}

interface NewDocument {
  name: string;
  bytes: Uint8Array;
  contentType?: string;
}

export interface Attachment extends NewDocument {
  id: number;
}

export interface NewRow {
  id?: number;
  /** The number of one of the holder's accounts. The row is in its currency. */
  account: string;
  /** "YYYY-MM-DD". */
  date: string;
  /** "HH:MM". */
  time?: string;
  /** Negative for money out. */
  amount: number;
  /** By default a SEPA transfer or, with `card`, a card payment. */
  type?: string;
  partnerName?: string;
  partnerAccount?: string;
  narrative?: string;
  reference?: string;
  /** The last four digits of the card used. */
  card?: string;
  fee?: number;
  balanceAfter?: number;
  documents?: NewDocument[];
  /** Further fields, as the portal would send them. */
  raw?: JsonRecord;
}

export interface Row extends NewRow {
  id: number;
  time: string;
  documents: Attachment[];
}

/** A transfer made through the API. Once authorised it is also a row, under the same id. */
export interface Transfer {
  id: number;
  route: 'outgoing' | 'internal';
  idempotencyKey: string;
  /** The body of the request that created it. */
  request: JsonRecord;
  account: string;
  amount: number;
  partnerName: string;
  partnerAccount: string;
  narrative: string;
  needsDocument: boolean;
  documents: Attachment[];
  authorised: boolean;
}

interface Profile {
  companyName: string;
  registrationNumber?: string;
  vatNumber?: string;
  address?: string;
}

export interface NewHolder {
  username: string;
  password: string;
  /** The maker's portal unless given. */
  host?: string;
  profile: Profile;
  accounts?: NewAccount[];
  cards?: NewCard[];
  rows?: NewRow[];
}

export interface HolderState {
  profileId: number;
  host: string;
  username: string;
  password: string;
  profile: Profile;
  /** Without it, neither a login nor a card action asks for a code. Payments always do. */
  twoFactor: boolean;
  locked: boolean;
  /** The amount from which a transfer needs a document. */
  documentsMandatoryFrom: number;
  accounts: Account[];
  cards: Card[];
  rows: Row[];
  transfers: Transfer[];
  /** Uploaded, and not yet registered with a transfer. */
  uploads: Attachment[];
  /** Each token with its session and the time at which it runs out. */
  tokens: Map<string, { session: string; until: number }>;
  /** The actions whose code has been sent. */
  challenges: Set<string>;
  /** Each verification token with the one action that it allows. */
  verifications: Map<string, { action: string; until: number }>;
}

export interface PortalState {
  lastId: number;
  holders: HolderState[];
}
