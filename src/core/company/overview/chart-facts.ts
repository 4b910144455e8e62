/** Two years of a company's bank history, summed by day for its charts. */
import { eachInSteps, promptly, type Steps } from '#core/base/steps';
import { untilDataChanges } from '#core/budget/inputs/shared-reads';
import { mayStillRead } from '#core/identity/access';
import { changesBeside } from '#core/ledger/past-balances';
import type { TransactionRow } from '#core/ledger/transactions';
import { loadWalletAccounts } from '#core/ledger/wallets';
import { flowSizes } from '#core/payments/returned';
import { companyBanks, primaryOf, scopeIds, scopeSql } from '#core/store/companies';
import { reportedKind } from '#core/store/companies/connections';
import { fromSnapshot, placeholders, sql } from '#core/store/db';
import { guarded, guardedSteps } from '#core/store/guarded';
import { hasLeftSql } from '#core/store/has-left';
import { ownTransferSteps } from '#core/store/own-transfers';
import type { Balances } from '#shared/balances';
import { bankName } from '#shared/bank-kinds';
import { NOT_CATEGORISED } from '#shared/categories';
import type { ChartBank, ChartDay, ChartFacts, ChartSpend } from '#shared/chart-facts';
import { getOrCreate, maxBy } from '#shared/collections';
import { addDays, addMonths, localDay, OPEN_END, startOfMonth } from '#shared/days';
import type { ManagedClient } from '#shared/managed-client';
import { roundMoney } from '#shared/money';
import {
  type CategoryAmount,
  categoryParts,
  isOwnMove,
  isSpending,
  MARKED_OWN,
  type SplitPart,
} from '#shared/spending';
import { compareText } from '#shared/text';
import { txnKey } from '#shared/txn-key';

/**
 * Today is one of them, so the first day lies 729 days back.
 */
export const FACTS_DAYS = 730;

/**
 * How many split rows are read before the work pauses to let others run.
 */
const ROWS_PER_STEP = 500;

interface MoveRow extends Pick<TransactionRow, 'managed_client_id' | 'transfer_id' | 'category' | 'category_source'> {
  day: string;
  /** Without its sign. */
  amount: number;
  currency: string;
  direction: 'in' | 'out';
  /** The bank marks it as an exchange, or as a move between the customer's own accounts. */
  isOwn: number | null;
}

type SplitRow = SplitPart & Pick<TransactionRow, 'managed_client_id' | 'transfer_id'>;

/** A bank's stored accounts whose balance is known. */
export function accountBalances(mcId: number): { number: string; currency: string; amount: number }[] {
  // An account without a currency or with an unknown balance is left out, while a balance of 0
  // stays in.
  return (loadWalletAccounts(mcId) ?? []).flatMap(({ number, currency, amount }) =>
    currency && typeof amount === 'number' ? { number: number ?? '', currency, amount } : [],
  );
}

/** The currency that the banks hold most of; without accounts, that of most transactions. */
export function mainCurrency(mcIds: readonly number[]): string | null {
  // Sizes are added without their sign, so an overdraft of 500 weighs as much as 500 held.
  // Currencies are compared by the bare number, with no exchange rate.
  const held = new Map<string, number>();
  for (const { currency, amount } of mcIds.flatMap(accountBalances))
    held.set(currency, (held.get(currency) ?? 0) + Math.abs(amount));
  const [largest] = maxBy([...held], ([, amount]) => amount) ?? [];
  // Rows without a currency are not counted. With no accounts and no such rows the result is null.
  const mostUsed = sql<string>(`
    SELECT currency FROM bank_transactions WHERE managed_client_id IN (${placeholders(mcIds)}) AND currency <> ''
    GROUP BY currency ORDER BY count(*) DESC LIMIT 1
  `).pluck();
  return largest ?? mostUsed.get(...mcIds) ?? null;
}

/**
 * The first day, as YYYY-MM-DD, of the moves that the charts can use. With no rows `min` yields
 * null, and so does this.
 */
export function historyFrom(mcId: number): string | null {
  const query = `
    SELECT substr(min(date), 1, 10) FROM bank_transactions
    WHERE managed_client_id = ? AND direction IN ('in', 'out') AND date <> ''`;
  return sql<string | null>(query).pluck().get(mcId) ?? null;
}

/**
 * Each read is guarded by itself, so one that fails leaves its own part empty and the bank still
 * appears. Accounts in the same currency are added up, and rounded at each step.
 */
function chartBank(client: ManagedClient): ChartBank {
  const balances: Balances = {};
  for (const { currency, amount } of guarded('the accounts', () => accountBalances(client.id)) ?? []) {
    balances[currency] = roundMoney((balances[currency] ?? 0) + amount, currency);
  }
  return {
    key: String(client.id),
    name: bankName(reportedKind(client)),
    historyFrom: guarded('the start of the history', () => historyFrom(client.id)),
    balances,
  };
}

/**
 * A month at a time, which costs less than row by row. What banks to the east date tomorrow comes last: it has left or reached
 * today's balance.
 */
function* eachMove(mcId: number, from: string, today: string, work: (move: MoveRow) => void): Steps {
  const scope = scopeSql(mcId);
  // The amount loses its sign because `direction` carries it, and an empty currency is read as
  // EUR. Both bounds are days, the upper one exclusive, so no row falls into two months.
  const moves = sql<MoveRow>(`
    SELECT managed_client_id, transfer_id, substr(date, 1, 10) AS day, abs(amount) AS amount,
      coalesce(nullif(currency, ''), 'EUR') AS currency, direction, category, category_source,
      ${MARKED_OWN} AS isOwn
    FROM bank_transactions
    WHERE ${scope.sql} AND direction IN ('in', 'out') AND amount <> 0 AND date >= ? AND date < ?${hasLeftSql(scope.args)}
  `);
  // With today at 15 June, the last pass starts on 1 June. Its next month, 1 July, lies after
  // today, so the upper bound is left open and later rows come too. If today is the 1st, one more
  // pass reads that day.
  let first = from;
  while (first <= today) {
    const next = startOfMonth(addMonths(first, 1));
    for (const move of moves.all(...scope.args, first, next <= today ? next : OPEN_END)) work(move);
    first = next;
    // Hands back control between months, so that a long history does not hold up everything else.
    yield;
  }
}

/** By transaction, the largest part first. */
function* readSplits(mcId: number): Steps<Map<string, SplitRow[]>> {
  const scope = scopeSql(mcId);
  const rows = sql<SplitRow>(`
    SELECT managed_client_id, transfer_id, category, amount_cents AS cents FROM category_allocations
    WHERE ${scope.sql} ORDER BY amount_cents DESC
  `);
  const splits = new Map<string, SplitRow[]>();
  // Rows arrive by falling amount and are appended, so each transaction's list keeps the largest
  // part first. The key needs the bank as well as the transfer id.
  yield* eachInSteps(rows.iterate(...scope.args), ROWS_PER_STEP, (row) => {
    getOrCreate(splits, txnKey(row.managed_client_id, row.transfer_id), () => []).push(row);
  });
  return splits;
}

function piecesOf(
  { category, category_source: categorySource, amount, currency }: MoveRow,
  split?: readonly SplitPart[],
): CategoryAmount[] {
  // A move without a category is counted as not categorised, so its spending is not lost from the
  // charts.
  return categoryParts({ category: category || NOT_CATEGORISED, categorySource, amount, currency }, split);
}

function byDayAndBank(a: ChartDay | ChartSpend, b: ChartDay | ChartSpend): number {
  return compareText(a.d, b.d) || compareText(a.b, b.b);
}

/** One day's sums at one bank in one currency. */
interface DaySums {
  day: ChartDay;
  /** By category. */
  spend: Map<string, ChartSpend>;
}

/** Moves come day by day, so most are of the same sums as the one before. */
function sumsByDay() {
  // `all` holds every group made, while `latest` merely saves a lookup when the next move has the
  // same day, bank and currency. All callers change the returned object in place.
  const all = new Map<string, DaySums>();
  let latest: DaySums | null = null;
  function sumsOf({
    day: d,
    managed_client_id,
    currency: c,
  }: Pick<MoveRow, 'day' | 'managed_client_id' | 'currency'>): DaySums {
    const b = String(managed_client_id);
    const last = latest?.day;
    if (latest && last?.d === d && last.b === b && last.c === c) return latest;
    latest = getOrCreate(all, `${d}|${b}|${c}`, () => ({
      day: { d, b, c, net: 0, in: 0, out: 0 },
      spend: new Map(),
    }));
    return latest;
  }
  return { all, sumsOf };
}

function* sumMoves(mcId: number, from: string, today: string): Steps<Pick<ChartFacts, 'days' | 'spend'>> {
  // Own transfers, flow sizes and splits are gathered first, because `count` needs all of them for
  // each move.
  const crossBank = yield* guardedSteps('the own transfers', () => ownTransferSteps(mcId, from, today));
  const sizeOf = yield* flowSizes(mcId);
  const splits = yield* guardedSteps('the splits', () => readSplits(mcId));
  const { all, sumsOf } = sumsByDay();

  const count = (move: MoveRow) => {
    const { category, direction, amount } = move;
    // Without own transfers or splits there is nothing to look up, so the work of building a key
    // for each row is saved.
    const key = crossBank?.size || splits?.size ? txnKey(move.managed_client_id, move.transfer_id) : '';
    const isLater = move.day > today;
    // A payment of 50 dated tomorrow lowers today's net by 50, and counts in neither `out` nor the
    // spending.
    const { day, spend } = sumsOf(isLater ? { ...move, day: today } : move);
    // The net changes before own moves are sorted out: money sent to another bank of the company
    // is no spending, yet it left this one. Moving this line below the next checks would break the
    // balances drawn from it.
    day.net += direction === 'in' ? amount : -amount;
    if (isLater) return;
    if (isOwnMove({ category, sameProfile: Boolean(move.isOwn), crossBank: crossBank?.has(key) })) return;
    // In and out take the size from `flowSizes`, which need not equal the amount that the net
    // took.
    const size = sizeOf(move);
    day[direction] += size;

    if (direction === 'in' || size === 0) return;
    for (const piece of piecesOf({ ...move, amount: size }, splits?.get(key))) {
      if (!isSpending(piece)) continue;
      const { d, b, c } = day;
      // A payment split 30 and 20 over two categories adds to two rows, and 1 to the count of
      // each. So the counts are of pieces, not of payments.
      const row = getOrCreate(spend, piece.category, () => ({ d, b, c, k: piece.category, a: 0, n: 0 }));
      row.a += piece.amount;
      row.n += 1;
    }
  };
  yield* guardedSteps('the transactions', () => eachMove(mcId, from, today, count));
  const beside = guarded('what the rows leave out', () => changesBeside(scopeIds(mcId), from, today));
  // These touch the net alone, and may make a day that no transaction made. So the groups are
  // listed after this loop.
  for (const row of beside ?? []) sumsOf(row).day.net += row.change;
  const sums = [...all.values()];
  // Sums of decimals are off by a hair.
  const whole = (amount: number, { c }: ChartDay | ChartSpend) => roundMoney(amount, c);
  // Rounding waits until everything is added, so that small errors do not pile up: 0.1 + 0.2 ends
  // as 0.3. Copies are returned, and the groups stay as they were.
  return {
    days: sums
      .map(({ day }) => ({ ...day, net: whole(day.net, day), in: whole(day.in, day), out: whole(day.out, day) }))
      .sort(byDayAndBank),
    spend: sums
      .flatMap(({ spend }) => [...spend.values()])
      .map((row) => ({ ...row, a: whole(row.a, row) }))
      .sort(byDayAndBank),
  };
}

/** Null for a company that is not on this Mac. Run it `fromSnapshot`. */
export function* chartFactsOf(mcId: number): Steps<ChartFacts | null> {
  const banks = companyBanks(mcId);
  if (banks.length === 0) return null;
  // Today is read once and handed on, so that a run across midnight keeps to one day throughout.
  const today = localDay();
  const from = addDays(today, 1 - FACTS_DAYS);
  return { today, from, banks: banks.map(chartBank), ...(yield* sumMoves(mcId, from, today)) };
}

/** Today's facts, for those who only draw them. They share them: do not change them. */
export function sharedChartFacts(mcId: number): Promise<ChartFacts | null> {
  // Any bank of a company leads to its primary, so they all share one result. The day is part of
  // the key because both ends of the range move at midnight.
  const primary = primaryOf(mcId);
  return untilDataChanges(['charts', primary, localDay()], () => promptly(fromSnapshot(chartFactsOf(primary))));
}

/** The charts are most of what the Overview waits for. */
export async function readChartsAhead(mcId: number): Promise<void> {
  // Without the right to read transactions nothing is computed. The result is dropped here; what
  // counts is that the next caller finds it ready.
  if (mayStillRead(mcId, 'txn.read')) await sharedChartFacts(mcId);
}
