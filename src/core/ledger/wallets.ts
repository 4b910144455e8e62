/** The accounts, cards and card balances last read from each managed client's bank. */
import { perRun } from '#core/base/lifecycle';
import { reportedKind } from '#core/store/companies/connections';
import { sql, transaction, uncounted } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import type { BankMoney, WalletAccount, WalletCard } from '#shared/bank-records';
import { isRecord, parseJson } from '#shared/values';
import { dedupeAccounts, isNetworkWalletId, oneMainAccount, withoutNetworkCopies } from './wallet-identity';
import { giveNotice, wantsNotices } from './write-notices';

/** Each is written on its own. */
interface WalletColumns {
  accounts: WalletAccount[];
  cards: WalletCard[];
  balances: Record<string, BankMoney>;
}

const state = perRun(() => ({ readsBankHere: (_mcId: number): boolean => false }));

/** Installs the answer to whether this Mac reads a bank itself. While it does, the network's copies are not shown. */
export function onReadsBankHere(predicate: (mcId: number) => boolean): void {
  state().readsBankHere = predicate;
}

export function readsBankHere(mcId: number): boolean {
  try {
    return state().readsBankHere(mcId);
  } catch {
    // Showing a copy too many is better than showing no wallet at all.
    return false;
  }
}

/** Null when nothing readable is stored. What is readable is trusted to be what `write` wrote. */
function read<Column extends keyof WalletColumns>(mcId: number, column: Column): WalletColumns[Column] | null {
  const query = `SELECT ${column} FROM bank_wallets WHERE managed_client_id = ?`;
  const stored = parseJson(sql<string | null>(query).pluck().get(mcId));
  const hasShape = column === 'balances' ? isRecord(stored) : Array.isArray(stored) && stored.every(isRecord);
  return hasShape ? (stored as WalletColumns[Column]) : null;
}

/** Without the time at which the bank was read, which changes no figure. */
function figuresIn(value: object | null): string {
  return JSON.stringify(value, (key, part) => (key === 'readAt' ? undefined : part));
}

function write(mcId: number, column: keyof WalletColumns, value: object): void {
  const confirms = column === 'accounts' ? ', unconfirmed = 0' : '';
  const save = () => {
    sql(`
      INSERT INTO bank_wallets (managed_client_id, ${column}, updated_at) VALUES (?, ?, CURRENT_TIMESTAMP)
      ON CONFLICT (managed_client_id) DO UPDATE SET
        ${column} = excluded.${column}, updated_at = excluded.updated_at${confirms}
    `).run(mcId, JSON.stringify(value));
  };
  const isNews = areAccountsUnconfirmed(mcId) || figuresIn(value) !== figuresIn(read(mcId, column));
  if (isNews) save();
  else uncounted(save);
}

function withoutRaw(entries: readonly (WalletAccount | WalletCard)[]): object[] {
  return entries.map(({ raw, ...kept }) => kept);
}

function shown<Entry extends WalletAccount | WalletCard>(mcId: number, stored: Entry[]): Entry[] {
  const kept = readsBankHere(mcId) ? stored.filter((entry) => !isNetworkWalletId(entry.id)) : stored;
  return kept.map((entry) => ({ ...entry, raw: entry.raw ?? {} }));
}

/** The list exactly as stored, with the network's copies and any repeats. */
export function walletAccounts(mcId: number): WalletAccount[] {
  return read(mcId, 'accounts') ?? [];
}

/** Whether the accounts are known from the vault alone, which whoever reads the ledger can write. */
export function areAccountsUnconfirmed(mcId: number): boolean {
  return sql('SELECT 1 FROM bank_wallets WHERE managed_client_id = ? AND unconfirmed').get(mcId) !== undefined;
}

/** The list exactly as stored, with the network's copies. */
export function walletCards(mcId: number): WalletCard[] {
  return read(mcId, 'cards') ?? [];
}

export function loadWalletAccounts(mcId: number): WalletAccount[] | null {
  const stored = read(mcId, 'accounts');
  if (!stored) return null;
  const client = managed.get(mcId);
  return oneMainAccount(withoutNetworkCopies(dedupeAccounts(shown(mcId, stored))), client && reportedKind(client));
}

/**
 * The currency of an account from which money of the wanted one cannot go: no bank converts a payment on its way. Null where
 * it can, also since accounts in several currencies share a number, and where the account is not known.
 */
export function otherCurrencyOf(mcId: number, accountNumber: string, wanted: string): string | null {
  const named = (loadWalletAccounts(mcId) ?? []).filter(({ number }) => number === accountNumber);
  const currencies = named.flatMap(({ currency }) => currency.toUpperCase() || []);
  return currencies.includes(wanted.toUpperCase()) ? null : (currencies[0] ?? null);
}

export function saveWalletAccounts(mcId: number, accounts: WalletAccount[]): void {
  transaction(() => {
    const previous = wantsNotices(mcId) ? (loadWalletAccounts(mcId) ?? []) : [];
    write(mcId, 'accounts', withoutRaw(accounts));
    giveNotice(mcId, { kind: 'accounts', accounts, previous });
  });
}

export function loadWalletCards(mcId: number): WalletCard[] | null {
  const stored = read(mcId, 'cards');
  return stored && withoutNetworkCopies(shown(mcId, stored));
}

export function saveWalletCards(mcId: number, cards: WalletCard[]): void {
  transaction(() => {
    const previous = wantsNotices(mcId) ? (loadWalletCards(mcId) ?? []) : [];
    write(mcId, 'cards', withoutRaw(cards));
    giveNotice(mcId, { kind: 'cards', cards, previous, balanceOf: (cardId) => loadCardBalance(mcId, cardId) });
  });
}

export function loadCardBalance(mcId: number, cardId: string | number): BankMoney | null {
  const balances = read(mcId, 'balances') ?? {};
  return Object.hasOwn(balances, cardId) ? (balances[cardId] ?? null) : null;
}

export function saveCardBalance(mcId: number, cardId: string | number, balance: BankMoney): void {
  transaction(() => {
    write(mcId, 'balances', { ...read(mcId, 'balances'), [cardId]: balance });
    if (!wantsNotices(mcId)) return;
    giveNotice(mcId, { kind: 'cardBalance', cardId: String(cardId), balance, cards: loadWalletCards(mcId) ?? [] });
  });
}

/** The cards to show, each with its stored balance unless it carries one of its own. */
export function cardsWithBalances(mcId: number): WalletCard[] {
  return (loadWalletCards(mcId) ?? []).map((card) => {
    const stored = typeof card.balance === 'number' ? null : loadCardBalance(mcId, card.id);
    return stored ? { ...card, balance: stored.amount, currency: card.currency || stored.currency } : card;
  });
}

/** A managed client's wallets exactly as they are stored. */
export type WalletSnapshot = Record<keyof WalletColumns | 'updated_at', string | null> & { unconfirmed: number };

export function snapshotWallets(mcId: number): WalletSnapshot | null {
  const query =
    'SELECT accounts, cards, balances, updated_at, unconfirmed FROM bank_wallets WHERE managed_client_id = ?';
  return sql<WalletSnapshot>(query).get(mcId) ?? null;
}

/** Undoes every write since the snapshot. It gives no notice. */
export function restoreWallets(mcId: number, snapshot: WalletSnapshot | null): void {
  transaction(() => {
    sql('DELETE FROM bank_wallets WHERE managed_client_id = ?').run(mcId);
    if (!snapshot) return;
    sql(`
      INSERT INTO bank_wallets (managed_client_id, accounts, cards, balances, updated_at, unconfirmed)
      VALUES (@mcId, @accounts, @cards, @balances, @updated_at, @unconfirmed)
    `).run({ mcId, ...snapshot });
  });
}
