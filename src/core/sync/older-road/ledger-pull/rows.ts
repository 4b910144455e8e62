/** From a pulled row to a transaction record: the bank's own when the network has it, else one made of its columns. */
import { blankTxn } from '#core/bank/api-connector/rows';
import { normalizePulledRow } from '#core/identity/pulled-rows';
import { keyOf } from '#core/ledger/transactions';
import type { BankTransaction } from '#shared/bank-records';
import { isOneOf, type JsonRecord, record, text, textOrNull } from '#shared/values';
import { txnOfColumns } from '../../appliers/bank/older-form';

export interface PulledTransaction {
  txn: BankTransaction;
  category: string | null;
  /** Where the record came from, or why the columns had to do. */
  source: 'payload' | 'no-payload' | 'key-mismatch';
}

/** The service's decimal columns may arrive as texts. */
export function toNum(value: unknown): number | null {
  if (typeof value === 'number') return Number.isFinite(value) ? value : null;
  return typeof value === 'string' && /^-?\d+(\.\d+)?$/.test(value) ? Number(value) : null;
}

/** A payload is a record that a device pushed, so what the ledger cannot do without stands for the rest. */
function isPlausibleTxn(payload: unknown): payload is BankTransaction {
  const { amount, currency, direction } = record(payload);
  return Number.isFinite(amount) && typeof currency === 'string' && isOneOf(direction, ['in', 'out', 'neutral']);
}

/** A reference made of a row's contents ("x:…") cannot be had again from the columns, so such a row is not built. */
function txnFromColumns(row: JsonRecord, accounts: Map<string, JsonRecord>): BankTransaction | null {
  const id = text(row.external_ref);
  const amount = toNum(row.amount);
  const account = accounts.get(text(row.bank_account_ref));
  const currency = text(account?.currency_code);
  if (!id || id.startsWith('x:') || amount === null || !account || !currency) return null;

  const accountName = text(account.account_name) || null;
  return {
    ...blankTxn(),
    id,
    ...txnOfColumns(row, { amount, currency, balance: toNum(row.bank_balance), isIncoming: row.type === 'Cr' }),
    accountName,
    accountType: account.type === 'credit_card' ? 'card' : 'account',
    walletKind: null,
    walletLabel: accountName,
    raw: { source: 'network-columns' },
    restoredFromColumns: true,
  };
}

/** `accounts` are the network's, by their reference. Null when the row gives no record. */
export function pulledTransaction(row: JsonRecord, accounts: Map<string, JsonRecord>): PulledTransaction | null {
  const payload = normalizePulledRow(row.payload);
  const isPlausible = isPlausibleTxn(payload);
  if (isPlausible && keyOf(payload) === text(row.external_ref)) {
    return { txn: { ...payload, raw: {} }, category: textOrNull(record(payload).category) || null, source: 'payload' };
  }
  const txn = txnFromColumns(row, accounts);
  return txn && { txn, category: null, source: isPlausible ? 'key-mismatch' : 'no-payload' };
}
