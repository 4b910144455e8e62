/** The portal's transaction lists, and the sync that writes them into the ledger. */

import { isDeepStrictEqual } from 'node:util';
import { perRun } from '#core/base/lifecycle';
import { signals } from '#core/base/signals';
import {
  lackedDays,
  newestStoredDay,
  noteUnreadHistory,
  setSyncState,
  type UnreadHistory,
  unreadHistoryOf,
} from '#core/ledger/history-state';
import { movementsRead } from '#core/ledger/settled-balances';
import { countStored } from '#core/ledger/transaction-lists';
import { cardThatPaid, keyOf, storedRecordOf, upsertTransactions } from '#core/ledger/transactions';
import { followRead } from '#core/payments/settle';
import { SingleFlights } from '#shared/async';
import type { BankTransaction, LackedDays, TransactionPage } from '#shared/bank-records';
import { now } from '#shared/clock';
import { getOrCreate } from '#shared/collections';
import { DAY_MS, utcDay } from '#shared/days';
import { errorText } from '#shared/errors';
import { numberOr, record } from '#shared/values';
import { listed } from '../errors';
import { clearError, copyOrThrow, readCache, recordError, txnKey } from '../read-cache';
import type { BankId, HistorySync, ListParams, SyncOptions } from '../records';
import { asLook, bankRequestsToSpare } from '../request-budget';
import { ensureProfileId, getKnownCards } from './accounts';
import { cardDigitsOf, combineRows, isReceivingSide, withSidesApart } from './combine';
import { fmtBankDate, toBankDate } from './dates';
import { normalizeTransaction } from './normalize';
import { apiPath, withQuery } from './paths';
import { call } from './session';

const PAGE_SIZE = 100;
const WHOLE_LIST_PAGE_SIZE = 200;
const MAX_PAGES = 500;
/** Money that came back lies this close to the payment that it gives back, and the two are told apart only together. */
const OVERLAP_PAGES = 10;
/** Of the first of those the other side may lie before them, so they only tell of the later ones, and keep what is stored. */
const PAGES_TO_COMPARE = 5;
/** Counting both ends, a card's window spans 89 days. */
const CARD_WINDOW_MS = 88 * DAY_MS;
const REFUSED_DATES = /date\s*(filter|range)|invalid.*date|future/is;

type Paging = Pick<TransactionPage, 'page' | 'limit'>;

const syncInFlight = perRun(() => new SingleFlights<string, HistorySync>());

function pagingOf({ page = 1, limit = PAGE_SIZE }: ListParams): Paging {
  return { page, limit };
}

function listQuery(params: ListParams) {
  const { page, limit } = pagingOf(params);
  const bankDate = (day?: string) => (day ? toBankDate(day) : undefined);
  return { limit, page, periodFrom: bankDate(params.periodFrom), periodTo: bankDate(params.periodTo) };
}

function pageKey(mcId: number, scope: string, params: ListParams): string {
  const { page, limit } = pagingOf(params);
  return txnKey(mcId, scope, page, limit, params.periodFrom, params.periodTo);
}

function toPage(rows: unknown, counts: { records: unknown; total: unknown }, params: ListParams): TransactionPage {
  const transfers = listed(rows).map(normalizeTransaction);
  return {
    transfers,
    records: numberOr(counts.records, transfers.length),
    total: numberOr(counts.total, transfers.length),
    ...pagingOf(params),
  };
}

function countsOf(page: unknown) {
  return { records: record(page).records, total: record(page).total_records };
}

async function liveOrCached(mcId: number, key: string, read: () => Promise<TransactionPage>): Promise<TransactionPage> {
  try {
    return readCache().txnPages.keep(key, await read());
  } catch (error) {
    return copyOrThrow(mcId, error, readCache().txnPages.find(key));
  }
}

/** A page of all the holder's accounts, as the bank has it now. */
export async function liveTransactions(mcId: number, params: ListParams = {}): Promise<TransactionPage> {
  const answer = record(await call(mcId, withQuery('/api/client/transactions/v2', listQuery(params))));
  return toPage(answer.transfers, countsOf(answer.page), params);
}

/** The same page, or the copy of an earlier one. */
export function getTransactions(mcId: number, params: ListParams = {}): Promise<TransactionPage> {
  return liveOrCached(mcId, pageKey(mcId, 'all', params), () => liveTransactions(mcId, params));
}

export function getAccountTransactions(
  mcId: number,
  accountNumber: string,
  params: ListParams = {},
): Promise<TransactionPage> {
  return liveOrCached(mcId, pageKey(mcId, `acct:${accountNumber}`, params), async () => {
    const path = apiPath`/api/client/${await ensureProfileId(mcId)}/customer_accounts/v2/${accountNumber}/payments`;
    const answer = record(await call(mcId, withQuery(path, listQuery(params))));
    return toPage(answer.account_payments ?? answer.transfers, countsOf(answer.page), params);
  });
}

export function getCardTransactions(mcId: number, cardId: BankId, params: ListParams = {}): Promise<TransactionPage> {
  const { periodFrom, periodTo } = params;

  async function readWindowEnding(end: number): Promise<TransactionPage> {
    const query = listQuery(params);
    query.periodFrom ??= fmtBankDate(end - CARD_WINDOW_MS);
    query.periodTo ??= fmtBankDate(end);
    const answer = record(await call(mcId, withQuery(apiPath`/api/client/cards/v2/${cardId}/transfers`, query)));
    const [page, meta] = [countsOf(answer.page), record(answer.meta)];
    const counts = {
      records: page.records ?? meta.records,
      total: page.total ?? meta.totalRecords ?? meta.total_records,
    };
    return toPage(answer.transfers ?? answer.account_payments ?? answer.records, counts, params);
  }

  const period = { periodFrom: periodFrom || 'last-89d', periodTo: periodTo || 'now' };
  return liveOrCached(mcId, pageKey(mcId, `card:${cardId}`, { ...params, ...period }), () =>
    readWindowEnding(now()).catch((error) => {
      if (periodFrom || periodTo || !REFUSED_DATES.test(errorText(error))) throw error;
      // East of the bank, our today may still be its tomorrow.
      return readWindowEnding(now() - DAY_MS);
    }),
  );
}

/** Every page, in the portal's order. One page that fails with no copy fails the whole read. */
export async function getAllTransactions(mcId: number, params: ListParams = {}): Promise<BankTransaction[]> {
  const limit = params.limit ?? WHOLE_LIST_PAGE_SIZE;
  const rows: BankTransaction[] = [];
  for (let page = 1; page <= MAX_PAGES; page++) {
    const { transfers } = await getTransactions(mcId, { ...params, page, limit });
    rows.push(...transfers);
    if (transfers.length < limit) break;
  }
  return rows;
}

/** Settles for the first page, and then for no rows, when the bank cannot be asked for more. */
async function buildCombinedList(mcId: number, params: ListParams): Promise<BankTransaction[]> {
  const firstPage = { ...params, page: 1, limit: WHOLE_LIST_PAGE_SIZE };
  const rows = await getAllTransactions(mcId, firstPage)
    .catch(async () => (await getTransactions(mcId, firstPage)).transfers)
    .catch(() => []);
  return withWallets(mcId, rows);
}

async function withWallets(mcId: number, rows: BankTransaction[]): Promise<BankTransaction[]> {
  const sides = withSidesApart(rows, (id) => storedRecordOf(mcId, String(id))?.direction === 'out');
  return withFormerCards(mcId, combineRows(sides, await getKnownCards(mcId).catch(() => null)));
}

/**
 * The bank lists active cards only. What the ledger knows of one that was closed since still holds for its payments, also for the last
 * ones, which are read after that.
 */
function withFormerCards(mcId: number, rows: BankTransaction[]): BankTransaction[] {
  const known = new Map<string, ReturnType<typeof cardThatPaid>>();
  return rows.map((row) => {
    const digits = row.walletKind === 'card' && !row.cardSettlement ? cardDigitsOf(row) : null;
    return digits ? { ...row, ...getOrCreate(known, digits, () => cardThatPaid(mcId, digits)) } : row;
  });
}

/** It never answers an earlier copy, which beside newer pages would hide what has come between them. */
async function livePage(mcId: number, page: number): Promise<BankTransaction[]> {
  const params = { page, limit: WHOLE_LIST_PAGE_SIZE };
  try {
    const { transfers } = readCache().txnPages.keep(pageKey(mcId, 'all', params), await liveTransactions(mcId, params));
    if (page === 1) clearError(mcId);
    return transfers;
  } catch (error) {
    // Without the newest page, what the screens show is a copy.
    if (page === 1) recordError(mcId, error);
    throw error;
  }
}

function isStored(mcId: number, row: BankTransaction | undefined): boolean {
  return row !== undefined && storedRecordOf(mcId, keyOf(row)) !== null;
}

/** What the bank gave of its list, with each row's wallet. Null when it gave nothing. */
interface HistoryRead {
  rows: BankTransaction[];
  /** What is still to be read of the whole list. Absent where only the latest movements were asked for. */
  unread?: UnreadHistory | null;
}

/** Where this Mac's own read broke off, unless a colleague has read the bank since: what their rows leave out lies elsewhere. */
function ownBreak(mcId: number): UnreadHistory | null {
  const before = unreadHistoryOf(mcId);
  return before && isDeepStrictEqual(before.lacks, lackedDays(mcId)) ? before : null;
}

/** What is still lacking once the rows are stored. */
function lackedBelow(mcId: number, rows: BankTransaction[], reachesStored: boolean): LackedDays | null {
  const readUntil = rows.at(-1)?.date ?? utcDay();
  const lacked = lackedDays(mcId);
  if (!reachesStored) return { from: lacked?.from ?? newestStoredDay(mcId), until: readUntil };
  if (!lacked || readUntil < lacked.from) return null;
  return readUntil < lacked.until ? { ...lacked, until: readUntil } : lacked;
}

/** Neighbouring pages of the bank's list, the newest first. */
interface Stretch {
  pages: BankTransaction[][];
  /** The first page below them. */
  next: number;
  /** The list ends with them, the bank gave no more, or the last of them reaches what is stored. */
  end: 'list' | 'refused' | 'stored';
}

async function readStretch(
  mcId: number,
  first: number,
  { untilStored = false, mayWait = false } = {},
): Promise<Stretch> {
  const pages: BankTransaction[][] = [];
  let next = first;
  while (next <= MAX_PAGES) {
    const page = mayWait && bankRequestsToSpare(mcId) === 0 ? null : await livePage(mcId, next).catch(() => null);
    if (!page) return { pages, next, end: 'refused' };
    pages.push(page);
    next += 1;
    if (page.length < WHOLE_LIST_PAGE_SIZE) break;
    if (untilStored && isStored(mcId, page.at(-1))) return { pages, next, end: 'stored' };
  }
  return { pages, next, end: 'list' };
}

/**
 * The whole list, or as much of it as the bank gives. Where an earlier read broke off, this one goes on from there once it has
 * what is new, so that even a history of more pages than an hour allows comes to its end.
 */
async function readHistory(mcId: number): Promise<HistoryRead | null> {
  const before = ownBreak(mcId);
  const news = await readStretch(mcId, 1, { untilStored: true });
  if (news.pages.length === 0) return null;
  const rows = news.pages.flat();
  if (news.end !== 'stored') {
    const unread = news.end === 'refused' ? { page: news.next, lacks: lackedBelow(mcId, rows, false) } : null;
    return { rows: await withWallets(mcId, rows), unread };
  }

  const first = Math.max(news.next, before ? before.page - OVERLAP_PAGES : 0);
  // Where nothing is lacking, these are read for news of older movements alone.
  const older = await readStretch(mcId, first, { mayWait: lackedDays(mcId) === null });
  rows.push(...older.pages.flat());
  const unread =
    older.end === 'refused'
      ? { page: Math.max(older.next, before?.page ?? 0), lacks: lackedBelow(mcId, rows, true) }
      : null;
  const toCompare = first > news.next ? older.pages.slice(0, PAGES_TO_COMPARE).flat() : [];
  const compared = new Set(toCompare.map(keyOf));
  return { rows: (await withWallets(mcId, rows)).filter((row) => !compared.has(keyOf(row))), unread };
}

/** The newest page alone, which is enough where it reaches what is stored. The whole list takes a request for each page. */
async function readLatest(mcId: number): Promise<HistoryRead | null> {
  const rows = await livePage(mcId, 1);
  if (isStored(mcId, rows.at(-1))) return { rows: await withWallets(mcId, rows) };
  // It stores them itself, and may be under way already.
  await syncBankHistory(mcId);
  return null;
}

/** The first page reads the whole list anew; the later ones cost no request. */
export async function getCombinedTransactions(mcId: number, params: ListParams = {}): Promise<TransactionPage> {
  const { page, limit } = pagingOf(params);
  const key = pageKey(mcId, 'combined', { ...params, page: 0, limit: 0 });
  async function build(): Promise<TransactionPage> {
    const transfers = await buildCombinedList(mcId, params);
    return { transfers, records: transfers.length, total: transfers.length, page: 0, limit: 0 };
  }
  const kept = page > 1 ? readCache().txnPages.find(key) : undefined;
  const whole = kept ?? (await liveOrCached(mcId, key, build));
  const transfers = whole.transfers.slice((page - 1) * limit, page * limit);
  return { transfers, records: transfers.length, total: whole.total, page, limit };
}

/**
 * Stores what can be read, which may be nothing. A caller that comes during a sync of the same kind shares its outcome. Nobody who
 * pays waits for a whole history, and whoever refreshes gets more than the latest movements.
 */
export function syncBankHistory(mcId: number, { latest = false }: SyncOptions = {}): Promise<HistorySync> {
  return syncInFlight().run(`${mcId} ${latest}`, async () => {
    const read = await (latest ? asLook(() => readLatest(mcId)) : readHistory(mcId));
    if (read) {
      upsertTransactions(mcId, read.rows);
      if (read.unread !== undefined) noteUnreadHistory(mcId, read.unread);
      followRead(mcId, read.rows);
    }
    const count = countStored(mcId);
    // The sync time tells people how fresh the ledger is, so only an answer of the bank that leaves no gap moves it.
    if (read && !lackedDays(mcId)) {
      setSyncState(mcId, count);
      movementsRead(mcId);
    }
    signals().historySynced(mcId);
    return { count };
  });
}

/** One transaction in full. It is asked for once in a session. */
export async function getTransactionDetail(mcId: number, transferId: BankId): Promise<BankTransaction> {
  const key = `${mcId}|${transferId}`;
  // The portal would tell of the side that paid.
  const received = isReceivingSide(transferId) ? storedRecordOf(mcId, String(transferId)) : null;
  const kept = received ?? readCache().txnDetail.find(key);
  if (kept) return kept;
  return readCache().txnDetail.keep(key, await readTransaction(mcId, transferId));
}

export async function readTransaction(mcId: number, transferId: BankId): Promise<BankTransaction> {
  return normalizeTransaction(record(await call(mcId, apiPath`/api/client/transactions/${transferId}`)));
}
