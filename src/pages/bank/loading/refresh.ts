/** Asking a company's banks for what is new. The core answers from its own copy when a bank takes too long. */
import { bridge } from '#pages/kit/bridge';
import { ipcErrorText } from '#pages/kit/format';
import { failedState, loadingState } from '#pages/kit/states';
import { toast } from '#pages/kit/toast';
import { refreshComplianceMap } from '#pages/ledger/documentation';
import { takeFirstPage } from '#pages/ledger/list';
import { rereadShownRows } from '#pages/ledger/list/renew';
import {
  beginFirstPage,
  fetchPage,
  ledgerFailure,
  readDocuments,
  storedTotal,
  takeDocuments,
} from '#pages/ledger/reading';
import { bankPhrase } from '#shared/bank-kinds';
import { showConnectCta } from '../actions/connect-cta';
import { paintChipsAndKinds, updateBankChips } from '../chips';
import { updateButtons } from '../frame/buttons';
import { loadHolderIdentity } from '../frame/head';
import { showInBody } from '../frame/markup';
import { followSessions, readSignedIn } from '../frame/sessions';
import { refreshStalePill, refreshUpdatedLabel } from '../session-pill';
import {
  bankNameOf,
  bankState,
  banksInView,
  capsByBank,
  hasSeveralBanks,
  inScopeId,
  isSignedIn,
  layoutsByBank,
  notLiveBanks,
  setBankWallet,
  showsAllBanks,
  signedIn,
  walletOf,
  watchCompany,
} from '../state';
import { paint } from '../wallets/strip/body';
import { backfillCardBalances, renewWalletStats } from '../wallets/strip/stats';
import { askingWords, beginRefresh, setBankBusy, showBankActivity } from './busy';
import { planRefreshAll, refreshAllSerial, refreshAllToast } from './refresh-all';

interface RefreshOptions {
  /** Asks the bank for its accounts and cards. */
  live?: boolean;
  /** Asks it for the history as well. */
  forceFresh?: boolean;
  /** Resolves only once that history is in the ledger, or has failed. */
  awaitHistory?: boolean;
  /** Asks again for the accounts and the latest movements alone, since a payment changes neither the cards nor the holder. */
  afterPayment?: boolean;
  /** One step of a refresh of all banks: it shows nothing of its own, and a failure goes to the caller. */
  quiet?: boolean;
}

interface Refresh extends RefreshOptions {
  id: number;
  isCurrent: () => boolean;
}

export async function pressedRefresh(): Promise<void> {
  const id = bankState.currentManagedId;
  if (id === null) return;
  const isCurrent = watchCompany();
  const banks = banksInView();
  const stops = new Map<number, string>();
  for (const bank of banks) {
    const stop = await bridge.bankBudgetResume(bank).catch(() => null);
    if (stop) stops.set(bank, stop);
  }
  const [stop] = stops.values();
  // One bank that has to wait keeps no other from being asked.
  if (stop && stops.size === banks.length) return toast(stop);
  if (!isCurrent()) return;
  if (showsAllBanks()) return refreshAllBanks(stops);
  await refreshBank(id, { forceFresh: true });
  const { lastError } = await bridge.bankCacheStaleness(id);
  if (lastError && isCurrent()) toast(`Refresh failed: ${lastError}`, { tone: 'error' });
}

/** Resolves once wallet and ledger are painted. A history that is still on its way keeps the busy state. */
export async function refreshBank(id: number, options: RefreshOptions = {}): Promise<void> {
  if (!bankState.scope.ids.includes(id)) return;
  const refresh = { ...options, id, isCurrent: whileShown(id) };
  if (options.quiet) {
    if (await readBank(refresh)) await syncHistory(refresh);
    return;
  }

  const { accounts, cards } = walletOf([id]);
  const hadData = accounts.length + cards.length + bankState.loadedTxns.length > 0;
  const run = beginRefresh();
  const end = () => {
    setBankBusy(run, false);
    // The bank may have ended the session, which only its answer tells.
    void followSessions();
  };
  if (!hadData) {
    showWaiting(refresh, isSignedIn(id) ? `Asking ${phraseOf(id)} for the first time…` : 'Reading this Mac’s copy…');
  }
  setBankBusy(run, isSignedIn(id), askingWords(1, bankNameOf(id)));
  try {
    if (!(await readBank(refresh))) return end();
    const history = syncHistory(refresh).then(end, end);
    if (options.awaitHistory) await history;
  } catch (error) {
    if (refresh.isCurrent()) showFailure(id, hadData, ipcErrorText(error, 'Bank API call failed'));
    end();
  }
}

/** The company may be opened anew meanwhile, as it is after one of its banks was added, and still wants the answer. */
function whileShown(id: number): () => boolean {
  const { company } = bankState.scope;
  return () => company === bankState.scope.company && inScopeId(id);
}

function phraseOf(id: number): string {
  return bankPhrase(bankNameOf(id));
}

function showWaiting({ quiet }: Refresh, words: string): void {
  if (!quiet && !hasSeveralBanks()) showInBody(loadingState(words));
}

/** Reads and paints the wallet and the first page. Answers whether the history is still to be asked for. */
async function readBank(refresh: Refresh): Promise<boolean> {
  const { id, forceFresh = false, afterPayment = false, isCurrent } = refresh;
  const isWhole = forceFresh && !afterPayment;
  // The core says so again if the bank is still late.
  if (forceFresh) notLiveBanks.delete(id);
  await readWallet(refresh);
  if (!isCurrent()) return false;

  const isNewest = beginFirstPage();
  const { page, isEmpty, failure } = await readLedger(refresh);
  if (!isCurrent()) return false;

  if (isNewest()) {
    takeFirstPage(page);
    // A ledger that the bank did not give must not look like one without transactions.
    if (failure && page.total === 0) bankState.lastTxnError = ledgerFailure(failure);
  }
  paint();
  if (id === bankState.scope.company || !bankState.holderIdentity) void loadHolderIdentity(id, isWhole);
  void backfillCardBalances(id, isWhole);
  void refreshStalePill();
  void paintChipsAndKinds();
  if (failure && refresh.quiet) throw failure;
  return forceFresh && !isEmpty;
}

/** The first page. While nothing is stored, the bank is asked for its history before. */
async function readLedger(refresh: Refresh) {
  const { id, isCurrent } = refresh;
  const page = await fetchPage(1);
  // An empty page may only be the work of a filter.
  const isEmpty = (hasSeveralBanks() || page.total === 0) && (await storedTotal(id)) === 0;
  if (!isEmpty || !isCurrent() || !isSignedIn(id)) return { page, isEmpty };
  showWaiting(refresh, `Asking ${phraseOf(id)} for the history…`);
  try {
    await bridge.bankSyncHistory(id);
    await requireHistory(id);
    return { page: await fetchPage(1), isEmpty };
  } catch (failure) {
    return { page, isEmpty, failure };
  } finally {
    bankState.walletStatsKey = '';
  }
}

/** A portal that cannot be read brings as little as one without transactions, but no time of its answer. */
async function requireHistory(id: number): Promise<void> {
  const [{ syncedAt }, { lastError }] = await Promise.all([bridge.bankSyncState(id), bridge.bankCacheStaleness(id)]);
  if (syncedAt === null && (await storedTotal(id)) === 0) throw new Error(lastError ?? 'The bank did not answer');
}

async function readWallet({ id, live, forceFresh, afterPayment, quiet, isCurrent }: Refresh): Promise<void> {
  const shown = walletOf([id]);
  const keeps = (items: unknown[]) => !live && !forceFresh && items.length > 0;
  // With nothing to fall back on, a bank that fails must not look like one without accounts.
  const strict = quiet || (isSignedIn(id) && shown.accounts.length + bankState.loadedTxns.length === 0);
  const askAccounts = () =>
    strict ? bridge.bankAccounts(id, { strict }) : bridge.bankAccounts(id).catch(() => shown.accounts);
  const accounts = keeps(shown.accounts) ? shown.accounts : await askAccounts();
  if (!isCurrent()) return;

  const [cards, caps, layout, documents] = await Promise.all([
    afterPayment || keeps(shown.cards) ? shown.cards : bridge.bankCards(id).catch(() => shown.cards),
    bridge.bankCapabilities(id).catch(() => null),
    bridge.walletGetLayout(id).catch(() => null),
    readDocuments(bankState.scope.company ?? id),
  ]);
  if (!isCurrent()) return;
  setBankWallet(id, accounts, cards);
  if (caps) capsByBank.set(id, caps);
  if (layout) layoutsByBank.set(id, layout);
  takeDocuments(documents);
  await refreshComplianceMap(id);
}

async function syncHistory({ id, afterPayment, isCurrent }: Refresh): Promise<void> {
  await bridge.bankSyncHistory(id, { latest: afterPayment });
  if (!isCurrent()) return;
  void renewWalletStats();
  await rereadShownRows();
}

function showFailure(id: number, hadData: boolean, message: string): void {
  const isExpired = /not logged in|401/i.test(message);
  const complain = (words: string) => toast(words, { tone: 'error' });
  if (hadData) {
    complain(isExpired ? 'Bank session expired — data shown is not live' : `Refresh failed: ${message}`);
    void refreshStalePill();
  } else if (isExpired) {
    markSignedOut(id);
    if (!hasSeveralBanks()) void showConnectCta();
    complain('Bank session expired — please reconnect');
  } else if (hasSeveralBanks()) {
    complain(`Refresh failed: ${message}`);
  } else {
    showInBody(failedState(`Failed to load: ${message}`, { onRetry: () => refreshBank(id, { live: true }) }));
  }
}

function markSignedOut(id: number): void {
  signedIn.set(id, false);
  updateButtons();
}

async function refreshAllBanks(stops: ReadonlyMap<number, string>): Promise<void> {
  const { company, ids } = bankState.scope;
  if (company === null) return;
  const isCurrent = () => company === bankState.scope.company;
  const [overview] = await Promise.all([bridge.bankEntityOverview(company).catch(() => null), readSignedIn()]);
  if (!isCurrent()) return;
  updateButtons();
  const plan = planRefreshAll(ids, company, (id) => ({
    signedIn: isSignedIn(id),
    heldElsewhere: overview?.connections.find(({ mcId }) => mcId === id)?.lease === 'held-elsewhere',
    asksToWait: stops.has(id),
  }));

  const run = beginRefresh();
  const words = askingWords(plan.ask.length, bankNameOf(plan.ask[0]));
  setBankBusy(run, plan.ask.length > 0, words);
  const result = await refreshAllSerial(plan, async (id, index, count) => {
    if (!isCurrent()) throw new Error('The company changed');
    showBankActivity(`${words} — ${bankNameOf(id)}${count > 1 ? ` (${index + 1} of ${count})` : ''}`);
    await refreshBank(id, { forceFresh: true, quiet: true });
    // The core answers from its copy in place of a bank that fails.
    const { lastError, overLimit } = await bridge.bankCacheStaleness(id);
    if (lastError && !overLimit) throw new Error(lastError);
    return !overLimit;
  });
  setBankBusy(run, false);
  if (!isCurrent()) return;

  for (const id of result.silent) notLiveBanks.add(id);
  if (result.signedOut !== null) {
    markSignedOut(result.signedOut);
    notLiveBanks.add(result.signedOut);
  }
  toast(refreshAllToast(result, bankNameOf));
  updateBankChips();
  void paintChipsAndKinds();
  void refreshUpdatedLabel();
  void refreshStalePill();
}
