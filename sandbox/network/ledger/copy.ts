/** The service's copy of a company's ledger: what the pushes have left, and the pages in which it is read back. */
import { isDeepStrictEqual } from 'node:util';
import { type JsonRecord, numberOr, record, records, text } from '#shared/values';
import { refuse, requiredText } from '../refusals';

/**
 * Keeps a company's ledger as five maps and turns it into pages. A push goes through `checkChunk`
 * first, which only reads, and then through `storeChunk`, which drops what the chunk replaces
 * before it stores the new rows. Transactions take a path of their own, because their `updated_at`
 * decides what `pageOf` returns for a `since` query. The functions share no state but the copy
 * they are handed.
 */
const MAX_CHUNK_ROWS = 400;
const MAX_PAGE_ROWS = 1000;
const LISTS = ['bank_accounts', 'transactions', 'expenses', 'documents', 'txn_documents'] as const;

/** Each list's rows, by their connection and their reference. Documents belong to the company, not to a connection. */
export type LedgerCopy = Record<(typeof LISTS)[number], Map<string, JsonRecord>>;

export function emptyCopy(): LedgerCopy {
  return {
    bank_accounts: new Map(),
    transactions: new Map(),
    expenses: new Map(),
    documents: new Map(),
    txn_documents: new Map(),
  };
}

/**
 * The connection is part of the key, so two banks may use the same reference without overwriting
 * each other's rows.
 */
function rowKey(row: JsonRecord): string {
  return `${text(row.connection_uid)} ${requiredText(row, 'external_ref')}`;
}

export function checkChunk(chunk: JsonRecord): void {
  if (chunk.schema !== 'quendrill-reconcile-sync/v2') refuse(422, null, 'The schema is not known.');
  for (const name of ['transactions', 'expenses', 'documents']) {
    if (records(chunk[name]).length > MAX_CHUNK_ROWS) refuse(413, null, `Too many ${name} in one chunk.`);
  }
  // References are checked within the chunk alone. An account that an earlier push stored does not
  // count, so each chunk must list the accounts of its transactions again.
  const wallets = new Set(records(chunk.bank_accounts).map((account) => requiredText(account, 'app_wallet_id')));
  if (records(chunk.transactions).some((row) => !wallets.has(text(row.app_wallet_id))))
    refuse(422, null, 'A transaction names an account that the chunk does not list.');
  const documents = new Set(records(chunk.documents).map((document) => document.external_ref));
  if (records(chunk.txn_documents).some((link) => !documents.has(link.document_external_ref)))
    refuse(422, null, 'A link names a document that the chunk does not carry.');
  // A full mirror clears the connection's rows before storing. With two chunks, the second would
  // wipe what the first had brought.
  if (chunk.full_mirror && record(chunk.chunk).total !== 1) refuse(422, null, 'A full mirror is one chunk.');
}

/** A push without the bank's own row leaves the one that is kept. The time moves only with a change. */
function keepTransaction({ transactions }: LedgerCopy, row: JsonRecord, at: string): void {
  const kept = transactions.get(rowKey(row));
  // The kept payload fills in only when the row brings none: a push without a payload over a kept
  // one still ends with the kept one.
  const next = { ...row, bank_account_ref: row.app_wallet_id, payload: row.payload ?? kept?.payload ?? null };
  // The kept time is lent to the new row, so the comparison looks at everything except the time.
  // On a first push `kept` is undefined, nothing is equal, and the row is stored.
  if (isDeepStrictEqual(kept, { ...next, updated_at: kept?.updated_at })) return;
  transactions.set(rowKey(row), { ...next, updated_at: at });
}

function dropRows(rows: Map<string, JsonRecord>, isGone: (row: JsonRecord) => boolean): void {
  // A Map allows the visited entry to be deleted during the loop without skipping others.
  for (const [key, row] of rows) if (isGone(row)) rows.delete(key);
}

export function storeChunk(copy: LedgerCopy, chunk: JsonRecord, connectionUid: string | null, at: string): void {
  const rowsOf = (name: string): JsonRecord[] =>
    records(chunk[name]).map((row) => ({ ...row, connection_uid: connectionUid }));
  // A chunk without a connection has null here and so owns just the rows that were stored with
  // null.
  const isOurs = (row: JsonRecord) => row.connection_uid === connectionUid;
  if (chunk.full_mirror) for (const name of LISTS) dropRows(copy[name], isOurs);

  // Documents that were merged into another go, and so do their links, whichever connection
  // brought them.
  const folded = new Set(records(chunk.document_merges).map((merge) => requiredText(merge, 'from_ref')));
  const sent = new Set(records(chunk.documents).map((document) => document.external_ref));
  dropRows(copy.documents, (document) => folded.has(text(document.external_ref)));
  // A document travels with all its links, so those that it came with before are replaced.
  dropRows(
    copy.txn_documents,
    (link) => folded.has(text(link.document_external_ref)) || (isOurs(link) && sent.has(link.document_external_ref)),
  );

  // The wallet id doubles as the account's reference, since `rowKey` requires an `external_ref`.
  const accounts = rowsOf('bank_accounts').map((account) => ({ ...account, external_ref: account.app_wallet_id }));
  for (const row of accounts) copy.bank_accounts.set(rowKey(row), row);
  for (const row of rowsOf('transactions')) keepTransaction(copy, row, at);
  for (const row of rowsOf('expenses')) copy.expenses.set(rowKey(row), row);
  for (const row of records(chunk.documents)) copy.documents.set(rowKey(row), row);
  for (const row of rowsOf('txn_documents')) copy.txn_documents.set(rowKey(row), row);
}

/** `besides` is what the first page says of the company itself. */
export function pageOf(copy: LedgerCopy, query: Record<string, string>, besides: JsonRecord): JsonRecord {
  const page = numberOr(query.page, 1);
  const size = numberOr(query.per_page, 100);
  const since = query.since ? Date.parse(query.since) : 0;
  if (size > MAX_PAGE_ROWS || Number.isNaN(since)) refuse(422, null, 'The query is not valid.');
  const changed = [...copy.transactions.values()].filter((row) => Date.parse(text(row.updated_at)) >= since);
  // Pages count from 1: page 2 with a size of 100 takes the rows at index 100 to 199.
  const transactions = changed.slice((page - 1) * size, page * size);
  const meta = {
    total_transactions: changed.length,
    with_payload: transactions.filter((row) => row.payload).length,
    has_more: page * size < changed.length,
  };
  if (page > 1) return { transactions, meta };
  // The order matters: `transactions` comes after the lists and replaces the whole map's rows with
  // this page's.
  return {
    ...besides,
    ...Object.fromEntries(LISTS.map((name) => [name, [...copy[name].values()]])),
    transactions,
    meta,
  };
}
