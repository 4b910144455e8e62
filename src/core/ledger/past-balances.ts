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
import {
  accountMovements,
  currencyCode,
  DEFAULT_CURRENCY,
  historyFrom,
  type Movement,
  movementsOf,
  signedSize,
} from './movements';
import { buildFilter } from './transaction-filter';
import { labelCcy, labelIsAccount, leadingNum } from './wallet-identity';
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

/** A pocket that shared the account's number may have been closed, so the number alone doesn't tell whose movement it is. */
function changeIn(currency: string, movements: readonly Movement[]): number {
  const own = movements.filter((movement) => (currencyCode(movement.currency) || currency) === currency);
  return sumBy(own, signedSize);
}

/** By how much its movements have changed an account after a day. */
export function changeAfter(mcId: number, account: AccountName, day: string): number {
  const scope = scopeOf(mcId, account);
  const later = { dateFrom: addDays(day, 1) };
  const change = changeIn(currencyCode(account.currency), accountMovements(mcId, scope, later));
  return change - feesBeside(mcId, { accountNumber: scope, ...later });
}

/** What is on hold since that day or before. */
function changeOnHold(mcId: number, account: AccountName, day: string): number {
  if (!isRevolut(mcId)) return 0;
  const held = { accountNumber: scopeOf(mcId, account), dateFrom: unsettledSince(), dateTo: day };
  const change = changeIn(currencyCode(account.currency), movementsOf(mcId, held, IS_ON_HOLD));
  return change - feesBeside(mcId, held, IS_ON_HOLD);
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

/** An account that its bank lists no more. */
type ClosedAccount = AccountName & { name: string; balance: number | null };

/** What the bank said that an account held after its last movements until a day, which may stand in any order. */
function balancesTold(mcId: number, label: string, day: string): number[] {
  return sql<number>(`
    SELECT balance FROM (
      SELECT data ->> '$.balanceAfter.amount' AS balance, rank() OVER (ORDER BY date DESC) AS place FROM bank_transactions
      WHERE managed_client_id = ? AND wallet_kind = 'account' AND wallet_label = ? AND date <= ?
        AND iif(json_valid(data), data ->> '$.balanceAfter.amount', NULL) IS NOT NULL
    ) WHERE place = 1
  `)
    .pluck()
    .all(mcId, label, day);
}

/**
 * The accounts that held money at the end of a day, and were emptied and closed since. A label whose last payment left some is of an
 * account that may go on under another. If debit cards drew on a closed one, its movements lack that, and its balance isn't known.
 */
export function accountsClosedSince(mcId: number, day: string): ClosedAccount[] {
  const listed = loadWalletAccounts(mcId);
  if (!listed) return [];
  const emptied = sql<{ label: string; currency: string }>(`
    SELECT DISTINCT wallet_label AS label, data ->> '$.balanceAfter.currency' AS currency FROM bank_transactions AS txn
    WHERE managed_client_id = ? AND date > ? AND wallet_kind = 'account'
      AND json_valid(data) AND data ->> '$.balanceAfter.amount' = 0
      AND NOT EXISTS (
        SELECT 1 FROM bank_transactions AS later
        WHERE later.managed_client_id = txn.managed_client_id AND later.wallet_label = txn.wallet_label AND later.date > txn.date
      )
  `).all(mcId, day);
  const isListed = (label: string, currency: string) =>
    listed.some(
      (account) => labelIsAccount(label, account) && currencyCode(account.currency) === currencyCode(currency),
    );
  return emptied
    .filter(({ label, currency }) => !isListed(label, currency))
    .map(({ label, currency }) => {
      const [number = label] = label.split(' ');
      const name = label.slice(number.length).replace(/^[ -]+/, '');
      // After its number, a portal's label has a name, which may have changed.
      const scope = leadingNum(label) && !labelCcy(label) ? number : label;
      const held = balanceAtEndOf(mcId, { number: scope, currency, amount: 0 }, day);
      const told = balancesTold(mcId, label, day);
      const isKnown = held !== null && (told.length === 0 || told.includes(held));
      return { number, currency, name, balance: isKnown ? held : null };
    })
    .filter(({ balance }) => balance !== 0);
}
