import type { Operations, Sender } from '#bridge/operations';
import { attempt } from '#core/app/background';
import { kick } from '#core/ledger/counterparties/resolve';
import { countStored, getStoredOne, mergeDetail, storedPage } from '#core/ledger/transactions';
import { loadCardBalance, loadWalletAccounts, loadWalletCards } from '#core/ledger/wallets';
import { text } from '#shared/values';
import { withBankDeadline } from '../deadline';
import { hasBankCode } from '../errors';
import type { BankId, ListParams } from '../records';
import * as router from '../router';

function isNotConnected(error: unknown): boolean {
  return hasBankCode(error, 'NO_COOKIE', 'NO_CLIENT');
}

async function holderIdentity(mcId: number) {
  try {
    return await withBankDeadline(mcId, 'holder', router.getHolderIdentity(mcId));
  } catch (error) {
    if (isNotConnected(error)) return null;
    throw error;
  }
}

function cardTransactions(mcId: number, cardId: BankId, query: ListParams) {
  const card = loadWalletCards(mcId)?.find(({ id }) => String(id) === String(cardId));
  const cardLast4 = text(card?.shortNumber).replace(/\D/g, '').slice(-4);
  return withBankDeadline(mcId, 'card transactions', router.getCardTransactions(mcId, cardId, query), () =>
    cardLast4 ? storedPage(mcId, query, { cardLast4 }) : null,
  );
}

/** What the bank tells beyond the stored row is kept for the next time. */
async function transactionDetail(mcId: number, transferId: BankId) {
  const stored = () => getStoredOne(mcId, transferId);
  const live = router.getTransactionDetail(mcId, transferId).catch((error) => {
    const copy = isNotConnected(error) && stored();
    if (!copy) throw error;
    return copy;
  });
  const detail = await withBankDeadline(mcId, 'detail', live, stored);
  await attempt('[bank] keeping a detail', () => {
    if (mergeDetail(mcId, text(transferId), detail)) kick(mcId);
  });
  return detail;
}

/** Live reads of one bank. Those that a person waits for race the deadline, with the stored copy behind them. */
export const bankReadOperations = {
  bankAccounts: (_sender: Sender, id: number, options?: { strict?: boolean }) =>
    withBankDeadline(id, 'accounts', router.getAccounts(id, { strict: options?.strict === true }), () =>
      loadWalletAccounts(id),
    ),
  bankProfile: (_sender: Sender, id: number) => withBankDeadline(id, 'profile', router.getProfile(id)),
  bankHolderIdentity: (_sender: Sender, id: number) => holderIdentity(id),
  bankTransactions: (_sender: Sender, id: number, query?: ListParams) =>
    withBankDeadline(id, 'transactions', router.getTransactions(id, query ?? {}), () => storedPage(id, query)),
  bankAccountTransactions: (_sender: Sender, id: number, accountNumber: string, query?: ListParams) =>
    withBankDeadline(
      id,
      'account transactions',
      router.getAccountTransactions(id, text(accountNumber), query ?? {}),
      () => storedPage(id, query, { accountNumber: text(accountNumber) }),
    ),
  bankCombinedTransactions: (_sender: Sender, id: number, query?: ListParams) =>
    withBankDeadline(id, 'transactions', router.getCombinedTransactions(id, query ?? {}), () => storedPage(id, query)),
  bankCardTransactions: (_sender: Sender, id: number, cardId: BankId, query?: ListParams) =>
    cardTransactions(id, cardId, query ?? {}),
  bankTransactionDetail: (_sender: Sender, id: number, transferId: BankId) => transactionDetail(id, transferId),
  bankSyncHistory: (_sender: Sender, id: number) =>
    withBankDeadline(id, 'history', router.syncBankHistory(id), () => ({ count: countStored(id) })),
  bankCards: (_sender: Sender, id: number) =>
    withBankDeadline(id, 'cards', router.getCards(id), () => loadWalletCards(id)),
  bankCardBalance: (_sender: Sender, id: number, cardId: BankId) =>
    withBankDeadline(id, 'card balance', router.getCardBalance(id, cardId), () => loadCardBalance(id, cardId)),

  bankAllTransactions: (_sender: Sender, id: number, query?: ListParams) => router.getAllTransactions(id, query ?? {}),
  bankFundingInstructions: (_sender: Sender, id: number, accountNumber: string) =>
    router.getFundingInstructions(id, text(accountNumber)),
  bankCacheStaleness: (_sender: Sender, id: number) => router.getCacheStaleness(id),
} satisfies Operations;
