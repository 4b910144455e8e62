/** This computer's copy of the banks, which the tab shows before any bank is asked. */
import { bridge } from '#pages/kit/bridge';
import { coalesced } from '#pages/kit/lifetime';
import { refreshComplianceMaps } from '#pages/ledger/documentation';
import { paintTxns, takeFirstPage } from '#pages/ledger/list';
import { rereadShownRows } from '#pages/ledger/list/renew';
import { fetchPage, ledgerFailure, readDocuments, takeDocuments, watchLedger } from '#pages/ledger/reading';
import { paintBankChips } from '../chips';
import { refreshStalePill, refreshUpdatedLabel } from '../session-pill';
import { bankState, capsByBank, layoutsByBank, setBankWallet, watchCompany, watchWallets } from '../state';
import { isBodyPainted, paint } from '../wallets/strip/body';
import { loadWalletStats, renewWalletStats } from '../wallets/strip/stats';

async function storedWallet(id: number) {
  const [accounts, cards, layout, caps] = await Promise.all([
    bridge.bankStoredAccounts(id).catch(() => []),
    bridge.bankStoredCards(id).catch(() => []),
    bridge.walletGetLayout(id).catch(() => null),
    bridge.bankCapabilities(id).catch(() => null),
  ]);
  return { id, accounts, cards, layout, caps };
}

/** Reads again when a bank's answer came meanwhile, which the first read may lack. */
async function storedWallets(): Promise<Awaited<ReturnType<typeof storedWallet>>[]> {
  const isNewest = watchWallets();
  const wallets = await Promise.all(bankState.scope.ids.map(storedWallet));
  return isNewest() ? wallets : storedWallets();
}

/** Answers whether the panel shows data now. It never paints over what a quicker refresh has brought. */
export async function paintFromMirror(): Promise<boolean> {
  const isCurrent = watchCompany();
  const isNewestRead = watchLedger();
  const { page, failure } = await fetchPage(1).then(
    (read) => ({ page: read, failure: null }),
    (error) => ({ page: { transfers: [], total: 0 }, failure: ledgerFailure(error) }),
  );
  const wallets = await storedWallets();
  const hasWallet = wallets.some(({ accounts, cards }) => accounts.length + cards.length > 0);
  if (!isCurrent() || (!hasWallet && page.total === 0)) return false;
  const { cachedAccounts, cachedCards, loadedTxns } = bankState;
  if (isBodyPainted() && cachedAccounts.length + cachedCards.length + loadedTxns.length > 0) return true;

  for (const { id, accounts, cards, layout, caps } of wallets) {
    setBankWallet(id, accounts, cards);
    if (layout) layoutsByBank.set(id, layout);
    if (caps) capsByBank.set(id, caps);
  }
  if (isNewestRead()) {
    takeFirstPage(page);
    bankState.lastTxnError = failure;
  }
  paint();
  void refreshUpdatedLabel();
  return true;
}

let catchingUp: (() => Promise<void>) | undefined;

/**
 * Shows what another device or another screen has stored since, in place: the selection and open rows stay.
 * Without it the freshness pill, which reads the store, would vouch for the figures from before.
 */
export function catchUpWithMirror(): Promise<void> {
  catchingUp ??= coalesced(async () => {
    if (bankState.scope.company === null || bankState.bankBusy) return;
    const isCurrent = watchCompany();
    const isShown = isBodyPainted() ? await renewFromMirror() : await paintFromMirror();
    if (isShown && isCurrent()) await Promise.all([readLocalExtras(), paintBankChips(), renewWalletStats()]);
  });
  return catchingUp();
}

async function renewFromMirror(): Promise<boolean> {
  const isCurrent = watchCompany();
  const wallets = await storedWallets();
  if (!isCurrent()) return false;
  for (const { id, accounts, cards } of wallets) {
    if (accounts.length + cards.length > 0) setBankWallet(id, accounts, cards);
  }
  // Nobody asked for this read, so its failure leaves the rows as they are.
  await rereadShownRows().catch(() => undefined);
  if (isCurrent()) paint();
  return true;
}

/** Adds what is known of each transaction's documents to a painted panel. */
export async function readLocalExtras(): Promise<void> {
  const { company } = bankState.scope;
  if (company === null) return;
  const isCurrent = watchCompany();
  void refreshComplianceMaps();
  const documents = await readDocuments(company);
  if (!isCurrent()) return;
  takeDocuments(documents);
  void refreshStalePill();
  void refreshUpdatedLabel();
  void loadWalletStats(true);
  paintTxns();
}
