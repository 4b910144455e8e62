/** What the API connectors' mappers share. */
import type { BankTransaction } from '#shared/bank-records';
import { now } from '#shared/clock';
import { DAY_MS, utcDay } from '#shared/days';
import { compactIban } from '#shared/iban';
import { compareText } from '#shared/text';
import { record, text, textOrNull } from '#shared/values';
import type { BeneficiaryBankInfo } from '../records';

/** The countries to whose IBANs an API bank offers SEPA besides SWIFT. */
export const SEPA_IBAN_COUNTRIES: ReadonlySet<string> = new Set(
  `AD AL AT BE BG CH CY CZ DE DK EE ES FI FR GB GI GR HR HU IE IS IT LI LT LU LV MC MD ME MK MT NL NO PL PT RO RS SE SI
   SK SM VA`.split(/\s+/),
);

/** The UTC day that lies so many days before the moment. */
export function daysAgo(days: number, from = now()): string {
  return utcDay(from - days * DAY_MS);
}

/** The two letters that an IBAN begins with. Nothing else of it is checked. */
export function ibanCountry(iban: string | null | undefined): string | null {
  return /^[A-Z]{2}/.exec(compactIban(iban))?.[0] ?? null;
}

/** What is known of an IBAN's bank where nobody can be asked. */
export function untoldBank(iban: string): BeneficiaryBankInfo {
  const countryIso = ibanCountry(iban);
  return {
    bic: '',
    bankName: null,
    bankAddress: '',
    city: '',
    zipCode: '',
    supportedSystems: SEPA_IBAN_COUNTRIES.has(countryIso ?? '') ? ['SEPA', 'SWIFT'] : ['SWIFT'],
    isInternalRecipient: false,
    countryId: null,
    countryName: null,
    countryIso,
  };
}

export function cardIdOf(transaction: BankTransaction): string | null {
  return textOrNull(record(transaction.raw.card).id);
}

/** Newest first, and within one minute the larger id first. */
export function compareTxnDesc(one: BankTransaction, other: BankTransaction): number {
  const moment = ({ date, time }: BankTransaction) => `${date ?? ''} ${time ?? ''}`;
  return compareText(moment(other), moment(one)) || text(other.id).localeCompare(text(one.id));
}

export function blankTxn(): BankTransaction {
  return {
    id: null,
    date: null,
    time: null,
    type: null,
    typeLabel: '',
    role: null,
    direction: 'neutral',
    state: null,
    amount: 0,
    currency: '',
    partnerName: null,
    partnerAccount: null,
    narrative: null,
    reference: null,
    bankReference: null,
    fee: null,
    bankFee: null,
    balanceAfter: null,
    isExchange: false,
    isExpress: false,
    sameProfile: false,
    cardLast4: null,
    cardTypeLocator: null,
    rate: null,
    bankName: null,
    bankSwift: null,
    intermediaryBankName: null,
    documents: [],
    accountName: null,
    accountType: null,
    paymentCardTypeId: null,
    walletKind: null,
    walletLabel: null,
    cardSettlement: null,
    partnerAddress: null,
    partnerCountryCode: null,
    bankAddress: null,
    bankCountryCode: null,
    intermediaryBankSwift: null,
    benefCity: null,
    feeName: null,
    merchant: null,
    merchantCity: null,
    merchantCountry: null,
    cardNarrativePrefix: null,
    raw: {},
  };
}

/** "3/2027" becomes "03/27". A form that is not known stays as it is. */
export function normalizeExpiry(written: string): string | null {
  const expiry = written.trim();
  const [, month, year] = /^(\d{1,2})\D(\d{2,4})$/.exec(expiry) ?? [];
  return month && year ? `${month.padStart(2, '0')}/${year.slice(-2)}` : expiry || null;
}
