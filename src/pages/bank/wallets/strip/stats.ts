/** The figures on the tiles. */
import type { AccountStats, CardStats } from '#core/ledger/figures';
import { bridge } from '#pages/kit/bridge';
import { now } from '#shared/clock';
import { localDay, SECOND_MS } from '#shared/days';
import { bankSignals } from '../../signals';
import {
  acctScope,
  type BankAccount,
  type BankCard,
  bankState,
  findCard,
  rowMc,
  setCardBalance,
  walletOf,
  watchCompany,
} from '../../state';
import { isDebitCard, last4Of } from '../tiles/model';
import { statsFromRows } from './row-stats';

const MIN_PAUSE_MS = 5 * SECOND_MS;

let walletStatsAt = 0;
let walletStatsBusy = false;

export function statsOfAccount(account: BankAccount): AccountStats | undefined {
  const isIts = (stats: { bankMc: number; scope: string }) =>
    stats.bankMc === account.bankMc && stats.scope === acctScope(account);
  return bankState.walletStatsData?.accounts.find(isIts);
}

export function statsOfCard(card: BankCard): CardStats | undefined {
  return bankState.walletStatsData?.cards.find(({ bankMc, id }) => bankMc === card.bankMc && id === String(card.id));
}

/** Whether there is no use in waiting for the core's figures. */
export function figuresElsewhere(): boolean {
  return bankState.walletStatsFailed || !servesStats();
}

function servesStats(): boolean {
  return Object.hasOwn(bridge, 'bankWalletStats');
}

/** Reads the figures even though the wallet is the same, because its transactions are not. */
export function renewWalletStats(): Promise<void> {
  bankState.walletStatsKey = '';
  return loadWalletStats();
}

export async function loadWalletStats(force = false): Promise<void> {
  if (bankState.scope.company === null || walletStatsBusy) return;
  if (!servesStats()) return takeStatsFromRows();
  const queries = bankState.scope.ids.map(queryOf).filter(({ accounts, cards }) => accounts.length + cards.length > 0);
  const key = JSON.stringify(queries);
  if (key === bankState.walletStatsKey && !(force && now() - walletStatsAt > MIN_PAUSE_MS)) return;

  const isCurrent = watchCompany();
  bankState.walletStatsKey = key;
  walletStatsBusy = true;
  const banks = await Promise.all(queries.map(readStats)).catch(() => null);
  walletStatsBusy = false;
  // A call that came meanwhile was dropped, and may have been the only one of another company.
  if (!isCurrent()) return loadWalletStats();
  walletStatsAt = now();
  bankState.walletStatsFailed = banks === null;
  if (banks) {
    bankState.walletStatsData = {
      accounts: banks.flatMap(({ accounts }) => accounts),
      cards: banks.flatMap(({ cards }) => cards),
    };
  }
  bankSignals().walletChanged({ animate: false });
}

function queryOf(bankMc: number) {
  const { accounts, cards } = walletOf([bankMc]);
  return {
    bankMc,
    today: localDay(),
    accounts: accounts.map(acctScope),
    cards: cards.map((card) => ({ id: String(card.id), last4: last4Of(card), currency: card.currency || undefined })),
  };
}

async function readStats({ bankMc, ...query }: ReturnType<typeof queryOf>) {
  const { accounts, cards } = await bridge.bankWalletStats(bankMc, query);
  return {
    accounts: accounts.map((stats) => ({ ...stats, bankMc })),
    cards: cards.map((stats) => ({ ...stats, bankMc })),
  };
}

function takeStatsFromRows(): void {
  const accounts = bankState.cachedAccounts.flatMap((account) => {
    const { bankMc, number } = account;
    const rows = bankState.loadedTxns.filter(
      (row) => rowMc(row) === bankMc && row.walletKind !== 'card' && row.walletLabel?.includes(acctScope(account)),
    );
    return number && rows.length > 0 ? [{ ...statsFromRows(acctScope(account), rows, localDay()), bankMc }] : [];
  });
  const key = JSON.stringify(['rows', accounts]);
  if (key === bankState.walletStatsKey) return;
  bankState.walletStatsKey = key;
  bankState.walletStatsData = { accounts, cards: [] };
  if (accounts.length > 0) bankSignals().walletChanged({ animate: false });
}

/**
 * A bank's list of cards carries no balances, so each is asked for in turn: those not known yet, or all with `renew`.
 * A failure ends the round. The bank's saying nothing is not a balance of zero.
 */
export async function backfillCardBalances(id: number, renew = false): Promise<void> {
  const isCurrent = watchCompany();
  const wanting = walletOf([id]).cards.filter((card) => (renew || card.balance === null) && !isDebitCard(card));
  for (const { id: cardId } of wanting) {
    const answer = await bridge.bankCardBalance(id, cardId).catch(() => undefined);
    const card = findCard(String(cardId), id);
    if (answer === undefined || !card || !isCurrent()) return;
    if (!answer) continue;
    setCardBalance(card, answer);
    bankSignals().walletChanged({ animate: false });
  }
}
