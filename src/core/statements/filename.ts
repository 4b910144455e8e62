/*
 * Builds the name offered when a document is saved: parts picked by document type, joined with
 * dashes and ended by the format. Free text from the request is stripped or has its separators
 * replaced before it is joined, so a label cannot add a folder. Types whose own section is missing
 * fall through to the plain range and wallets form.
 */
import { collapseSpaces, joinPresent } from '#shared/text';
import { text } from '#shared/values';
import type { CashBookSection, StatementRequest, StatementTransaction } from './records';

const NAME_MAX = 48;
const WALLETS_MAX = 32;

function words(value: unknown): string {
  return text(value).replace(/[^\p{L}\p{M}\p{N}_ -]/gu, '');
}

/** A code, a day or an id, which can never reach outside the folder. */
function token(value: unknown): string {
  return text(value).replace(/[^\w-]/g, '');
}

/**
 * Cuts after the spaces are collapsed, so runs of blanks do not use up the 48 characters.
 */
function shortName(value: unknown): string {
  return collapseSpaces(words(value)).slice(0, NAME_MAX);
}

function confirmationParts(txn: StatementTransaction | undefined): string[] {
  // The first filled field wins, so a payment without a partner name is described by its
  // reference, then its narrative, then its type.
  const description = txn?.partnerName || txn?.reference || txn?.narrative || txn?.typeLabel;
  return [token(txn?.id) || 'payment', shortName(description), token(txn?.date), 'payment confirmation'];
}

function boxPart({ boxName, currency }: CashBookSection): string {
  // Separators become hyphens here instead of vanishing: "Shop/Bar" gives "Shop-Bar".
  const box = collapseSpaces(boxName.replace(/[/\\:*?"<>|]+/g, '-')).slice(0, NAME_MAX);
  return `${box || 'Cash'} (cash) ${token(currency)}`;
}

function nameParts(request: StatementRequest): string[] {
  const { docType, payslip, settlement, taxPack, cashBook } = request;
  const client = words(request.clientLabel).trim() || 'Tolvik';
  // "1 May 2024" becomes "1-May-2024", which keeps the range one unbroken part.
  const range = words(request.rangeLabel).replace(/\s+/g, '-');

  if (docType === 'account_certificate') return [client, 'Account certificate', range];
  if (docType === 'vat') return [client, 'VAT statement', range];
  if (docType === 'vat_return') return [client, `VAT return ${token(request.vatReturnCountry).toUpperCase()}`, range];
  if (docType === 'payslip' && payslip) return ['Payslip', shortName(payslip.employeeName), token(payslip.period)];
  if (docType === 'payroll_settlement' && settlement) {
    return ['Payroll settlement', shortName(settlement.providerName), token(settlement.period)];
  }
  if (docType === 'tax_pack' && taxPack) return [client, `Tax pack ${token(taxPack.country)}`, range];
  if (docType === 'payment_confirmation') return confirmationParts(request.transactions[0]);
  if (cashBook) return [client, range, boxPart(cashBook)];
  const wallets = words(request.walletLabel).trim().replace(/\s+/g, '-').slice(0, WALLETS_MAX);
  return [client, range, wallets || 'wallets'];
}

/** The name that the save dialog offers. */
export function suggestedFilename(request: StatementRequest): string {
  return `${joinPresent(nameParts(request), ' — ')}.${token(request.format)}`;
}
