/** What a bank tells of a transfer only when it is asked for that one. */
import type { BankTransaction } from '#shared/bank-records';
import { errorText } from '#shared/errors';
import type { StatementBank } from './records';

const DETAIL_FIELDS = [
  'partnerName',
  'partnerAccount',
  'partnerAddress',
  'partnerCountryCode',
  'bankName',
  'bankSwift',
  'bankAddress',
  'bankCountryCode',
  'intermediaryBankName',
  'intermediaryBankSwift',
  'benefCity',
  'feeName',
  'fee',
] as const satisfies (keyof BankTransaction)[];

function isTransfer({ walletKind, type, isExchange }: BankTransaction): boolean {
  return walletKind !== 'card' && !/card/i.test(type ?? '') && !isExchange;
}

export function needsDetail(row: BankTransaction): boolean {
  return isTransfer(row) && !row.bankSwift && !row.partnerAddress;
}

export function isDetailBank({ mc }: StatementBank): boolean {
  return (mc.bank_kind || 'tolvik') === 'tolvik';
}

/** The listed row keeps its figures; the answer only says more of the other side. */
export function withDetail(row: BankTransaction, answer: BankTransaction): BankTransaction {
  const told = DETAIL_FIELDS.filter((field) => answer[field]).map((field) => [field, answer[field]]);
  const documents = answer.documents.length > 0 ? answer.documents : row.documents;
  return { ...answer, ...row, ...Object.fromEntries(told), documents };
}

export function isSignedOut(error: unknown): boolean {
  return /session expired|\b401\b|unauthori[sz]ed/i.test(errorText(error));
}
