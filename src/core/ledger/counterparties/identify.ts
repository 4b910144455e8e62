/** Who a transaction's party is, by its own fields alone. Other devices derive the same keys, so the recipes never change. */
import type { BankTransaction } from '#shared/bank-records';
import { ALPHA_2_BY_ALPHA_3 } from '#shared/countries';
import { compactIban } from '#shared/iban';
import { collapseSpaces } from '#shared/text';
import { clippedOrNull } from '#shared/values';
import { normString, structuralCategory } from '../categorize/rules';
import type { CounterpartyIdentity } from './records';

/** A row rebuilt from the network's columns may lack any field. */
type Facts = Partial<BankTransaction>;

interface Merchant {
  merchant: string;
  city: string | null;
  country: string | null;
}

const MAX_NAME = 191;
const MAX_ADDRESS = 500;
const MAX_BIC = 16;

/** Compared in any letter case. */
const NARRATIVE_PREFIXES = [
  'Purchases & Services',
  'E-commerce',
  'ATM Withdrawal',
  'Cash Withdrawal',
  'Balance Inquiry',
  'POS',
  'Refund',
  'Cash Advance',
  'Online Purchase',
];
/** What a payment service puts before the name of its merchant, such as "SQ*". */
export const PROCESSOR_TAG = /^[A-Z0-9]{2,4}\*/;
const NO_MERCHANT = /^(balance inquiry|cash withdrawal|atm)/i;

function countryInNarrative(word = ''): string | null {
  return /^[A-Z]{2}$/.test(word) ? word : (ALPHA_2_BY_ALPHA_3.get(word) ?? null);
}

function countryCode(written: string | null | undefined): string | null {
  const code = written?.trim().toUpperCase() ?? '';
  return /^[A-Z]{2}$/.test(code) ? code : null;
}

function withoutPrefix(narrative: string): string {
  const prefix = NARRATIVE_PREFIXES.find((known) => narrative.toLowerCase().startsWith(known.toLowerCase()));
  return prefix ? narrative.slice(prefix.length).trim().replace(PROCESSOR_TAG, '').trim() : narrative;
}

function fromColumns(segments: string[]): Merchant {
  const country = countryInNarrative(segments.at(-1));
  const rest = country ? segments.slice(0, -1) : [...segments];
  const city = rest.length > 1 ? (rest.pop() ?? null) : null;
  return { merchant: rest.join(' '), city, country };
}

function fromOneLine(line: string): Merchant {
  const [, before = '', ending] = /^(.*)\s([A-Z]{2,3})$/s.exec(line) ?? [];
  const country = countryInNarrative(ending);
  return { merchant: country ? before : line, city: null, country };
}

/** A card narrative sets the merchant, the city and the country apart by wide gaps, when it does so at all. */
export function merchantFromNarrative(narrative: string | null | undefined): Merchant | null {
  const rest = withoutPrefix(narrative?.trim() ?? '');
  const segments = rest.split(/\s{2,}/);
  const found = segments.length > 1 ? fromColumns(segments) : fromOneLine(rest);
  const merchant = collapseSpaces(found.merchant).slice(0, MAX_NAME);
  return merchant ? { ...found, merchant } : null;
}

function merchantIdentity(txn: Facts): CounterpartyIdentity | null {
  const found = txn.merchant
    ? { merchant: txn.merchant.trim(), city: txn.merchantCity, country: txn.merchantCountry }
    : merchantFromNarrative(txn.narrative);
  const merchantKey = normString(found?.merchant);
  if (!found || !merchantKey || NO_MERCHANT.test(found.merchant)) return null;
  const country = countryCode(found.country);
  return {
    kind: 'merchant',
    localKey: `merchant:${merchantKey}|${country ?? ''}`,
    iban: null,
    bic: null,
    name: found.merchant.slice(0, MAX_NAME),
    country,
    city: clippedOrNull(found.city, MAX_NAME),
    address: null,
    merchantKey,
  };
}

function transferIdentity(txn: Facts): CounterpartyIdentity | null {
  const account = compactIban(txn.partnerAccount);
  const iban = /^[A-Z0-9]{8,34}$/.test(account) ? account : null;
  const name = clippedOrNull(txn.partnerName, MAX_NAME);
  const nameKey = normString(name);
  // A name without Latin letters gives an empty key, which would make one party of all who have such a name.
  if (!iban && !nameKey) return null;
  const country =
    countryCode(txn.partnerCountryCode) ?? countryCode(iban?.slice(0, 2)) ?? countryCode(txn.bankCountryCode);
  return {
    kind: 'bank',
    localKey: iban ? `iban:${iban}` : `name:${nameKey}|${country ?? ''}`,
    iban,
    bic: compactIban(txn.bankSwift).slice(0, MAX_BIC) || null,
    name,
    country,
    city: clippedOrNull(txn.benefCity, MAX_NAME),
    address: clippedOrNull(txn.partnerAddress, MAX_ADDRESS),
    merchantKey: null,
  };
}

/** Null when there is no outside party: a fee, an exchange, cash, or a move between own accounts. */
export function identify(txn: Facts): CounterpartyIdentity | null {
  const category = structuralCategory(txn);
  if (category && category !== 'Refunds') return null;
  const isCardPayment = txn.cardLast4 || txn.merchant || txn.type?.toUpperCase() === 'CARD';
  return isCardPayment ? merchantIdentity(txn) : transferIdentity(txn);
}
