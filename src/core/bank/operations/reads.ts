/*
 * Answers read requests for one bank by starting the router's live call and, for most of them,
 * handing it to `withBankDeadline` with a function that loads the stored copy. A live answer in
 * time wins, a late one is replaced by the copy, and an error in time reaches the caller unless a
 * helper here turns it into an answer. Ids, texts and periods are normalised before the router
 * sees them. The copy is a function, so that the ledger is read when it is needed.
 */
import type { Operations, Sender } from '#bridge/operations';
import { askFunding, fundingOfAccount } from '#core/archive/owner-view/snapshot/bank-view';
import { attempt } from '#core/base/background';
import { kick } from '#core/ledger/counterparties/resolve';
import { countStored, getStoredOne, storedPage } from '#core/ledger/transaction-lists';
import { mergeDetail } from '#core/ledger/transactions';
import { loadCardBalance, loadWalletAccounts, loadWalletCards } from '#core/ledger/wallets';
import { isDay } from '#shared/days';
import { idOf, text } from '#shared/values';
import { withBankDeadline } from '../deadline';
import { hasBankCode } from '../errors';
import { getStaleness } from '../read-cache';
import type { BankId, ListParams, SyncOptions } from '../records';
import { asUser } from '../request-budget';
import * as router from '../router';

/**
 * Both codes mean that there is no session or client to ask with. Callers use this to tell a
 * signed-out bank from one that failed.
 */
function isNotConnected(error: unknown): boolean {
  return hasBankCode(error, 'NO_COOKIE', 'NO_CLIENT');
}

/** A period that is no pair of days is refused: read without it, the bank would answer the wrong rows. */
function checkedQuery(query: ListParams | undefined): ListParams {
  // A missing or empty bound passes, so a period may be open at either end. Each day is checked by
  // itself; their order is not compared.
  const isSound = [query?.periodFrom, query?.periodTo].every((day) => !day || isDay(day));
  if (!isSound) throw new Error('The period’s dates are not valid.');
  return query ?? {};
}

/**
 * No copy stands behind this read, so a late bank ends in a timeout, while a signed-out one gives
 * null. The `await` inside the `try` is needed: a promise returned as it is would reject outside
 * the `catch`.
 */
async function holderIdentity(mcId: number) {
  try {
    return await withBankDeadline(mcId, 'holder', router.getHolderIdentity(mcId));
  } catch (error) {
    if (isNotConnected(error)) return null;
    throw error;
  }
}

/**
 * The bank finds a card by its id, but the stored rows are filtered by its last four digits. A
 * short number such as “12** 5678” becomes “125678” and then “5678”. When the card is not stored
 * or has no digits, the copy is null, since rows could not be tied to this card.
 */
function cardTransactions(mcId: number, cardId: BankId, query: ListParams) {
  // Ids are compared as text, because one side may hold a number and the other a string.
  const card = loadWalletCards(mcId)?.find(({ id }) => String(id) === String(cardId));
  const cardLast4 = text(card?.shortNumber).replace(/\D/g, '').slice(-4);
  return withBankDeadline(mcId, 'card transactions', router.getCardTransactions(mcId, cardId, query), () =>
    cardLast4 ? storedPage(mcId, query, { cardLast4 }) : null,
  );
}

/** What the bank tells beyond the stored row is kept for the next time. */
async function transactionDetail(mcId: number, transferId: BankId) {
  // The stored row can stand in at two points: at once when there is no session, and at the
  // deadline when the bank is late.
  const stored = () => getStoredOne(mcId, transferId);
  const live = router.getTransactionDetail(mcId, transferId).catch((error) => {
    // Stays false for other errors and is empty when the row is unknown; in both cases the
    // original error is thrown.
    const copy = isNotConnected(error) && stored();
    if (!copy) throw error;
    return copy;
  });
  const detail = await withBankDeadline(mcId, 'detail', live, stored);
  // Counterparties are resolved anew only when the merge reports a change.
  await attempt('[bank] keeping a detail', () => {
    if (mergeDetail(mcId, text(transferId), detail)) kick(mcId);
  });
  return detail;
}

/** Live reads of one bank. Those that a person waits for race the deadline, with the stored copy behind them. */
export const bankReadOperations = {
  // Flags count only when they are exactly `true`; any other value that arrives is taken as not
  // set.
  bankAccounts: (_sender: Sender, id: number, options?: { strict?: boolean }) =>
    withBankDeadline(idOf(id), 'accounts', router.getAccounts(idOf(id), { strict: options?.strict === true }), () =>
      loadWalletAccounts(idOf(id)),
    ),
  bankProfile: (_sender: Sender, id: number) => withBankDeadline(idOf(id), 'profile', router.getProfile(idOf(id))),
  bankHolderIdentity: (_sender: Sender, id: number) => holderIdentity(idOf(id)),
  // `checkedQuery` runs while the arguments are built, so a bad period throws before the bank is
  // asked. That is why the fallback can use `query` as it came.
  bankTransactions: (_sender: Sender, id: number, query?: ListParams) =>
    withBankDeadline(idOf(id), 'transactions', router.getTransactions(idOf(id), checkedQuery(query)), () =>
      storedPage(idOf(id), query),
    ),
  // The copy is narrowed to the same account number, so that a late answer does not show rows of
  // the bank's other accounts.
  bankAccountTransactions: (_sender: Sender, id: number, accountNumber: string, query?: ListParams) =>
    withBankDeadline(
      idOf(id),
      'account transactions',
      router.getAccountTransactions(idOf(id), text(accountNumber), checkedQuery(query)),
      () => storedPage(idOf(id), query, { accountNumber: text(accountNumber) }),
    ),
  bankCombinedTransactions: (_sender: Sender, id: number, query?: ListParams) =>
    withBankDeadline(idOf(id), 'transactions', router.getCombinedTransactions(idOf(id), checkedQuery(query)), () =>
      storedPage(idOf(id), query),
    ),
  bankCardTransactions: (_sender: Sender, id: number, cardId: BankId, query?: ListParams) =>
    cardTransactions(idOf(id), text(cardId), checkedQuery(query)),
  bankTransactionDetail: (_sender: Sender, id: number, transferId: BankId) =>
    transactionDetail(idOf(id), text(transferId)),
  // The fallback has the shape of the live answer but counts what is stored already: with three
  // rows kept and a fourth still on its way, it says 3.
  bankSyncHistory: (_sender: Sender, id: number, options?: SyncOptions) =>
    withBankDeadline(
      idOf(id),
      'history',
      router.syncBankHistory(idOf(id), { latest: options?.latest === true }),
      () => ({ count: countStored(idOf(id)) }),
    ),
  bankCards: (_sender: Sender, id: number) =>
    withBankDeadline(idOf(id), 'cards', router.getCards(idOf(id)), () => loadWalletCards(idOf(id))),
  bankCardBalance: (_sender: Sender, id: number, cardId: BankId) =>
    withBankDeadline(idOf(id), 'card balance', router.getCardBalance(idOf(id), text(cardId)), () =>
      loadCardBalance(idOf(id), text(cardId)),
    ),

  // Runs without the deadline and without a copy: the caller waits as long as the router takes,
  // and its errors come through.
  bankAllTransactions: (_sender: Sender, id: number, query?: ListParams) =>
    router.getAllTransactions(idOf(id), checkedQuery(query)),
  // A paper that a person issues needs them, and what the bank said before may be wrong by now. With `strict` that never stands in.
  bankFundingInstructions: (
    _sender: Sender,
    id: number,
    accountNumber: string,
    options?: { anew?: boolean; strict?: boolean },
  ) =>
    asUser(() =>
      options?.strict === true
        ? askFunding(idOf(id), text(accountNumber))
        : fundingOfAccount(idOf(id), text(accountNumber), { anew: options?.anew === true }),
    ),
  bankCacheStaleness: (_sender: Sender, id: number) => getStaleness(idOf(id)),
} satisfies Operations;
