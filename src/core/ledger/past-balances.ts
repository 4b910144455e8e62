/** What accounts held on past days, by their movements. */
import { placeholders, sql } from '#core/store/db';
import { get } from '#core/store/managed-clients';
import type { BankTransaction, TransactionFilter, WalletAccount } from '#shared/bank-records';
import { sumBy } from '#shared/collections';
import { addDays, OPEN_END } from '#shared/days';
import { roundMoney } from '#shared/money';
import { CARD_SETTLEMENT } from '#shared/spending';
import { text } from '#shared/values';
import { lackedDays, unsettledSince } from './history-state';
import { accountMovements, DEFAULT_CURRENCY, historyFrom, movementsOf, signedSize } from './movements';
import { buildFilter } from './transaction-filter';
import { loadWalletAccounts } from './wallets';

type AccountName = Pick<WalletAccount, 'number' | 'currency'>;
type HeldAccount = AccountName & Pick<WalletAccount, 'amount' | 'settled'>;

/** With this behind a payment's key, the row of the fee that Revolut took for it has its own. */
export const FEE_KEY_END = ':fee';

/** Revolut takes its fee beside the amount that it books, and other banks within it. Rows of earlier versions lack the fee's own. */
const FEE_BESIDE = `json_valid(data) AND data ->> '$.fee.amount' AND NOT EXISTS (
  SELECT 1 FROM bank_transactions AS own WHERE own.managed_client_id = bank_transactions.managed_client_id
    AND own.transfer_id = bank_transactions.transfer_id || '${FEE_KEY_END}')`;

const isRevolut = (mcId: number) => get(mcId)?.bank_kind === 'revolut';

function feesBeside(mcId: number, filter: TransactionFilter, condition = 'TRUE'): number {
  if (!isRevolut(mcId)) return 0;
  const { where, params } = buildFilter(mcId, filter);
  const fees = sql<number>(
    `SELECT total(data ->> '$.fee.amount') FROM bank_transactions WHERE ${where} AND ${condition} AND ${FEE_BESIDE}`,
  );
  return fees.pluck().get(params) ?? 0;
}

const ON_HOLD = 'PENDING';
const IS_ON_HOLD = `instr(data, '"state":"${ON_HOLD}"')`;

/**
 * Whether the money has left the balance and is still to be booked. Revolut dates a payment by the day on which it is, so until
 * then it is of no past day.
 */
export function isOnHold(mcId: number, { date, state }: Pick<BankTransaction, 'date' | 'state'>): boolean {
  return state === ON_HOLD && text(date) >= unsettledSince() && isRevolut(mcId);
}

/** From when on the bank is read again for fees that lack their row. It lists a payment by the day on which it was begun. */
export function firstFeeBeside(mcId: number, since: string): string | null {
  if (!isRevolut(mcId)) return null;
  const first = sql<string | null>(
    `SELECT date(min(date), '-14 days') FROM bank_transactions
     WHERE managed_client_id = ? AND date >= ? AND ${FEE_BESIDE} AND data ->> 'state' = 'COMPLETED'`,
  );
  return first.pluck().get(mcId, since) ?? null;
}

interface ChangeBeside {
  managed_client_id: number;
  day: string;
  currency: string;
  change: number;
}

/** Several pockets of other currencies can share one number. */
function scopeOf(mcId: number, { number, currency }: AccountName): string {
  const alike = (loadWalletAccounts(mcId) ?? []).filter((each) => each.number === number);
  return alike.length > 1 ? `${number} - ${currency}` : number;
}

/** By how much its movements have changed an account after a day. */
export function changeAfter(mcId: number, account: AccountName, day: string): number {
  const scope = scopeOf(mcId, account);
  const later = { dateFrom: addDays(day, 1) };
  const change = sumBy(accountMovements(mcId, scope, later), signedSize);
  return change - feesBeside(mcId, { accountNumber: scope, ...later });
}

/** What is on hold since that day or before. */
function changeOnHold(mcId: number, account: AccountName, day: string): number {
  if (!isRevolut(mcId)) return 0;
  const held = { accountNumber: scopeOf(mcId, account), dateFrom: unsettledSince(), dateTo: day };
  return sumBy(movementsOf(mcId, held, IS_ON_HOLD), signedSize) - feesBeside(mcId, held, IS_ON_HOLD);
}

/** What an account holds by its movements. Its newest balance may be older or newer than they are. */
function heldByMovements(mcId: number, account: HeldAccount): number {
  const { amount, settled } = account;
  return settled ? settled.amount + changeAfter(mcId, account, settled.day) : amount;
}

/** What the newest balances have that no movement tells of yet, or the other way round. */
function changesUntold(mcIds: readonly number[], day: string): ChangeBeside[] {
  const changes = mcIds.flatMap((mcId) =>
    (loadWalletAccounts(mcId) ?? []).map((account) => {
      const change = roundMoney(account.amount - heldByMovements(mcId, account), account.currency);
      return { managed_client_id: mcId, day, currency: account.currency, change };
    }),
  );
  return changes.filter(({ change }) => change !== 0);
}

/**
 * By how much accounts changed otherwise than their banks' rows add up to: a prepaid card pays with money that has left them
 * before, and of Revolut's fees the oldest have no rows. What the newest balances have beyond the known movements is
 * today's, and so is what banks to the east date tomorrow.
 */
export function changesBeside(mcIds: readonly number[], from: string, today: string): ChangeBeside[] {
  // The plus and the open end keep SQLite from walking through all moves for the few of prepaid cards, which have an index.
  const changes = (change: string, of: readonly number[], condition: string) =>
    sql<ChangeBeside>(`
      SELECT managed_client_id, min(substr(date, 1, 10), ?) AS day, coalesce(nullif(currency, ''), '${DEFAULT_CURRENCY}') AS currency,
        total(${change}) AS change
      FROM bank_transactions
      WHERE managed_client_id IN (${placeholders(of)}) AND +direction IN ('in', 'out') AND date >= ? AND date < ? AND ${condition}
      GROUP BY 1, 2, 3
    `).all(today, ...of, from, OPEN_END);
  const atRevolut = mcIds.filter(isRevolut);
  return [
    ...changes("iif(direction = 'in', -abs(amount), abs(amount))", mcIds, `${CARD_SETTLEMENT} = 'prepaid'`),
    ...(atRevolut.length > 0 ? changes("-(data ->> '$.fee.amount')", atRevolut, FEE_BESIDE) : []),
    ...changesUntold(mcIds, today),
  ];
}

/**
 * An account's balance at the end of a day. Null before the stored history: that of its bank, as a quiet account held the same
 * all the while, or its own where some of the bank's movements could not be read.
 */
export function balanceAtEndOf(mcId: number, account: HeldAccount, day: string): number | null {
  const since = historyFrom(mcId, lackedDays(mcId) ? scopeOf(mcId, account) : '');
  if (since !== null && since > day) return null;
  const later = changeAfter(mcId, account, day) + changeOnHold(mcId, account, day);
  return roundMoney(heldByMovements(mcId, account) - later);
}
