/** The small rules and words that every form of a statement shares. */

import { sha256Hex } from '#core/base/hash';
import { ISSUER_DEFAULTS, type IssuerDetails } from '#core/identity/statement-keys/issuer';
import { sumBy } from '#shared/collections';
import { hasDayShape } from '#shared/days';
import { currencyDecimals, roundTo } from '#shared/money';
import { stableStringify } from '#shared/stable-json';
import { compareText } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { isPresent, numberOr, text } from '#shared/values';
import { shortDayText, shortMomentText } from '#shared/written-days';
import { formatNumber, MINUS } from '#shared/written-money';
import type { DocType, StatementAccount, StatementRequest, StatementTransaction } from './records';

/** Stands for an empty figure, and for the currency of an amount that has none. */
export const DASH = '—';

export type DocumentKind = DocType | 'cash_book';

const NEVER_CASH_BOOKS: readonly DocType[] = [
  'payslip',
  'tax_pack',
  'payroll_settlement',
  'payment_confirmation',
  'account_card',
  'account_certificate',
];

export function documentKind({ docType, cashBook }: StatementRequest): DocumentKind {
  const type = docType ?? 'bank';
  return cashBook && !NEVER_CASH_BOOKS.includes(type) ? 'cash_book' : type;
}

export function isCompany(request: StatementRequest): boolean {
  return request.docType === 'company_statement';
}

/** The key of a row in the gathered data. Ids repeat across banks, so a company statement puts the bank in front. */
export function txnRef(request: StatementRequest, txn: StatementTransaction): string {
  const id = text(txn.id);
  return id && isCompany(request) ? txnKey(txn.bankMc ?? request.managedClientId, id) : id;
}

export function issuerName(issuer: IssuerDetails): string {
  return issuer.legalName || ISSUER_DEFAULTS.legalName;
}

export function absoluteAmount(txn: StatementTransaction): number {
  return Math.abs(numberOr(txn.amount, 0));
}

/** Negative for money out, whichever sign the bank gave it. */
export function directedAmount(txn: StatementTransaction): number {
  return txn.direction === 'out' ? 0 - absoluteAmount(txn) : absoluteAmount(txn);
}

export function currencyOf(item: { currency?: string | null }): string {
  return item.currency || DASH;
}

/** How far the bank data reach: "up to 5 Mar 2025", or "up to 5 Mar 2025, 14:05". */
export function upTo(until: string): string {
  return `up to ${hasDayShape(until) ? shortDayText(until) : shortMomentText(Date.parse(until))}`;
}

/** Null until the upload has succeeded: a printed code must never point at a document that is not there. */
export function hostedAddress(doc: { capabilityUrl: string | null; hostStatus: string | null }): string | null {
  return doc.hostStatus === 'uploaded' ? doc.capabilityUrl : null;
}

/** Of accounts in one currency. Null where one of them is not known: it may hold the most. */
export function balanceOf(accounts: readonly StatementAccount[]): number | null {
  const isKnown = accounts.length > 0 && accounts.every(({ balance }) => isPresent(balance));
  return isKnown ? sumBy(accounts, (account) => numberOr(account.balance, 0)) : null;
}

/** The items of each currency, in code order. */
export function byCurrency<Item>(items: Iterable<Item>, codeOf: (item: Item) => string): [string, Item[]][] {
  return [...Map.groupBy(items, codeOf)].sort(([left], [right]) => compareText(left, right));
}

/** A figure as it is fingerprinted and signed: the currency's decimals, else two, and 0 for what is no number. */
export function sealedAmount(value: unknown, currency?: string | null): number {
  return roundTo(numberOr(value, 0), currencyDecimals(currency));
}

/** The same of a sum over several currencies, which has the most decimals that any of them has. */
export function sealedSum(value: unknown, currencies: readonly (string | null | undefined)[]): number {
  const [finest] = currencies.toSorted((left, right) => currencyDecimals(right) - currencyDecimals(left));
  return sealedAmount(value, finest);
}

export function withoutSpaces(value: string | null | undefined): string {
  return text(value).replace(/\s+/g, '');
}

const ENGLISH = new Intl.Collator('en');

/** The order that a reader expects. The language is fixed because fingerprints depend on it. */
export function compareLabels(left: string, right: string): number {
  return ENGLISH.compare(left, right);
}

/** "1,234.50", or with the decimals that the currency has. */
export function fmtNum(value: number, currency?: string | null): string {
  return formatNumber(value, currencyDecimals(currency));
}

/** "−1,234.50" or "1,234.50". What a sum leaves below half a cent has no sign. */
export function signed(value: number, currency?: string | null): string {
  return fmtNum(value, currency).replace('-', MINUS);
}

export function fingerprintOf(attested: object): string {
  return sha256Hex(stableStringify(attested));
}
