/** One statement over all the banks of a company, from what this computer holds. No bank is asked. */
import { allStoredCompany, countStored } from '#core/ledger/transaction-lists';
import { loadWalletAccounts } from '#core/ledger/wallets';
import { companyBanks, primaryOf } from '#core/store/companies';
import { reportedKind } from '#core/store/companies/connections';
import { jsonSetting } from '#core/store/settings';
import { bankName } from '#shared/bank-kinds';
import { unique } from '#shared/collections';
import type { ManagedClient } from '#shared/managed-client';
import { numberOr, record, records, text } from '#shared/values';
import type { StatementAccount, StatementRequest } from './records';

/**
 * The fields that are copied from a stored funding instruction to an account. Anything else in the
 * instruction is left behind, so a new detail has to be named here to reach a statement.
 */
const FUNDING_FIELDS = [
  'iban',
  'bic',
  'bankName',
  'intermediaryBic',
  'bankAddress',
  'bankCountry',
  'beneficiaryName',
] as const;

export type CompanyStatementInput = Pick<
  StatementRequest,
  'managedClientId' | 'format' | 'from' | 'to' | 'rangeLabel' | 'clientLabel' | 'accountHolder'
>;

function nameOf(bank: ManagedClient): string {
  return bankName(reportedKind(bank));
}

/**
 * One stored payment or one stored account is enough. A bank with neither is left out of the names
 * and the accounts, so the statement doesn't claim to cover it.
 */
function hasAnswered({ id }: ManagedClient): boolean {
  return countStored(id) > 0 || Boolean(loadWalletAccounts(id)?.length);
}

/** A bank's accounts, with how each is paid into if the bank has told that before. */
export function statementAccounts(mcId: number): StatementAccount[] {
  const fundingByNumber = record(jsonSetting(`lanternwick_funding:${mcId}`).get());
  return (loadWalletAccounts(mcId) ?? []).map(({ number, name, currency, amount, master }) => {
    const listed = records(fundingByNumber[number]);
    // Prefers the instruction in the account's currency, then the first one listed. With
    // instructions for USD and EUR, a EUR account gets the second and a GBP account falls back to
    // the USD one.
    const funding = listed.find((instruction) => instruction.currency === currency) ?? listed[0] ?? {};
    // Empty fields are skipped, so the account has no such key at all instead of a blank one.
    const known = FUNDING_FIELDS.filter((field) => funding[field]).map((field) => [field, text(funding[field])]);
    // An amount that is not a number is shown as 0.
    const balance = numberOr(amount, 0);
    return { number: text(number), name, currency, balance, master, ...Object.fromEntries(known) };
  });
}

function accountsAt(bank: ManagedClient): StatementAccount[] {
  const accounts = statementAccounts(bank.id).filter(({ currency }) => currency);
  // The bank's name also groups accounts later: withClosed in export/gather.ts makes the name in
  // the same way to put closed accounts beside these.
  return accounts.map((account) => ({ ...account, bank: nameOf(bank) }));
}

export function companyStatementRequest(input: CompanyStatementInput): StatementRequest {
  const { format, from, to, rangeLabel, clientLabel, accountHolder } = input;
  // The id that comes in may be that of any bank of the company. The request continues with the
  // primary one, so the result doesn't depend on where it was asked.
  const primaryId = primaryOf(Number(input.managedClientId));
  const answered = companyBanks(primaryId).filter(hasAnswered);
  // Two connections to the same kind of bank give one name here, while the accounts of both are
  // listed below.
  const banks = unique(answered.map(nameOf));
  return {
    managedClientId: primaryId,
    docType: 'company_statement',
    format,
    from,
    to,
    rangeLabel,
    clientLabel,
    accountHolder,
    transactions: allStoredCompany(primaryId, { dateFrom: from, dateTo: to }),
    banks,
    walletLabel: ['All banks', ...banks].join(' · '),
    accounts: answered.flatMap(accountsAt),
  };
}
