/** What the Bank tab, its sheets and its ledger share. One company is on screen at a time. */
import type { BankCapabilities, HolderIdentity } from '#core/bank/records';
import type { AccountStats, CardStats } from '#core/ledger/figures';
import type { bridge } from '#pages/kit/bridge';
import type { TransferVat } from '#pages/ledger/facts/line-vat';
import { type BankScope, buildRowMaps, isMultiBank } from '#pages/ledger/scope';
import { bankName } from '#shared/bank-kinds';
import type { BankMoney, StoredTransaction, WalletAccount, WalletCard } from '#shared/bank-records';
import type { RosterEntry } from '#shared/managed-client';
import { DEFAULT_WALLET_LAYOUT, type WalletLayout } from '#shared/settings';
import { txnKey } from '#shared/txn-key';

/** Tagged with the managed client of the bank that it belongs to. */
export type OfBank<Item> = Item & { bankMc: number };
export type BankAccount = OfBank<WalletAccount>;
export type BankCard = OfBank<WalletCard>;

/** What an operation that answers a record by transfer id holds for one transaction. */
type PerTransfer<Operation extends (id: number) => Promise<Record<string, unknown>>> = Awaited<
  ReturnType<Operation>
>[string];

/** A card's details while the bank lets them be shown. */
export interface CardReveal {
  pan: string;
  panGrouped: string;
  expiry: string;
  cvc: string;
  cardholder: string | null;
  seconds: number;
  /** When it ends, in milliseconds since the epoch. */
  until: number;
}

/** What is dropped when another company, or none, is shown. */
interface CompanyState {
  /** In the order of their banks in the scope. */
  cachedAccounts: BankAccount[];
  cachedCards: BankCard[];
  holderIdentity: HolderIdentity | null;
  holderIdentityFor: number | null;
  walletStatsData: { accounts: OfBank<AccountStats>[]; cards: OfBank<CardStats>[] } | null;
  walletStatsKey: string;
  walletStatsFailed: boolean;

  /** The selected tile. All three are null for the whole ledger; only `selectScope` sets them. */
  selectedAccountNumber: string | null;
  selectedCardId: string | null;
  selectedBankMc: number | null;

  loadedTxns: StoredTransaction[];
  pagesLoaded: number;
  totalAvailable: number;
  lastTxnError: string | null;
  /** By row key. */
  linkedInvoiceCounts: Map<string, number>;
  vatByTransfer: Map<string, TransferVat>;
}

interface BankState extends CompanyState {
  scope: BankScope;
  /** The bank that the tab acts on: the picked one, else the company's primary. */
  currentManagedId: number | null;
  companyLabel: string;
  /** The primary's roster row, under the company's name. */
  currentClientMeta: RosterEntry | null;
  /** Whether the tab counts as signed in. */
  lastLoggedIn: boolean;
  paymentsEnabled: boolean;

  // A step keeps the count it started with, and drops its answer when the count has moved.
  /** Another company was shown. */
  loadSeq: number;
  /** Goes up with every change of the wallets. */
  walletSeq: number;
  /** Another first page was asked for. */
  txnRequestSeq: number;
  /** Another refresh began. */
  refreshSeq: number;

  loadingMore: boolean;
  bankBusy: boolean;
  busyWords: string;
  /** The time that the data on screen is as of. */
  freshAt: number | null;
  /** Of this day and earlier, payments may be missing, since a bank broke off. */
  lacksUntil: string | null;
  bankNotLiveNow: boolean;
  /** The scope chip and the network tools, which the ledger's filter row places at its end. */
  ledgerTools: HTMLElement | null;
  /** Draws the open account or card sheet again. */
  sheetRender: (() => void) | null;
}

export const EMPTY_SCOPE: BankScope = { company: null, ids: [], bank: null };

function emptyCompany(): CompanyState {
  return {
    cachedAccounts: [],
    cachedCards: [],
    holderIdentity: null,
    holderIdentityFor: null,
    walletStatsData: null,
    walletStatsKey: '',
    walletStatsFailed: false,
    selectedAccountNumber: null,
    selectedCardId: null,
    selectedBankMc: null,
    loadedTxns: [],
    pagesLoaded: 0,
    totalAvailable: 0,
    lastTxnError: null,
    linkedInvoiceCounts: new Map(),
    vatByTransfer: new Map(),
  };
}

export const bankState: BankState = {
  ...emptyCompany(),
  scope: EMPTY_SCOPE,
  currentManagedId: null,
  companyLabel: '',
  currentClientMeta: null,
  lastLoggedIn: false,
  paymentsEnabled: true,
  loadSeq: 0,
  walletSeq: 0,
  txnRequestSeq: 0,
  refreshSeq: 0,
  loadingMore: false,
  bankBusy: false,
  busyWords: '',
  freshAt: null,
  lacksUntil: null,
  bankNotLiveNow: false,
  ledgerTools: null,
  sheetRender: null,
};

// By bank.
export const bankKinds = new Map<number, string>();
export const signedIn = new Map<number, boolean>();
export const capsByBank = new Map<number, BankCapabilities>();
export const layoutsByBank = new Map<number, WalletLayout>();
/** The banks whose last answer came from this computer's copy. */
export const notLiveBanks = new Set<number>();

// By `tileKey`.
export const revealedAccounts = new Set<string>();
export const revealedCards = new Map<string, CardReveal>();

// By row key.
export const complianceMap = buildRowMaps<PerTransfer<typeof bridge.complianceSummaries>>();
export const primaryDocMap = buildRowMaps<PerTransfer<typeof bridge.complianceDocLabels>>();
export const noteCountMap = buildRowMaps<PerTransfer<typeof bridge.notesCounts>>();
export const vatAnswerMap = buildRowMaps<PerTransfer<typeof bridge.vatLineAnswers>>();

// By the element of a row, and of its drawer.
export const rowHeadRepaint = new WeakMap<Element, () => void>();
export const drawerDocsRefresh = new WeakMap<Element, () => Promise<boolean>>();

export function forgetCompany(): void {
  Object.assign(bankState, emptyCompany());
  const byBank = [bankKinds, signedIn, capsByBank, layoutsByBank, notLiveBanks];
  const byRow = [complianceMap, primaryDocMap, noteCountMap, vatAnswerMap];
  for (const held of [...byBank, ...byRow, revealedCards]) held.clear();
}

/** A bank is picked only among several. */
export function scopeOf(ids: readonly number[], wanted: number | null): BankScope {
  const isPicked = wanted !== null && ids.length > 1 && ids.includes(wanted);
  return { company: ids[0] ?? null, ids, bank: isPicked ? wanted : null };
}

export function setScope(scope: BankScope): void {
  bankState.scope = scope;
  bankState.currentManagedId = scope.bank ?? scope.company;
}

/** Answers a test of whether the company that is on screen now still is. */
export function watchCompany(): () => boolean {
  const { loadSeq } = bankState;
  return () => loadSeq === bankState.loadSeq;
}

export function inScopeId(id: number): boolean {
  return bankState.scope.ids.includes(id);
}

export function hasSeveralBanks(): boolean {
  return isMultiBank(bankState.scope);
}

/** Several banks, and none of them picked. */
export function showsAllBanks(): boolean {
  return hasSeveralBanks() && bankState.scope.bank === null;
}

/** The picked bank, else every bank of the company. */
export function banksInView(): readonly number[] {
  const { bank, ids } = bankState.scope;
  return bank === null ? ids : [bank];
}

export function litBank(): number | null {
  return bankState.scope.bank ?? bankState.selectedBankMc;
}

export function isSignedIn(id: number): boolean {
  return signedIn.get(id) ?? false;
}

export function isSignedInInView(): boolean {
  return banksInView().some(isSignedIn);
}

export function bankKindOf(mcId: number | null = bankState.currentManagedId): string | null {
  if (mcId === null) return null;
  const primary = bankState.currentClientMeta;
  return bankKinds.get(mcId) ?? (primary?.id === mcId ? primary.bank_kind : null);
}

export function bankNameOf(mcId: number | null = bankState.currentManagedId): string {
  return bankName(bankKindOf(mcId));
}

export function layoutOf(bank: number): WalletLayout {
  return layoutsByBank.get(bank) ?? DEFAULT_WALLET_LAYOUT;
}

/**
 * Names an account within its bank. The wallet label of each of its rows contains it: the number, and where pockets
 * of several currencies share one, the currency after it.
 */
export function acctScope({ number, currency, bankMc }: WalletAccount & { bankMc?: number }): string {
  const isShared = bankState.cachedAccounts.some(
    (other) => other.bankMc === bankMc && other.number === number && other.currency !== currency,
  );
  return isShared ? `${number} - ${currency}` : number;
}

/** Names an account (by its scope key) or a card (by its id) across the company's banks. */
export function tileKey(bank: number, key: string | number): string {
  return `${bank}|${key}`;
}

export function findAccount(key: string | null, bank: number | null): BankAccount | undefined {
  return bankState.cachedAccounts.find((account) => account.bankMc === bank && acctScope(account) === key);
}

export function findCard(id: string | null, bank: number | null): BankCard | undefined {
  return bankState.cachedCards.find((card) => card.bankMc === bank && String(card.id) === id);
}

export function walletOf(banks: readonly number[]): { accounts: BankAccount[]; cards: BankCard[] } {
  const isOfBanks = ({ bankMc }: OfBank<unknown>) => banks.includes(bankMc);
  return { accounts: bankState.cachedAccounts.filter(isOfBanks), cards: bankState.cachedCards.filter(isOfBanks) };
}

/** A bank's list of cards carries no balances, so a card without one keeps what is known of it. */
export function setBankWallet(id: number, accounts: readonly WalletAccount[], cards: readonly WalletCard[]): void {
  const withBalance = (card: WalletCard) => ({
    ...card,
    balance: card.balance ?? findCard(String(card.id), id)?.balance ?? null,
  });
  bankState.cachedAccounts = replaceBank(bankState.cachedAccounts, id, accounts);
  bankState.cachedCards = replaceBank(bankState.cachedCards, id, cards.map(withBalance));
  bankState.walletSeq += 1;
}

export function setCardBalance(card: BankCard, { amount, currency }: BankMoney): void {
  card.balance = amount;
  card.currency ||= currency;
  bankState.walletSeq += 1;
}

/** Tells whether the wallets are still those of now, which a slower read must not replace. */
export function watchWallets(): () => boolean {
  const { walletSeq } = bankState;
  return () => walletSeq === bankState.walletSeq;
}

function replaceBank<Item>(held: readonly OfBank<Item>[], id: number, items: readonly Item[]): OfBank<Item>[] {
  const { ids } = bankState.scope;
  const others = held.filter(({ bankMc }) => bankMc !== id);
  const tagged = items.map((item) => ({ ...item, bankMc: id }));
  return [...others, ...tagged].sort((left, right) => ids.indexOf(left.bankMc) - ids.indexOf(right.bankMc));
}

export function hasSelection(): boolean {
  return bankState.selectedAccountNumber !== null || bankState.selectedCardId !== null;
}

export function clearSelection(): void {
  bankState.selectedAccountNumber = null;
  bankState.selectedCardId = null;
  bankState.selectedBankMc = null;
}

/** Only a company-wide read tags its rows with their bank. */
export function rowMc(row: Pick<StoredTransaction, 'bankMc'>): number {
  return row.bankMc ?? bankState.currentManagedId ?? 0;
}

export function rowKey(row: Pick<StoredTransaction, 'bankMc' | 'id'>): string {
  return txnKey(rowMc(row), row.id);
}
