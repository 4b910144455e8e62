/** This computer's copy of the banks, which the tab shows before any bank is asked. */
import { bridge } from '#pages/kit/bridge';
import { paintTxns } from '#pages/ledger/list';
import { refreshComplianceMaps } from '../chips/documentation';
import { fetchPage, readDocuments, takeDocuments, takeFirstPage, watchLedger } from '../loading';
import { refreshStalePill, refreshUpdatedLabel } from '../session-pill';
import { bankState, capsByBank, layoutsByBank, setBankWallet, watchCompany } from '../state';
import { isBodyPainted, paint } from '../wallets/strip/body';
import { loadWalletStats } from '../wallets/strip/stats';

async function storedWallet(id: number) {
  const [accounts, cards, layout, caps] = await Promise.all([
    bridge.bankStoredAccounts(id).catch(() => []),
    bridge.bankStoredCards(id).catch(() => []),
    bridge.walletGetLayout(id).catch(() => null),
    bridge.bankCapabilities(id).catch(() => null),
  ]);
  return { id, accounts, cards, layout, caps };
}

/** Answers whether the panel shows data now. It never paints over what a quicker refresh has brought. */
export async function paintFromMirror(): Promise<boolean> {
  const isCurrent = watchCompany();
  const wallets = await Promise.all(bankState.scope.ids.map(storedWallet));
  const isNewestRead = watchLedger();
  const page = await fetchPage(1).catch(() => null);
  const hasWallet = wallets.some(({ accounts, cards }) => accounts.length + cards.length > 0);
  if (!isCurrent() || (!hasWallet && !page?.total)) return false;
  const { cachedAccounts, cachedCards, loadedTxns } = bankState;
  if (isBodyPainted() && cachedAccounts.length + cachedCards.length + loadedTxns.length > 0) return true;

  for (const { id, accounts, cards, layout, caps } of wallets) {
    setBankWallet(id, accounts, cards);
    if (layout) layoutsByBank.set(id, layout);
    if (caps) capsByBank.set(id, caps);
  }
  if (isNewestRead()) takeFirstPage(page ?? { transfers: [], total: 0 });
  paint();
  void refreshUpdatedLabel();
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
