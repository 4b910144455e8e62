/** This run's copies of the last good bank reads, and each managed client's last failure. */
import { perRun } from '#core/base/lifecycle';
import type { BankMoney, BankTransaction, TransactionPage, WalletAccount, WalletCard } from '#shared/bank-records';
import { now } from '#shared/clock';
import { bankErrorText, wasOverLimit } from './errors';

interface CacheEntry<Value> {
  value: Value;
  fetchedAt: number;
}

class Copies<Key, Value> extends Map<Key, CacheEntry<Value>> {
  /** Keeps the value and answers it. */
  keep(key: Key, value: Value): Value {
    this.set(key, { value, fetchedAt: now() });
    return value;
  }

  find(key: Key): Value | undefined {
    return this.get(key)?.value;
  }

  keysFrom(prefix: string): Key[] {
    return [...this.keys()].filter((key) => String(key).startsWith(prefix));
  }

  deleteFrom(prefix: string): void {
    for (const key of this.keysFrom(prefix)) this.delete(key);
  }
}

export const readCache = perRun(() => ({
  accountsByClient: new Copies<number, WalletAccount[]>(),
  cardsByClient: new Copies<number, WalletCard[]>(),
  /** By "<managed client>:<card id>". */
  cardBalances: new Copies<string, BankMoney>(),
  /** By `txnKey`. */
  txnPages: new Copies<string, TransactionPage>(),
  /** By "<managed client>|<transfer id>". */
  txnDetail: new Copies<string, BankTransaction>(),
  lastErrors: new Map<number, { at: number; message: string; overLimit: boolean }>(),
}));

export function txnKey(mcId: number, scope: string, page: number, limit: number, from = '', to = ''): string {
  return [mcId, scope, page, limit, from, to].join('|');
}

/** Marks what the managed client shows as a copy. */
export function recordError(mcId: number, error: unknown): void {
  readCache().lastErrors.set(mcId, { at: now(), message: bankErrorText(error), overLimit: wasOverLimit(error) });
}

export function clearError(mcId: number): void {
  readCache().lastErrors.delete(mcId);
}

/** After a failed read: the copy, with the failure recorded, or the failure itself when there is no copy. */
export function copyOrThrow<Value>(mcId: number, error: unknown, copy: Value | null | undefined): Value {
  if (copy === null || copy === undefined) throw error;
  recordError(mcId, error);
  return copy;
}

export interface Staleness {
  accountsAt: number | null;
  cardsAt: number | null;
  hasAnyData: boolean;
  lastError: string | null;
  lastErrorAt: number | null;
  /** The last failure was this computer's own limit, so it says nothing of the bank. */
  overLimit: boolean;
}

export function getStaleness(mcId: number): Staleness {
  const { accountsByClient, cardsByClient, txnPages, lastErrors } = readCache();
  return {
    accountsAt: accountsByClient.get(mcId)?.fetchedAt ?? null,
    cardsAt: cardsByClient.get(mcId)?.fetchedAt ?? null,
    hasAnyData: accountsByClient.has(mcId) || cardsByClient.has(mcId) || txnPages.keysFrom(`${mcId}|`).length > 0,
    lastError: lastErrors.get(mcId)?.message ?? null,
    lastErrorAt: lastErrors.get(mcId)?.at ?? null,
    overLimit: lastErrors.get(mcId)?.overLimit ?? false,
  };
}

export function clearForClient(mcId: number): void {
  const cache = readCache();
  cache.accountsByClient.delete(mcId);
  cache.cardsByClient.delete(mcId);
  cache.lastErrors.delete(mcId);
  cache.cardBalances.deleteFrom(`${mcId}:`);
  cache.txnPages.deleteFrom(`${mcId}|`);
  cache.txnDetail.deleteFrom(`${mcId}|`);
}
