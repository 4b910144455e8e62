/** The VAT that a line of the ledger shows: from its documents, else estimated from the country's standard rate. */
import type { StoredDocument } from '#core/documents/ingest/stored';
import type { Balances } from '#shared/balances';
import type { BankTransaction, ComplianceStatus, StoredTransaction } from '#shared/bank-records';
import { FEE_EXEMPT_CATEGORIES, FUNDING_CATEGORIES } from '#shared/categories';
import { ALPHA_2_BY_ALPHA_3, countryCodeOf } from '#shared/countries';
import { round2 } from '#shared/money';
import { joinPresent } from '#shared/text';
import { linkedTxnKey } from '#shared/txn-key';
import { isOneOf } from '#shared/values';

export interface TransferVat {
  amount: number;
  currency: string;
  /** The VAT of documents in other currencies, which cannot be added to `amount`. */
  otherCurrencies: Balances;
  /**
   * The strongest claim among the documents, by `CLAIM_RANKS`; null when none of them gives one.
   */
  status: string | null;
  country: string | null;
  reason: string | null;
}

export interface LineVat {
  /**
   * Says where `vat` comes from. For 'exempt' and 'none' it is 0, but 'none' means that no rate
   * was found, not that no VAT is due.
   */
  source: 'exempt' | 'invoice' | 'estimate' | 'none';
  country: string | null;
  vat: number;
  currency: string;
  otherCurrencies?: Balances;
  status?: string | null;
  /** In percent. */
  rate?: number;
  reason?: string | null;
}

/**
 * Only the fields that are read here, so that a caller or a test need not supply a whole stored
 * document.
 */
export type VatDocument = Pick<
  StoredDocument,
  | 'managedClientId'
  | 'linkedTransferId'
  | 'linkedTransferMc'
  | 'vatAmount'
  | 'vatClaimStatus'
  | 'vatClaimable'
  | 'vatClaimReason'
  | 'currency'
> & { vendor: Pick<StoredDocument['vendor'], 'countryCode'> };

interface VatSources {
  status: ComplianceStatus | undefined;
  documents: TransferVat | undefined;
  rates: Readonly<Record<string, number>>;
}

const NO_VAT_CATEGORIES = [...FEE_EXEMPT_CATEGORIES, 'Internal transfer', ...FUNDING_CATEGORIES];
const NO_VAT_STATUSES = ['exempt_own_funds', 'exempt_fee', 'not_required'];

/** Weakest first. A status that is not listed ranks below them all. */
const CLAIM_RANKS: readonly (string | null)[] = ['none', 'pending', 'claimable'];

export function carriesNoVat(category: string | null): boolean {
  return isOneOf(category, NO_VAT_CATEGORIES);
}

/** The VAT of the linked documents, under each transaction's row key. */
export function buildVatByTransfer(documents: readonly VatDocument[]): Map<string, TransferVat> {
  const byTransfer = new Map<string, TransferVat>();
  for (const document of documents) {
    // A document without a key is skipped. Null VAT means unknown and is skipped as well, but a
    // VAT of 0 is kept, since an entry stops `lineVatOf` from estimating.
    const key = linkedTxnKey(document);
    if (!key || document.vatAmount === null) continue;
    const vat: TransferVat = {
      amount: document.vatAmount,
      currency: document.currency || 'EUR',
      otherCurrencies: {},
      status: document.vatClaimStatus ?? ((document.vatClaimable ?? 0) > 0 ? 'claimable' : null),
      country: countryCodeOf(document.vendor.countryCode),
      reason: document.vatClaimReason,
    };
    // The first document of a transaction sets the main currency, so the order of the input
    // decides which currency lands in `amount`. Later ones are added to that same entry in place.
    const earlier = byTransfer.get(key);
    if (earlier) addVat(earlier, vat);
    else byTransfer.set(key, vat);
  }
  return byTransfer;
}

/**
 * Changes `entry`. Amounts always add up and the first known country stays, but status and reason
 * move only when the new status ranks strictly higher.
 */
function addVat(entry: TransferVat, { amount, currency, status, country, reason }: TransferVat): void {
  if (currency === entry.currency) entry.amount = round2(entry.amount + amount);
  else entry.otherCurrencies[currency] = round2((entry.otherCurrencies[currency] ?? 0) + amount);
  entry.country ??= country;
  // A null or unlisted status has index -1, so it replaces nothing, while even 'none' replaces
  // null. On a tie the earlier document wins.
  if (CLAIM_RANKS.indexOf(status) <= CLAIM_RANKS.indexOf(entry.status)) return;
  entry.status = status;
  // A stronger claim without a reason keeps the one already there.
  entry.reason = reason ?? entry.reason;
}

function countryNamedIn(words: string): string | null {
  // Each word is cut into successive groups of three letters: 'Berth in FRANCE' gives BER, FRA and
  // NCE. The first group that is a three-letter country code wins, here FRA, which becomes FR.
  const runs = words.toUpperCase().match(/[A-Z]{3}/g) ?? [];
  return runs.map((run) => ALPHA_2_BY_ALPHA_3.get(run)).find(Boolean) ?? null;
}

function countryOfIbanHead(written: string | null): string | null {
  // Two letters and two digits must open the trimmed text, so ' mt84 MALT' gives MT.
  return countryCodeOf(written?.trim().match(/^([a-z]{2})\d{2}/i)?.[1]);
}

/**
 * The bank's own country fields come first, then words in the narrative or merchant name, and last
 * an account number at the head of the partner account or narrative. Null when all of them fail.
 */
export function inferTxnCountry(txn: BankTransaction): string | null {
  return (
    countryCodeOf(txn.merchantCountry) ??
    countryCodeOf(txn.partnerCountryCode) ??
    countryNamedIn(joinPresent([txn.narrative, txn.merchant], ' ')) ??
    countryOfIbanHead(txn.partnerAccount) ??
    countryOfIbanHead(txn.narrative)
  );
}

export function lineVatOf(txn: StoredTransaction, { status, documents, rates }: VatSources): LineVat {
  const { currency } = txn;
  // Tested before the documents, so an exempt line shows no VAT even with an invoice linked to it.
  if (isOneOf(status, NO_VAT_STATUSES) || carriesNoVat(txn.category)) {
    return { source: 'exempt', country: null, vat: 0, currency };
  }
  const country = documents?.country ?? inferTxnCountry(txn);
  if (documents) {
    // `amount` is renamed to `vat` and the rest is copied. `country` comes after the spread, so
    // that an inferred country fills in where the documents have none.
    const { amount, ...facts } = documents;
    return { ...facts, source: 'invoice', country, vat: amount };
  }
  // A rate of 0 is still a rate and gives an estimate of 0; only a missing country or rate ends in
  // 'none'. At 25 percent, a payment of -50 gives 50 × 25 / 125 = 10.
  const rate = country ? rates[country] : undefined;
  if (rate === undefined) return { source: 'none', country, vat: 0, currency };
  // What the bank charged includes the VAT.
  return { source: 'estimate', country, vat: round2((Math.abs(txn.amount) * rate) / (100 + rate)), currency, rate };
}
