/*
 * Binds the ledger's functions to the names under which they are called over the bridge. Each
 * entry takes the sender first, turns the loosely typed arguments into what the ledger expects,
 * and hands them on. The entries hold no state, so what they return comes from the stored ledger
 * at the time of the call. The two that set categories assert a role before they do anything else.
 */
import type { Operations, Sender } from '#bridge/operations';
import { bankAnsweredAt, readBeforePayment } from '#core/bank/entity/answered';
import { assertRole } from '#core/identity/access';
import type { StoredQuery, StoredTransaction, TransactionPage } from '#shared/bank-records';
import { dayParts, makeDay, utcDay } from '#shared/days';
import { idOf, integerOrNull, isPresent, text } from '#shared/values';
import { categorizeStored, setManualCategory } from './categorize';
import { rulesFor } from './company-rules';
import {
  type CounterpartyQuery,
  counterpartyHistoryCompany,
  storedDays,
  type WalletStatsQuery,
  walletStats,
} from './figures';
import { getSyncState, lackedDays } from './history-state';
import { pairInternalTransfers } from './internal-transfers';
import { internalTransferFor, internalTransferStats } from './internal-transfers/pairs';
import { getStored, getStoredCompany } from './transaction-lists';
import { cardsWithBalances, loadWalletAccounts } from './wallets';

/**
 * Worked out at each call, so that a process which runs past New Year gets the new year.
 */
const startOfUtcYear = () => makeDay(dayParts(utcDay()).year, 1, 1);

/** None of these asks a bank, and each concerns the one bank whose id it is given unless it says otherwise. */
export const ledgerOperations = {
  // Only the scope `company` widens the list to the whole company. Any other scope, or no query,
  // stays with the one bank.
  bankStoredTransactions: (
    _sender: Sender,
    id: number,
    query?: StoredQuery & { scope?: 'company' | 'bank' },
  ): TransactionPage<StoredTransaction> =>
    query?.scope === 'company' ? getStoredCompany(idOf(id), query) : getStored(idOf(id), query ?? {}),
  bankStoredDays: (_sender: Sender, id: number) => storedDays(idOf(id)),
  // An empty list also stands for accounts that have not been stored, so a caller can't tell the
  // two apart.
  bankStoredAccounts: (_sender: Sender, id: number) => loadWalletAccounts(idOf(id)) ?? [],
  bankStoredCards: (_sender: Sender, id: number) => cardsWithBalances(idOf(id)),
  bankWalletStats: (_sender: Sender, id: number, query: WalletStatsQuery) => walletStats(idOf(id), query ?? {}),
  bankSyncState: (_sender: Sender, id: number) => ({
    ...getSyncState(idOf(id)),
    answeredAt: bankAnsweredAt(idOf(id)),
    readBeforePayment: readBeforePayment(idOf(id)),
    lacksUntil: lackedDays(idOf(id))?.until ?? null,
  }),
  bankCounterpartyHistory: (_sender: Sender, id: number, query: CounterpartyQuery) =>
    counterpartyHistoryCompany(idOf(id), query ?? {}, startOfUtcYear()),
  // The id must become text: the look-up compares it strictly with the stored one to tell payer
  // from payee, and a number would never equal it.
  internalTransferFor: (_sender: Sender, id: number, transferId: string | number) =>
    internalTransferFor(idOf(id), text(transferId)),
  // Without an id this counts over every connection, which is why null is let through here.
  internalTransferStats: (_sender: Sender, id?: number | null) => internalTransferStats(integerOrNull(id)),
  internalTransfersRun: (_sender: Sender) => pairInternalTransfers(),
  bankCategorize(_sender: Sender, id: number) {
    assertRole(idOf(id), 'docs.add');
    return categorizeStored(idOf(id), { origin: 'user' });
  },
  // A missing category is passed on as null and not as text.
  bankSetCategory(_sender: Sender, id: number, transferId: string | number, category: string | null) {
    assertRole(idOf(id), 'docs.add');
    return setManualCategory(idOf(id), text(transferId), isPresent(category) ? text(category) : null);
  },
  companyRulesGet: (_sender: Sender, id: number) => rulesFor(idOf(id)),
} satisfies Operations;
