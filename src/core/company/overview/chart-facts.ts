/** Two years of a company's bank history, summed by day for its charts. */
import type { TransactionRow } from '#core/ledger/transactions';
import { walletAccounts } from '#core/ledger/wallets';
import { companyBanks, scopeSql } from '#core/store/companies';
import { reportedKind } from '#core/store/companies/connections';
import { placeholders, sql } from '#core/store/db';
import { crossBankOwnTransfers } from '#core/store/own-transfers';
import type { Balances } from '#shared/balances';
import { bankName } from '#shared/bank-kinds';
import type { ChartBank, ChartDay, ChartFacts, ChartSpend } from '#shared/chart-facts';
import { isOwnMove, isSpending, type SplitPart, scaleParts } from '#shared/chart-series/spending';
import { now } from '#shared/clock';
import { getOrCreate, maxBy } from '#shared/collections';
import { addDays, localDay } from '#shared/days';
import type { ManagedClient } from '#shared/managed-client';
import { round2, toCents } from '#shared/money';
import { compareText } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { guarded } from './guarded';

export const FACTS_DAYS = 730;

const UNCATEGORISED = 'Not categorised yet';

interface MoveRow extends Pick<TransactionRow, 'managed_client_id' | 'transfer_id' | 'category' | 'category_source'> {
  day: string;
  /** Without its sign. */
  amount: number;
  currency: string;
  direction: 'in' | 'out';
  isExchange: number | null;
  sameProfile: number | null;
}

type SplitRow = SplitPart & Pick<TransactionRow, 'managed_client_id' | 'transfer_id'>;

/** A bank's stored accounts whose balance is known. */
export function accountBalances(mcId: number): { number: string; currency: string; amount: number }[] {
  return walletAccounts(mcId).flatMap(({ number, currency, amount }) =>
    currency && typeof amount === 'number' ? { number: number ?? '', currency, amount } : [],
  );
}

/** The currency that the banks hold most of; without accounts, that of most transactions. */
export function mainCurrency(mcIds: readonly number[]): string | null {
  const held = new Map<string, number>();
  for (const { currency, amount } of mcIds.flatMap(accountBalances))
    held.set(currency, (held.get(currency) ?? 0) + Math.abs(amount));
  const [largest] = maxBy([...held], ([, amount]) => amount) ?? [];
  const mostUsed = sql<string>(`
    SELECT currency FROM bank_transactions WHERE managed_client_id IN (${placeholders(mcIds)}) AND currency <> ''
    GROUP BY currency ORDER BY count(*) DESC LIMIT 1
  `).pluck();
  return largest ?? mostUsed.get(...mcIds) ?? null;
}

function historyFrom(mcId: number): string | null {
  const query = `
    SELECT substr(min(date), 1, 10) FROM bank_transactions
    WHERE managed_client_id = ? AND direction IN ('in', 'out') AND date <> ''`;
  return sql<string | null>(query).pluck().get(mcId) ?? null;
}

function chartBank(client: ManagedClient): ChartBank {
  const balances: Balances = {};
  for (const { currency, amount } of guarded('the accounts', () => accountBalances(client.id)) ?? []) {
    balances[currency] = round2((balances[currency] ?? 0) + amount);
  }
  return {
    key: String(client.id),
    name: bankName(reportedKind(client)),
    historyFrom: guarded('the start of the history', () => historyFrom(client.id)),
    balances,
  };
}

function readMoves(mcId: number, from: string, today: string): MoveRow[] {
  const scope = scopeSql(mcId);
  return sql<MoveRow>(`
    SELECT managed_client_id, transfer_id, substr(date, 1, 10) AS day, abs(amount) AS amount,
      coalesce(nullif(currency, ''), 'EUR') AS currency, direction, category, category_source,
      iif(json_valid(data), data ->> 'isExchange', NULL) AS isExchange,
      iif(json_valid(data), data ->> 'sameProfile', NULL) AS sameProfile
    FROM bank_transactions
    WHERE ${scope.sql} AND direction IN ('in', 'out') AND amount <> 0 AND date >= ? AND date < ?
  `).all(...scope.args, from, addDays(today, 1));
}

/** By transaction, the largest part first. */
function readSplits(mcId: number): Map<string, SplitRow[]> {
  const scope = scopeSql(mcId);
  const rows = sql<SplitRow>(`
    SELECT managed_client_id, transfer_id, category, amount_cents AS cents FROM category_allocations
    WHERE ${scope.sql} ORDER BY amount_cents DESC
  `).all(...scope.args);
  return Map.groupBy(rows, (row) => txnKey(row.managed_client_id, row.transfer_id));
}

/** A category set by hand overrules a split that disagrees with it. */
function piecesOf(move: MoveRow, split: readonly SplitPart[] = []): SplitPart[] {
  const category = move.category || UNCATEGORISED;
  const [largest] = split;
  const isSplit = largest && (move.category_source !== 'manual' || largest.category === category);
  return isSplit ? scaleParts(split, toCents(move.amount)) : [{ category, cents: toCents(move.amount) }];
}

function plusCents(sum: number, cents: number): number {
  return (toCents(sum) + cents) / 100;
}

function byDayAndBank(a: ChartDay | ChartSpend, b: ChartDay | ChartSpend): number {
  return compareText(a.d, b.d) || compareText(a.b, b.b);
}

function sumMoves(mcId: number, from: string, today: string): Pick<ChartFacts, 'days' | 'spend'> {
  const crossBank = guarded('the own transfers', () => crossBankOwnTransfers(mcId, from, today));
  const splits = guarded('the splits', () => readSplits(mcId));
  const days = new Map<string, ChartDay>();
  const spend = new Map<string, ChartSpend>();

  for (const move of guarded('the transactions', () => readMoves(mcId, from, today)) ?? []) {
    const { category, direction } = move;
    const key = txnKey(move.managed_client_id, move.transfer_id);
    const cents = toCents(move.amount);
    const place = { d: move.day, b: String(move.managed_client_id), c: move.currency };
    const placeKey = `${place.d}|${place.b}|${place.c}`;
    const day = getOrCreate(days, placeKey, () => ({ ...place, net: 0, in: 0, out: 0 }));
    day.net = plusCents(day.net, direction === 'in' ? cents : -cents);

    const marks = { isExchange: !!move.isExchange, sameProfile: !!move.sameProfile, crossBank: crossBank?.has(key) };
    if (isOwnMove({ category, ...marks })) continue;
    day[direction] = plusCents(day[direction], cents);

    if (direction === 'in') continue;
    for (const piece of piecesOf(move, splits?.get(key)).filter(isSpending)) {
      const row = getOrCreate(spend, `${placeKey}|${piece.category}`, () => ({
        ...place,
        k: piece.category,
        a: 0,
        n: 0,
      }));
      row.a = plusCents(row.a, piece.cents);
      row.n += 1;
    }
  }
  return { days: [...days.values()].sort(byDayAndBank), spend: [...spend.values()].sort(byDayAndBank) };
}

/** Null for a company that is not on this Mac. */
export function chartFactsOf(mcId: number, time = now()): ChartFacts | null {
  const banks = companyBanks(mcId);
  if (banks.length === 0) return null;
  const today = localDay(time);
  const from = addDays(today, 1 - FACTS_DAYS);
  return { today, from, banks: banks.map(chartBank), ...sumMoves(mcId, from, today) };
}
