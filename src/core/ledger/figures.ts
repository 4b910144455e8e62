/** Sums over the stored transactions: by account, by card, by direction and by counterparty. */
import { scopeIds } from '#core/store/companies';
import { placeholders, sql } from '#core/store/db';
import { hasLeftSql } from '#core/store/has-left';
import { get } from '#core/store/managed-clients';
import { crossBankOwnTransfers } from '#core/store/own-transfers';
import type { Balances } from '#shared/balances';
import type { Direction, StoredDay, TransactionFilter, WalletAccount } from '#shared/bank-records';
import { maxBy, sumBy } from '#shared/collections';
import { addDays, dayRange, isDay, localDay, startOfMonth } from '#shared/days';
import { roundMoney } from '#shared/money';
import { CARD_SETTLEMENT, isOwnMove, MARKED_OWN } from '#shared/spending';
import { compareText } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { list, records, text } from '#shared/values';
import { buildFilter } from './transaction-filter';
import type { TransactionRow } from './transactions';
import { lastFourDigits } from './wallet-identity';
import { loadWalletAccounts } from './wallets';

export interface WalletStatsQuery {
  today?: string;
  /** For each account, a text that the labels of its transactions contain. */
  accounts?: string[];
  cards?: { id: string | number; last4?: string | null; currency?: string | null }[];
}

export interface AccountStats {
  scope: string;
  inMonth: number;
  outMonth: number;
  countMonth: number;
  in90: number;
  out90: number;
  count90: number;
  /** The last 90 days, oldest first. */
  daily: { date: string; net: number }[];
  /** The day of the account's oldest stored transaction. */
  historyFrom: string | null;
}

/** This month's spending. */
export interface CardStats {
  id: string;
  spentByCurrency: Balances;
  countMonth: number;
  byCategory: { category: string; count: number; totals: Balances }[];
}

export interface WalletStats {
  accounts: AccountStats[];
  cards: CardStats[];
}

export interface CounterpartyQuery {
  account?: string | null;
  name?: string | null;
}

export interface CounterpartyHistory {
  count: number;
  totals: Balances;
}

interface Movement extends Pick<TransactionRow, 'currency' | 'category'> {
  day: string;
  direction: Direction;
  /** Never negative. */
  size: number;
}

type AccountName = Pick<WalletAccount, 'number' | 'currency'>;
type HeldAccount = AccountName & Pick<WalletAccount, 'amount' | 'settled'>;

const MAX_WALLETS = 40;
const WINDOW_DAYS = 90;
const DEFAULT_CURRENCY = 'EUR';
const BY_DEBIT_CARD = `${CARD_SETTLEMENT} = 'debit'`;
const UNSORTED = 'Not sorted yet';

const totalOf = (movements: Movement[]) => roundMoney(sumBy(movements, ({ size }) => size));
const currencyCode = (written: unknown) => text(written).trim().toUpperCase();

/** `condition` is our own SQL over the rows that the filter leaves. */
function movementsOf(mcId: number, filter: TransactionFilter, condition = 'TRUE'): Movement[] {
  const { where, params } = buildFilter(mcId, filter);
  return sql<Movement>(`
    SELECT substr(date, 1, 10) AS day, abs(amount) AS size, currency, category,
      coalesce(nullif(direction, ''), iif(amount > 0, 'in', iif(amount < 0, 'out', 'neutral'))) AS direction
    FROM bank_transactions WHERE ${where} AND amount IS NOT NULL AND ${condition}${hasLeftSql([mcId])}
  `).all(params);
}

function historyFrom(mcId: number, scope: string): string | null {
  const { where, params } = buildFilter(mcId, { accountNumber: scope });
  const query = `SELECT substr(date, 1, 10) FROM bank_transactions WHERE ${where} AND date > '' ORDER BY date LIMIT 1`;
  return sql<string>(query).pluck().get(params) ?? null;
}

/** On an account, whatever is not money in counts as money out. */
function flowOf(movements: Movement[]): { moneyIn: number; moneyOut: number } {
  return {
    moneyIn: totalOf(movements.filter(({ direction }) => direction === 'in')),
    moneyOut: totalOf(movements.filter(({ direction }) => direction !== 'in')),
  };
}

/** A debit card has no money of its own: its payments leave the main account of their currency, or the only one. */
function bearsDebitCards(mcId: number, scope: string): string | null {
  const accounts = loadWalletAccounts(mcId) ?? [];
  const account = accounts.find(({ number, currency }) => scope === number || scope === `${number} - ${currency}`);
  const alike = accounts.filter(({ currency }) => currency === account?.currency);
  const bearer = alike.find(({ master }) => master) ?? (alike.length === 1 ? alike[0] : undefined);
  return account && bearer === account ? account.currency : null;
}

/** All that changed an account's balance: its own rows, and what was paid with the debit cards that draw on it. */
function accountMovements(
  mcId: number,
  scope: string,
  days: Pick<TransactionFilter, 'dateFrom' | 'dateTo'>,
): Movement[] {
  const own = movementsOf(mcId, { accountNumber: scope, ...days });
  const bears = bearsDebitCards(mcId, scope);
  if (!bears) return own;
  const byCard = movementsOf(mcId, { walletKind: 'card', ...days }, BY_DEBIT_CARD);
  return [...own, ...byCard.filter(({ currency }) => currencyCode(currency) === currencyCode(bears))];
}

const signedSize = ({ direction, size }: Movement) => (direction === 'in' ? size : -size);

/** Revolut takes its fee beside the amount that it books, and other banks within it. */
function feesBeside(mcId: number, filter: TransactionFilter): number {
  if (get(mcId)?.bank_kind !== 'revolut') return 0;
  const { where, params } = buildFilter(mcId, filter);
  const fees = sql<number>(
    `SELECT total(data ->> '$.fee.amount') FROM bank_transactions WHERE ${where} AND json_valid(data)`,
  );
  return fees.pluck().get(params) ?? 0;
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

/** What an account holds by its movements. Its newest balance may be older or newer than they are. */
function heldByMovements(mcId: number, account: HeldAccount): number {
  const { amount, settled } = account;
  return settled ? settled.amount + changeAfter(mcId, account, settled.day) : amount;
}

/** What the newest balances have that no movement tells of yet, or the other way round. */
function changesUntold(mcIds: readonly number[]): ChangeBeside[] {
  const day = localDay();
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
 * before, and Revolut takes its fee beside the amount. What the newest balances have beyond the known movements is today's. The days
 * are from the first to before the last.
 */
export function changesBeside(mcIds: readonly number[], from: string, until: string): ChangeBeside[] {
  // The plus keeps SQLite from walking through all moves for the few of prepaid cards, which have an index of their own.
  const changes = (change: string, of: readonly number[], condition: string) =>
    sql<ChangeBeside>(`
      SELECT managed_client_id, substr(date, 1, 10) AS day, coalesce(nullif(currency, ''), '${DEFAULT_CURRENCY}') AS currency,
        total(${change}) AS change
      FROM bank_transactions
      WHERE managed_client_id IN (${placeholders(of)}) AND +direction IN ('in', 'out') AND date >= ? AND date < ? AND ${condition}
      GROUP BY 1, 2, 3
    `).all(...of, from, until);
  const atRevolut = mcIds.filter((id) => get(id)?.bank_kind === 'revolut');
  return [
    ...changes("iif(direction = 'in', -abs(amount), abs(amount))", mcIds, `${CARD_SETTLEMENT} = 'prepaid'`),
    ...(atRevolut.length > 0 ? changes("-(data ->> '$.fee.amount')", atRevolut, 'json_valid(data)') : []),
    ...changesUntold(mcIds).filter(({ day }) => day >= from && day < until),
  ];
}

/** An account's balance at the end of a day. Null before the stored history. */
export function balanceAtEndOf(mcId: number, account: HeldAccount, day: string): number | null {
  const since = historyFrom(mcId, scopeOf(mcId, account));
  if (since !== null && since > day) return null;
  return roundMoney(heldByMovements(mcId, account) - changeAfter(mcId, account, day));
}

function accountStats(mcId: number, scope: string, today: string): AccountStats {
  const firstDay = addDays(today, 1 - WINDOW_DAYS);
  const recent = accountMovements(mcId, scope, { dateFrom: firstDay, dateTo: today });
  const thisMonth = recent.filter(({ day }) => day >= startOfMonth(today));
  const byDay = Map.groupBy(recent, ({ day }) => day);
  const netOf = (day: string) => sumBy(byDay.get(day) ?? [], signedSize);
  const { moneyIn: inMonth, moneyOut: outMonth } = flowOf(thisMonth);
  const { moneyIn: in90, moneyOut: out90 } = flowOf(recent);
  return {
    scope,
    inMonth,
    outMonth,
    countMonth: thisMonth.length,
    in90,
    out90,
    count90: recent.length,
    daily: dayRange(firstDay, today).map((date) => ({ date, net: roundMoney(netOf(date)) })),
    historyFrom: historyFrom(mcId, scope),
  };
}

function totalsByCurrency(movements: Movement[], fallback: string): Balances {
  const groups = Map.groupBy(movements, ({ currency }) => currencyCode(currency) || fallback);
  return Object.fromEntries(Array.from(groups, ([currency, group]) => [currency, totalOf(group)]));
}

function cardStats(mcId: number, card: Record<string, unknown>, today: string): CardStats {
  const cardLast4 = lastFourDigits(card.last4);
  const movements = cardLast4 ? movementsOf(mcId, { cardLast4, dateFrom: startOfMonth(today), dateTo: today }) : [];
  const spending = movements.filter(({ direction }) => direction === 'out');
  const fallback = currencyCode(card.currency) || DEFAULT_CURRENCY;
  const spentByCurrency = totalsByCurrency(spending, fallback);
  const main = maxBy(Object.keys(spentByCurrency).sort(), (currency) => spentByCurrency[currency] ?? 0) ?? fallback;
  const byCategory = Array.from(
    Map.groupBy(spending, ({ category }) => category?.trim() || UNSORTED),
    ([category, group]) => ({ category, count: group.length, totals: totalsByCurrency(group, fallback) }),
  ).sort(
    (one, other) =>
      (other.totals[main] ?? 0) - (one.totals[main] ?? 0) ||
      other.count - one.count ||
      compareText(one.category, other.category),
  );
  return { id: text(card.id), spentByCurrency, countMonth: spending.length, byCategory };
}

export function walletStats(mcId: number, query: WalletStatsQuery): WalletStats {
  const today = isDay(query.today) ? query.today : localDay();
  const scopes = list(query.accounts).slice(0, MAX_WALLETS);
  const cards = records(query.cards).slice(0, MAX_WALLETS);
  return {
    accounts: scopes.map((scope) => accountStats(mcId, text(scope), today)),
    cards: cards.map((card) => cardStats(mcId, card, today)),
  };
}

/** Newest first. */
export function storedDays(mcId: number): StoredDay[] {
  return sql<StoredDay>(`
    SELECT date, count(*) AS count FROM bank_transactions WHERE managed_client_id = ? GROUP BY date ORDER BY date DESC
  `).all(mcId);
}

/** How many rows meet the condition, and their absolute amounts by currency. */
function sumRows(where: string, params: unknown[]): CounterpartyHistory {
  const groups = sql<{ code: string; count: number; total: number }>(`
    SELECT coalesce(nullif(currency, ''), '${DEFAULT_CURRENCY}') AS code, count(*) AS count, total(abs(amount)) AS total
    FROM bank_transactions WHERE ${where} GROUP BY code
  `).all(params);
  return {
    count: sumBy(groups, ({ count }) => count),
    totals: Object.fromEntries(groups.map(({ code, total }) => [code, total])),
  };
}

interface FlowRow extends Pick<TransactionRow, 'managed_client_id' | 'transfer_id' | 'category'> {
  direction: 'in' | 'out';
  /** Without its sign. */
  amount: number;
  currency: string;
  /** The bank marks it as an exchange, or as a move between the customer's own accounts. */
  isOwn: number | null;
}

/** Money in and out of a company's banks since a day, up to today. What only moved within the company is neither. */
export function flowSince(mcIds: readonly number[], firstDay: string): { inByCcy: Balances; outByCcy: Balances } {
  const [mcId] = mcIds;
  const ownTransfers = mcId === undefined ? new Set<string>() : crossBankOwnTransfers(mcId, firstDay);
  const flows: Record<FlowRow['direction'], Balances> = { in: {}, out: {} };
  const moves = sql<FlowRow>(`
    SELECT managed_client_id, transfer_id, direction, abs(amount) AS amount, category,
      coalesce(nullif(currency, ''), '${DEFAULT_CURRENCY}') AS currency, ${MARKED_OWN} AS isOwn
    FROM bank_transactions
    WHERE managed_client_id IN (${placeholders(mcIds)}) AND direction IN ('in', 'out') AND amount <> 0 AND date >= ? AND date < ?${hasLeftSql(mcIds)}
  `);
  for (const { category, isOwn, ...move } of moves.iterate(...mcIds, firstDay, addDays(localDay(), 1))) {
    const crossBank = ownTransfers.has(txnKey(move.managed_client_id, move.transfer_id));
    if (isOwnMove({ category, sameProfile: Boolean(isOwn), crossBank })) continue;
    const flow = flows[move.direction];
    flow[move.currency] = roundMoney((flow[move.currency] ?? 0) + move.amount, move.currency);
  }
  return { inByCcy: flows.in, outByCcy: flows.out };
}

/** The payments since a day to one account number, or to exactly this name. */
export function counterpartyHistory(
  mcIds: number | readonly number[],
  counterparty: CounterpartyQuery,
  firstDay: string,
): CounterpartyHistory {
  const account = text(counterparty.account).replace(/\s+/g, '') || null;
  const name = text(counterparty.name).trim() || null;
  if (!account && !name) return { count: 0, totals: {} };
  const { where, params } = buildFilter(mcIds, { direction: 'out', dateFrom: firstDay });
  const isCounterparty = `json_valid(data)
    AND (replace(json_extract(data, '$.partnerAccount'), ' ', '') = ? OR json_extract(data, '$.partnerName') = ?)`;
  return sumRows(`${where} AND ${isCounterparty}${hasLeftSql([mcIds].flat())}`, [...params, account, name]);
}

export function counterpartyHistoryCompany(
  mcId: number,
  counterparty: CounterpartyQuery,
  firstDay: string,
): CounterpartyHistory {
  return counterpartyHistory(scopeIds(mcId), counterparty, firstDay);
}
