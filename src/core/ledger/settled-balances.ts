/**
 * What an account held on a past day follows from one balance and the movements. A bank tells the two one after the other, and so
 * do colleagues' devices, so the newest balance may count money that no movement tells of yet, or lack money that one does. Only
 * where a balance was the same before and after the movements were read do the two agree. From then on, the movements tell.
 */
import { perRun } from '#core/base/lifecycle';
import type { WalletAccount } from '#shared/bank-records';
import { isRecent } from '#shared/clock';
import { addDays, MINUTE_MS, startOfMonth, utcDay } from '#shared/days';
import { roundMoney } from '#shared/money';
import { lackedDays } from './history-state';
import { changeAfter } from './past-balances';
import { loadWalletAccounts, saveWalletAccounts } from './wallets';

/** Banks no longer list new movements of days that are further back. */
const SETTLED_AFTER_DAYS = 60;

const heldWhenRead = perRun(() => new Map<number, WalletAccount[]>());

function settle(mcId: number, account: WalletAccount): WalletAccount {
  const day = addDays(startOfMonth(addDays(utcDay(), -SETTLED_AFTER_DAYS)), -1);
  const amount = roundMoney(account.amount - changeAfter(mcId, account, day), account.currency);
  return { ...account, settled: { day, amount } };
}

/** All movements have just been read from the bank itself. Of a new bank, the accounts were read in the same minute. */
export function movementsRead(mcId: number): void {
  const accounts = loadWalletAccounts(mcId) ?? [];
  heldWhenRead().set(mcId, accounts);
  const isNew = ({ settled, readAt = '' }: WalletAccount) => !settled && isRecent(Date.parse(readAt), MINUTE_MS);
  if (!accounts.some(isNew)) return;
  saveWalletAccounts(
    mcId,
    accounts.map((account) => (isNew(account) ? settle(mcId, account) : account)),
  );
}

/** Accounts that were just read from the bank itself, with what is known of their past. */
export function withPast(mcId: number, accounts: readonly WalletAccount[]): WalletAccount[] {
  const lacks = lackedDays(mcId);
  return withSettled(mcId, accounts).map((account) => (lacks ? { ...account, lacks } : account));
}

function withSettled(mcId: number, accounts: readonly WalletAccount[]): WalletAccount[] {
  const stored = loadWalletAccounts(mcId) ?? [];
  const before = heldWhenRead().get(mcId) ?? [];
  heldWhenRead().delete(mcId);
  return accounts.map((account) => {
    if (before.some(({ id, amount }) => id === account.id && amount === account.amount)) return settle(mcId, account);
    const settled = stored.find(({ id }) => id === account.id)?.settled;
    return settled ? { ...account, settled } : account;
  });
}
