/** What every kind of bank is read into. Amounts are decimals in the currency's main unit, as banks write them. */
import { joinPresent } from './text';
import type { JsonRecord } from './values';

export type Direction = 'in' | 'out' | 'neutral';
export type WalletKind = 'account' | 'card';

export type ComplianceStatus =
  'complete' | 'partial' | 'missing' | 'unverified' | 'exempt_own_funds' | 'exempt_fee' | 'not_required';

export interface BankMoney {
  amount: number;
  /** Empty when the bank gives none. */
  currency: string;
}

/** A file that the bank holds for a payment. */
export interface BankDocument {
  id: string | number;
  name: string;
  type: string | null;
}

/** The ledger sees a change by comparing JSON texts, so a builder must always write the fields in the same order. */
export interface BankTransaction {
  id: string | number | null;
  /** "YYYY-MM-DD" on the bank's clock. */
  date: string | null;
  /** "HH:MM" on the bank's clock. */
  time: string | null;
  type: string | null;
  typeLabel: string;
  /** This account's part in the payment: usually "SENDER" or "RECIPIENT". */
  role: string | null;
  direction: Direction;
  state: string | null;
  /** Negative for money out. */
  amount: number;
  currency: string;
  partnerName: string | null;
  partnerAccount: string | null;
  narrative: string | null;
  reference: string | null;
  /** For a card payment, the authorisation code. */
  bankReference: string | null;
  fee: BankMoney | null;
  bankFee: BankMoney | null;
  balanceAfter: BankMoney | null;
  isExchange: boolean;
  isExpress: boolean;
  /** Both sides belong to the same holder. */
  sameProfile: boolean;
  cardLast4: string | null;
  cardTypeLocator: string | null;
  /** The counterparty's bank, as are the three fields after it. */
  bankName: string | null;
  bankSwift: string | null;
  bankAddress: string | null;
  bankCountryCode: string | null;
  intermediaryBankName: string | null;
  intermediaryBankSwift: string | null;
  documents: BankDocument[];
  rate: number | null;
  /** The holder's own account, as the bank names it. */
  accountName: string | null;
  accountType: string | null;
  /** 1 for Mastercard, 2 for Visa. */
  paymentCardTypeId: number | null;
  walletKind: WalletKind | null;
  walletLabel: string | null;
  cardSettlement: 'debit' | 'prepaid' | null;
  partnerAddress: string | null;
  partnerCountryCode: string | null;
  benefCity: string | null;
  feeName: string | null;
  merchant: string | null;
  merchantCity: string | null;
  merchantCountry: string | null;
  cardNarrativePrefix: string | null;
  /** The bank's own row. It is never stored, and reads back empty. */
  raw: JsonRecord;
  /** When the shared log reported that the bank no longer lists the row. */
  bankGone?: string;
  /** Rebuilt from the network's columns rather than read from the bank. Such a record may lack fields. */
  restoredFromColumns?: boolean;
}

/** One category's part of a payment, in hundredths of its currency. */
export interface CategoryShare {
  category: string;
  cents: number;
  share: number;
}

/** A transaction as the ledger answers it. */
export interface StoredTransaction extends BankTransaction {
  category: string | null;
  categorySource: string | null;
  /** Largest part first. */
  categorySplit: CategoryShare[] | null;
  firstSeenAt: string | null;
  updatedAt: string | null;
  /** The row's managed client. Only a company-wide read gives this and the two fields after it. */
  bankMc?: number;
  bankKind?: string;
  ownBankName?: string;
}

export interface CompanyTransaction extends StoredTransaction {
  bankMc: number;
  bankKind: string;
  ownBankName: string;
}

export interface TransactionPage<Row extends BankTransaction = BankTransaction> {
  transfers: Row[];
  /** How many are on this page. */
  records: number;
  /** How many match. */
  total: number;
  page: number;
  limit: number;
}

/** An absent or empty field does not narrow. */
export interface TransactionFilter {
  /** Words, each of which must occur in the record or in its wallet's label. */
  search?: string | null;
  dateFrom?: string | null;
  dateTo?: string | null;
  direction?: string | null;
  category?: string | null;
  walletKind?: string | null;
  accountNumber?: string | null;
  cardLast4?: string | null;
  /** The same of a bank's only card, which has also paid where the bank names no card. */
  onlyCardLast4?: string | null;
  transferId?: string | null;
  /** A status, "undocumented" for every status that still wants something, or "without_document" where a document lacks. */
  compliance?: string | null;
  /** In a company-wide read, one of the company's banks. */
  bankMc?: number | string | null;
}

/** How many of a bank's stored transactions a day has. */
export interface StoredDay {
  date: string | null;
  count: number;
}

export interface StoredQuery {
  page?: number;
  limit?: number;
  filter?: TransactionFilter;
}

/** An account, a balance or a pocket. */
/** The days of which the ledger may lack movements, since the bank broke off before it had given them all. */
export interface LackedDays {
  /** Empty where nothing older was ever read. */
  from: string;
  until: string;
}

export interface WalletAccount {
  /** The bank's own id, or "acct:…" for a copy that came from the network. */
  id: string | number;
  number: string;
  name: string;
  currency: string;
  amount: number;
  /** The one main account of a portal bank. */
  master: boolean;
  /** The time of the bank read that gave the list. */
  readAt?: string;
  /** What it held at the end of an earlier day, from which the movements tell what it held on any other. */
  settled?: { day: string; amount: number };
  /** Whoever reads the bank tells it to colleagues, who have the same ledger. */
  lacks?: LackedDays;
  /** Other keys by which the bank names the account. */
  aliases?: string[];
  raw: JsonRecord;
}

export interface WalletCard {
  /** The bank's own id, or "card:…" for a copy that came from the network. */
  id: string | number;
  uuid: string | null;
  /** The cardholder, else the card's label. */
  name: string;
  shortNumber: string;
  /** Empty when the card spends from accounts of several currencies. */
  currency: string;
  activated: boolean;
  activationInProgress: boolean;
  temporaryBlocked: boolean;
  provider: string | null;
  /** 1 for Mastercard, 2 for Visa. */
  cardTypeId: number | null;
  settlementType: string | null;
  paymentCardType: string | null;
  /** Null as read from the bank: a card's own balance is stored apart. */
  balance: number | null;
  expiry?: string | null;
  raw: JsonRecord;
}

const NEVER_MADE = /cancel|declin|reject|fail/i;
const CAME_BACK = /revers|revert|return|refund|charged.back/i;
/** The rest of such a payment was paid. */
const IN_PART = /partial/i;
/** While a return is only asked for, and once it is refused, the payee has the money. */
const NOT_RETURNED =
  /(cancel|cancellation|return|refund|reversal)[ _-]+(request|pending|reject|declin|fail)|(pending|awaiting)[ _-]+(cancel|return|refund|revers)/i;

const isAsItWas = (word: string) => IN_PART.test(word) || NOT_RETURNED.test(word);

/** Who is on the other side of a bank's line, and nothing where it names nobody. Some banks name a card's merchant apart. */
export function partyName({
  partnerName,
  merchant,
}: Partial<Pick<BankTransaction, 'partnerName' | 'merchant'>>): string {
  return partnerName || merchant || '';
}

/** Revolut and Wise list what the payer wrote as the reference, where others give a number of their own or repeat it. */
export function paymentWords({
  narrative,
  reference,
  bankReference,
}: Partial<Pick<BankTransaction, 'narrative' | 'reference' | 'bankReference'>>): string {
  return joinPresent([narrative, reference !== narrative && reference !== bankReference && reference]);
}

/** Whether the bank's word for a payment says that it was made, and that the money came back. */
export function hasComeBack(state: string | null | undefined): boolean {
  const word = state ?? '';
  return CAME_BACK.test(word) && !isAsItWas(word);
}

/** Whether the bank's word for a payment says that the money stayed, or came back. */
export function isVoidState(state: string | null | undefined): boolean {
  const word = state ?? '';
  return hasComeBack(word) || (NEVER_MADE.test(word) && !isAsItWas(word));
}

/** So begins the state of a transfer that waits in Wise to be paid for: it is in the ledger, but no money has left. */
export const UNFUNDED_STATE = 'INCOMING_PAYMENT_';

export function isUnfunded(state: string | null | undefined): boolean {
  return state?.startsWith(UNFUNDED_STATE) ?? false;
}

/** Each bank has its word for it. One that says more, such as "authorisation completed", may speak of money that is still here. */
const SETTLED =
  /^((payment|transfer|transaction)[ _-])?(completed?|executed|settled|booked|posted|paid|done|success(ful)?)$/i;

/** Whether a transaction's state says that the money has moved. */
export function isSettledState(state: string | null | undefined): boolean {
  return SETTLED.test(state ?? '');
}
