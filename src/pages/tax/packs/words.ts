/*
 * Holds the wording of a tax pack's issues and writes its countries and amounts as text. The two
 * tables are looked up by issue code, one for what is wrong and one for what to do about it. The
 * functions keep no state and give a usable text for odd input too: a globe for something that is
 * no country, a plain number for an amount without a currency.
 */
import type { IssueCode } from '#core/statements/tax-pack/records';
import { SERVICE_NAME } from '#shared/addresses';
import { joinPresent } from '#shared/text';
import { formatNumber, inCurrency } from '#shared/written-money';

/**
 * Typed as a full record, so a new issue code does not compile until it has a label here.
 */
export const ISSUE_LABEL: Record<IssueCode, string> = {
  no_invoice_number: 'no invoice number',
  no_supplier_vat_id: 'no supplier VAT id',
  fiscal_pending: 'fiscal check pending',
  fiscal_invalid: 'not a valid VAT invoice',
  fiscal_review: 'VAT invoice to check',
  not_read: 'not read from its file yet',
  not_hosted: 'document not hosted yet',
  unlinked: 'invoice not linked to a transaction',
  no_date: 'no date',
  no_vat_breakdown: 'no VAT breakdown',
  proforma_only: 'pro-forma only',
  missing_document: 'transaction without a document',
  partial_document: 'partially documented transaction',
  unverified_document: 'unverified document',
  country_inferred: 'country inferred — confirm',
};

/**
 * Partial, unlike the labels: no_date, no_vat_breakdown and proforma_only have no advice, so a
 * reader of this table must allow for undefined.
 */
export const ISSUE_FIX: Partial<Record<IssueCode, string>> = {
  no_invoice_number: 'Re-parse or edit the invoice so the number is captured.',
  no_supplier_vat_id: 'Add the supplier’s VAT id to the invoice — without it the VAT is not reclaimable.',
  fiscal_pending: 'Run the fiscal check (Claimable VAT) — only verified invoices count.',
  fiscal_invalid: 'Ask the supplier for a proper VAT invoice.',
  fiscal_review:
    'Open the document: the checks name what does not hold (amounts, rate, tax number, exemption, to whom it is addressed).',
  not_read: 'VAT report → Read again: the document is read from its file, then checked. No VAT is claimed until then.',
  not_hosted: `Sync with ${SERVICE_NAME} so the document gets its QR.`,
  unlinked: 'Link the invoice to its bank transaction (Reconcile).',
  missing_document: 'Drop the invoice or receipt onto the transaction.',
  partial_document: 'The linked documents don’t cover the full amount — add the missing one.',
  unverified_document: 'Verify the linked document.',
  country_inferred:
    'The country came from the card narrative or the linked transaction, not the document — confirm it on the transaction or invoice.',
};

/**
 * The regional indicator symbol for A; those for B to Z follow it in order, and two of them in a
 * row are drawn as a flag.
 */
const REGIONAL_A = 0x1f1e6;

/**
 * Tests the shape only: two capitals pass whether or not such a country exists, and lower case
 * fails.
 */
export function isCountryCode(code: string): boolean {
  return /^[A-Z]{2}$/.test(code);
}

export function flagOf(code: string): string {
  // XX has the shape of a code but stands for no country, so it needs its own test.
  if (code === 'XX' || !isCountryCode(code)) return '🌐';
  // Each letter's distance from A is added to the base: for MT, M is 12 on and gives 0x1F1F2, T is
  // 19 on and gives 0x1F1F9.
  return String.fromCodePoint(...[...code].map((letter) => REGIONAL_A + letter.charCodeAt(0) - 'A'.charCodeAt(0)));
}

/** Always with two decimals; a plain number when there is no currency. */
export function packAmount(amount: number, currency: string | null): string {
  const written = inCurrency(amount, currency ?? '', 2);
  // Reached when inCurrency gives nothing back, as for a missing currency. The number then stands
  // alone, or before its code when there is one: 0 without a currency becomes 0.00.
  return written ?? joinPresent([formatNumber(amount), currency], ' ');
}
