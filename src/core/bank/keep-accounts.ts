/*
 * Runs the accounts through `withPast` and gives that one result to the cache, the wallet store,
 * the signal and the caller, clearing the client's error before the signal goes out.
 */
import { signals } from '#core/base/signals';
import { withPast } from '#core/ledger/settled-balances';
import { saveWalletAccounts } from '#core/ledger/wallets';
import type { WalletAccount } from '#shared/bank-records';
import { clearError, readCache } from './read-cache';

/** What follows every good read of a bank's accounts. */
export function keepAccounts(mcId: number, read: WalletAccount[]): WalletAccount[] {
  const accounts = withPast(mcId, read);
  readCache().accountsByClient.keep(mcId, accounts);
  saveWalletAccounts(mcId, accounts);
  clearError(mcId);
  signals().accountsRead(mcId, accounts);
  return accounts;
}
