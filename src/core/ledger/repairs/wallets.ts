/** Takes the copies that came from the network out of the stored account and card lists. */
import { lite } from '#core/store/companies';
import { sql, transaction } from '#core/store/db';
import { nowIso } from '#shared/clock';
import { parseJson, record, text } from '#shared/values';
import { isNetworkWalletId, sameWallet, type WalletEntry, walletIdentity } from '../wallet-identity';
import { snapshotWallets, walletAccounts, walletCards } from '../wallets';
import { isMarked, marker } from './markers';
import { readsBankHere } from './reads-here';

type Mode = 'read here' | 'mirror';

export interface WalletRepair {
  mcId: number;
  mode: Mode;
  /** How many entries were taken out. */
  accounts: number;
  cards: number;
}

/** A mirror that comes to read its bank is repaired once more. */
function isDue(mcId: number, mode: Mode): boolean {
  if (!isMarked('wallets', mcId)) return true;
  const done = marker('wallets', mcId).get();
  return done !== null && done.mode !== 'read here' && done.mode !== mode;
}

/** A mirror knows a wallet only by its copy, which therefore stays unless the bank's own entry stands beside it. */
function copiesToDrop(entries: WalletEntry[], mode: Mode): Set<WalletEntry> {
  const copies = entries.filter(({ id }) => isNetworkWalletId(id));
  if (mode === 'read here') return new Set(copies);
  const own = entries.filter(({ id }) => !isNetworkWalletId(id)).map(walletIdentity);
  return new Set(copies.filter((copy) => own.some((wallet) => sameWallet(walletIdentity(copy), wallet))));
}

function writeColumn(mcId: number, column: 'accounts' | 'cards' | 'balances', value: object): void {
  sql(`UPDATE bank_wallets SET ${column} = ? WHERE managed_client_id = ?`).run(JSON.stringify(value), mcId);
}

function dropBalances(mcId: number, cards: WalletEntry[]): void {
  const balances = record(parseJson(snapshotWallets(mcId)?.balances));
  for (const { id } of cards) delete balances[text(id)];
  writeColumn(mcId, 'balances', balances);
}

function repairWalletsOf(mcId: number, mode: Mode): WalletRepair {
  const lists = { accounts: walletAccounts(mcId), cards: walletCards(mcId) };
  const copies = copiesToDrop([...lists.accounts, ...lists.cards], mode);
  function takeOut(column: keyof typeof lists): WalletEntry[] {
    const entries: WalletEntry[] = lists[column];
    const kept = entries.filter((entry) => !copies.has(entry));
    if (kept.length < entries.length) writeColumn(mcId, column, kept);
    return entries.filter((entry) => copies.has(entry));
  }
  return transaction(() => {
    const cards = takeOut('cards');
    if (cards.length > 0) dropBalances(mcId, cards);
    const counts = { mode, accounts: takeOut('accounts').length, cards: cards.length };
    marker('wallets', mcId).set({ at: nowIso(), ...counts });
    return { mcId, ...counts };
  });
}

/** Answers the connections from whose lists something was taken out. */
export function repairWallets(): WalletRepair[] {
  const repairs = lite().flatMap(({ id }) => {
    const mode = readsBankHere(id) ? 'read here' : 'mirror';
    return isDue(id, mode) ? repairWalletsOf(id, mode) : [];
  });
  return repairs.filter(({ accounts, cards }) => accounts + cards > 0);
}
