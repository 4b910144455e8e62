/** The stored transactions of each managed client. Nothing here sends an event: the caller knows what to tell the pages. */

import { signals } from '#core/base/signals';
import { txnQzid } from '#core/sharing/program-ids';
import { databaseNow, sql, transaction } from '#core/store/db';
import type { BankTransaction, ComplianceStatus, Direction, StoredTransaction, WalletKind } from '#shared/bank-records';
import type { CategorySource } from '#shared/categories';
import { CARD_SETTLEMENT } from '#shared/spending';
import { DETAIL_FIELDS } from '#shared/transfer-detail';
import { isPresent, isRecord, type JsonRecord, list, parseJson, recordOrNull } from '#shared/values';
import { bankQzidOf } from './bank-ids';
import { giveNotice, wantsNotices } from './write-notices';

/** A row of `bank_transactions`. */
export interface TransactionRow {
  managed_client_id: number;
  transfer_id: string;
  date: string | null;
  time: string | null;
  amount: number | null;
  currency: string | null;
  direction: Direction | null;
  wallet_kind: WalletKind | null;
  wallet_label: string | null;
  /** The record as JSON; see `storedData`. */
  data: string;
  first_seen_at: string | null;
  updated_at: string | null;
  category: string | null;
  category_source: string | null;
  counterparty_uid: string | null;
  compliance_status: ComplianceStatus | null;
  compliance_source: 'auto' | 'manual' | null;
  compliance_detail: string | null;
  compliance_computed_at: string | null;
  qzid: string | null;
}

export interface KeyedTransaction {
  key: string;
  txn: BankTransaction;
}

const KEY_NARRATIVE_LENGTH = 60;
export const ONE_ROW = 'managed_client_id = ? AND transfer_id = ?';

/** A row that comes again as it is stored is not written, which spares every index on the table. */
const UPSERT = `
  INSERT INTO bank_transactions (
    managed_client_id, transfer_id, date, time, amount, currency, direction, wallet_kind, wallet_label, data,
    qzid, first_seen_at, updated_at
  ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
  ON CONFLICT (managed_client_id, transfer_id) DO UPDATE SET
    date = excluded.date, time = excluded.time, amount = excluded.amount, currency = excluded.currency,
    direction = excluded.direction, wallet_kind = excluded.wallet_kind, wallet_label = excluded.wallet_label,
    data = excluded.data, qzid = coalesce(excluded.qzid, qzid), unconfirmed = 0,
    updated_at = iif(data IS excluded.data, updated_at, excluded.updated_at)
  WHERE unconfirmed OR (date, time, amount, currency, direction, wallet_kind, wallet_label, data, qzid) IS NOT (
    excluded.date, excluded.time, excluded.amount, excluded.currency, excluded.direction, excluded.wallet_kind,
    excluded.wallet_label, excluded.data, coalesce(excluded.qzid, qzid)
  )`;

/** What a bank's list often leaves out and its detail answer has. */
const MERGED_FIELDS = ['time', ...DETAIL_FIELDS, 'bankFee', 'reference'] as const;

/** The row's `transfer_id`. It travels to other devices, so its recipe never changes. */
export function keyOf(txn: Partial<BankTransaction>): string {
  if (isPresent(txn.id)) return String(txn.id);
  const narrative = txn.narrative?.slice(0, KEY_NARRATIVE_LENGTH);
  return `x:${[txn.date, txn.time, txn.amount, txn.currency, txn.partnerAccount, narrative, txn.walletLabel].join('|')}`;
}

/** What neither is stored with a record nor shared: the bank's own row, and what the ledger adds when it is read. */
const NOT_OF_THE_RECORD = {
  raw: undefined,
  firstSeenAt: undefined,
  updatedAt: undefined,
  category: undefined,
  categorySource: undefined,
  categorySplit: undefined,
};

/** The fields to store or share. Those left out stand as undefined, which JSON omits: over a ledger that is quicker. */
export function recordFields(txn: Partial<StoredTransaction>): JsonRecord {
  return { ...txn, ...NOT_OF_THE_RECORD };
}

export function storedData(txn: Partial<StoredTransaction>): string {
  return JSON.stringify(recordFields(txn));
}

/** The record in a row's `data`. Throws when the text is not JSON. */
export function parseStored(data: string): BankTransaction {
  const txn: BankTransaction = JSON.parse(data);
  txn.raw ??= {};
  return txn;
}

/** `parseStored` for passes that go on past a damaged row. */
export function parseStoredOrNull(data: string): BankTransaction | null {
  try {
    return parseStored(data);
  } catch {
    return null;
  }
}

function storedTextOf(mcId: number, key: string): string | undefined {
  return sql<string>(`SELECT data FROM bank_transactions WHERE ${ONE_ROW}`).pluck().get(mcId, key);
}

/** An id that cannot be derived now must not cost the rows: the program-id pass writes it later. */
function bankIdIfKnown(mcId: number): string | null {
  try {
    return bankQzidOf(mcId);
  } catch {
    return null;
  }
}

/** What is known from the vault alone is no less news to the log than what has changed. */
function isNews(mcId: number, key: string, data: string): boolean {
  const find = sql<string>(`SELECT data FROM bank_transactions WHERE ${ONE_ROW} AND NOT unconfirmed`).pluck();
  return find.get(mcId, key) !== data;
}

/** Writes the whole batch or nothing. Answers the number of records given, changed or not. */
export function upsertTransactions(mcId: number, txns: readonly BankTransaction[]): number {
  const batch = txns.map((row) => ({ key: keyOf(row), row, data: storedData(row) }));
  const bankId = bankIdIfKnown(mcId);
  const stamp = databaseNow();
  transaction(() => {
    const changed = wantsNotices(mcId) ? batch.filter(({ key, data }) => isNews(mcId, key, data)) : [];
    const upsert = sql(UPSERT);
    const written = batch.flatMap(({ key, row, data }) => {
      const columns = [row.date, row.time, row.amount, row.currency, row.direction, row.walletKind, row.walletLabel];
      const { changes } = upsert.run(mcId, key, ...columns, data, bankId && txnQzid(bankId, key), stamp, stamp);
      return changes > 0 ? key : [];
    });
    signals().transactionsWritten(mcId, written);
    if (changed.length > 0) giveNotice(mcId, { kind: 'txn', rows: changed.map(({ key, row }) => ({ key, row })) });
  });
  return txns.length;
}

function isBlank(value: unknown): boolean {
  return !isPresent(value) || value === '';
}

function isEmptyField(value: unknown): boolean {
  return isBlank(value) || (isRecord(value) && Object.keys(value).length === 0);
}

/** Fills the stored record's empty fields from the bank's detail answer. Answers whether it gained anything. */
export function mergeDetail(mcId: number, key: string, rich: Partial<BankTransaction>): boolean {
  const stored = recordOrNull(parseJson(storedTextOf(mcId, key)));
  if (!stored) return false;
  const gained: (keyof BankTransaction)[] = MERGED_FIELDS.filter(
    (field) => isEmptyField(stored[field]) && !isBlank(rich[field]),
  );
  if (rich.documents?.length && list(stored.documents).length === 0) gained.push('documents');
  if (gained.length === 0) return false;
  for (const field of gained) stored[field] = rich[field];
  sql(`UPDATE bank_transactions SET data = ?, updated_at = CURRENT_TIMESTAMP WHERE ${ONE_ROW}`).run(
    JSON.stringify(stored),
    mcId,
    key,
  );
  return true;
}

/** Notes that the bank no longer lists a transaction. The row stays. */
export function markBankGone(mcId: number, key: string, at: string): void {
  const update = `UPDATE bank_transactions SET data = json_set(data, '$.bankGone', ?) WHERE ${ONE_ROW}`;
  sql(update).run(at, mcId, key);
}

/** Whether the transaction is known from the vault alone, which whoever reads the ledger can write. */
export function isUnconfirmed(mcId: number, key: string): boolean {
  return sql(`SELECT 1 FROM bank_transactions WHERE ${ONE_ROW} AND unconfirmed`).get(mcId, key) !== undefined;
}

/** The log tells of a transaction whose row it does not write here. */
export function confirmTransaction(mcId: number, key: string): void {
  sql(`UPDATE bank_transactions SET unconfirmed = 0 WHERE ${ONE_ROW} AND unconfirmed`).run(mcId, key);
}

/** The readable transactions that meet a condition of our own, never one from outside. */
export function transactionsWhere(mcId: number, condition: string, ...values: string[]): KeyedTransaction[] {
  const query = `SELECT transfer_id AS key, data FROM bank_transactions WHERE managed_client_id = ? AND ${condition}`;
  return sql<{ key: string; data: string }>(query)
    .all(mcId, ...values)
    .flatMap(({ key, data }) => {
      const txn = parseStoredOrNull(data);
      return txn ? [{ key, txn }] : [];
    });
}

/** Oldest first, after as many as `offset`. */
export function getUncategorized(mcId: number, limit = 5000, offset = 0): KeyedTransaction[] {
  // For the order alone, SQLite would rather walk through the whole bank.
  return sql<Pick<TransactionRow, 'transfer_id' | 'data'>>(`
    SELECT transfer_id, data FROM bank_transactions INDEXED BY idx_bank_txns_category
    WHERE managed_client_id = ? AND category IS NULL ORDER BY date, time, transfer_id LIMIT ? OFFSET ?
  `)
    .all(mcId, limit, offset)
    .map((row) => ({ key: row.transfer_id, txn: parseStored(row.data) }));
}

/** The bank's record as it was stored; null when it is missing or damaged. */
export function storedRecordOf(mcId: number, key: string): BankTransaction | null {
  const data = storedTextOf(mcId, key);
  return data ? parseStoredOrNull(data) : null;
}

const CARD_FACTS = ['cardLast4', 'walletLabel', 'cardSettlement', 'cardTypeLocator', 'paymentCardTypeId'] as const;
type CardFacts = Pick<BankTransaction, (typeof CARD_FACTS)[number]>;

/** What the bank told of a card with its latest payment, also once it no longer lists the card. */
export function cardThatPaid(mcId: number, lastDigits: string): CardFacts | null {
  // The label comes off the index. Looking for the digits in the records would parse them all.
  const query = `
    SELECT ${CARD_FACTS.map((fact) => `data ->> '${fact}' AS ${fact}`).join(', ')} FROM bank_transactions
    WHERE managed_client_id = ? AND wallet_kind = 'card' AND wallet_label LIKE '%' || ? AND ${CARD_SETTLEMENT} IS NOT NULL
    ORDER BY date DESC, time DESC LIMIT 1`;
  return sql<CardFacts>(query).get(mcId, lastDigits) ?? null;
}

/** Null when the transaction is not stored. */
export function categoryOf(mcId: number, key: string): { category: string | null; source: string | null } | null {
  const query = `SELECT category, category_source AS source FROM bank_transactions WHERE ${ONE_ROW}`;
  return sql<{ category: string | null; source: string | null }>(query).get(mcId, key) ?? null;
}

/** Whether any row of a short list has a category or a split. A bank whose rows are all new costs no look at each. */
export function anyCategorised(mcId: number, keys: readonly string[]): boolean {
  // Joined one by one, each is found by its key. With an IN, SQLite may rather read an index of the whole bank.
  const listed = (table: string) =>
    `FROM json_each(@keys) AS wanted CROSS JOIN ${table} ON managed_client_id = @mcId AND transfer_id = wanted.value`;
  const query = `SELECT CASE WHEN
      EXISTS (
        SELECT 1 FROM bank_transactions INDEXED BY idx_bank_txns_category
        WHERE managed_client_id = @mcId AND category IS NOT NULL
      ) OR EXISTS (SELECT 1 FROM category_allocations WHERE managed_client_id = @mcId)
    THEN EXISTS (SELECT 1 ${listed('bank_transactions')} WHERE category IS NOT NULL)
      OR EXISTS (SELECT 1 ${listed('category_allocations')})
    END`;
  const asked = { mcId, keys: JSON.stringify(keys) };
  return sql<number>(query).pluck().get(asked) === 1;
}

export function setCategory(mcId: number, key: string, category: string | null, source: CategorySource | null): void {
  transaction(() => {
    const before = categoryOf(mcId, key);
    if (!before || (before.category === category && before.source === source)) return;
    sql(`
      UPDATE bank_transactions SET category = @category, category_source = @source,
        updated_at = iif(coalesce(category, '') <> @category, CURRENT_TIMESTAMP, updated_at)
      WHERE ${ONE_ROW}
    `).run(mcId, key, { category, source });
    categoriesWritten(mcId, [key]);
  });
}

export function clearCategory(mcId: number, key: string): void {
  transaction(() => {
    const { changes } = sql(`
      UPDATE bank_transactions SET category = NULL, category_source = NULL, updated_at = CURRENT_TIMESTAMP
      WHERE ${ONE_ROW} AND category IS NOT NULL
    `).run(mcId, key);
    if (changes > 0) categoriesWritten(mcId, [key]);
  });
}

/** For writers that changed categories or splits by their own SQL. */
export function categoriesWritten(mcId: number, keys: string[]): void {
  if (keys.length > 0) transaction(() => giveNotice(mcId, { kind: 'category', keys }));
}

/** Forgets everything that was read from the managed client's bank. */
export function clearStored(mcId: number): void {
  transaction(() => {
    for (const table of ['bank_transactions', 'bank_sync_state', 'bank_wallets']) {
      sql(`DELETE FROM ${table} WHERE managed_client_id = ?`).run(mcId);
    }
  });
}
