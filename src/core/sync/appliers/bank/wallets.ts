/** The accounts and cards of a bank that another Mac reads. */

import { noteNetworkCopy } from '#core/bank/entity/answered';
import { bankQzidOf } from '#core/ledger/bank-ids';
import {
  isNetworkWalletId,
  sameWallet,
  type WalletEntry,
  walletIdentity,
  walletRefs,
} from '#core/ledger/wallet-identity';
import {
  areAccountsUnconfirmed,
  loadWalletAccounts,
  loadWalletCards,
  readsBankHere,
  saveCardBalance,
  saveWalletAccounts,
  saveWalletCards,
} from '#core/ledger/wallets';
import type { LogEntry } from '#core/network/entry';
import type { CompanyContext } from '#core/sharing/context';
import { keptStates, loggedObject, priorState } from '#core/sharing/objects';
import { queuedRows } from '#core/sharing/outbox/rows';
import { accountQzid, cardQzid } from '#core/sharing/program-ids';
import type { WalletAccount, WalletKind } from '#shared/bank-records';
import { isRecord, type JsonRecord, numberOrNull, record, text } from '#shared/values';
import { type EntryState, KEPT } from '../../apply/result';
import { bankAccountFor, NO_BANK } from '.';
import { accountFromBridge, hasBankFigure } from './older-form';
import { carriedAccount, carriedCard } from './shapes';

const NOT_HERE = `${KEPT}this Mac reads that bank itself — its own list is the truth here`;

/** The managed client whose lists the state may change, or the note that says why there is none. */
function writableBank(ctx: CompanyContext, state: JsonRecord): number | string {
  // The type of the result tells the callers what they got: a string is a note that they return as
  // it is, a number is the managed client they may write to.
  const mcId = bankAccountFor(ctx, state);
  if (mcId === null) return NO_BANK;
  return readsBankHere(mcId) ? NOT_HERE : mcId;
}

/**
 * A card entry may name its card beside the body, and that name wins over the id within. An
 * account has only the id within. The result is '' when neither is there, also for a null state.
 */
function walletIdOf(kind: WalletKind, state: EntryState): string {
  return (kind === 'card' && text(state?.card_id)) || text(record(state?.[kind]).id);
}

function isSameWallet(one: WalletEntry, other: WalletEntry): boolean {
  return sameWallet(walletIdentity(one), walletIdentity(other));
}

/** The entry with that id, else the network's copy of the same wallet. */
function findWallet<Entry extends WalletEntry>(listed: Entry[], id: string, wallet: WalletEntry): Entry | undefined {
  // An exact id wins over likeness. The second search accepts only ids that came from the network,
  // so a wallet listed under another kind of id is not taken merely because it looks alike. An
  // empty id skips the first search, or it would match an entry that has none.
  return (
    listed.find((each) => id !== '' && text(each.id) === id) ??
    listed.find((each) => isNetworkWalletId(each.id) && isSameWallet(each, wallet))
  );
}

/**
 * Compares by reference, so the old entry must be an object out of this very list; a copy would
 * match nothing and the fresh one would be lost. A replaced entry keeps its place, a new one goes
 * last.
 */
function replacing<Entry>(listed: Entry[], old: Entry | undefined, fresh: Entry): Entry[] {
  return old ? listed.map((each) => (each === old ? fresh : each)) : [...listed, fresh];
}

/**
 * Null says that nothing matched, which lets the callers skip the save.
 */
function without<Entry extends WalletEntry>(listed: Entry[], id: string, wallet: WalletEntry): Entry[] | null {
  const gone = findWallet(listed, id, wallet);
  return gone ? listed.filter((each) => each !== gone) : null;
}

/** The ids of the bank's wallets that the company's other objects name. */
function listedElsewhere(ctx: CompanyContext, mcId: number, kind: WalletKind, object: string): Set<string> {
  const others = keptStates(ctx.companyUid, kind).filter(
    (other) => other.object !== object && bankAccountFor(ctx, other.state) === mcId,
  );
  return new Set(others.map(({ state }) => walletIdOf(kind, state)));
}

/** The wallet's transactions stay. */
function walletGone(ctx: CompanyContext, kind: WalletKind, object: string): string | null {
  // A delete brings no body to go by, so the wallet is read from the state that the object had
  // before.
  const prior = priorState(ctx.companyUid, object);
  const wallet = prior?.[kind];
  const id = walletIdOf(kind, prior);
  if (!prior || !isRecord(wallet) || !id) return null;
  const mcId = writableBank(ctx, prior);
  if (typeof mcId === 'string') return mcId;
  // Two entries can name one wallet. The end of one must not remove it while the other still lists
  // it.
  if (listedElsewhere(ctx, mcId, kind, object).has(id)) return 'still listed by the bank under another entry — kept';
  if (kind === 'card') {
    const cards = without(loadWalletCards(mcId) ?? [], id, carriedCard(wallet));
    if (cards) saveWalletCards(mcId, cards);
  } else {
    const accounts = without(loadWalletAccounts(mcId) ?? [], id, carriedAccount(wallet));
    if (accounts) saveWalletAccounts(mcId, accounts);
  }
  return null;
}

/**
 * Drops what has gone from the bank by the log's word. While this Mac read the bank itself, it passed that over. What it has
 * found there again since, and not sent yet, stays.
 */
export function dropWalletsGone(ctx: CompanyContext, mcId: number): void {
  // The objects' names are built from the bank's id, so without it nothing can be looked up in the
  // log.
  const bankId = bankQzidOf(mcId);
  if (!bankId) return;
  // All three must hold: the log has the object as deleted, nothing for it waits to be sent from
  // here, and no other entry names the same id.
  const isGone = (kind: WalletKind, object: string, { id }: WalletEntry) =>
    loggedObject(ctx.companyUid, object)?.deleted === 1 &&
    queuedRows(ctx.companyUid, object).length === 0 &&
    !listedElsewhere(ctx, mcId, kind, object).has(text(id));

  const accounts = loadWalletAccounts(mcId) ?? [];
  // The references are made from the whole list and matched to the accounts by position, so this
  // must come before any filtering. The prefix is cut off: "acct:40012345" gives "40012345".
  const names = walletRefs(accounts).map((reference) => accountQzid(bankId, reference.slice('acct:'.length)));
  const openAccounts = accounts.filter((account, at) => !isGone('account', names[at] ?? '', account));
  if (openAccounts.length < accounts.length) saveWalletAccounts(mcId, openAccounts);
  const cards = loadWalletCards(mcId) ?? [];
  const validCards = cards.filter((card) => !isGone('card', cardQzid(bankId, text(card.id)), card));
  if (validCards.length < cards.length) saveWalletCards(mcId, validCards);
}

/**
 * Unlike findWallet, the search by likeness takes an entry with any kind of id. A caller that must
 * not hit a sibling has to narrow the list first, as placeAccount does.
 */
function sameAccount(listed: WalletAccount[], account: WalletAccount): WalletAccount | undefined {
  const id = text(account.id);
  return listed.find((each) => id !== '' && text(each.id) === id) ?? listed.find((each) => isSameWallet(each, account));
}

/** The accounts that are known. Those that came by the vault alone give way to the log's. */
function knownAccounts(mcId: number, account: WalletAccount): WalletAccount[] {
  // The callers save a list built from this one. If three unconfirmed accounts are stored and the
  // entry matches one, the other two are gone with that save.
  const listed = loadWalletAccounts(mcId) ?? [];
  if (!areAccountsUnconfirmed(mcId)) return listed;
  const same = sameAccount(listed, account);
  return same ? [same] : [];
}

function placeAccount(ctx: CompanyContext, mcId: number, object: string, account: WalletAccount): void {
  const listed = knownAccounts(mcId, account);
  const taken = listedElsewhere(ctx, mcId, 'account', object);
  // Pockets share their account's number and currency. One that has an entry of its own is not this one's older self.
  const candidates = listed.filter(({ id }) => text(id) === text(account.id) || !taken.has(text(id)));
  // The candidates only choose which account is replaced. The replacing is done on the full list,
  // so that accounts with entries of their own stay in it.
  const placed = replacing(listed, sameAccount(candidates, account), account);
  // The entry may have named another id before. If it goes from A to B, and the list is A and C
  // with nothing like B, B is added and A removed, leaving C and B. A stays if another entry names
  // it.
  const formerId = walletIdOf('account', priorState(ctx.companyUid, object));
  const formerGone = formerId !== '' && formerId !== text(account.id) && !taken.has(formerId);
  saveWalletAccounts(mcId, formerGone ? placed.filter(({ id }) => text(id) !== formerId) : placed);
}

/** The stored account with the newer figure; null when the figure is undated, older or the same. */
function withFigure(stored: WalletAccount, { amount, readAt }: WalletAccount): WalletAccount | null {
  const figureMs = Date.parse(readAt ?? '');
  // A stored account without a date gives NaN, which is never greater, so any dated figure may
  // replace it.
  if (Number.isNaN(figureMs) || Date.parse(stored.readAt ?? '') > figureMs) return null;
  // At equal times a different amount is still taken. Only the amount and its time change; the
  // name and the other fields stay as stored.
  return stored.amount === amount && stored.readAt === readAt ? null : { ...stored, amount, readAt };
}

/**
 * Rows of older apps say less than a carried account, so a known account takes only the figure
 * from them. An unknown one is added whole.
 */
function placeOlderAccount(mcId: number, account: WalletAccount): void {
  const listed = knownAccounts(mcId, account);
  const stored = sameAccount(listed, account);
  const fresh = stored ? withFigure(stored, account) : account;
  if (fresh) saveWalletAccounts(mcId, replacing(listed, stored, fresh));
}

export function applyAccount(ctx: CompanyContext, entry: LogEntry, state: EntryState): string | null {
  // Deletes go first, as they need no state; walletGone finds the wallet by itself.
  if (entry.op === 'delete') return walletGone(ctx, 'account', entry.object);
  if (!state) return null;
  const carried = isRecord(state.account) ? carriedAccount(state.account) : null;
  const described = carried ?? accountFromBridge(state);
  // A string is the note that the state describes no account, and it is returned before the bank
  // is even looked up.
  if (typeof described === 'string') return described;
  const mcId = writableBank(ctx, state);
  if (typeof mcId === 'string') return mcId;

  const readAt = text(state.as_of) || text(state.balance_as_of);
  const account = readAt ? { ...described, readAt } : described;
  if (carried) placeAccount(ctx, mcId, entry.object, account);
  else if (hasBankFigure(state)) placeOlderAccount(mcId, account);
  else return `${KEPT}a balance summed from transactions, not the bank's figure`;
  // Reached only when no note was returned, so a refused entry does not count as a copy. A figure
  // that changed nothing still does.
  if (readAt) noteNetworkCopy(mcId, readAt);
  return null;
}

export function applyCard(ctx: CompanyContext, entry: LogEntry, state: EntryState): string | null {
  if (entry.op === 'delete') return walletGone(ctx, 'card', entry.object);
  const cardId = walletIdOf('card', state);
  if (!state || !cardId) return null;
  const mcId = writableBank(ctx, state);
  if (typeof mcId === 'string') return mcId;

  const listed = loadWalletCards(mcId) ?? [];
  // The id found above fills in when the card's body has no id key. An entry may also carry a
  // balance alone, and then a card that is already listed has to be found for it.
  const card = isRecord(state.card) ? carriedCard({ id: cardId, ...state.card }) : null;
  const stored = findWallet(listed, cardId, card ?? { id: cardId });
  if (card) saveWalletCards(mcId, replacing(listed, stored, card));
  else if (!stored) return `${KEPT}no card in the entry and none here is the same`;

  const amount = numberOrNull(record(state.balance).amount);
  const currency = text(record(state.balance).currency);
  // Saved after the list, and only with both parts present. A balance of 0 is stored; an amount
  // without a currency is passed over.
  if (amount !== null && currency) saveCardBalance(mcId, cardId, { amount, currency });
  return null;
}
