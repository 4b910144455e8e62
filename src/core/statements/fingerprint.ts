/**
 * The number that names a document, and the digest of what it attests. Whoever holds the same facts must arrive at the
 * same digest, years later too: the field names and their forms are fixed.
 */

import { currenciesOf, type VatGroup } from '#core/vat/summary/compute';
import { compactIban } from '#shared/iban';
import { isPresent, text } from '#shared/values';
import { payslipHash, settlementHash } from './print/payroll/fingerprints';
import { taxPackHash } from './print/tax-pack/fingerprint';
import type {
  AccountHolder,
  CashBookSection,
  StatementData,
  StatementMeta,
  StatementRequest,
  StatementRow,
} from './records';
import { sealedFigures } from './vat-return';
import {
  compareLabels,
  type DocumentKind,
  documentKind,
  fingerprintOf,
  isCompany,
  sealedSum,
  withoutSpaces,
} from './vocabulary';

/**
 * The record type demands an entry for each kind, so a new kind does not compile until it has a
 * prefix. Changing an entry changes the number that the same document gets when it is issued
 * again.
 */
const PREFIXES: Record<DocumentKind, string> = {
  payslip: 'QZY',
  tax_pack: 'QTP',
  payroll_settlement: 'QZS',
  payment_confirmation: 'QZP',
  account_card: 'QZK',
  account_certificate: 'QZC',
  cash_book: 'QCB',
  vat_return: 'QVR',
  vat: 'QZV',
  company_statement: 'QZG',
  bank: 'QZL',
};

/**
 * The short keys are part of the digest: renaming one gives the same transaction another
 * fingerprint. The id is turned into a string, so 12 and "12" attest alike, and a missing one is
 * null.
 */
function attestedRow({ txn }: StatementRow, withBank: boolean) {
  const row = {
    d: txn.date,
    t: txn.time,
    id: isPresent(txn.id) ? String(txn.id) : null,
    dir: txn.direction,
    a: txn.amount,
    c: txn.currency,
    n: txn.narrative,
    b: txn.balanceAfter,
  };
  // Only company statements span several banks, so only their rows name one. Elsewhere the key is
  // left out altogether, not set to null.
  return withBank ? { ...row, bk: txn.ownBankName } : row;
}

function attestedCashBook(cashBook: CashBookSection) {
  // Moves in any state but posted are attested apart, each with its state. Such a move that is
  // later posted leaves this list, and the digest changes.
  const uncounted = cashBook.moves.filter((move) => move.state !== 'posted');
  return {
    box: cashBook.box,
    open: cashBook.opening,
    bo: cashBook.boxOpening,
    bd: cashBook.boxOpenedAt,
    n0: cashBook.movesBefore,
    close: cashBook.closing,
    other: uncounted.map((move) => ({ id: move.id, d: move.date, s: move.state, a: move.amount })),
  };
}

/** What a confirmation attests beyond its row, so that one issued later, in another state, is another document. */
function attestedPayment({ transactions: [txn] }: StatementRequest): object {
  if (!txn) return {};
  const { partnerName, partnerAccount, reference, narrative, bankReference, state } = txn;
  // The narrative stands in only for a null or undefined reference; an empty reference is kept as
  // it is.
  return {
    pay: { party: partnerName, acct: partnerAccount, ref: reference ?? narrative, br: bankReference, st: state },
  };
}

/**
 * Shared by bank and company statements, cash books, confirmations and VAT returns; the last two
 * pass their extra facts in `more`. Accounts are sorted by number into a copy, so their order in
 * the request does not matter and the request stays untouched. `more` is spread last, so a key in
 * it that repeats an earlier one would replace that value.
 */
export function statementHash(request: StatementRequest, rows: readonly StatementRow[], more: object = {}): string {
  const company = isCompany(request);
  return fingerprintOf({
    holder: request.accountHolder,
    accounts: (request.accounts ?? []).toSorted((left, right) => compareLabels(left.number, right.number)),
    from: request.from,
    to: request.to,
    rows: rows.map((row) => attestedRow(row, company)),
    ...(company && { banks: request.banks ?? [] }),
    ...(request.cashBook && { cash: attestedCashBook(request.cashBook) }),
    ...more,
  });
}

/** The company name, when it says more than the holder's name does. */
export function distinctCompanyName(holder: AccountHolder | null | undefined): string | null {
  return holder?.companyName && holder.companyName !== holder.name ? holder.companyName : null;
}

/**
 * Covers identity and routing, not balances. An identifier that the holder lacks is left out rather than null. A card
 * says that it is one, since documents are archived by their fingerprints.
 */
export function certificateHash(request: StatementRequest): string {
  const { accountHolder: holder, accounts } = request;
  // Any falsy value is filtered out below, so an empty VAT number and a missing one give the same
  // digest.
  const identifiers = {
    company: distinctCompanyName(holder),
    reg: holder?.registrationNumber,
    vat: holder?.vatNumber,
    cid: holder?.customerId,
    uid: holder?.tolvikUid,
  };
  // Brings each account to one spelling, so that spaces in the number or a lower-case BIC do not
  // make another document of the same account.
  const routing = (accounts ?? []).map((account) => ({
    n: withoutSpaces(account.number),
    iban: compactIban(account.iban),
    bic: text(account.bic).toUpperCase(),
    c: text(account.currency),
  }));
  // Accounts are ordered by IBAN, or by number where there is none. The sort works in place, but
  // on the list just mapped, so the request keeps its order.
  return fingerprintOf({
    holder: holder?.name,
    address: holder?.address,
    ...Object.fromEntries(Object.entries(identifiers).filter(([, value]) => value)),
    accounts: routing.sort((left, right) => compareLabels(left.iban || left.n, right.iban || right.n)),
    ...(documentKind(request) === 'account_card' && { kind: 'card' }),
  });
}

function attestedVatGroup(group: VatGroup | undefined) {
  if (!group) return null;
  // Sums are sealed together with the currencies of the group's own buckets, so each figure must
  // be passed with the group it came from.
  const sealed = (sum: number) => sealedSum(sum, currenciesOf(group.buckets));
  return {
    taxable: sealed(group.totalTaxable),
    tax: sealed(group.totalTax),
    count: group.invoiceCount,
    claimable: sealed(group.claimable),
  };
}

export function vatStatementHash(request: StatementRequest, data: StatementData): string {
  const summary = data.vat?.summary;
  // A country carries its output and input tax with both invoice counts, so a changed number of
  // invoices shows in the digest even when the tax stays equal.
  const countries = (summary?.byCountry ?? []).map(({ country, output, input }) => ({
    c: country,
    o: sealedSum(output.totalTax, currenciesOf(output.buckets)),
    i: sealedSum(input.totalTax, currenciesOf(input.buckets)),
    oc: output.invoiceCount,
    ic: input.invoiceCount,
  }));
  // Without a summary the groups and the claimable total are null and the country list is empty.
  // Countries are sorted by code, so the order in which they were computed has no effect.
  return fingerprintOf({
    holder: request.accountHolder?.name,
    from: request.from,
    to: request.to,
    output: attestedVatGroup(summary?.output),
    input: attestedVatGroup(summary?.input),
    unlinked: attestedVatGroup(summary?.unlinked),
    claimableTotal: summary ? sealedSum(summary.claimableTotal, currenciesOf(summary.input.buckets)) : null,
    byCountry: countries.sort((left, right) => compareLabels(left.c, right.c)),
  });
}

/**
 * Cash books, bank and company statements take the default branch; what sets them apart is added
 * inside statementHash from the request itself.
 */
function hashOf(request: StatementRequest, rows: readonly StatementRow[], data: StatementData): string {
  switch (documentKind(request)) {
    case 'tax_pack':
      return taxPackHash(request);
    case 'payslip':
      return payslipHash(request);
    case 'payroll_settlement':
      return settlementHash(request);
    case 'account_certificate':
    case 'account_card':
      return certificateHash(request);
    case 'vat':
      return vatStatementHash(request, data);
    case 'payment_confirmation':
      return statementHash(request, rows, attestedPayment(request));
    case 'vat_return':
      return statementHash(request, rows, data.vatReturn ? sealedFigures(data.vatReturn) : {});
    default:
      return statementHash(request, rows);
  }
}

/** The issue stamp without its time. */
export function issueDate(issuedAt: string): string {
  // Cuts at the first comma: "3 May 2024, 14:20" gives "3 May 2024". A stamp without a comma is
  // only trimmed.
  return issuedAt.replace(/,.*/s, '').trim();
}

function compact(day: string | null | undefined): string {
  return text(day).replaceAll('-', '');
}

/**
 * The tail of the reference, after prefix and client. Payments, payslips and settlements are told
 * apart by day or period and id, with "na" where no id is left; a bank statement needs just its
 * two days, as in 20240501 and 20240531.
 */
function spanOf(request: StatementRequest, issuedAt: string): string[] {
  const { from, to, payslip, settlement, taxPack, cashBook } = request;
  const period = [compact(from), compact(to)];
  switch (documentKind(request)) {
    case 'payment_confirmation': {
      const [txn] = request.transactions;
      return [compact(txn?.date || from), text(txn?.id).replace(/\W/g, '') || 'na'];
    }
    case 'payslip':
      return [compact(payslip?.period || from), text(payslip?.id) || 'na'];
    case 'payroll_settlement':
      return [compact(settlement?.period || from), text(settlement?.id) || 'na'];
    case 'tax_pack':
      return [taxPack?.country || 'XX', ...period];
    case 'account_certificate':
    case 'account_card':
      // A certificate or card covers no period, so the day of issue takes its place.
      return [compact(issueDate(issuedAt))];
    case 'cash_book': {
      const box = text(cashBook?.box).replace(/[^A-Za-z0-9]/g, '');
      // Books of one period differ by currency and box. Only the last six letters or digits of the
      // box are used: "box-0012345" gives "012345".
      return [...period, text(cashBook?.currency), box.slice(-6) || 'na'];
    }
    default:
      return period;
  }
}

export function buildStatementMeta(
  request: StatementRequest,
  rows: readonly StatementRow[],
  data: StatementData,
): StatementMeta {
  // A bank statement of May 2024 for client 7 is numbered QZL-7-20240501-20240531. The contents
  // are not in the number, so changed rows give the same reference with another hash.
  const ref = [PREFIXES[documentKind(request)], data.refClientId, ...spanOf(request, data.issuedAt)].join('-');
  return { issuer: data.issuer, ref, hash: hashOf(request, rows, data), issuedAt: data.issuedAt };
}
