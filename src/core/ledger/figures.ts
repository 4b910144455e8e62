/** Sums over the stored transactions: by account, by card, by direction and by counterparty. */
import type { Steps } from '#core/base/steps';
import { flowSizes } from '#core/payments/returned';
import { scopeIds } from '#core/store/companies';
import { placeholders, sql } from '#core/store/db';
import { hasLeftSql } from '#core/store/has-left';
import { ownTransferSteps } from '#core/store/own-transfers';
import type { Balances } from '#shared/balances';
import type { StoredDay, TransactionFilter } from '#shared/bank-records';
import { maxBy, sumBy } from '#shared/collections';
import { addDays, dayRange, isDay, localDay, startOfMonth } from '#shared/days';
import { roundMoney } from '#shared/money';
import { isOwnMove, MARKED_OWN } from '#shared/spending';
import { supplierKey } from '#shared/supplier-names';
import { compareText } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { list, records, text } from '#shared/values';
import {
  accountMovements,
  currencyCode,
  DEFAULT_CURRENCY,
  historyFrom,
  type Movement,
  movementsOf,
  signedSize,
} from './movements';
import { BY_UNNAMED_CARD, buildFilter } from './transaction-filter';
import type { TransactionRow } from './transactions';
import { lastFourDigits } from './wallet-identity';

export interface WalletStatsQuery {
  /**
   * `walletStats` takes the local day when this is absent or not a day.
   */
  today?: string;
  /** For each account, a text that the labels of its transactions contain. */
  accounts?: string[];
  cards?: { id: string | number; last4?: string | null; currency?: string | null }[];
}

/**
 * The month figures run from the first of the month up to today, the others over 90 days that
 * include today.
 */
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
  /**
   * Money out only. What came in on the card is not subtracted.
   */
  spentByCurrency: Balances;
  countMonth: number;
  /**
   * Largest first, by the currency in which the card spent most.
   */
  byCategory: { category: string; count: number; totals: Balances }[];
  /** The bank has several cards and doesn't say of every payment which of them paid, so the figures may lack some. */
  isUntold?: true;
}

export interface WalletStats {
  accounts: AccountStats[];
  cards: CardStats[];
}

/**
 * A payment counts when either of the two matches.
 */
export interface CounterpartyQuery {
  account?: string | null;
  name?: string | null;
}

export interface CounterpartyHistory {
  count: number;
  totals: Balances;
}

type Days = Pick<TransactionFilter, 'dateFrom' | 'dateTo'>;

/**
 * Applies to accounts and to cards separately. What comes after the fortieth is left out.
 */
const MAX_WALLETS = 40;
const WINDOW_DAYS = 90;
const UNSORTED = 'Not sorted yet';

/**
 * Adds sizes whatever their currency or direction, so callers split the movements first.
 */
const totalOf = (movements: Movement[]) => roundMoney(sumBy(movements, ({ size }) => size));

/** On an account, whatever is not money in counts as money out. */
function flowOf(movements: Movement[]): { moneyIn: number; moneyOut: number } {
  return {
    moneyIn: totalOf(movements.filter(({ direction }) => direction === 'in')),
    moneyOut: totalOf(movements.filter(({ direction }) => direction !== 'in')),
  };
}

function accountStats(mcId: number, scope: string, today: string): AccountStats {
  // Both ends count: 89 days back plus today makes 90.
  const firstDay = addDays(today, 1 - WINDOW_DAYS);
  // Has no upper limit, so movements dated after today come along. They count in the daily
  // figures, under today, but not in the sums and counts, which use `recent`.
  const all = accountMovements(mcId, scope, { dateFrom: firstDay });
  const recent = all.filter(({ day }) => day <= today);
  const thisMonth = recent.filter(({ day }) => day >= startOfMonth(today));
  // What banks to the east date tomorrow has changed today's balance.
  const byDay = Map.groupBy(all, ({ day }) => (day < today ? day : today));
  // A day without movements gives 0, so the daily list has no gaps.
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

/**
 * Movements without a usable currency code join those of the fallback currency.
 */
function totalsByCurrency(movements: Movement[], fallback: string): Balances {
  const groups = Map.groupBy(movements, ({ currency }) => currencyCode(currency) || fallback);
  return Object.fromEntries(Array.from(groups, ([currency, group]) => [currency, totalOf(group)]));
}

function cardStats(mcId: number, card: Record<string, unknown>, month: Days, isOnlyCard: boolean): CardStats {
  const last4 = lastFourDigits(card.last4);
  const named = isOnlyCard ? { onlyCardLast4: last4 } : { cardLast4: last4 };
  // Without four digits there is nothing to search by, so the card gets empty figures.
  const movements = last4 ? movementsOf(mcId, { ...named, ...month }) : [];
  const spending = movements.filter(({ direction }) => direction === 'out');
  const fallback = currencyCode(card.currency) || DEFAULT_CURRENCY;
  const spentByCurrency = totalsByCurrency(spending, fallback);
  // Compares plain numbers, without converting. With 120 EUR and 80 USD the main currency is EUR,
  // and a category of 50 EUR then comes before one of 80 USD, which has no EUR. Sorting the codes
  // first makes a tie end the same way each time, and a card without spending takes its fallback.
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
  const month = { dateFrom: startOfMonth(today), dateTo: today };
  // Judged after the list has been cut to size. A sole card is searched for with another filter
  // than one of several.
  const isOnlyCard = cards.length === 1;
  // Searched only when there are several cards. The result goes on each of them, because such a
  // payment does not tell which card it belongs to.
  const isUntold = cards.length > 1 && movementsOf(mcId, { ...month, direction: 'out' }, BY_UNNAMED_CARD).length > 0;
  return {
    accounts: scopes.map((scope) => accountStats(mcId, text(scope), today)),
    cards: cards.map((card) => ({
      ...cardStats(mcId, card, month, isOnlyCard),
      ...(isUntold && { isUntold }),
    })),
  };
}

/** Newest first. */
export function storedDays(mcId: number): StoredDay[] {
  // Days without transactions are absent, not listed with a count of 0.
  return sql<StoredDay>(`
    SELECT date, count(*) AS count FROM bank_transactions WHERE managed_client_id = ? GROUP BY date ORDER BY date DESC
  `).all(mcId);
}

/** How many rows meet the condition, and their absolute amounts by currency. */
function sumRows(where: string, params: unknown[]): CounterpartyHistory {
  // `where` becomes part of the statement, so values belong in `params`, in the order of its
  // question marks. A null and an empty currency both count as the default one. `total` gives 0
  // where `sum` would give null.
  const groups = sql<{ code: string; count: number; total: number }>(`
    SELECT coalesce(nullif(currency, ''), '${DEFAULT_CURRENCY}') AS code, count(*) AS count, total(abs(amount)) AS total
    FROM bank_transactions WHERE ${where} GROUP BY code
  `).all(params);
  return {
    count: sumBy(groups, ({ count }) => count),
    totals: Object.fromEntries(groups.map(({ code, total }) => [code, total])),
  };
}

/**
 * One row of the query in `flowSince`, whose aliases must match these names.
 */
interface FlowRow extends Pick<TransactionRow, 'managed_client_id' | 'transfer_id' | 'category'> {
  direction: 'in' | 'out';
  /** Without its sign. */
  amount: number;
  currency: string;
  /** The bank marks it as an exchange, or as a move between the customer's own accounts. */
  isOwn: number | null;
}

export interface Flows {
  inByCcy: Balances;
  outByCcy: Balances;
}

/**
 * Money in and out of a company's banks since a day, up to today. What only moved within the company is neither, nor is what
 * came back. Run it `fromSnapshot`.
 */
export function* flowSince(mcIds: readonly number[], firstDay: string): Steps<Flows> {
  // The first id stands for the company in the two preparations below, while the query covers all
  // ids. An empty list ends here with no money either way.
  const [mcId] = mcIds;
  if (mcId === undefined) return { inByCcy: {}, outByCcy: {} };
  // This and the next step can pause, whereas the loop below does not. A snapshot keeps all three
  // reading the same state.
  const ownTransfers = yield* ownTransferSteps(mcId, firstDay);
  const sizeOf = yield* flowSizes(mcId);
  const flows: Record<FlowRow['direction'], Balances> = { in: {}, out: {} };
  const moves = sql<FlowRow>(`
    SELECT managed_client_id, transfer_id, direction, abs(amount) AS amount, category,
      coalesce(nullif(currency, ''), '${DEFAULT_CURRENCY}') AS currency, ${MARKED_OWN} AS isOwn
    FROM bank_transactions
    WHERE managed_client_id IN (${placeholders(mcIds)}) AND direction IN ('in', 'out') AND amount <> 0 AND date >= ? AND date < ?${hasLeftSql(mcIds)}
  `);
  // The ids, the first day and tomorrow fill the question marks in that order. The upper limit is
  // exclusive, so today still counts.
  for (const { category, isOwn, ...move } of moves.iterate(...mcIds, firstDay, addDays(localDay(), 1))) {
    // The key joins client and transfer id, so equal transfer ids at two banks stay apart.
    const crossBank = ownTransfers.has(txnKey(move.managed_client_id, move.transfer_id));
    if (isOwnMove({ category, sameProfile: Boolean(isOwn), crossBank })) continue;
    const size = sizeOf(move);
    // A payment that came back in full adds nothing. Skipping it also keeps its currency from
    // showing up with a total of 0.
    if (size === 0) continue;
    const flow = flows[move.direction];
    // Rounded at every step, so that binary remainders don't pile up: 0.1 and 0.2 give 0.3.
    flow[move.currency] = roundMoney((flow[move.currency] ?? 0) + size, move.currency);
  }
  return { inByCcy: flows.in, outByCcy: flows.out };
}

/** The payments since a day to one account number or name. */
export function counterpartyHistory(
  mcIds: number | readonly number[],
  counterparty: CounterpartyQuery,
  firstDay: string,
): CounterpartyHistory {
  // "AB12 3456" becomes "AB123456". The query takes the spaces out of the stored number as well.
  const account = text(counterparty.account).replace(/\s+/g, '') || null;
  // The query applies `supplier_key` to the stored name, so both functions must give equal keys
  // for equal names.
  const name = supplierKey(text(counterparty.name)) || null;
  // When only one is missing, it is bound as null. In SQL nothing equals null, so that half of the
  // condition matches no row.
  if (!account && !name) return { count: 0, totals: {} };
  const { where, params } = buildFilter(mcIds, { direction: 'out', dateFrom: firstDay });
  // `json_extract` raises an error on malformed JSON, hence the test before it. The brackets
  // matter too: AND binds tighter than OR, so without them a matching name would count whatever
  // its client, day or direction.
  const isCounterparty = `json_valid(data)
    AND (replace(json_extract(data, '$.partnerAccount'), ' ', '') = ? OR supplier_key(json_extract(data, '$.partnerName')) = ?)`;
  // The filter's own values come first, as its question marks do. Wrapping and flattening lets a
  // single id and a list go the same way.
  return sumRows(`${where} AND ${isCounterparty}${hasLeftSql([mcIds].flat())}`, [...params, account, name]);
}

export function counterpartyHistoryCompany(
  mcId: number,
  counterparty: CounterpartyQuery,
  firstDay: string,
): CounterpartyHistory {
  // Widens the search from the one bank to the ids that `scopeIds` gives for it.
  return counterpartyHistory(scopeIds(mcId), counterparty, firstDay);
}
