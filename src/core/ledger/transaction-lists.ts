/** The stored transactions as the screens list them: newest first, each with its category. */
import { scopeIds } from '#core/store/companies';
import { reportedKind } from '#core/store/companies/connections';
import { sql } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { bankName } from '#shared/bank-kinds';
import type {
  CategoryShare,
  CompanyTransaction,
  StoredQuery,
  StoredTransaction,
  TransactionFilter,
  TransactionPage,
} from '#shared/bank-records';
import { getOrCreate } from '#shared/collections';
import { integerOrNull, isPresent } from '#shared/values';
import { buildFilter, searchTerms } from './transaction-filter';
import { ONE_ROW, parseStored, type TransactionRow } from './transactions';

type DecoratedRow = Pick<
  TransactionRow,
  'managed_client_id' | 'data' | 'category' | 'category_source' | 'first_seen_at' | 'updated_at'
> & { split: string };

const DEFAULT_PAGE_SIZE = 100;
const WHOLE_LEDGER = 1_000_000;
const NEWEST_FIRST = 'date DESC, time DESC, managed_client_id, transfer_id DESC';

const DECORATED_COLUMNS = `managed_client_id, data, category, category_source, first_seen_at, updated_at, (
  SELECT json_group_array(
    json_object('category', part.category, 'cents', part.amount_cents, 'share', part.share)
    ORDER BY part.amount_cents DESC, part.category
  )
  FROM category_allocations AS part
  WHERE part.managed_client_id = txn.managed_client_id AND part.transfer_id = txn.transfer_id AND part.category <> ''
) AS split`;

export function countStored(mcIds: number | readonly number[], filter?: TransactionFilter | null): number {
  const { where, params } = buildFilter(mcIds, filter);
  return sql<number>(`SELECT count(*) FROM bank_transactions WHERE ${where}`).pluck().get(params) ?? 0;
}

function decorate(row: DecoratedRow): StoredTransaction {
  const split: CategoryShare[] = JSON.parse(row.split);
  return Object.assign(parseStored(row.data), {
    category: row.category,
    categorySource: row.category_source,
    categorySplit: split.length > 0 ? split : null,
    firstSeenAt: row.first_seen_at,
    updatedAt: row.updated_at,
  });
}

/** Each bank's newest rows come off its own index. One query over several banks would sort all of their rows. */
function newestRowIds(mcIds: number[], filter: TransactionFilter | undefined, offset: number, limit: number): number[] {
  if (mcIds.length === 0) return [];
  const banks = mcIds.map((mcId) => buildFilter(mcId, filter));
  const newestOfEach = banks.map(
    ({ where }) => `SELECT * FROM (
      SELECT rowid AS id, date, time, managed_client_id, transfer_id FROM bank_transactions
      WHERE ${where} ORDER BY ${NEWEST_FIRST} LIMIT @end
    )`,
  );
  const query = `SELECT id FROM (${newestOfEach.join(' UNION ALL ')}) ORDER BY ${NEWEST_FIRST} LIMIT @limit OFFSET @offset`;
  const params = banks.flatMap((bank) => bank.params);
  return sql<number>(query)
    .pluck()
    .all(params, { limit, offset, end: offset + limit });
}

/** The row ids of one page, and how many rows match in all. */
function findPage(mcIds: number[], filter: TransactionFilter | undefined, offset: number, limit: number) {
  if (searchTerms(filter).length === 0) {
    return { rowIds: newestRowIds(mcIds, filter, offset, limit), total: countStored(mcIds, filter) };
  }
  // A search reads every record, and counting apart would read them all a second time.
  const { where, params } = buildFilter(mcIds, filter);
  const all = sql<number>(`SELECT rowid FROM bank_transactions WHERE ${where} ORDER BY ${NEWEST_FIRST}`)
    .pluck()
    .all(params);
  return { rowIds: all.slice(offset, offset + limit), total: all.length };
}

function readPage<Row extends StoredTransaction>(
  mcIds: number[],
  query: StoredQuery,
  toRecord: (row: DecoratedRow) => Row,
): TransactionPage<Row> {
  const page = Math.max(1, integerOrNull(query.page) ?? 1);
  const limit = Math.max(0, integerOrNull(query.limit) ?? DEFAULT_PAGE_SIZE);
  const { rowIds, total } = findPage(mcIds, query.filter, (page - 1) * limit, limit);
  const transfers = sql<DecoratedRow>(`
    SELECT ${DECORATED_COLUMNS}
    FROM json_each(?) AS wanted CROSS JOIN bank_transactions AS txn ON txn.rowid = wanted.value
    ORDER BY wanted.key
  `)
    .all(JSON.stringify(rowIds))
    .map(toRecord);
  return { transfers, records: transfers.length, total, page, limit };
}

/** One page of one bank's transactions, newest first. */
export function getStored(mcId: number, query: StoredQuery = {}): TransactionPage<StoredTransaction> {
  return readPage([mcId], query, decorate);
}

/** All of one bank's transactions, newest first, each read only as it is taken. */
export function* eachStored(mcId: number): Generator<StoredTransaction> {
  const query = `SELECT ${DECORATED_COLUMNS} FROM bank_transactions AS txn WHERE managed_client_id = ? ORDER BY ${NEWEST_FIRST}`;
  for (const row of sql<DecoratedRow>(query).iterate(mcId)) yield decorate(row);
}

/** All of the company's transactions, bank after bank, each read only as it is taken. */
export function* eachStoredCompany(mcId: number): Generator<CompanyTransaction> {
  for (const bankMc of scopeIds(mcId)) {
    const bank = ownBankOf(bankMc);
    for (const txn of eachStored(bankMc)) yield Object.assign(txn, bank);
  }
}

/** The page to show in place of a late bank's. An empty first page is no copy at all. */
export function storedPage(
  mcId: number,
  params?: Pick<StoredQuery, 'page' | 'limit'> | null,
  filter?: TransactionFilter,
): TransactionPage<StoredTransaction> | null {
  const stored = getStored(mcId, { page: params?.page, limit: params?.limit, filter });
  return stored.total > 0 || stored.page > 1 ? stored : null;
}

type OwnBank = Pick<CompanyTransaction, 'bankMc' | 'bankKind' | 'ownBankName'>;

function ownBankOf(bankMc: number): OwnBank {
  const client = managed.get(bankMc);
  const bankKind = client ? reportedKind(client) : 'tolvik';
  return { bankMc, bankKind, ownBankName: bankName(bankKind) };
}

/** One page over all the banks of the managed client's company. */
export function getStoredCompany(mcId: number, query: StoredQuery = {}): TransactionPage<CompanyTransaction> {
  const onlyBank = query.filter?.bankMc;
  const mcIds = scopeIds(mcId).filter((id) => !isPresent(onlyBank) || id === Number(onlyBank));
  const banks = new Map<number, OwnBank>();
  return readPage(mcIds, query, (row) => {
    const bank = getOrCreate(banks, row.managed_client_id, () => ownBankOf(row.managed_client_id));
    return Object.assign(decorate(row), bank);
  });
}

export function allStoredCompany(mcId: number, filter?: TransactionFilter): CompanyTransaction[] {
  return getStoredCompany(mcId, { limit: WHOLE_LEDGER, filter }).transfers;
}

export function getStoredOne(mcId: number, transferId: string | number): StoredTransaction | null {
  const query = `SELECT ${DECORATED_COLUMNS} FROM bank_transactions AS txn WHERE ${ONE_ROW}`;
  const row = sql<DecoratedRow>(query).get(mcId, String(transferId));
  return row ? decorate(row) : null;
}
