/** What a bank tells of a transfer only when it is asked for that one. */
import type { BankTransaction } from '#shared/bank-records';
import { errorText } from '#shared/errors';
import type { StatementBank } from './records';

function isTransfer({ walletKind, type, isExchange }: BankTransaction): boolean {
  // A missing type is tested as empty text, so it does not rule the row out.
  return walletKind !== 'card' && !/card/i.test(type ?? '') && !isExchange;
}

export function needsDetail(row: BankTransaction): boolean {
  // Either field is enough to skip the row.
  return isTransfer(row) && !row.bankSwift && !row.partnerAddress;
}

export function isDetailBank({ mc }: StatementBank): boolean {
  // An empty or missing kind counts as this one.
  return (mc.bank_kind || 'tolvik') === 'tolvik';
}

export const KEPT_FOR_PAYMENTS = 'Tolvik keeps its last requests to the bank for payments';

export function isSignedOut(error: unknown): boolean {
  // The word boundaries keep 401 from matching inside a longer number.
  return /session expired|\b401\b|unauthori[sz]ed/i.test(errorText(error));
}
