/** What a bank connection's accounts and cards hold, from the bank or from the copies kept of its answers. */

import { accountAliases, last4Of } from '#core/ledger/wallet-identity';
import { loadCardBalance, loadWalletAccounts, loadWalletCards, snapshotWallets } from '#core/ledger/wallets';
import type { BankMoney, WalletAccount, WalletCard } from '#shared/bank-records';
import { parseStamp } from '#shared/stamps';
import { numberOrNull, text } from '#shared/values';
import { readCache } from './read-cache';
import * as router from './router';

export interface AccountBalance {
  id?: string;
  number: string;
  name: string;
  currency: string;
  amount: number | null;
  aliases: string[];
  /** When the bank gave the figure. */
  asOf: string | null;
}

export interface CardBalance {
  last4: string;
  name: string;
  currency: string;
  amount: number | null;
  asOf: string | null;
}

export interface BankBalances {
  accounts: AccountBalance[];
  cards: CardBalance[];
  available: boolean;
}

/** Without `fetchedAt`, a figure is as old as the stored wallet. */
interface CardRead {
  card: WalletCard;
  balance: BankMoney | null;
  fetchedAt?: number;
}

function walletAsOf(mcId: number, fetchedAt?: number): string | null {
  const at = fetchedAt ?? parseStamp(snapshotWallets(mcId)?.updated_at);
  return Number.isFinite(at) ? new Date(at).toISOString() : null;
}

function accountBalance(mcId: number, account: WalletAccount): AccountBalance {
  const id = text(account.id);
  return {
    ...(id && { id }),
    number: account.number,
    name: text(account.name),
    currency: account.currency,
    amount: numberOrNull(account.amount),
    aliases: accountAliases(account),
    // Accounts that were stored by an earlier version don't say.
    asOf: account.readAt ?? walletAsOf(mcId),
  };
}

function cardBalance(mcId: number, { card, balance, fetchedAt }: CardRead): CardBalance {
  return {
    last4: last4Of(card.shortNumber),
    name: card.name || 'Card',
    currency: balance?.currency || card.currency || 'EUR',
    amount: balance?.amount ?? null,
    asOf: balance && walletAsOf(mcId, fetchedAt),
  };
}

function balancesOf(mcId: number, listed: WalletAccount[], reads: CardRead[]): BankBalances {
  const accounts = listed.filter((each) => each.number && each.currency).map((each) => accountBalance(mcId, each));
  const cards = reads.map((read) => cardBalance(mcId, read)).filter(({ last4 }) => last4);
  return { accounts, cards, available: accounts.length + cards.length > 0 };
}

function cachedCardRead(mcId: number, card: WalletCard): CardRead {
  const copy = readCache().cardBalances.get(`${mcId}:${card.id}`);
  return { card, balance: copy?.value ?? null, fetchedAt: copy?.fetchedAt };
}

/** Asks the bank. Whatever it does not answer is left out. */
export async function fetchRealBalances(mcId: number): Promise<BankBalances> {
  const accounts = await router.getAccounts(mcId).catch(() => []);
  const reads: CardRead[] = [];
  for (const card of await router.getCards(mcId).catch(() => [])) {
    const balance = await router.getCardBalance(mcId, card.id).catch(() => null);
    reads.push({ ...cachedCardRead(mcId, card), balance });
  }
  return balancesOf(mcId, accounts, reads);
}

/** Never asks the bank: what it said since launch and, for accounts or cards that nobody has opened since, the stored wallet. */
export function lastKnownBalances(mcId: number): BankBalances {
  const { accountsByClient, cardsByClient } = readCache();
  const accounts = accountsByClient.get(mcId);
  // With the accounts just read, the wallet's time says nothing of its cards.
  const storedAt = accounts && Number.NaN;
  const reads = (cardsByClient.find(mcId) ?? loadWalletCards(mcId) ?? []).map((card): CardRead => {
    const cached = cachedCardRead(mcId, card);
    return cached.balance ? cached : { card, balance: loadCardBalance(mcId, card.id), fetchedAt: storedAt };
  });
  return balancesOf(mcId, accounts?.value ?? loadWalletAccounts(mcId) ?? [], reads);
}
